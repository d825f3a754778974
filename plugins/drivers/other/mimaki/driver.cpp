// The driver of Mimaki's JV400 roll printers: what it says of itself, and its four or six colours and white.

#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/common/printers.h"
#include "plugins/drivers/other/mimaki/options.h"
#include "plugins/drivers/other/mimaki/stream.h"

#include "kxlib/usergui/settings.h"

namespace mimaki {
namespace {

// Also the start of the title of the options dialog.
constexpr const char* NAME = "Mimaki JV400-130/160LX, JV400-130/160SUV";

constexpr PRINTERNAME printers[] = {{"JV400-130LX"}, {"JV400-160LX"}, {"JV400-130SUV"}, {"JV400-160SUV"}};

OUTPUTDRIVERINFO describe()
{
    // The two lists of resolutions are read side by side: 900 x 900, 900 x 1200, 1200 x 900 and
    // 1200 x 1200. A new one needs an entry in both, at the same place. The id of the ink option
    // is looked up in the table of options, so it follows a change there.
    return {.display_name = NAME,
            .family = "MRL",
            .version = "1.02",
            .extension = ".mrl",
            .flags = OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_COLOUR_SEPS |
                     OUTPUTDRIVER_PAPER_PROFILE | OUTPUTDRIVER_UNUSED_10000 | OUTPUTDRIVER_NCOLOUR_SEPS,
            .x_resolutions = {900, 900, 1200, 1200},
            .colourspaces = {std::begin(colourspaces), std::end(colourspaces)},
            .y_resolutions = {900, 1200, 900, 1200},
            .models = printersNamed("Mimaki ", printers),
            .series_words = {"Mimaki"},
            .ink_option = idOfAny(options, {INK_CONFIGURATION})};
}

int imagingModel() { return 3; }

// The dialog is built from the same table that decodeOptions() reads, so the two can't disagree on
// an option's id or default.
USERGUI getOptions(int item_id) { return storedOrDefaultOptions(item_id, std::string(NAME) + " Options", 5, options); }
int putOptions(int item_id, USERGUI& edited) { return KXOutputDriverPutCustomData(item_id, edited); }

// Only Hexachrome pages make demands on the ink set. They are refused when it has four colours, as
// there would be no orange or green to print them with.
bool hasInksFor(SERVER_COLOURSPACE colourspace, const SETTINGS& settings)
{
    if (colourspace != CS_HEXACHROME || hasSixColours(settings)) return true;
    KXLOG(LOG_LEVEL_ERROR, "Requested 6 colour ouput, however selected inkset is only 4 colour");
    return false;
}

// The bands depend on the page as well as on the ink set: with "4 Colour + White" a black page
// gets two, black and white, and a CMYK page five. Orange and green need both six colours in the
// printer and a page that uses them.
std::optional<PAPERPROFILE> builtInProfile(const SETTINGS& settings, SERVER_COLOURSPACE page)
{
    if (!hasInksFor(page, settings)) return std::nullopt;
    std::vector<BANDTYPE> inks;
    if (page != CS_BLACK) inks = {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW};
    inks.push_back(BAND_BLACK);
    if (hasSixColours(settings) && isUsedOn(page, SIX_COLOUR_PAGES)) inks.insert(inks.end(), {BAND_ORANGE, BAND_GREEN});
    if (hasWhite(settings)) inks.push_back(BAND_WHITE);

    PAPERPROFILE profile = profileOfInks(inks, bitsOf(settings));
    // White was added last, so back() is its band. An ink added after it would get white's limit
    // of coverage instead.
    if (hasWhite(settings)) {
        profile.bands.back().flags |= PAPERBAND_OWN_COVERAGE;
        profile.bands.back().maximum_coverage = 75;
    }
    return profile;
}

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    const SETTINGS settings = decodeOptions(pagesetup.driver_options_key, options);
    // Null means that the profile fits. The ink set is compared first, so if both settings differ
    // the user is told about that one, and about the drop type at the next try. Other options,
    // such as heaters and drying times, don't rule out a profile.
    const auto objection = [&](const USERGUI* made_with) -> const char* {
        const SETTINGS then = decodeOptions(made_with, options);
        if (then[INK_CONFIGURATION] != settings[INK_CONFIGURATION])
            return "Error: selected paper profile's (inktype) setting does not match media's. Please change it and try again";
        if (then[DROP_TYPE] != settings[DROP_TYPE])
            return "Error: selected paper profile's (drop type) setting does not match media's. Please change it and try again";
        return nullptr;
    };
    // The built-in profile is made only when it is called for, from the settings of this page
    // setup and its colourspace. It may itself come back empty, if a Hexachrome page meets four
    // colours.
    return choosePaperProfile(pagesetup, {.driver_file_name = "drv-mimaki-jv400.so",
                                          .colourspaces = colourspaces,
                                          .advice = "Please change it in the pagesetup control panel",
                                          .complete_dots = true,
                                          .objection = objection,
                                          .built_in = [&] { return builtInProfile(settings, pagesetup.colourspace); }});
}

// Sets out what this printer can separate and leaves the work to makeSeparation().
std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile)
{
    const SETTINGS settings = decodeOptions(request.pagesetup.driver_options_key, options);
    request.sources = colourspaces;
    request.refusal = "Src colourspace must be CMYK not";
    request.plates = {{BAND_WHITE, PLATEGENERATION(settings[WHITE_GENERATION])}};
    // The inks are checked against the source colourspace before a profile is looked for, so a
    // Hexachrome source on four colours ends with the message from hasInksFor(). The lambda refers
    // to settings, a local variable, so it can be called only until this function returns.
    request.printer = [&] {
        return hasInksFor(request.source, settings) ? paperProfile(request.pagesetup) : std::nullopt;
    };
    return makeSeparation(request, profile);
}

}  // namespace
}  // namespace mimaki

EXPORT_DRIVER(mimaki)
EXPORT_PAPER_PROFILE(mimaki)
EXPORT_SEPARATION(mimaki)
