/*
 * Runs real connections over the loopback, under addresses the tests choose, and checks who is
 * refused or has to give way. CLIENT holds both ends of one connection and marks it as waiting for
 * its peer; FEWPLACES lowers the descriptor limit so that a few dozen clients fill all places. It
 * must exist before the clients, as the ceiling is worked out anew at each admission.
 */
#include "kxlib/net/connection.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <list>
#include <sys/resource.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

TEST(Connection, whoHoldsALotLeavesRoomForOthers)
{
    constexpr std::size_t megabyte = 1 << 20;
    const KXPEER here{.address = "192.0.2.1"}, there{.address = "192.0.2.2"};
    // A list, since a KXCONNECTION can be neither copied nor moved.
    std::list<KXCONNECTION> greedy;
    std::size_t held = 0;
    while (greedy.emplace_back(here).hold(20 * megabyte)) held += 20;
    // Seven times 20 MB fit below the sender's 150. The eighth is refused after its five seconds
    // of waiting, so `held` ends at 140.
    EXPECT_GE(held, 100u);
    EXPECT_LE(held, 150u);
    KXCONNECTION small(here), other(there);
    EXPECT_TRUE(small.hold(50000)) << "small requests go on";
    EXPECT_TRUE(other.hold(30 * megabyte));
    greedy.clear();
    EXPECT_TRUE(small.hold(60 * megabyte)) << "there is room again";
}

// One that a test holds at the other end, too.
struct CLIENT {
    CLIENT(KXLISTENER& listener, KXPORTUSE use, const std::string& address = "127.0.0.1")
    {
        socket = KX_connect("127.0.0.1", listener.port(), SOCK_STREAM, 10s);
        KXPEER peer = listener.accept(10s, never).value();
        // Places are counted by this address, so one machine can play many.
        peer.address = address;
        connection = KXCONNECTION::admit(std::move(peer), listener.port(), use);
        if (connection) silence.emplace(*connection);
    }
    ~CLIENT()
    {
        silence.reset();
        KX_closesocket(socket);
    }
    bool wasEnded() const
    {
        char byte;
        return KX_recv(socket, &byte, 1, 0ms) == KX_CLOSED;
    }

    const ABORTFLAG never = 0;
    int socket = -1;
    std::shared_ptr<KXCONNECTION> connection;
    // It refers to the connection, so it must go first; tests also reset it to make a client look
    // busy.
    std::optional<KXCONNECTION::SILENCE> silence;
};

class FEWPLACES {
public:
    FEWPLACES()
    {
        ::getrlimit(RLIMIT_NOFILE, &usual_);
        // The soft limit alone is lowered, so the old one can be restored. Of the 40 places, 25
        // are for documents and 15 for services.
        const rlimit few{160, usual_.rlim_max};  // for 40 connections
        ::setrlimit(RLIMIT_NOFILE, &few);
        EXPECT_EQ(listener.open(0, 100), 0);
    }
    ~FEWPLACES() { ::setrlimit(RLIMIT_NOFILE, &usual_); }

    KXLISTENER listener;

private:
    rlimit usual_{};
};

TEST(Connection, slowOnesGiveWayHoweverManyAddressesTheyHave)
{
    FEWPLACES places;
    std::list<CLIENT> slow;
    int number = 0;
    const auto attack = [&](const std::string& network) {
        for (int i = 0; i < 40; ++i) {
            const std::string address = network + std::to_string(++number);
            slow.emplace_back(places.listener, KXPORTUSE::DOCUMENTS, address);
            // One byte each gives these a speed of 2 divided by their age, so the oldest goes
            // first. The printing one below has 100001 to divide and outlasts them.
            if (slow.back().connection) slow.back().connection->heard(1);
            while (slow.front().wasEnded()) slow.pop_front();
        }
    };
    attack("192.0.2.");
    const CLIENT printing(places.listener, KXPORTUSE::DOCUMENTS, "198.51.100.1");
    ASSERT_TRUE(printing.connection);
    printing.connection->heard(100000);
    attack("192.0.2.");
    EXPECT_FALSE(printing.wasEnded());
    slow.clear();
    attack("2001:db8::");
    // The printing client still has a place, but its network has fewer than the crowd's, so the
    // crowd replaces its own members and stays at 21.
    EXPECT_EQ(std::ranges::count_if(slow, [](const CLIENT& one) { return !one.wasEnded(); }), 25 * 7 / 8)
        << "one network is one sender";
}

TEST(Connection, silentOnesGiveWayToNewOnes)
{
    FEWPLACES places;
    KXLISTENER& listener = places.listener;

    std::list<CLIENT> crowd;  // of one machine, whatever addresses it uses
    for (int i = 0; i < 30; ++i)
        ASSERT_TRUE(crowd.emplace_back(listener, KXPORTUSE::SERVICES, i % 2 ? "::1" : "127.0.0.1").connection) << i;
    const auto ended = [&] { return std::ranges::count_if(crowd, &CLIENT::wasEnded); };
    // A network gets 13 of the 15 places, so each client from the 14th on ends an older one.
    EXPECT_EQ(ended(), 30 - 13);
    EXPECT_TRUE(crowd.front().wasEnded() && !crowd.back().wasEnded()) << "the oldest";

    std::list<CLIENT> others;
    for (const char* const machine : {"192.0.2.1", "192.0.2.2", "192.0.2.3", "192.0.2.3"})
        EXPECT_TRUE(others.emplace_back(listener, KXPORTUSE::SERVICES, machine).connection) << machine;
    // The first two take the places that were free, the other two each end the oldest of the
    // crowd: 11 and 4 make 15.
    EXPECT_EQ(ended(), 30 - 11);
    for (const CLIENT& other : others) EXPECT_FALSE(other.wasEnded());
    EXPECT_TRUE(CLIENT(listener, KXPORTUSE::DOCUMENTS).connection);
    EXPECT_EQ(ended(), 30 - 11) << "documents have places of their own";

    // Without a SILENCE nobody counts as waiting, so no one can give way and the newcomer is
    // refused.
    for (auto* const clients : {&crowd, &others})
        for (CLIENT& busy : *clients) busy.silence.reset();
    EXPECT_FALSE(CLIENT(listener, KXPORTUSE::SERVICES, "192.0.2.4").connection) << "all are at work";
}
