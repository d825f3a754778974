/*
 * Shares one budget among the process's pages: each object books rows under the lock and returns
 * them when destroyed.
 */
#include "kxlib/raster/ovimg_memory.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr std::size_t for_all_pages = 64U << 20;  // bytes

struct {
    std::mutex mutex;
    std::size_t used = 0;  // bytes
} memory;

}  // namespace

OVIMGMEMORY::OVIMGMEMORY(std::size_t row_bytes, std::size_t wanted) : row_bytes_(row_bytes)
{
    const std::lock_guard lock(memory.mutex);
    // The one guaranteed row can take the total past the budget; unsigned subtraction would then
    // wrap.
    const std::size_t left = for_all_pages - std::min(for_all_pages, memory.used);
    rows_ = std::clamp<std::size_t>(left / 2 / row_bytes, 1, wanted);
    memory.used += rows_ * row_bytes_;
}

OVIMGMEMORY::~OVIMGMEMORY()
{
    const std::lock_guard lock(memory.mutex);
    memory.used -= rows_ * row_bytes_;
}
