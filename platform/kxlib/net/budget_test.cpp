#include "kxlib/net/budget.h"

#include <gtest/gtest.h>
#include <list>

TEST(Budget, whoHoldsALotLeavesRoomForOthers)
{
    constexpr std::size_t megabyte = 1 << 20;
    std::list<REQUESTMEMORY> greedy;
    std::size_t held = 0;
    while (greedy.emplace_back("192.0.2.1").take(20 * megabyte)) held += 20;
    EXPECT_GE(held, 100u);
    EXPECT_LE(held, 150u);
    REQUESTMEMORY small("192.0.2.1"), other("192.0.2.2");
    EXPECT_TRUE(small.take(50000)) << "small requests go on";
    EXPECT_TRUE(other.take(30 * megabyte));
    greedy.clear();
    EXPECT_TRUE(small.take(60 * megabyte)) << "there is room again";
}

TEST(Budget, onlyTheGuessedAccountAndItsGuesserWait)
{
    int tried = 0;
    for (; tried < 1000 && mayTryPassword("192.0.2.1", "anna"); ++tried) countWrongPassword("192.0.2.1", "anna");
    EXPECT_GE(tried, 5);
    EXPECT_LE(tried, 100);
    EXPECT_TRUE(mayTryPassword("192.0.2.2", "anna"));
    EXPECT_TRUE(mayTryPassword("192.0.2.1", "berta"));
}
