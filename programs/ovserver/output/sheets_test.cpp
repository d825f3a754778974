/*
 * Runs the joining of pages with real queues and threads, on page files that are written directly
 * instead of being rendered. A test adds jobs, asks for what waits or lets it be found complete,
 * and polls until the queues show the outcome; then it compares names, statuses or the bytes of
 * the print file. An empty print queue proves something only once outputinfo has no questions
 * left, which idle tells. Tests that restart the server call stop first, so that no thread still
 * uses the entries that are cleared.
 */
#include "kxlib/files/files.h"
#include "kxlib/raster/ovimg.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/output_thread.h"
#include "programs/ovserver/output/sheets.h"
#include "programs/ovserver/reactions.h"
#include "shared/render/job/process.h"
#include "tests/support/render_fixture.h"

#include <ctime>
#include <sstream>
#include <thread>

namespace {

// `paint` is the byte that fills every colour of every pixel, by which a page is recognised in the
// print file. `number` becomes the page's place in its document.
struct PAGE {
    const char* name;
    unsigned width, height;
    char paint;
    unsigned copies = 1, number = 0;
};

constexpr unsigned book = 1000000;  // the number of a document

// Pages as rendering leaves them, of one colour each. Nothing is delivered: the printers have no destination.
class Sheets : public Installation {
protected:
    void SetUp() override
    {
        Installation::SetUp();
        kxinputfilters = {KX_TREE "/lib/inputfilters", {{.file_name = "ovimg.so"}}};
        ASSERT_EQ(KXInitialiseOutputs(), 0);
    }
    void TearDown() override
    {
        stop();
        // A global, which would otherwise hold for the tests that follow.
        secure_mode_enabled = false;
        Installation::TearDown();
    }
    // The lists are cleared only after the server has stopped, because a thread at work holds a
    // reference to its entry.
    void stop()
    {
        stopServer();
        outputinfo.nesting.clear();  // questions that no thread took any more
        outputinfo.duplexing.clear();
    }
    // The job looks as if it had just been rendered, so it isn't due by age for three minutes.
    // Once it is in the queue a thread may take it at once; a test that has to change it first
    // adds it to another queue or stops the server.
    unsigned add(const PAGE& page, const std::string& driver, KXQUEUE queue, unsigned document = 0)
    {
        KXJOB job{.name = page.name,
                  .id = AllocateJobNo(),
                  .status = JOBSTATUS_WAITING,
                  .queue = queue,
                  .pagesetup_key = pagesetups[driver],
                  .copies = page.copies};
        PAGESETUP rendered = pagesetup(driver);
        rendered.options3 |= OPTION3_MEDIA_MERGED | OPTION3_JOBTICKET_MERGED;
        job.pagesetup = rendered;
        job.done_time = std::time(nullptr);
        job.input_pages = {{.received_files = {{.path = std::string("spool/") + page.name}}}};
        job.document = document;
        job.document_page = page.number;
        // At 100 pixels to the inch, a sheet of 1 by 1 inch has 100 by 100 pixels.
        OVIMGHEADER header = ovimgHeader(job, "test", page.width, page.height, 100, 100, false);
        header.image_type = OVIMG_TYPE_CMYK;
        header.colour_count = 4;
        const std::string path = GetScratchFile(KXGetVariables()->print_dir + "/page", ".ovg");
        auto file = OVIMG_Create(path, header);
        // Four bytes to a pixel, one for each of the CMYK colours.
        const std::vector<std::uint8_t> line(page.width * 4, static_cast<std::uint8_t>(page.paint));
        for (unsigned y = 0; y < page.height; ++y) OVIMG_WriteScanline(*file, line.data(), y);
        EXPECT_EQ(OVIMG_Close(std::move(file)), 0);
        // Any queue but QUEUE_NEST gives a page for duplexing. Tests that add a page to
        // QUEUE_RENDER and nest it later must therefore set its type themselves.
        job.output_pages = {{.width = page.width,
                             .height = page.height,
                             .x_resolution = 100,
                             .y_resolution = 100,
                             .type = queue == QUEUE_NEST ? PAGE_NEST : PAGE_DUPLEX,
                             .page_number = page.number,
                             .files = {{.path = path, .plates = {{SEP_CMYK, SEP_CMYK}}}}}};
        EXPECT_EQ(KXJobAddToQueue(job), 0);
        return job.id;
    }
    int printer(const std::string& driver) { return KXDBFindIdFromKey(pagesetup(driver).printer_key, TYPE_PRINTER); }
    // In inches. Tests that don't call this print on a roll, where a sheet is as long as its pages
    // need.
    void sheetSize(double width, double height)
    {
        const auto key = pagesetup("contone").media_key;
        MEDIASETUP media = *KXGetDBFileUsingKey(key);
        media.sheet_width = width;
        media.sheet_height = height;
        KXPutDBFileUsingKey<TYPE_MEDIASETUP>(key, media);
    }
    // Waits up to 30 seconds, 3000 times 10 milliseconds, and then asks once more, so that the
    // result is that of the last look.
    static bool until(const std::function<bool()>& done)
    {
        for (int i = 0; i < 3000 && !done(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return done();
    }
    // An entry stays in its list from the question until its thread finds nothing more to do.
    // Empty lists thus mean that all questions so far are answered, not that a new one can't
    // follow.
    static bool idle()
    {
        const std::lock_guard lock(outputinfo.lock);
        return outputinfo.nesting.empty() && outputinfo.duplexing.empty();
    }
    // The number after each name is the job's status: 1 for one that waits, 3 for one that failed.
    // It isn't the number of copies.
    static std::string names(KXQUEUE queue)
    {
        std::string names;
        for (const auto& job : KXJobGetGenericQueue(queue))
            names += job->name + ' ' + std::to_string(job->status) + "; ";
        return names;
    }
    // Gives an empty text for a job without a page to print, so that a comparison fails instead of
    // the test breaking off.
    static std::string printed(const KXJOB& job)
    {
        std::ostringstream text;
        const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
        if (page) text << std::ifstream(page->files.at(0).path).rdbuf();
        return text.str();
    }
};

}  // namespace

// The sheet has 100 by 100 pixels. "a" and "b" take 40 and 50 lines, which leaves 10, so nothing
// is printed until "c" comes: its 30 lines don't fit, and that completes the sheet. A page 101
// pixels wide can't go on any sheet and fails without holding up the others.
TEST_F(Sheets, pagesShareASheet)
{
    sheetSize(1, 1);
    add({"a", 60, 40, 'a'}, "contone", QUEUE_NEST);
    add({"b", 100, 50, 'b'}, "contone", QUEUE_NEST);
    add({"too wide", 101, 5, 'x'}, "contone", QUEUE_NEST);
    ASSERT_TRUE(until([] { return names(QUEUE_NEST) == "a 1; b 1; too wide 3; " && idle(); })) << names(QUEUE_NEST);
    EXPECT_FALSE(KXJobGetGenericQueue(QUEUE_NEST)[2]->log.empty());
    EXPECT_EQ(names(QUEUE_PRINT), "") << "there is room left";
    add({"c", 20, 30, 'c', 4}, "contone", QUEUE_NEST);
    ASSERT_TRUE(until([] { return !KXJobGetGenericQueue(QUEUE_PRINT).empty(); }));
    EXPECT_EQ(names(QUEUE_NESTED), "a 1; b 1; ");
    const auto sheet = KXJobGetGenericQueue(QUEUE_PRINT)[0];
    EXPECT_EQ(sheet->name, "a and 1 more");
    EXPECT_EQ(sheet->comment, "a, b");
    EXPECT_TRUE(sheet->flags & JOB_NEST);
    const std::string none(1, '\0');
    std::string expected;
    // The print file has four rows of 100 bytes for each line of pixels, one for each colour, and
    // zeros to the right of the page. Pages stand below each other, even where two would fit side
    // by side.
    const auto lines = [&](unsigned count, unsigned width, char paint) {
        for (unsigned i = 0; i < count * 4; ++i) expected += std::string(width, paint) + std::string(100 - width, '\0');
    };
    // 40, 50 and 10 lines make the full 100: the blank rest of the sheet is written too.
    lines(40, 60, 'a'), lines(50, 100, 'b'), lines(10, 0, '\0');
    EXPECT_TRUE(printed(*sheet) == expected);

    // Three copies fill a sheet, the fourth waits until somebody asks for it.
    ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 2; }));
    EXPECT_EQ(KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS), 0);
    ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 3; }));
    // Three copies give 90 lines of "c" and 10 blank ones on the second sheet, the last copy 30
    // and 70 on the third.
    for (const unsigned copies : {3u, 1u}) {
        expected.clear();
        lines(30 * copies, 20, 'c'), lines(100 - 30 * copies, 0, '\0');
        EXPECT_TRUE(printed(*KXJobGetGenericQueue(QUEUE_PRINT)[copies == 3 ? 1 : 2]) == expected) << copies;
    }
    // Fills the sheet exactly, so it goes without being asked for.
    add({"fills it", 100, 100, 'd'}, "contone", QUEUE_NEST);
    EXPECT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 4; }));
    EXPECT_EQ(KXOutputForceNestingJob(123456, 0), -1);
}

// A banner of 25000 lines gets a sheet for each copy, although it is longer than sheets otherwise
// become. Three posters make 18000 lines; a fourth would make 24000 and begins the next sheet. The
// two that are left, 12000 lines, are too few to go by themselves.
TEST_F(Sheets, onARollEndAfterSomeMetresButNotBeforeTheirFirstPage)
{
    add({"banner", 3, 25000, 'a', 2}, "contone", QUEUE_NEST);
    add({"poster", 3, 6000, 'b', 5}, "contone", QUEUE_NEST);
    const auto sheets = [] {
        std::string names;
        for (const auto& sheet : KXJobGetGenericQueue(QUEUE_PRINT))
            names += sheet->name + ' ' + std::to_string(sheet->output_pages[0].height) + "; ";
        return names;
    };
    ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 3 && idle(); })) << sheets();
    EXPECT_EQ(sheets(), "banner 25000; banner 25000; poster 18000; ");
    EXPECT_EQ(names(QUEUE_NEST), "poster 1; ") << "its last copies wait for others";
    KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
    ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 4; }));
    EXPECT_EQ(sheets(), "banner 25000; banner 25000; poster 18000; poster 12000; ");
}

// The size has to come from the media set-up stored in the job. Were the sheet treated as a roll
// once the set-up is gone, it would have the 80 lines of its two pages instead of 100.
TEST_F(Sheets, keepTheirSizeWhenTheirMediaSetupIsRemoved)
{
    sheetSize(1, 1);
    for (const char* const name : {"a", "b"}) {
        const unsigned id = add({name, 60, 40, 'a'}, "contone", QUEUE_RENDER);
        // Queue, media and page type change in one step, so that no thread finds the page in the
        // queue without its own media set-up.
        KXJobsChange({{.id = id, .to = QUEUE_NEST, .edit = [&](KXJOB& job) {
                           job.media = *KXGetDBFileUsingKey(pagesetup("contone").media_key);
                           job.output_pages[0].type = PAGE_NEST;
                       }}});
    }
    KXDeleteDBFileUsingKey(pagesetup("contone").media_key, TYPE_MEDIASETUP);
    KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
    ASSERT_TRUE(until([] { return !KXJobGetGenericQueue(QUEUE_PRINT).empty(); })) << names(QUEUE_NEST);
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT)[0]->output_pages[0].height, 100u);
}

// The comment names each document by its first page on the sheet. In the order of arrival it would
// begin with "later"; sorted by document and page, book - 1 comes before book, and page 1 before 2
// and 3.
TEST_F(Sheets, pagesStandInTheOrderOfDocumentsAndTheirPages)
{
    for (const unsigned number : {2u, 3u, 1u})
        add({number == 1 ? "first" : "later", 10, 10, 'a', 1, number}, "contone", QUEUE_NEST, book);
    add({"earlier", 10, 10, 'a', 1, 2}, "contone", QUEUE_NEST, book - 1);
    KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
    ASSERT_TRUE(until([] { return !KXJobGetGenericQueue(QUEUE_PRINT).empty(); }));
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT)[0]->comment, "earlier, first");
}

// Pages 1 and 3 would fill a sheet, but page 2 is still being rendered, so nothing may go. Once it
// is there, 1 and 2 share a sheet of 8000 lines, and page 3 would bring that to 24000 and waits
// for the next.
TEST_F(Sheets, onARollAPageWaitsForThoseBeforeIt)
{
    const unsigned second = add({"2", 3, 4000, 'b', 1, 2}, "contone", QUEUE_RENDER, book);
    add({"1", 3, 4000, 'a', 1, 1}, "contone", QUEUE_NEST, book);
    add({"3", 3, 16000, 'c', 1, 3}, "contone", QUEUE_NEST, book);  // fills the sheet of the first
    KXOutputForceNestingJob(printer("contone"), 0);
    EXPECT_TRUE(until(idle));
    EXPECT_EQ(names(QUEUE_PRINT), "");
    KXJobsChange({{.id = second, .to = QUEUE_NEST, .edit = [](KXJOB& job) { job.output_pages[0].type = PAGE_NEST; }}});
    EXPECT_TRUE(until([] { return names(QUEUE_PRINT).starts_with("1 and 1 more "); })) << names(QUEUE_PRINT);
    EXPECT_EQ(names(QUEUE_NEST), "3 1; ");
}

TEST_F(Sheets, pagesThatWaitTooLongForAnEarlierOneGoTogether)
{
    add({"slow", 3, 400, 'a', 1, 1}, "contone", QUEUE_RENDER, book);
    const unsigned second = add({"2", 3, 400, 'b', 1, 2}, "contone", QUEUE_NEST, book);
    add({"3", 3, 400, 'c', 1, 3}, "contone", QUEUE_NEST, book);
    // 200 seconds are more than the three minutes that a page waits. Only page 2 is due by that,
    // yet page 3 goes with it, though it has just come.
    KXJobUpdate(second, [](KXJOB& job) { job.done_time -= 200; });
    EXPECT_TRUE(until([] { return names(QUEUE_PRINT).starts_with("2 and 1 more "); })) << names(QUEUE_PRINT);
}

TEST_F(Sheets, privatePagesAreOnNoSheetOfOthersInSecureMode)
{
    // User, group and rights of each page. In secure mode the two with 0774 may share a sheet, as
    // may the two with 0770, who are of one group. The one with 0700 stays alone, and so do those
    // with 0704, which others may read but their own group may not.
    constexpr int group = 7;
    constexpr OWNERSHIP owners[] = {{1, 1, 0774},     {2, 2, 0700}, {3, group, 0770}, {4, 4, 0774},
                                    {5, group, 0770}, {6, 6, 0704}, {8, 8, 0704}};
    sheetSize(1, 1);
    const auto sheets = [&] {
        EXPECT_TRUE(until(idle)) << "else a page may be taken before it has its owner";
        for (const OWNERSHIP& owner : owners) {
            const unsigned id = add({"page", 60, 10, 'a'}, "contone", QUEUE_NEST);
            KXJobUpdate(id, [&](KXJOB& job) { job.ownership = owner; });
        }
        KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
        EXPECT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_NEST).empty(); })) << names(QUEUE_NEST);
        std::string names;
        for (const auto& sheet : KXJobGetGenericQueue(QUEUE_PRINT)) names += sheet->name + "; ";
        return names;
    };
    EXPECT_EQ(sheets(), "page and 6 more; ");
    secure_mode_enabled = true;
    // The first sheet is still in the print queue from the round before; the other five are new.
    // They come in the order of their first pages: users 1 and 4, then 2, then 3 and 5, then 6 and
    // 8.
    EXPECT_EQ(sheets(), "page and 6 more; page and 1 more; page; page and 1 more; page; page; ");
}

// Who prints with a login hears of his page, however many mails others cause.
TEST_F(Sheets, comeWithoutLoginOnlyIfAllPagesDo)
{
    for (const unsigned second : {unsigned{JOB2_WITHOUT_LOGIN}, 0u}) {
        // The first page has the flag in both rounds. In the second round its companion lacks it,
        // so a sheet that just copied the flags of its first page would be found out.
        for (const unsigned flags2 : {unsigned{JOB2_WITHOUT_LOGIN}, second})
            KXJobUpdate(add({"page", 60, 10, 'a'}, "contone", QUEUE_NEST), [=](KXJOB& job) { job.flags2 = flags2; });
        KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
        ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_NEST).empty(); })) << names(QUEUE_NEST);
        EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT).back()->flags2, second);
    }
}

// One bad page fails the whole sheet, and the unfinished print file is gone afterwards. A
// cancelled page aborts its sheet too, but there the others go back to waiting and are joined
// without it.
TEST_F(Sheets, failuresAndStopsLeaveTheJobsAsTheyWere)
{
    add({"line 10 fails", 20, 30, 'a'}, "contone", QUEUE_NEST);
    add({"b", 20, 30, 'b'}, "contone", QUEUE_NEST);
    std::set<std::string> files = printFiles();
    KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
    EXPECT_TRUE(until([] { return names(QUEUE_NEST) == "line 10 fails 3; b 3; "; })) << names(QUEUE_NEST);
    EXPECT_EQ(printFiles(), files);

    sheetSize(1, 2000);  // on a roll each would have a sheet of its own
    const unsigned cancelled = add({"slow", 20, 60000, 'c'}, "contone", QUEUE_NEST);
    const unsigned cancelled_too = add({"slow, short", 20, 5, 'c'}, "contone", QUEUE_NEST);
    const unsigned other = add({"slow too", 20, 60000, 'd'}, "contone", QUEUE_NEST);
    files = printFiles();
    KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
    ASSERT_TRUE(until([=] { return KXJobFindByJobIDReadonly(other)->status == JOBSTATUS_ACTIVE; }));
    // After each cancellation the remaining pages begin a new sheet, so the next one has to be
    // active again before it is cancelled; otherwise the test would only show the removal of a
    // waiting job.
    for (const unsigned id : {cancelled, cancelled_too}) {
        ASSERT_TRUE(until([=] { return KXJobFindByJobIDReadonly(id)->status == JOBSTATUS_ACTIVE; }));
        EXPECT_EQ(KXJobCancel(id), 0);
        EXPECT_TRUE(until([=] { return KXJobFindByJobIDReadonly(id)->queue == QUEUE_DONE; }));
    }
    EXPECT_TRUE(until([] { return names(QUEUE_DONE) == "slow 1; slow, short 1; "; })) << names(QUEUE_DONE);
    EXPECT_TRUE(until([=] { return KXJobFindByJobIDReadonly(other)->status == JOBSTATUS_ACTIVE; }))
        << "it goes on without the other";
    // Stopping aborts the sheet in progress. Its page must be waiting in its own queue again, with
    // nothing added to it, and the directory must hold the same files as before the sheet was
    // begun.
    stop();
    EXPECT_EQ(KXJobFindByJobIDReadonly(other)->status, JOBSTATUS_WAITING);
    EXPECT_EQ(KXJobFindByJobIDReadonly(other)->queue, QUEUE_NEST);
    EXPECT_EQ(KXJobFindByJobIDReadonly(other)->output_pages.size(), 1u);
    EXPECT_EQ(printFiles(), files);
}

// The page goes to another printer after the sheet was planned with it and before it is taken.
// join notices that its output_pages aren't those of the plan, lets both go, and the next plan has
// only "stays".
TEST_F(Sheets, aPageThatIsMovedWhileItsSheetBeginsIsNotOnIt)
{
    const unsigned stays = add({"stays", 20, 3, 'a'}, "contone", QUEUE_NEST),
                   moved = add({"moved", 20, 3, 'b'}, "contone", QUEUE_NEST);
    ASSERT_TRUE(until(idle));
    stop();
    KXShutdownJobQueue();
    // Acts once, at the first change of "stays", such as its being taken for the sheet. The flag
    // is set before the update, because that reports a change as well.
    const auto moveOnce = [this, stays, moved, done = false](unsigned id, const OWNERSHIP*, unsigned) mutable {
        if (id != stays || std::exchange(done, true)) return;
        KXJobUpdate(moved, [&](KXJOB& job) {
            job.printer_id = printer("levels");
            job.output_pages[0].files[0].path = "raster/rendered for another printer";
        });
    };
    ASSERT_EQ(KXInitialiseJobQueue({.job_changed = moveOnce}), 0);
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
    const auto isPlaced = [] { return names(QUEUE_PRINT).starts_with("stays "); };  // and maybe printed by now
    EXPECT_TRUE(until(isPlaced)) << names(QUEUE_PRINT);
    EXPECT_EQ(names(QUEUE_NEST), "moved 1; ");
}

// One thread keeps moving a page between two queues while this one reads the list 5000 times. A
// job that left between the listing and the check must not be among those returned.
TEST_F(Sheets, aPageThatIsMovedWhileItsQueueIsReadWaitsForNoSheet)
{
    std::vector<KXJOB> others(500);  // the longer the queue, the longer it takes to read it
    for (KXJOB& job : others) job = {.id = AllocateJobNo(), .status = JOBSTATUS_HELD, .queue = QUEUE_NEST};
    ASSERT_EQ(KXJobsChange({}, others), 0);
    add({"stays", 20, 3, 'a'}, "contone", QUEUE_NEST);
    const unsigned moved = add({"moved", 20, 3, 'b'}, "contone", QUEUE_NEST);
    // Declared after what it uses: at the end of the test the jthread is told to stop and is
    // joined, before the installation is taken down.
    const std::jthread mover([=](const std::stop_token& ended) {
        while (!ended.stop_requested())
            for (const KXQUEUE queue : {QUEUE_RENDER, QUEUE_NEST}) KXJobsChange({{.id = moved, .to = queue}});
    });
    for (int i = 0; i < 5000; ++i)
        for (const auto& job : jobsWaitingFor(printer("contone"), QUEUE_NEST, PAGE_NEST))
            ASSERT_EQ(job->queue, QUEUE_NEST) << "it would be printed twice";
}

// The server is killed while it writes a sheet: here the files of that moment come back.
TEST_F(Sheets, aStartRemovesTheSheetThatAKillLeft)
{
    sheetSize(1, 2000);  // on a roll the page would fill its sheet, which begins at once
    add({"slow", 20, 60000, 'a'}, "contone", QUEUE_NEST);
    const std::set<std::string> files = printFiles();
    KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
    ASSERT_TRUE(until([&] { return printFiles() != files; }));
    const std::set<std::string> meanwhile = printFiles();
    stop();
    KXShutdownJobQueue();
    // Opening to append creates the files that stop has removed, empty, and leaves the contents of
    // the others alone.
    for (const std::string& name : meanwhile) std::ofstream(KXGetVariables()->print_dir + "/" + name, std::ios::app);
    ASSERT_NE(printFiles(), files);
    std::ofstream(KXGetVariables()->database_path + ".jobs.interrupted");  // which an orderly stop removes
    ASSERT_EQ(KXInitialiseJobQueue({}), 0);
    // The sheet's file belongs to no stored job and is removed; the file of the page, which still
    // waits, stays.
    EXPECT_EQ(printFiles(), files);
}

// Both fronts are overdue. A back that failed isn't waited for, so the front goes alone; one that
// is held may still come, so its front stays. A page done two hours in the future counts as due,
// because its age can't be told.
TEST_F(Sheets, nothingIncompleteWaitsForEver)
{
    // Returns nothing, as ASSERT_EQ demands of the function it is used in.
    const auto addBack = [](unsigned document, JOBSTATUS status) {
        KXJOB back{.name = "back", .id = AllocateJobNo(), .status = status, .queue = QUEUE_RENDER};
        back.document = document;
        ASSERT_EQ(KXJobAddToQueue(back), 0);
    };
    addBack(book, JOBSTATUS_FAILED);
    addBack(book + 1, JOBSTATUS_HELD);
    const unsigned overdue = add({"front", 5, 1, 'f'}, "pages", QUEUE_DUPLEX, book),
                   held_back = add({"its back is held", 5, 1, 'f'}, "pages", QUEUE_DUPLEX, book + 1),
                   of_a_clock_set_back = add({"a", 20, 3, 'a'}, "contone", QUEUE_NEST);
    add({"fresh", 20, 3, 'b'}, "levels", QUEUE_NEST);
    stop();
    KXJobsUpdate({overdue, held_back}, [](KXJOB& job) { job.done_time -= 180; });
    KXJobUpdate(of_a_clock_set_back, [](KXJOB& job) { job.done_time += 7200; });
    ASSERT_EQ(KXInitialiseOutputs(), 0);
    EXPECT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 2 && idle(); }));
    EXPECT_EQ(names(QUEUE_NEST) + names(QUEUE_DUPLEX), "fresh 1; its back is held 1; ");
}

// Only jobs that were due when the thread looked are printed. "late" comes while the first sheet
// is written and must neither join the second one nor get its own, even though the thread plans
// again after it arrived.
TEST_F(Sheets, whatComesWhileASheetIsWrittenWaitsForTheNextOne)
{
    for (const unsigned flags : {unsigned{OUTPUT_WHAT_WAITS}, 0u}) {  // 0: they have waited for three minutes
        const unsigned first = add({"slow", 20, 500, 'a'}, "contone", QUEUE_NEST),
                       second = add({"on a sheet of its own", 20, 3, 'b'}, "contone", QUEUE_NEST);
        const auto wait = [=](KXJOB& job) { job.done_time -= flags ? 0 : 180; };
        // Pages must have the same sheet flags to share a sheet. This difference makes two sheets
        // necessary, so that there is still one to plan after "late" has come.
        const auto waitApart = [=](KXJOB& job) { wait(job), job.flags |= JOB_ICC_TARGET; };
        KXJobsChange({{.id = first, .edit = wait}, {.id = second, .edit = waitApart}});
        KXOutputForceNestingJob(printer("contone"), flags);
        ASSERT_TRUE(until([=] { return !waitsIn(QUEUE_NEST, *KXJobFindByJobIDReadonly(first)); }));
        const unsigned late = add({"late", 20, 3, 'c'}, "contone", QUEUE_NEST);
        EXPECT_TRUE(until([] { return names(QUEUE_NEST) == "late 1; " && idle(); })) << flags << names(QUEUE_NEST);
        // Leaves the queue empty for the second round, whose expected names would otherwise
        // include this page.
        KXJobCancel(late);
    }
}

// Odd pages are fronts and even ones backs, whatever the order of arrival. While page 5 is on its
// way the document isn't complete; its removal lets 3 and 4 go.
TEST_F(Sheets, pagesKeepTheirSideWhenOneIsMissing)
{
    KXJOB next{.name = "page 5", .id = AllocateJobNo(), .status = JOBSTATUS_ACTIVE, .queue = QUEUE_IMAGE};
    next.document = book;
    ASSERT_EQ(KXJobAddToQueue(next), 0);
    add({"4", 1, 1, 'd', 1, 4}, "pages", QUEUE_DUPLEX, book);
    add({"3", 1, 1, 'c', 1, 3}, "pages", QUEUE_DUPLEX, book);
    ASSERT_TRUE(until(idle));
    KXJobRemove(next.id, false);  // there was no such page, and nobody asks again
    ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 1; }));
    // For each side the text gives its size, the name of the job or page, and after the colon one
    // character for each line.
    EXPECT_EQ(printed(*KXJobGetGenericQueue(QUEUE_PRINT)[0]), "front 1x1 3 and 1 more:c\nback 1x1 3 and 1 more:d\n");

    add({"2", 1, 1, 'b', 1, 2}, "pages", QUEUE_DUPLEX, book);
    KXOutputForceDuplexingJob(printer("pages"), OUTPUT_WHAT_WAITS);
    ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 2; }));
    // Page 2 has lost its front but stays a back: a blank page takes the front, instead of page 2
    // moving there.
    EXPECT_EQ(printed(*KXJobGetGenericQueue(QUEUE_PRINT)[1]), "front 1x1 Blank page:\nback 1x1 2:b\n");
}

// The second page is ready first but must wait for the first, even when it is asked for. When both
// are there, they return to the render queue in the order of their pages, and no sheet is printed.
TEST_F(Sheets, ofATemplateComeInTheOrderOfTheirPages)
{
    const auto stored = KXPutNewDBFile<TYPE_DRAXELFRAME>("template", {{.width = 0.1, .height = 0.1}});
    const auto addFrame = [&](const char* name, unsigned page) {
        const unsigned id = add({name, 10, 10, 'a'}, "contone", QUEUE_RENDER, book);
        KXJobUpdate(id, [&](KXJOB& job) {
            job.draxel_frame = DRAXELFRAME();
            job.origin_id = book + page;
            job.document_page = page;
            job.jobticket = JOBTICKET{.flags = JOBTICKET_DRAXEL, .draxel_template_key = stored->key};
            job.output_pages[0].type = PAGE_NEST;
        });
        return id;
    };
    const unsigned first = addFrame("one", 1), second = addFrame("two", 2);
    KXJobsChange({{.id = second, .to = QUEUE_NEST}});
    KXOutputForceNestingJob(printer("contone"), OUTPUT_WHAT_WAITS);
    EXPECT_TRUE(until(idle));
    EXPECT_EQ(names(QUEUE_NEST), "two 1; ") << "the first page isn't rendered yet";
    KXJobsChange({{.id = first, .to = QUEUE_NEST}});
    EXPECT_TRUE(until([] { return names(QUEUE_RENDER) == "one 1; two 1; "; })) << names(QUEUE_RENDER);
}

// While page 4 is being rendered, even a forced start leaves pages 1 and 2 alone, since their
// document is incomplete. The single page of another job gets a blank back and keeps its two
// copies on the joined job.
TEST_F(Sheets, frontAndBackMeetInOneJob)
{
    KXJOB rendering{.name = "page 4",
                    .id = AllocateJobNo(),
                    .status = JOBSTATUS_ACTIVE,
                    .queue = QUEUE_RENDER,
                    .pagesetup_key = pagesetups["pages"]};
    rendering.document = book;
    ASSERT_EQ(KXJobAddToQueue(rendering), 0);
    add({"book", 8, 3, 'a', 1, 1}, "pages", QUEUE_DUPLEX, book);
    add({"page 2", 7, 2, 'b', 1, 2}, "pages", QUEUE_DUPLEX, book);
    add({"other", 5, 1, 'x', 2}, "pages", QUEUE_DUPLEX);
    KXOutputForceDuplexingJob(printer("pages"), OUTPUT_WHAT_WAITS);
    ASSERT_TRUE(until([] { return !KXJobGetGenericQueue(QUEUE_PRINT).empty(); }));
    EXPECT_EQ(printed(*KXJobGetGenericQueue(QUEUE_PRINT)[0]), "front 5x1 other:x\nback 5x1 Blank page:\n");
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT)[0]->copies, 2u);
    EXPECT_EQ(names(QUEUE_DUPLEX), "book 1; page 2 1; ") << "a page is still to come";

    PRINTER ejects = *KXGetDBFileUsingId<TYPE_PRINTER>(printer("pages"));
    // With this flag a blank front follows the last back, in that back's size of 8 by 1: five
    // sides for four pages.
    ejects.flags |= PRINTER_EJECT_SHEET;
    KXPutDBFileUsingId<TYPE_PRINTER>(printer("pages"), ejects);
    add({"page 3", 8, 3, 'c', 1, 3}, "pages", QUEUE_DUPLEX, book);
    add({"page 4", 8, 1, 'd', 1, 4}, "pages", QUEUE_DUPLEX, book);
    KXJobRemove(rendering.id, false);
    ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 2; }));
    EXPECT_EQ(
        printed(*KXJobGetGenericQueue(QUEUE_PRINT)[1]),
        "front 8x3 book and 3 more:aaa\nback 7x2 book and 3 more:bb\nfront 8x3 book and 3 more:ccc\nback 8x1 book and 3 more:d\nfront 8x1 Blank page:\n");
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_PRINT)[1]->comment, "") << "its name tells the document";
    EXPECT_EQ(names(QUEUE_DUPLEXED), "other 1; book 1; page 2 1; page 3 1; page 4 1; ");
}

// The front has 2 of its 5 copies left and its back all 5. They are joined for the 2 that both
// still need; the back then has 3 to do and goes again with a blank front.
TEST_F(Sheets, aPageThatWasPrintedInPartHasFewerCopiesThanItsBack)
{
    KXJOB next{.name = "page 3", .id = AllocateJobNo(), .status = JOBSTATUS_ACTIVE, .queue = QUEUE_IMAGE};
    next.document = book;
    ASSERT_EQ(KXJobAddToQueue(next), 0);
    const unsigned front = add({"1", 1, 1, 'a', 5, 1}, "pages", QUEUE_DUPLEX, book);
    add({"2", 1, 1, 'b', 5, 2}, "pages", QUEUE_DUPLEX, book);
    KXJobUpdate(front, [](KXJOB& job) { job.copies_printed = 3; });
    KXJobRemove(next.id, false);  // there was no such page
    ASSERT_TRUE(until([] { return KXJobGetGenericQueue(QUEUE_PRINT).size() == 2; }));
    const auto jobs = KXJobGetGenericQueue(QUEUE_PRINT);
    EXPECT_EQ(jobs[0]->copies, 2u);
    EXPECT_EQ(printed(*jobs[0]), "front 1x1 1 and 1 more:a\nback 1x1 1 and 1 more:b\n");
    EXPECT_EQ(jobs[1]->copies, 3u);
    EXPECT_EQ(printed(*jobs[1]), "front 1x1 Blank page:\nback 1x1 2:b\n");
}
