#pragma once

#include <functional>
#include <span>

template <class Body> void KXParallelFor(std::size_t count, std::size_t grain, const Body& body);   // body(first, end), at least `grain` at a time
class KXTASKGROUP {                                    // tasks with a completion
public:
    ~KXTASKGROUP();                                    // waits
    template <class Task> void run(Task task);
    void wait();
};
template <class Block> struct KXSTEP { bool ordered = false; std::function<int(Block& block)> run = {}; };   // non-zero ends the run
template <class Block> int KXPipeline(std::span<Block> blocks, const std::function<bool(Block&)>& fill, std::span<const KXSTEP<Block>> steps);
