#include "plugins/drivers/other/common/planes.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/paperprofile.h"

namespace other {

PAPERPROFILE profileOfInks(std::span<const BANDTYPE> inks, unsigned bits)
{
    PAPERPROFILE profile;
    for (const BANDTYPE ink : inks) {
        PAPERPROFILEBAND& band = profile.bands.emplace_back();
        band.bits = std::uint16_t(bits);
        band.levels = std::uint16_t(1u << bits);
        band.band_type = ink;
        if (ink == BAND_WHITE || ink == BAND_CLEAR) band.flags = PAPERBAND_SPECIAL;
    }
    return profile;
}

bool acceptsPage(const OutputDriverObject& object, std::span<const SERVER_COLOURSPACE> colourspaces)
{
    if (object.colourspace == CS_SEPARATIONS || std::ranges::count(colourspaces, object.colourspace)) return true;
    KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(object.colourspace));
    return false;
}

std::vector<unsigned> findPlanes(const OutputDriverObject& object, std::span<const BANDTYPE> inks, unsigned bits)
{
    for (const PAPERPROFILEBAND& band : object.paper_profile.bands)
        if (band.bits != bits) {
            KXLOG(LOG_LEVEL_ERROR, "The paper profile has %u bits for bandtype %d, the printer wants %u", band.bits,
                  int(band.band_type), bits);
            return {};
        }
    std::vector<unsigned> planes;
    for (const BANDTYPE ink : inks) {
        const int plane = findBandindexInPaperprofile(object.paper_profile, ink);
        if (plane < 0) {
            KXLOG(LOG_LEVEL_ERROR, "The paper profile lacks an ink that the driver's options name (bandtype %d)",
                  int(ink));
            return {};
        }
        planes.push_back(unsigned(plane));
    }
    return planes;
}

void putLittleEndian(std::string& stream, std::uint32_t value, unsigned bytes)
{
    for (unsigned i = 0; i < bytes; ++i) stream.push_back(char(value >> 8 * i & 0xff));
}

}  // namespace other
