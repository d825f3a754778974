#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <new>
#include <utility>
#include <vector>

namespace {

constexpr std::size_t alignment = 64, smallest_block = 256U << 10;

struct BLOCK {
    std::uint8_t* memory;
    std::size_t size;
};

// A stack in blocks. What is handed out stays where it is; once nobody holds any, several blocks become one.
class STACK {
public:
    ~STACK() { release(); }

    std::uint8_t* take(std::size_t size)
    {
        size = (size + alignment - 1) & ~(alignment - 1);
        while (block < blocks_.size() && blocks_[block].size - used < size) {
            ++block;
            used = 0;
        }
        if (block == blocks_.size()) add(std::max(size, std::exchange(least_, smallest_block)));
        std::uint8_t* memory = blocks_[block].memory + used;
        used += size;
        return memory;
    }

    void giveBack(std::size_t to_block, std::size_t to_used)
    {
        block = to_block;
        used = to_used;
        if (block || used || blocks_.size() < 2) return;
        least_ = 0;  // made by the next one who takes: a destructor can't fail
        for (const BLOCK& each : blocks_) least_ += each.size;
        release();
    }

    std::size_t block = 0, used = 0;

private:
    void add(std::size_t size)
    {
        blocks_.reserve(blocks_.size() + 1);
        blocks_.push_back({static_cast<std::uint8_t*>(::operator new (size, std::align_val_t{alignment})), size});
    }
    void release()
    {
        for (const BLOCK& each : blocks_) ::operator delete (each.memory, std::align_val_t{alignment});
        blocks_.clear();
    }

    std::vector<BLOCK> blocks_;
    std::size_t least_ = smallest_block;  // bytes of the next block
};

thread_local STACK stack;

}  // namespace

SCRATCH::SCRATCH() : block_(stack.block), used_(stack.used) {}
SCRATCH::~SCRATCH() { stack.giveBack(block_, used_); }
std::uint8_t* SCRATCH::bytes(std::size_t size) { return stack.take(size); }
