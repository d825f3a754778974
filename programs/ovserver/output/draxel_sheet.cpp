#include "kxlib/draw/line_source.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/cut_sheet.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/preprocess.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/output/draxel.h"
#include "programs/ovserver/output/sheets.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"
#include "shared/render/previews/preview.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ctime>
#include <map>
#include <set>

namespace {

const RIPJOBPAGE& pageOf(const KXJOB& job) { return *KXFindRipJobPageOfType(job.output_pages, PAGE_NEST); }

// A frame in one direction, in inches.
struct SPAN {
    double start, end;
    bool touches = false;
};

// What is written with few decimals touches, too: such a frame ends where the next one begins.
SPAN spanOf(const DRAXELFRAME& frame, const std::vector<DRAXELFRAME>& frames, double DRAXELFRAME::*start,
            double DRAXELFRAME::*size, double DRAXELFRAME::*side, double DRAXELFRAME::*side_size)
{
    const auto touch = [](double end, double other_start) { return std::abs(end - other_start) < 0.002; };
    SPAN span{frame.*start, frame.*start + frame.*size};
    for (const DRAXELFRAME& other : frames) {
        if (frame.*side > other.*side + other.*side_size || other.*side > frame.*side + frame.*side_size) continue;
        const bool next = touch(span.end, other.*start);
        if (next) span.end = other.*start;
        span.touches |= next || touch(other.*start + other.*size, span.start);
    }
    return span;
}

// Where a page lies in one direction: in the middle of its frame, which cuts off what hangs over. A frame without a
// size has the page's. Where frames touch, a page that is only shorter because sizes are rounded covers its frame, so
// that no paper shows between them: some of its pixels stand there twice, far from each other.
struct STRETCH {
    STRETCH(const SPAN& frame, double resolution, unsigned page)
    {
        const unsigned start = pixelsOnSheet(frame.start, resolution);
        const unsigned size = frame.end > frame.start ? pixelsOnSheet(frame.end, resolution) - start : page;
        const double rounding = frame.touches ? 1 + resolution / 72 / 2 : 0;  // a pixel and half a point
        count = std::min(size, page);
        covered = size - count <= rounding ? size : count;
        on_sheet = start + (size - covered) / 2;
        on_page = (page - count) / 2;
        frame_end = start + size;
        cuts_off = page - count > (usual_bleed + 1 / 72.) * resolution;  // many sizes are rounded to a point
        cuts_off_much = page - count > 40 / 25.4 * resolution;
    }
    unsigned on_sheet, on_page, count, covered, frame_end;  // pixels
    bool cuts_off, cuts_off_much;
};

// A frame with its page. The page's file is open only while the sheet's lines cross it.
class PLACEDPAGE {
public:
    PLACEDPAGE(const DRAXELFRAME& frame, const RIPJOBPAGE& page, const std::vector<DRAXELFRAME>& frames)
        : across(spanOf(frame, frames, &DRAXELFRAME::x, &DRAXELFRAME::width, &DRAXELFRAME::y, &DRAXELFRAME::height),
                 page.x_resolution, page.width),
          down(spanOf(frame, frames, &DRAXELFRAME::y, &DRAXELFRAME::height, &DRAXELFRAME::x, &DRAXELFRAME::width),
               page.y_resolution, page.height),
          frame_(frame), page_(page)
    {
    }

    int paint(const SCANLINEBUF& line, unsigned y)
    {
        if (y < down.on_sheet || y >= down.on_sheet + down.covered) return 0;
        if (!file_ && !open(line)) return -1;
        const unsigned row = y - down.on_sheet;
        const auto row_on_page = unsigned((2 * std::uint64_t{row} + 1) * down.count / (2 * down.covered));
        if (lines_->read(*line_, down.on_page + row_on_page)) return -1;
        const std::size_t sample = line.bytes_per_sample();
        const unsigned twice = across.covered - across.count;  // pixels
        for (unsigned plane = 0; plane < line.channels; ++plane) {
            const std::uint8_t* const from = line_->plane(plane) + across.on_page * sample;
            std::uint8_t* const to = line.plane(plane) + across.on_sheet * sample;
            for (unsigned part = 0; part <= twice; ++part) {
                const unsigned x = part * across.count / (twice + 1);
                std::copy_n(from + x * sample, (across.count - x) * sample, to + (x + part) * sample);
            }
        }
        if (row + 1 == down.covered) {
            lines_.reset();
            file_.reset();
            line_.reset();
        }
        return 0;
    }

    // While it is painted, what the frame cuts off is looked at, too. Negative films are full where a page is blank.
    void watch(bool is_negative_film)
    {
        is_watched_ = across.cuts_off || down.cuts_off;
        is_negative_film_ = is_negative_film;
    }
    bool losesInk() const { return loses_ink_; }
    // A page of another shape fills its frame on purpose, and loses only one pair of sides.
    bool isFarTooLarge() const { return across.cuts_off_much && down.cuts_off_much; }

    bool shows(const RIPJOBPAGE& page) const { return &page_ == &page; }

    // What is lost, and what to change in the template.
    std::string describeLoss() const
    {
        const double width = page_.width / page_.x_resolution, height = page_.height / page_.y_resolution,
                     shown_width = across.count / page_.x_resolution, shown_height = down.count / page_.y_resolution,
                     fitting = std::min(shown_width / width, shown_height / height), mm = 25.4;
        const bool lies_across = width <= frame_.height + usual_bleed && height <= frame_.width + usual_bleed;
        const auto scaled = [fitting](double scale) { return (scale > 0 ? scale : 1) * fitting; };
        char lost[200], help[100] = "\"rotation\": 5";
        std::snprintf(lost, sizeof lost, "of %.0f x %.0f mm only the middle is printed, %.0f x %.0f mm", width * mm,
                      height * mm, shown_width * mm, shown_height * mm);
        if (!lies_across)
            std::snprintf(help, sizeof help, "\"x_scale\": %.3g, \"y_scale\": %.3g", scaled(frame_.x_scale),
                          scaled(frame_.y_scale));
        return std::string(lost) + ". To print all of it, give its frames " + help + " (`bin/kxclient help change`)";
    }

    const STRETCH across, down;

private:
    bool open(const SCANLINEBUF& sheet)
    {
        file_ = OVIMG_Open(page_.files[0].path);
        if (!file_) return false;
        SCANLINEBUF format = OVIMG_Format(OVIMG_Header(*file_));
        line_ = scanlinebufAlloc(format);
        if (is_negative_film_) format.fill = 255;
        lines_ = readLines(format, page_.height,
                           [this](SCANLINEBUF& to, unsigned line) { return OVIMG_ReadScanlineSB(*file_, to, line); });
        if (is_watched_)
            lines_ = watchEdges(std::move(lines_), across.cuts_off ? across.on_page : 0,
                                down.cuts_off ? down.on_page : 0, across.cuts_off ? across.count : page_.width,
                                down.cuts_off ? down.count : page_.height, loses_ink_);
        if (line_->width == page_.width && line_->channels == sheet.channels && line_->bits == sheet.bits &&
            sheet.bits >= 8)
            return true;
        KXLOG(LOG_LEVEL_ERROR, "The page in %s doesn't go with the others of its sheet", page_.files[0].path.c_str());
        return false;
    }

    const DRAXELFRAME frame_;
    const RIPJOBPAGE& page_;
    bool is_watched_ = false, is_negative_film_ = false, loses_ink_ = false;
    std::unique_ptr<OVIMG> file_;
    LINESOURCEPTR lines_;  // of the file
    std::unique_ptr<SCANLINEBUF> line_;
};

// The frame jobs of one page. The job that they become is rendered from an imaged page whose colours are converted
// already.
class DraxelSheet final : public JOINEDJOB {
public:
    int make(KXJOB& job, ABORTFLAG& abort) override
    {
        const KXJOB& first = *sources[0];
        job.name = first.name;
        job.queue = QUEUE_RENDER;
        job.flags2 |= JOB2_DRAXEL_NEST;
        job.copies = copiesToDo(first);
        job.origin_id = first.origin_id;
        job.document_page = first.document_page;  // the sheets of a document are printed in their order

        RIPJOBPAGE page = pageOf(first);
        const auto model = OVIMG_Open(page.files[0].path);
        if (!model || !placePages() || !chooseSize(page)) return -1;
        page.type = PAGE_IMAGED;
        if (first.pagesetup) page.flags |= lookOf(*first.pagesetup);
        page.files[0].path = GetScratchFile(KXGetVariables()->print_dir + "/" + MakeValidFilename(job.name), ".ovg");
        if (page.files[0].path.empty()) return -1;
        job.output_pages = {page};

        OVIMGHEADER header = OVIMG_Header(*model);
        header.width = page.width;
        header.height = page.height;
        header.tiled = true;
        watchForLostInk();
        if (write(page.files[0].path, header, abort)) return -1;
        warnOfLostInk(job);
        recountJobSize(job);
        // Drivers make thumbnails of it; the sheet is printed without one all the same.
        if (job.pagesetup && KXGeneratePreview(job, *job.pagesetup) != 0) job.imaged_preview.clear();
        return 0;
    }

private:
    bool placePages()
    {
        const KXJOB& first = *sources[0];
        const auto frames = draxelFramesFor(first, first.jobticket ? *first.jobticket : JOBTICKET());
        for (const DRAXELFRAME& frame : frames) {
            const auto source = std::ranges::find_if(
                sources, [&](const auto& job) { return showPageAlike(*job->draxel_frame, frame); });
            if (source == sources.end()) {
                KXLOG(LOG_LEVEL_ERROR,
                      "Job %s has no page for one of its frames: that was cancelled, or the template has changed. "
                      "Print its file once more",
                      first.name.c_str());
                return false;
            }
            placed_.emplace_back(frame, pageOf(**source), frames);
        }
        return !placed_.empty();
    }

    // That of the media set-up; without one the sheet ends with its last frames.
    bool chooseSize(RIPJOBPAGE& sheet) const
    {
        SHEETSIZE needed;
        for (const PLACEDPAGE& page : placed_) {
            needed.width = std::max(needed.width, page.across.frame_end);
            needed.height = std::max(needed.height, page.down.frame_end);
        }
        const SHEETSIZE size = mediaSheetSize(*sources[0]).value_or(needed);
        sheet.width = size.width;
        sheet.height = size.height;
        if (needed.width <= size.width && needed.height <= size.height) return true;
        KXLOG(LOG_LEVEL_ERROR, "The frames of job %s take %u x %u pixels, the sheet has %u x %u",
              sources[0]->name.c_str(), needed.width, needed.height, size.width, size.height);
        return false;
    }

    bool hasNegativeFilms() const
    {
        const KXJOB& first = *sources[0];
        return isDraxelScreenprintSJOB(first) && first.pagesetup && first.pagesetup->options1 & OPTION1_NEGATIVE;
    }

    // All frames have their page's middle, so the narrowest and the lowest one of each page lose what any of them does.
    void watchForLostInk()
    {
        for (const auto& source : sources)
            for (const auto direction : {&PLACEDPAGE::across, &PLACEDPAGE::down})
                std::ranges::min_element(placed_, {}, [&](const PLACEDPAGE& placed) {
                    return std::pair(!placed.shows(pageOf(*source)), (placed.*direction).count);
                })->watch(hasNegativeFilms());
    }

    // Once for the sheet, which is imaged then: the warning stays when it is rendered anew.
    void warnOfLostInk(KXJOB& job) const
    {
        const auto cut = std::ranges::find_if(placed_, &PLACEDPAGE::losesInk);
        if (cut == placed_.end()) return;
        if (cut->isFarTooLarge()) job.output_pages[0].flags |= PAGEFLAG_CUT_BY_FRAME;
        const int id = KXDBFindIdFromKey(sources[0]->jobticket->draxel_template_key, TYPE_DRAXELFRAME);
        const std::string text =
            "The template " + nameOfItem(id) + " cuts off the page of job " + job.name + ": " + cut->describeLoss();
        KXLOG(LOG_LEVEL_WARNING, "%s", text.c_str());
        job.log.push_back({.module = "template",
                           .text = text,
                           .time = std::time(nullptr),
                           .level = LOG_LEVEL_WARNING,
                           .job_id = job.id,
                           .queue = QUEUE_IMAGE});
    }

    // A plate that no frame uses gets no film. In a negative it is full then, also between the frames.
    std::vector<unsigned> blankNegatives(unsigned plates) const
    {
        std::vector<unsigned> blank;
        if (!hasNegativeFilms()) return blank;
        for (unsigned plate = 0; plate < plates; ++plate)
            if (std::ranges::all_of(sources, [plate](const auto& job) {
                    const auto page = OVIMG_Open(pageOf(*job).files[0].path);
                    return page && isBlankPlate(*page, plate, true);
                }))
                blank.push_back(plate);
        return blank;
    }

    int write(const std::string& path, const OVIMGHEADER& header, const ABORTFLAG& abort)
    {
        auto file = OVIMG_Create(path, header);
        if (!file) return -1;
        const auto line = scanlinebufAlloc(OVIMG_Format(header));
        const std::vector<unsigned> without_film = blankNegatives(line->channels);
        for (unsigned y = 0; y < header.height; ++y) {
            scanlinebufClear(*line);
            for (const unsigned plate : without_film)
                std::fill_n(line->plane(plate), line->bytes_per_plane_line(), 255);
            for (PLACEDPAGE& page : placed_)
                if (page.paint(*line, y)) return -1;
            if (abort || OVIMG_WriteScanlineSB(*file, *line, y)) return -1;
            reportProgress(y + 1, header.height);
        }
        return OVIMG_Close(std::move(file));
    }

    std::vector<PLACEDPAGE> placed_;
};

// The pages whose sheets can be made: the next one of each document, once all of its frame jobs wait here. Those with a
// held or failed one hold up no others.
std::set<unsigned> nextPages(int printer_id)
{
    struct SHEET {
        bool is_here = false, is_complete = true, stands = false;
    };
    std::map<std::array<unsigned, 3>, SHEET> sheets;  // by document, page in it, and the job of that page
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST})  // in the order of the road: no job slips by
        for (const auto& job : KXJobGetGenericQueue(queue)) {
            if (!job->draxel_frame) continue;
            SHEET& sheet = sheets[{job->document, job->document_page, job->origin_id}];
            if (KXJobPrinterId(*job) == printer_id) sheet.is_here = true;
            if (!waitsIn(QUEUE_NEST, *job)) sheet.is_complete = false;
            if (job->status > JOBSTATUS_WAITING) sheet.stands = true;
        }
    std::set<unsigned> documents, next;
    for (const auto& [place, sheet] : sheets)
        if (sheet.is_here && !sheet.stands && documents.insert(place[0]).second && sheet.is_complete)
            next.insert(place[2]);
    return next;
}

}  // namespace

std::unique_ptr<JOINEDJOB> nextDraxelSheet(int printer_id, const HASROOM& hasRoom)
{
    const auto waitingFrames = [printer_id] {
        auto jobs = jobsWaitingFor(printer_id, QUEUE_NEST, PAGE_NEST);
        std::erase_if(jobs, [](const auto& job) { return !job->draxel_frame; });
        return jobs;
    };
    const auto candidates = waitingFrames();
    if (candidates.empty()) return nullptr;
    std::set<unsigned> next = nextPages(printer_id);
    const auto first = std::ranges::find_if(candidates, [&](const auto& job) {
        return next.erase(job->origin_id) > 0 && hasRoom(*job);  // the first job of each sheet is asked for
    });
    if (first == candidates.end()) return nullptr;

    auto sheet = std::make_unique<DraxelSheet>();
    for (const auto& job : waitingFrames())  // anew: the last ones may have come meanwhile
        if (job->origin_id == (*first)->origin_id) {
            sheet->sources.push_back(job);
            sheet->copies.push_back(copiesToDo(*job));
        }
    return sheet->sources.empty() ? nullptr : std::move(sheet);
}
