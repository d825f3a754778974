#include "kxlib/items/setup.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/documents.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/cut_sheet.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/resample.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/output/driver_page.h"
#include "programs/ovserver/output/render_again.h"
#include "programs/ovserver/output/sheets.h"
#include "programs/ovserver/security.h"
#include "shared/render/previews/preview.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/stages/stages.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

const RIPJOBPAGE& pageOf(const KXJOB& job) { return *KXFindRipJobPageOfType(job.output_pages, PAGE_NEST); }

bool shareSheet(const KXJOB& a, const KXJOB& b)
{
    if (!haveSameReaders(a.ownership, b.ownership)) return false;  // who may see a sheet sees all of its pages
    const RIPJOBPAGE &page = pageOf(a), &other = pageOf(b);
    const auto colourspace = [](const KXJOB& job) { return job.pagesetup ? job.pagesetup->colourspace : CS_BLACK; };
    return renderedAlike(a, b) && mediaKeyOfJob(a) == mediaKeyOfJob(b) && page.x_resolution == other.x_resolution &&
           page.y_resolution == other.y_resolution && colourspace(a) == colourspace(b) &&
           page.files[0].plates == other.files[0].plates && page.bits == other.bits &&
           (a.flags & sheet_flags) == (b.flags & sheet_flags) && isCalcheckChart(a) == isCalcheckChart(b);
}

// On a roll a sheet ends here, but not before its first page. A print that breaks off begins again with the sheet, and
// the printer waits for the whole file.
constexpr double longest_on_roll = 200;  // inches

// Pages one under the other from the left edge. Each stands there as often as it has copies.
class Sheet final : public JOINEDJOB {
public:
    // Of the size that the media set-up gives, or of the printer's cut sheet, whose margins stay free. Without either
    // it is as wide and as high as its pages, up to a length.
    explicit Sheet(const KXJOB& first)
    {
        const CUTSHEET paper = cutSheetOf(first);
        const SHEETSIZE room{paper.across.room(pageOf(first).x_resolution),
                             paper.down.room(pageOf(first).y_resolution)};
        const std::optional<SHEETSIZE> size = mediaSheetSize(first);
        fixed_ = size || (paper.across.length > 0 && paper.down.length > 0);
        if (!fixed_) {
            most_ = std::max(pageOf(first).height, pixelsOnSheet(longest_on_roll, pageOf(first).y_resolution));
            return;
        }
        width_ = std::min(room.width, size.value_or(room).width);
        height_ = most_ = std::min(room.height, size.value_or(room).height);
    }

    bool takes(const KXJOB& job) const
    {
        const RIPJOBPAGE& page = pageOf(job);
        return !fixed_ || (page.width <= width_ && page.height <= height_);
    }

    // False: the sheet is complete. Some copies, or all, may have to wait for the next one.
    bool add(const std::shared_ptr<const KXJOB>& job)
    {
        const RIPJOBPAGE& page = pageOf(*job);
        const unsigned left = std::max(1u, copiesToDo(*job));
        const unsigned fitting = std::min(left, (most_ - used_) / std::max(1u, page.height));
        if (!fitting) return false;
        sources.push_back(job);
        copies.push_back(fitting);
        used_ += fitting * page.height;
        if (!fixed_) {
            width_ = std::max(width_, page.width);
            height_ = used_;
        }
        return fitting == left && used_ < most_;
    }

    int make(KXJOB& job, ABORTFLAG& abort) override
    {
        if (!takes(*sources[0])) {
            const RIPJOBPAGE& page = pageOf(*sources[0]);
            KXLOG(LOG_LEVEL_ERROR, "Job %s has %u x %u pixels, the sheet %u x %u", sources[0]->name.c_str(), page.width,
                  page.height, width_, height_);
            return -1;
        }
        const KXEARLIERITEMS as_rendered(renderedSetups(*sources[0]));
        auto pagesetup = renderedPagesetup(*sources[0]);
        auto page = pagesetup ? DRIVERPAGE::open(*sources[0], PAGE_NEST) : nullptr;
        const auto driver = page ? renderedDriver(*sources[0], *pagesetup) : nullptr;
        if (!driver) return -1;

        RENDEROBJECT lines;
        lines.abort_flag = &abort;
        lines.output = page->format;
        lines.output.width = lines.width = width_;
        lines.height = height_;
        lines.x_resolution = page->page.x_resolution;
        lines.y_resolution = page->page.y_resolution;
        lines.colourspace = page->format.colourspace;
        lines.intent = page->page.intent;
        lines.channels = lines.colour_channels = page->format.channels;
        lines.paper_profile = paperProfileOfPlates(*driver, *pagesetup, page->format.bits, page->page.colours);
        if (!lines.paper_profile) return -1;
        // Drivers may keep the head of a sheet of charts empty. On a template's sheet, which is still to be rendered,
        // the mark would ask for a chart.
        job.flags2 |= sources[0]->flags2 & JOB2_CALCHECK_CHART;
        drawPreview(job, lines);  // first: drivers put it into their print files
        const std::unique_ptr<RENDEROBJECT> printer = printerInit(lines, job, *pagesetup, nullptr);
        if (!printer) return -1;
        if (writePages(static_cast<ORDEREDSTAGE&>(*printer), lines.output, abort) || printer->PostPage()) return -1;
        job.size = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT)->size;
        job.flags |= JOB_NEST;
        for (std::size_t i = 0; i < sources.size(); ++i) addPage(job, *sources[i], copies[i]);
        return 0;
    }

private:
    int writePages(ORDEREDSTAGE& printer, const SCANLINEBUF& format, const ABORTFLAG& abort)
    {
        const auto line = scanlinebufAlloc(format);
        SCANLINEBUF unused;
        unsigned y = 0;
        const auto write = [&](DRIVERPAGE* page) {
            if (abort) return -1;
            scanlinebufClear(*line);
            if ((page && page->read(*line)) || printer.ReadScanline(*line, unused, y)) return -1;
            reportProgress(++y, height_);
            return 0;
        };
        for (std::size_t i = 0; i < sources.size(); ++i)
            for (unsigned copy = 0; copy < copies[i]; ++copy) {
                const auto page = DRIVERPAGE::open(*sources[i], PAGE_NEST);
                if (!page) return -1;
                if (page->format.channels != format.channels || page->format.bits != format.bits) {
                    KXLOG(LOG_LEVEL_ERROR, "The page of job %s is not as it was rendered", sources[i]->name.c_str());
                    return -1;
                }
                for (unsigned n = 0; n < page->page.height; ++n)
                    if (write(page.get())) return -1;
            }
        while (y < height_)
            if (write(nullptr)) return -1;
        return 0;
    }

    // The thumbnails of the pages, at their places. A sheet without a picture is printed all the same.
    void drawPreview(KXJOB& job, const RENDEROBJECT& sheet) const
    {
        const PREVIEWSIZE size = thumbnailSize(width_, height_, sheet.x_resolution, sheet.y_resolution);
        const auto picture = scanlinebufAlloc(
            {.width = size.width, .channels = 3, .fill = 255, .colourspace = CS_RGB, .lines = size.height});
        scanlinebufClear(*picture);
        const double scale = double(size.height) / height_;
        unsigned drawn = 0, y = 0;
        for (std::size_t i = 0; i < sources.size(); ++i)
            for (unsigned copy = 0; copy < copies[i]; ++copy) {
                const RIPJOBPAGE& page = pageOf(*sources[i]);
                const unsigned top = static_cast<unsigned>(y * scale),
                               width = static_cast<unsigned>(std::lround(double(page.width) * size.width / width_));
                y += page.height;
                drawn += drawPage(*picture, sources[i]->rendered_preview, top, std::min(width, size.width),
                                  static_cast<unsigned>(y * scale) - top);
            }
        if (!drawn) return;
        for (const bool rendered : {false, true}) {
            auto file = OVIMG_Create(newThumbnail(job, rendered), thumbnailHeader(job, size, 0));
            if (!file || OVIMG_WriteScanlineSB(*file, *picture, 0) || OVIMG_Close(std::move(file)))
                KXLOG(LOG_LEVEL_WARNING, "Error occured while generating thumbnail file");
        }
    }

    static bool drawPage(const SCANLINEBUF& picture, const std::string& thumbnail, unsigned top, unsigned width,
                         unsigned height)
    {
        if (thumbnail.empty() || !width || !height) return false;  // of very many copies, most get no line
        const auto file = OVIMG_Open(thumbnail);
        if (!file) return false;
        SCANLINEBUF format = OVIMG_Format(OVIMG_Header(*file));
        const auto resampler = resampleInit({.source_width = format.width,
                                             .source_height = OVIMG_Header(*file).height,
                                             .width = width,
                                             .height = height,
                                             .format = format});
        format.width = width;
        const auto line = scanlinebufAlloc(format);
        SCANLINEBUF flat = format;
        flat.channels = 3;
        flat.flags = 0;
        const auto opaque = scanlinebufAlloc(flat);
        for (unsigned y = 0; resampler && y < height && top + y < picture.lines; ++y) {
            if (resampler->pull(
                    *line, [&](SCANLINEBUF& to, unsigned number) { return OVIMG_ReadScanlineSB(*file, to, number); }))
                return false;
            scanlinebufClear(*opaque);
            if (scanlinebufHaveAlpha(*line) ? scanlinebufCompose(*opaque, *line) : scanlinebufCopy(*opaque, *line))
                return false;
            const SCANLINEBUF to = picture.line(top + y);
            for (unsigned channel = 0; channel < 3; ++channel)
                std::copy_n(opaque->plane(channel), width, to.plane(channel));
        }
        return true;
    }

    bool fixed_ = false;
    unsigned width_ = 0, height_ = 0, used_ = 0, most_ = 0;  // pixels; `most_`: that may be used of the height
};

}  // namespace

unsigned pixelsOnSheet(double inches, double resolution)
{
    const double pixels = inches * resolution + 0.5;
    return pixels > 0 ? static_cast<unsigned>(std::min(pixels, double{1 << 30})) : 0;
}

std::optional<SHEETSIZE> mediaSheetSize(const KXJOB& job)
{
    std::optional<MEDIASETUP> media = KXGetDBFileUsingKey(mediaKeyOfJob(job));
    if (!media && job.media) media = *job.media;  // it was removed since the page was rendered
    if (!media || !(media->sheet_width > 0) || !(media->sheet_height > 0)) return {};
    return SHEETSIZE{pixelsOnSheet(media->sheet_width, pageOf(job).x_resolution),
                     pixelsOnSheet(media->sheet_height, pageOf(job).y_resolution)};
}

std::unique_ptr<JOINEDJOB> nextSheet(int printer_id, const std::set<unsigned>& due, const HASROOM& hasRoom)
{
    if (auto sheet = nextDraxelSheet(printer_id, hasRoom)) return sheet;
    const bool lack_room = KXPagesLackRoom();
    const MISSINGPAGES missing = missingPages();  // first: a page that moves on meanwhile counts as on its way
    auto waiting = jobsWaitingFor(printer_id, QUEUE_NEST, PAGE_NEST);
    // Pages are drawn side by side and come in any order. Those behind one that is on its way wait for it, until one of
    // them is due. Then all go, or each would have a sheet of its own.
    const auto isEarly = [&](const auto& job) {
        const auto next = missing.coming.find(job->document);
        return next != missing.coming.end() && next->second->document_page < job->document_page;
    };
    std::set<unsigned> late;  // documents
    for (const auto& job : waiting)
        if (due.contains(job->id) && isEarly(job)) late.insert(job->document);
    std::erase_if(waiting, [&](const auto& job) {
        return job->draxel_frame || (isEarly(job) && !lack_room && !late.contains(job->document));
    });
    // Here, since pages that a sheet for the former paper sends back would wait for others as long once more.
    const std::set<unsigned> changed = renderForNewPaper(waiting);
    std::erase_if(waiting, [&](const auto& job) { return changed.contains(job->id); });
    std::ranges::stable_sort(waiting, {}, [](const auto& job) { return std::pair(job->document, job->document_page); });
    while (!waiting.empty()) {
        const auto first = waiting.front();
        const auto others = std::ranges::stable_partition(
            waiting, [&](const auto& job) { return job == first || shareSheet(*first, *job); });
        const std::span alike(waiting.begin(), others.begin());
        auto sheet = std::make_unique<Sheet>(*first);
        if (const auto large = std::ranges::find_if_not(alike, [&](const auto& job) { return sheet->takes(*job); });
            large != alike.end()) {
            sheet->sources = {*large};  // fits on no sheet: it fails alone
            return sheet;
        }
        const bool room_left = std::ranges::all_of(alike, [&](const auto& job) { return sheet->add(job); });
        const bool is_due = std::ranges::any_of(alike, [&](const auto& job) { return due.contains(job->id); });
        if ((!room_left || is_due || lack_room) && hasRoom(*first)) return sheet;
        waiting.erase(waiting.begin(), others.begin());
    }
    return nullptr;
}
