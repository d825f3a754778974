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
    std::list<KXCONNECTION> greedy;
    std::size_t held = 0;
    while (greedy.emplace_back(here).hold(20 * megabyte)) held += 20;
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
    CLIENT(KXLISTENER& listener, const char* address, KXPORTUSE use, const std::string& machine = {})
    {
        socket = KX_connect(address, listener.port(), SOCK_STREAM, 10s);
        KXPEER peer = listener.accept(10s, never).value();
        if (!machine.empty()) peer.address = machine;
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
    std::optional<KXCONNECTION::SILENCE> silence;
};

TEST(Connection, silentOnesGiveWayToNewOnes)
{
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit few{160, usual.rlim_max};  // for 40 connections
    ::setrlimit(RLIMIT_NOFILE, &few);
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 100), 0);

    std::list<CLIENT> crowd;  // of one machine, whatever addresses it uses
    for (int i = 0; i < 30; ++i)
        ASSERT_TRUE(crowd.emplace_back(listener, i % 2 ? "::1" : "127.0.0.1", KXPORTUSE::SERVICES).connection) << i;
    const auto ended = [&] { return std::ranges::count_if(crowd, &CLIENT::wasEnded); };
    EXPECT_EQ(ended(), 30 - 13);
    EXPECT_TRUE(crowd.front().wasEnded() && !crowd.back().wasEnded()) << "the oldest";

    std::list<CLIENT> others;
    for (const char* const machine : {"192.0.2.1", "192.0.2.2", "192.0.2.3", "192.0.2.3"})
        EXPECT_TRUE(others.emplace_back(listener, "127.0.0.1", KXPORTUSE::SERVICES, machine).connection) << machine;
    EXPECT_EQ(ended(), 30 - 11);
    for (const CLIENT& other : others) EXPECT_FALSE(other.wasEnded());
    EXPECT_TRUE(CLIENT(listener, "127.0.0.1", KXPORTUSE::DOCUMENTS).connection);
    EXPECT_EQ(ended(), 30 - 11) << "documents have places of their own";

    for (CLIENT& busy : crowd) busy.silence.reset();
    EXPECT_FALSE(CLIENT(listener, "127.0.0.1", KXPORTUSE::SERVICES, "192.0.2.4").connection) << "all are at work";
    ::setrlimit(RLIMIT_NOFILE, &usual);
}
