#include "plugins/drivers/common/separations.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/paperprofile.h"

#include <algorithm>
#include <cstring>

int checkSeparation(const SEPARATIONREQUEST& request)
{
    if (request.bits != 8 && request.bits != 16) {
        KXLOG(LOG_LEVEL_ERROR, "%u bits per pixel is not supported", request.bits);
        return -1;
    }
    if (request.source == CS_BLACK) {
        if (request.pagesetup.colourspace == CS_BLACK)
            return 0;
        KXLOG(LOG_LEVEL_ERROR, "Gray not supported");
        return -1;
    }
    if (std::ranges::find(request.sources, request.source) != request.sources.end())
        return 0;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    KXLOG(LOG_LEVEL_ERROR, request.refusal, colourspaceHumanReadableName(request.source));
#pragma GCC diagnostic pop
    return -1;
}

std::unique_ptr<ColourSepsInfo> makeSeparation(const SEPARATIONREQUEST& request, const PAPERPROFILE& printer, const std::vector<CMYKCOLOUR>& device_spots)
{
    auto info = std::make_unique<ColourSepsInfo>();
    info->planes = unsigned(printer.bands.size());
    info->bytes_per_sample = request.bits / 8;
    info->no_colour = request.source != CS_BLACK && request.pagesetup.colourspace == CS_BLACK;
    if (request.source == CS_NCOLOUR || info->no_colour)
        return info;

    PAGESETUP source = request.pagesetup;
    source.colourspace = request.source;
    const auto channels = defaultColourspacePaperProfileFromPagesetup(source, request.bits, 256, &printer);
    info->seps = channels ? colourSepsInitFromPaperprofile(*channels, printer, request.bits, device_spots) : nullptr;
    if (!info->seps) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot generate separation table");
        return nullptr;
    }
    return info;
}

int convertSeparation(const ColourSepsInfo* info, const std::uint8_t* source, std::uint8_t* destination, unsigned pixels, const std::uint8_t* spot_planes)
{
    if (!info || info->no_colour)
        return -1;
    if (info->seps)
        return colourSepsConvert(*info->seps, source, destination, pixels, spot_planes);
    if (source != destination)
        std::memcpy(destination, source, std::size_t(pixels) * info->planes * info->bytes_per_sample);
    return 0;
}
