#pragma once
// Memory that decoders of pictures need beyond a few lines. All pictures in work share one budget, so large ones wait
// for each other, and a small file that claims a huge picture doesn't use up the machine.

#include "kxlib/threads/abort.h"

#include <cstdint>

constexpr std::uint64_t MOST_PICTURE_MEMORY = std::uint64_t{2} << 30;  // bytes

// What one picture has of the budget. Used by one thread at a time.
class PICTUREMEMORY {
public:
    PICTUREMEMORY() = default;
    PICTUREMEMORY(const PICTUREMEMORY&) = delete;
    ~PICTUREMEMORY() { release(); }

    // Gives back what the picture had and waits for its turn, so nobody who holds memory waits for more. False: the job
    // was stopped, or the picture needs more than there is at all, which is logged with the remedy.
    bool take(std::uint64_t bytes, const char* remedy, const ABORTFLAG* abort);
    void shrink(std::uint64_t bytes);  // so many are still needed
    void release() { shrink(0); }

private:
    std::uint64_t held_ = 0;
};
