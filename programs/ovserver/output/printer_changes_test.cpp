// People move, rename, delete and restore printers, set-ups and drivers while jobs are on their way.

#include "kxlib/draw/logo.h"
#include "kxlib/files/files.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/backup.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/output_thread.h"
#include "programs/ovserver/output/render_again.h"
#include "programs/ovserver/queues/queues.h"
#include "programs/ovserver/scheduler/pool_jobs.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "shared/render/job/job_step.h"
#include "shared/render/job/process.h"
#include "shared/render/testing/painted.h"
#include "tests/support/render_fixture.h"
#include "tests/support/scripted_printer.h"

#include <atomic>
#include <ctime>
#include <sstream>
#include <thread>

namespace {

// Where a job is when something changes.
enum STEP { BEFORE_IMAGING, BEFORE_RENDERING, RENDERING, NESTING, ON_A_SHEET, DUPLEXING, BEFORE_PRINTING };
// Indexed by STEP, so the order and number of the names must match the enum. They appear in
// failure messages to tell which round of a loop went wrong.
constexpr const char* steps[] = {"before imaging", "before rendering", "rendering",      "nesting",
                                 "on a sheet",     "duplexing",        "before printing"};

// The printers "model_a" and "model_b" have drivers of these names and put what they get into folders of these names.
class PrinterChanges : public Installation {
protected:
    // Set in the constructor because googletest calls SetUp() after it, so the value is in place
    // before Installation::SetUp() runs.
    PrinterChanges() { drivers = "telling_drivers"; }
    void SetUp() override
    {
        Installation::SetUp();
        kxdestinations = {KX_TREE "/lib/destinations", {{.file_name = "folder.so"}}};
        // documents, and the pages that sheets are made of
        std::filesystem::create_directory("filters");
        // The link takes its target from kxinputfilters.directory, so it must be made before
        // kxinputfilters is replaced below by the folder that holds the two links.
        std::filesystem::create_symlink(kxinputfilters.directory + "/painted.so", "filters/painted.so");
        std::filesystem::create_symlink(KX_TREE "/lib/inputfilters/ovimg.so", "filters/ovimg.so");
        kxinputfilters = {(root / "filters").string(), KXGetInputFilterList("filters")};
        // The tests delete items and bring them back with backupfs_restoreDBItemAll(), which needs
        // the backup to be on before the first deletion.
        backupfs_setEnabled(true);
        // Each page set-up gets a destination and driver options of its own. The folder in
        // printed() therefore tells which printer made a print, and a new resolution for one model
        // leaves the other at 100 dpi.
        for (const auto& [name, pagesetup_key] : pagesetups) {
            const PAGESETUP pagesetup = *KXGetDBFileUsingKey<TYPE_PAGESETUP>(pagesetup_key);
            const USERGUI folder{.gadgets = {{.kind = UG_TEXT, .id = 1, .text_value = "prints/" + name}}};
            PRINTER printer = *KXGetDBFileUsingKey(pagesetup.printer_key);
            printer.destination_key = KXPutNewDBFile<TYPE_DESTINATION>(
                                          name, {.plugin_file_name = "folder.so",
                                                 .settings_key = KXPutNewDBFile<TYPE_USERGUI>(name, folder)->key})
                                          ->key;
            KXPutDBFileUsingKey<TYPE_PRINTER>(pagesetup.printer_key, printer);
            MEDIASETUP media = *KXGetDBFileUsingKey(pagesetup.media_key);
            media.driver_options_key = KXPutNewDBFile<TYPE_USERGUI>(name, resolution(100))->key;
            KXPutDBFileUsingKey<TYPE_MEDIASETUP>(pagesetup.media_key, media);
        }
        // These copies are taken once the items are complete. Tests change what is stored under
        // the keys, not the copies, so restoreSetups() can write them back.
        a = pagesetup("model_a");
        b = pagesetup("model_b");
        printer_id = KXDBFindIdFromKey(a.printer_key);
        // The server parts start after the items above are stored, so none of that preparation
        // happens under a running scheduler.
        ASSERT_EQ(KXInitialiseJobScheduler(), 0);
        ASSERT_EQ(KXStartQueueManagers(), 0);
        ASSERT_EQ(KXInitialiseOutputs(), 0);
    }
    void TearDown() override
    {
        // The server is stopped before the lists are emptied, because its threads use them too.
        // outputinfo is global, so work left in it would still be there for the next test.
        stopServer();
        outputinfo.nesting.clear();
        outputinfo.duplexing.clear();
        Installation::TearDown();
    }

    static USERGUI resolution(int dpi) { return {.gadgets = {{.kind = UG_INTEGER, .id = 1, .value = dpi}}}; }
    static bool until(const std::function<bool()>& done)
    {
        // Waits up to 2000 x 10 ms, about 20 seconds, plus the time that the condition itself
        // takes. The condition is evaluated once more for the result, so it must still hold when
        // it is called again after a success.
        for (int i = 0; i < 2000 && !done(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return done();
    }

    // A page of 60 x 40 pixels for model_a, stopped at that step.
    unsigned bringTo(STEP step)
    {
        // Starts from the copy in a, so whatever a test had stored under that key before is
        // overwritten. Nesting is switched on just for the two steps that need it, and the next
        // call for another step switches it off again.
        PAGESETUP pagesetup = a;
        if (step == NESTING || step == ON_A_SHEET) pagesetup.options3 |= OPTION3_NESTING;
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(a.key, pagesetup);
        // A job stands still because the queue it has reached is stopped. RENDERING, NESTING and
        // ON_A_SHEET have no stop of their own. They stop the print queue, so that nothing gets
        // out to the printer meanwhile.
        const KXQUEUE stopped = step == BEFORE_IMAGING     ? QUEUE_IMAGE
                                : step == BEFORE_RENDERING ? QUEUE_RENDER
                                : step == DUPLEXING        ? QUEUE_DUPLEX
                                                           : QUEUE_PRINT;
        KXJobSetQueueState(stopped, false);
        const unsigned id = AllocateJobNo();
        // No stopped queue holds a page in the middle of rendering. It has to be caught after it
        // has got its PAGE_PRINT page and before it leaves the render queue, and the job for that
        // step has a name of its own.
        const std::string name = step == RENDERING ? "slow" : "page", path = "spool/" + std::to_string(id);
        // The text is six bytes with its line end, which is the size given for the received file
        // below.
        std::ofstream(path) << "60 40\n";
        KXJobAddToQueue({.name = name,
                         .id = id,
                         .type = PAINTED_DOCUMENT,
                         .status = JOBSTATUS_WAITING,
                         .queue = QUEUE_IMAGE,
                         .pagesetup_key = a.key,
                         .input_pages = {{.received_files = {{.path = path, .size = 6}}}},
                         .flags2 = step == DUPLEXING ? JOB2_DUPLEX : 0u});
        // The queue in which the job must be seen before the test goes on. It differs from the
        // stopped one for RENDERING, NESTING and ON_A_SHEET: a page to be nested is awaited in
        // QUEUE_NEST while QUEUE_PRINT is the one that is stopped.
        const KXQUEUE wanted = step == RENDERING                       ? QUEUE_RENDER
                               : step == NESTING || step == ON_A_SHEET ? QUEUE_NEST
                                                                       : stopped;
        // A failed job ends the wait as well, so a failure shows up in the checks of the test
        // without the full 20 seconds passing first.
        EXPECT_TRUE(until([=] {
            const auto job = KXJobFindByJobIDReadonly(id);
            return job->status == JOBSTATUS_FAILED ||
                   (job->queue == wanted &&
                    (step != RENDERING || KXFindRipJobPageOfType(job->output_pages, PAGE_PRINT)));
        }));
        // The id of the page is right for all steps but ON_A_SHEET. There the page has become part
        // of a sheet, which is a job with its own id, and that one is returned. The sheet can be
        // picked from the print queue because that queue is stopped.
        if (step != ON_A_SHEET) return id;
        KXOutputForceNestingJob(printer_id, OUTPUT_WHAT_WAITS);
        EXPECT_TRUE(until([] { return !KXJobGetGenericQueue(QUEUE_PRINT).empty(); }));
        return KXJobGetGenericQueue(QUEUE_PRINT).at(0)->id;
    }
    void letGo(STEP step)
    {
        // The outputs are told of changed items on both sides of the restart: first while the
        // queues that bringTo() stopped still stand, then again once all four run.
        itemsChanged();
        for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_DUPLEX, QUEUE_PRINT})
            KXJobSetQueueState(queue, true);
        itemsChanged();
        // A page that waits for nesting is put on a sheet now, without waiting for others to fill
        // it. For ON_A_SHEET bringTo() has done this already.
        if (step == NESTING) KXOutputForceNestingJob(printer_id, OUTPUT_WHAT_WAITS);
    }
    static void itemsChanged() { KXOutputsItemChanged(); }

    // What has arrived, as "folder: content"; it is taken away.
    std::string printed()
    {
        std::string all;
        // Ends when something has arrived and no job is under way. The second condition matters
        // when several prints are due, because the first file alone would end the wait too early.
        // After a timeout the result is what has come so far, perhaps nothing, and the comparison
        // in the test then fails.
        until([&] {
            std::error_code none;
            for (const auto& [name, key] : pagesetups)
                for (const auto& file : std::filesystem::directory_iterator("prints/" + name, none)) {
                    // A file with this ending is taken as not yet complete. It is left where it is
                    // and not counted as a print.
                    if (file.path().extension() == ".part") continue;
                    std::ostringstream text;
                    text << std::ifstream(file.path()).rdbuf();
                    all += name + ": " + text.str();
                    // Removed as soon as it is read, so the next round of until() does not add it
                    // twice and the next step of a test begins with empty folders.
                    std::filesystem::remove(file);
                }
            return !all.empty() && unfinished().empty();
        });
        return all;
    }
    static std::string unfinished()
    {
        // Serves two purposes. An empty result means that the listed queues hold no job, which
        // printed() waits for. Otherwise the text names each job, its queue, its status, the
        // reason it stands and its log, and tests search it for expected reasons.
        std::string jobs;
        for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT})
            for (const auto& job : KXJobGetGenericQueue(queue)) {
                jobs += job->name + " in " + std::to_string(queue) + ", status " + std::to_string(job->status) +
                        ", waits: " + whyJobStands(*job);
                for (const LOGMESSAGE& message : job->log) jobs += "; " + message.text;
                jobs += '\n';
            }
        return jobs;
    }
    // A job brought to DUPLEXING carries JOB2_DUPLEX and comes out with the text of the page
    // twice. At any other step the text comes once.
    static std::string sides(STEP step, const std::string& text) { return step == DUPLEXING ? text + text : text; }

    void restoreSetups()
    {
        // Undoes changes to both page set-ups and to the driver and resolution of model_a. The
        // width of the roll, the names of the printers and the media set-up of model_b are not
        // touched, so a test that changes those has to cope with them in its next round.
        for (const PAGESETUP& pagesetup : {a, b}) KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetup.key, pagesetup);
        setDriver("model_a.so");
        setResolution(100);
    }
    void setDriver(const std::string& file_name)
    {
        PRINTER printer = *KXGetDBFileUsingKey(a.printer_key);
        MEDIASETUP media = *KXGetDBFileUsingKey(a.media_key);
        // Printer and media set-up have to name the same driver. When just one of them changes,
        // the printer cannot make the job, which the pool test below brings about on purpose.
        printer.driver_file_name = media.driver_file_name = file_name;
        KXPutDBFileUsingKey<TYPE_PRINTER>(a.printer_key, printer);
        KXPutDBFileUsingKey<TYPE_MEDIASETUP>(a.media_key, media);
    }
    void setRoll(double width)
    {
        MEDIASETUP media = *KXGetDBFileUsingKey(a.media_key);
        media.sheet_width = width;
        KXPutDBFileUsingKey<TYPE_MEDIASETUP>(a.media_key, media);
    }
    void setResolution(int dpi)
    {
        // Overwrites the options under the key they already have. The media set-up itself stays as
        // it was, so the change is visible only to code that reads the options again.
        KXPutDBFileUsingKey<TYPE_USERGUI>(KXGetDBFileUsingKey(a.media_key)->driver_options_key, resolution(dpi));
    }

    // The page set-ups as they were at the end of SetUp(). They are the reference for keys and for
    // restoring, not the current state of the database.
    PAGESETUP a, b;
    int printer_id = 0;  // model_a
};

}  // namespace

TEST_F(PrinterChanges, aJobKeepsThePrinterThatItWasRenderedFor)
{
    for (int step = BEFORE_IMAGING; step <= BEFORE_PRINTING; ++step) {
        // Up to BEFORE_RENDERING the job follows its page set-up to the new printer. From
        // RENDERING on it stays with model_a, though its page set-up now names model_b.
        bringTo(STEP(step));
        PAGESETUP moved = *KXGetDBFileUsingKey(a.key);
        moved.printer_key = b.printer_key;
        moved.media_key = b.media_key;
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(a.key, moved);
        // The folder of the destination was fixed in SetUp(), so prints still arrive under
        // "model_a" after the printer has another name.
        KXRenameDBFile(printer_id, "another name");
        letGo(STEP(step));
        const char* const text = step < RENDERING ? "model_b: B 100 dpi, 60 x 40\n" : "A 100 dpi, 60 x 40\n";
        EXPECT_EQ(printed(), step < RENDERING ? text : "model_a: " + sides(STEP(step), text)) << steps[step] << '\n'
                                                                                              << unfinished();
        restoreSetups();
    }
}

TEST_F(PrinterChanges, aRenderedPageNeedsItsSetupsNoMore)
{
    // Starts at RENDERING because earlier steps still read both set-ups. Those wait when a set-up
    // is missing, as the next test shows.
    for (int step = RENDERING; step <= BEFORE_PRINTING; ++step) {
        bringTo(STEP(step));
        ASSERT_EQ(KXDeleteDBFileUsingKey(a.key, TYPE_PAGESETUP), 0);
        ASSERT_EQ(KXDeleteDBFileUsingKey(a.media_key, TYPE_MEDIASETUP), 0);
        letGo(STEP(step));
        EXPECT_EQ(printed(), "model_a: " + sides(STEP(step), "A 100 dpi, 60 x 40\n")) << steps[step] << '\n'
                                                                                      << unfinished();
        ASSERT_EQ(backupfs_restoreDBItemAll(a.key, TYPE_PAGESETUP), 0);
        ASSERT_EQ(backupfs_restoreDBItemAll(a.media_key, TYPE_MEDIASETUP), 0);
    }
}

TEST_F(PrinterChanges, aJobWaitsForWhatWasDeleted)
{
    // Each item lists the range of steps in which a job must wait for it. The printer is needed
    // throughout, the two set-ups until the page is rendered, and the destination just before
    // printing.
    const struct {
        KXKEY_ELEMENT key;
        unsigned storage_class;
        STEP first, last;  // that wait for it
        std::string why;
    } items[] = {
        {a.printer_key, TYPE_PRINTER, BEFORE_IMAGING, BEFORE_PRINTING, "its printer was deleted"},
        {a.key, TYPE_PAGESETUP, BEFORE_IMAGING, BEFORE_RENDERING, "its page set-up was deleted"},
        {a.media_key, TYPE_MEDIASETUP, BEFORE_IMAGING, BEFORE_RENDERING, "its media set-up was deleted"},
        {KXGetDBFileUsingKey(a.printer_key)->destination_key, TYPE_DESTINATION, BEFORE_PRINTING, BEFORE_PRINTING,
         "The destination of printer model_a was deleted"},
    };
    const SHORTPAUSES pauses;
    for (const auto& item : items)
        for (int step = item.first; step <= item.last; ++step) {
            bringTo(STEP(step));
            ASSERT_EQ(KXDeleteDBFileUsingKey(item.key, item.storage_class), 0);
            letGo(STEP(step));
            // Two sides may become one sheet meanwhile, which is another job.
            EXPECT_TRUE(until([&] { return unfinished().find("waits: " + item.why) != std::string::npos; }))
                << item.why << steps[step] << '\n'
                << unfinished();
            ASSERT_EQ(backupfs_restoreDBItemAll(item.key, item.storage_class), 0);
            // The queues already run, but the outputs have to hear that the item is back, and for
            // NESTING the sheet has to be asked for once more.
            letGo(STEP(step));
            EXPECT_EQ(printed(), "model_a: " + sides(STEP(step), "A 100 dpi, 60 x 40\n"))
                << item.why << steps[step] << '\n'
                << unfinished();
        }
}

TEST_F(PrinterChanges, anImagedPageTakesThePaperThatReplacesADeletedOne)
{
    bringTo(BEFORE_RENDERING);
    MEDIASETUP media = *KXGetDBFileUsingKey(a.media_key);
    media.driver_options_key = KXPutNewDBFile<TYPE_USERGUI>("other", resolution(200))->key;
    PAGESETUP changed = *KXGetDBFileUsingKey(a.key);
    // The page set-up names the new paper before the old one is deleted, so the job has a
    // replacement to go to and does not wait for the deleted one.
    changed.media_key = KXPutNewDBFile<TYPE_MEDIASETUP>("other", media)->key;
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(a.key, changed);
    ASSERT_EQ(KXDeleteDBFileUsingKey(a.media_key, TYPE_MEDIASETUP), 0);
    letGo(BEFORE_RENDERING);
    // The page was imaged at 100 dpi as 60 x 40 pixels. The new paper has 200 dpi, so the imaged
    // page is doubled to 120 x 80 and the document is not drawn again.
    EXPECT_EQ(printed(), "model_a: A 200 dpi, 120 x 80\n") << unfinished();
}

TEST_F(PrinterChanges, aJobGoesToAnotherPrinter)
{
    // Only model_b gets 200 dpi, so the text of a print shows that it was rendered anew for the
    // new printer and not just sent there.
    KXPutDBFileUsingKey<TYPE_USERGUI>(KXGetDBFileUsingKey(b.media_key)->driver_options_key, resolution(200));
    for (const bool has_document : {true, false})
        for (const STEP step : {BEFORE_RENDERING, NESTING, ON_A_SHEET, DUPLEXING, BEFORE_PRINTING}) {
            const unsigned id = bringTo(step);
            ASSERT_EQ(KXDeleteDBFile(printer_id), 0);
            if (!has_document) std::filesystem::remove_all("spool");
            // renderAgain() returns the jobs that it could not move, so an empty result means
            // success. The move also takes the job's two sides away, since the page set-up of
            // model_b prints on one. That is why DUPLEXING expects the text once here, without
            // sides().
            EXPECT_TRUE(renderAgain({id}, b.key).empty()) << steps[step];
            letGo(step);
            // Its document has as many pixels at any resolution. Without it the imaged page is enlarged.
            EXPECT_EQ(printed(), has_document ? "model_b: B 200 dpi, 60 x 40\n" : "model_b: B 200 dpi, 120 x 80\n")
                << steps[step] << '\n'
                << unfinished();
            // bringTo() writes its document into this folder, so it must exist again before the
            // next round.
            std::filesystem::create_directory("spool");
            ASSERT_EQ(backupfs_restoreDBItemAll(a.printer_key, TYPE_PRINTER), 0);
        }
}

TEST_F(PrinterChanges, aReadyPrintFileGoesToAnEqualPrinterOnly)
{
    KXJobSetQueueState(QUEUE_PRINT, false);
    const unsigned id = AllocateJobNo();
    std::ofstream("spool/plot") << "ready";
    KXJobAddToQueue({.name = "plot",
                     .id = id,
                     .status = JOBSTATUS_ACTIVE,
                     .queue = QUEUE_AUTODETECT,
                     .pagesetup_key = a.key,
                     .input_pages = {{.received_files = {{.path = "spool/plot", .size = 5}}}}});
    ASSERT_EQ(KXJobPlotPushToPrintQueue(id), 0);
    // This job has just the finished file, with no page that could be rendered for another driver.
    // It can move only when both printers have the same one, so it is refused here and accepted
    // once model_a has model_b.so too.
    EXPECT_EQ(renderAgain({id}, b.key).size(), 1u) << "its printer has another driver";
    setDriver("model_b.so");
    EXPECT_TRUE(renderAgain({id}, b.key).empty());
    letGo(BEFORE_PRINTING);
    EXPECT_EQ(printed(), "model_b: ready") << unfinished();
}

TEST_F(PrinterChanges, aReleasedPageThatCannotBeDrawnAnewSaysSo)
{
    for (const bool has_document : {true, false}) {
        const unsigned id = bringTo(BEFORE_RENDERING);
        // With this queue stopped as well as the render queue, the job stays in whichever queue
        // drawAnew() puts it and can be looked at there.
        KXJobSetQueueState(QUEUE_IMAGE, false);
        const KXJOB page = *KXJobFindByJobIDReadonly(id);
        KXJOB changed = page;
        changed.pagesetup.reset();
        PAGESETUP enlarged = a;
        // With a scale of 2 the stored page set-up no longer matches the imaged page. With its
        // document the job goes back to be imaged. Without it the job stays for rendering and gets
        // one message in its log.
        enlarged.x_scale = 2;
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(a.key, enlarged);
        if (!has_document) std::filesystem::remove_all("spool");
        drawAnew(page, changed);
        const auto queued = KXJobFindByJobIDReadonly(id);
        EXPECT_EQ(queued->queue, has_document ? QUEUE_IMAGE : QUEUE_RENDER);
        EXPECT_EQ(queued->log.size(), has_document ? 0u : 1u);
        KXJobCancel(id);
        restoreSetups();
        letGo(BEFORE_RENDERING);
    }
}

// The numbers of their pages alternate when they came together.
TEST_F(PrinterChanges, documentsThatAreMovedComeOneAfterTheOther)
{
    KXJOB page = *KXJobFindByJobIDReadonly(bringTo(BEFORE_PRINTING));
    KXJobSetQueueState(QUEUE_RENDER, false);
    std::vector<unsigned> moved, order;
    // Adds 100, 200, 100, 200. After the move the render queue, which is stopped so that they
    // gather in it, must hold 100, 100, 200, 200.
    for (const unsigned number : {1, 2})
        for (const unsigned document : {100, 200}) {
            page.id = AllocateJobNo();
            page.document = document;
            page.document_page = number;
            ASSERT_EQ(KXJobAddToQueue(page), 0);
            moved.push_back(page.id);
        }
    EXPECT_TRUE(renderAgain(moved, b.key).empty());
    for (const auto& job : KXJobGetGenericQueue(QUEUE_RENDER)) order.push_back(job->document);
    EXPECT_EQ(order, (std::vector<unsigned>{100, 100, 200, 200}));
}

TEST_F(PrinterChanges, aPageThatIsPrintedWhileOthersAreMovedStaysDone)
{
    const unsigned first = bringTo(BEFORE_PRINTING), second = bringTo(BEFORE_PRINTING);
    stopServer();
    KXShutdownJobQueue();
    // Called back while renderAgain() works on the first job, it finishes the second one in
    // between. The flag is set before the push, so this happens at the first change only.
    const auto printSecond = [=, done = false](unsigned id, const OWNERSHIP*, unsigned) mutable {
        if (id == first && !std::exchange(done, true)) KXJobPushNextQueue(second);
    };
    ASSERT_EQ(KXInitialiseJobQueue({.job_changed = printSecond}), 0);
    const auto staying = renderAgain({first, second}, b.key);
    // The second job was in the list but was done when its turn came. It must be reported as
    // staying and must not be pulled back from QUEUE_DONE.
    EXPECT_TRUE(staying.size() == 1 && staying.contains(second));
    EXPECT_EQ(KXJobFindByJobIDReadonly(first)->queue, QUEUE_RENDER);
    EXPECT_EQ(KXJobFindByJobIDReadonly(second)->queue, QUEUE_DONE);
}

// One that fails each page at once would be free for the next, until none is left for the others.
TEST_F(PrinterChanges, aJobThatItsPrinterCannotMakeGoesToTheOtherOfItsPool)
{
    const auto pool = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("both", {.members = {{.key = a.key}, {.key = b.key}}});
    for (const STEP step : {BEFORE_IMAGING, BEFORE_RENDERING}) {
        const unsigned id = bringTo(step);
        KXJobUpdate(id, [&](KXJOB& job) { job.pool_key = pool->key; });
        MEDIASETUP media = *KXGetDBFileUsingKey(a.media_key);
        // The media set-up now names another driver than its printer, so model_a cannot make this
        // job while model_b still can.
        media.driver_file_name = "model_b.so";
        KXPutDBFileUsingKey<TYPE_MEDIASETUP>(a.media_key, media);
        std::atomic<bool> was_failed = false;
        std::jthread watcher([&](const std::stop_token& stop) {
            // Polls without a pause, since a failed status might last only a moment before the job
            // goes to the other printer. The thread starts before the job is let go and is joined
            // before its result is read.
            while (!stop.stop_requested())
                if (KXJobFindByJobIDReadonly(id)->status == JOBSTATUS_FAILED) was_failed = true;
        });
        letGo(step);
        EXPECT_EQ(printed(), "model_b: B 100 dpi, 60 x 40\n") << steps[step] << '\n' << unfinished();
        watcher.request_stop();
        watcher.join();
        EXPECT_FALSE(was_failed) << "the next page would be printed before it";
        EXPECT_EQ(KXJobFindByJobIDReadonly(id)->log.size(), 1u) << "it says what the other one lacks";
        restoreSetups();
    }
}

TEST_F(PrinterChanges, aHeldOrMovedJobStaysWithItsPrinter)
{
    const auto pool = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("both", {.members = {{.key = a.key}, {.key = b.key}}});
    const unsigned id = bringTo(BEFORE_PRINTING);
    KXJobSetStatus(id, JOBSTATUS_HELD);
    EXPECT_TRUE(renderAgain({id}).empty());
    EXPECT_EQ(KXJobFindByJobIDReadonly(id)->status, JOBSTATUS_HELD) << "nobody has released or moved it";
    KXJobUpdate(id, [&](KXJOB& job) { job.pool_key = pool->key; });
    // Passing over model_a would send a waiting job of this pool to model_b. This one is held, so
    // shareOutPools() must leave it where it is.
    KXJobPassOverPrinters({printer_id});
    shareOutPools();
    EXPECT_EQ(KXJobPrinterId(*KXJobFindByJobIDReadonly(id)), printer_id);
    EXPECT_TRUE(renderAgain({id}, b.key).empty());
    // The job was moved to model_b by hand, without a pool. Passing over that printer must
    // therefore not send it back to model_a.
    KXJobPassOverPrinters({KXDBFindIdFromKey(b.printer_key)});
    shareOutPools();
    letGo(BEFORE_PRINTING);
    EXPECT_EQ(printed(), "model_b: B 100 dpi, 60 x 40\n") << unfinished();
    KXJobPassOverPrinters({});
}

// The page set-ups print on one side.
TEST_F(PrinterChanges, bothSidesThatASenderHasAskedForStayInHisPool)
{
    const auto pool = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("both", {.members = {{.key = a.key}, {.key = b.key}}});
    const unsigned id = bringTo(BEFORE_RENDERING);
    KXJobUpdate(id, [&](KXJOB& job) {
        job.pool_key = pool->key;
        job.flags2 |= JOB2_DUPLEX;
    });
    // With the key of the pool as third argument the job stays in its pool and keeps both sides.
    // The second call names a page set-up alone, and the job takes over the one side of that
    // set-up.
    EXPECT_TRUE(renderAgain({id}, b.key, pool->key).empty());
    EXPECT_TRUE(KXJobFindByJobIDReadonly(id)->flags2 & JOB2_DUPLEX);
    EXPECT_TRUE(renderAgain({id}, a.key).empty());
    EXPECT_FALSE(KXJobFindByJobIDReadonly(id)->flags2 & JOB2_DUPLEX) << "who moves it wants what that page set-up does";
}

// Numbered prints share the file of their logo.
TEST_F(PrinterChanges, aMovedJobKeepsItsLogoUnlessItHasThatPageSetup)
{
    const unsigned id = bringTo(BEFORE_RENDERING);
    KXJobUpdate(id, [](KXJOB& job) {
        job.kept_pagesetup = KEPTPAGESETUP{.logo_path = "number.png", .logo_picture = std::vector<unsigned char>{1}};
    });
    // The first move brings the job from model_a to model_b and keeps the logo. The second names
    // the page set-up that the job has by then, and the kept logo is dropped.
    for (const bool keeps : {true, false}) {
        EXPECT_TRUE(renderAgain({id}, b.key).empty());
        EXPECT_EQ(bool(keptLogoOf(*KXJobFindByJobIDReadonly(id), "number.png")), keeps);
    }
}

TEST_F(PrinterChanges, theFramesOfATemplateStayTogether)
{
    const unsigned first = bringTo(BEFORE_IMAGING), second = bringTo(BEFORE_IMAGING);
    for (const unsigned id : {first, second})
        KXJobUpdate(id, [](KXJOB& job) {
            job.flags |= JOB_NEST;
            job.draxel_frame = DRAXELFRAME();
            job.jobticket = JOBTICKET{.flags = JOBTICKET_DRAXEL};
        });
    // Only the first frame is named, yet both must move and keep their nesting flag and ticket.
    EXPECT_TRUE(renderAgain({first}, b.key).empty());
    for (const unsigned id : {first, second}) {
        const auto job = KXJobFindByJobIDReadonly(id);
        EXPECT_EQ(job->pagesetup_key, b.key);
        EXPECT_TRUE(job->flags & JOB_NEST && job->jobticket) << "it would be printed by itself";
    }
    // Takes the second frame out of the image queue. The two are no longer at the same step, so
    // the first can't be moved either.
    KXJobPushNextQueue(second);
    EXPECT_EQ(renderAgain({first}, a.key).size(), 1u) << "the other one is imaged";
}

TEST_F(PrinterChanges, theSheetOfATemplateGoesOnlyWhereItsColoursCount)
{
    const unsigned id = bringTo(BEFORE_PRINTING);
    KXJobUpdate(id, [](KXJOB& sheet) { sheet.flags2 |= JOB2_DRAXEL_NEST; });
    MEDIASETUP media = *KXGetDBFileUsingKey(b.media_key);
    const SERVER_COLOURSPACE its_own = std::exchange(media.colourspace, CS_GREY);
    KXPutDBFileUsingKey<TYPE_MEDIASETUP>(b.media_key, media);
    EXPECT_EQ(renderAgain({id}, b.key).size(), 1u) << "its inks would be light";
    media.colourspace = its_own;
    const PRINTER printer = *KXGetDBFileUsingKey(b.printer_key);
    // Writes the driver to the printer and the media set-up together, so a refusal comes from the
    // driver itself and not from the two disagreeing. It also stores the colour space that was put
    // back into media just before.
    const auto printWith = [&](const std::string& driver) {
        PRINTER other = printer;
        other.driver_file_name = media.driver_file_name = driver;
        KXPutDBFileUsingKey<TYPE_PRINTER>(b.printer_key, other);
        KXPutDBFileUsingKey<TYPE_MEDIASETUP>(b.media_key, media);
    };
    printWith("eleven.so");
    EXPECT_EQ(renderAgain({id}, b.key).size(), 1u) << "it has other inks";
    printWith(printer.driver_file_name);
    EXPECT_TRUE(renderAgain({id}, b.key).empty());
}

TEST_F(PrinterChanges, aPageIsTakenOffTheSheetsBehindTheOneThatIsBeingPrinted)
{
    const unsigned in_print = bringTo(ON_A_SHEET);
    // A copy of the sheet under a new id gives two sheets with the same page, of which the first
    // is then marked as being printed.
    KXJOB behind = *KXJobFindByJobIDReadonly(in_print);
    behind.id = AllocateJobNo();
    ASSERT_EQ(KXJobAddToQueue(behind), 0);
    KXJobSetStatus(in_print, JOBSTATUS_ACTIVE);
    const unsigned page = copiesOnSheet(behind).begin()->first;
    takeOffSheets(placesOf({page}));
    // The sheet that is being printed stays. The one behind it is gone, and its page is held
    // instead of being printed again.
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT).size(), 1u);
    EXPECT_EQ(KXJobFindByJobIDReadonly(page)->status, JOBSTATUS_HELD);
}

// An earlier version made an asset of it, imaged for the screen, when somebody released it.
TEST_F(PrinterChanges, aRescuedDocumentThatBecameAnAssetIsPrinted)
{
    const unsigned id = bringTo(BEFORE_RENDERING);
    // Turns the job into an asset: it has neither a page set-up nor a key to one, just the path of
    // its document. The move to model_b has to supply the rest.
    KXJobsChange({{.id = id, .to = QUEUE_ASSET, .edit = [](KXJOB& job) {
                       job.source = job.input_pages.at(0).received_files.at(0).path;
                       job.pagesetup_key = {};
                       job.pagesetup.reset();
                   }}});
    EXPECT_TRUE(renderAgain({id}, b.key).empty());
    letGo(BEFORE_RENDERING);
    EXPECT_EQ(printed(), "model_b: B 100 dpi, 60 x 40\n") << unfinished();
}

TEST_F(PrinterChanges, aMovedJobForgetsTheWarningsOfItsFormerPrinter)
{
    const struct {
        // The colour space that the page was imaged for, the one it moves to, the queue it must
        // land in and the warnings it keeps. A warning from imaging stays valid as long as the
        // imaged page is used, so it goes when the job returns to QUEUE_IMAGE. The warning from
        // rendering goes in all four cases.
        SERVER_COLOURSPACE from, to;
        KXQUEUE queue;
        std::string keeps;
    } cases[] = {
        {CS_RGB, CS_RGB, QUEUE_RENDER, "A font is missing"},
        {CS_RGB, CS_BLACK, QUEUE_IMAGE, ""},  // black ink alone was as dark a grey as on a press
        {CS_BLACK, CS_GREY, QUEUE_RENDER, "A font is missing"},
        {CS_BLACK, CS_CMYK, QUEUE_IMAGE, ""},
    };
    for (const auto& c : cases) {
        const unsigned id = bringTo(BEFORE_RENDERING);
        KXJobSetQueueState(QUEUE_IMAGE, false);
        KXJobUpdate(id, [&](KXJOB& job) {
            job.document_page = 1;
            PAGESETUP drawn = *job.pagesetup;
            drawn.colourspace = c.from;
            job.pagesetup = drawn;
            for (const auto& [queue, text] :
                 {std::pair(QUEUE_IMAGE, "A font is missing"), {QUEUE_RENDER, "No white ink"}}) {
                // A scratch job in the queue concerned lets addMessages() build the message as
                // that step would. The message is then copied into the log of the real job.
                KXJOB step{.queue = queue};
                addMessages(step, {{.text = text, .level = LOG_LEVEL_WARNING}});
                job.log.push_back(step.log.at(0));
            }
        });
        MEDIASETUP media = *KXGetDBFileUsingKey(b.media_key);
        media.colourspace = c.to;
        KXPutDBFileUsingKey<TYPE_MEDIASETUP>(b.media_key, media);
        EXPECT_TRUE(renderAgain({id}, b.key).empty());
        const auto job = KXJobFindByJobIDReadonly(id);
        std::string kept;
        for (const LOGMESSAGE& message : job->log) kept += message.text;
        EXPECT_EQ(job->queue, c.queue) << c.from << " to " << c.to;
        EXPECT_EQ(kept, c.keeps) << c.from << " to " << c.to;
        KXJobCancel(id);
        letGo(BEFORE_RENDERING);
    }
}

TEST_F(PrinterChanges, aPrinterWithAnotherDriverRefusesWhatItWouldMisread)
{
    for (int step = BEFORE_IMAGING; step <= BEFORE_PRINTING; ++step) {
        unsigned id = bringTo(STEP(step));
        setDriver("model_b.so");
        letGo(STEP(step));
        // Before RENDERING nothing depends on a driver yet, and the page is simply made with the
        // new one. Later the job must fail with both drivers named, and is rendered again only
        // when renderAgain() is called for it.
        if (step >= RENDERING) {
            ASSERT_TRUE(until([=] { return KXJobFindByJobIDReadonly(id)->status == JOBSTATUS_FAILED; })) << steps[step];
            const std::string why = unfinished();
            EXPECT_NE(why.find("rendered for the driver model_a.so"), std::string::npos) << steps[step] << '\n' << why;
            EXPECT_NE(why.find("has model_b.so now"), std::string::npos) << why;
            EXPECT_TRUE(isForFormerDriver(*KXJobFindByJobIDReadonly(id)) && renderAgain({id}).empty()) << steps[step];
            // Rendering a nested job again brings its page back to the nesting queue, where it
            // would wait for others, so a sheet is forced once more.
            if (step == NESTING || step == ON_A_SHEET) {
                EXPECT_TRUE(until([] { return !KXJobGetGenericQueue(QUEUE_NEST).empty(); }));
                KXOutputForceNestingJob(printer_id, OUTPUT_WHAT_WAITS);
            }
        }
        EXPECT_EQ(printed(), "model_a: " + sides(STEP(step), "B 100 dpi, 60 x 40\n")) << steps[step] << '\n'
                                                                                      << unfinished();
        restoreSetups();
    }
}

TEST_F(PrinterChanges, pagesAreRenderedAnewForTheRollThatIsInNow)
{
    // Raised twice in each round, so the roll always differs from the one the page was rendered
    // for: 21 then 22 in the first round, 39 then 40 in the tenth and last.
    double width = 20;
    for (const bool has_document : {true, false})
        for (int step = RENDERING; step <= BEFORE_PRINTING; ++step) {
            setRoll(++width);
            bringTo(STEP(step));
            setRoll(++width);
            // The new resolution shows in the text that the page was rendered anew. It is the
            // width that causes this: with the resolution alone changed, the last test expects the
            // old 100 dpi.
            setResolution(200);
            if (!has_document) std::filesystem::remove_all("spool");
            letGo(STEP(step));
            until([&] {  // a nested page comes back to its queue
                KXOutputForceNestingJob(printer_id, OUTPUT_WHAT_WAITS);
                std::error_code none;
                // A folder that does not exist yet gives the end iterator through the error code,
                // just like an empty one, so the wait goes on in both cases.
                return std::filesystem::directory_iterator("prints/model_a", none) !=
                       std::filesystem::directory_iterator();
            });
            const char* const page = has_document ? "A 200 dpi, 60 x 40\n" : "A 200 dpi, 120 x 80\n";
            EXPECT_EQ(printed(), "model_a: " + sides(STEP(step), page)) << steps[step] << '\n' << unfinished();
            std::filesystem::create_directory("spool");
            setResolution(100);
        }
}

// The roll ends between two copies, and the next one is wider.
TEST_F(PrinterChanges, copiesAreRenderedAnewForTheRollThatIsInByThen)
{
    KXLISTENER printer;
    // Port 0 lets the system choose a free port, and port() then tells the destination which one
    // it is.
    ASSERT_EQ(printer.open(0, 1), 0);
    kxdestinations = {KX_TREE "/lib/destinations", {{.file_name = "rawsocket.so"}}};
    KXPutDBFileUsingKey<TYPE_DESTINATION>(
        KXGetDBFileUsingKey(a.printer_key)->destination_key,
        {.plugin_file_name = "rawsocket.so", .address = "127.0.0.1:" + std::to_string(printer.port())});
    KXJobUpdate(bringTo(BEFORE_PRINTING), [](KXJOB& job) { job.copies = 3; });
    letGo(BEFORE_PRINTING);
    for (const std::string page : {"A 100 dpi, 60 x 40\n", "A 200 dpi, 60 x 40\n", "A 200 dpi, 60 x 40\n"}) {
        auto copy = printer.accept(std::chrono::seconds(30), ABORTFLAG(0));
        ASSERT_TRUE(copy) << unfinished();
        std::string received(page.size(), ' ');
        KX_recvAll(copy->socket, received.data(), received.size(), std::chrono::seconds(30));
        EXPECT_EQ(received, page);
        // Both changes are stored before the socket of this copy is closed. From the second copy
        // on they write the same values again, so the third one matches the second.
        setRoll(30);
        setResolution(200);
        KX_closesocket(copy->socket);
    }
    EXPECT_TRUE(until([] { return unfinished().empty(); })) << unfinished();
}

TEST_F(PrinterChanges, pagesArePrintedWithTheOptionsOfTheirRendering)
{
    for (int step = RENDERING; step <= BEFORE_PRINTING; ++step) {
        bringTo(STEP(step));
        // Nothing but the options changes, so the page is not rendered again and its print still
        // tells the 100 dpi that it was made with.
        setResolution(200);
        letGo(STEP(step));
        EXPECT_EQ(printed(), "model_a: " + sides(STEP(step), "A 100 dpi, 60 x 40\n")) << steps[step] << '\n'
                                                                                      << unfinished();
        setResolution(100);
    }
    bringTo(NESTING);
    setResolution(200);
    // Two pages now wait for nesting with different options, one rendered at 100 dpi and one at
    // 200. Both resolutions must appear in what is printed, in either order.
    bringTo(NESTING);
    letGo(NESTING);
    const std::string both = printed();
    EXPECT_NE(both.find("A 100 dpi, 60 x 40\n"), std::string::npos) << both;
    EXPECT_NE(both.find("A 200 dpi, 60 x 40\n"), std::string::npos) << both;
}
