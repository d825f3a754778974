/*
 * Makes paper profiles from page set-ups and fills the gaps of existing ones. The default profile
 * first gets its band types from the colour space and the printer, then goes through the same
 * repair as any other. That takes fallback values from a media or page set-up, lengthens the ink
 * limits to the number of bands and completes each band. The remaining functions adapt, sort or
 * search the bands of a profile.
 */
#include "kxlib/output/paperprofile.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/items/output.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <numeric>

namespace {

// Inks that carry colour of their own: no lighter or grey form of another ink, nothing laid under or over the print.
bool isColourInk(const PAPERPROFILEBAND& band)
{
    // A type that isn't listed counts as a colour ink. A new band type for a light ink or a
    // coating has to be added here, or default profiles for many inks get a channel for it.
    static constexpr BANDTYPE others[] = {
        BAND_UNKNOWN,  BAND_WHITE,     BAND_LIGHT_CYAN, BAND_LIGHT_MAGENTA,     BAND_GREY, BAND_LIGHT_GREY, BAND_CLEAR,
        BAND_METALLIC, BAND_PALE_GREY, BAND_OPTIMISER,  BAND_MAINTENANCE_LIQUID};
    return !(band.flags & PAPERBAND_SPECIAL) && std::ranges::find(others, band.band_type) == std::end(others);
}

// Relies on the order of BANDTYPE, with only the process inks from cyan to black.
bool isProcessInk(BANDTYPE type) { return type >= BAND_CYAN && type <= BAND_BLACK; }

void repairBand(PAPERPROFILEBAND& band)
{
    if (band.bits >= 8) return;
    // Has to come first, because both lists below take their length from the levels. 2 bits give 4
    // levels.
    if (band.levels == 0) band.levels = std::uint16_t(1u << band.bits);
    // A list of the wrong length can't be matched to the levels and is replaced as a whole. 4
    // levels get 0, 1/3, 2/3 and 1. A single level gets 1, which avoids dividing by zero.
    if (band.tone_values.size() != band.levels) {
        band.tone_values.resize(band.levels);
        for (unsigned level = 0; level < band.levels; ++level)
            band.tone_values[level] = band.levels > 1 ? double(level) / (band.levels - 1) : 1.0;
    }
    // Unlike the tone values, only an empty list is filled: one of another length stays as it is.
    if (band.dot_values.empty()) {
        band.dot_values.resize(band.levels);
        std::iota(band.dot_values.begin(), band.dot_values.end(), std::uint16_t(0));
    }
}

void repair(PAPERPROFILE& profile, const std::string& driver_file_name, SERVER_COLOURSPACE colourspace,
            double x_resolution, double y_resolution, KXKEYTO<TYPE_USERGUI> options_key)
{
    if (profile.driver_file_name.empty()) profile.driver_file_name = driver_file_name;
    // CS_BLACK stands for unset here, so a profile with it takes the colour space of the set-up.
    if (profile.colourspace == CS_BLACK) profile.colourspace = colourspace;
    // Written as a negated comparison so that NaN is replaced too, not only zero and negative
    // numbers.
    if (!(profile.x_resolution > 0)) profile.x_resolution = x_resolution;
    // Needs x_resolution to be settled already, since y falls back on it: 720 and 0 from the
    // set-up give 720 by 720.
    if (!(profile.y_resolution > 0)) profile.y_resolution = y_resolution > 0 ? y_resolution : profile.x_resolution;
    if (!profile.driver_options && options_key.isSet())
        profile.driver_options = KXGetDBFileUsingKey<TYPE_USERGUI>(options_key);
    EnsurePaperProfileHasLInklimitArray(profile);
    for (PAPERPROFILEBAND& band : profile.bands) repairBand(band);
}

std::string driverOfPagesetup(const PAGESETUP& pagesetup)
{
    // The printer goes before the media set-up. The media set-up also answers when the printer's
    // key leads to nothing.
    if (pagesetup.printer_key.isSet())
        if (const auto printer = KXGetDBFileUsingKey<TYPE_PRINTER>(pagesetup.printer_key))
            return printer->driver_file_name;
    if (pagesetup.media_key.isSet())
        if (const auto media = KXGetDBFileUsingKey<TYPE_MEDIASETUP>(pagesetup.media_key))
            return media->driver_file_name;
    return "";
}

}  // namespace

void RepairPaperProfile(PAPERPROFILE& profile, const MEDIASETUP& media)
{
    // Goes before repair, which looks up the options key only while there are no driver options.
    // So the media set-up's own data win over those stored under its key.
    if (!profile.driver_options && media.driver_custom_data) profile.driver_options = media.driver_custom_data;
    repair(profile, media.driver_file_name, media.colourspace, media.x_resolution, media.y_resolution,
           media.driver_options_key);
}

void RepairPaperProfileUsingPagesetup(PAPERPROFILE& profile, const PAGESETUP& pagesetup)
{
    // The driver is looked up in the store only when the profile lacks its name. Otherwise the
    // empty string isn't used, because repair keeps a name that is set.
    repair(profile, profile.driver_file_name.empty() ? driverOfPagesetup(pagesetup) : "", pagesetup.colourspace,
           pagesetup.x_resolution, pagesetup.y_resolution, pagesetup.driver_options_key);
}

void EnsurePaperProfileHasLInklimitArray(PAPERPROFILE& profile)
{
    // Existing limits stay, and only missing ones are added by their place: with 2 limits and 4
    // bands, 300 and 400 follow. Limits beyond the number of bands aren't removed.
    for (std::size_t inks = profile.ink_limits.size(); inks < profile.bands.size(); ++inks)
        profile.ink_limits.push_back(100.0 * double(inks + 1));
}

std::optional<PAPERPROFILE> defaultColourspacePaperProfileFromPagesetup(const PAGESETUP& pagesetup, unsigned bits,
                                                                        unsigned levels, const PAPERPROFILE* printer)
{
    std::vector<BANDTYPE> types;
    switch (pagesetup.colourspace) {
    case CS_SEPARATIONS:
    case CS_RGB_SEPARATIONS: types = {BAND_BLACK}; break;
    case CS_CMYKNCOLOUR:
    case CS_NCOLOUR:
        if (pagesetup.colourspace == CS_CMYKNCOLOUR || !printer)
            types = {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
        // For CS_NCOLOUR the list is still empty here, so the bands come in the printer's order.
        // For CS_CMYKNCOLOUR the search also keeps the four process inks from being added again. A
        // type that the printer has twice gets one band.
        if (printer)
            for (const PAPERPROFILEBAND& band : printer->bands)
                if (isColourInk(band) && std::ranges::find(types, band.band_type) == types.end())
                    types.push_back(band.band_type);
        break;
    default:
        for (unsigned channel = 0; channel < NumberofBandsFromColourSpace(pagesetup.colourspace); ++channel)
            types.push_back(bandTypeFromColourspaceAndChannel(pagesetup.colourspace, channel));
    }

    PAPERPROFILE profile;
    profile.colourspace = pagesetup.colourspace;
    for (const BANDTYPE type : types)
        profile.bands.push_back({.bits = std::uint16_t(bits),
                                 .levels = std::uint16_t(levels),
                                 .band_type = type,
                                 .flags = PAPERBAND_HOST_DEFAULT});
    // Completes what the bands leave open: with 2 bits and 0 levels, for instance, they get 4
    // levels and the lists to match. The result always holds a profile.
    RepairPaperProfileUsingPagesetup(profile, pagesetup);
    return profile;
}

std::optional<PAPERPROFILE> CreateDefaultPaperProfileFromPagesetup(const PAGESETUP& pagesetup, unsigned bits,
                                                                   unsigned levels)
{
    return defaultColourspacePaperProfileFromPagesetup(pagesetup, bits, levels, nullptr);
}

bool isCoating(BANDTYPE type) { return type == BAND_WHITE || type == BAND_CLEAR || type == BAND_METALLIC; }

void UpdatePaperProfileForContoneDevices(PAPERPROFILE& profile, const OUTPUTDRIVERINFO& info, unsigned bits)
{
    if (info.flags & OUTPUTDRIVER_SCREENED) return;
    for (PAPERPROFILEBAND& band : profile.bands) {
        band.bits = std::uint16_t(bits);
        band.levels = 2;
    }
}

void sortCustomPaperProfileChannels(PAPERPROFILE& profile)
{
    // Inks other than the four share one sort key just after black, and the stable sort keeps them
    // in their order: white, black, cyan, clear becomes cyan, black, white, clear.
    if (profile.flags & PAPERPROFILE_CUSTOM_SEPARATION)
        std::ranges::stable_sort(profile.bands, {}, [](const PAPERPROFILEBAND& band) {
            return isProcessInk(band.band_type) ? int(band.band_type) : int(BAND_BLACK) + 1;
        });
}

int findBandindexInPaperprofile(const PAPERPROFILE& profile, BANDTYPE type)
{
    const auto band = std::ranges::find(profile.bands, type, &PAPERPROFILEBAND::band_type);
    return band == profile.bands.end() ? -1 : int(band - profile.bands.begin());
}
