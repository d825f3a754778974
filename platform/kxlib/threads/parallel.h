#pragma once
// Work for all cores. Waiting takes on no foreign work, so a caller that holds a lock can't run into itself.
// Tasks log for the job of the thread that started them; what one throws comes out of the call that waits for it.

#include <cstddef>
#include <functional>
#include <memory>
#include <span>
#include <vector>

void KXParallelForRange(std::size_t count, std::size_t grain,
                        const std::function<void(std::size_t first, std::size_t end)>& body);

// body(first, end), at least `grain` at a time.
template <class Body> void KXParallelFor(std::size_t count, std::size_t grain, const Body& body)
{
    if (count <= grain) {
        if (count) body(std::size_t(0), count);
        return;
    }
    KXParallelForRange(count, grain, std::cref(body));
}

class KXTASKGROUP {  // tasks with a completion; any thread may wait, one at a time
public:
    KXTASKGROUP();
    ~KXTASKGROUP();  // waits
    void run(std::function<void()> task);
    void wait();

private:
    struct STATE;
    std::shared_ptr<STATE> state_;
};

// A step of a pipeline. Ordered steps see the blocks in the order in which they were filled, one at a time. An answer
// other than 0 ends the run.
template <class Block> struct KXSTEP {
    bool ordered = false;
    std::function<int(Block& block)> run = {};
};

struct KXRAWSTEP {
    bool ordered = false;
    std::function<int(std::size_t block)> run = {};
};
int KXRunPipeline(std::size_t blocks, const std::function<bool(std::size_t block)>& fill,
                  std::span<const KXRAWSTEP> steps);

// Keeps at most `blocks` in work. `fill` loads the next one, in order, until it answers false. The result is 0 or the
// first non-zero one, after which no step begins.
template <class Block>
int KXPipeline(std::span<Block> blocks, const std::function<bool(Block&)>& fill, std::span<const KXSTEP<Block>> steps)
{
    std::vector<KXRAWSTEP> raw;
    for (const KXSTEP<Block>& step : steps)
        raw.push_back({step.ordered, [&step, blocks](std::size_t i) { return step.run(blocks[i]); }});
    return KXRunPipeline(
        blocks.size(), [&](std::size_t i) { return fill(blocks[i]); }, raw);
}

// While it lives, the threads that do this work stay between jobs; at its end they have ended. For a program's main
// thread.
class KXWORKERS {
public:
    KXWORKERS();
    ~KXWORKERS();

private:
    struct STATE;
    std::unique_ptr<STATE> state_;
};

class KXCORELIMIT {  // while it lives, the calls above use at most so many cores: for measuring
public:
    explicit KXCORELIMIT(unsigned cores);
    ~KXCORELIMIT();

private:
    struct STATE;
    std::unique_ptr<STATE> state_;
};
