/*
 * Finds where each ink of a print file lies in the lines that a driver gets. The answer keeps the
 * order of the inks asked for, so a writer can walk through it and put out its records in file
 * order, whatever the order of the profile's bands. The dot size is checked before the inks are
 * looked up, and the first failure ends the search.
 */
#include "plugins/drivers/other/common/planes.h"

#include "kxlib/log/log.h"
#include "kxlib/output/paperprofile.h"

namespace other {

std::vector<unsigned> findPlanes(const OutputDriverObject& object, std::span<const BANDTYPE> inks, unsigned bits)
{
    // Bands whose ink nobody asked for are checked too: a caller finds a plane by multiplying its
    // index by one plane size, so a band of another size would shift the planes behind it.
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
            // A list without the missing ink would be worse than none, as the file would then lack
            // a record in each line.
            return {};
        }
        planes.push_back(unsigned(plane));
    }
    return planes;
}

}  // namespace other
