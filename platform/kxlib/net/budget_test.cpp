#include "kxlib/net/budget.h"

#include <gtest/gtest.h>

TEST(Budget, onlyTheGuessedAccountAndItsGuesserWait)
{
    int tried = 0;
    for (; tried < 1000 && mayTryPassword("192.0.2.1", "anna"); ++tried) countWrongPassword("192.0.2.1", "anna");
    EXPECT_GE(tried, 5);
    EXPECT_LE(tried, 100);
    EXPECT_TRUE(mayTryPassword("192.0.2.2", "anna"));
    EXPECT_TRUE(mayTryPassword("192.0.2.1", "berta"));
}
