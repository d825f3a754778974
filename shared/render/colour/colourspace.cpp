/*
 * Builds the part of a colour space object that the page set-up and the paper profiles decide, and
 * frees the device chain again. The bands of the colour space's profile get one tone curve apiece;
 * the second separation table and then the first are merged into these curves, and after that
 * pointers to the finished tables go to channel_luts. Curves of device spots are appended behind
 * them. The order matters, since merging rewrites the curves while the pointers must stay good as
 * long as the object lives.
 */
#include "shared/render/colour/colourspace.h"

#include "kxlib/colour/lut.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <utility>

COLOURSPACEOBJECT::~COLOURSPACEOBJECT() { dropDeviceChain(); }

// The driver's pointers are set to null as they are handed back, so a second call, such as the
// destructor's after a table has replaced the chain, frees nothing twice. The driver must still be
// alive here.
void COLOURSPACEOBJECT::dropDeviceChain()
{
    ink_limiter.reset();
    custom_seps.reset();
    if (six_colour) driver->OutputDriverFree6Colour(std::exchange(six_colour, nullptr));
    if (driver_seps) driver->OutputDriverColourSepsFree(std::exchange(driver_seps, nullptr));
}

bool COLOURSPACEOBJECT::hasCurves() const
{
    return std::ranges::any_of(channel_luts, [](const void* table) { return table != nullptr; });
}

bool hasSecondSet(SERVER_COLOURSPACE source)
{
    return source == CS_CMYK_AND_CMYK || source == CS_CMYK_AND_HEXACHROME || source == CS_CMYK_AND_CMYKRGB ||
           source == CS_CMYK_AND_NCOLOUR;
}

// Behind the curves that are there.
static int KXMergeLUT(COLOURSPACEOBJECT& object, KXKEYTO<TYPE_SEPARATIONTABLE> key)
{
    // An unset key is a success that changes nothing. A key without a record gives a warning and
    // the page goes on, while a malformed table or a failed merge ends in -1.
    if (!key.isSet()) return 0;
    const auto table = KXGetDBFileUsingKey(key);
    if (!table) {
        KXLOG(LOG_LEVEL_WARNING, "The set-up names a separation table that is missing. The page is printed without it");
        return 0;
    }
    if (!EnsureCurveHasListofKXDOTGAINCURVE(*table)) {
        KXLOG(LOG_LEVEL_ERROR, "LUT is malformed");
        return -1;
    }
    std::string channels;
    bool fits = false;
    for (KXDOTGAINCURVE& channel : object.curves) {
        const auto curve = std::ranges::find(table->curves, channel.band_type, &KXDOTGAINCURVE::band_type);
        channels += (channels.empty() ? "" : ", ") + std::to_string(channel.band_type);
        if (curve == table->curves.end()) continue;
        fits = true;
        KXDOTGAINCURVE copy = *curve;
        // A null from curveTable stands for the identity, so such a curve is not merged, though it
        // still counts as fitting.
        if (curveTable(copy, 8) && mergeLUTs(channel, *curve, object.bits)) return -1;
    }
    std::string name;
    KXDBFindIdFromKey(key, TYPE_SEPARATIONTABLE, &name);
    if (!fits)
        KXLOG(
            LOG_LEVEL_WARNING,
            "The separation table %s has no curve for this paper's colours, whose band_type is %s. It changes nothing",
            name.c_str(), channels.c_str());
    return 0;
}

// The curves of the page's device spots; those of a page of light are turned into ink first. An identity takes no
// memory and no time.
static int loadSpotCurves(COLOURSPACEOBJECT& object, const PAGECOLOURS& page)
{
    // For a page of light the table maps 0 to 255 and 255 to 0; for a page of inks it stays empty.
    KXDOTGAINCURVE to_ink;
    for (unsigned v = 0; isAdditiveColourspace(page.colourspace) && v < 256; ++v)
        to_ink.table.push_back(static_cast<std::uint8_t>(255 - v));
    for (const CMYKCOLOUR& spot : page.device_spots) {
        // The null goes in first, so that spot_luts keeps one entry per device spot even where an
        // identity is skipped below.
        object.spot_luts.push_back(nullptr);
        KXDOTGAINCURVE curve = to_ink;
        if (spot.dotgain_key.isSet()) {
            const auto stored = KXGetDBFileUsingKey(spot.dotgain_key);
            if (!stored) {
                KXLOG(LOG_LEVEL_ERROR, "Cannot load dotgain curve for devicespotcolour %s", spot.name.c_str());
                return -1;
            }
            if (mergeLUTs(curve, *stored, object.bits)) return -1;
        }
        curve.band_type = BAND_DEVICE_SPOT;
        if (!curveTable(curve, object.bits)) continue;
        object.curves.push_back(std::move(curve));
        object.spot_luts.back() = curveTable(object.curves.back(), object.bits);
    }
    return 0;
}

std::unique_ptr<COLOURSPACEOBJECT> CreateDefaultColourSpaceObject(const RENDEROBJECT& stage, const KXJOB& job,
                                                                  PAGESETUP& pagesetup, unsigned bits)
{
    if (bits != 8 && bits != 16) {
        KXLOG(LOG_LEVEL_ERROR, "unsupported bit depth of %u encountered", bits);
        return nullptr;
    }
    auto object = std::make_unique<COLOURSPACEOBJECT>();
    object->bits = bits;
    object->merge_without_masks = imagingSettings().old_merging;
    object->x_resolution = stage.x_resolution;
    object->y_resolution = stage.y_resolution;

    auto printer = GetPaperProfileForPagesetup(pagesetup);
    if (!printer) return nullptr;
    auto colours = stage.colourspace_paper_profile ? stage.colourspace_paper_profile
                                                   : getColourspacePaperProfileForPagesetup(pagesetup);
    if (!colours) return nullptr;
    // Sorted before the curves are made, because curves and channel_luts take their order from
    // these bands.
    sortCustomPaperProfileChannels(*colours);
    object->paper_profile = std::move(*printer);
    object->colourspace_paper_profile = std::move(*colours);
    const std::vector<PAPERPROFILEBAND>& planes = object->paper_profile.bands;
    object->planes = static_cast<unsigned>(planes.size());
    // The channels of N-colour stand in the printer's order already.
    const SERVER_COLOURSPACE space = pagesetup.colourspace;
    const bool begins_with_cmyk = !isLightOrBlack(space) && space != CS_NCOLOUR;
    object->kcmy = begins_with_cmyk && !(job.flags & JOB_NO_SEPARATIONS) && !planes.empty() &&
                   planes.front().band_type == BAND_BLACK;

    for (const PAPERPROFILEBAND& band : object->colourspace_paper_profile.bands)
        object->curves.push_back({.name = band.name, .band_type = band.band_type});
    // The second table goes in before the first, so a value passes the second's curve and the
    // result passes the first's.
    if (KXMergeLUT(*object, pagesetup.second_separation_table_key) ||
        KXMergeLUT(*object, pagesetup.first_separation_table_key))
        return nullptr;
    // Room for the spots is made before pointers are taken, so that push_back in loadSpotCurves
    // moves no curve they point into.
    object->curves.reserve(object->curves.size() + stage.device_spots.size());
    for (KXDOTGAINCURVE& curve : object->curves) object->channel_luts.push_back(curveTable(curve, bits));
    return loadSpotCurves(*object, stage) ? nullptr : std::move(object);
}
