/*
 * Drives the job queues through their public calls and checks where jobs arrive, in which order
 * they are given out and what becomes of their files. Most tests add records, begin a step with
 * KXJobTake or add them as active, then push, cancel or remove them and fetch the record again,
 * since one that was fetched earlier doesn't change. Some restart the queue in between to see what
 * was stored. The length of a device's second and the list of printers that can't print outlast a
 * single call, so tests that change them put them back at their end.
 */
#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/standstill.h"
#include "kxlib/jobs/testing/jobs_fixture.h"
#include "kxlib/log/log.h"
#include "kxlib/store/setups.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <dlfcn.h>
#include <thread>

// While this is set, each fdatasync of the process fails like one on a broken disk.
static std::atomic<bool> disk_fails = false;
// This definition in the program is found before that of the C library, so the queue's own calls
// arrive here too.
extern "C" int fdatasync(int file)
{
    // RTLD_NEXT looks behind this program for the library's function; a plain call by name would
    // come back here. It is looked up once, at the first call.
    static const auto real = reinterpret_cast<decltype(&fdatasync)>(::dlsym(RTLD_NEXT, "fdatasync"));
    errno = EIO;
    return disk_fails ? -1 : real(file);
}

// Each row is one step: an active job is added to `from`, pushed on and expected in `to`. Only the
// output pages decide where a rendered job goes, and a print page outweighs a nest page, which
// outweighs a duplex page.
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
        // A job without a page set-up can't be imaged, so it goes the way of an asset.
        if (!c.pagesetup) job.pagesetup_key = {};
        for (const auto type : c.pages) job.output_pages.push_back({.type = type});
        ASSERT_EQ(KXJobAddToQueue(job), 0) << c.what;
        ASSERT_EQ(KXJobPushNextQueue(id), 0) << c.what;
        const auto moved = KXJobFindByJobIDReadonly(id);
        EXPECT_EQ(moved->queue, c.to) << c.what;
        // A job that moves arrives waiting for its next worker. The finished one has nowhere to go
        // and keeps the status that it had.
        EXPECT_EQ(moved->status, c.from != c.to ? JOBSTATUS_WAITING : JOBSTATUS_ACTIVE) << c.what;
        KXJobRemove(id);
    }
    // An asset that is pushed stays in its queue as well, but here the status changes: it is now
    // available.
    KXJobAddToQueue(jobIn(QUEUE_ASSET, 99, JOBSTATUS_ACTIVE));
    KXJobPushNextQueue(99);
    EXPECT_EQ(KXJobFindByJobIDReadonly(99)->queue, QUEUE_ASSET);
    EXPECT_EQ(KXJobFindByJobIDReadonly(99)->status, JOBSTATUS_AVAILABLE);

    // The job that brings a document stands for all of its pages at first. The push after imaging,
    // or after the work on an asset, turns it into the job of a single page.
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
    // The ids so far are 1 to 15 and 99, so there is no job 100.
    EXPECT_EQ(KXJobPushNextQueue(100), -1);
}

// Five printers, each behind a page set-up of its own: one is switched off, one is silent, and the
// others have two, one and one jobs. The fourth and the fifth have equally little to do, so the
// fourth wins as the earlier member.
TEST_F(Jobs, ofAPoolGoToThePrinterWithTheLeastToDo)
{
    PAGESETUPPOOL pool;
    const struct {
        bool enabled, answers;
        int jobs;
    } printers[] = {{false, true, 0}, {true, false, 0}, {true, true, 2}, {true, true, 1}, {true, true, 1}};
    std::set<int> silent;
    unsigned id = 0;
    for (const auto& p : printers) {
        const auto printer = KXPutNewDBFile<TYPE_PRINTER>("printer", {.flags = p.enabled ? PRINTER_ENABLED : 0u});
        // The flags are shifted by the place in the pool, before the member is added: 0x11, 0x22,
        // 0x44, 0x88 and 0x110. So the job's flags show which set-up they came from.
        const auto pagesetup = KXPutNewDBFile<TYPE_PAGESETUP>(
            "set-up", {.printer_key = printer->key, .job_flags2 = 0x11u << pool.members.size()});
        pool.members.push_back({.key = pagesetup->key});
        if (!p.answers) silent.insert(printer->id);
        for (int i = 0; i < p.jobs; ++i) {
            KXJOB job = jobIn(QUEUE_RENDER, ++id);
            job.pagesetup_key = pagesetup->key;
            KXJobAddToQueue(job);
            // The job has no printer_id yet; the printer is found through its page set-up. That is
            // how these jobs count as work for it.
            EXPECT_EQ(KXJobPrinterId(job), printer->id);
        }
    }
    KXJOB job = jobIn(QUEUE_SPOOL, 99, JOBSTATUS_ACTIVE);
    job.pagesetup_key = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("pool", pool)->key;
    job.flags2 = 1 | KXGetJobFlags2ForPagesetup(job.pagesetup_key);  // its sender wants what the first one does, too
    KXJobAddToQueue(job);
    // The choice is made during the push, so the silent printer must be known before it.
    KXJobPassOverPrinters(silent);
    KXJobPushNextQueue(99);
    const auto sent = KXJobFindByJobIDReadonly(99);
    EXPECT_EQ(sent->pagesetup_key, pool.members[3].key);
    // 0x89 in all: the fourth set-up's 0x88 and the sender's 1. The 1 is also part of the first
    // set-up's 0x11 and must survive when the rest of that, 0x10, goes.
    EXPECT_EQ(sent->flags2, 1 | 0x11u << 3) << "as its sender wants it and that one does";
    // The list stays until another one replaces it.
    KXJobPassOverPrinters({});
}

// The job's own media are made for the driver of the printer that is switched off. They decide
// here: paper of the wrong driver would be of no use on the printer that is ready.
TEST_F(Jobs, ofAPoolGoToAPrinterThatTakesTheirOwnMedia)
{
    PAGESETUPPOOL pool;
    for (const char* const driver : {"ready.so", "switched_off.so"}) {
        // The pool is still empty in the first round, so only the first printer is switched on.
        const unsigned flags = pool.members.empty() ? PRINTER_ENABLED : 0u;
        const auto printer = KXPutNewDBFile<TYPE_PRINTER>("printer", {.flags = flags, .driver_file_name = driver});
        pool.members.push_back({.key = KXPutNewDBFile<TYPE_PAGESETUP>("set-up", {.printer_key = printer->key})->key});
    }
    KXJOB job = jobIn(QUEUE_SPOOL, 1, JOBSTATUS_ACTIVE);
    job.pagesetup_key = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("pool", pool)->key;
    job.media_key = KXPutNewDBFile<TYPE_MEDIASETUP>("paper", {.driver_file_name = "switched_off.so"})->key;
    KXJobAddToQueue(job);
    KXJobPushNextQueue(1);
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->pagesetup_key, pool.members[1].key);
}

// Both jobs stand at the first printer, the pool's one in front. It is passed over only if another
// member of the pool can print; the job that is bound to this printer is given even then.
TEST_F(Jobs, ofAPoolWaitForAPrinterThatCanPrint)
{
    PAGESETUPPOOL pool;
    std::vector<int> printers;
    for (int i = 0; i < 2; ++i) {
        const auto printer = KXPutNewDBFile<TYPE_PRINTER>("printer", {.flags = PRINTER_ENABLED});
        printers.push_back(printer->id);
        pool.members.push_back({.key = KXPutNewDBFile<TYPE_PAGESETUP>("set-up", {.printer_key = printer->key})->key});
    }
    const auto stored = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("pool", pool);
    const unsigned of_pool = 1, of_one_printer = 2;
    for (const unsigned id : {of_pool, of_one_printer}) {
        KXJOB job = jobIn(QUEUE_PRINT, id);
        job.printer_id = printers[0];
        if (id == of_pool) job.pool_key = stored->key;
        KXJobAddToQueue(job);
    }
    const struct {
        const char* what;
        std::set<int> cannot_print;
        unsigned next;
    } cases[] = {{"both can", {}, of_pool},
                 {"the other one can", {printers[0]}, of_one_printer},
                 {"none can", {printers[0], printers[1]}, of_pool}};
    for (const auto& c : cases) {
        KXJobPassOverPrinters(c.cannot_print);
        EXPECT_EQ(KXJobGetNextToPrint(printers[0])->id, c.next) << c.what;
    }
    // Both printers are still on the list from the last case, where the pool's job came first. Now
    // the first printer is no longer a member, and that alone makes it pass the job over.
    KXPutDBFileUsingKey<TYPE_PAGESETUPPOOL>(stored->key, {.members = {pool.members[1]}});
    EXPECT_EQ(KXJobGetNextToPrint(printers[0])->id, of_one_printer) << "it has left the pool";
    // With no members left, passing the job over would leave it without any printer, so it is
    // given again.
    KXPutDBFileUsingKey<TYPE_PAGESETUPPOOL>(stored->key, {});
    EXPECT_EQ(KXJobGetNextToPrint(printers[0])->id, of_pool) << "nobody else is there";
    KXJobPassOverPrinters({});
}

// Page 2 of a book and a poster are ready for the same printer, and the book's page 1 is put into
// one state after another. While page 1 can still come, page 2 is passed over and the poster is
// printed. When it can't come soon or is done, page 2 goes first, as the book came before the
// poster.
TEST_F(Jobs, ofOneDocumentArePrintedInTheOrderOfItsPages)
{
    constexpr unsigned book = 100, poster = 200;
    const auto add = [](unsigned id, KXQUEUE queue, JOBSTATUS status, unsigned document, unsigned page,
                        int printer = 5) {
        KXJOB job = withFile(jobIn(queue, id, status), "spool/" + std::to_string(document), 7);
        job.printer_id = printer;
        job.document = document;
        job.document_page = page;
        // A page that is imaged again stands in front of its queue, so it is added there.
        ASSERT_EQ(KXJobAddToQueue(job, queue == QUEUE_IMAGE), 0);
    };
    // The poster enters the print queue first but has the higher document number. Page 2 still
    // takes its place before it, which shows in the cases that expect job 2.
    add(3, QUEUE_PRINT, JOBSTATUS_WAITING, poster, 1);  // drawn faster than the book, which came first
    add(2, QUEUE_PRINT, JOBSTATUS_WAITING, book, 2);
    // `next` is the job that the printer gets: 3 is the poster, 2 the book's second page and 1 its
    // first.
    const struct {
        const char* what;  // of the first page
        KXQUEUE queue;
        JOBSTATUS status;
        unsigned next;
        int printer = 5;
    } cases[] = {
        {"is being rendered", QUEUE_RENDER, JOBSTATUS_ACTIVE, 3},
        {"waits for a slot", QUEUE_RENDER, JOBSTATUS_WAITING, 3},
        {"gave way and is imaged again", QUEUE_IMAGE, JOBSTATUS_WAITING, 3},
        {"was just moved, and the others may follow", QUEUE_RENDER, JOBSTATUS_WAITING, 3, 6},
        {"has failed", QUEUE_RENDER, JOBSTATUS_FAILED, 2},
        {"is held", QUEUE_PRINT, JOBSTATUS_HELD, 2},
        {"came last", QUEUE_PRINT, JOBSTATUS_WAITING, 1},
        {"is printed", QUEUE_DONE, JOBSTATUS_WAITING, 2},
    };
    for (const auto& c : cases) {
        // Page 1 is added last in each case. Even so it comes before page 2 once it is in the
        // print queue itself.
        add(1, c.queue, c.status, book, 1, c.printer);
        EXPECT_EQ(KXJobGetNextToPrint(5)->id, c.next) << c.what;
        KXJobRemove(1);
    }
    KXJobRemove(3);
    // The two films both belong to page 1 but have ids above that of page 2. The page number has
    // to decide, and between the films the id.
    for (const unsigned film : {4, 5}) add(film, QUEUE_PRINT, JOBSTATUS_WAITING, book, 1);
    EXPECT_EQ(KXJobGetNextToPrint(5)->id, 4u) << "the films of a page have higher numbers than the page after it";

    constexpr unsigned labels = 300;  // on sheets of a template, which have no file
    for (const unsigned page : {2, 1}) {
        // Page 1 becomes job 6 and is still to be rendered, page 2 becomes job 7 and is ready.
        // Only the document number joins them, since neither has a received file.
        KXJOB sheet = jobIn(page == 1 ? QUEUE_RENDER : QUEUE_PRINT, 5 + page);
        sheet.printer_id = 6;
        sheet.document = labels;
        sheet.document_page = page;
        KXJobAddToQueue(sheet);
    }
    EXPECT_FALSE(KXJobGetNextToPrint(6)) << "the sheet of the first page is still to be rendered";
    // If page 2 went on waiting for a page that waits for room on the disk, neither would move:
    // the room may come free only when page 2 is printed.
    KXJobUpdate(6, [](KXJOB& sheet) { sheet.waits_for = room_on_the_disk; });
    EXPECT_TRUE(KXJobGetNextToPrint(6)) << "which may need the room that this one takes";
}

// Anna's job 100 and Ben's job 101 are ready. Job 1 came before both and isn't ready yet. If it is
// Anna's and will come to the same printer, her 100 waits and Ben's 101 goes ahead; in the other
// cases 100 keeps its turn.
TEST_F(Jobs, ofOneSenderArePrintedInTheOrderInWhichTheyCame)
{
    const auto add = [](unsigned id, KXQUEUE queue, const char* source, JOBSTATUS status = JOBSTATUS_WAITING,
                        int printer = 5, const char* waits_for = "", unsigned document = 0) {
        KXJOB job = jobIn(queue, id, status);
        job.document = document;
        job.source = source;
        job.printer_id = printer;
        job.waits_for = waits_for;
        ASSERT_EQ(KXJobAddToQueue(job), 0);
    };
    add(100, QUEUE_PRINT, "anna");
    add(101, QUEUE_PRINT, "ben");
    const struct {
        const char* what;  // of the first document
        KXQUEUE queue;
        unsigned next;
        const char* source = "anna";
        JOBSTATUS status = JOBSTATUS_WAITING;
        int printer = 5;
        const char* waits_for = "";
    } cases[] = {
        {"waits to be drawn", QUEUE_IMAGE, 101},
        {"is being rendered", QUEUE_RENDER, 101, "anna", JOBSTATUS_ACTIVE},
        {"is joined with its other side", QUEUE_DUPLEX, 101},
        {"is somebody else's", QUEUE_IMAGE, 100, "cleo"},
        {"has failed", QUEUE_IMAGE, 100, "anna", JOBSTATUS_FAILED},
        {"is held", QUEUE_RENDER, 100, "anna", JOBSTATUS_HELD},
        {"goes to another printer", QUEUE_RENDER, 100, "anna", JOBSTATUS_WAITING, 6},
        {"may need the room of the others", QUEUE_IMAGE, 100, "anna", JOBSTATUS_WAITING, 5, room_on_the_disk},
    };
    for (const auto& c : cases) {
        add(1, c.queue, c.source, c.status, c.printer, c.waits_for);
        EXPECT_EQ(KXJobGetNextToPrint(5)->id, c.next) << c.what;
        KXJobRemove(1);
    }
    // Jobs 1 and 2 are the two sides of one document, as 2 names 1 as its document. Since the back
    // waits for media, which may take long, the front isn't on its way either and Anna's later job
    // needn't wait.
    add(1, QUEUE_DUPLEX, "anna");
    add(2, QUEUE_DUPLEX, "anna", JOBSTATUS_WAITING_MEDIA, 5, "", 1);
    EXPECT_EQ(KXJobGetNextToPrint(5)->id, 100u) << "its back waits for media";
    for (const unsigned id : {1, 2}) KXJobRemove(id);
    // A start makes an interrupted job wait again. It must hold back Anna's later job in both
    // cases, whether it was waiting or active before.
    for (const JOBSTATUS status : {JOBSTATUS_WAITING, JOBSTATUS_ACTIVE}) {
        add(1, QUEUE_IMAGE, "anna", status);
        restart();
        EXPECT_EQ(KXJobGetNextToPrint(5)->id, 101u) << "it goes on being drawn";
        KXJobRemove(1);
    }
    // Without Ben's job the printer has nothing else to do, so from here on it stands still while
    // it waits.
    KXJobRemove(101);

    // With a second of 10 ms, the half minute for which a printer stands still lasts 300 ms.
    setDeviceSecond(std::chrono::milliseconds(10));
    const auto begun = std::chrono::steady_clock::now();
    const auto stands = [&] { return std::chrono::steady_clock::now() - begun; };
    add(1, QUEUE_IMAGE, "anna");
    unsigned coming = 1;
    // Jobs 1 and 2 replace each other: the other one is added before the present one is removed,
    // so that one of them is coming at any moment. If each new one began the wait anew, the loop
    // would run to its limit of ten seconds. Afterwards `coming` is the one that is left.
    for (; !KXJobGetNextToPrint(5) && stands() < std::chrono::seconds(10); coming = 3 - coming) {
        add(3 - coming, QUEUE_IMAGE, "anna");
        KXJobRemove(coming);
    }
    EXPECT_GE(stands(), std::chrono::milliseconds(300));
    EXPECT_LT(stands(), std::chrono::seconds(10)) << "others that are released or moved meanwhile don't prolong it";
    // The permission must hold for a second look and not be used up by the first.
    EXPECT_TRUE(KXJobGetNextToPrint(5)) << "the printer's thread asks once more";
    // Job 3 names the job that was coming as its document, so it counts as a further page of what
    // the printer has already waited for.
    add(3, QUEUE_IMAGE, "anna", JOBSTATUS_ACTIVE, 5, "", coming);
    KXJobRemove(coming);
    EXPECT_TRUE(KXJobGetNextToPrint(5)) << "a long document is waited for once, not for each of its pages";
    for (const unsigned id : {3, 100}) KXJobRemove(id);

    // Two documents are drawn and two are ready, by turns: 4 is drawn before 5, and 6 before 7.
    for (const unsigned id : {4, 6}) add(id, QUEUE_IMAGE, "anna");
    for (const unsigned id : {5, 7}) add(id, QUEUE_PRINT, "anna");
    // The wait for 4 ends when 5 is given. The ten seconds count from `begun`, at the top of this
    // part, and only keep a failure from running on without end.
    while (!KXJobGetNextToPrint(5) && stands() < std::chrono::seconds(10)) {}
    // With 5 gone, 7 is next, and only 6 is before it. It must come at the first look, without
    // another half minute for 6.
    KXJobRemove(5);
    const auto next = KXJobGetNextToPrint(5);
    EXPECT_TRUE(next && next->id == 7) << "the printer has stood still for both that are drawn";
    setDeviceSecond(std::chrono::seconds(1));
}

// After a page of the book was printed, the printer of cut sheets waits for the book's next page
// although a poster is ready. The table gives where that page is and which job comes then: 0 means
// that the printer waits, 1 is the poster and 2 the page itself.
TEST_F(Jobs, ofADocumentOnCutSheetsArePrintedTogether)
{
    constexpr unsigned book = 100;
    const int printer = KXPutNewDBFile<TYPE_PRINTER>("printer", PRINTER())->id;
    KXJOB poster = jobIn(QUEUE_PRINT, 1);
    poster.printer_id = printer;
    KXJobAddToQueue(poster);
    const struct {
        const char* what;  // of the book's next page
        KXQUEUE queue;
        JOBSTATUS status;
        int its_printer;
        const char* waits_for;
        unsigned next;
    } cases[] = {
        {"is drawn", QUEUE_IMAGE, JOBSTATUS_ACTIVE, printer, "", 0},
        {"waits to be rendered", QUEUE_RENDER, JOBSTATUS_WAITING, printer, "", 0},
        {"is about to be laid out on a template", QUEUE_ASSET, JOBSTATUS_AVAILABLE, printer, "", 0},
        {"is in its frame", QUEUE_NEST, JOBSTATUS_WAITING, printer, "", 0},
        {"is ready", QUEUE_PRINT, JOBSTATUS_WAITING, printer, "", 2},
        {"may need the poster's room", QUEUE_RENDER, JOBSTATUS_WAITING, 5, room_on_the_disk, 1},
        {"is held", QUEUE_RENDER, JOBSTATUS_HELD, printer, "", 1},
        {"has failed", QUEUE_IMAGE, JOBSTATUS_FAILED, printer, "", 1},
        {"goes to another printer", QUEUE_RENDER, JOBSTATUS_WAITING, printer + 1, "", 1},
    };
    // No job becomes 0, which is no id in this test, so that one comparison covers both outcomes.
    const auto next = [=] {
        const auto job = KXJobGetNextToPrint(printer);
        return job ? job->id : 0;
    };
    // Tells the queue that a page of the book was printed. A sheet size of 0 stands for a roll,
    // where documents are cut apart and needn't be kept together in a tray.
    const auto printPageOfBook = [=](double sheet = 8) {
        KXJOB page{.copies_printed = 1, .printer_id = printer, .document = book};
        page.media = MEDIASETUP{.cut_sheet_width = sheet, .cut_sheet_height = sheet};
        KXJobFinishFirst(page);
    };
    for (const auto& c : cases) {
        printPageOfBook();
        KXJOB page = jobIn(c.queue, 2, c.status);
        page.printer_id = c.its_printer;
        page.document = book;
        page.document_page = 2;
        page.waits_for = c.waits_for;
        // In the nest queue the page counts as coming only with its own frame. Without one it may
        // end on a sheet with other documents.
        if (c.queue == QUEUE_NEST) page.draxel_frame.emplace();
        KXJobAddToQueue(page);
        EXPECT_EQ(next(), c.next) << c.what;
        // A second of no length makes the half minute end at once. It is set back before the queue
        // is asked, so the limit must be fixed when the printed page is reported and not at the
        // next look.
        setDeviceSecond(std::chrono::milliseconds(0));
        printPageOfBook();
        setDeviceSecond(std::chrono::seconds(1));
        EXPECT_NE(next(), 0u) << c.what << " for too long";
        // Where cut sheets would make the printer wait, a roll gets the poster, so 0 becomes 1. If
        // the book's page is ready, it still comes before the poster, so 2 stays.
        printPageOfBook(0);
        EXPECT_EQ(next(), std::max(c.next, 1u)) << c.what << ", on a roll";
        KXJobRemove(2);
    }
    // The sheet belongs to the book but has no page number, since it holds several pages. Page 9
    // is still being drawn and comes after no particular page of it, so it can't hold the sheet
    // back.
    printPageOfBook();
    KXJOB page = jobIn(QUEUE_IMAGE, 9), sheet = jobIn(QUEUE_PRINT, 4), cleaning = jobIn(QUEUE_PRINT, 3);
    page.printer_id = sheet.printer_id = cleaning.printer_id = printer;
    page.document = sheet.document = book;
    page.document_page = 9;
    KXJobAddToQueue(page);
    KXJobAddToQueue(sheet);
    EXPECT_EQ(next(), 4u) << "a sheet of several pages doesn't wait for those that are still drawn";
    // A job that was put in front comes even before the document that is to be finished. It is the
    // only exception to the order here.
    KXJobAddToQueue(cleaning, true);
    EXPECT_EQ(next(), 3u) << "the next page is to profit from it";
}

// A worker that waits for a silent printer must stop when the printer's destination changes, as
// the old address won't answer for it. The same address with a port added is no change, another
// host is one.
TEST_F(Jobs, leaveAPrinterThatStandsStillForItsNewAddress)
{
    // Without this the test would have to wait for real time limits.
    setDeviceSecond(std::chrono::milliseconds(0));
    const auto destination = KXPutNewDBFile<TYPE_DESTINATION>("plotter", {.address = "192.0.2.10"});
    const auto printer =
        KXPutNewDBFile<TYPE_PRINTER>("plotter", {.flags = PRINTER_ENABLED, .destination_key = destination->key});
    STANDSTILL standstill(printer->id, "192.0.2.10");
    for (const auto& [address, is_new] : {std::pair("192.0.2.10:9100", false), {"192.0.2.11", true}}) {
        KXPutDBFileUsingId<TYPE_DESTINATION>(destination->id, {.address = address});
        EXPECT_EQ(standstill.isFinal(), is_new) << address;
    }
    setDeviceSecond(std::chrono::seconds(1));
}

// A printer that is switched off during a standstill isn't given up at once if it answers and
// needs nobody's help, as it may just be finishing. One that waits for somebody or doesn't answer
// is given up.
TEST_F(Jobs, giveAPrinterThatWasSwitchedOffMinutesIfItMayGoOn)
{
    setDeviceSecond(std::chrono::milliseconds(10));
    const int printer = KXPutNewDBFile<TYPE_PRINTER>("plotter", {.flags = PRINTER_ENABLED})->id;
    const struct {
        bool answers, needs_somebody, is_given_up;
    } cases[] = {{true, false, false}, {true, true, true}, {false, false, true}};
    for (const auto& c : cases) {
        KXPutDBFileUsingId<TYPE_PRINTER>(printer, {.flags = PRINTER_ENABLED});
        // Being on the list stands for an error that somebody has to see to.
        KXJobPassOverPrinters(c.needs_somebody ? std::set{printer} : std::set<int>());
        STANDSTILL standstill(printer);
        // While the printer is switched on, the standstill isn't final in any of the three cases.
        // This look also comes while the list still names the printer.
        EXPECT_FALSE(standstill.isFinal(c.answers));
        KXPutDBFileUsingId<TYPE_PRINTER>(printer, {});
        // The list is empty by the time of the second look, so what decides then must have been
        // noticed before the printer was switched off.
        KXJobPassOverPrinters({});  // nobody asks it any more
        // Twenty of the shortened seconds: too long for a printer that is given up, too short for
        // the minutes of the other one.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        EXPECT_EQ(standstill.isFinal(c.answers), c.is_given_up) << c.answers << c.needs_somebody;
    }
    setDeviceSecond(std::chrono::seconds(1));
}

// Job 3 is added at the end, 1 and 2 in front. The second one in front must stand behind the
// first, or a document added page by page would come out backwards.
TEST_F(Jobs, thoseInFrontKeepTheirOrder)
{
    for (const unsigned id : {3, 1, 2}) KXJobAddToQueue(jobIn(QUEUE_PRINT, id), id != 3);
    std::vector<unsigned> order;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_PRINT)) order.push_back(job->id);
    EXPECT_EQ(order, (std::vector<unsigned>{1, 2, 3}));
}

// Odd ids belong to printer 7 and even ones to printer 8. Job 4 is added in front, so the queue's
// order is 4, 1, 2, 3 from the start and must be the same after the restart.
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
    // The record in hand still says waiting, but the queue compares with the job as it is now.
    // That keeps two takers from working on the same job.
    EXPECT_FALSE(KXJobTake(*first, unused)) << "taken already";
    EXPECT_EQ(first->status, JOBSTATUS_WAITING) << "a record never changes";
    // Job 1 is active and 2 belongs to the other printer.
    EXPECT_EQ(KXJobGetNextJob(QUEUE_PRINT, 7)->id, 3u);
    KXJobSetStatus(3, JOBSTATUS_HELD);
    EXPECT_FALSE(KXJobGetNextJob(QUEUE_PRINT, 7));
    EXPECT_TRUE(KXJobGetNextJob(QUEUE_PRINT, 8));
    // Stopping the queue hides its waiting jobs but doesn't change them, so job 4 is there again
    // once it runs.
    KXJobSetQueueState(QUEUE_PRINT, false);
    EXPECT_FALSE(KXJobGetNextJob(QUEUE_PRINT, 8));
    KXJobSetQueueState(QUEUE_PRINT, true);

    const auto idsOf = [](const auto& records) {
        std::vector<unsigned> ids;
        for (const auto& record : records) ids.push_back(record->id);
        return ids;
    };
    // The list of a printer also has jobs that can't be taken: 1 is active and 3 is held.
    EXPECT_EQ(idsOf(KXJobGetPrintQueue(7)), (std::vector<unsigned>{1, 3}));
    restart();
    EXPECT_EQ(idsOf(KXJobGetGenericQueue(QUEUE_PRINT)), (std::vector<unsigned>{4, 1, 2, 3}));
    // Job 1 was active at the stop. Its worker is gone, so it must wait again, while the hold on
    // job 3 was somebody's decision and stays.
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->status, JOBSTATUS_WAITING) << "a stop is no cancel";
    EXPECT_EQ(KXJobFindByJobIDReadonly(3)->status, JOBSTATUS_HELD);
    // None of the jobs has the owner 5, so the filter leaves nothing.
    EXPECT_EQ(KXJobGetQueueAsJobids(QUEUE_PRINT, false, [](const OWNERSHIP& owner) { return owner.uid == 5; }).size(),
              0u);
    EXPECT_EQ(KXJobGetQueueAsJobids(QUEUE_PRINT, false).size(), 4u);
    EXPECT_EQ(KXJobGetQueueAsJobids(QUEUE_PRINT, true).size(), 0u);
}

// Printer 7 has seven of the ten jobs, printer 8 has only job 7, and jobs 9 and 10 have none.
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
    // First one of each: 1, 7 and 9, where jobs without a printer count as a group of their own.
    // Then 2 and 10, and the rest are printer 7's. Job 5 isn't wanted and is skipped without
    // holding up 6 and 8.
    EXPECT_EQ(order, (std::vector<unsigned>{1, 7, 9, 2, 10, 3, 4, 6, 8}));
}

// `seen` is only what the taker looked at. A change of the job's contents doesn't hinder the
// taking, and the step works with the new values; another queue or printer does hinder it.
TEST_F(Jobs, aStepBeginsWithTheJobAsItIsByThen)
{
    KXJobAddToQueue(jobIn(QUEUE_PRINT, 1));
    const auto seen = KXJobGetNextJob(QUEUE_PRINT);
    KXJobUpdate(1, [](KXJOB& job) { job.copies = 5; });
    EXPECT_EQ(KXJobTake(*seen, unused)->copies, 5u);
    // The job was taken just before, so it has to wait again before it can be taken once more.
    KXJobSetStatus(1, JOBSTATUS_WAITING);
    ASSERT_EQ(KXJobsChange({{.id = 1, .to = QUEUE_RENDER}}), 0);
    EXPECT_FALSE(KXJobTake(*seen, unused)) << "it waits in another queue";
    // It is back in the queue where it was seen, so the queue alone would let the old look pass.
    // Only the printer number tells that its print data are now for printer 8.
    ASSERT_EQ(KXJobsChange({{.id = 1, .to = QUEUE_PRINT, .edit = [](KXJOB& job) { job.printer_id = 8; }}}), 0);
    EXPECT_FALSE(KXJobTake(*seen, unused, 7)) << "it was rendered for another printer meanwhile";
    EXPECT_TRUE(KXJobTake(*seen, unused, 8));
}

// Progress isn't written to the disk, but an edit must find it in the job, and whatever an edit
// doesn't set has to stay as it was.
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
        // A queue that is set in an edit has no effect: the job is found in the render queue
        // below, still in front of job 2.
        job.queue = QUEUE_DONE;
    };
    EXPECT_EQ(KXJobUpdate(1, edit), 0);
    EXPECT_EQ(KXJobUpdate(3, edit), -1);
    // A second edit that sets only the comment must leave the name and the 50 percent of the
    // first.
    EXPECT_EQ(KXJobUpdate(1, [](KXJOB& job) { job.comment = "seen"; }), 0);
    const auto next = KXJobGetNextJob(QUEUE_RENDER);
    EXPECT_EQ(next->id, 1u);
    EXPECT_EQ(next->name, "new");
    EXPECT_EQ(next->comment, "seen");
    EXPECT_EQ(next->percent, 50u);

    KXJOB imaged = jobIn(QUEUE_IMAGE, 4, JOBSTATUS_ACTIVE);
    imaged.percent = 100;
    KXJobAddToQueue(imaged);
    // The 100 percent belong to the step that is over. The job begins the next one at 0, also
    // after a restart.
    KXJobPushNextQueue(4);
    EXPECT_EQ(KXJobFindByJobIDReadonly(4)->percent, 0u) << "of the next step";
    restart();
    EXPECT_EQ(KXJobFindByJobIDReadonly(4)->percent, 0u);
}

// A job that nobody works on ends within the cancel itself. Otherwise the cancel only sets the
// worker's flag, and the job ends when the worker lets go of it. `ends_in` is the queue in which
// it is kept then; the empty value means that its record and file go.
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
    std::string log;
    const int listener = LogErrorAddClient([&](const LOGMESSAGE& message) { log += message.text; });
    // A worker that gives up may report a failure instead of letting the job wait again. The
    // cancel decides in both cases, so the results must be the same.
    for (const JOBSTATUS left_as : {JOBSTATUS_WAITING, JOBSTATUS_FAILED})
        for (const auto& c : cases) {
            KXJOB job = withFile(jobIn(c.queue, 1), file("spool/page"), 7);
            job.flags = c.flags;
            KXJobAddToQueue(job);
            // The queue keeps a reference to this flag while the job is active. It lives to the
            // end of the round, by which time the worker has let go.
            ABORTFLAG abort = 0;
            if (c.is_worked_on) KXJobTake(job, abort);
            EXPECT_EQ(KXJobCancel(1), 0) << c.what;
            EXPECT_EQ(abort != 0, c.is_worked_on) << c.what;
            EXPECT_EQ(KXJobFindByJobIDReadonly(1) != nullptr, c.is_worked_on) << c.what;
            // A worker may still report progress after the cancel. A job that is kept as cancelled
            // must show 0 percent all the same.
            KXJobSetPercentage(1, 50);
            KXJobSetStatus(1, left_as);
            const auto left = KXJobFindByJobIDReadonly(1);
            EXPECT_EQ(left ? left->queue : KXQUEUE(), c.ends_in) << c.what;
            EXPECT_TRUE(!left || left->percent == 0) << c.what;
            EXPECT_EQ(fs::exists("spool/page"), left != nullptr) << c.what;
            // exchange empties the log as well, so each case has to write its own message.
            EXPECT_NE(std::exchange(log, {}).find("cancelled at user's request"), std::string::npos) << c.what;
            // Cases that keep the job would otherwise still have id 1 in use in the next round.
            KXJobRemove(1);
        }
    LogErrorRemoveClient(listener);
    EXPECT_EQ(KXJobCancel(1), -1);
}

// Pages that were nested wait in their queue for the sheets that carry them. Sheet 4 has pages 1
// and 2, sheet 5 has page 2 once more, and sheet 6 with page 3 is finished already.
TEST_F(Jobs, aSheetThatIsCancelledEndsItsPagesUnlessTheyStandOnAnother)
{
    for (const unsigned page : {1, 2, 3}) KXJobAddToQueue(withFile(jobIn(QUEUE_NESTED, page), file("spool/page"), 7));
    const auto addSheet = [](unsigned id, KXQUEUE queue, std::vector<unsigned> pages) {
        KXJOB sheet = jobIn(queue, id);
        for (const unsigned page : pages) sheet.output_pages.push_back({.type = PAGE_NEST, .page_number = page});
        KXJobAddToQueue(sheet);
    };
    addSheet(4, QUEUE_PRINT, {1, 2});
    addSheet(5, QUEUE_PRINT, {2});
    addSheet(6, QUEUE_DONE, {3});
    const auto queues = [] {
        std::vector<KXQUEUE> queues;
        for (const unsigned page : {1, 2, 3}) queues.push_back(KXJobFindByJobIDReadonly(page)->queue);
        return queues;
    };
    KXJobCancel(6);  // it was printed, and somebody tidies up
    // Page 1 stood only on this sheet and ends with it. Page 2 is also on sheet 5 and stays. Page
    // 3 isn't touched by the removal of a finished sheet.
    KXJobCancel(4);
    EXPECT_EQ(queues(), (std::vector{QUEUE_DONE, QUEUE_NESTED, QUEUE_NESTED}));
    ABORTFLAG abort = 0;
    KXJobTake(*KXJobFindByJobIDReadonly(5), abort);
    // Sheet 5 is being worked on, so the cancel is only a request and page 2 has to stay until the
    // worker lets go of the sheet.
    KXJobCancel(5);
    EXPECT_EQ(queues(), (std::vector{QUEUE_DONE, QUEUE_NESTED, QUEUE_NESTED})) << "it may still be printed";
    KXJobSetStatus(5, JOBSTATUS_WAITING);
    EXPECT_EQ(queues(), (std::vector{QUEUE_DONE, QUEUE_DONE, QUEUE_NESTED}));
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->percent, 0u) << "as other cancelled jobs";
}

// Jobs for later pages of a document are made only as the earlier ones are imaged. A cancel of one
// page must therefore make the job for the next page, or the rest of the book would be lost.
TEST_F(Jobs, aCancelEndsAPageOrItsDocument)
{
    ABORTFLAG abort = 0;
    // The queue makes further jobs with ids of its own here, so these are allocated too and can't
    // collide with them.
    KXJOB page = withFile(jobIn(QUEUE_IMAGE, AllocateJobNo()), file("spool/book"), 7);
    page.document_name = "book";
    page.document_page = 2;
    KXJobAddToQueue(page);
    KXJobTake(page, abort);
    KXJobCancel(page.id);
    // The worker lets go of page 2, which ends it. From its document_page 2 comes the new job for
    // page 3.
    KXJobSetStatus(page.id, JOBSTATUS_WAITING);
    EXPECT_FALSE(KXJobFindByJobIDReadonly(page.id));
    const auto third = KXJobGetNextJob(QUEUE_IMAGE);
    ASSERT_TRUE(third);
    EXPECT_EQ(third->name, "book page 3");

    // It moves on just when the document is cancelled, and the worker has begun the fourth page.
    abort = 0;
    KXJobTake(*third, abort);
    // The worker's next page, which shares its flag with the third. It isn't in the queue yet when
    // the document is cancelled, so the cancel can't find it there.
    KXJOB fourth = *third;
    fourth.id = AllocateJobNo();
    fourth.status = JOBSTATUS_ACTIVE;
    EXPECT_EQ(KXJobCancel(third->id, CANCEL_DOCUMENT), 0);
    // The step is finished after the cancel. Page 3 mustn't reach the render queue, and page 4
    // comes in already cancelled: it ends as soon as its worker lets go.
    KXJobPushNextQueue(third->id, fourth);
    EXPECT_TRUE(KXJobGetGenericQueue(QUEUE_RENDER).empty());
    EXPECT_NE(abort, 0);
    KXJobSetStatus(fourth.id, JOBSTATUS_WAITING);
    EXPECT_TRUE(KXJobGetGenericQueue(QUEUE_IMAGE).empty());

    // A held page is cancelled without a worker. The job for the page after it takes over the
    // hold, as nobody has released the document.
    page.id = AllocateJobNo();
    page.status = JOBSTATUS_HELD;
    KXJobAddToQueue(page);
    KXJobCancel(page.id);
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_IMAGE).at(0)->status, JOBSTATUS_HELD) << "the next page isn't released by it";
}

// A document from a hot folder may exist only in the spool directory. The cancel of all its pages
// therefore keeps one job with the received file, and only a second cancel deletes it.
TEST_F(Jobs, theOnlyCopyOfADocumentStaysWithTheJobThatWasCancelled)
{
    for (const unsigned id : {1, 2, 3}) {
        KXJOB page =
            withFile(jobIn(QUEUE_PRINT, id, id == 3 ? JOBSTATUS_FAILED : JOBSTATUS_WAITING), file("spool/book"), 7);
        page.name = "book page " + std::to_string(id);
        page.source = "Posters DropFolder";
        page.document = 1;
        page.document_page = id;
        page.output_pages = {{.type = PAGE_PRINT, .files = {{.path = file("raster/page" + std::to_string(id))}}}};
        KXJobAddToQueue(page);
    }
    // Job 2 was named and is the one that is kept. It now stands for the whole document and loses
    // the page from its name. Jobs 1 and 3 go, the failed one as well.
    KXJobCancel(2, CANCEL_DOCUMENT);
    const auto kept = KXJobGetGenericQueue(QUEUE_DONE);
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(kept[0]->id, 2u) << "the one that was named";
    EXPECT_EQ(kept[0]->name, "book");
    EXPECT_TRUE(KXJobGetPrintQueue(0).empty());
    EXPECT_TRUE(fs::exists("spool/book"));
    // Only the received file is worth keeping; print data can be made from it again.
    EXPECT_FALSE(fs::exists("raster/page2")) << "it can be drawn again";
    KXJobCancel(2);
    EXPECT_FALSE(fs::exists("spool/book"));

    KXJOB third = withFile(jobIn(QUEUE_IMAGE, 5, JOBSTATUS_ACTIVE), file("spool/pair"), 7);
    third.source = "Posters DropFolder";
    KXJobAddToQueue(third);
    // The job for a page that doesn't exist is the last one that names the file. Plain removal
    // would delete the document with it, though nothing of it was printed.
    KXJobEndDocument(5);  // both pages were cancelled, the second one while it was drawn
    EXPECT_TRUE(fs::exists("spool/pair"));
    KXJobCancel(5);
    EXPECT_FALSE(fs::exists("spool/pair"));

    KXJOB plot = withFile(jobIn(QUEUE_PRINT, 4), file("spool/plot"), 7);
    plot.source = "Posters DropFolder";
    // The print file and the received file are the same path. Deleting the output files of the
    // cancelled job must leave it alone, or the only copy would go as an output file.
    plot.output_pages = {{.type = PAGE_PRINT, .files = plot.input_pages[0].received_files}};
    KXJobAddToQueue(plot);
    KXJobCancel(4);
    EXPECT_TRUE(fs::exists("spool/plot")) << "it goes to the printer as it came";
}

// The worker finishes its step although it was cancelled, and brings a further job. Whether that
// one ends too depends on what it is: parts of the cancelled page do, the next page only if the
// cancel covers the rest, and a shared sheet doesn't.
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
        // The cancelled job n moves on and brings job n + 1, so the four cases use the ids 1 and
        // 2, 3 and 4, and so on.
        KXJobPushNextQueue(id, jobIn(c.queue, id + 1, c.further));
        // Lets go of the further job, which is when an active one ends. If it has ended already,
        // the call finds nothing and changes nothing.
        KXJobSetStatus(++id, JOBSTATUS_WAITING);
        EXPECT_EQ(KXJobFindByJobIDReadonly(id) == nullptr, c.ends) << c.what;
    }
}

// The callbacks call the queue again, one to look and one to change. They would block for good if
// they were called while the queue's lock is held.
TEST_F(Jobs, callbacksHearOfEachChangeWithoutALock)
{
    std::vector<std::string> heard;
    // Callbacks are handed over only when the queue is opened, so it is closed and opened again
    // with them.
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
                // Only for job 1, so that a change made in a callback can't call itself again and
                // again. There is no job 2 here, so nothing further is heard.
                if (id == 1) KXJobSetStatus(2, JOBSTATUS_HELD);
            },
        .jobs_changed =
            [&](const std::vector<unsigned>& ids) { heard.push_back(std::to_string(ids.size()) + " jobs"); },
    });
    KXJOB job = jobIn(QUEUE_PRINT, 1);
    job.ownership = OWNERSHIP{.uid = 5};
    job.printer_id = 3;
    KXJobAddToQueue(job);
    // The list is reported before the job, with the job's own printer.
    EXPECT_EQ(heard, (std::vector<std::string>{"queue 3 3", "job 1 of 5"}));
    heard.clear();
    KXJobUpdate(1, [](KXJOB& change) { change.copies = 2; });
    EXPECT_EQ(heard, std::vector<std::string>{"job 1 of 5"}) << "the list is as it was";
    KXJobAddToQueue(jobIn(QUEUE_IMAGE, 4));
    heard.clear();
    KXJobPushNextQueue(4, jobIn(QUEUE_IMAGE, 5));
    // Two queues have changed, the one that was left and the one that was entered. The moved job
    // and the further one are reported together in a single call.
    EXPECT_EQ(heard, (std::vector<std::string>{"queue 2 0", "queue 8 0", "2 jobs"}));
}

// Three jobs have the same page set-up and profile, one of them in another queue. Each of the two
// is one row in "blobs", which must last as long as any job uses it.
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
    // Comparing the shared pointers shows that the copies are also one in memory after a start,
    // not merely equal.
    EXPECT_EQ(first->pagesetup.shared(), second->pagesetup.shared());
    EXPECT_EQ(first->input_pages[0].icc_profile.shared(), third->input_pages[0].icc_profile.shared());
    EXPECT_EQ(*first->input_pages[0].icc_profile, profile);
    EXPECT_EQ(rows("blobs"), 2);

    // Job 1 gives up the set-up but keeps the profile, and job 2 goes altogether. Job 3 still uses
    // both, so no row may go yet.
    KXJobUpdate(1, [](KXJOB& job) { job.pagesetup.reset(); });
    KXJobRemove(2);
    EXPECT_EQ(rows("blobs"), 2) << "the finished job has both";
    KXJobRemove(3);
    // The profile stays for job 1; the set-up had its last user in job 3.
    EXPECT_EQ(rows("blobs"), 1);
    KXJobRemove(1);
    // Nothing may be left over in any of the four tables once the last job is gone.
    EXPECT_EQ(rows("blobs") + rows("uses") + rows("records") + rows("jobs"), 0);
}

// Deletion has two conditions: no other job names the file, and it lies below a directory where
// the server may delete. `allowed` is such a place for received files, `outside` is not, and both
// lie beside the test's own directory.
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
    // The same received file as job 1, as with two pages of one document.
    KXJOB two = withFile(jobIn(QUEUE_IMAGE, 2), "spool/ripjob_1.job/sub/doc.pdf", 7);
    KXJobAddToQueue(two);
    KXJOB in_place = withFile(jobIn(QUEUE_IMAGE, 3), allowed / "in_place.pdf", 7);
    // A record can name any path. With the flag for deleting input files set, this one must still
    // stay, as its directory isn't allowed.
    in_place.input_pages[0].files.push_back({.path = outside / "in_place.pdf"});
    // More links than the kernel follows at once, and the last one leads outside.
    for (int link = 0; link <= 40; ++link)
        fs::create_symlink(link < 40 ? "missing/../" + std::to_string(link + 1) : outside.string(),
                           allowed / std::to_string(link));
    // By its text this path lies in the allowed directory, but through the chain of 41 links it
    // ends in `outside`. If the links are not followed to their end, the foreign file would be
    // deleted.
    in_place.input_pages[0].files.push_back({.path = allowed / "0/in_place.pdf"});
    in_place.flags = JOB_DELETE_INPUT_FILES;
    KXJobAddToQueue(in_place);
    file("drop/poster/last.pdf");
    KXJobAddToQueue(withFile(jobIn(QUEUE_IMAGE, 4), "drop/poster/last.pdf", 7));

    EXPECT_EQ(KXJobRemove(1), 0);
    // The output page and the preview belong to job 1 alone and go at once.
    EXPECT_FALSE(fs::exists("raster/page1.prn") || fs::exists("spool/preview"));
    EXPECT_TRUE(fs::exists("spool/ripjob_1.job/sub/doc.pdf")) << "the other page's job names it";
    EXPECT_TRUE(fs::exists(outside / "foreign.pdf"));
    KXJobRemove(2);
    // With the last job that names the document, the directories that were made for it go as well,
    // not only the file.
    EXPECT_FALSE(fs::exists("spool/ripjob_1.job")) << "the job's own directory";
    // Without `input_files` the job goes and the received document stays, so the same record can
    // be added again for the next check.
    KXJobRemove(3, false);
    EXPECT_TRUE(fs::exists(allowed / "in_place.pdf"));
    KXJobAddToQueue(in_place);
    KXJobRemove(3);
    EXPECT_FALSE(fs::exists(allowed / "in_place.pdf"));
    EXPECT_TRUE(fs::exists(outside / "in_place.pdf"));
    KXJobRemove(4);
    // The file in the drop folder goes but the folder itself stays, even when empty, since new
    // documents arrive there.
    EXPECT_TRUE(fs::exists("drop/poster") && !fs::exists("drop/poster/last.pdf"));
    const_cast<SERVERVARIABLES&>(*KXGetVariables()).allowed_directories.clear();
    fs::remove_all(outside);
    fs::remove_all(allowed);
}

// A document that can't be put on the disk must not leave the spool queue, or a power cut could
// lose it after it was accepted. The job stays where it is and can be pushed again when the disk
// works.
TEST_F(Jobs, aDocumentThatTheDiskRefusesIsNotAccepted)
{
    KXJobAddToQueue(withFile(jobIn(QUEUE_SPOOL, 1, JOBSTATUS_ACTIVE), file("spool/poster"), 7));
    disk_fails = true;
    EXPECT_EQ(KXJobPushNextQueue(1), -1);
    // Set back before the checks, as every later write of the process would fail too.
    disk_fails = false;
    EXPECT_EQ(KXJobFindByJobIDReadonly(1)->queue, QUEUE_SPOOL) << "nobody has begun to print it";
    EXPECT_EQ(KXJobPushNextQueue(1), 0);
}

// The received file itself becomes the print page: no copy is made, and both entries name the same
// path. Job 2 has no received file and is refused.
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

// Three workers pass 200 jobs from imaging through rendering to printing while one thread reads
// all queues and another changes the jobs. In the end each job must show three steps and each
// remark that was accepted.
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
            // Every job passes each of the three queues once, so a taker is done after 200 of
            // them.
            for (unsigned done = 0; done < amount;) {
                const auto next = KXJobGetNextJob(queue);
                if (!next) {
                    // `seen` is the number from before the last look, so a job that came in
                    // between the look and this call ends the wait at once.
                    seen = KXJobsAwait(seen);
                    continue;
                }
                const auto job = KXJobTake(*next, unused);
                if (!job) continue;
                const auto step = [](KXJOB& queued) {
                    // The print page is what sends the job from rendering to the print queue;
                    // without it the job would be finished there. copies_printed serves only to
                    // count the steps.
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
    // Counts the accepted remarks by id; place 0 stays unused. One thread writes it, and it is
    // read only after that thread has been joined, so it needs no lock.
    std::array<std::size_t, amount + 1> remarks{};
    others.emplace_back([&] {
        while (!end)
            for (unsigned id = 1; id <= amount; ++id)
                remarks[id] += KXJobUpdate(id, [](KXJOB& job) { job.comment += '.'; }) == 0;
    });
    for (unsigned id = 1; id <= amount; ++id) EXPECT_EQ(KXJobAddToQueue(jobIn(QUEUE_IMAGE, id)), 0);
    for (std::thread& thread : takers) thread.join();
    // The other two threads run on until the takers have finished, so they disturb every step.
    end = true;
    for (std::thread& thread : others) thread.join();
    EXPECT_EQ(taken, 3 * amount);
    const auto done = KXJobGetGenericQueue(QUEUE_DONE);
    ASSERT_EQ(done.size(), amount);
    for (const auto& job : done) {
        EXPECT_EQ(job->copies_printed, 3u);
        // An edit that worked on an old copy of the job would drop some of the dots, and the
        // comment would be shorter than the count.
        EXPECT_EQ(job->comment.size(), remarks[job->id]) << "what others change stays";
    }
}
