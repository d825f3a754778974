/*
 * Turns pages of scanlines into calls of HP's raster library, which hands the printer's data back
 * through a callback that writes it to the job's file. startJob() picks a print mode, describes
 * the job in XML and opens it; then each page goes through startPage(), writeScanline() for its
 * rows and endPage(), and endJob() closes the job. The handle marks an open job and the converter
 * an open page, and the methods refuse calls that don't fit these states. A job destroyed before
 * it ended is aborted.
 */
#include "libs/libkx_hp/job.h"

#include "libs/libkx_hp/job_document.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/thumbnail.h"
#include "kxlib/threads/makers.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <cmath>

namespace hpraster {
namespace {

constexpr unsigned preview_width = 1200, preview_height = 1800;  // pixels at most

// The library takes one call at a time in a process.
template <class Function, class... Arguments> int locked(Function* function, Arguments... arguments)
{
    // Held until the library's function has returned, so that calls from other jobs' threads can't
    // come in between.
    const std::lock_guard lock(hpRasterlibMutex());
    return function(arguments...);
}

// A length in the library's units as text: pixels become inches, then units, rounded before the
// margins are added. Eight pixels at 720 per inch are 107 units, and margins of 40 make that
// "147". Margins may be negative, as for borderless prints.
std::string libraryUnits(unsigned pixels, double resolution, std::int64_t margins)
{
    return std::to_string(std::llround(pixels * hp::UNITS_PER_INCH / resolution) + margins);
}

}  // namespace

std::unique_ptr<RASTERJOB> RASTERJOB::startJob(const HPRasterlib& printer, const KXJOB& job, const USERGUI* stored,
                                               const PAGEFORMAT& first_page, FILE* file)
{
    const USERGUI present = presentOptions(printer, stored), *const options = &present;
    std::optional<PRINTMODE> mode = printer.getPrintmode(options, first_page.channels);
    if (!mode) {
        KXLOG(LOG_LEVEL_ERROR, "Could not determine an appropriate printmode to use");
        return nullptr;
    }
    // The job keeps a reference to the printer's kit, so the printer must outlive it. Until the
    // library has set the handle, an early return destroys the job without an abort.
    std::unique_ptr<RASTERJOB> started(new RASTERJOB(printer.kit(), std::move(*mode), file));
    if (!started->takesDepthOf(first_page)) return nullptr;
    started->takes_preview_ = printer.has(TAKES_PREVIEW);
    // Borderless pages take their margins even if content is clipped, so this kind is checked
    // first. Otherwise clipped content leaves the page at its own size, and only unclipped content
    // has the margins added around it.
    if (getMarginKind(printer, options) == hp::MARGINKIND::BORDERLESS || !optionValue(options, CLIP_CONTENT, 0))
        started->margins_ = getHardwareMargins(printer, options);

    // The document carries this object's address for the callback, so the job must stay where it
    // is on the heap for as long as the library uses it.
    const XMLELEMENT info = getStartJobXML(printer, job, started->mode_.element, options, first_page.numbers,
                                           {hpdrlgl_write_file, started.get()});
    const std::string document = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" + KXXmlWrite(info, 1);
    if (const int status = printer.startJob(&started->handle_, document)) {
        KXLOG(LOG_LEVEL_ERROR, "error %d while starting job", status);
        return nullptr;
    }
    return started;
}

RASTERJOB::~RASTERJOB()
{
    if (handle_) locked(kit_.JobAbort, handle_);
}

// Returns the number of bytes written, so a full disk shows as a short count. The error also stays
// on the file, where writeScanline() looks for it.
std::size_t RASTERJOB::hpdrlgl_write_file(const void* data, unsigned length, void* job)
{
    return data && job ? std::fwrite(data, 1, length, static_cast<RASTERJOB*>(job)->file_) : 0;
}

bool RASTERJOB::takesDepthOf(const PAGEFORMAT& page) const
{
    if (page.bits == mode_.format.bits) return true;
    KXLOG(LOG_LEVEL_ERROR, "bpp mismatch %u is not equal to %u", page.bits, mode_.format.bits);
    return false;
}

int RASTERJOB::startPage(const PAGEFORMAT& page)
{
    // Dropped before the checks, so that after a failed start writeScanline() and endPage() refuse
    // to go on with the previous page.
    converter_.reset();
    if (!(page.resolution.x > 0 && page.resolution.y > 0) || !page.width || !page.height || page.channels.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Page size parameters have not been set");
        return -1;
    }
    if (!handle_ || !takesDepthOf(page)) return -1;
    if (page.resolution != mode_.resolution) {
        hp::refuseResolution(page.resolution, mode_.resolution);
        return -1;
    }
    // Made before the library hears of the page, so that unsuitable channels don't leave a page
    // open there.
    std::optional<hp::ROWCONVERTER> converter = hp::ROWCONVERTER::create(mode_.format, page.channels, page.width);
    if (!converter) return -1;

    const std::string document =
        "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n<PageInfo>\n<Width>" +
        libraryUnits(mode_.format.outputWidth(page.width), page.resolution.x, margins_.left + margins_.right) +
        "</Width>\n<Height>" + libraryUnits(page.height, page.resolution.y, margins_.top + margins_.bottom) +
        "</Height>\n</PageInfo>\n";
    if (const int status = locked(kit_.PageStart, handle_, document.c_str())) {
        KXLOG(LOG_LEVEL_ERROR, "Error %d while starting page", status);
        return -1;
    }
    page_ = page;
    row_.resize(converter->bytesPerRow());
    converter_ = std::move(converter);
    rows_written_ = 0;
    return 0;
}

int RASTERJOB::startRaster()
{
    const std::string document = "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n" + KXXmlWrite(mode_.raster_element, 1);
    const unsigned width = mode_.format.outputWidth(page_.width), height = page_.height;
    const int status = locked(kit_.RasterStart, handle_, document.c_str(), 0, 0, 0, width, height, width, height);
    if (status) KXLOG(LOG_LEVEL_ERROR, "Error %d while starting raster", status);
    return status ? -1 : 0;
}

int RASTERJOB::writeScanline(const std::uint8_t* line)
{
    if (!converter_ || rows_written_ == page_.height) {
        KXLOG(LOG_LEVEL_ERROR, "A line lies outside the page");
        return -1;
    }
    // The raster starts with the first row and not with the page, which is how a page without
    // lines stays blank. If the start fails, the count stays at 0.
    if (rows_written_ == 0 && startRaster() != 0) return -1;
    converter_->convert(line, row_.data());
    int status = locked(kit_.RasterRow, handle_, row_.data());
    // Only a row that the library took is counted. On a page of two rows the second brings the
    // count to 2, which ends the raster at once.
    if (status == 0 && ++rows_written_ == page_.height) status = locked(kit_.RasterEnd, handle_);
    if (status == 0) return 0;
    if (std::ferror(file_)) KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
    else KXLOG(LOG_LEVEL_ERROR, "Error %d while writing raster", status);
    return -1;
}

int RASTERJOB::embedPrintPreview(const std::string& path)
{
    const auto image = OVIMG_Open(path);
    if (!image) {
        KXLOG(LOG_LEVEL_ERROR, "Could not open preview file %s", path.c_str());
        return -1;
    }
    // A preview without any pixels is no error; the page just goes without one.
    if (!OVIMG_Header(*image).width || !OVIMG_Header(*image).height) return 0;
    const std::vector<std::uint8_t> jpeg = previewToJpeg(path, preview_width, preview_height);
    if (jpeg.empty()) return -1;
    const int status = locked(kit_.EmbedPrintPreview, handle_, jpeg.data(), unsigned(jpeg.size()));
    if (status) KXLOG(LOG_LEVEL_ERROR, "error %d while embedding page prewiew", status);
    return status ? -1 : 0;
}

int RASTERJOB::endPage(const std::string& preview_path)
{
    if (!converter_) return -1;
    if (takes_preview_ && !preview_path.empty() && embedPrintPreview(preview_path) != 0) return -1;
    if (const int status = locked(kit_.PageEnd, handle_)) {
        KXLOG(LOG_LEVEL_ERROR, "error %d while ending page", status);
        return -1;
    }
    // Reached only when the library has ended the page. After a failure the page stays open, so
    // missing rows can still be written and endPage() called again.
    converter_.reset();
    return 0;
}

int RASTERJOB::endJob()
{
    if (!handle_) return -1;
    if (const int status = locked(kit_.JobEnd, handle_)) {
        KXLOG(LOG_LEVEL_ERROR, "error %d while ending job", status);
        return -1;
    }
    // Cleared only on success, so that a job whose end failed is still aborted by the destructor.
    handle_ = nullptr;
    converter_.reset();
    return 0;
}

}  // namespace hpraster
