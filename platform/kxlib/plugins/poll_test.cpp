/*
 * Polls one input filter three times against a fresh database and job queue in a temporary
 * directory, and expects one more spooled job after each poll. On the way it checks that the
 * filter's job list is stored before the queue reports a change, that an interrupted poll doesn't
 * queue a job twice, and that a plug-in outside the table is refused.
 */
#include "kxlib/jobs/jobs.h"
#include "kxlib/net/remote.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <unistd.h>

namespace fs = std::filesystem;

TEST(Poll, queuesEachNewJobOnce)
{
    // The path must be made absolute before the test changes its working directory below.
    kxinputfilters = {.directory = fs::absolute("plugins"), .infos = {{.file_name = "swan.so"}}};
    const fs::path before = fs::current_path(),
                   root = fs::temp_directory_path() / ("poll_test_" + std::to_string(::getpid()));
    fs::create_directories(root / "etc");
    fs::create_directories(root / "lib");
    fs::current_path(root);
    KXCreateDefaultConfigFile("etc/kx.conf");
    KXReadConfiguration("etc/kx.conf");
    ASSERT_EQ(KXInitDB(KXGetVariables()->database_path, KXDB_OWNER, {}), 0);

    INPUTFILTER filter{.flags = INPUTFILTER_POLLED, .plugin_file_name = "swan.so"};
    const DBASEFILEINFO info = *KXPutNewDBFile<TYPE_INPUTFILTER>("press", filter);
    const auto isListFound = [&](unsigned, const OWNERSHIP*, unsigned) {
        EXPECT_TRUE(KXGetDBFileUsingId<TYPE_INPUTFILTER>(info.id)->joblist_key.isSet())
            << "a kill now would queue the job once more";
    };
    ASSERT_EQ(KXInitialiseJobQueue({.job_changed = isListFound}), 0);
    for (unsigned polls = 1; polls <= 3; ++polls) {
        // The spool must hold 3 jobs after this poll too: the marked entry's job is already there,
        // and only a new one may join it.
        if (polls == 3) {  // a kill came when its job was queued and before that was noted
            auto jobs = *KXGetDBFileUsingKey(filter.joblist_key);
            jobs.back().job_id |= 1u << 31;
            KXPutDBFileUsingKey(filter.joblist_key, jobs);
        }
        unsigned options = 0;
        EXPECT_EQ(KXPollInputFilter({}, info, filter, options), 0);
        EXPECT_EQ(options & POLL_UNCHANGED, 0u);
        EXPECT_EQ(KXJobGetQueueAsJobids(QUEUE_SPOOL, false).size(), polls);
    }
    const auto job = KXJobGetNextJob(QUEUE_SPOOL);
    EXPECT_EQ(job->name, "remote 1");
    EXPECT_EQ(job->pagesetup_key, (KXKEY_ELEMENT{4, 2}));
    EXPECT_EQ(job->inputfilter_key, info.key);
    EXPECT_EQ(job->input_pages[0].received_files[0].path, "/out/a.tif");
    EXPECT_GT(KXGetDBFileUsingId<TYPE_INPUTFILTER>(info.id)->last_poll, 0);

    filter.plugin_file_name = "../swan.so";
    unsigned options = 0;
    EXPECT_EQ(KXPollInputFilter({}, info, filter, options), -1) << "only plug-ins of the table are loaded";
    // The options started at 0, so the failed poll itself has set this flag.
    EXPECT_EQ(options, POLL_UNCHANGED);
    KXShutdownJobQueue();
    KXCloseDB();
    // The old working directory is restored before the temporary one, which was current until
    // here, is removed.
    fs::current_path(before);
    fs::remove_all(root);
}
