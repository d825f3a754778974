#include "kxlib/items/job.h"
#include "kxlib/log/filter.h"
#include "kxlib/log/log.h"

#include <fstream>
#include <gtest/gtest.h>
#include <thread>

TEST(Log, keepsMessagesByJobAndLevel)
{
    {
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
    EXPECT_EQ(GetErrorMessagesWithBacklog(60).size(), 3u);
    LogError("node\n2026-01-01 forged", "routine", LOG_LEVEL_ERROR, "relayed");
    EXPECT_EQ(GetErrorMessagesWithBacklog(60).back().module, "node 2026-01-01 forged");
}

TEST(Log, listenerMayLogAndRemoveItself)
{
    int heard = 0, id = 0;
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

TEST(Log, trimKeepsYoungLines)
{
    const std::string path = testing::TempDir() + "trim.log";
    std::ofstream(path) << "2001-01-01 00:00:00 +0000 2 old x gone\n";
    ASSERT_EQ(LogErrorLogtofile(path), 0);
    KXLOG(LOG_LEVEL_ERROR, "stays");
    LogErrorTrimLogfile(3600);
    KXLOG(LOG_LEVEL_ERROR, "comes after");
    std::ifstream in(path);
    std::string first, second, third;
    std::getline(in, first);
    std::getline(in, second);
    EXPECT_NE(first.find("stays"), std::string::npos);
    EXPECT_NE(second.find("comes after"), std::string::npos);
    EXPECT_FALSE(std::getline(in, third));
}
