#include "kxlib/raster/scratch.h"

#include "kxlib/system/idle_memory.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>
#include <set>
#include <thread>
#include <utility>
#include <vector>

namespace {

constexpr std::size_t alignment = 64, smallest_block = 256U << 10;

struct BLOCK {
    std::uint8_t* memory;
    std::size_t size;
};

class STACK;
struct STACKS {
    std::mutex mutex;
    std::set<STACK*> all;
};
STACKS& stacks = *new STACKS;  // never destroyed: threads may outlive this library's other objects

// A stack in blocks. What is handed out stays where it is; once nobody holds any, several blocks become one.
class STACK {
public:
    STACK()
    {
        const std::lock_guard lock(stacks.mutex);
        stacks.all.insert(this);
    }
    ~STACK()
    {
        {
            const std::lock_guard lock(stacks.mutex);
            stacks.all.erase(this);
        }
        release();
    }

    std::uint8_t* take(std::size_t size)
    {
        if (!held_) {
            while (in_use_.exchange(true, std::memory_order_acquire)) std::this_thread::yield();
            held_ = true;
        }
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
        if (block || used || !held_) return;
        if (blocks_.size() > 1) {
            least_ = 0;  // made by the next one who takes: a destructor can't fail
            for (const BLOCK& each : blocks_) least_ += each.size;
            release();
        }
        held_ = false;
        in_use_.store(false, std::memory_order_release);
    }

    // Called by any thread.
    void releaseIfIdle()
    {
        if (in_use_.exchange(true, std::memory_order_acquire)) return;
        release();
        in_use_.store(false, std::memory_order_release);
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
    bool held_ = false;                   // known to the owner alone
    std::atomic<bool> in_use_ = false;    // by the owner, or by who releases it
};

thread_local STACK stack;

}  // namespace

SCRATCH::SCRATCH() : block_(stack.block), used_(stack.used) {}
SCRATCH::~SCRATCH() { stack.giveBack(block_, used_); }
std::uint8_t* SCRATCH::bytes(std::size_t size) { return stack.take(size); }

void KXReleaseIdleScratch()
{
    const std::lock_guard lock(stacks.mutex);
    for (STACK* const each : stacks.all) each->releaseIfIdle();
}
