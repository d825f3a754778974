#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/items/output.h"
#include "kxlib/log/step.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/sqlite.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "tests/support/killed_writers.h"
#include "tests/support/small_disk.h"

#include <array>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <thread>

namespace fs = std::filesystem;

static KXKEY_ELEMENT pagesetup;

// Each test has an installation of its own.
class Jobs : public testing::Test {
protected:
    void SetUp() override
    {
        root = fs::temp_directory_path() / ("jobs_test_" + std::to_string(::getpid()) + "_" + std::to_string(++count));
        fs::create_directories(root / "lib");
        fs::current_path(root);
        KXReadConfiguration(file("etc/kx.conf", "free_space_reserve = 0.003"));
        ASSERT_EQ(KXInitDB(KXGetVariables()->database_path, KXDB_OWNER, {}), 0);
        pagesetup = KXPutNewDBFile<TYPE_PAGESETUP>("of all jobs", {})->key;
        ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    }
    void TearDown() override
    {
        KXShutdownJobQueue();
        KXCloseDB();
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
        meanwhile();
        ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    }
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
        return count.row() ? static_cast<int>(count.number(0)) : -1;
    }
    static inline int count = 0;
    static inline ABORTFLAG unused = 0;  // of workers whom nobody stops
    fs::path root;
};

static KXJOB jobIn(KXQUEUE queue, unsigned id, JOBSTATUS status = JOBSTATUS_WAITING)
{
    return {
        .name = "job " + std::to_string(id), .id = id, .status = status, .queue = queue, .pagesetup_key = pagesetup};
}

static KXJOB withFile(KXJOB job, const std::string& path, std::uint64_t size)
{
    job.input_pages = {{.received_files = {{.path = path, .size = size}}}};
    return job;
}

TEST_F(Jobs, followTheirRoute)
{
    const struct {
        const char* what;
        KXQUEUE from;
        std::vector<RIPJOBPAGETYPE> pages;
        unsigned flags;
        bool pagesetup;
        KXQUEUE to;
    } cases[] = {
        {"received", QUEUE_SPOOL, {}, 0, true, QUEUE_AUTODETECT},
        {"known", QUEUE_AUTODETECT, {}, 0, true, QUEUE_IMAGE},
        {"asset", QUEUE_AUTODETECT, {}, JOB_ASSET, true, QUEUE_ASSET},
        {"without page set-up", QUEUE_AUTODETECT, {}, 0, false, QUEUE_ASSET},
        {"imaged", QUEUE_IMAGE, {PAGE_IMAGED}, 0, true, QUEUE_RENDER},
        {"rendered to print", QUEUE_RENDER, {PAGE_IMAGED, PAGE_NEST, PAGE_PRINT}, 0, true, QUEUE_PRINT},
        {"rendered to nest", QUEUE_RENDER, {PAGE_DUPLEX, PAGE_NEST}, 0, true, QUEUE_NEST},
        {"rendered for duplex", QUEUE_RENDER, {PAGE_DUPLEX}, 0, true, QUEUE_DUPLEX},
        {"rendered to nothing", QUEUE_RENDER, {PAGE_IMAGED}, 0, true, QUEUE_DONE},
        {"printed", QUEUE_PRINT, {}, 0, true, QUEUE_DONE},
        {"nested", QUEUE_NEST, {}, 0, true, QUEUE_NESTED},
        {"duplexed", QUEUE_DUPLEX, {}, 0, true, QUEUE_DUPLEXED},
        {"finished", QUEUE_DONE, {}, 0, true, QUEUE_DONE},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        KXJOB job = jobIn(c.from, ++id, JOBSTATUS_ACTIVE);
        job.flags = c.flags;
        if (!c.pagesetup) job.pagesetup_key = {};
        for (const auto type : c.pages) job.output_pages.push_back({.type = type});
        ASSERT_EQ(KXJobAddToQueue(job), 0) << c.what;
        ASSERT_EQ(KXJobPushNextQueue(id), 0) << c.what;
        const auto moved = KXJobFindByJobIDReadonly(id);
        EXPECT_EQ(moved->queue, c.to) << c.what;
        EXPECT_EQ(moved->status, c.from != c.to ? JOBSTATUS_WAITING : JOBSTATUS_ACTIVE) << c.what;
        KXJobRemove(id);
    }
    KXJobAddToQueue(jobIn(QUEUE_ASSET, 99, JOBSTATUS_ACTIVE));
    KXJobPushNextQueue(99);
    EXPECT_EQ(KXJobFindByJobIDReadonly(99)->queue, QUEUE_ASSET);
    EXPECT_EQ(KXJobFindByJobIDReadonly(99)->status, JOBSTATUS_AVAILABLE);

    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_ASSET}) {
        KXJOB page = jobIn(queue, ++id, JOBSTATUS_ACTIVE);
        page.document_name = "book";
        KXJobAddToQueue(page);
        EXPECT_FALSE(isForOnePage(*KXJobFindByJobIDReadonly(id)));
        KXJobPushNextQueue(id);
        const auto imaged = KXJobFindByJobIDReadonly(id);
        EXPECT_TRUE(isForOnePage(*imaged)) << "its document's other pages have jobs of their own";
        EXPECT_EQ(imaged->status, queue == QUEUE_ASSET ? JOBSTATUS_AVAILABLE : JOBSTATUS_WAITING);
    }
    EXPECT_EQ(KXJobPushNextQueue(100), -1);
}

TEST_F(Jobs, ofAPoolGoToThePrinterWithTheLeastToDo)
{
    PAGESETUPPOOL pool;
    const struct {
        bool enabled;
        int jobs;
    } printers[] = {{false, 0}, {true, 2}, {true, 1}, {true, 1}};
    unsigned id = 0;
    for (const auto& p : printers) {
        const auto printer = KXPutNewDBFile<TYPE_PRINTER>("printer", {.flags = p.enabled ? PRINTER_ENABLED : 0u});
        const auto pagesetup = KXPutNewDBFile<TYPE_PAGESETUP>("set-up", {.printer_key = printer->key});
        pool.members.push_back({.key = pagesetup->key});
        for (int i = 0; i < p.jobs; ++i) {
            KXJOB job = jobIn(QUEUE_RENDER, ++id);
            job.pagesetup_key = pagesetup->key;
            KXJobAddToQueue(job);
            EXPECT_EQ(KXJobPrinterId(job), printer->id);
        }
    }
    KXJOB job = jobIn(QUEUE_SPOOL, 99, JOBSTATUS_ACTIVE);
    job.pagesetup_key = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("pool", pool)->key;
    KXJobAddToQueue(job);
    KXJobPushNextQueue(99);
    EXPECT_EQ(KXJobFindByJobIDReadonly(99)->pagesetup_key, pool.members[2].key);
}

TEST_F(Jobs, ofOneDocumentArePrintedInTheOrderOfItsPages)
{
    constexpr unsigned book = 100, poster = 200;
    const auto add = [](unsigned id, KXQUEUE queue, JOBSTATUS status, unsigned document, unsigned page) {
        KXJOB job = withFile(jobIn(queue, id, status), "spool/" + std::to_string(document), 7);
        job.printer_id = 5;
        job.document = document;
        job.document_page = page;
        ASSERT_EQ(KXJobAddToQueue(job, queue == QUEUE_IMAGE), 0);
    };
    add(2, QUEUE_PRINT, JOBSTATUS_WAITING, book, 2);
    add(3, QUEUE_PRINT, JOBSTATUS_WAITING, poster, 1);
    const struct {
        const char* what;  // of the first page
        KXQUEUE queue;
        JOBSTATUS status;
        unsigned next;
    } cases[] = {
        {"is being rendered", QUEUE_RENDER, JOBSTATUS_ACTIVE, 3},
        {"waits for a slot", QUEUE_RENDER, JOBSTATUS_WAITING, 3},
        {"gave way and is imaged again", QUEUE_IMAGE, JOBSTATUS_WAITING, 3},
        {"has failed", QUEUE_RENDER, JOBSTATUS_FAILED, 2},
        {"is held", QUEUE_PRINT, JOBSTATUS_HELD, 2},
        {"came last", QUEUE_PRINT, JOBSTATUS_WAITING, 3},
        {"is printed", QUEUE_DONE, JOBSTATUS_WAITING, 2},
    };
    for (const auto& c : cases) {
        add(1, c.queue, c.status, book, 1);
        EXPECT_EQ(KXJobGetNextToPrint(5)->id, c.next) << c.what;
        KXJobRemove(1);
    }
    KXJobRemove(3);
    for (const unsigned film : {4, 5}) add(film, QUEUE_PRINT, JOBSTATUS_WAITING, book, 1);
    EXPECT_EQ(KXJobGetNextToPrint(5)->id, 4u) << "the films of a page have higher numbers than the page after it";
}

TEST_F(Jobs, thoseInFrontKeepTheirOrder)
{
    for (const unsigned id : {3, 1, 2}) KXJobAddToQueue(jobIn(QUEUE_PRINT, id), id != 3);
    std::vector<unsigned> order;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_PRINT)) order.push_back(job->id);
    EXPECT_EQ(order, (std::vector<unsigned>{1, 2, 3}));
}

TEST_F(Jobs, areTakenInOrderByPrinterAndOnce)
{
    for (unsigned id = 1; id <= 4; ++id) {
        KXJOB job = jobIn(QUEUE_PRINT, id);
        job.printer_id = id % 2 ? 7 : 8;
        KXJobAddToQueue(job, id == 4);
    }
    EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_PRINT, 4)), -1) << "the id is there";
    EXPECT_EQ(KXJobGetNextJob(QUEUE_PRINT, 8)->id, 4u) << "added at the front";
    EXPECT_EQ(KXJobGetNextJob(QUEUE_PRINT)->id, 4u);
    const auto first = KXJobGetNextJob(QUEUE_PRINT, 7);
    EXPECT_EQ(first->id, 1u);
    EXPECT_EQ(KXJobTake(*first, unused)->status, JOBSTATUS_ACTIVE);
    EXPECT_FALSE(KXJobTake(*first, unused)) << "taken already";
    EXPECT_EQ(first->status, JOBSTATUS_WAITING) << "a record never changes";
    EXPECT_EQ(KXJobGetNextJob(QUEUE_PRINT, 7)->id, 3u);
    KXJobSetStatus(3, JOBSTATUS_HELD);
    EXPECT_FALSE(KXJobGetNextJob(QUEUE_PRINT, 7));
    EXPECT_TRUE(KXJobGetNextJob(QUEUE_PRINT, 8));
    KXJobSetQueueState(QUEUE_PRINT, false);
    EXPECT_FALSE(KXJobGetNextJob(QUEUE_PRINT, 8));
    KXJobSetQueueState(QUEUE_PRINT, true);

    const auto idsOf = [](const auto& records) {
        std::vector<unsigned> ids;
        for (const auto& record : records) ids.push_back(record->id);
        return ids;
    };
    EXPECT_EQ(idsOf(KXJobGetPrintQueue(7)), (std::vector<unsigned>{1, 3}));
    restart();
    EXPECT_EQ(idsOf(KXJobGetGenericQueue(QUEUE_PRINT)), (std::vector<unsigned>{4, 1, 2, 3}));
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->status, JOBSTATUS_WAITING) << "a stop is no cancel";
    EXPECT_EQ(KXJobFindByJobIDReadonly(3)->status, JOBSTATUS_HELD);
    EXPECT_EQ(KXJobGetQueueAsJobids(QUEUE_PRINT, false, [](const OWNERSHIP& owner) { return owner.uid == 5; }).size(),
              0u);
    EXPECT_EQ(KXJobGetQueueAsJobids(QUEUE_PRINT, false).size(), 4u);
    EXPECT_EQ(KXJobGetQueueAsJobids(QUEUE_PRINT, true).size(), 0u);
}

TEST_F(Jobs, thePrintersTakeTurns)
{
    for (unsigned id = 1; id <= 10; ++id) {
        KXJOB job = jobIn(QUEUE_RENDER, id);
        job.printer_id = id == 7 ? 8 : id >= 9 ? 0 : 7;  // the last two have none
        KXJobAddToQueue(job);
    }
    std::vector<unsigned> order;
    const auto isNotTheFifth = [](const KXJOB& job) { return job.id != 5; };
    while (const auto next = KXJobGetNextWantedJob(QUEUE_RENDER, isNotTheFifth)) {
        KXJobTake(*next, unused);
        order.push_back(next->id);
    }
    EXPECT_EQ(order, (std::vector<unsigned>{1, 7, 9, 2, 10, 3, 4, 6, 8}));
}

TEST_F(Jobs, aStepBeginsWithTheJobAsItIsByThen)
{
    KXJobAddToQueue(jobIn(QUEUE_PRINT, 1));
    const auto seen = KXJobGetNextJob(QUEUE_PRINT);
    KXJobUpdate(1, [](KXJOB& job) { job.copies = 5; });
    EXPECT_EQ(KXJobTake(*seen, unused)->copies, 5u);
    KXJobSetStatus(1, JOBSTATUS_WAITING);
    ASSERT_EQ(KXJobsChange({{.id = 1, .to = QUEUE_RENDER}}), 0);
    EXPECT_FALSE(KXJobTake(*seen, unused)) << "it waits in another queue";
}

TEST_F(Jobs, progressIsShownAndUpdatesKeepTheirPlace)
{
    KXJobAddToQueue(jobIn(QUEUE_RENDER, 1));
    KXJobAddToQueue(jobIn(QUEUE_RENDER, 2));
    KXJobSetPercentage(1, 130);
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->percent, 100u);
    KXJobSetPercentageProcessTimeAndFlags(1, 40, 9, JOB_SECOND_PHASE);
    const auto edit = [](KXJOB& job) {
        EXPECT_EQ(job.percent, 40u);
        EXPECT_EQ(job.process_time, 9);
        EXPECT_EQ(job.flags, JOB_SECOND_PHASE);
        job.name = "new";
        job.percent = 50;
        job.queue = QUEUE_DONE;
    };
    EXPECT_EQ(KXJobUpdate(1, edit), 0);
    EXPECT_EQ(KXJobUpdate(3, edit), -1);
    EXPECT_EQ(KXJobUpdate(1, [](KXJOB& job) { job.comment = "seen"; }), 0);
    const auto next = KXJobGetNextJob(QUEUE_RENDER);
    EXPECT_EQ(next->id, 1u);
    EXPECT_EQ(next->name, "new");
    EXPECT_EQ(next->comment, "seen");
    EXPECT_EQ(next->percent, 50u);

    KXJOB imaged = jobIn(QUEUE_IMAGE, 4, JOBSTATUS_ACTIVE);
    imaged.percent = 100;
    KXJobAddToQueue(imaged);
    KXJobPushNextQueue(4);
    EXPECT_EQ(KXJobFindByJobIDReadonly(4)->percent, 0u) << "of the next step";
    restart();
    EXPECT_EQ(KXJobFindByJobIDReadonly(4)->percent, 0u);
}

TEST_F(Jobs, cancelledOnesEndAsSoonAsNobodyWorksOnThem)
{
    const struct {
        const char* what;
        KXQUEUE queue, ends_in;  // 0: it goes
        bool is_worked_on;
        unsigned flags;
    } cases[] = {
        {"waits", QUEUE_PRINT, KXQUEUE(), false, 0},
        {"is imaged", QUEUE_IMAGE, KXQUEUE(), true, 0},
        {"is rendered", QUEUE_RENDER, QUEUE_DONE, true, 0},
        {"is printed for a client that keeps none", QUEUE_PRINT, KXQUEUE(), true, JOB_J4},
    };
    for (const JOBSTATUS left_as : {JOBSTATUS_WAITING, JOBSTATUS_FAILED})
        for (const auto& c : cases) {
            KXJOB job = withFile(jobIn(c.queue, 1), file("spool/page"), 7);
            job.flags = c.flags;
            KXJobAddToQueue(job);
            ABORTFLAG abort = 0;
            if (c.is_worked_on) KXJobTake(job, abort);
            EXPECT_EQ(KXJobCancel(1), 0) << c.what;
            EXPECT_EQ(abort != 0, c.is_worked_on) << c.what;
            EXPECT_EQ(KXJobFindByJobIDReadonly(1) != nullptr, c.is_worked_on) << c.what;
            KXJobSetPercentage(1, 50);
            KXJobSetStatus(1, left_as);
            const auto left = KXJobFindByJobIDReadonly(1);
            EXPECT_EQ(left ? left->queue : KXQUEUE(), c.ends_in) << c.what;
            EXPECT_TRUE(!left || left->percent == 0) << c.what;
            EXPECT_EQ(fs::exists("spool/page"), left != nullptr) << c.what;
            KXJobRemove(1);
        }
    EXPECT_EQ(KXJobCancel(1), -1);
}

TEST_F(Jobs, aCancelCountsAlsoWhenTheDaemonIsKilledBeforeTheWorkerLetsGo)
{
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_PRINT}) {
        KXJobAddToQueue(jobIn(queue, queue));
        take(queue);
        KXJobCancel(queue);
        KXJobUpdate(queue, [](KXJOB& job) { job.comment = "the worker goes on for a moment"; });
    }
    restartAfterCrash();
    EXPECT_FALSE(KXJobFindByJobIDReadonly(QUEUE_IMAGE));
    EXPECT_EQ(KXJobFindByJobIDReadonly(QUEUE_PRINT)->queue, QUEUE_DONE);
}

TEST_F(Jobs, aCancelEndsAPageOrItsDocument)
{
    ABORTFLAG abort = 0;
    KXJOB page = withFile(jobIn(QUEUE_IMAGE, AllocateJobNo()), file("spool/book"), 7);
    page.document_name = "book";
    page.document_page = 2;
    KXJobAddToQueue(page);
    KXJobTake(page, abort);
    KXJobCancel(page.id);
    KXJobSetStatus(page.id, JOBSTATUS_WAITING);
    EXPECT_FALSE(KXJobFindByJobIDReadonly(page.id));
    const auto third = KXJobGetNextJob(QUEUE_IMAGE);
    ASSERT_TRUE(third);
    EXPECT_EQ(third->name, "book page 3");

    // It moves on just when the document is cancelled, and the worker has begun the fourth page.
    abort = 0;
    KXJobTake(*third, abort);
    KXJOB fourth = *third;
    fourth.id = AllocateJobNo();
    fourth.status = JOBSTATUS_ACTIVE;
    EXPECT_EQ(KXJobCancel(third->id, CANCEL_DOCUMENT), 0);
    KXJobPushNextQueue(third->id, fourth);
    EXPECT_TRUE(KXJobGetGenericQueue(QUEUE_RENDER).empty());
    EXPECT_NE(abort, 0);
    KXJobSetStatus(fourth.id, JOBSTATUS_WAITING);
    EXPECT_TRUE(KXJobGetGenericQueue(QUEUE_IMAGE).empty());
}

TEST_F(Jobs, aCancelThatComesTooLateEndsWhatAJobHasBecome)
{
    const struct {
        const char* what;
        KXQUEUE queue;
        JOBSTATUS further;
        KXCANCELSCOPE scope;
        bool ends;
    } cases[] = {
        {"the next page", QUEUE_IMAGE, JOBSTATUS_ACTIVE, CANCEL_PAGE, false},
        {"the rest of the document", QUEUE_IMAGE, JOBSTATUS_ACTIVE, CANCEL_REST, true},
        {"the parts of a page", QUEUE_RENDER, JOBSTATUS_WAITING, CANCEL_PAGE, true},
        {"a sheet with pages of others", QUEUE_NEST, JOBSTATUS_WAITING, CANCEL_PAGE, false},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        ABORTFLAG abort = 0;
        const KXJOB job = jobIn(c.queue, ++id);
        KXJobAddToQueue(job);
        KXJobTake(job, abort);
        KXJobCancel(id, c.scope);
        KXJobPushNextQueue(id, jobIn(c.queue, id + 1, c.further));
        KXJobSetStatus(++id, JOBSTATUS_WAITING);
        EXPECT_EQ(KXJobFindByJobIDReadonly(id) == nullptr, c.ends) << c.what;
    }
}

TEST_F(Jobs, callbacksHearOfEachChangeWithoutALock)
{
    std::vector<std::string> heard;
    KXShutdownJobQueue();
    KXInitialiseJobQueue({
        .queue_changed =
            [&](KXQUEUE queue, int printer) {
                heard.push_back("queue " + std::to_string(queue) + " " + std::to_string(printer));
            },
        .job_changed =
            [&](unsigned id, const OWNERSHIP* owner, unsigned) {
                heard.push_back("job " + std::to_string(id) + " of " + std::to_string(owner->uid));
                KXJobGetNextJob(QUEUE_PRINT);
                if (id == 1) KXJobSetStatus(2, JOBSTATUS_HELD);
            },
        .jobs_changed =
            [&](const std::vector<unsigned>& ids) { heard.push_back(std::to_string(ids.size()) + " jobs"); },
    });
    KXJOB job = jobIn(QUEUE_PRINT, 1);
    job.ownership = OWNERSHIP{.uid = 5};
    job.printer_id = 3;
    KXJobAddToQueue(job);
    EXPECT_EQ(heard, (std::vector<std::string>{"queue 3 3", "job 1 of 5"}));
    heard.clear();
    KXJobUpdate(1, [](KXJOB& change) { change.copies = 2; });
    EXPECT_EQ(heard, std::vector<std::string>{"job 1 of 5"}) << "the list is as it was";
    KXJobAddToQueue(jobIn(QUEUE_IMAGE, 4));
    heard.clear();
    KXJobPushNextQueue(4, jobIn(QUEUE_IMAGE, 5));
    EXPECT_EQ(heard, (std::vector<std::string>{"queue 2 0", "queue 8 0", "2 jobs"}));
}

TEST_F(Jobs, equalAttachedCopiesAreKeptOnce)
{
    const std::vector<unsigned char> profile(500000, 7);
    for (unsigned id = 1; id <= 3; ++id) {
        KXJOB job = jobIn(id == 3 ? QUEUE_DONE : QUEUE_RENDER, id);
        job.pagesetup = PAGESETUP{.copies = 2};
        job.input_pages = {{.icc_profile = profile}};
        ASSERT_EQ(KXJobAddToQueue(job), 0);
    }
    restart();
    const auto first = KXJobFindByJobIDReadonly(1), second = KXJobFindByJobIDReadonly(2),
               third = KXJobFindByJobIDReadonly(3);
    EXPECT_EQ(first->pagesetup->copies, 2u);
    EXPECT_EQ(first->pagesetup.shared(), second->pagesetup.shared());
    EXPECT_EQ(first->input_pages[0].icc_profile.shared(), third->input_pages[0].icc_profile.shared());
    EXPECT_EQ(*first->input_pages[0].icc_profile, profile);
    EXPECT_EQ(rows("blobs"), 2);

    KXJobUpdate(1, [](KXJOB& job) { job.pagesetup.reset(); });
    KXJobRemove(2);
    EXPECT_EQ(rows("blobs"), 2) << "the finished job has both";
    KXJobRemove(3);
    EXPECT_EQ(rows("blobs"), 1);
    KXJobRemove(1);
    EXPECT_EQ(rows("blobs") + rows("uses") + rows("records") + rows("jobs"), 0);
}

TEST_F(Jobs, receivedFilesDecideWhatGoesOnAfterACrash)
{
    const struct {
        const char* what;
        JOBSTATUS status;
        int received;
        std::uint64_t size;
        bool polled;
        std::optional<KXQUEUE> queue;
        JOBSTATUS then;
    } cases[] = {
        {"complete", JOBSTATUS_ACTIVE, 10, 10, false, QUEUE_AUTODETECT, JOBSTATUS_WAITING},
        {"half", JOBSTATUS_ACTIVE, 5, 10, false, QUEUE_SPOOL, JOBSTATUS_FAILED},
        {"of unknown size", JOBSTATUS_ACTIVE, 5, 0, false, QUEUE_SPOOL, JOBSTATUS_FAILED},
        {"not begun", JOBSTATUS_ACTIVE, 0, 10, false, std::nullopt, {}},
        {"not there", JOBSTATUS_ACTIVE, -1, 10, false, std::nullopt, {}},
        {"failed and empty", JOBSTATUS_FAILED, 0, 10, false, std::nullopt, {}},
        {"failed before", JOBSTATUS_FAILED, 5, 10, false, QUEUE_SPOOL, JOBSTATUS_FAILED},
        {"remote", JOBSTATUS_ACTIVE, -1, 10, true, QUEUE_SPOOL, JOBSTATUS_WAITING},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        const std::string path = "spool/file_" + std::to_string(++id);
        if (c.received >= 0) file(path, std::string(static_cast<std::size_t>(c.received), 'x'));
        KXJOB job = withFile(jobIn(QUEUE_SPOOL, id, c.status), path, c.size);
        if (c.polled) job.inputfilter_key = KXKEY_ELEMENT{1, 1};
        KXJobAddToQueue(job);
    }
    restart();
    id = 0;
    for (const auto& c : cases) {
        const auto job = KXJobFindByJobIDReadonly(++id);
        EXPECT_EQ(job != nullptr, c.queue.has_value()) << c.what;
        EXPECT_EQ(fs::exists("spool/file_" + std::to_string(id)), c.queue && c.received >= 0) << c.what;
        if (!job || !c.queue) continue;
        EXPECT_EQ(job->queue, *c.queue) << c.what;
        EXPECT_EQ(job->status, c.then) << c.what;
    }
    ASSERT_EQ(KXJobFindByJobIDReadonly(2)->log.size(), 1u);
    EXPECT_EQ(KXJobFindByJobIDReadonly(2)->log[0].text, "Receiving job job 2 was interrupted");
}

TEST_F(Jobs, thatKeepEndingTheDaemonFail)
{
    const auto nothing = [] {};
    const auto deliverCopy = [] { KXJobUpdate(1, [](KXJOB& job) { ++job.copies_printed; }); };
    const auto sendForLong = [] {
        KXJobsChange({{.id = 1, .to = QUEUE_PRINT}});
        for (int crashes = 0; crashes < 3; ++crashes) {
            take(1);
            restartAfterCrash();
        }
    };
    const struct {
        const char* what;
        std::function<void()> after_two_crashes;
        JOBSTATUS then;
    } cases[] = {
        {"it has moved on", [] { KXJobPushNextQueue(1); }, JOBSTATUS_WAITING},
        {"a copy was delivered", deliverCopy, JOBSTATUS_WAITING},
        {"an orderly stop", [] { take(1), restart(); }, JOBSTATUS_WAITING},
        {"it only sends its data", sendForLong, JOBSTATUS_WAITING},
        {"no progress", nothing, JOBSTATUS_FAILED},
    };
    const auto crash = [] {
        take(1);
        restartAfterCrash();
    };
    for (const auto& c : cases) {
        KXJobRemove(1);
        restart();
        KXJobAddToQueue(withFile(jobIn(QUEUE_IMAGE, 1), file("spool/poster"), 7));
        crash();
        crash();
        c.after_two_crashes();
        crash();
        EXPECT_EQ(KXJobFindByJobIDReadonly(1)->status, c.then) << c.what;
        EXPECT_TRUE(fs::exists("spool/poster")) << c.what;
    }
    EXPECT_NE(KXJobFindByJobIDReadonly(1)->log.at(0).text.find("job 1"), std::string::npos);
}

TEST_F(Jobs, ofSeveralSuspectsOnlyTheGuiltyOneFails)
{
    for (unsigned id = 1; id <= 3; ++id) KXJobAddToQueue(jobIn(QUEUE_IMAGE, id));
    for (int crashes = 0; crashes < 3; ++crashes) {
        for (unsigned id = 1; id <= 2; ++id) ASSERT_TRUE(take(id));
        restartAfterCrash();
    }
    EXPECT_TRUE(take(1));
    EXPECT_TRUE(take(2)) << "the same worker has them both, as for a sheet";
    KXJobSetStatus(2, JOBSTATUS_WAITING);
    EXPECT_EQ(KXJobGetNextJob(QUEUE_IMAGE)->id, 3u) << "no suspect, so it goes on beside";
    ABORTFLAG of_another = 0;
    EXPECT_FALSE(KXJobTake(*KXJobFindByJobIDReadonly(2), of_another));
    KXJobPushNextQueue(1);
    EXPECT_EQ(KXJobGetNextJob(QUEUE_IMAGE)->id, 2u) << "its turn, now that the first has passed";
    take(2);
    restartAfterCrash();
    EXPECT_EQ(KXJobFindByJobIDReadonly(2)->status, JOBSTATUS_FAILED);
    for (const unsigned id : {1, 3}) EXPECT_EQ(KXJobFindByJobIDReadonly(id)->status, JOBSTATUS_WAITING);
}

TEST_F(Jobs, whatArrivedAtAKillGoesThoughNoJobWasInWork)
{
    restart();
    file("spool/spool_1.ipp");
    restart();
    EXPECT_TRUE(fs::exists("spool/spool_1.ipp")) << "after an orderly stop nothing is searched";
    restartAfterCrash();
    EXPECT_FALSE(fs::exists("spool/spool_1.ipp"));
}

TEST_F(Jobs, documentsThatNobodyHasPrintedOutliveTheirQueue)
{
    const struct {
        const char* path;
        std::function<void(unsigned id)> before;
        bool stays;
    } cases[] = {
        {"spool/accepted_1.pdf", [](unsigned id) { KXJobPushNextQueue(id); }, true},
        {"spool/ripjob_2.job/out/fetched.ps", [](unsigned id) { KXJobPushNextQueue(id); }, true},
        {"spool/arriving_3.tcp", [](unsigned) {}, false},
        {"spool/printed_4.pdf",
         [](unsigned id) {
             KXJobPushNextQueue(id), KXJobsChange({{id, QUEUE_DONE}});
         },
         false},
        {"spool/printed_but_for_a_cancelled_page_5.pdf",
         [](unsigned id) {
             KXJobPushNextQueue(id);
             KXJobAddToQueue(withFile(jobIn(QUEUE_RENDER, 50), receivedFile(*KXJobFindByJobIDReadonly(id)).path, 7));
             KXJobsChange({{id, QUEUE_DONE}});
             KXJobRemove(50);
         },
         false},
        {"spool/with_pages_behind_a_cancelled_one_6.pdf",
         [](unsigned id) {
             KXJobPushNextQueue(id);
             KXJobsChange({{id, QUEUE_IMAGE, [](KXJOB& job) {
                                job.document_page = 2;
                                job.document_name = "book";
                            }}});
             KXJobCancel(id);
         },
         true},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        KXJOB job = withFile(jobIn(QUEUE_SPOOL, ++id, JOBSTATUS_ACTIVE), file(c.path), 7);
        if (fs::path(c.path).filename() == "fetched.ps") job.inputfilter_key = KXKEY_ELEMENT{1, 1};
        KXJobAddToQueue(job);
        c.before(id);
    }
    restartAfterCrash([] { fs::remove(KXGetVariables()->database_path + ".jobs"); });
    std::set<std::string> held;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_AUTODETECT))
        if (job->status == JOBSTATUS_HELD && !job->waits_for.empty()) held.insert(receivedFile(*job).path);
    for (const auto& c : cases) {
        EXPECT_EQ(fs::exists(c.path), c.stays) << c.path;
        EXPECT_EQ(held.contains(c.path), c.stays) << c.path;
    }
}

TEST_F(Jobs, aPageThatFindsNoRoomIsTriedAloneBeforeItFails)
{
    const KXJOB first = jobIn(QUEUE_IMAGE, 1), second = jobIn(QUEUE_IMAGE, 2);
    for (const KXJOB& job : {first, second}) KXJobAddToQueue(job);
    {
        KXPAGEWRITER one(first), other(second);
        EXPECT_TRUE(one.mayTryAgain(first) && other.mayTryAgain(second)) << "they shared the disk";
        EXPECT_FALSE(KXRoomForSteps(QUEUE_IMAGE)(first)) << "it gets the disk to itself";
    }
    EXPECT_TRUE(KXRoomForSteps(QUEUE_IMAGE)(first));

    const auto triesUntilItFails = [&] {
        int tries = 1;
        while (tries < 10 && KXPAGEWRITER(first).mayTryAgain(first)) ++tries;
        return tries;
    };
    KXJobAddToQueue(jobIn(QUEUE_PRINT, 3));
    EXPECT_EQ(triesUntilItFails(), 10) << "a job that is still to be printed will leave room";
    KXJobSetStatus(3, JOBSTATUS_HELD);
    EXPECT_LT(triesUntilItFails(), 4) << "nobody will";
}

TEST_F(Jobs, pagesGiveWayOnALowDisk)
{
    KXShutdownJobQueue();
    const SMALLDISK disk(root / "raster", "40m");  // of which 5 MB are the reserve
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    const auto page = [&](unsigned id, int printer, JOBSTATUS status = JOBSTATUS_WAITING) {
        KXJOB job = withFile(jobIn(QUEUE_PRINT, id, status), file("spool/" + std::to_string(id)), 7);
        job.printer_id = printer;
        job.document = id;
        job.document_page = 1;
        job.size = 1 << 20;
        job.waits_for = "the printer";
        job.output_pages = {{.type = PAGE_PRINT,
                             .files = {{.path = file("raster/" + std::to_string(id), std::string(job.size, 'x'))}}}};
        KXJobAddToQueue(job);
    };
    page(1, 1, JOBSTATUS_HELD);
    page(2, 1, JOBSTATUS_ACTIVE);
    for (const unsigned id : {3, 4, 5, 6}) page(id, 1);
    page(7, 2);
    KXJOB next = jobIn(QUEUE_IMAGE, 8), last = jobIn(QUEUE_IMAGE, 9);
    next.printer_id = next.document = 3;
    last.printer_id = 1;
    last.document = 9;
    for (const KXJOB& job : {next, last}) KXJobAddToQueue(job);
    std::ofstream(disk.otherData()) << std::string(fs::space(disk.path).available - (5 << 19), 'x');

    const auto room = KXRoomForSteps(QUEUE_IMAGE);
    EXPECT_TRUE(room(next)) << "its printer has nothing else";
    std::vector<unsigned> gave_way;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_IMAGE))
        if (job->id < next.id) gave_way.push_back(job->id);
    EXPECT_EQ(gave_way, (std::vector{1u, 5u, 6u})) << "the held one, and then the last ones";
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->status, JOBSTATUS_HELD);
    EXPECT_EQ(KXJobFindByJobIDReadonly(5)->waits_for, "") << "it has nothing to do with a printer for now";
    std::ofstream(disk.otherData(), std::ios::app) << std::string(1 << 20, 'x');
    EXPECT_FALSE(KXRoomForSteps(QUEUE_IMAGE)(last)) << "all others are before it";
}

TEST_F(Jobs, waitWhileADiskRefusesAllWrites)
{
    const KXJOB page = jobIn(QUEUE_IMAGE, 1);
    KXJobAddToQueue(page);
    fs::create_directory("raster");
    // What a failing disk does to its file system. Much is free there, and no flag says that nobody can use it.
    if (std::system("truncate -s 40M disk && /sbin/mkfs.ext4 -q disk && mount -o loop disk raster") != 0)
        GTEST_SKIP() << "no file system can be mounted here";
    EXPECT_EQ(std::system("mount -o remount,abort raster"), 0);
    for (int tries = 0; tries < 5; ++tries) EXPECT_TRUE(KXPAGEWRITER(page).mayTryAgain(page));
    EXPECT_FALSE(KXRoomForSteps(QUEUE_IMAGE)(page));
    EXPECT_EQ(KXWhyNotWritable("raster"), "Cannot write to raster: Read-only file system");
    ::umount2("raster", MNT_DETACH);
    EXPECT_TRUE(KXRoomForSteps(QUEUE_IMAGE)(page)) << "it goes on at once";
}

TEST_F(Jobs, aFailedWriteTellsWhetherTheDiskWasFull)
{
    for (const bool full : {true, false}) {
        const KXSTEPLOG log(1);
        KXFILE written = KX_fopen(full ? "/dev/full" : file("spool/page"), "wb");
        std::fputs("page", written.get());
        EXPECT_EQ(KX_fclose(written) != 0, full);
        EXPECT_EQ(log.cause(), full ? FAILURE_NO_ROOM : FAILURE_OF_ITS_OWN);
    }
}

TEST_F(Jobs, leftoversOfACrashGo)
{
    KXJobAddToQueue(withFile(jobIn(QUEUE_IMAGE, 1), file("spool/ripjob_1.job/page.tif"), 7));
    KXJobAddToQueue(withFile(jobIn(QUEUE_IMAGE, 2), file("spool/named", ""), 0));
    KXJobAddToQueue(withFile(jobIn(QUEUE_IMAGE, 3), file("spool/upload.part"), 7));
    KXJOB done = jobIn(QUEUE_DONE, 4);
    done.rendered_preview = file("raster/preview_1.ovg");
    done.output_pages = {{.type = PAGE_PRINT, .files = {{.path = file("raster/named_2.prn", "")}}}};
    KXJobAddToQueue(done);
    KXJobAddToQueue(jobIn(QUEUE_RENDER, 5, JOBSTATUS_ACTIVE));
    file("raster/preview_3.ovg");
    file("raster/poster_4.prn", "");
    const char* const stay[] = {"raster/preview_1.ovg", "raster/named_2.prn",     "spool/ripjob_1.job/page.tif",
                                "spool/named",          "spool/upload.part",      "spool/full",
                                "raster/empty",         "raster/poster.job/band", "raster/.node/page_7.prn"};
    const char* const go[] = {"spool/empty",          "spool/drop/file_3",   "spool/x.part",
                              "raster/page.prn.part", "tmp/gs_4.job/half",   "spool/ripjob_2.job/other.tif",
                              "raster/preview_3.ovg", "raster/poster_4.prn", "spool/spool_5.ipp",
                              "raster/poster_6.prn"};
    for (const char* const path :
         {"raster/poster.job/band", "spool/full", "spool/x.part", "raster/page.prn.part", "tmp/gs_4.job/half",
          "spool/ripjob_2.job/other.tif", "spool/spool_5.ipp", "raster/poster_6.prn"})
        file(path);
    file("spool/empty", "");
    file("spool/drop/file_3", "");
    file("raster/empty", "");
    file("raster/.node/page_7.prn");
    const UniqueFd node(::open("raster/.node", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ASSERT_EQ(::flock(node.get(), LOCK_SH), 0);  // it runs
    restart();
    for (const char* const path : stay) EXPECT_TRUE(fs::exists(path)) << path;
    for (const char* const path : go) EXPECT_FALSE(fs::exists(path)) << path;
}

TEST_F(Jobs, filesGoWithTheLastJobThatNamesThem)
{
    const fs::path outside = root.string() + "_outside", allowed = root.string() + "_allowed";
    const_cast<SERVERVARIABLES&>(*KXGetVariables()).allowed_directories = allowed;
    file(allowed / "in_place.pdf");
    file(outside / "in_place.pdf");
    file(outside / "foreign.pdf");
    KXJOB one = withFile(jobIn(QUEUE_PRINT, 1), file("spool/ripjob_1.job/sub/doc.pdf"), 7);
    one.imaged_preview = file("spool/preview");
    one.output_pages = {{.type = PAGE_PRINT, .files = {{.path = file("raster/page1.prn")}}},
                        {.files = {{.path = outside / "foreign.pdf"}}}};
    KXJobAddToQueue(one);
    KXJOB two = withFile(jobIn(QUEUE_IMAGE, 2), "spool/ripjob_1.job/sub/doc.pdf", 7);
    KXJobAddToQueue(two);
    KXJOB in_place = withFile(jobIn(QUEUE_IMAGE, 3), allowed / "in_place.pdf", 7);
    in_place.input_pages[0].files.push_back({.path = outside / "in_place.pdf"});
    in_place.flags = JOB_DELETE_INPUT_FILES;
    KXJobAddToQueue(in_place);
    file("drop/poster/last.pdf");
    KXJobAddToQueue(withFile(jobIn(QUEUE_IMAGE, 4), "drop/poster/last.pdf", 7));

    EXPECT_EQ(KXJobRemove(1), 0);
    EXPECT_FALSE(fs::exists("raster/page1.prn") || fs::exists("spool/preview"));
    EXPECT_TRUE(fs::exists("spool/ripjob_1.job/sub/doc.pdf")) << "the other page's job names it";
    EXPECT_TRUE(fs::exists(outside / "foreign.pdf"));
    KXJobRemove(2);
    EXPECT_FALSE(fs::exists("spool/ripjob_1.job")) << "the job's own directory";
    KXJobRemove(3, false);
    EXPECT_TRUE(fs::exists(allowed / "in_place.pdf"));
    KXJobAddToQueue(in_place);
    KXJobRemove(3);
    EXPECT_FALSE(fs::exists(allowed / "in_place.pdf"));
    EXPECT_TRUE(fs::exists(outside / "in_place.pdf"));
    KXJobRemove(4);
    EXPECT_TRUE(fs::exists("drop/poster") && !fs::exists("drop/poster/last.pdf"));
    const_cast<SERVERVARIABLES&>(*KXGetVariables()).allowed_directories.clear();
    fs::remove_all(outside);
    fs::remove_all(allowed);
}

TEST_F(Jobs, aPlotFileIsPrintedAsItCame)
{
    KXJOB job = withFile(jobIn(QUEUE_AUTODETECT, 1), file("spool/plot.hpgl"), 7);
    job.printer_id = 4;
    KXJobAddToQueue(job);
    KXJobAddToQueue(jobIn(QUEUE_AUTODETECT, 2));
    ASSERT_EQ(KXJobPlotPushToPrintQueue(1), 0);
    const auto plot = KXJobGetNextJob(QUEUE_PRINT, 4);
    EXPECT_EQ(KXFindRipJobPageOfType(plot->output_pages, PAGE_PRINT)->files[0].path, "spool/plot.hpgl");
    EXPECT_NE(KXJobPlotPushToPrintQueue(2), 0) << "nothing received";
}

TEST_F(Jobs, manyThreadsMoveThem)
{
    constexpr unsigned amount = 200;
    const KXQUEUE queues[] = {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_PRINT};
    std::atomic<unsigned> taken = 0;
    std::atomic<bool> end = false;
    std::vector<std::thread> takers, others;
    for (const KXQUEUE queue : queues)  // each queue has one taker
        takers.emplace_back([&, queue] {
            std::uint64_t seen = 0;
            for (unsigned done = 0; done < amount;) {
                const auto next = KXJobGetNextJob(queue);
                if (!next) {
                    seen = KXJobsAwait(seen);
                    continue;
                }
                const auto job = KXJobTake(*next, unused);
                if (!job) continue;
                const auto step = [](KXJOB& queued) {
                    queued.output_pages = {{.type = PAGE_PRINT}};
                    queued.copies_printed += 1;
                };
                KXJobSetPercentage(job->id, 50);
                EXPECT_EQ(KXJobUpdate(job->id, step), 0);
                EXPECT_EQ(KXJobPushNextQueue(job->id), 0);
                ++done;
                ++taken;
            }
        });
    others.emplace_back([&] {
        while (!end)
            for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_PRINT, QUEUE_DONE})
                for (const auto& job : KXJobGetGenericQueue(queue))
                    EXPECT_EQ(job->name, "job " + std::to_string(job->id));
    });
    std::array<std::size_t, amount + 1> remarks{};
    others.emplace_back([&] {
        while (!end)
            for (unsigned id = 1; id <= amount; ++id)
                remarks[id] += KXJobUpdate(id, [](KXJOB& job) { job.comment += '.'; }) == 0;
    });
    for (unsigned id = 1; id <= amount; ++id) EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_IMAGE, id)), 0);
    for (std::thread& thread : takers) thread.join();
    end = true;
    for (std::thread& thread : others) thread.join();
    EXPECT_EQ(taken, 3 * amount);
    const auto done = KXJobGetGenericQueue(QUEUE_DONE);
    ASSERT_EQ(done.size(), amount);
    for (const auto& job : done) {
        EXPECT_EQ(job->copies_printed, 3u);
        EXPECT_EQ(job->comment.size(), remarks[job->id]) << "what others change stays";
    }
}

TEST_F(Jobs, ofAnEarlierVersionFindTheirDocument)
{
    for (unsigned id = 1; id <= 4; ++id)
        KXJobAddToQueue(id == 4 ? jobIn(QUEUE_PRINT, 4)
                                : withFile(jobIn(QUEUE_PRINT, id), id == 2 ? "spool/poster" : "spool/book", 7));
    KXShutdownJobQueue();
    {
        SQLCONNECTION database;
        database.open(KXGetVariables()->database_path + ".jobs");
        ASSERT_EQ(database.run("ALTER TABLE jobs DROP COLUMN document; ALTER TABLE jobs DROP COLUMN page;"
                               "ALTER TABLE jobs DROP COLUMN cancelled;"
                               "PRAGMA user_version = 1"),
                  0);
    }
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    std::vector<unsigned> documents;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_PRINT)) documents.push_back(job->document);
    EXPECT_EQ(documents, (std::vector{1u, 2u, 1u, 4u}));
}

// What a caller was told is on disk, whenever the process is killed.
TEST_F(Jobs, surviveAKillAtAnyMoment)
{
    KXShutdownJobQueue();
    KILLEDJOBWRITER writer;
    for (int kill = 0; kill < 50; ++kill) ASSERT_EQ(writer.run(), "") << "kill " << kill;
    EXPECT_GT(writer.stored(), 30);
    EXPECT_EQ(rows("jobs"), writer.stored());
    EXPECT_EQ(rows("records"), writer.stored());
    EXPECT_EQ(rows("blobs"), rows("uses"));
}

TEST_F(Jobs, finishedOnesGoByAgeAndForRoom)
{
    const std::int64_t now = std::time(nullptr), day = 86400;
    const struct {
        const char* what;
        KXQUEUE queue;
        int age;
        const char* received;
        bool stays_by_age, stays_for_room;
    } cases[] = {
        {"old", QUEUE_DONE, 4, "spool/old", false, false},
        {"old, but still to be printed", QUEUE_PRINT, 4, "spool/waiting", true, true},
        {"without files", QUEUE_DONE, 2, nullptr, true, true},
        {"a page of a document", QUEUE_NESTED, 2, "spool/document", true, false},
        {"its other page", QUEUE_DUPLEXED, 2, "spool/document", true, false},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        KXJOB job = jobIn(c.queue, ++id);
        job.done_time = now - c.age * day;
        KXJobAddToQueue(c.received ? withFile(job, file(c.received), 7) : job);
    }
    const auto configure = [](const char* text) { KXReadConfiguration(file("etc/kx.conf", text)); };
    configure("keep_finished_days = 3\nfree_space_reserve = 0");
    KXJobMakeRoom();
    configure("keep_finished_days = 0");
    id = 0;
    for (const auto& c : cases) EXPECT_EQ(KXJobFindByJobIDReadonly(++id) != nullptr, c.stays_by_age) << c.what;
    EXPECT_FALSE(KXRoomToReceive("spool", 0, std::uint64_t{1} << 62));
    KXJobMakeRoom(std::uint64_t{1} << 60);
    EXPECT_TRUE(KXJobFindByJobIDReadonly(4)) << "none goes for what all of them couldn't make room for";
    configure("free_space_reserve = 1e9");
    KXJobMakeRoom();
    id = 0;
    for (const auto& c : cases) {
        EXPECT_EQ(KXJobFindByJobIDReadonly(++id) != nullptr, c.stays_for_room) << c.what;
        EXPECT_TRUE(!c.received || fs::exists(c.received) == c.stays_for_room) << c.what;
    }
}

TEST_F(Jobs, aDamagedFileCostsNoMoreThanWhatIsDamaged)
{
    for (unsigned id = 1; id <= 2; ++id) KXJobAddToQueue(jobIn(QUEUE_IMAGE, id));
    const std::string path = KXGetVariables()->database_path + ".jobs";
    {
        SQLCONNECTION database;
        database.open(path);
        database.run("UPDATE records SET record = x'ff' WHERE id = 1");
    }
    restart();
    EXPECT_EQ(KXJobGetNextJob(QUEUE_IMAGE)->id, 2u);
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->status, JOBSTATUS_FAILED);
    EXPECT_EQ(KXJobRemove(1), 0);

    KXShutdownJobQueue();
    file(path, std::string(10000, '?'));
    restart();
    EXPECT_FALSE(KXJobFindByJobIDReadonly(2));
    EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_IMAGE, 3)), 0) << "printing goes on";
}

TEST_F(Jobs, goOnWithAFullDisk)
{
    KXShutdownJobQueue();
    if (::mount("tmpfs", root.c_str(), "tmpfs", 0, "size=60m") != 0)
        GTEST_SKIP() << "no file system can be mounted here";
    fs::current_path(root);
    for (const char* const directory : {"spool", "raster", "lib"}) fs::create_directory(directory);
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);

    unsigned id = 0;
    const std::string megabyte(1 << 20, 'x');
    while (GetFreeDiskSpace("spool") > (1 << 20)) {
        KXJOB job = jobIn(QUEUE_DONE, ++id);
        job.output_pages = {{.type = PAGE_PRINT, .files = {{.path = file("raster/" + std::to_string(id), megabyte)}}}};
        if (KXJobAddToQueue(job) != 0) break;
    }
    ASSERT_GT(id, 20u);
    file("spool/fill", std::string(static_cast<std::size_t>(GetFreeDiskSpace("spool")), 'x'));
    const unsigned finished = id;

    // Each update writes more than there is room for; the reserve is used up, and then memory holds.
    for (int i = 0; i < 40; ++i) {
        const auto grow = [i](KXJOB& job) {
            job.input_pages = {{.icc_profile = std::vector<unsigned char>(1 << 20, static_cast<unsigned char>(i))}};
            job.copies = static_cast<unsigned>(i);
        };
        ASSERT_EQ(KXJobUpdate(1, grow), 0);
        std::ofstream("spool/fill", std::ios::app) << megabyte;
    }
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->copies, 39u);
    EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_IMAGE, 1000)), -1) << "a new job finds no room";

    KXJobMakeRoom(20 << 20);
    EXPECT_GE(GetFreeDiskSpace("spool"), 20 << 20);
    EXPECT_FALSE(KXJobFindByJobIDReadonly(2)) << "the oldest went";
    EXPECT_TRUE(KXJobFindByJobIDReadonly(finished)) << "the newest stay";
    EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_IMAGE, 1000)), 0);
    restart();
    EXPECT_TRUE(KXJobFindByJobIDReadonly(1000));
    EXPECT_TRUE(KXJobFindByJobIDReadonly(finished));

    KXJOB imaged = jobIn(QUEUE_IMAGE, 1001);
    imaged.size = static_cast<std::uint64_t>(GetFreeDiskSpace("raster") + (4 << 20)) / 2;
    KXJobAddToQueue(imaged);
    const std::size_t before = KXJobGetGenericQueue(QUEUE_DONE).size();
    KXJobPushNextQueue(1001);
    EXPECT_LT(KXJobGetGenericQueue(QUEUE_DONE).size(), before) << "some made room for a job that is to be rendered";
    KXShutdownJobQueue();
    fs::current_path("/");
    ::umount(root.c_str());
}
