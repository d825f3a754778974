/*
 * Gives the whole budget to one picture and checks that a second waits until it is stopped or
 * enough comes back, while a small one passes at once.
 */
#include "kxlib/raster/picture_memory.h"

#include <gtest/gtest.h>
#include <thread>

TEST(PictureMemory, isSharedByPicturesThatWaitForEachOther)
{
    constexpr std::uint64_t most = MOST_PICTURE_MEMORY;
    ABORTFLAG abort{0};
    PICTUREMEMORY first, second, small;
    EXPECT_FALSE(first.take(most + 1, "", nullptr));
    ASSERT_TRUE(first.take(most, "", nullptr));
    EXPECT_TRUE(small.take(1 << 20, "", nullptr)) << "small ones don't wait";

    std::atomic<int> taken = -1;
    std::thread stopped([&] { taken = second.take(most / 2, "", &abort); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(taken, -1);
    KXAbort(abort);
    stopped.join();
    EXPECT_EQ(taken, 0);

    std::thread waiting([&] { taken = second.take(most / 2, "", nullptr); });
    // The first keeps half, so the second's half just fits.
    first.shrink(most / 2);
    waiting.join();
    EXPECT_EQ(taken, 1);
}
