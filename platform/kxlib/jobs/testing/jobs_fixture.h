/*
 * Runs a real job queue and database for each test in a temporary directory that TearDown removes
 * again. SetUp makes that directory the current one, writes a configuration and starts database
 * and queue; TearDown stops them in the opposite order. jobIn and withFile build records for the
 * tests, and jobIn relies on the page set-up that SetUp stored.
 */
#pragma once
// Job queues for tests.

#include "kxlib/jobs/jobs.h"
#include "kxlib/store/sqlite.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace fs = std::filesystem;

inline KXKEY_ELEMENT pagesetup;

// Each test has an installation of its own.
class Jobs : public testing::Test {
protected:
    void SetUp() override
    {
        root = fs::temp_directory_path() / ("jobs_test_" + std::to_string(::getpid()) + "_" + std::to_string(++count));
        fs::create_directories(root / "lib");
        fs::current_path(root);
        // bytesKeptFree in room.cpp makes 3 MB of this, so little that the disk of a test machine
        // seldom counts as full.
        KXReadConfiguration(file("etc/kx.conf", "free_space_reserve = 0.003"));
        ASSERT_EQ(KXInitDB(KXGetVariables()->database_path, KXDB_OWNER, {}), 0);
        pagesetup = KXPutNewDBFile<TYPE_PAGESETUP>("of all jobs", {})->key;
        ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    }
    void TearDown() override
    {
        KXShutdownJobQueue();
        KXCloseDB();
        // Leaves the directory before it goes.
        fs::current_path("/");
        fs::remove_all(root);
    }
    static void restart()
    {
        KXShutdownJobQueue();
        ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    }
    static void restartAfterCrash(const std::function<void()>& meanwhile = [] {})
    {  // which leaves the file that an orderly stop removes
        const std::string left = KXGetVariables()->database_path + ".jobs.interrupted";
        fs::rename(left, "kept");
        KXShutdownJobQueue();
        fs::rename("kept", left);
        // Runs while the queue is down and the file is back, so a test can change what the next
        // start finds.
        meanwhile();
        ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    }
    // The job must exist, as the result of the search is dereferenced.
    static bool take(unsigned id) { return KXJobTake(*KXJobFindByJobIDReadonly(id), unused) != nullptr; }
    static std::string file(const std::string& path, const std::string& content = "content")
    {
        fs::create_directories(fs::path(path).parent_path());
        std::ofstream(path) << content;
        return path;
    }
    static int rows(const char* table)
    {
        SQLCONNECTION database;
        database.open(KXGetVariables()->database_path + ".jobs");
        SQLSTATEMENT count = database.prepare((std::string("SELECT count(*) FROM ") + table).c_str());
        // A count is never negative, so -1 can only mean that the query gave no row.
        return count.row() ? static_cast<int>(count.number(0)) : -1;
    }
    static inline int count = 0;
    static inline ABORTFLAG unused = 0;  // of workers whom nobody stops
    fs::path root;
};

inline KXJOB jobIn(KXQUEUE queue, unsigned id, JOBSTATUS status = JOBSTATUS_WAITING)
{
    return {
        .name = "job " + std::to_string(id), .id = id, .status = status, .queue = queue, .pagesetup_key = pagesetup};
}

inline KXJOB withFile(KXJOB job, const std::string& path, std::uint64_t size)
{
    job.input_pages = {{.received_files = {{.path = path, .size = size}}}};
    return job;
}
