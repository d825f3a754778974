/*
 * Delivers the pages of a document as an input filter plug-in draws them. The stage for the first
 * page loads the plug-in and opens the document; the stage for a later page takes the open filter
 * over from the one before, so that the filter lasts a document and a stage one page. nextPage()
 * fetches the description of a page and derives size, channels and line format from it. Lines then
 * come from the plug-in, through a reduction if the page is antialiased and a composition if its
 * alpha isn't to go further. Where inversion or page range must differ for the plug-in, it sees a
 * changed copy of the job.
 */
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/log/step.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/plugins/table.h"
#include "kxlib/raster/resample.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/store/store.h"
#include "shared/render/hosts/input_filters.h"
#include "shared/render/job/driver_fit.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"
#include "shared/render/stages/stages.h"

#include <algorithm>
#include <numeric>

namespace {

struct OPENFILTER {  // lasts a document
    InputFilterObject object;
    void* reader = nullptr;
    std::optional<KXJOB> job;  // what the plug-in sees, where that is not the job as it is
    // The reader goes first, since the function that closes it is in the library that is unloaded
    // next. Either can be missing if opening failed halfway.
    ~OPENFILTER()
    {
        if (reader) object.InputFilterClose(reader);
        if (object.handle) KXDllClose(object.handle);
    }
};

// Filters draw a page at its own size. To scale it, they are asked for more or fewer pixels an inch: edges stay sharp
// at any scale.
void chooseResolutions(InputFilterObject& object, const PAGESETUP& pagesetup)
{
    // A vertical resolution of 0 stands for the same as the horizontal one.
    double x = pagesetup.x_resolution, y = pagesetup.y_resolution > 0 ? pagesetup.y_resolution : x;
    // At a free angle the two axes mix, so both get the higher resolution.
    if (rotationOf(pagesetup) == ROTATION_FREE) x = y = std::max(x, y);
    // Any other value leaves the object's own factor as it is.
    if (pagesetup.antialiasing >= 2 && pagesetup.antialiasing <= 4) object.antialias = pagesetup.antialiasing;
    PAGESCALE scale = imagingScaleOf(pagesetup);
    exchangeForTurning(pagesetup, scale.x, scale.y);
    // At 600 pixels an inch, antialiasing 2 and scale 1.5, the filter is asked for 1800.
    // nextPage() divides the scale out again and describeLine() the antialiasing, which gives 600
    // for the pipeline.
    object.x_resolution = x * object.antialias * scale.x;
    object.y_resolution = y * object.antialias * scale.y;
}

// A filter that can invert does so itself, in place of the pipeline. Its set-up and the job's entries say what is
// inverted already.
void handOverNegative(OPENFILTER& filter, const KXJOB& job, PAGESETUP& pagesetup)
{
    // Without a filter set-up there is no place to note the inversion, and the pipeline makes the
    // negative itself.
    if (!(pagesetup.options1 & OPTION1_NEGATIVE) || !(filter.object.flags & INPUTFILTER_NEGATIVE) ||
        !filter.object.filter)
        return;
    pagesetup.options1 &= ~OPTION1_NEGATIVE;
    INPUTFILTER& settings = *filter.object.filter;
    // A set-up that inverts already cancels the negative asked for, since inverting twice changes
    // nothing. Only if it doesn't are the flags of the pages and entries turned over.
    const bool turn = !(settings.flags & INPUTFILTER_INVERT);
    settings.flags &= ~INPUTFILTER_INVERT;

    // The flags are changed in a copy for the plug-in; the job itself keeps its own.
    KXJOB& given = filter.job.emplace(job);
    unsigned& page_flags = given.input_pages.front().flags;
    const bool entries = page_flags & PAGEFLAG_MULTI_ENTRY || given.flags & JOB_MULTI_ENTRY;
    const bool in_pages = given.type >= JOBTYPE_PAGE_INVERT_FIRST && given.type <= JOBTYPE_PAGE_INVERT_LAST;
    const auto set = [](unsigned& flags, bool invert) {
        flags = (flags & ~PAGEFLAG_INVERT) | (invert ? unsigned(PAGEFLAG_INVERT) : 0u);
    };
    // An exclusive or: with `turn`, a flag that is set comes out clear and a clear one set;
    // without it, the flag stays.
    const auto inverted = [turn](unsigned flags) { return ((flags & PAGEFLAG_INVERT) != 0) != turn; };

    // For these job types the result stays in the flags of the entries or the page. For the others
    // those flags are cleared, and the filter's set-up or the pipeline inverts instead.
    if (in_pages && entries) {
        for (JOBSUBENTRY& entry : given.sub_entries) set(entry.flags, inverted(entry.flags));
    } else if (in_pages) {
        set(page_flags, inverted(page_flags));
    } else if (entries) {
        for (JOBSUBENTRY& entry : given.sub_entries) {
            // One entry that comes out inverted is enough to give the negative of the whole page
            // back to the pipeline.
            if (inverted(entry.flags)) pagesetup.options1 |= OPTION1_NEGATIVE;
            set(entry.flags, false);
        }
    } else {
        if (inverted(page_flags)) settings.flags |= INPUTFILTER_INVERT;
        set(page_flags, false);
    }
}

// The document goes on at a page of its own, or of the range that the job was given. A page that is imaged alone is all
// that the filter reads.
void startAtPage(OPENFILTER& filter, const KXJOB& job)
{
    if (!job.document_page) return;
    KXJOB& given = filter.job ? *filter.job : filter.job.emplace(job);
    // The first page is in the upper 16 bits and the last in the lower 16. Without a range, pages
    // 1 to 65535 are meant.
    unsigned& range = given.input_pages.front().page_number;
    if (!(given.flags2 & JOB2_PAGE_RANGE) || !range) range = 1 << 16 | 0xFFFF;
    const unsigned last = range & 0xFFFF, first = range >> 16 ? range >> 16 : last;  // or a single page
    // document_page counts from 1 within the range: page 3 of the range 5 to 9 is 7. The filter is
    // then given 7 to 9, or 7 to 7 if the job is for one page.
    const unsigned page = first + job.document_page - 1;
    range = page << 16 | (isForOnePage(job) ? page : last);
    given.flags2 |= JOB2_PAGE_RANGE;
}

bool createInputFilterObject(OPENFILTER& filter, const KXJOB& job, PAGESETUP& pagesetup)
{
    // Has to come first, as handOverNegative() and startAtPage() use the front input page
    // unchecked.
    if (job.input_pages.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Job %s has no file", job.name.c_str());
        return false;
    }
    if (kxinputfilters.directory.empty() && kxinputfilters.infos.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "NULL kxinputfilters structure. InputFilters not initialised?");
        return false;
    }
    const INPUTFILTERINFO* const info = GetInputfilterInfoByJobtype(job.type);
    if (!info) {
        KXLOG(LOG_LEVEL_ERROR, "Do not know how to process job %s", job.name.c_str());
        return false;
    }
    InputFilterObject& object = filter.object;
    object.flags = info->flags;
    chooseResolutions(object, pagesetup);
    if (!loadInputFilter(object, *info)) return false;

    if (job.inputfilter_key.isSet()) {
        object.filter = KXGetDBFileUsingKey(job.inputfilter_key);
        if (!object.filter) {
            KXLOG(LOG_LEVEL_ERROR, "Unable to get inputfilter for job %s", job.name.c_str());
            return false;
        }
        handOverNegative(filter, job, pagesetup);
    }
    // Must follow handOverNegative(), which makes a fresh copy of the job and would drop the range
    // that is set here.
    startAtPage(filter, job);
    return true;
}

// Null if the page can be imaged. describeLine() takes the colour space from the first file, so a
// page without files must not get that far.
const char* faultOf(const RIPJOBPAGE& page)
{
    if (!page.width) return "Zero width page aborted";
    if (!page.height) return "Zero height page aborted";
    return page.files.empty() || page.files.front().plates.empty() ? "Page contains no plates, aborted" : nullptr;
}

class InputFilterStage final : public ORDEREDSTAGE {
public:
    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF& output, unsigned line) override
    {
        if (!composes_) return read(output, line);
        SCRATCH scratch;
        // The page's line with its alpha goes to scratch memory and is then laid over the cleared
        // output, which has no alpha channel.
        SCANLINEBUF with_alpha = page_line_;
        with_alpha.pixels = scratch.bytes(with_alpha.bytes_per_line());
        if (const int result = read(with_alpha, line)) return result;
        scanlinebufClear(output);
        if (scanlinebufCompose(output, with_alpha)) {
            KXLOG(LOG_LEVEL_ERROR, "Error compositing line %d into background", static_cast<int>(line));
            return -1;
        }
        return 0;
    }

    int open(KXJOB& job, PAGESETUP& pagesetup)
    {
        filter_ = std::make_unique<OPENFILTER>();
        // Set before the plug-in is loaded and opened, so that it can be stopped from the start.
        filter_->object.abort = abort_flag;
        if (!createInputFilterObject(*filter_, job, pagesetup)) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot create inputfilter object");
            return -1;
        }
        InputFilterObject& object = filter_->object;
        filter_->reader = object.InputFilterOpen(seen(job), pagesetup, object.filter ? &*object.filter : nullptr,
                                                 object, object.x_resolution, object.y_resolution);
        // What has been loaded by now is released by the destructor of OPENFILTER.
        if (!filter_->reader) return -1;
        // painted_spots can be relied on only now, after the plug-in has been given the object to
        // open the document.
        tellOfUntiedInks(pagesetup, job, object.painted_spots);
        return 0;
    }
    // Leaves the earlier stage without a filter, so it must not be asked for lines after this.
    void goOn(InputFilterStage& earlier)
    {
        filter_ = std::move(earlier.filter_);
        page_sequence = earlier.page_sequence;
    }

    // 0: the page is described; 1: there is none; negative: failed.
    int nextPage(KXJOB& job, PAGESETUP& pagesetup)
    {
        ++page_sequence;
        InputFilterObject& object = filter_->object;
        if (const int result = object.InputFilterGetNextPageInfo(filter_->reader, seen(job), pagesetup, object, page_))
            return result;
        RIPJOBPAGEToRgb(page_);
        if (const char* const fault = faultOf(page_)) {
            KXLOG(LOG_LEVEL_ERROR, "%s", fault);
            return -1;
        }
        // Points into this stage, so it is valid only as long as the stage is.
        input_page = &page_;
        // Undoes the scale that chooseResolutions() multiplied in, with the axes matched first for
        // a turned page.
        exchangeForTurning(pagesetup, page_.x_resolution, page_.y_resolution);
        const PAGESCALE scale = imagingScaleOf(pagesetup);
        page_.x_resolution /= scale.x;
        page_.y_resolution /= scale.y;
        // The line comes first: describePage() uses the colour space, size and resolution found
        // there.
        return describeLine(pagesetup) || describePage(job, pagesetup) ? -1 : 0;
    }

private:
    KXJOB& seen(KXJOB& job) { return filter_->job ? *filter_->job : job; }

    int read(SCANLINEBUF& to, unsigned line)
    {
        const auto source = [this](SCANLINEBUF& buffer, unsigned number) {
            return filter_->object.InputFilterReadScanline(filter_->reader, buffer, number);
        };
        // The resampler fetches as many source lines as it needs and keeps count itself. `line`
        // isn't passed to it, so the lines have to be asked for in order.
        if (reduction_ && !antialiasing_) antialiasing_ = resampleInit(*reduction_);
        return antialiasing_ ? resampleGetNextScanline(*antialiasing_, to, source) : source(to, line);
    }

    int describeLine(const PAGESETUP& pagesetup)
    {
        colourspace = canonicalServerColourspace(page_.files.front());
        channels = NumberofBandsFromColourSpace(colourspace);
        // Where the colour space doesn't give at least two bands, the plates of all files are
        // counted: files with 1, 1 and 2 plates make 4 channels.
        if (channels < 2)
            channels =
                std::accumulate(page_.files.begin(), page_.files.end(), 0u, [](unsigned sum, const PAGEFILE& file) {
                    return sum + static_cast<unsigned>(file.plates.size());
                });
        for (const PAGEFILE& file : page_.files) {
            if (!(file.flags & PAGEFILE_ALPHA)) continue;
            // The flags of the line also tell that an alpha file has been seen; a second one
            // refuses the page.
            if (page_line_.flags) {
                KXLOG(LOG_LEVEL_ERROR, "Encountered mutliple alpha channels");
                return -1;
            }
            page_line_.flags = file.flags & PAGEFILE_ALPHA_KIND ? SCANLINE_PREMULTIPLIED_ALPHA : SCANLINE_ALPHA;
            ++channels;
        }
        // RGB with alpha has 4 channels, of which 3 are colours.
        colour_channels = channels - (page_line_.flags != 0);

        const unsigned bits = page_.bits.empty() ? 8 : page_.bits.front();
        for (std::size_t i = 1; i < page_.bits.size(); ++i)
            if (page_.bits[i] != bits) {
                KXLOG(LOG_LEVEL_ERROR, "All planes must have the same bpp, plate 0 = %u bpp, plate %u = %u bpp", bits,
                      static_cast<unsigned>(i), page_.bits[i]);
                return -1;
            }

        const double factor = filter_->object.antialias;
        // Rounded to the nearest pixel: 1001 at factor 2 gives 501. A single pixel at factor 4
        // gives 0, which faultOf() can't have noticed and the check below refuses.
        width = static_cast<unsigned>(page_.width / factor + 0.5);
        height = static_cast<unsigned>(page_.height / factor + 0.5);
        x_resolution = page_.x_resolution / factor;
        y_resolution = page_.y_resolution / factor;
        page_line_.width = width;
        page_line_.bits = bits;
        page_line_.channels = channels;
        page_line_.colourspace = colourspace;
        page_line_.fill = fillcharFromColourspace(colourspace);
        if (factor > 1) {
            // Has to take the source size before page_ is overwritten with the reduced one, which
            // is what later stages see through input_page.
            reduction_ = RESAMPLER::SETUP{.source_width = page_.width,
                                          .source_height = page_.height,
                                          .width = width,
                                          .height = height,
                                          .format = page_line_};
            if (!width || !height) {
                KXLOG(LOG_LEVEL_ERROR, "Cannot initialise antialiasing");
                return -1;
            }
            page_.width = width;
            page_.height = height;
            page_.x_resolution = x_resolution;
            page_.y_resolution = y_resolution;
        }
        output = page_line_;
        // Where a picture is clear, its negative is dark, and so is that of its film.
        composes_ = page_line_.flags && (pagesetup.options1 & (OPTION1_COMPOSE_ALPHA | OPTION1_NEGATIVE) ||
                                         pagesetup.options2 & OPTION2_SCREENPRINT);
        if (composes_) {
            // The alpha ends here for the stages that follow; page_line_ keeps it for reading from
            // the plug-in.
            channels = output.channels = colour_channels;
            output.flags = 0;
        }
        return 0;
    }

    int describePage(KXJOB& job, const PAGESETUP& pagesetup)
    {
        colours = KXPageToColourList(page_);
        if (page_.flags & PAGEFLAG_ICC_EMBEDDED) {
            flags |= RENDER_EMBEDDED_PROFILE;
            if (updateEmbeddedICCInfoForPage(page_, colourspace)) return -1;
        }
        // Stored in the job, so that the following pages use the same number. It is never less
        // than 1.
        if (!job.copies) job.copies = std::max(1u, pagesetup.copies);
        const bool has_copies = isForOnePage(job) && !(job.flags2 & JOB2_COPIES_TO_COME);
        // With 3 copies in the job and 2 in the document, 6 are made. A job for one page that
        // already has its copies makes 3.
        copies = job.copies * (has_copies ? 1 : filter_->object.copies);
        input_flag = filter_->object.flags & INPUTFILTER_MARKS_PAGES;
        // The size goes into the job itself, not into the copy that the plug-in may be seeing.
        RIPJOBPAGE& received = job.input_pages.front();
        received.width = width;
        received.height = height;
        received.x_resolution = x_resolution;
        received.y_resolution = y_resolution;
        // Asks the job itself: a range that startAtPage() put only into the plug-in's copy doesn't
        // change the page number.
        if (job.flags2 & JOB2_PAGE_RANGE) page_number = page_.page_number;
        return 0;
    }

    // Held by pointer so that goOn() can hand it from page to page without closing the document.
    std::unique_ptr<OPENFILTER> filter_;
    RIPJOBPAGE page_;
    SCANLINEBUF page_line_;  // as the page has it; `output` lacks its alpha when that is composed
    bool composes_ = false;
    std::optional<RESAMPLER::SETUP> reduction_;
    std::unique_ptr<RESAMPLER>
        antialiasing_;  // made for the first line, since a later stage may refuse the page's size
};

}  // namespace

STAGE_INIT(ifilterInit)
{
    auto stage = std::make_unique<InputFilterStage>();
    CopyRenderPipelineParameters(*stage, producer);
    if (earlier) {
        // The cast relies on `earlier` being a stage that this same function made for the page
        // before.
        stage->goOn(static_cast<InputFilterStage&>(*earlier));
    } else if (stage->open(job, pagesetup)) {
        KXNoteFailureCause(FAILURE_OF_DOCUMENT);
        return nullptr;
    }
    // Running out of pages is no failure: the result 1 still gives a stage, though with no new
    // page described.
    return stage->nextPage(job, pagesetup) < 0 ? nullptr : std::move(stage);
}
