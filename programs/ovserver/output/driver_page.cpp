#include "programs/ovserver/output/driver_page.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "shared/render/plugin_entry.h"

#include <algorithm>
#include <cstring>
#include <numeric>

std::optional<PAGESETUP> renderedPagesetup(const KXJOB& job)
{
    std::optional<PAGESETUP> pagesetup;
    if (job.pagesetup) pagesetup = *job.pagesetup;
    else pagesetup = KXGetDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key);
    if (pagesetup) pagesetup->key = job.pagesetup_key;
    else KXLOG(LOG_LEVEL_ERROR, "Unable to get pagesetup for job %s", job.name.c_str());
    return pagesetup;
}

DRIVERPAGE::~DRIVERPAGE()
{
    if (reader_) filter_.InputFilterClose(reader_);
    if (filter_.handle) KXDllClose(filter_.handle);
}

std::unique_ptr<DRIVERPAGE> DRIVERPAGE::open(const KXJOB& job, RIPJOBPAGETYPE type)
{
    const RIPJOBPAGE* const wanted = KXFindRipJobPageOfType(job.output_pages, type);
    auto pagesetup = renderedPagesetup(job);
    const INPUTFILTERINFO* const info = kxinputfilters.find("ovimg.so");
    if (!wanted || !pagesetup || !info) {
        KXLOG(LOG_LEVEL_ERROR, info ? "job %s contains no imaged pages" : "Nothing here reads the pages of job %s", job.name.c_str());
        return nullptr;
    }
    std::unique_ptr<DRIVERPAGE> self(new DRIVERPAGE);
    self->job_ = job;
    self->job_.output_pages = {*wanted};
    self->pagesetup_ = std::move(*pagesetup);
    InputFilterObject& filter = self->filter_;
    filter.path = kxinputfilters.directory + '/' + info->file_name;
    filter.x_resolution = wanted->x_resolution;
    filter.y_resolution = wanted->y_resolution;
    filter.handle = KXDllOpen(filter.path);
    if (!filter.handle || !bindEntry(filter.handle, filter.InputFilterOpen, "InputFilterOpen") || !bindEntry(filter.handle, filter.InputFilterClose, "InputFilterClose") ||
        !bindEntry(filter.handle, filter.InputFilterGetNextPageInfo, "InputFilterGetNextPageInfo") ||
        !bindEntry(filter.handle, filter.InputFilterReadScanline, "InputFilterReadScanline"))
        return nullptr;
    self->reader_ = filter.InputFilterOpen(self->job_, self->pagesetup_, nullptr, filter, filter.x_resolution, filter.y_resolution);
    if (!self->reader_ || filter.InputFilterGetNextPageInfo(self->reader_, self->job_, self->pagesetup_, filter, self->page) != 0) return nullptr;

    const std::vector<unsigned>& bits = self->page.bits;
    const unsigned alpha = self->page.files.at(0).flags & PAGEFILE_ALPHA;
    SCANLINEBUF& format = self->format;
    format.width = self->page.width;
    format.colourspace = self->pagesetup_.options2 & OPTION2_SCREENPRINT ? CS_SEPARATIONS : self->pagesetup_.colourspace;
    format.bits = bits.empty() ? 8 : bits[0] < 8 ? 1 : bits[0];
    format.channels = format.bits == 1 ? std::accumulate(bits.begin(), bits.end(), 0u) : static_cast<unsigned>(bits.size());
    format.fill = format.bits == 1 ? 0u : fillcharFromColourspace(format.colourspace);
    self->stored_ = format;
    if (alpha) {
        ++self->stored_.channels;
        self->stored_.flags = self->page.files[0].flags & PAGEFILE_ALPHA_KIND ? 0x180 : 0x80;
    }
    self->line_ = scanlinebufAlloc(self->stored_);
    return self;
}

int DRIVERPAGE::read(SCANLINEBUF& to)
{
    const unsigned number = next_++;
    if (filter_.InputFilterReadScanline(reader_, *line_, number)) {
        KXLOG(LOG_LEVEL_ERROR, "Error reading line %d of %s", static_cast<int>(number), page.files[0].path.c_str());
        return -1;
    }
    SCANLINEBUF flat = line_->line(0);
    if (scanlinebufHaveAlpha(flat)) {
        SCANLINEBUF background = format;
        const auto composed = scanlinebufAlloc(background);
        scanlinebufClear(*composed);
        if (scanlinebufCompose(*composed, flat)) {
            KXLOG(LOG_LEVEL_ERROR, "Error compositing line %d into background", static_cast<int>(number));
            return -1;
        }
        std::memcpy(flat.pixels, composed->pixels, composed->bytes_per_line());
    }
    for (unsigned channel = 0; channel < format.channels; ++channel) std::memcpy(to.plane(channel), flat.plane(channel), format.bytes_per_plane_line());
    return 0;
}

std::optional<PAPERPROFILE> paperProfileOfPage(PRINTERDRIVEROBJECT& driver, PAGESETUP& pagesetup, const DRIVERPAGE& page)
{
    auto profile = GetPaperProfileFromOutputDriver(driver, pagesetup, true, page.format.bits);
    const std::vector<CMYKCOLOUR>& plates = page.page.colours;
    if (!profile || plates.size() != profile->bands.size()) return profile;
    std::vector<PAPERPROFILEBAND> left = profile->bands, ordered;
    for (const CMYKCOLOUR& plate : plates) {
        const auto band = std::ranges::find(left, plate.band_type, &PAPERPROFILEBAND::band_type);
        if (band == left.end()) return profile;
        ordered.push_back(std::move(*band));
        left.erase(band);
    }
    profile->bands = std::move(ordered);
    return profile;
}
