// Checks that a job has a chart that can be measured, and has an output driver write the label
// with the results into a print file. INLINELABEL::make draws the picture first, because its size
// decides that of the page. print() then creates the page, sends it to the driver line by line and
// closes its files. The page stays in page_ afterwards, since the print file lasts only as long as
// it does; another print() replaces it.
#define KX_LOG_SOURCE "spectroproofer"
#include "libs/libovserver/inline_label.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/paperprofile.h"

#include <algorithm>

namespace {

constexpr int RELATIVE_COLORIMETRIC = 1;

// The pointer leads into the job's own list of pages, so it holds only while that list is
// unchanged.
RIPJOBPAGE* firstPage(KXJOB& job, RIPJOBPAGETYPE type)
{
    const auto page = std::ranges::find(job.output_pages, type, &RIPJOBPAGE::type);
    return page == job.output_pages.end() ? nullptr : &*page;
}

bool hasResolution(const RIPJOBPAGE& page) { return page.x_resolution > 0 && page.y_resolution > 0; }

}  // namespace

std::optional<CHARTPAGES> findChartPages(KXJOB& job)
{
    RIPJOBPAGE* const chart = firstPage(job, PAGE_CALCHECK);
    const RIPJOBPAGE* const print = firstPage(job, PAGE_PRINT);
    const char* const name = job.name.c_str();
    // The order matters: each test relies on the ones before it for pointers that aren't null and
    // lists that aren't empty. Only the first failure is logged.
    if (!chart || !chart->calcheck_chart || chart->calcheck_chart->patches.empty())
        KXLOG(LOG_LEVEL_ERROR, "Job %s does not contain a Spectroproofer chart to measure", name);
    else if (chart->calcheck_chart->patches_per_row == 0 || !hasResolution(*chart))
        KXLOG(LOG_LEVEL_ERROR, "Job %s contains a malformed Calcheck chart", name);
    else if (!print || print->files.empty() || print->files.front().path.empty())
        KXLOG(LOG_LEVEL_ERROR, "Job %s does not contain any print data", name);
    else if (!hasResolution(*print)) KXLOG(LOG_LEVEL_ERROR, "Job %s has an unfofigured print resolution", name);
    else return CHARTPAGES{*chart, *print};
    return std::nullopt;
}

void notePrintedPage(KXJOB& job)
{
    if (!isCalcheckChart(job)) KXJobCopyPrinted(job);
}

bool takesInlineLabel(const KXJOB& job) { return !(job.flags & JOB_NO_INLINE_LABEL); }

std::optional<INLINELABEL> INLINELABEL::make(const KXJOB& job, const RIPJOBPAGE& chart_page)
{
    // The picture below is made from the first result and the page setup, so both must exist.
    if (!job.pagesetup || !chart_page.calcheck_chart || chart_page.calcheck_results.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "NULL pointer");
        return std::nullopt;
    }
    auto picture = CheckchartLabelInit(*chart_page.calcheck_chart, chart_page.calcheck_results.front(), *job.pagesetup,
                                       chart_page.x_resolution, chart_page.y_resolution);
    if (!picture) KXLOG(LOG_LEVEL_ERROR, "Cannot initialise Calcheck label");
    else if (picture->width() == 0 || picture->height() == 0) KXLOG(LOG_LEVEL_ERROR, "Cannot get Calcheck label size");
    else return INLINELABEL(job, chart_page, std::move(picture));
    return std::nullopt;
}

std::string INLINELABEL::print(const LABELDRIVER& driver, unsigned x, unsigned blank_lines)
{
    page_ = createPage(driver, x, blank_lines);
    if (!page_) return {};
    const bool begun = driver.init(*page_) == 0;
    if (!begun) KXLOG(LOG_LEVEL_ERROR, "printer plugin failed to initialise");
    // Stops at the first failure: close is called only after every line has been written.
    bool written = begun && writeLines(driver, x) == 0 && driver.close(*page_) == 0;
    // Runs after a failure, too, if the driver has left private data. The exchange clears the
    // pointer first, so nothing can use or free that data a second time.
    if (page_->private_data) driver.cleanup(std::exchange(page_->private_data, nullptr));
    for (KXFILE& file : page_->files) {
        // Buffered data may reach the disk only on closing, so a full disk can show up here and
        // must still turn the result into a failure.
        if (!file || KX_fclose(file) == 0) continue;
        KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
        written = false;
    }
    if (written && !page_->file_names.empty()) return page_->file_names.front();
    // Drops the page of a failed print at once, and its file with it.
    page_.reset();
    return {};
}

std::unique_ptr<OutputDriverObject> INLINELABEL::createPage(const LABELDRIVER& driver, unsigned x,
                                                            unsigned blank_lines) const
{
    const PAGESETUP& pagesetup = *job_.pagesetup;
    PAGESETUP for_profile = pagesetup;
    // Changes only the copy used to look up the profile; the page itself is created with the job's
    // own setup.
    if (pagesetup.colourspace == CS_NCOLOUR) for_profile.paper_profile_key = {};
    const std::optional<PAPERPROFILE> profile = driver.paper_profile(for_profile);
    if (!profile || profile->bands.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to fetch paperprofile");
        return nullptr;
    }
    // A copy, so that the label's name and flags don't get into the job being printed.
    KXJOB job = job_;
    job.name = "Calcheck inline label";
    job.source.clear();
    job.user.clear();
    job.flags &= ~JOB_ICC_TARGET;
    auto page = CreateOutputDriverObject(*profile, pagesetup, job, x + picture_->width(), height() + blank_lines,
                                         pagesetup.colourspace, chart_page_.x_resolution, chart_page_.y_resolution,
                                         RELATIVE_COLORIMETRIC, driver.imaging_model(), driver.extension);
    if (page) page->inline_label = true;
    else KXLOG(LOG_LEVEL_ERROR, "Failed to create driver object");
    return page;
}

int INLINELABEL::writeLines(const LABELDRIVER& driver, unsigned x)
{
    OutputDriverObject& page = *page_;
    // The search gives a negative index when the profile has no black band; the label then goes
    // into the first plane.
    const unsigned plane = std::max(findBandindexInPaperprofile(page.paper_profile, BAND_BLACK), 0);
    const unsigned bits = page.bits_per_plane[plane];
    const bool screened = bits < 8;
    // The planes of an RGB page are inks, too, when the driver's profile says so.
    const bool inks = screened || (page.colourspace != CS_GREY && page.planes != 3);
    // Decides which value means paper and which black. Four planes of 8 bits count as inks and
    // give CS_BLACK; a grey page, or one with three planes, keeps its own colour space if the
    // label is in plane 0.
    const SERVER_COLOURSPACE space = inks || plane != 0 ? CS_BLACK : page.colourspace;
    const std::uint8_t paper = fillcharFromColourspace(space);

    // The line starts out as paper in all planes. Only the label's stretch of one plane is
    // overwritten below, so the margin and the other planes stay blank.
    std::vector<std::uint8_t> grey(picture_->width()), line(page.bytes_per_line, paper);
    // Where the label starts, in bytes: with x = 100, that is 100 bytes into the plane at 8 bits
    // and 200 at 16.
    std::uint8_t* const place =
        line.data() + OutputDriverPlaneOffset(page, plane) + (screened ? x / 8 : x * (bits / 8));
    for (unsigned y = 0; y < page.height; ++y) {
        if (y < height()) {
            picture_->readLine(grey.data(), y);
            CheckchartLabelConvertScanline(place, grey.data(), picture_->width(), page.bytes_per_plane_line, space,
                                           screened, bits);
        }
        // Wipes the last label line once; the blank lines that follow reuse the same buffer.
        if (y == height()) std::ranges::fill(line, paper);
        if (driver.write_line(page, line.data()) != 0) return -1;
    }
    return 0;
}
