// Documents on their road: imaged page by page, rendered, written by an output driver.

#include "kxlib/files/files.h"
#include "kxlib/items/input.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/ovimg.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/steps/image_job.h"
#include "shared/render/job/process.h"
#include "shared/render/steps/render_job.h"
#include "shared/render/stages/stages.h"
#include "shared/render/stages/tables.h"
#include "tests/support/render_fixture.h"
#include "shared/render/testing/painted.h"

#include <csignal>
#include <functional>
#include <numeric>
#include <set>
#include <sys/resource.h>
#include <thread>

namespace {

// Runs documents through the steps inside the test process. A document is a text file with a line
// for each page: width, height, then words that change how the page is painted or how it fails.
class Steps : public Installation {
protected:
    // The job starts out active in the imaging queue, as if it had been taken from there, so a
    // test can hand it straight to image(). "50 40\n70 30\n" makes a document of two pages.
    KXJOB document(const std::string& name, const std::string& pages)
    {
        const std::string path = "spool/" + name;
        // The unnamed stream closes at the end of this statement, so the file is complete before
        // its job is queued.
        std::ofstream(path) << pages;
        KXJOB job{.name = name,
                  .id = AllocateJobNo(),
                  .type = PAINTED_DOCUMENT,
                  .status = JOBSTATUS_ACTIVE,
                  .queue = QUEUE_IMAGE,
                  .pagesetup_key = pagesetups["contone"]};
        job.submit_time = std::time(nullptr);
        job.input_pages = {{.received_files = {{.path = path, .size = pages.size()}}}};
        EXPECT_EQ(KXJobAddToQueue(job), 0);
        return job;
    }
    // The steps as their host runs them: a job that a step can't do has failed, for the reasons in the step's log.
    int image(KXJOB job)
    {
        // image() works on its own copy of the job. A test therefore looks for the outcome in the
        // queues, and can image a const job too.
        slot.job_id = job.id;
        // The slot is shared by the calls of a test, so a flag raised during an earlier document
        // has to be cleared.
        slot.abort_flag = 0;
        return imageInSlot(job);
    }
    // For tests that have given the slot's abort flag to KXJobTake themselves. Clearing it again
    // here could lose a cancel that has come in the meantime.
    int imageInSlot(KXJOB& job)
    {
        KXSTEPLOG log(job.id);
        return ended(job, ImageJob(job, slot, log), log);
    }
    // Unlike image(), this changes the caller's job, so that a test can look at the output pages
    // afterwards.
    static int render(KXJOB& job, ABORTFLAG& abort, std::optional<PAGESETUP> asked = {})
    {
        const KXSTEPLOG log(job.id);
        return ended(job, RenderJob(job, abort, log, std::move(asked)), log);
    }
    static int ended(KXJOB& job, int result, const KXSTEPLOG& log)
    {
        // A cancelled or stopped job comes back with 0 as well, so it isn't marked as failed.
        if (result) AddErrorMessagesToKXJOBAndUpdate(job, log);
        return result;
    }

    // The jobs of a queue as "name status".
    static std::vector<std::string> jobs(KXQUEUE queue)
    {
        std::vector<std::string> list;
        // The status is written as its plain number: in the lists that the tests expect, a waiting
        // job shows 1 and a failed one 3.
        for (const auto& job : KXJobGetGenericQueue(queue))
            list.push_back(job->name + " " + std::to_string(job->status));
        return list;
    }
    using LIST = std::vector<std::string>;

    // The bytes that a page must have, painted from the same description without any step in
    // between. Pages count from 1. "70 30" gives 70 * 4 * 30 = 8400 bytes.
    static std::vector<std::uint8_t> painted(const std::string& description, unsigned page, unsigned channels = 4)
    {
        const PAINTEDPAGE painter(description, page);
        SCANLINEBUF format;
        format.width = painter.width;
        format.channels = channels;
        format.lines = painter.height;
        const auto all = scanlinebufAlloc(format);
        for (unsigned y = 0; y < painter.height; ++y) {
            SCANLINEBUF line = all->line(y);
            painter.paint(line, y);
        }
        return {all->pixels, all->pixels + all->bytes_per_line() * painter.height};
    }
    static std::vector<std::uint8_t> content(const std::string& path)
    {
        // A file that can't be opened reads as empty, so a comparison with painted lines fails
        // instead of crashing.
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // Tests set its page limit or its callback before they call image().
    JOBSLOT slot;
};

}  // namespace

TEST_F(Steps, aDocumentBecomesAJobAPage)
{
    EXPECT_EQ(image(document("atlas", "50 40\n70 30\n20 90\n")), 0);
    EXPECT_EQ(jobs(QUEUE_IMAGE), LIST{});
    // The first page keeps the document's name, and later ones add their number to it.
    EXPECT_EQ(jobs(QUEUE_RENDER), (LIST{"atlas 1", "atlas page 2 1", "atlas page 3 1"}));
    const auto second = KXJobGetGenericQueue(QUEUE_RENDER)[1];
    const RIPJOBPAGE& page = second->output_pages.at(0);
    EXPECT_EQ(page.width, 70u);
    EXPECT_EQ(page.height, 30u);
    EXPECT_TRUE(page.flags & PAGEFLAG_MARKED);
    EXPECT_EQ(second->copies, 1u);
    const auto file = OVIMG_Open(page.files.at(0).path);
    ASSERT_TRUE(file);
    // Four channels of one byte: a line takes 280 bytes, so line y begins at y * 280.
    std::vector<std::uint8_t> pixels(70 * 4 * 30);
    for (unsigned y = 0; y < 30; ++y) OVIMG_ReadScanline(*file, &pixels[y * 70 * 4], y);
    EXPECT_EQ(pixels, painted("70 30", 2));
}

TEST_F(Steps, aPageThatGaveWayIsImagedAgainAlone)
{
    ASSERT_EQ(image(document("atlas", "50 40\n70 30 twice\n20 90\n")), 0);
    // A copy, because the test still needs the page's old path after the job has given way.
    const KXJOB second = *KXJobGetGenericQueue(QUEUE_RENDER)[1];
    EXPECT_EQ(second.copies, 2u);
    ASSERT_EQ(KXJobGiveWay(second.id), 0);
    // Giving way deletes the raster, so the page really has to be imaged a second time below.
    EXPECT_FALSE(std::filesystem::exists(second.output_pages.at(0).files.at(0).path));
    EXPECT_EQ(jobs(QUEUE_IMAGE), LIST{"atlas page 2 1"});
    EXPECT_EQ(image(*KXJobGetNextJob(QUEUE_IMAGE)), 0);
    EXPECT_EQ(jobs(QUEUE_IMAGE), LIST{});
    // The page that was imaged again goes to the end of the queue, behind page 3.
    EXPECT_EQ(jobs(QUEUE_RENDER), (LIST{"atlas 1", "atlas page 3 1", "atlas page 2 1"}));
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_RENDER)[2]->output_pages.at(0).width, 70u);
    // The word "twice" gave this page two copies. Imaging it again must neither lose nor double
    // them.
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_RENDER)[2]->copies, 2u);
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_RENDER)[1]->copies, 1u);
}

TEST_F(Steps, aPageReachesTheDriverLineByLine)
{
    ASSERT_EQ(image(document("poster", "90 300\n")), 0);
    KXJOB job = *KXJobGetNextJob(QUEUE_RENDER);
    ABORTFLAG abort = 0;
    ASSERT_EQ(render(job, abort), 0);
    EXPECT_EQ(jobs(QUEUE_PRINT), LIST{"poster 1"});
    const auto printed = KXJobGetGenericQueue(QUEUE_PRINT).at(0);
    auto pages = printed->output_pages;
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(pages, PAGE_PRINT);
    ASSERT_TRUE(page);
    EXPECT_EQ(page->width, 90u);
    // The driver's file holds the bare lines, so it can be compared with the painted page byte by
    // byte.
    EXPECT_EQ(content(page->files.at(0).path), painted("90 300", 1));
    // 90 pixels of 4 bytes on 300 lines are 108000 bytes. The recorded size must agree with the
    // file.
    EXPECT_EQ(page->files[0].size, 90u * 4 * 300);
    EXPECT_EQ(printFiles().size(), 5u) << "the imaged page, the print file, its preview and two thumbnails";
}

TEST_F(Steps, progressIsWrittenInSteps)
{
    // Progress within seven percent of the stored value isn't written: from 50, a 55 changes
    // nothing while 57 and 43 do. 200 on top marks the second phase, and 1000 on top writes the
    // value whatever the distance, so 1250 gives 50 in the second phase.
    const struct {
        double value;
        unsigned percent;
        bool second_phase;
    } cases[] = {
        {55, 50, false},  {57, 57, false},  {43, 43, false},
        {250, 50, false},  // a second phase counts from its first seven percent above the stored ones on
        {257, 57, true},  {1250, 50, true}, {1020, 20, false},
    };
    for (const auto& c : cases) {
        // A new job for each case, so that a phase flag set by one doesn't reach the next.
        KXJOB job;
        job.percent = 50;
        KXUpdateJobProgress(job, c.value);
        EXPECT_EQ(job.percent, c.percent) << c.value;
        EXPECT_EQ((job.flags & JOB_SECOND_PHASE) != 0, c.second_phase) << c.value;
    }
}

TEST_F(Steps, jobsCarryTheirSetups)
{
    KXJOB job;
    // The queue decides how much is attached: the driver's options come with the render queue, not
    // with the imaging queue.
    job.queue = QUEUE_IMAGE;
    attachPagesetupAndMediaToKXJOB(job, pagesetup("contone"));
    ASSERT_TRUE(job.media);
    EXPECT_EQ(job.media->driver_file_name, "contone.so");
    EXPECT_FALSE(job.media->driver_custom_data) << "imaging doesn't ask the driver";
    job.queue = QUEUE_RENDER;
    attachPagesetupAndMediaToKXJOB(job, pagesetup("contone"));
    ASSERT_TRUE(job.media->driver_custom_data);
    EXPECT_EQ(job.media->driver_custom_data->title, "Contone options");

    // With a key of its own the job overrides the media of its page set-up, and the attached page
    // set-up is changed to name that key too.
    job.media_key = pagesetup("dots").media_key;
    attachPagesetupAndMediaToKXJOB(job, pagesetup("contone"));
    EXPECT_EQ(job.media->driver_file_name, "dots.so") << "the job's own media set-up wins";
    EXPECT_EQ(job.pagesetup->media_key, job.media_key);
    // A key without a stored media set-up leaves the job without media, while its page set-up is
    // still attached.
    job.media_key = KXKEY_ELEMENT{7, 7};
    attachPagesetupAndMediaToKXJOB(job, pagesetup("contone"));
    EXPECT_FALSE(job.media);
    EXPECT_TRUE(job.pagesetup);
}

TEST_F(Steps, pagesAreReadAsTheSetupAsks)
{
    // planes counts the alpha plane: four inks with alpha make 5, and composing the alpha away
    // brings them back to 4. A width of 0 marks the rows whose page must fail.
    const struct {
        const char *name, *page;
        unsigned antialiasing, options1, width, planes, alpha;
        const char* message;
    } cases[] = {
        {"plain", "120 60\n", 0, 0, 120, 4, 0, ""},
        {"smoothed", "120 60\n", 3, 0, 120, 4, 0, ""},
        {"transparent", "120 60 alpha\n", 0, 0, 120, 5, 0x80, ""},
        {"flattened", "120 60 alpha\n", 0, OPTION1_COMPOSE_ALPHA, 120, 4, 0, ""},
        {"grey", "120 60 grey\n", 0, 0, 120, 1, 0, ""},
        {"spots", "120 60 separations\n", 0, 0, 120, 2, 0, ""},
        {"uneven", "120 60 uneven\n", 0, 0, 0, 0, 0,
         "All planes must have the same bpp, plate 0 = 8 bpp, plate 1 = 16 bpp"},
        {"empty", "0 60\n", 0, 0, 0, 0, 0, "Zero width page aborted"},
    };
    for (const auto& c : cases) {
        PAGESETUP asked = pagesetup("contone");
        asked.antialiasing = static_cast<unsigned short>(c.antialiasing);
        asked.options1 |= c.options1;
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], asked);
        KXJOB job = document(c.name, c.page);
        // A page that fails doesn't make the step fail, so the result is 0 for the bad rows too.
        // What became of the page shows in the job's status.
        ASSERT_EQ(image(job), 0) << c.name;
        if (!c.width) {
            EXPECT_EQ(KXJobFindByJobIDReadonly(job.id)->status, JOBSTATUS_FAILED) << c.name;
            const auto messages = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, job.id);
            ASSERT_FALSE(messages.empty()) << c.name;
            EXPECT_EQ(messages.front().text, c.message);
            continue;
        }
        // New jobs join the queue at its end, so the last one is the page just imaged.
        const auto imaged = KXJobGetGenericQueue(QUEUE_RENDER).back();
        const auto file = OVIMG_Open(imaged->output_pages.at(0).files.at(0).path);
        ASSERT_TRUE(file) << c.name;
        EXPECT_EQ(OVIMG_Header(*file).width, c.width) << c.name;
        EXPECT_EQ(OVIMG_Header(*file).alpha_flags, c.alpha) << c.name;
        EXPECT_EQ(OVIMG_Format(OVIMG_Header(*file)).channels, c.planes) << c.name;
    }
    KXJOB unknown = document("unknown", "1 1\n");
    // Set in the local copy alone, which is what the step gets. Here the whole step fails, not
    // just a page.
    unknown.type = 1;
    EXPECT_LT(image(unknown), 0);
    EXPECT_EQ(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, unknown.id).front().text,
              "Do not know how to process job unknown");
}

// The set-up's negative, the filter's own and that of the page each turn the page once, whoever does it.
TEST_F(Steps, aFilterTakesTheNegativeOver)
{
    PAGESETUP negative = pagesetup("contone");
    negative.options1 |= OPTION1_NEGATIVE;
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], negative);
    // The set-up is negative in all rows, so the count starts at one and each further flag adds a
    // turn. An odd number of turns inverts: "against the filter's own" has two and stays as
    // painted, "against both" has three.
    const struct {
        const char* name;
        bool stored;
        unsigned filter_flags, page_flags;
        bool inverted;
    } cases[] = {
        {"by the pipeline", false, 0, 0, true},
        {"by the filter", true, 0, 0, true},
        {"against the filter's own", true, INPUTFILTER_INVERT, 0, false},
        {"against the page's", true, 0, PAGEFLAG_INVERT, false},
        {"against both", true, INPUTFILTER_INVERT, PAGEFLAG_INVERT, true},
    };
    for (const auto& c : cases) {
        KXJOB job = document(c.name, "4 1\n");
        if (c.stored) job.inputfilter_key = KXPutNewDBFile<TYPE_INPUTFILTER>(c.name, {.flags = c.filter_flags})->key;
        job.input_pages[0].flags = c.page_flags;
        ASSERT_EQ(image(job), 0) << c.name;
        // Room for one line of four pixels with four planes.
        std::uint8_t line[4 * 4];
        OVIMG_ReadScanline(*OVIMG_Open(KXJobGetGenericQueue(QUEUE_RENDER).back()->output_pages.at(0).files.at(0).path),
                           line, 0);
        // The first byte is painted as 31, so an inverted page has 255 - 31 = 224 there.
        EXPECT_EQ(line[0], c.inverted ? 255 - 31 : 31) << c.name;
    }
}

// The page is imaged with one set-up and rendered with another.
TEST_F(Steps, aPageLooksAsTheSetupThatItIsPrintedWith)
{
    // Images a page with one set-up, changes the stored set-up under the same key, and then
    // renders. The render step so meets other options than the page was imaged with.
    const auto print = [&](unsigned imaged_with, unsigned printed_with, bool by_this_version = true) {
        const auto choose = [&](unsigned options1) {
            PAGESETUP setup = pagesetup("contone");
            setup.options1 = options1;
            KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], setup);
        };
        choose(imaged_with);
        EXPECT_EQ(image(document("page", "20 10\n")), 0);
        KXJOB job = *KXJobGetGenericQueue(QUEUE_RENDER).back();
        // Without these flags the page doesn't tell which look it already has.
        if (!by_this_version)
            job.output_pages.at(0).flags &= ~(PAGEFLAG_LOOK_NOTED | PAGEFLAG_MIRRORED | PAGEFLAG_NEGATIVE);
        choose(printed_with);
        ABORTFLAG abort = 0;
        EXPECT_EQ(render(job, abort), 0);
        return content(KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT)->files.at(0).path);
    };
    constexpr unsigned looks[] = {0, OPTION1_MIRROR, OPTION1_NEGATIVE, OPTION1_MIRROR | OPTION1_NEGATIVE};
    std::set<std::vector<std::uint8_t>> different;
    for (const unsigned printed_with : looks) {
        // The reference is imaged and printed with the same options, so nothing has to be
        // corrected between the steps.
        const std::vector<std::uint8_t> straight = print(printed_with, printed_with);
        different.insert(straight);
        // All 16 pairs of looks are tried, and what counts is the set-up at the print: a mirrored
        // page printed without mirroring has to be turned back.
        for (const unsigned imaged_with : looks)
            EXPECT_EQ(print(imaged_with, printed_with), straight) << imaged_with << " to " << printed_with;
        if (printed_with & OPTION1_NEGATIVE) continue;  // was made ink by ink
        // Where no look is noted the render step leaves the page as it was imaged. Printed with
        // options 0, it must still match the print made with the look of its imaging.
        EXPECT_EQ(print(printed_with, 0, false), straight) << "of an earlier version, which didn't note it";
    }
    // Were two looks the same, the comparisons above could succeed although an option did nothing.
    EXPECT_EQ(different.size(), std::size(looks));
}

// Its driver reads the options as they are now. With an earlier profile they would print the colours of neither paper.
TEST_F(Steps, aPageIsPrintedWithTheMediaSetupAsItIsNow)
{
    const auto key = pagesetup("contone").media_key;
    // The media is reached once through the page set-up and once through the job's own key, since
    // either way must lead to the current one.
    for (const bool chosen_for_the_job : {false, true}) {
        KXJOB paged = document("page", "20 10\n");
        if (chosen_for_the_job) paged.media_key = key;
        ASSERT_EQ(image(paged), 0);
        MEDIASETUP media = *KXGetDBFileUsingKey(key);
        // Changed between imaging and rendering. The second pass doubles it again, but its page
        // was imaged at the value the first pass left, so the ratio stays 2 and 20 by 10 becomes
        // 40 by 20 both times.
        media.x_resolution *= 2;
        KXPutDBFileUsingKey<TYPE_MEDIASETUP>(key, media);
        KXJOB job = *KXJobGetGenericQueue(QUEUE_RENDER).back();
        ABORTFLAG abort = 0;
        ASSERT_EQ(render(job, abort), 0);
        const RIPJOBPAGE& print = *KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
        EXPECT_EQ(std::pair(print.width, print.height), std::pair(40u, 20u)) << chosen_for_the_job;
    }
}

// Blank margins go while the page is imaged, and its thumbnail follows.
TEST_F(Steps, blankMarginsAreTrimmed)
{
    // The crop of 0.1 takes 10 pixels, as "cut" shows with 190 of its 200. In "framed" these lie
    // within the blank margin of 30, so the width is 200 - 30 - 40 = 130 and not 120.
    PAGESETUP trims = pagesetup("contone");
    trims.options2 |= OPTION2_TRIM;
    trims.crop_left = 0.1;
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], trims);
    const struct {
        const char *name, *page;
        unsigned width, height;
    } cases[] = {
        {"framed", "200 100 margins\n", 200 - 30 - 40, 100 - 10 - 20},
        {"clear", "200 100 margins alpha\n", 200 - 30 - 40, 100 - 10 - 20},
        {"cut", "200 100\n", 190, 100},
        {"blank", "200 100 blank\n", 200, 100},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(image(document(c.name, c.page)), 0);
        const auto job = KXJobGetGenericQueue(QUEUE_RENDER).back();
        auto pages = job->output_pages;
        const RIPJOBPAGE* const page = KXFindRipJobPageOfType(pages, PAGE_IMAGED);
        ASSERT_TRUE(page) << c.name;
        EXPECT_EQ(page->width, c.width) << c.name;
        EXPECT_EQ(page->height, c.height) << c.name;
        EXPECT_EQ(OVIMG_Header(*OVIMG_Open(page->files[0].path)).width, c.width) << c.name;
        EXPECT_TRUE(std::filesystem::exists(job->imaged_preview)) << c.name;
    }

    // The crop takes the whole width of 10 pixels, and a page of which nothing is left must fail.
    image(document("narrower than its crop", "10 100\n"));
    EXPECT_EQ(KXJobGetFailedJobs().size(), 1u);

    trims.options2 &= ~unsigned(OPTION2_TRIM);  // while they wait
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], trims);
    // The third page in the queue is "cut", which was 190 wide after imaging.
    KXJOB cut = *KXJobGetGenericQueue(QUEUE_RENDER).at(2);
    ABORTFLAG abort = 0;
    ASSERT_EQ(render(cut, abort), 0);
    // The crop was applied while the page was imaged. Applied a second time it would leave 180.
    EXPECT_EQ(KXFindRipJobPageOfType(cut.output_pages, PAGE_PRINT)->width, 190u);
}

TEST_F(Steps, screenPrintingRendersAJobAPlate)
{
    PAGESETUP plates = pagesetup("contone");
    plates.options2 |= OPTION2_SCREENPRINT;
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], plates);
    // This page has ink in magenta and yellow alone, so two films are expected and not four.
    ASSERT_EQ(image(document("shirt", "200 100 margins\n")), 0);
    KXJOB job = *KXJobGetNextJob(QUEUE_RENDER);
    ABORTFLAG abort = 0;
    EXPECT_EQ(render(job, abort), 0);
    const std::string id = "_" + std::to_string(job.id);
    EXPECT_EQ(jobs(QUEUE_RENDER), (LIST{"shirt (Magenta)" + id + " 1", "shirt (Yellow)" + id + " 1"}))
        << "the plates with ink";
    // The whole job has been replaced by its parts, so it is done without a print of its own.
    EXPECT_EQ(jobs(QUEUE_DONE), LIST{"shirt 1"});
    const auto part = KXJobGetNextJob(QUEUE_RENDER);
    EXPECT_TRUE(part->flags & JOB_SEPARATED);
    const auto file = OVIMG_Open(part->output_pages.at(0).files.at(0).path);
    ASSERT_TRUE(file);
    // A part has a single plate, so a line of 200 pixels takes 200 bytes.
    std::vector<std::uint8_t> line(200);
    EXPECT_EQ(OVIMG_ReadScanline(*file, line.data(), 50), 0);
    EXPECT_EQ(line[30], 1);

    const struct {
        const char *name, *page;
        unsigned look;
    } others[] = {
        {"negative", "200 100 margins\n", OPTION1_NEGATIVE},
        {"clear", "200 100 margins alpha\n", 0},
        {"clear negative", "200 100 margins alpha\n", OPTION1_NEGATIVE},
    };
    // The two films of "shirt" still wait, so the first of these jobs makes it 4, the next 6 and
    // the last 8.
    for (std::size_t films = 4; const auto& c : others) {
        // The bit is cleared first, because the set-up is used for all rows and would otherwise
        // stay negative. In a negative an unused plate comes out solid, yet it must not become a
        // film.
        plates.options1 = (plates.options1 & ~unsigned(OPTION1_NEGATIVE)) | c.look;
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], plates);
        ASSERT_EQ(image(document(c.name, c.page)), 0);
        KXJOB other = *KXJobGetGenericQueue(QUEUE_RENDER).back();
        EXPECT_EQ(render(other, abort), 0);
        EXPECT_EQ(jobs(QUEUE_RENDER).size(), films) << c.name << ": no films for the other inks";
        films += 2;
    }

    // Marks don't need the films of other inks. In CMYK they may be a deep black, and in the middle lettering.
    const struct {
        const char *page, *films;
    } marked[] = {{"200 100 margins marks\n", "Magenta Yellow Black "},
                  {"200 100 blank marks\n", "Black "},
                  {"200 100 blank marks separations spot\n", "Unknown "},
                  {"200 51 blank marks separations spot\n", "Unknown "},
                  {"200 100 blank lettering separations spot\n", "Black Unknown "}};
    // Both looks must choose the same films: which plates are needed depends on the page, not on
    // whether it is inverted.
    for (const unsigned look : {0u, unsigned(OPTION1_NEGATIVE)}) {
        plates.options1 = (plates.options1 & ~unsigned(OPTION1_NEGATIVE)) | look;
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], plates);
        for (const auto& c : marked) {
            // Films of the earlier cases are still queued, so the new ones are those from this
            // index on.
            const std::size_t before = jobs(QUEUE_RENDER).size();
            ASSERT_EQ(image(document("marked", c.page)), 0);
            KXJOB marks = *KXJobGetGenericQueue(QUEUE_RENDER).back();
            EXPECT_EQ(render(marks, abort), 0);
            const LIST all = jobs(QUEUE_RENDER);
            std::string films;
            // Cuts out what stands between the brackets: "marked (Black)_12 1" adds "Black " to
            // the list. The expected strings end with a space for that reason.
            for (std::size_t i = before; i < all.size(); ++i)
                films += all[i].substr(all[i].find('(') + 1, all[i].find(')') - all[i].find('(') - 1) + ' ';
            EXPECT_EQ(films, c.films) << c.page << ", look " << look;
        }
    }

    std::filesystem::create_directories("lib/logos");
    // A plain-text image of one black pixel. The page itself has magenta and yellow, so black can
    // come from the logo alone.
    std::ofstream("lib/logos/black.ppm") << "P3 1 1 255 0 0 0";
    plates.logo = LOGO{.path = "lib/logos/black.ppm", .width = 1, .height = 1};
    plates.options2 |= OPTION2_LOGO;
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], plates);
    ASSERT_EQ(image(document("logo", "200 100 margins\n")), 0);
    KXJOB with_logo = *KXJobGetGenericQueue(QUEUE_RENDER).back();
    EXPECT_EQ(render(with_logo, abort), 0);
    EXPECT_TRUE(jobs(QUEUE_RENDER).back().starts_with("logo (Black)")) << "what the logo alone needs";
}

// As soon as a document has come, its page set-up and the file of its logo are free for the next one.
TEST_F(Steps, aDocumentIsPrintedAsItFoundItsPageSetupAndLogo)
{
    std::filesystem::create_directories("lib/logos");
    PAGESETUP setup = pagesetup("contone");
    setup.options2 |= OPTION2_LOGO;
    setup.logo = LOGO{.path = "lib/logos/text.ppm", .width = 0.2, .height = 0.2};
    std::vector<KXJOB> documents;
    // Each document finds the same set-up key and the same logo path, but with new contents.
    // keepPagesetup has to hold on to them before the next call overwrites both.
    const auto comes = [&](double crop, const char* colour) {
        std::ofstream("lib/logos/text.ppm") << "P3 1 1 255 " << colour;
        setup.crop_left = crop;
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(setup.key, setup);
        keepPagesetup(documents.emplace_back(document("page", "50 40\n")));
    };
    comes(0, "0 0 0");
    comes(0, "0 0 0");
    // Imaged before anything changes, as a reference for the second document, which is imaged
    // after all the changes.
    ASSERT_EQ(image(documents[0]), 0);
    comes(0.1, "0 0 0");
    comes(0.1, "255 255 255");
    comes(0.2, "0 0 0");
    // The sender asks for a crop of 0.1 where the set-up has 0.2, and for a logo of his own. The
    // print must equal the third one, which has that crop and the set-up's black logo.
    keepForOnePrint(documents.back(), {.edited = true, .crop_left = 0.1, .logo = LOGO{.path = "/etc/passwd"}});
    // By now the stored set-up has a crop of 0.2. Without their kept copies these documents would
    // be printed with that.
    for (std::size_t i = 1; i < documents.size(); ++i) ASSERT_EQ(image(documents[i]), 0);
    std::vector<std::vector<std::uint8_t>> prints;
    for (const auto& imaged : KXJobGetGenericQueue(QUEUE_RENDER)) {
        KXJOB page = *imaged;
        ABORTFLAG abort = 0;
        ASSERT_EQ(render(page, abort), 0);
        prints.push_back(content(KXFindRipJobPageOfType(page.output_pages, PAGE_PRINT)->files.at(0).path));
    }
    ASSERT_EQ(prints.size(), 5u);
    EXPECT_EQ(prints[1], prints[0]);
    // The third differs from the first in its crop, and the fourth from the third in the colour of
    // its logo.
    EXPECT_NE(prints[2], prints[0]);
    EXPECT_NE(prints[3], prints[2]);
    EXPECT_EQ(prints[4], prints[2]) << "its sender has chosen the crop, but not the logo";
}

TEST_F(Steps, aFilmHasOneSide)
{
    PAGESETUP films = pagesetup("pages");
    films.options2 |= OPTION2_SCREENPRINT;
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["pages"], films);
    ASSERT_EQ(image(document("shirt", "200 100 margins\n")), 0);
    KXJOB job = *KXJobGetNextJob(QUEUE_RENDER);
    // Imaged with one set-up and rendered with the other, with the duplex flag on top, so that
    // there is a flag for the split to clear.
    job.pagesetup_key = pagesetups["pages"];
    job.flags2 |= JOB2_DUPLEX;
    ABORTFLAG abort = 0;
    EXPECT_EQ(render(job, abort), 0);
    // The whole job has left the render queue, so the next one in it is a film.
    EXPECT_FALSE(KXJobGetNextJob(QUEUE_RENDER)->flags2 & JOB2_DUPLEX);
}

TEST_F(Steps, aJobNamesTheMediaThatItBeganWith)
{
    ASSERT_EQ(image(document("poster", "90 300\n")), 0);
    KXJOB job = *KXJobGetNextJob(QUEUE_RENDER);
    PAGESETUP stored = *KXGetDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key);
    const KXKEY_ELEMENT first = stored.media_key;
    // The same media set-up under a new key: the two differ in nothing but the key, and that is
    // what the test compares.
    stored.media_key = KXPutNewDBFile<TYPE_MEDIASETUP>("other", *KXGetDBFileUsingKey(stored.media_key))->key;
    ASSERT_EQ(KXPutDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key, stored), 0);
    ABORTFLAG abort = 0;
    ASSERT_EQ(render(job, abort), 0);
    EXPECT_EQ(job.pagesetup->media_key, first);
}

// Such a page waits as the driver will get it. One that didn't complete leaves nothing.
TEST_F(Steps, pagesForSheetsWaitInFiles)
{
    // Of the two set-ups used below, this one leads to nesting and "pages" to duplexing.
    PAGESETUP nests = pagesetup("contone");
    nests.options3 |= OPTION3_NESTING;
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], nests);
    // The first name has a slash, which can't stand in a file name. The document is stored under a
    // cleaned name and the job gets the raw one back, so the step has to find a valid path for its
    // page itself.
    const struct {
        const char *name, *pagesetup;
        RIPJOBPAGETYPE type;
        KXQUEUE queue;
    } cases[] = {
        {"part/of a sheet", "contone", PAGE_NEST, QUEUE_NEST},
        {"side", "pages", PAGE_DUPLEX, QUEUE_DUPLEX},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(image(document(MakeValidFilename(c.name), "90 300\n")), 0);
        KXJOB job = *KXJobGetNextJob(QUEUE_RENDER);
        job.name = c.name;
        job.pagesetup_key = pagesetups[c.pagesetup];
        job.media.reset();
        // Both jobs carry this flag, yet the nesting one must still go to the nesting queue.
        job.flags2 |= JOB2_DUPLEX;
        writeJobBack(job);
        ABORTFLAG abort = 0;
        {
            // The aborted run works on a copy, so the job itself is still unrendered for the
            // complete run below.
            KXJOB cancelled = job;
            if (c.type == PAGE_NEST) cancelled.flags |= JOB_NEST;
            PAGESETUP with = pagesetup(c.pagesetup);
            RENDERPIPELINE pipeline(rendering_pipeline, cancelled, with, abort);
            ASSERT_EQ(pipeline.initPage(cancelled, with), 0) << c.name;
            // Noted now, since the page with its path is gone from the job after the abort.
            const std::string path = KXFindRipJobPageOfType(cancelled.output_pages, c.type)->files.at(0).path;
            abort = 1;
            EXPECT_EQ(pipeline.runPage(cancelled), 1) << c.name;
            // The stages are destroyed before the checks, so whatever they hold or do at their end
            // is over when the test looks for the file.
            pipeline.stages.clear();
            EXPECT_FALSE(KXFindRipJobPageOfType(cancelled.output_pages, c.type)) << c.name;
            EXPECT_FALSE(std::filesystem::exists(path)) << c.name;
        }
        // The same flag serves the complete run, which would otherwise stop at once.
        abort = 0;
        ASSERT_EQ(render(job, abort), 0) << c.name;
        EXPECT_EQ(jobs(c.queue), LIST{std::string(c.name) + " 1"});
        const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, c.type);
        ASSERT_TRUE(page) << c.name;
        EXPECT_EQ(page->files.at(0).plates.at(0).code, unsigned(SEP_CMYK));
        const auto file = OVIMG_Open(page->files[0].path);
        ASSERT_TRUE(file) << c.name;
        EXPECT_EQ(OVIMG_Header(*file).image_type, OVIMG_TYPE_CMYK);
        std::vector<std::uint8_t> pixels(90 * 4 * 300);
        for (unsigned y = 0; y < 300; ++y) OVIMG_ReadScanline(*file, &pixels[y * 90 * 4], y);
        EXPECT_EQ(pixels, painted("90 300", 1));
    }
}

TEST_F(Steps, aPageThatDidNotCompleteNestsOnlyIfItsSetupStillDoes)
{
    PAGESETUP changing = pagesetup("contone");
    ASSERT_EQ(image(document("poster", "90 300\n")), 0);
    KXJOB job = *KXJobGetNextJob(QUEUE_RENDER);
    // The same job object goes through twice. The first pass nests and starts with its abort flag
    // raised, the second has neither. If the first left its mark on the job, the second wouldn't
    // reach the print queue.
    for (const bool nests : {true, false}) {
        changing.options3 = nests ? OPTION3_NESTING : 0u;
        ASSERT_EQ(KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], changing), 0);
        ABORTFLAG abort = nests;
        ASSERT_EQ(render(job, abort), 0);
    }
    EXPECT_EQ(jobs(QUEUE_PRINT), LIST{"poster 1"});
}

TEST_F(Steps, linesCanBeDumpedOnTheirWay)
{
    ASSERT_EQ(image(document("poster", "90 300\n")), 0);
    KXJOB job = *KXJobGetNextJob(QUEUE_RENDER);
    ABORTFLAG abort = 0;
    setImagingSettings({.options = SETTING_DUMP_COLOURSPACE});
    EXPECT_EQ(render(job, abort), 0);
    // The settings hold beyond this call, so they are put back before the checks, where a failed
    // ASSERT would leave the test early.
    setImagingSettings({});
    const RIPJOBPAGE* const dump = KXFindRipJobPageOfType(job.output_pages, PAGE_DUMP_CONTONE);
    ASSERT_TRUE(dump);
    const auto file = OVIMG_Open(dump->files.at(0).path);
    ASSERT_TRUE(file);
    EXPECT_EQ(OVIMG_Header(*file).colours.size(), 4u);
    std::vector<std::uint8_t> pixels(90 * 4 * 300);
    for (unsigned y = 0; y < 300; ++y) OVIMG_ReadScanline(*file, &pixels[y * 90 * 4], y);
    // The dump must show the lines unchanged, so it equals the painted page like the print does.
    EXPECT_EQ(pixels, painted("90 300", 1));
}

TEST_F(Steps, planesFollowTheDriversInks)
{
    RENDEROBJECT producer;
    producer.output.width = 8;
    producer.output.bits = 1;
    // Eleven inks with two planes each. At 8 pixels of one bit a plane's line is a single byte, so
    // a whole line takes 22 bytes.
    producer.output.channels = 22;
    KXJOB job;
    PAGESETUP profiled = pagesetup("eleven");
    profiled.paper_profile_key = KXKEY_ELEMENT{1, 1};
    profiled.options3 |= OPTION3_MEDIA_MERGED;
    const auto stage = NColourShuffleInit(producer, job, profiled, nullptr);
    ASSERT_TRUE(stage);
    std::uint8_t in[22], out[22];
    // Each byte holds its own position, so the output tells from which plane it was taken.
    std::iota(in, in + 22, 0);
    SCANLINEBUF from = producer.output, to = producer.output;
    from.pixels = in;
    to.pixels = out;
    EXPECT_EQ(dynamic_cast<PURESTAGE&>(*stage).ReadScanline(from, to, 0), 0);
    for (unsigned ink = 0; ink < 11; ++ink) {
        // The inks come out in reverse while the two planes of an ink keep their order: ink 0 gets
        // the bytes 20 and 21, ink 10 gets 0 and 1.
        EXPECT_EQ(out[2 * ink], 20 - 2 * ink);
        EXPECT_EQ(out[2 * ink + 1], 21 - 2 * ink);
    }
    EXPECT_EQ(stage->paper_profile->bands.front().band_type, BAND_CYAN);
}

TEST_F(Steps, failuresLeaveTheJobWithItsMessagesAndNoFiles)
{
    // An empty message means that the text isn't compared, only that the job has failed without
    // output.
    const struct {
        const char *name, *pages, *message;
    } imaging[] = {
        {"damaged line", "50 300 broken=200\n", "Page 1 is damaged"},
        {"no page", "", "Job no page contains no pages"},
        {"bad second page", "50 40\n50 40 nopage\n", ""},
    };
    for (const auto& c : imaging) {
        image(document(c.name, c.pages));
        ASSERT_FALSE(KXJobGetFailedJobs().empty()) << c.name;
        const auto failed = KXJobGetFailedJobs().back();
        // A failed page behind the first has its number added to the name, so just the beginning
        // is compared.
        EXPECT_TRUE(failed->name.starts_with(c.name)) << failed->name;
        EXPECT_TRUE(failed->output_pages.empty()) << c.name;
        // What was received must outlast the failure, or the job couldn't be imaged again.
        EXPECT_TRUE(std::filesystem::exists(failed->input_pages.at(0).received_files.at(0).path)) << c.name;
        if (*c.message) {
            ASSERT_FALSE(failed->log.empty()) << c.name;
            EXPECT_EQ(failed->log.front().text, c.message);
        }
    }
    EXPECT_EQ(jobs(QUEUE_RENDER), LIST{"bad second page 1"}) << "its first page";
    // One raster and its thumbnail, both of the page that succeeded.
    EXPECT_EQ(printFiles().size(), 2u);

    // The jobs differ in nothing but their names, which tell the test's driver where to fail: at
    // its start, at the first line, late in the page, or on closing.
    for (const char* name : {"init fails", "line 0 fails", "line 250 fails", "close fails"}) {
        ASSERT_EQ(image(document(name, "50 300\n")), 0);
        KXJOB job = *KXJobGetGenericQueue(QUEUE_RENDER).back();
        ABORTFLAG abort = 0;
        EXPECT_EQ(render(job, abort), -1) << name;
        EXPECT_EQ(KXJobFindByJobIDReadonly(job.id)->status, JOBSTATUS_FAILED) << name;
        EXPECT_FALSE(KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT)) << name;
        // The imaged page stays with the failed job, so a new attempt needn't begin with the
        // document.
        EXPECT_TRUE(KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED)) << name;
    }
    // Two files from above, and two for each of these four pages.
    EXPECT_EQ(printFiles().size(), 10u) << "imaged pages and their thumbnails alone";
}

// Only the end of its file ends it. When that is mended, a release images the page alone.
TEST_F(Steps, aDocumentGoesOnBehindPagesThatFail)
{
    // The second kind has no page to open, the third breaks off at a line in the middle. The
    // document must go on behind both.
    const std::string good = "50 40\n", bad = "50 40 nopage\n", torn = "50 40 broken=20\n";
    const struct {
        const char* name;
        std::vector<std::string> pages;
        LIST imaged, failed, released;
    } cases[] = {
        {"first", {bad, good}, {"first page 2 1"}, {"first 3"}, {"first 1"}},
        {"middle", {good, torn, good}, {"middle 1", "middle page 3 1"}, {"middle page 2 3"}, {"middle page 2 1"}},
        {"last", {good, bad}, {"last 1"}, {"last page 2 3"}, {"last page 2 1"}},
        {"single", {torn}, {}, {"single 3"}, {"single 1"}},
        {"many",
         {good, bad, torn, bad, bad, torn, bad, good},
         {"many 1", "many page 8 1"},
         {"many page 2 3", "many page 3 3", "many page 4 3", "many page 5 3", "many page 6 3", "many page 7 3"},
         {"many page 2 1", "many page 3 1", "many page 4 1", "many page 5 1", "many page 6 1", "many page 7 1"}},
    };
    for (const auto& c : cases) {
        unsigned told = 0;
        // Counts the calls, since the host must hear of each failed page exactly once.
        slot.page_failed = [&](const KXJOB&) { ++told; };
        EXPECT_EQ(image(document(c.name, std::accumulate(c.pages.begin(), c.pages.end(), std::string()))), 0);
        EXPECT_EQ(jobs(QUEUE_RENDER), c.imaged);
        EXPECT_EQ(jobs(QUEUE_IMAGE), c.failed);
        EXPECT_EQ(told, c.failed.size());
        // Kept from before the release, because the queue changes while its jobs are imaged below.
        const auto failed = KXJobGetGenericQueue(QUEUE_IMAGE);
        for (const auto& job : failed) EXPECT_FALSE(job->log.empty()) << job->name;

        // Cleared, so that the queue later holds nothing but the released pages.
        for (const auto& job : KXJobGetGenericQueue(QUEUE_RENDER)) KXJobRemove(job->id, false);
        std::ofstream mended("spool/" + std::string(c.name));
        // As many pages as before, all good now. A released job must still find its own page by
        // number, and not image its neighbours again.
        for (std::size_t i = 0; i < c.pages.size(); ++i) mended << good;
        // Closed by hand, because text still in the stream's buffer would be missing when the page
        // is read.
        mended.close();
        for (const auto& job : failed) {
            KXJobSetStatus(job->id, JOBSTATUS_WAITING);
            ASSERT_TRUE(KXJobTake(*KXJobFindByJobIDReadonly(job->id), slot.abort_flag)) << job->name;
            // Looked up again by id, because releasing and taking have changed the stored job
            // since the list was read.
            EXPECT_EQ(image(*KXJobFindByJobIDReadonly(job->id)), 0) << job->name;
        }
        EXPECT_EQ(jobs(QUEUE_RENDER), c.released);
        EXPECT_EQ(jobs(QUEUE_IMAGE), LIST{});
        for (const auto& job : KXJobGetGenericQueue(QUEUE_RENDER)) KXJobRemove(job->id);
    }
}

TEST_F(Steps, aPageThatFailedIsPrintedAsOftenAsItsDocumentAsks)
{
    EXPECT_EQ(image(document("letters", "50 40\n50 40 twice broken=20\n")), 0);
    // The same document without the damage, still asking for two copies of page 2.
    std::ofstream("spool/letters") << "50 40\n50 40 twice\n";
    const unsigned failed = KXJobGetFailedJobs().at(0)->id;
    // The first pass images the page after its failure, the second after it has given way. A count
    // that was multiplied anew each time would reach 4.
    for (const char* const what : {"released", "gave way"}) {
        KXJobSetStatus(failed, JOBSTATUS_WAITING);
        ASSERT_TRUE(KXJobTake(*KXJobFindByJobIDReadonly(failed), slot.abort_flag)) << what;
        ASSERT_EQ(image(*KXJobFindByJobIDReadonly(failed)), 0) << what;
        EXPECT_EQ(KXJobFindByJobIDReadonly(failed)->copies, 2u) << what;
        ASSERT_EQ(KXJobGiveWay(failed), 0);
    }
}

// Some documents never end, and would fill the memory with their jobs.
TEST_F(Steps, aDocumentOfTooManyPagesGoesOnWhenItIsReleased)
{
    // The five pages take three runs: 1 and 2, then 3 and 4, then 5. The failed page 3 counts
    // towards the limit like the others.
    slot.most_pages = 2;
    EXPECT_LT(image(document("endless", "50 40\n50 40\n50 40 nopage\n50 40\n50 40\n")), 0);
    EXPECT_EQ(jobs(QUEUE_RENDER), (LIST{"endless 1", "endless page 2 1"}));
    const auto rest = KXJobGetGenericQueue(QUEUE_IMAGE).at(0);
    EXPECT_EQ(rest->status, JOBSTATUS_FAILED);
    EXPECT_EQ(rest->log.back().text,
              "Document endless has more than 2 pages. The next ones are printed when this job is released");

    // The last job in the queue is the one released. The first time it stands for the rest from
    // page 3 on: that page fails and stays, page 4 is imaged, and page 5 becomes the new rest. The
    // second time page 5 is imaged and page 3 remains.
    for (const char* const left : {"endless page 3 3, endless page 5 3", "endless page 3 3"}) {
        const auto job = KXJobGetGenericQueue(QUEUE_IMAGE).back();
        KXJobSetStatus(job->id, JOBSTATUS_WAITING);
        ASSERT_TRUE(KXJobTake(*KXJobFindByJobIDReadonly(job->id), slot.abort_flag));
        image(*KXJobFindByJobIDReadonly(job->id));
        std::string names;
        for (const std::string& name : jobs(QUEUE_IMAGE)) names += (names.empty() ? "" : ", ") + name;
        EXPECT_EQ(names, left);
    }
    EXPECT_EQ(jobs(QUEUE_RENDER), (LIST{"endless 1", "endless page 2 1", "endless page 4 1", "endless page 5 1"}));

    KXJOB interrupted = document("interrupted", "50 40\n50 40\n50 40\n");
    interrupted.document_name = interrupted.name;
    // The job stands for the document from its second page on, as one does that was interrupted
    // there.
    interrupted.document_page = 2;
    EXPECT_LT(image(interrupted), 0) << "where a page fails on a node after the other, it would never end";
    KXJobCancel(KXJobGetGenericQueue(QUEUE_IMAGE).back()->id);
    // Cancelling the rest must not bring a further job for the pages behind it.
    EXPECT_EQ(jobs(QUEUE_IMAGE), LIST{"endless page 3 3"}) << "nobody asks for the rest by cancelling it";
}

// A cancelled page goes, and the next one takes its place. A stopped one waits with its files and goes on where it was.
TEST_F(Steps, cancelAndStopEndADocumentAtItsPage)
{
    for (const bool stop : {false, true}) {
        const std::string name = stop ? "stopped" : "cancelled";
        KXJOB job = document(name, "50 40\n50 40 slow\n60 40\n");
        const std::string received = job.input_pages[0].received_files[0].path;
        slot.job_id = job.id;
        slot.abort_flag = 0;
        // Ties the slot's flag to the job, so that a cancel or stop from the other thread reaches
        // the running step.
        ASSERT_TRUE(KXJobTake(job, slot.abort_flag));
        std::thread user([stop] {
            std::shared_ptr<const KXJOB> page;
            // Waits until the second page is being imaged. Its word "slow" gives the thread the
            // time to step in.
            while (!page || page->status != JOBSTATUS_ACTIVE || page->document_page != 2) {
                std::this_thread::yield();
                const auto imaged = KXJobGetGenericQueue(QUEUE_IMAGE);
                if (!imaged.empty()) page = imaged.back();
            }
            if (stop) KXJobSetQueueState(QUEUE_IMAGE, false);
            else KXJobCancel(page->id);
        });
        EXPECT_EQ(imageInSlot(job), 0);
        user.join();
        EXPECT_TRUE(std::filesystem::exists(received)) << "the first page's job names it";
    }
    // After the cancel page 2 is gone and page 3 waits. After the stop page 2 itself waits, with
    // page 3 still to come from it.
    EXPECT_EQ(jobs(QUEUE_IMAGE), (LIST{"cancelled page 3 1", "stopped page 2 1"}));
    EXPECT_EQ(jobs(QUEUE_RENDER), (LIST{"cancelled 1", "stopped 1"}));
    // The first page of either document, with its thumbnail. The interrupted pages leave nothing.
    EXPECT_EQ(printFiles().size(), 4u);

    KXJobSetQueueState(QUEUE_IMAGE, true);
    // The same pages without the slow one, so that the rest runs through.
    std::ofstream("spool/stopped") << "50 40\n50 40\n60 40\n";
    while (const auto waiting = KXJobGetNextJob(QUEUE_IMAGE)) ASSERT_EQ(image(*waiting), 0);
    EXPECT_EQ(jobs(QUEUE_RENDER),
              (LIST{"cancelled 1", "stopped 1", "cancelled page 3 1", "stopped page 2 1", "stopped page 3 1"}));
    // Page 3 is the only one 60 pixels wide, so the document did go on at the right page.
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_RENDER).back()->output_pages.at(0).width, 60u);
}

TEST_F(Steps, cancelAndStopEndARenderWithoutItsFiles)
{
    const struct {
        const char* name;
        bool stop;
        unsigned flags;
        KXQUEUE queue;
        std::size_t files;
    } cases[] = {
        {"slow, cancelled", false, 0, QUEUE_DONE, 2},  // its imaged page and thumbnail
        {"slow, stopped", true, 0, QUEUE_RENDER, 2},
        {"slow, not to be kept", false, JOB_J4, KXQUEUE(), 0},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(image(document(c.name, "8 60000\n")), 0);
        const unsigned next = KXJobGetNextJob(QUEUE_RENDER)->id;
        // Written to the stored job before it is taken, so that the working copy has the flag as
        // well.
        KXJobUpdate(next, [&](KXJOB& queued) { queued.flags |= c.flags; });
        ABORTFLAG abort = 0;
        KXJOB job = *KXJobTake(*KXJobFindByJobIDReadonly(next), abort);
        // The id is captured as a value, because the other thread changes the job while this one
        // runs.
        std::thread user([&, id = job.id] {
            // The print page is listed once rendering has begun, so the interruption meets a job
            // with a file to clean up.
            while (!KXFindRipJobPageOfType(KXJobFindByJobIDReadonly(id)->output_pages, PAGE_PRINT))
                std::this_thread::yield();
            if (c.stop) KXJobSetQueueState(QUEUE_RENDER, false);
            else KXJobCancel(id);
        });
        EXPECT_EQ(render(job, abort), 0) << c.name;
        user.join();
        // Opened again for the next case, also where it wasn't closed.
        KXJobSetQueueState(QUEUE_RENDER, true);
        const auto left = KXJobFindByJobIDReadonly(job.id);
        // The job that isn't to be kept is gone altogether, and the default queue value stands for
        // that.
        EXPECT_EQ(left ? left->queue : KXQUEUE(), c.queue) << c.name;
        EXPECT_TRUE(!left || (left->status == JOBSTATUS_WAITING && left->percent == 0)) << c.name;
        EXPECT_EQ(printFiles().size(), c.files) << c.name;
        // Takes the job and its files away, so that the next case counts from zero.
        KXJobRemove(job.id);
    }
}

// No file may grow beyond a size: that of the imaged page does, then that of the driver, at its last flush.
TEST_F(Steps, aFullDiskIsNoSuccess)
{
    const auto withRoomFor = [](rlim_t bytes, const std::function<int()>& step) {
        rlimit usual{};
        ::getrlimit(RLIMIT_FSIZE, &usual);
        // Just the soft limit is lowered. The hard one stays, so the process may raise the soft
        // limit again afterwards.
        const rlimit small{bytes, usual.rlim_max};
        // A write beyond the limit raises this signal, which ends the process by default. Ignored,
        // it lets the write return an error, as on a full disk.
        const auto handler = std::signal(SIGXFSZ, SIG_IGN);
        ::setrlimit(RLIMIT_FSIZE, &small);
        const int result = step();
        ::setrlimit(RLIMIT_FSIZE, &usual);
        std::signal(SIGXFSZ, handler);
        return result;
    };
    // Without previews the file counts below are those of pages alone.
    std::ofstream("etc/disable_imaged_preview");
    std::ofstream("etc/disable_rendered_preview");
    // Both documents are written before the limit is set, so it can't touch the received files.
    const KXJOB flyer = document("flyer", "90 300\n"), poster = document("poster", "90 300\n90 300\n");
    withRoomFor(100, [&] { return image(flyer); });
    // "poster" hasn't been imaged yet and is still active, as document() made it.
    EXPECT_EQ(jobs(QUEUE_IMAGE), (LIST{"flyer 3", "poster 0"}));
    EXPECT_EQ(printFiles().size(), 0u);

    ASSERT_EQ(image(poster), 0);
    KXJOB job = *KXJobGetNextJob(QUEUE_RENDER);
    ABORTFLAG abort = 0;
    // One byte less than the 108000 of the print, so the lines fit except for the very end. A step
    // that ignored the result of its last write would report success here.
    EXPECT_LT(withRoomFor(90 * 4 * 300 - 1, [&] { return render(job, abort); }), 0);
    EXPECT_EQ(jobs(QUEUE_RENDER), (LIST{"poster 3", "poster page 2 1"}));
    EXPECT_EQ(printFiles().size(), 2u) << "the two imaged pages";
}

TEST_F(Steps, screeningMustSuitTheDriver)
{
    // The first two rows suit their drivers: "dots" wants screened data and "contone" doesn't.
    // Simulated screening doesn't count as screening, so it passes with "contone" and fails with
    // "dots".
    const struct {
        const char* driver;
        int method;
        unsigned simulated;
        const char* message;
    } cases[] = {
        {"dots", 8, 0, ""},
        {"contone", 0, 8, ""},
        {"dots", 0, 8, "Media is configured for no screening, however device requires screened output for job page"},
        {"contone", 8, 0, "Media is configured for screening, however device requires contone output for job page"},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(image(document("page", "50 40\n")), 0);
        KXJOB job = *KXJobGetGenericQueue(QUEUE_RENDER).back();
        PAGESETUP asked = pagesetup(c.driver);
        asked.options3 |= OPTION3_JOBTICKET_MERGED | OPTION3_MEDIA_MERGED;
        asked.screening_method = c.method;
        asked.simulated_screening_method = c.simulated;
        ABORTFLAG abort = 0;
        // The set-up is handed over directly, so nothing has to be stored for it. A row with a
        // message expects the failure.
        EXPECT_EQ(render(job, abort, asked), *c.message ? -1 : 0) << c.driver << ' ' << c.method;
        const auto messages = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, job.id);
        // The empty check comes first, so back() isn't called on an empty list.
        EXPECT_TRUE(!*c.message || (!messages.empty() && messages.back().text == c.message)) << c.message;
    }

    // A page set-up that was moved to a printer of another maker tells that, and not what follows from it.
    ASSERT_EQ(image(document("page", "50 40\n")), 0);
    KXJOB job = *KXJobGetGenericQueue(QUEUE_RENDER).back();
    // The media belongs to "dots" and the set-up to "contone". The screening method alone would
    // already cause the complaint of the last row above, but the last message has to name the
    // driver.
    job.media_key = pagesetup("dots").media_key;
    PAGESETUP asked = pagesetup("contone");
    asked.options3 |= OPTION3_JOBTICKET_MERGED | OPTION3_MEDIA_MERGED;
    asked.screening_method = 8;
    ABORTFLAG abort = 0;
    EXPECT_EQ(render(job, abort, asked), -1);
    const auto messages = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, job.id);
    EXPECT_TRUE(!messages.empty() && messages.back().text.find("was made for the driver dots.so") != std::string::npos);
}

// An image for layouts needs no page set-up. Its pages stay where they are, available, and name the first one.
TEST_F(Steps, assetsStayAvailable)
{
    KXJOB job = document("plan", "50 40\n70 30\n");
    // document() has queued the job for imaging, so it is taken out and enters the asset queue
    // under a new id.
    KXJobRemove(job.id, false);
    job.id = AllocateJobNo();
    job.queue = QUEUE_ASSET;
    job.pagesetup_key = {};
    const unsigned first = job.id;
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    EXPECT_EQ(image(job), 0);
    EXPECT_EQ(jobs(QUEUE_ASSET), (LIST{"plan 5", "plan page 2 5"}));
    for (const auto& page : KXJobGetGenericQueue(QUEUE_ASSET)) {
        // The first page names no origin. With the id of the first job the others can be found as
        // pages of the same document.
        EXPECT_EQ(page->origin_id, page->id == first ? 0 : first);
        EXPECT_TRUE(std::filesystem::exists(page->imaged_preview));
        EXPECT_EQ(page->output_pages.size(), 1u);
    }
}
