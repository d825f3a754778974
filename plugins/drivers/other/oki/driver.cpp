// The driver of OKI's toner printers: what it says of itself, and its toners. Some models have white or clear as a
// fifth.

#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/other/common/planes.h"
#include "plugins/drivers/other/oki/job.h"
#include "plugins/drivers/other/oki/options.h"

#include "kxlib/system/units.h"

namespace oki {
namespace {

OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = NAME,
                          .family = "PCL",
                          .version = "1.01",
                          .extension = ".pcl",
                          .flags = OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION |
                                   OUTPUTDRIVER_PAGE_API | OUTPUTDRIVER_COLOUR_SEPS | OUTPUTDRIVER_PAPER_PROFILE |
                                   OUTPUTDRIVER_UNUSED_10000 | OUTPUTDRIVER_NCOLOUR_SEPS |
                                   OUTPUTDRIVER_HARDWARE_MARGINS,
                          .colourspaces = {std::begin(colourspaces), std::end(colourspaces)}};
    describeOptions(info);
    return info;
}

int imagingModel() { return 3; }

int getResolution(PAGESETUP& pagesetup, const USEROPTIONS& options)
{
    // The resolution isn't an option of its own: it follows from the print quality, and the two
    // directions are set separately.
    const QUALITY& quality = qualityOf(decodeSettings(options));
    pagesetup.x_resolution = quality.x_dpi;
    pagesetup.y_resolution = quality.y_dpi;
    return 0;
}

int hardwareMargins(MEDIASETUP& media)
{
    const SETTINGS settings = decodeSettings(media.driver_options_key);
    const PAPERSIZE& sheet = paperSizes[settings[SHEET_SIZE]];
    const bool custom = sheet.code == CUSTOM_SIZE;
    // The same sixth of an inch that printedArea() takes off each edge of a sheet of known size:
    // 100 pixels at 600 dpi, 200 at 1200. Change both together.
    media.hardware_margin_left = media.hardware_margin_right = 1.0 / 6;
    media.hardware_margin_top = media.hardware_margin_bottom = 1.0 / 6;
    // Known sheets are measured in 600ths of an inch, so 5100 is 8.5 inches; a custom size comes
    // in millimetres, so 254 is 10 inches.
    media.cut_sheet_width = custom ? MillimetresToInches(settings.number(CUSTOM_WIDTH)) : sheet.width_600 / 600.0;
    media.cut_sheet_height = custom ? MillimetresToInches(settings.number(CUSTOM_HEIGHT)) : sheet.height_600 / 600.0;
    return 0;
}

PAPERPROFILE builtInProfile(const SETTINGS& settings, SERVER_COLOURSPACE page)
{
    // Takes its bits from the quality, as planesOf() does when it looks for the planes of a page.
    PAPERPROFILE profile = profileOfInks(tonersOf(settings, page), qualityOf(settings).bits);
    for (PAPERPROFILEBAND& band : profile.bands) {
        band.scale_factor = 1.0;
        // Adds to the flags and keeps those already set.
        if (band.flags & PAPERBAND_SPECIAL) band.flags |= PAPERBAND_OWN_COVERAGE;
        if (band.band_type == BAND_CLEAR) band.name = "Clear";
    }
    profile.ink_limits = {100, 200, 230, 241, 242};
    // Cuts the limits to one for each band: four bands keep 100, 200, 230 and 241, a single band
    // just 100.
    profile.ink_limits.resize(profile.bands.size());
    return profile;
}

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    const SETTINGS settings = decodeSettings(pagesetup.driver_options_key);
    // Answers null when the profile was made with the same ink type, or else the message for the
    // user. Other settings may differ without objection.
    const auto objection = [&](const USERGUI* made_with) -> const char* {
        if (decodeSettings(made_with)[INK_TYPE] == settings[INK_TYPE]) return nullptr;
        return "Error: selected paper profile's (inktype) setting does not match pagesetup's. Please change it and try again";
    };
    // Both functions refer to local variables, so they may be called during this call but not
    // kept. The built-in profile isn't made until its function is called.
    return choosePaperProfile(pagesetup, {.driver_file_name = "drv-oki-pro-9000.so",
                                          .colourspaces = colourspaces,
                                          .objection = objection,
                                          .built_in = [&] { return builtInProfile(settings, pagesetup.colourspace); }});
}

std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile)
{
    // The choice is cast as it stands, so the choices of INK_GENERATION must keep the numbering of
    // PLATEGENERATION. White and clear share the one choice.
    const auto generation = PLATEGENERATION(decodeSettings(request.pagesetup.driver_options_key)[INK_GENERATION]);
    // The request is completed in place, so this has to come before makeSeparation().
    request.sources = colourspaces;
    request.plates = {{BAND_WHITE, generation}, {BAND_CLEAR, generation}};
    return makeSeparation(request, profile);
}

}  // namespace
}  // namespace oki

EXPORT_DRIVER(oki)
EXPORT_OPTION_UPDATE(oki)
EXPORT_RESOLUTION(oki)
EXPORT_HARDWARE_MARGINS(oki)
EXPORT_PAPER_PROFILE(oki)
EXPORT_SEPARATION(oki)
EXPORT_JOB_AND_PAGE_CALLS(oki)
