/*
 * Runs a real poller against a stub that records each call and then blocks until go_on is set, so
 * a test decides how long polls overlap. Each test runs with one_at_a_time on and off. The globals
 * below are shared, so a test sets those it relies on before it starts the poller.
 */
#include "programs/ovserver/polling/poller.h"

#include "kxlib/items/input.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <ctime>
#include <gtest/gtest.h>
#include <thread>

using namespace std::chrono_literals;

namespace {

std::vector<POLLEDSOURCE> sources;  // set before a poller starts
std::mutex mutex;
std::vector<std::pair<int, unsigned>> polls;
std::atomic<int> at_once = 0, most_at_once = 0;
std::atomic<bool> go_on = false;

void poll(int id, unsigned flags)
{
    most_at_once = std::max<int>(most_at_once, ++at_once);
    {
        const std::lock_guard lock(mutex);
        polls.emplace_back(id, flags);
    }
    while (!go_on) std::this_thread::sleep_for(1ms);
    --at_once;
}

std::size_t polled(int id)
{
    const std::lock_guard lock(mutex);
    return static_cast<std::size_t>(
        std::count_if(polls.begin(), polls.end(), [&](const auto& p) { return p.first == id; }));
}

template <class Condition> bool soon(Condition condition)
{
    // Up to 3000 waits of 10 ms, so about 30 seconds before it gives up.
    for (int i = 0; i < 3000 && !condition(); ++i) std::this_thread::sleep_for(10ms);
    return condition();
}

class Polling : public testing::TestWithParam<bool> {
protected:
    ~Polling() override
    {
        // Blocked polls must be let go and the manager woken to see the stop before the wait can
        // succeed. The tasks hold a pointer to poller, so they have to end before it is destroyed;
        // the flag is then reset for the next test.
        go_on = true;
        KXAbort(server_shutting_down);
        poller.look();
        EXPECT_TRUE(threadpoolWait(30s));
        server_shutting_down = 0;
    }
    POLLER poller{{"test", "Test", GetParam(), [] { return sources; }, poll}};
};

}  // namespace

TEST_P(Polling, visitsWhatIsDueAndWhatClientsAskFor)
{
    polls.clear();
    go_on = false;
    most_at_once = 0;
    const std::int64_t now = std::time(nullptr);
    sources = {{.id = 1, .name = "never polled"},
               {.id = 2, .name = "just polled", .last_poll = now},
               {.id = 3, .name = "due", .last_poll = now - 100, .extra_polls = true},
               {.id = 4, .name = "polled before the clock was set back", .last_poll = now + 5000}};
    ASSERT_EQ(poller.start(), 0);
    ASSERT_TRUE(soon([] { return polled(1) == 1; }));
    // go_on is still false, so none of these can finish and free a place: three are taken, two
    // dropped.
    for (int i = 0; i < 5; ++i) poller.addRequest(2, POLL_MANUAL);
    EXPECT_TRUE(GetParam() || soon([] { return most_at_once > 1; }));
    go_on = true;
    EXPECT_TRUE(soon([] { return polled(2) == 3 && polled(3) == 3; }))
        << "a fourth request is dropped; an automatic poll brings two manual ones";
    // last_poll stays 0 here, but the next pass through the sources is 60 seconds off, so one poll
    // is all it gets.
    EXPECT_EQ(polled(1), 1u);
    EXPECT_EQ(polled(4), 1u);
    EXPECT_TRUE(!GetParam() || most_at_once == 1);
}

TEST_P(Polling, aSourceThatChangesDuringItsPollIsVisitedAgain)
{
    polls.clear();
    go_on = false;
    sources = {{.id = 1, .name = "changed"}};
    ASSERT_EQ(poller.start(), 0);
    ASSERT_TRUE(soon([] { return polled(1) == 1; }));
    poller.look();
    // Time for the manager to queue the second poll while the first still runs.
    std::this_thread::sleep_for(50ms);
    go_on = true;
    EXPECT_TRUE(soon([] { return polled(1) == 2; }));
}

TEST_P(Polling, aLockHoldsRequestsBack)
{
    polls.clear();
    go_on = true;
    sources = {};
    ASSERT_EQ(poller.start(), 0);
    poller.lock(7);
    poller.addRequest(5, POLL_MANUAL);
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(polled(5), 0u);
    EXPECT_FALSE(poller.unlock(8)) << "another client's";
    EXPECT_TRUE(poller.unlock(7));
    EXPECT_TRUE(soon([] { return polled(5) == 1; }));
}

INSTANTIATE_TEST_SUITE_P(Kinds, Polling, testing::Bool(),
                         [](const auto& one) { return one.param ? "oneAtATime" : "sideBySide"; });
