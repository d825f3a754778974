/*
 * Puts jobs and files into the state that a stop or a kill may leave, starts the queue again and
 * checks which jobs go on, fail or vanish and which files stay. An orderly restart goes through
 * KXShutdownJobQueue, which as a rule deletes the file of interruption counts; after a crash that
 * file is still there, and the next start searches the work directories for leftovers. Much of
 * what is expected here depends on this difference. Jobs are set up with ids that the tests
 * choose, so that they can be found again after the start.
 */
#include "kxlib/files/files.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/testing/jobs_fixture.h"
#include "kxlib/log/log.h"
#include "tests/support/killed_writers.h"

#include <fcntl.h>
#include <limits>
#include <set>
#include <sys/file.h>

TEST_F(Jobs, aCancelCountsAlsoWhenTheDaemonIsKilledBeforeTheWorkerLetsGo)
{
    // The value of the queue serves as the id of its job, too, so the two jobs can't collide.
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_PRINT}) {
        KXJobAddToQueue(jobIn(queue, queue));
        take(queue);
        KXJobCancel(queue);
        // This writes the job once more after the cancel. The mark in its row has to survive that,
        // as resume() ends only the jobs whose row still has it.
        KXJobUpdate(queue, [](KXJOB& job) { job.comment = "the worker goes on for a moment"; });
    }
    restartAfterCrash();
    EXPECT_FALSE(KXJobFindByJobIDReadonly(QUEUE_IMAGE));
    EXPECT_EQ(KXJobFindByJobIDReadonly(QUEUE_PRINT)->queue, QUEUE_DONE);
}

// For a job in QUEUE_SPOOL, resumeReceiving() compares the size of the file on disk with the one
// in the record. Equal sizes let it move on (10 of 10), others fail it (5 of 10, or 5 where 0 was
// recorded), and an empty or absent file removes it, even if it had failed before.
TEST_F(Jobs, receivedFilesDecideWhatGoesOnAfterACrash)
{
    const struct {
        const char* what;
        JOBSTATUS status;
        // Bytes that lie on disk at the restart. With -1 no file is made at all, which takes the
        // error path of file_size() and not the one for an empty file.
        int received;
        std::uint64_t size;
        bool polled;
        // None means that the job has to be gone, and then the status after it isn't compared.
        std::optional<KXQUEUE> queue;
        JOBSTATUS then;
        // An error in the log marks a document as refused: though all 10 bytes are there, it fails
        // where it is and doesn't go on along its route.
        std::vector<LOGMESSAGE> log = {};
    } cases[] = {
        {"complete", JOBSTATUS_ACTIVE, 10, 10, false, QUEUE_AUTODETECT, JOBSTATUS_WAITING},
        {"half", JOBSTATUS_ACTIVE, 5, 10, false, QUEUE_SPOOL, JOBSTATUS_FAILED},
        {"refused", JOBSTATUS_ACTIVE, 10, 10, false, QUEUE_SPOOL, JOBSTATUS_FAILED, {{.level = LOG_LEVEL_ERROR}}},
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
        // With this key set, resume() doesn't look at the file. The job just waits again, since
        // its source can be asked once more.
        if (c.polled) job.inputfilter_key = KXKEY_ELEMENT{1, 1};
        job.log = c.log;
        KXJobAddToQueue(job);
    }
    restart();
    id = 0;
    for (const auto& c : cases) {
        const auto job = KXJobFindByJobIDReadonly(++id);
        EXPECT_EQ(job != nullptr, c.queue.has_value()) << c.what;
        // A file must go together with its job: the empty one of "not begun" was made above and
        // may not be left behind.
        EXPECT_EQ(fs::exists("spool/file_" + std::to_string(id)), c.queue && c.received >= 0) << c.what;
        if (!job || !c.queue) continue;
        EXPECT_EQ(job->queue, *c.queue) << c.what;
        EXPECT_EQ(job->status, c.then) << c.what;
    }
    // Job 2 is the case "half". fail() replaces the log of the job by the messages of its own
    // step, hence exactly one entry.
    ASSERT_EQ(KXJobFindByJobIDReadonly(2)->log.size(), 1u);
    EXPECT_EQ(KXJobFindByJobIDReadonly(2)->log[0].text, "Receiving job job 2 was interrupted");
}

// Job 1 is done, so finishBegunDocuments() lets the printer go on with document 1, whose second
// page is still in QUEUE_IMAGE. Job 3 of another document is the only one ready to print, and on
// cut sheets it must not come between these pages.
TEST_F(Jobs, ofADocumentOnCutSheetsArePrintedTogetherAlsoAfterAStop)
{
    const int printer = KXPutNewDBFile<TYPE_PRINTER>("printer", PRINTER())->id;
    const struct {
        double sheet;
        unsigned flags;
        bool waits;
    } cases[] = {{0, 0, false}, {8, 0, true}, {8, JOB_NEST, false}};
    for (const auto& [sheet, flags, waits] : cases) {
        const struct {
            unsigned id, document;
            KXQUEUE queue;
        } jobs[] = {{1, 1, QUEUE_DONE}, {2, 1, QUEUE_IMAGE}, {3, 3, QUEUE_PRINT}};
        for (const auto& [id, document, queue] : jobs) {
            KXJOB job = jobIn(queue, id);
            job.printer_id = printer;
            job.document = document;
            // Gives pages 1 and 2 of document 1 for jobs 1 and 2, and page 1 of document 3 for job
            // 3.
            job.document_page = id - document + 1;
            job.copies_printed = queue == QUEUE_DONE;
            job.flags = flags;
            job.media = MEDIASETUP{.cut_sheet_width = sheet, .cut_sheet_height = sheet};
            KXJobAddToQueue(job);
        }
        restart();
        EXPECT_EQ(KXJobGetNextToPrint(printer) == nullptr, waits) << "the second page is still drawn";
        // The next case uses the same ids again.
        for (const auto& job : jobs) KXJobRemove(job.id);
    }
}

// A job fails at the third start in a row that finds it active with the same position and the same
// number of printed copies. Each case has two crashes, then something that may break the row, then
// one more crash.
TEST_F(Jobs, thatKeepEndingTheDaemonFail)
{
    const auto nothing = [] {};
    // The number of copies is part of the key under which starts are counted, so the count begins
    // again at 1.
    const auto deliverCopy = [] { KXJobUpdate(1, [](KXJOB& job) { ++job.copies_printed; }); };
    // Together with the crash that follows, four starts find it active in QUEUE_PRINT. That is
    // more than the limit of three, but failSuspects() leaves out jobs that only send data.
    const auto sendForLong = [] {
        KXJobsChange({{.id = 1, .to = QUEUE_PRINT}});
        for (int crashes = 0; crashes < 3; ++crashes) {
            take(1);
            restartAfterCrash();
        }
    };
    // "no progress" has to stay the last case, because the log of its failed job is read after the
    // loop.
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
        // An orderly stop deletes the counts, so a case doesn't inherit those of the job 1 before
        // it.
        restart();
        KXJobAddToQueue(withFile(jobIn(QUEUE_IMAGE, 1), file("spool/poster"), 7));
        crash();
        crash();
        c.after_two_crashes();
        crash();
        EXPECT_EQ(KXJobFindByJobIDReadonly(1)->status, c.then) << c.what;
        // Also a job that failed keeps its document, or releasing it could not try again.
        EXPECT_TRUE(fs::exists("spool/poster")) << c.what;
    }
    EXPECT_NE(KXJobFindByJobIDReadonly(1)->log.at(0).text.find("job 1"), std::string::npos);
}

// After three crashes jobs 1 and 2 both have a count of 3. As there are two suspects, neither
// fails yet; they are noted in q.suspects and have to be tried one after the other.
TEST_F(Jobs, ofSeveralSuspectsOnlyTheGuiltyOneFails)
{
    for (unsigned id = 1; id <= 3; ++id) KXJobAddToQueue(jobIn(QUEUE_IMAGE, id));
    for (int crashes = 0; crashes < 3; ++crashes) {
        for (unsigned id = 1; id <= 2; ++id) ASSERT_TRUE(take(id));
        restartAfterCrash();
    }
    EXPECT_TRUE(take(1));
    EXPECT_TRUE(take(2)) << "the same worker has them both, as for a sheet";
    // Gives job 2 back while job 1 is still in work, which is the state in which a second suspect
    // has to wait.
    KXJobSetStatus(2, JOBSTATUS_WAITING);
    EXPECT_EQ(KXJobGetNextJob(QUEUE_IMAGE)->id, 3u) << "no suspect, so it goes on beside";
    // A flag of its own stands for another worker, which may not take the second suspect beside
    // the first.
    ABORTFLAG of_another = 0;
    EXPECT_FALSE(KXJobTake(*KXJobFindByJobIDReadonly(2), of_another));
    KXJobPushNextQueue(1);
    EXPECT_EQ(KXJobGetNextJob(QUEUE_IMAGE)->id, 2u) << "its turn, now that the first has passed";
    take(2);
    restartAfterCrash();
    // Its count is now 4, which is past the limit, so it fails at once. Job 1 had moved on and was
    // no longer active at this crash, so it is not counted.
    EXPECT_EQ(KXJobFindByJobIDReadonly(2)->status, JOBSTATUS_FAILED);
    for (const unsigned id : {1, 3}) EXPECT_EQ(KXJobFindByJobIDReadonly(id)->status, JOBSTATUS_WAITING);
}

TEST_F(Jobs, waitForAPrinterThatIsGoneAndNotForANewOneWithItsId)
{
    KXJOB job = jobIn(QUEUE_PRINT, 1);
    job.printer_id = 500;  // was made after the backup from which the item store has come back
    KXJobAddToQueue(job);
    restart();
    // The start skips all ids up to the highest printer id in the queue. Otherwise the new printer
    // might get 500 and print a job that was meant for another.
    EXPECT_GT(KXPutNewDBFile<TYPE_PRINTER>("another", {})->id, 500);
    job = jobIn(QUEUE_PRINT, 2);
    // The largest int leaves no higher id to skip to. A single bad row must not keep new printers
    // from being added.
    job.printer_id = std::numeric_limits<int>::max();  // of a damaged record
    KXJobAddToQueue(job);
    restart();
    EXPECT_TRUE(KXPutNewDBFile<TYPE_PRINTER>("a third", {})) << "no ids are left";
}

TEST_F(Jobs, whatArrivedAtAKillGoesThoughNoJobWasInWork)
{
    restart();
    file("spool/spool_1.ipp");
    restart();
    EXPECT_TRUE(fs::exists("spool/spool_1.ipp")) << "after an orderly stop nothing is searched";
    // No job is active, so only the presence of the interruptions file tells of the kill. Each
    // start writes it, even with no job to count.
    restartAfterCrash();
    EXPECT_FALSE(fs::exists("spool/spool_1.ipp"));
}

TEST_F(Jobs, thatABackupLackedLeaveTheirFilesUntilTheSecondStart)
{
    // A queue without a file counts as restored from a backup only if the item store has printers;
    // with none it would be a new installation.
    KXPutNewDBFile<TYPE_PRINTER>("Roll", {});
    file("raster/page_kxfile1.prn");
    KXShutdownJobQueue();
    fs::remove(KXGetVariables()->database_path + ".jobs");
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    EXPECT_TRUE(fs::exists("raster/page_kxfile1.prn"));
    // An orderly stop, but a restored queue leaves its interruptions file in place, so this start
    // searches as after a kill and removes what no job names.
    restart();
    EXPECT_FALSE(fs::exists("raster/page_kxfile1.prn"));
}

// The queue is lost altogether, so a start can tell only from the disk which documents were
// accepted and not yet printed. Those get a new held job; what was still arriving or is done with
// goes.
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
             // A second job on the same received file. Once the first is done and this one is
             // removed, nobody needs the document any more.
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
    unsigned id = 1000;  // none that the queue gives to a next page
    for (const auto& c : cases) {
        KXJOB job = withFile(jobIn(QUEUE_SPOOL, ++id, JOBSTATUS_ACTIVE), file(c.path), 7);
        if (fs::path(c.path).filename() == "fetched.ps") job.inputfilter_key = KXKEY_ELEMENT{1, 1};
        KXJobAddToQueue(job);
        c.before(id);
    }
    restartAfterCrash([] { fs::remove(KXGetVariables()->database_path + ".jobs"); });
    std::set<std::string> held;
    // Looks for paths and not for ids, as queueLostDocuments() gives each document a newly
    // allocated id.
    for (const auto& job : KXJobGetGenericQueue(QUEUE_AUTODETECT))
        if (job->status == JOBSTATUS_HELD && !job->waits_for.empty()) held.insert(receivedFile(*job).path);
    for (const auto& c : cases) {
        EXPECT_EQ(fs::exists(c.path), c.stays) << c.path;
        EXPECT_EQ(held.contains(c.path), c.stays) << c.path;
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
    // The active job makes resume() report work in progress. Without it this orderly restart would
    // not search for leftovers, and the files in `go` would stay.
    KXJobAddToQueue(jobIn(QUEUE_RENDER, 5, JOBSTATUS_ACTIVE));
    file("raster/preview_3.ovg");
    file("raster/poster_4.prn", "");
    // Names in a record protect a file even if it is empty or ends in .part. They protect its
    // directory as well, since FILENAMES keeps each part of a path: ripjob_1.job stays and
    // ripjob_2.job goes.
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
    // The lock lasts as long as this descriptor is open, so it must outlive the restart. It is
    // what marks the directory as in use.
    const UniqueFd node(::open("raster/.node", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ASSERT_EQ(::flock(node.get(), LOCK_SH), 0);  // it runs
    restart();
    for (const char* const path : stay) EXPECT_TRUE(fs::exists(path)) << path;
    for (const char* const path : go) EXPECT_FALSE(fs::exists(path)) << path;
}

// All work directories are moved to one that also holds files of others. Only what bears a name
// from GetScratchFile() or GetScratchDirectory() may be removed or queued there, however similar
// the other names look.
TEST_F(Jobs, whatOthersKeepInAWorkDirectoryStays)
{
    KXJOB earlier = jobIn(QUEUE_DONE, AllocateJobNo());
    earlier.rendered_preview = file("raster/preview_1.ovg");
    KXJobAddToQueue(earlier);
    const std::string disk = root.string() + "_disk";
    KXReadConfiguration(file("etc/moved.conf", "spool_directory = " + disk + "\nprint_directory = " + disk +
                                                   "\nproduction_temp_directory = " + disk));

    const std::string lost = file(GetScratchFile(disk + "/poster", ".pdf")), contract = disk + "/contract_3.pdf",
                      left[] = {file(GetScratchFile(disk + "/drop/file", ".pdf")),
                                file(GetScratchFile(disk + "/poster", ".prn")),
                                GetScratchDirectory(disk + "/page", ".job")},
                      of_others[] = {contract, disk + "/IMG_2041.jpg", disk + "/film.part",
                                     disk + "/offers/offer_12.pdf", disk + "/nightly.job/list"};
    for (const std::string& path : of_others) file(path);
    // Both get the same permissions, so only the name is left to tell the lost document from the
    // contract.
    for (const std::string& path : {lost, contract}) fs::permissions(path, fs::perms::owner_read);
    restartAfterCrash();
    for (const std::string& path : of_others) EXPECT_TRUE(fs::exists(path)) << path;
    for (const std::string& path : left) EXPECT_FALSE(fs::exists(path)) << path;
    std::vector<std::string> held;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_AUTODETECT)) held.push_back(receivedFile(*job).path);
    EXPECT_EQ(held, std::vector{lost});
    EXPECT_TRUE(fs::exists(lost));

    KXJobRemove(earlier.id);
    EXPECT_FALSE(fs::exists("raster/preview_1.ovg")) << "from before the move";

    KXJOB rescued = withFile(jobIn(QUEUE_AUTODETECT, AllocateJobNo()), contract, 7);
    // queueLostDocuments() enters a document with its own path as the source, too. Cancelling a
    // job like that must not delete the file.
    rescued.source = contract;
    KXJobAddToQueue(rescued);
    KXJobCancel(rescued.id);
    EXPECT_TRUE(fs::exists(contract)) << "an earlier version has taken it for a lost document";
    // Goes back to the usual directories before the shared one is deleted.
    KXReadConfiguration("etc/kx.conf");
    fs::remove_all(disk);
}

// Jobs 1 and 3 were received as the same file, so both belong to document 1 and come out together,
// though job 2 was added between them.
TEST_F(Jobs, ofAnEarlierVersionFindTheirDocument)
{
    for (unsigned id = 1; id <= 4; ++id)
        KXJobAddToQueue(id == 4 ? jobIn(QUEUE_PRINT, 4)
                                : withFile(jobIn(QUEUE_PRINT, id), id == 2 ? "spool/poster" : "spool/book", 7));
    KXJOB sheet = jobIn(QUEUE_PRINT, 5);  // of several documents
    // The page numbers are the ids of the jobs on the sheet. The sheet has no received file of its
    // own, so the start reads its record to learn them.
    sheet.output_pages = {{.type = PAGE_NEST, .page_number = 2}, {.type = PAGE_NEST, .page_number = 4}};
    KXJobAddToQueue(sheet);
    KXShutdownJobQueue();
    {
        // The block ends this connection before the queue opens the file again.
        SQLCONNECTION database;
        database.open(KXGetVariables()->database_path + ".jobs");
        // Positions become 999 down to 995 for jobs 1 to 5, which is the order 5, 4, 3, 2, 1. As
        // they aren't negative, the start gives each print job a new place.
        ASSERT_EQ(database.run("ALTER TABLE jobs DROP COLUMN document; ALTER TABLE jobs DROP COLUMN page;"
                               "ALTER TABLE jobs DROP COLUMN cancelled;"
                               "UPDATE jobs SET position = 1000 - id;"  // the order in which they were drawn
                               "PRAGMA user_version = 1"),
                  0);
    }
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    std::vector<unsigned> documents;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_PRINT)) documents.push_back(job->document);
    EXPECT_EQ(documents, (std::vector{1u, 1u, 2u, 5u, 4u}));
}

TEST_F(Jobs, ofTheDocumentThatACrashInterruptedComeBeforeEarlierOnes)
{
    const int printer = KXPutNewDBFile<TYPE_PRINTER>("printer", PRINTER())->id;
    for (const unsigned id : {1, 2, 3}) {  // 1 was still drawn when the printer began with 2
        // Only job 2 is active, and none is done. So it is the second loop of
        // finishBegunDocuments() that puts document 2 first, ahead of the older document 1.
        KXJOB page = jobIn(QUEUE_PRINT, id, id == 2 ? JOBSTATUS_ACTIVE : JOBSTATUS_WAITING);
        page.printer_id = printer;
        page.document = std::min(id, 2u);
        page.document_page = id == 3 ? 2 : 1;
        page.copies_printed = id == 2;
        page.media = MEDIASETUP{.cut_sheet_width = 8, .cut_sheet_height = 12};
        KXJobAddToQueue(page);
    }
    restart();
    EXPECT_EQ(KXJobGetNextToPrint(printer)->id, 2u);
}

// What a caller was told is on disk, whenever the process is killed.
TEST_F(Jobs, surviveAKillAtAnyMoment)
{
    KXShutdownJobQueue();
    KILLEDJOBWRITER writer;
    for (int kill = 0; kill < 50; ++kill) ASSERT_EQ(writer.run(), "") << "kill " << kill;
    // Guards against a test that passes because each kill came before anything was stored.
    EXPECT_GT(writer.stored(), 30);
    EXPECT_EQ(rows("jobs"), writer.stored());
    EXPECT_EQ(rows("records"), writer.stored());
    EXPECT_EQ(rows("blobs"), rows("uses"));
}

TEST_F(Jobs, aDamagedFileCostsNoMoreThanWhatIsDamaged)
{
    for (unsigned id = 1; id <= 2; ++id) KXJobAddToQueue(jobIn(QUEUE_IMAGE, id));
    const std::string path = KXGetVariables()->database_path + ".jobs";
    {
        SQLCONNECTION database;
        database.open(path);
        // Only the record is spoilt; the row in the other table stays. So the job is still listed
        // and can be shown as failed and removed, while job 2 isn't affected.
        database.run("UPDATE records SET record = x'ff' WHERE id = 1");
    }
    restart();
    EXPECT_EQ(KXJobGetNextJob(QUEUE_IMAGE)->id, 2u);
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->status, JOBSTATUS_FAILED);
    EXPECT_EQ(KXJobRemove(1), 0);

    KXShutdownJobQueue();
    file(path, std::string(10000, '?'));
    // The queue is closed already, so a further shutdown returns at once and doesn't write over
    // the damaged file.
    restart();
    EXPECT_FALSE(KXJobFindByJobIDReadonly(2));
    EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_IMAGE, 3)), 0) << "printing goes on";
}
