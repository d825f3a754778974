/*
 * Reads a rendered page back through the input filter ovimg.so and hands out its lines in order,
 * with any alpha already composed onto the background. DRIVERPAGE::open finds the page and its
 * set-up, has openFilter load the filter and fetch the page's description, and lets describeLines
 * derive the line format and buffers from that; only then can read be called. The free functions
 * restore the set-ups and the driver that a job was rendered with, and tell whether two jobs agree
 * in them.
 */
#include "programs/ovserver/output/driver_page.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "shared/render/hosts/input_filters.h"
#include "shared/render/job/job_pagesetup.h"

#include <cstring>
#include <numeric>

std::optional<PAGESETUP> renderedPagesetup(const KXJOB& job)
{
    std::optional<PAGESETUP> pagesetup;
    // The job's own copy goes first: the stored set-up may have been edited since the job was
    // rendered.
    if (job.pagesetup) pagesetup = *job.pagesetup;
    else pagesetup = KXGetDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key);
    if (!pagesetup) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to get pagesetup for job %s", job.name.c_str());
        return {};
    }
    pagesetup->key = job.pagesetup_key;
    // Rendering names the general profile, too, but not in the job's copy.
    if (ICCFILE& profile = pagesetup->output_profile; profile.empty())
        profile = usualOutputProfile(pagesetup->colourspace, KXGetSystemSettings().value_or(SYSTEMSETTINGS()));
    return pagesetup;
}

KXEARLIERITEMS::ITEMS renderedSetups(const KXJOB& job)
{
    KXEARLIERITEMS::ITEMS items;
    const auto add = [&items](KXKEY_ELEMENT key, PACKETITEM item) {
        if (key.isSet()) items.emplace_back(key, std::make_shared<const PACKETITEM>(std::move(item)));
    };
    if (!job.media) return items;
    // The key of the media set-up is known only from the job's copy of the page set-up. Without
    // that copy the media is left out, but the driver's options can still be listed.
    if (job.pagesetup) add(job.pagesetup->media_key, PACKETITEM::make<TYPE_MEDIASETUP>(*job.media));
    if (job.media->driver_custom_data)
        add(job.media->driver_options_key, PACKETITEM::make<TYPE_USERGUI>(*job.media->driver_custom_data));
    return items;
}

std::unique_ptr<PRINTERDRIVEROBJECT> renderedDriver(const KXJOB& job, PAGESETUP& pagesetup)
{
    return job.driver_file_name.empty() ? CreatePrinterDriverObject(pagesetup)
                                        : CreatePrinterDriverObjectUsingDll(&pagesetup, job.driver_file_name);
}

bool renderedAlike(const KXJOB& a, const KXJOB& b)
{
    if (a.driver_file_name != b.driver_file_name) return false;
    // The same shared media, or none in both jobs, needs no closer look. If only one job has
    // media, they differ.
    if (a.media.shared() == b.media.shared()) return true;
    return a.media && b.media && a.media->driver_custom_data == b.media->driver_custom_data &&
           a.media->sheet_width == b.media->sheet_width && a.media->sheet_height == b.media->sheet_height;
}

DRIVERPAGE::~DRIVERPAGE()
{
    // The reader goes before the library, whose code closes it. Each is checked, because open can
    // give up with neither of them or with the library alone.
    if (reader_) filter_.InputFilterClose(reader_);
    if (filter_.handle) KXDllClose(filter_.handle);
}

std::unique_ptr<DRIVERPAGE> DRIVERPAGE::open(const KXJOB& job, RIPJOBPAGETYPE type)
{
    const RIPJOBPAGE* const wanted = KXFindRipJobPageOfType(job.output_pages, type);
    auto pagesetup = renderedPagesetup(job);
    const INPUTFILTERINFO* const info = kxinputfilters.find("ovimg.so");
    if (!wanted || !pagesetup || !info) {
        KXLOG(LOG_LEVEL_ERROR, info ? "job %s contains no imaged pages" : "Nothing here reads the pages of job %s",
              job.name.c_str());
        return nullptr;
    }
    std::unique_ptr<DRIVERPAGE> self(new DRIVERPAGE);
    self->job_ = job;
    // The filter gets a copy of the job with just this page, so the first page it reports is the
    // wanted one.
    self->job_.output_pages = {*wanted};
    self->pagesetup_ = std::move(*pagesetup);
    self->filter_.x_resolution = wanted->x_resolution;
    self->filter_.y_resolution = wanted->y_resolution;
    if (!self->openFilter(*info)) return nullptr;
    // Callers go by the sizes in the job, so a file of another size is refused before a line is
    // read.
    if (self->page.width != wanted->width || self->page.height != wanted->height) {
        KXLOG(LOG_LEVEL_ERROR, "The page of job %s is not as it was rendered", job.name.c_str());
        return nullptr;
    }
    self->describeLines();
    return self;
}

bool DRIVERPAGE::openFilter(const INPUTFILTERINFO& info)
{
    if (!loadInputFilter(filter_, info)) return false;
    reader_ = filter_.InputFilterOpen(job_, pagesetup_, nullptr, filter_, filter_.x_resolution, filter_.y_resolution);
    // If this fails, the reader stays set and the destructor closes it.
    return reader_ && filter_.InputFilterGetNextPageInfo(reader_, job_, pagesetup_, filter_, page) == 0;
}

void DRIVERPAGE::describeLines()
{
    // The depth of the first plate decides for all of them.
    const bool dots = !page.bits.empty() && page.bits[0] < 8;
    format.width = page.width;
    format.colourspace = pagesetup_.colourspace;
    format.bits = dots ? 1 : page.bits.empty() ? 8 : page.bits[0];
    // Screened plates are split into planes of one bit: four plates of 2 bits give 8 channels of 1
    // bit, while four plates of 8 bits stay 4 channels of 8 bits.
    format.channels =
        dots ? std::accumulate(page.bits.begin(), page.bits.end(), 0u) : static_cast<unsigned>(page.bits.size());
    format.fill = dots ? 0u : fillcharFromColourspace(format.colourspace);

    SCANLINEBUF stored = format;
    // The file has one plane more than the caller is told of. flat_ exists only in this case, and
    // read takes it as the sign that a line must be composed.
    if (const unsigned flags = page.files.at(0).flags; flags & PAGEFILE_ALPHA) {
        ++stored.channels;
        stored.flags = flags & PAGEFILE_ALPHA_KIND ? SCANLINE_PREMULTIPLIED_ALPHA : SCANLINE_ALPHA;
        flat_ = scanlinebufAlloc(format);
    }
    line_ = scanlinebufAlloc(stored);
}

int DRIVERPAGE::read(SCANLINEBUF& to)
{
    // Counts on even if the line fails, so another call reads the next line and doesn't try this
    // one again.
    const unsigned number = next_++;
    if (filter_.InputFilterReadScanline(reader_, *line_, number)) {
        KXLOG(LOG_LEVEL_ERROR, "Error reading line %d of %s", static_cast<int>(number), page.files[0].path.c_str());
        return -1;
    }
    if (flat_) {
        // The buffer still holds the line before, which would show through wherever this one is
        // transparent.
        scanlinebufClear(*flat_);
        if (scanlinebufCompose(*flat_, *line_)) {
            KXLOG(LOG_LEVEL_ERROR, "Error compositing line %d into background", static_cast<int>(number));
            return -1;
        }
    }
    const SCANLINEBUF& from = flat_ ? *flat_ : *line_;
    // The caller's buffer needs at least the channels and the bytes per line of format.
    for (unsigned channel = 0; channel < format.channels; ++channel)
        std::memcpy(to.plane(channel), from.plane(channel), format.bytes_per_plane_line());
    return 0;
}
