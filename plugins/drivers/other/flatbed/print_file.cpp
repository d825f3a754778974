/*
 * Writes the print file of a flatbed printer and, for some models, a preview bitmap beside it.
 * beginPage() checks the page, finds the plane of each ink and opens the files, then hands over to
 * a PageWriter, whose constructor prepares the header. Each line is rearranged from the profile's
 * order of inks into the file's, padded and passed on through a buffer, which close() empties at
 * the end. The layout of the header and the first four inks come from the model, so the code is
 * the same for each printer.
 */
#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/common/print_file.h"

#include "plugins/drivers/other/common/planes.h"
#include "plugins/drivers/other/flatbed/driver.h"

#include "kxlib/files/files.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/thumbnail.h"

#include <cstring>

namespace flatbed {
namespace {

constexpr unsigned PREVIEW_BOX = 500;  // pixels

// Row 0 of the ink types stands in for an unknown type here too, as has() asks inks().
std::vector<BANDTYPE> inksInFileOrder(const PRINTER_CONFIG& config)
{
    std::vector<BANDTYPE> inks(model.first_inks.begin(), model.first_inks.end());
    if (config.has(LIGHT_INKS)) inks.insert(inks.end(), {BAND_LIGHT_CYAN, BAND_LIGHT_MAGENTA});
    appendExtraInks(inks, config);
    return inks;
}

int openFiles(OutputDriverObject& object)
{
    const std::string base = MakeValidFilename(object.job.name) + '_';
    // The files that the object already has are dropped first, so that these two are its only
    // ones. Their order matters: PageWriter takes the front one for the print file and the back
    // one for the bitmap. A model without a preview keeps the files it was given.
    if (model.preview && (FreeAllOutputDriverScratchFiles(object) != 0 ||
                          AddOutputDriverScratchFile(object, base, model.extension) != 0 ||
                          AddOutputDriverScratchFile(object, base, ".bmp") != 0))
        return -1;
    return OpenOutputDriverScratchFiles(object);
}

// A page prints without its preview too.
void writePreview(const KXJOB& job, FILE* file)
{
    // The .bmp file has been opened by now and simply stays empty.
    if (job.rendered_preview.empty()) return;
    const std::vector<std::uint8_t> bitmap = previewToBMP(job.rendered_preview, PREVIEW_BOX, PREVIEW_BOX);
    if (bitmap.empty()) KXLOG(LOG_LEVEL_ERROR, "Could not create preview for job");
    else if (std::fwrite(bitmap.data(), bitmap.size(), 1, file) != 1)
        KXLOG(LOG_LEVEL_ERROR, "Could not write preview to file");
}

class PageWriter final : public PAGEWRITER {
public:
    // A record is padded to whole 32-bit words for each bit of a dot. A page 1000 dots wide needs
    // (1000 + 31) / 32 = 32 words, or 128 bytes, and so 256 bytes with two bits.
    PageWriter(const OutputDriverObject& object, const PRINTER_CONFIG& config, std::vector<unsigned> planes)
        : planes_(std::move(planes)), bits_(object.bits_per_plane.front()),
          record_bytes_((object.width + 31) / 32 * 4 * bits_),
          solid_white_(object.job.name == "Density calibration chart" && config.white_generation == PLATE_FILL)
    {
        HEADER header = model.header({.x_dpi = unsigned(object.x_resolution),
                                      .y_dpi = unsigned(object.y_resolution),
                                      .width = object.width,
                                      .height = object.height,
                                      .record_bytes = record_bytes_,
                                      .planes = unsigned(planes_.size()),
                                      .bits = bits_,
                                      .ink_code = config.inks().code});
        // header_words counts the magic word too, so it goes in before the padding. The bytes wait
        // in the buffer and leave with the first line.
        header.insert(header.begin(), model.magic);
        header.resize(model.header_words);
        for (const std::uint32_t word : header) putLittleEndian(out_.bytes(), word, 4);
    }

    int writeLine(OutputDriverObject& object, const std::uint8_t* line) override
    {
        std::string& stream = out_.bytes();
        // bytes_per_plane_line counts one bit for each dot, so a plane of two-bit dots takes twice
        // as much of the line.
        const std::size_t dots_bytes = std::size_t(object.bytes_per_plane_line) * bits_;
        for (const unsigned plane : planes_) {
            // The zeros make the padding behind the dots blank. The pointer is taken after the
            // append, which may move the string's memory.
            stream.append(record_bytes_, '\0');
            char* const record = &stream[stream.size() - record_bytes_];
            const std::uint8_t* const dots = line + plane * dots_bytes;
            // A plane's number is also the index of its band in the profile, which is how white is
            // recognised. 0xFF sets each bit, and so each dot to its highest value; the padding
            // stays zero.
            if (solid_white_ && object.paper_profile.bands[plane].band_type == BAND_WHITE)
                std::memset(record, 0xFF, dots_bytes);
            else if (bits_ == 1) std::memcpy(record, dots, dots_bytes);
            else bitShuffleLineToPixel2bpp(dots, record, object.bytes_per_plane_line);
        }
        return out_.passOn(object.files.front().get());
    }

    int close(OutputDriverObject& object) override
    {
        // A preview that fails is only logged, so the result is that of the print file alone.
        if (model.preview) writePreview(object.job, object.files.back().get());
        return out_.finish(object.files.front().get());
    }

private:
    const std::vector<unsigned> planes_;
    // bits_ has to be declared before record_bytes_, which is computed from it: members are
    // initialised in the order of declaration, not in that of the constructor's list.
    const unsigned bits_, record_bytes_;
    const bool solid_white_;  // such a chart is measured on white, whatever its lines hold
    WRITEBEHIND out_;
};

}  // namespace

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    if (!takesColoursOrPlates(object.colourspace, colourspaces)) return nullptr;
    const PRINTER_CONFIG config = decodeConfig(object.driver_options_key);
    const bool as_cmyk = model.unknown_ink_type_is_cmyk && config.ink_type != std::ssize(model.ink_types);
    if (!config.hasKnownInkType() && !as_cmyk) {
        KXLOG(LOG_LEVEL_ERROR, "Unknown ink type %d encountered", config.ink_type);
        return nullptr;
    }
    // A stored paper profile decides the size of the dots, whatever the option says.
    const bool one_bit = model.variable_dot_option && object.bits_per_plane.at(0) == 1;
    std::vector<unsigned> planes = other::findPlanes(object, inksInFileOrder(config), one_bit ? 1 : 2);
    // The planes come first, so a profile that doesn't fit is refused before any file is touched.
    if (planes.empty() || openFiles(object) != 0) return nullptr;
    return std::make_unique<PageWriter>(object, config, std::move(planes));
}

}  // namespace flatbed
