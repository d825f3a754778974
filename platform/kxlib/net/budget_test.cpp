/*
 * Uses up a shared amount through KXSHARE, and guesses wrong passwords until mayTryPassword says
 * no, to see what is left for others. The steps of each test build on what the earlier ones have
 * used up, so their order matters.
 */
#include "kxlib/net/budget.h"

#include <gtest/gtest.h>
#include <map>

TEST(Budget, thereIsRoomForTheNextOneHoweverManySend)
{
    constexpr std::uint64_t most = 1'000'000;
    std::map<std::string, std::uint64_t> of_sender, of_network;
    std::uint64_t all = 0;
    const auto takeAll = [&](const std::string& sender, const std::string& network) {
        const std::uint64_t before = all;
        while (KXSHARE{of_sender[sender], of_network[network], all}.mayGrowBy(100, most)) {
            of_sender[sender] += 100;
            of_network[network] += 100;
            all += 100;
        }
        return all - before;
    };
    EXPECT_EQ(takeAll("one computer", "office"), most / 2);
    // The first sender stopped at 500,000, with as much left free. The colleague gets 250,000
    // more, and then the office has 750,000, three times the free 250,000, so the thousand
    // addresses below get nothing. The customer still gets 125,000.
    EXPECT_GE(takeAll("a colleague's", "office"), most / 10);
    for (int address = 0; address < 1000; ++address) takeAll(std::to_string(address), "office");
    EXPECT_GE(takeAll("a customer's", "elsewhere"), most / 10);
}

TEST(Budget, onlyTheGuessedAccountAndItsGuesserWait)
{
    const auto guess = [](const std::string& address) {
        int tried = 0;
        for (; tried < 1000 && mayTryPassword(address, "anna"); ++tried) countWrongPassword(address, "anna");
        return tried;
    };
    const int tried = guess("192.0.2.1");
    EXPECT_GE(tried, 5);
    EXPECT_LE(tried, 100);
    EXPECT_TRUE(mayTryPassword("192.0.2.2", "anna"));
    EXPECT_TRUE(mayTryPassword("192.0.2.1", "berta"));

    guess("2001:db8::1");
    EXPECT_TRUE(mayTryPassword("2001:db8::2", "anna")) << "a colleague's computer";
    int of_network = 0;
    // Each address starts with no wrong guess of its own, so a low sum shows that they are counted
    // together.
    for (int address = 2; address < 1000; ++address) of_network += guess("2001:db8::" + std::to_string(address));
    EXPECT_LE(of_network, 200) << "one computer with many addresses";
}
