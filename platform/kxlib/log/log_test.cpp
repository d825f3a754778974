/*
 * Checks the log through its public calls: the backlog of the process, listeners, filters, the log
 * file and the separate log of a step. The tests log on their own thread or on short-lived ones
 * and then read back what was kept. Backlog, log level and log file belong to the process, so one
 * test's messages are still there for the next. The tests therefore use job numbers of their own,
 * compare with an earlier count, or set the level back.
 */
#include "kxlib/items/job.h"
#include "kxlib/log/filter.h"
#include "kxlib/log/step.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

TEST(Log, keepsMessagesByJobAndLevel)
{
    {
        // The job holds only inside these braces. The error logged behind them belongs to no job,
        // so the queries for job 7 find one error and, with the warning, two messages.
        const KXLOGJOB job(7);
        KXLOG(LOG_LEVEL_ERROR, "Cannot read %s", "a\nb");
        KXLOG(LOG_LEVEL_WARNING, "slow");
    }
    KXLOG(LOG_LEVEL_ERROR, "of nobody");
    const auto errors = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, 7);
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_EQ(errors[0].text, "Cannot read a b");
    EXPECT_EQ(errors[0].module, "log_test");
    EXPECT_EQ(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 60, 7).size(), 2u);
    // This counts the whole process, so it needs a backlog without other messages of the last 60
    // seconds.
    EXPECT_EQ(GetErrorMessagesWithBacklog(60).size(), 3u);
    LogError("node\n2026-01-01 forged", "routine", LOG_LEVEL_ERROR, "relayed");
    EXPECT_EQ(GetErrorMessagesWithBacklog(60).back().module, "node 2026-01-01 forged");
}

// A log file of a test's own, which goes with it.
struct LOGFILE {
    // The process id keeps test programs that run side by side apart. Within one process the name
    // is the same each time, so a test's file must be gone before the next test makes its own.
    const std::string path = testing::TempDir() + "log_test_" + std::to_string(::getpid());
    ~LOGFILE() { std::filesystem::remove(path); }
};

TEST(Log, aPlaceThatLogsWithoutEndIsCutShort)
{
    const LOGFILE file;
    ASSERT_EQ(LogErrorLogtofile(file.path), 0);
    // Earlier tests in this process may have left messages, so only the growth is checked. Of the
    // 3001 messages logged here fewer than 1500 may arrive, but the one from another line must.
    const std::size_t before = GetErrorMessagesWithBacklog(60).size();
    for (int i = 0; i < 3000; ++i) KXLOG(LOG_LEVEL_ERROR, "nonsense from a peer");
    KXLOG(LOG_LEVEL_ERROR, "from elsewhere");
    EXPECT_LT(GetErrorMessagesWithBacklog(60).size(), before + 1500);
    EXPECT_EQ(GetErrorMessagesWithBacklog(60).back().text, "from elsewhere");
}

// A document that talks without end pushes nobody else's reasons out, and its own first and last words stay.
TEST(Log, eachStepHasALogOfItsOwn)
{
    const KXSTEPLOG quiet(10);
    KXLOG(LOG_LEVEL_ERROR, "a reason");
    std::thread([] {
        KXSTEPLOG talking(11);
        const std::string long_text = "é" + std::string(2000, 'x');
        // 30000 messages are more than the 20,000 of the backlog, so without a limit they would
        // push out "a reason" of job 10. Each is some 2000 bytes long, and the step must keep it
        // below 1100.
        for (int i = 0; i < 30000; ++i) KXLOG(LOG_LEVEL_WARNING, "%d %s", i, long_text.c_str());
        KXLOG(LOG_LEVEL_JOB, "no reason");
        std::thread([] {
            // A plain std::thread doesn't take over the job of the thread that starts it, so the
            // task names job 11 itself.
            const KXLOGJOB task(11);
            KXLOG(LOG_LEVEL_ERROR, "of a task");
            KXNoteWriteError(ENOSPC);
            KXNoteFailureCause(FAILURE_OF_DOCUMENT);
        }).join();
        const std::vector<LOGMESSAGE> messages = talking.messages();
        EXPECT_LE(messages.size(), 40u);
        EXPECT_TRUE(messages.front().text.starts_with("0 éx"));
        EXPECT_LT(messages.front().text.size(), 1100u);
        EXPECT_TRUE(messages.end()[-2].text.starts_with("29999 "));
        EXPECT_EQ(messages.back().text, "of a task");
        EXPECT_EQ(talking.cause(), FAILURE_NO_ROOM) << "what follows from it doesn't count";

        // Messages and cause both start afresh: neither the warnings of job 11 nor its
        // FAILURE_NO_ROOM may show up under job 12.
        talking.goOnWith(12);
        KXLOG(LOG_LEVEL_ERROR, "of the next page");
        ASSERT_EQ(talking.messages().size(), 1u);
        EXPECT_EQ(talking.messages()[0].job_id, 12u);
        EXPECT_EQ(talking.cause(), FAILURE_OF_ITS_OWN);
    }).join();
    ASSERT_EQ(quiet.messages().size(), 1u);
    EXPECT_EQ(quiet.messages()[0].text, "a reason");
    {
        // Two step logs for job 10 exist at once here. The newer one gets the message, and `quiet`
        // stays at its single one.
        const KXSTEPLOG next_step(10);
        KXLOG(LOG_LEVEL_ERROR, "of the next step");
        EXPECT_EQ(next_step.messages().size(), 1u) << "the one before may still be tidying up";
    }
    EXPECT_EQ(quiet.messages().size(), 1u);
    EXPECT_EQ(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, 10).size(), 2u) << "nor out of the server's log";
}

TEST(Log, aStepKeepsItsWarningsWhateverIsLogged)
{
    const KXSTEPLOG step(9);
    LogErrorSetLoglevel(LOG_LEVEL_ERROR);
    KXLOG(LOG_LEVEL_WARNING, "an ink is missing");
    // The level holds for the process, so it is set back before the next test logs anything below
    // an error.
    LogErrorSetLoglevel(LOG_LEVEL_JOB);
    EXPECT_EQ(step.messages().size(), 1u);
    EXPECT_TRUE(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 60, 9).empty());
}

TEST(Log, listenerMayLogAndRemoveItself)
{
    int heard = 0, id = 0;
    // The listener removes itself while it is being called, so removing mustn't wait for the
    // delivery it is part of. Its own message isn't delivered to it, and "second" comes too late,
    // which leaves `heard` at 1.
    id = LogErrorAddClient([&](const LOGMESSAGE& message) {
        ++heard;
        KXLOG(LOG_LEVEL_ERROR, "about %s", message.text.c_str());
        LogErrorRemoveClient(id);
    });
    KXLOG(LOG_LEVEL_ERROR, "first");
    KXLOG(LOG_LEVEL_ERROR, "second");
    EXPECT_EQ(heard, 1);
}

TEST(Log, aFilterDecidesOnTheMessagesOfItsThread)
{
    const KXLOGJOB job(8);
    {
        // What the filter logs goes past the filter itself, and ahead of the message it is looking
        // at: "saw first" stands before "first!". The answer false drops "again!", but "saw again"
        // stays.
        const KXLOGFILTER filter([](LOGMESSAGE& message) {
            KXLOG(LOG_LEVEL_ERROR, "saw %s", message.text.c_str());
            message.text += '!';
            return message.text != "again!";
        });
        KXLOG(LOG_LEVEL_ERROR, "first");
        KXLOG(LOG_LEVEL_ERROR, "again");
        std::thread([] {
            const KXLOGJOB same(8);
            KXLOG(LOG_LEVEL_ERROR, "of another thread");
        }).join();
    }
    KXLOG(LOG_LEVEL_ERROR, "later");
    std::string all;
    for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, 8))
        all += message.text + '\n';
    EXPECT_EQ(all, "saw first\nfirst!\nsaw again\nof another thread\nlater\n");
}

TEST(Log, aFileThatIsTooLargeLosesItsOlderHalf)
{
    const LOGFILE file;
    const std::string text(1 << 20, 'x');
    ASSERT_EQ(LogErrorLogtofile(file.path), 0);
    // 120 messages of 1 MiB go beyond the 100 MiB that the file must stay under, so older lines
    // have to go on the way.
    for (int i = 0; i < 120; ++i) KXLOG(LOG_LEVEL_ERROR, "%d %s", i, text.c_str());
    KXLOG(LOG_LEVEL_ERROR, "the last one");
    EXPECT_LT(std::filesystem::file_size(file.path), std::size_t{100} << 20);
    EXPECT_GT(std::filesystem::file_size(file.path), std::size_t{50} << 20);
    std::ifstream in(file.path);
    std::string first, last;
    std::getline(in, first);
    // A line begins with its date, so "20" is the start of the year. A cut in the middle of a line
    // would leave an "x" here.
    EXPECT_TRUE(first.starts_with("20")) << "lines stay whole: " << first.substr(0, 50);
    for (std::string line; std::getline(in, line);) last = line;
    EXPECT_TRUE(last.ends_with("the last one"));
    EXPECT_LT(GetErrorMessagesWithBacklog(60).size(), 20u) << "nor do large messages fill the memory";
}

TEST(Log, trimKeepsYoungLines)
{
    const LOGFILE file;
    // The temporary stream is closed at the end of this statement, so the old line is in the file
    // before the log opens it.
    std::ofstream(file.path) << "2001-01-01 00:00:00 +0000 2 old x gone\n";
    ASSERT_EQ(LogErrorLogtofile(file.path), 0);
    KXLOG(LOG_LEVEL_ERROR, "stays");
    LogErrorTrimLogfile(3600);
    // Logging must go on into the trimmed file, behind the line that was kept.
    KXLOG(LOG_LEVEL_ERROR, "comes after");
    std::ifstream in(file.path);
    std::string first, second, third;
    std::getline(in, first);
    std::getline(in, second);
    EXPECT_NE(first.find("stays"), std::string::npos);
    EXPECT_NE(second.find("comes after"), std::string::npos);
    EXPECT_FALSE(std::getline(in, third));
}
