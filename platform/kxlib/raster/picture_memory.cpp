#include "kxlib/raster/picture_memory.h"

#include "kxlib/log/log.h"

#include <deque>
#include <mutex>

namespace {

constexpr std::uint64_t uncounted = 16 << 20;  // bytes of each picture, so that small ones needn't wait

struct BUDGET {
    std::mutex mutex;
    std::uint64_t taken = 0;
    std::deque<const PICTUREMEMORY*> waiting;  // in their order, or small ones would keep a large one waiting for ever
};
BUDGET& budget = *new BUDGET;  // never destroyed: jobs may end until the process is gone

}  // namespace

bool PICTUREMEMORY::take(std::uint64_t bytes, const char* remedy, const ABORTFLAG* abort)
{
    release();
    if (bytes <= uncounted) return true;
    if (bytes > MOST_PICTURE_MEMORY) {
        KXLOG(LOG_LEVEL_ERROR, "The picture needs %llu MB of memory, and there are %llu. %s", bytes >> 20 | 0ULL,
              MOST_PICTURE_MEMORY >> 20 | 0ULL, remedy);
        return false;
    }
    {
        const std::lock_guard lock(budget.mutex);
        budget.waiting.push_back(this);
    }
    for (;;) {
        {
            const std::lock_guard lock(budget.mutex);
            if (budget.waiting.front() == this && budget.taken + bytes <= MOST_PICTURE_MEMORY) {
                budget.waiting.pop_front();
                budget.taken += bytes;
                held_ = bytes;
                return true;
            }
        }
        if (!KX_sleepCancelAllowed(std::chrono::milliseconds(100), abort)) continue;
        const std::lock_guard lock(budget.mutex);
        std::erase(budget.waiting, this);
        return false;
    }
}

void PICTUREMEMORY::shrink(std::uint64_t bytes)
{
    if (bytes <= uncounted) bytes = 0;
    if (bytes >= held_) return;
    const std::lock_guard lock(budget.mutex);
    budget.taken -= held_ - bytes;
    held_ = bytes;
}
