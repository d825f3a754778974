#include "libs/hp_common/row_converter.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"

#include <cstring>

namespace hp {

std::optional<ROWCONVERTER> ROWCONVERTER::create(const RASTERFORMAT& format, std::string_view colourspace,
                                                 unsigned width, std::string_view additive)
{
    if (colourspace.find_first_not_of(format.channels) != colourspace.npos) {
        KXLOG(LOG_LEVEL_ERROR, "Source channel could not be found in printer channels");
        return std::nullopt;
    }
    if (format.bits > 16) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported bpp value of %u", format.bits);
        return std::nullopt;
    }

    ROWCONVERTER converter;
    converter.format_ = format;
    converter.width_ = width;
    for (const char letter : format.channels) {
        HPBAND band;
        if (const auto plane = colourspace.rfind(letter); plane != colourspace.npos) band.input_plane = int(plane);
        if (additive.find(letter) != additive.npos) band.no_ink = 0xFF;
        converter.bands_.push_back(band);
    }
    if (format.bits >= 8 && colourspace != format.channels) converter.arranged_.resize(converter.bytesPerRow());
    return converter;
}

void ROWCONVERTER::arrange(const std::uint8_t* line, std::uint8_t* planes) const
{
    const std::size_t bytes = format_.bytesPerChannel(width_);
    for (const HPBAND& band : bands_) {
        if (band.input_plane < 0) std::memset(planes, band.no_ink, bytes);
        else if (format_.bits == 2) bitShuffleLineToPixel2bpp(line + band.input_plane * bytes, planes, bytes / 2);
        else std::memcpy(planes, line + band.input_plane * bytes, bytes);
        planes += bytes;
    }
}

void ROWCONVERTER::convert(const std::uint8_t* line, std::uint8_t* row)
{
    if (format_.bits < 8) return arrange(line, row);
    if (!arranged_.empty()) {
        arrange(line, arranged_.data());
        line = arranged_.data();
    }
    KX_interleavedLineToPixel(line, row, width_, 1, bands_.size(), format_.bits);
}

}  // namespace hp
