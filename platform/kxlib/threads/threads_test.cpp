#include "kxlib/threads/abort.h"
#include "kxlib/threads/parallel.h"
#include "kxlib/threads/pool.h"

#include <array>
#include <gtest/gtest.h>
#include <stdexcept>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

TEST(Abort, endsEveryWaitAtOnce)
{
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const std::function<void(ABORTFLAG&)> waits[] = {
        [](ABORTFLAG& abort) { EXPECT_TRUE(KX_sleepCancelAllowed(1h, &abort)); },
        [&](ABORTFLAG& abort) {
            pollfd one{ends[0], POLLIN, 0};
            EXPECT_EQ(KXPoll({&one, 1}, 1h, &abort), -1);
        },
    };
    std::vector<KXTASK> tasks;
    for (const auto& wait : waits) tasks.push_back(threadpoolExecute(wait).value());
    std::this_thread::sleep_for(50ms);
    const auto start = std::chrono::steady_clock::now();
    threadpoolAbort();
    for (KXTASK& task : tasks) task.join();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 200ms);
    EXPECT_TRUE(threadpoolWait(1s));
    EXPECT_EQ(KXPoll({}, 10ms, nullptr), 0);
    ::close(ends[0]);
    ::close(ends[1]);
}

TEST(Abort, aPlainStoreIsNoticed)
{
    ABORTFLAG flag = 0;
    std::thread other([&] { std::this_thread::sleep_for(20ms); flag = 1; });
    EXPECT_TRUE(KX_sleepCancelAllowed(1h, &flag));
    other.join();
}

TEST(Pool, anErrorEndsTheTaskAlone)
{
    auto task = threadpoolExecute([](ABORTFLAG&) { throw std::runtime_error("no paper"); });
    ASSERT_TRUE(task);
    task->join();
    EXPECT_FALSE(task->running());
}

TEST(Parallel, pipelineKeepsOrderAndStopsAtTheFirstFailure)
{
    struct BLOCK { int number = 0, value = 0; };
    for (const int failing : {-1, 40}) {
        std::array<BLOCK, 6> blocks;
        int next = 0;
        std::vector<int> seen;
        const KXSTEP<BLOCK> steps[] = {
            {false, [](BLOCK& b) { b.value = b.number * 2; return 0; }},
            {true, [&](BLOCK& b) { if (b.number == failing) return -5; seen.push_back(b.value); return 0; }},
        };
        const int result = KXPipeline<BLOCK>(blocks, [&](BLOCK& b) { b.number = next; return next++ < 1000; }, steps);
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
