/*
 * Tests how waits are aborted, how the task pool ends its tasks, and what parallel loops, groups
 * and pipelines deliver. The abort test starts a blocking call in a task, stops it with
 * threadpoolAbort() and measures how soon it returns; sockets, a pipe and a child that stay silent
 * keep the calls waiting. A replacement of getaddrinfo plays the name server that doesn't answer.
 * threadpoolAbort() reaches every task of the process, so no other test may have tasks at work
 * meanwhile.
 */
#include "kxlib/net/socket.h"
#include "kxlib/system/process.h"
#include "kxlib/threads/abort.h"
#include "kxlib/threads/parallel.h"
#include "kxlib/threads/pool.h"

#include <array>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <stdexcept>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

constexpr const char* unanswered_name = "unanswered.invalid";

// Takes the place of the C library's, as a name server that is down.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* wanted, addrinfo** found)
{
    // With AI_NUMERICHOST no name server is asked, so such a call goes straight on to the library.
    if (std::string_view(name) == unanswered_name && !(wanted->ai_flags & AI_NUMERICHOST))
        std::this_thread::sleep_for(1h);
    // RTLD_NEXT finds the definition behind this one in the search order; a plain call would come
    // back here.
    return reinterpret_cast<decltype(&getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"))(name, service, wanted, found);
}

TEST(Abort, endsEveryWaitAtOnce)
{
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    KXLISTENER listener, full;
    ASSERT_EQ(listener.open(0, 10) + full.open(0, 0), 0);
    int silent = KX_connect("127.0.0.1", full.port(), SOCK_STREAM, 1min);  // the listener has no room for another
    // 32 MiB, meant to be more than the socket buffers take: nobody reads at the other end, so the
    // send has to block.
    const std::vector<char> much(32 << 20);
    const auto child = KXCHILD::start({.path = "sleep", .arguments = {"1000"}});
    pollfd readable{ends[0], POLLIN, 0};
    char byte;

    const struct {
        const char* what;
        std::function<bool(ABORTFLAG&)> aborted;
    } waits[] = {
        {"sleep", [&](ABORTFLAG& abort) { return KX_sleepCancelAllowed(1h, &abort); }},
        {"poll",
         [&](ABORTFLAG& abort) {
             return KXPoll({&readable, 1}, 1h, &abort) == -1;
         }},
        {"accept", [&](ABORTFLAG& abort) { return !listener.accept(1h, abort); }},
        {"connect",
         [&](ABORTFLAG& abort) { return KX_connect("127.0.0.1", full.port(), SOCK_STREAM, 1h, &abort) == KX_ABORTED; }},
        {"look up a name",
         [&](ABORTFLAG& abort) { return KX_connect(unanswered_name, 80, SOCK_STREAM, 1h, &abort) == KX_ABORTED; }},
        {"resolve in a task", [&](ABORTFLAG&) { return KX_ResolveTCPIPHostName(unanswered_name).empty(); }},
        {"receive", [&](ABORTFLAG& abort) { return KX_recv(silent, &byte, 1, 1h, &abort) == KX_ABORTED; }},
        {"send", [&](ABORTFLAG& abort) { return KX_send(silent, much.data(), much.size(), 1h, &abort) == KX_ABORTED; }},
        {"a child's end", [&](ABORTFLAG& abort) { return !child->wait(1h, &abort); }},
    };
    for (const auto& wait : waits) {
        // A wait that nobody wakes looks at its flag after 250 ms. The best of some tries counts, since the machine may
        // be busy.
        std::chrono::steady_clock::duration best = 1h;
        // `best` starts above the limit, so there is at least one try. A wait that only looks
        // every 250 ms would still need about 230 ms after the 20 ms below, and so miss the limit
        // in every try.
        for (int tries = 0; tries < 20 && best > 100ms; ++tries) {
            KXEVENT begun;
            KXTASK task = threadpoolExecute([&](ABORTFLAG& abort) {
                              begun.post();
                              EXPECT_TRUE(wait.aborted(abort)) << wait.what;
                          }).value();
            begun.wait();
            // Gives the task time to get from its post into the wait. Aborted sooner, it would
            // only show that a flag is seen which was set beforehand.
            std::this_thread::sleep_for(20ms);
            EXPECT_TRUE(task.running()) << wait.what;
            const auto start = std::chrono::steady_clock::now();
            threadpoolAbort();
            task.join();
            best = std::min(best, std::chrono::steady_clock::now() - start);
        }
        EXPECT_LE(best, 100ms) << wait.what;
    }
    // No flag is passed and no task runs this, so only the limit of one second can end it.
    EXPECT_EQ(KX_connect(unanswered_name, 80, SOCK_STREAM, 1s), KX_FAILED) << "its time counts for the look-up too";
    KX_closesocket(silent);
    ::close(ends[0]);
    ::close(ends[1]);
}

TEST(Abort, aPlainStoreIsNoticed)
{
    ABORTFLAG flag = 0;
    std::thread other([&] {
        std::this_thread::sleep_for(20ms);
        // Without KXAbort nothing wakes the sleeper, which has to look at the flag by itself.
        flag = 1;
    });
    EXPECT_TRUE(KX_sleepCancelAllowed(1h, &flag));
    other.join();
}

TEST(Pool, anErrorEndsTheTaskAlone)
{
    auto task = threadpoolExecute([](ABORTFLAG&) { throw std::runtime_error("no paper"); });
    ASSERT_TRUE(task);
    task->join();
    EXPECT_FALSE(task->running());
    // An int is no std::exception, so it takes the pool's last catch; uncaught, it would end the
    // whole program.
    threadpoolExecute([](ABORTFLAG&) { throw 7; })->join();
}

TEST(Pool, aStopReachesTasksThatStartDuringIt)
{
    const auto sleeper = [](ABORTFLAG& abort) { KX_sleepCancelAllowed(1h, &abort); };
    threadpoolExecute([&](ABORTFLAG& abort) {
        sleeper(abort);
        // The outer task is still in the list, so the stop is still on and this one starts with
        // its flag at -1. Otherwise its sleep would outlast the minute below.
        threadpoolExecute(sleeper);  // as a listener does that has just accepted
    });
    threadpoolAbort();
    ASSERT_TRUE(threadpoolWait(1min));
    threadpoolExecute([](ABORTFLAG& abort) { EXPECT_EQ(abort, 0) << "that stop is over"; })->join();
}

TEST(Parallel, pipelineKeepsOrderAndStopsAtTheFirstFailure)
{
    struct BLOCK {
        int number = 0, value = 0;
    };
    // No block has number -1, so that run goes through all 1000. In the other, blocks 0 to 39
    // reach `seen` and 40 ends the run, though with six blocks in work the first step may already
    // have doubled some up to 45.
    for (const int failing : {-1, 40}) {
        std::array<BLOCK, 6> blocks;
        int next = 0;
        std::vector<int> seen;
        const KXSTEP<BLOCK> steps[] = {
            {false,
             [](BLOCK& b) {
                 b.value = b.number * 2;
                 return 0;
             }},
            {true,
             [&](BLOCK& b) {
                 if (b.number == failing) return -5;
                 // Needs no lock, since an ordered step handles one block at a time.
                 seen.push_back(b.value);
                 return 0;
             }},
        };
        const int result = KXPipeline<BLOCK>(
            blocks,
            [&](BLOCK& b) {
                b.number = next;
                return next++ < 1000;
            },
            steps);
        EXPECT_EQ(result, failing < 0 ? 0 : -5);
        ASSERT_EQ(seen.size(), failing < 0 ? 1000u : 40u);
        for (std::size_t i = 0; i < seen.size(); ++i) ASSERT_EQ(seen[i], static_cast<int>(2 * i));
    }
}

TEST(Parallel, loopsAndGroupsSeeTheirResults)
{
    std::vector<int> values(100000);
    KXParallelFor(values.size(), 100, [&](std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i) values[i] = 1;
    });
    long sum = 0;
    for (const int value : values) sum += value;
    EXPECT_EQ(sum, 100000);
    KXTASKGROUP group;
    std::atomic<int> done = 0;
    for (int i = 0; i < 50; ++i) group.run([&] { ++done; });
    group.run([] { throw std::runtime_error("one fails"); });
    EXPECT_THROW(group.wait(), std::runtime_error);
}

TEST(Parallel, groupsInsideOthersEndThoughEveryCoreWaits)
{
    // 64 outer tasks with 4 inner ones each make 256. If waiting threads merely slept, all could
    // end up waiting for tasks that no thread is left to run, and the test would hang.
    std::atomic<int> done = 0;
    KXParallelFor(64, 1, [&](std::size_t first, std::size_t end) {
        KXTASKGROUP outer;
        for (std::size_t i = first; i < end; ++i)
            outer.run([&] {
                KXTASKGROUP inner;
                for (int j = 0; j < 4; ++j) inner.run([&] { ++done; });
                inner.wait();
            });
        outer.wait();
    });
    EXPECT_EQ(done, 64 * 4);
}
