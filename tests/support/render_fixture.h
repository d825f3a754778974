/*
 * Builds a new directory tree for each test, opens the store and the job queue in it, and takes
 * both down again afterwards. The order in SetUp matters: the configuration and the store are
 * found through paths relative to the new current directory, and items can be stored only when the
 * store is open. For each driver the printer and the media set-up come first, because the page
 * set-up refers to their keys. Tests then take copies of the page set-ups by the driver's name.
 */
#pragma once
// A scratch installation with item store, job queue and the test plug-ins. One printer for each driver, with a page
// set-up and a media set-up of the same name.

#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "shared/render/job/process.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <string>
#include <unistd.h>

class Installation : public testing::Test {
protected:
    void SetUp() override
    {
        // Two levels above the test program: /b/programs/test leads to /b/tests. It is asked of
        // the running process, so the current directory, which changes below, has no part in it.
        const std::filesystem::path plugins =
            std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "tests";
        // The process id keeps test programs that run at once apart. Tests of one process use the
        // same path in turn, so TearDown must have removed it: a symbolic link that still exists
        // would make SetUp throw.
        root = std::filesystem::temp_directory_path() / ("render_test_" + std::to_string(::getpid()));
        std::filesystem::create_directories(root / "etc");
        // The process goes on with its job numbers, and looks here for the next ones.
        static unsigned job_numbers = 1;
        // The first test of a process writes 1001, the second 2001. Numbers stay distinct as long
        // as no test uses up a thousand.
        std::ofstream(root / "etc/jobid.seq") << (job_numbers += 1000);
        const std::filesystem::path profiles = "/usr/share/color/icc/ghostscript";
        for (const auto& [name, from] :
             {std::pair("match/cmyk.icc", "default_cmyk.icc"), std::pair("monitors/sRGB.icc", "default_rgb.icc")}) {
            const std::filesystem::path to = root / "lib/icc" / name;
            std::filesystem::create_directories(to.parent_path());
            std::filesystem::create_symlink(profiles / from, to);
        }
        std::filesystem::current_path(root);
        KXCreateDefaultConfigFile("etc/kx.conf");
        KXReadConfiguration("etc/kx.conf");
        // A failed ASSERT leaves SetUp at once; gtest then skips the test's body but still calls
        // TearDown.
        ASSERT_EQ(KXInitDB("lib/defaultkx", KXDB_OWNER, {}), 0);
        ASSERT_EQ(KXInitialiseJobQueue({}), 0);
        kxdrivers = {(plugins / drivers).string(), KXGetOutputDriverList(plugins / drivers)};
        kxinputfilters = {(plugins / "inputfilters").string(), KXGetInputFilterList(plugins / "inputfilters")};
        for (const OUTPUTDRIVERINFO& info : kxdrivers.infos) {
            // Cut at the first dot, so "abc.so" gives "abc"; a name without a dot stays whole.
            const std::string name = info.file_name.substr(0, info.file_name.find('.'));
            // The media set-up and the page set-up must agree on this, so both get the same value.
            const int screening = info.flags & OUTPUTDRIVER_SCREENED ? 8 : 0;
            const auto printer =
                KXPutNewDBFile<TYPE_PRINTER>(name, {.flags = PRINTER_ENABLED, .driver_file_name = info.file_name});
            const auto media = KXPutNewDBFile<TYPE_MEDIASETUP>(name, {.driver_file_name = info.file_name,
                                                                      .x_resolution = 100,
                                                                      .colourspace = CS_CMYK,
                                                                      .screening_method = screening});
            PAGESETUP pagesetup;
            pagesetup.x_resolution = 100;
            pagesetup.colourspace = CS_CMYK;
            pagesetup.screening_method = screening;
            pagesetup.printer_key = printer->key;
            pagesetup.media_key = media->key;
            pagesetups[name] = KXPutNewDBFile<TYPE_PAGESETUP>(name, pagesetup)->key;
        }
    }
    void TearDown() override
    {
        // The reverse of SetUp: the queue ends while the store is still open, and the process
        // leaves the directory before it is removed.
        KXShutdownJobQueue();
        KXCloseDB();
        std::filesystem::current_path("/");
        std::filesystem::remove_all(root);
    }
    // As a shutdown does it. The queues and the store stay, so that all may be started again.
    static void stopServer()
    {
        const auto letQueuesRun = [](bool running) {
            // Counts through the queues' numbers, both ends included, so a queue added between
            // these two is covered as well.
            for (unsigned queue = QUEUE_SPOOL; queue <= QUEUE_ASSET; ++queue)
                KXJobSetQueueState(static_cast<KXQUEUE>(queue), running);
        };
        KXAbort(server_shutting_down);
        letQueuesRun(false);
        threadpoolAbort();
        // A mere EXPECT, so that the queues run again even after a failure. The flag is cleared
        // only after this wait, as tasks that are still ending must see it, and before the queues
        // restart, or new work would meet it.
        EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
        server_shutting_down = 0;
        letQueuesRun(true);
    }
    PAGESETUP pagesetup(const std::string& name)
    {
        // A copy, which a test may change without touching the stored item. An unknown name makes
        // at() throw.
        PAGESETUP copy = *KXGetDBFileUsingKey<TYPE_PAGESETUP>(pagesetups.at(name));
        copy.key = pagesetups.at(name);
        return copy;
    }
    static std::string lastError()
    {
        const auto messages = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, 0);
        return messages.empty() ? "" : messages.back().text;
    }
    static std::set<std::string> printFiles()
    {
        std::set<std::string> files;
        for (const auto& entry : std::filesystem::directory_iterator(KXGetVariables()->print_dir))
            files.insert(entry.path().filename());
        return files;
    }

    // SetUp reads this, so a derived fixture must set another folder before that, for example in
    // its constructor.
    const char* drivers = "drivers";  // their folder
    std::filesystem::path root;
    std::map<std::string, KXKEY_ELEMENT> pagesetups;
};
