/*
 * Decides which colour spaces the driver offers and which paper profile a page gets. The shared
 * chooser receives the driver's conditions and a function that makes the built-in profile when it
 * is wanted. That profile has one band for each ink or colour, with limits that depend on whether
 * the driver screens, on its resolution and on whether it uses Canon's library.
 */
#include "plugins/drivers/canon/garo/common/paper_profile.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"

namespace garo {
namespace {

constexpr SERVER_COLOURSPACE screened_colourspaces[] = {CS_CMYK, CS_BLACK};
// Grey must stay last, because colourspaces() drops it by taking only the first two.
constexpr SERVER_COLOURSPACE contone_colourspaces[] = {CS_RGB, CS_CMYK, CS_GREY};

// planesOf counts on this order when it picks bands by number, such as 3 for black.
std::vector<BANDTYPE> bandsOf(SERVER_COLOURSPACE colourspace)
{
    switch (colourspace) {
    case CS_CMYK: return {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
    case CS_RGB: return {BAND_RED, BAND_RGB_GREEN, BAND_BLUE};
    case CS_GREY: return {BAND_GREYSCALE};
    default: return {};
    }
}

// `ink_limits` are the totals for one to four inks on each other, or none. The host deepens contone bands.
PAPERPROFILE makeProfile(const std::vector<BANDTYPE>& bands, double coverage, std::vector<double> ink_limits)
{
    PAPERPROFILE profile;
    for (const BANDTYPE type : bands)
        profile.bands.push_back({.bits = 1, .levels = 2, .band_type = type, .maximum_coverage = coverage});
    // There can't be more inks on each other than there are bands, so a single black band keeps
    // only the first total, 100.
    ink_limits.resize(std::min(ink_limits.size(), bands.size()));
    profile.ink_limits = std::move(ink_limits);
    return profile;
}

std::optional<PAPERPROFILE> builtInProfile(const PAGESETUP& pagesetup)
{
    if (model.rip_screens) {
        // Every colour space except CMYK gets a single black band here.
        const auto inks = pagesetup.colourspace == CS_CMYK ? bandsOf(CS_CMYK) : std::vector{BAND_BLACK};
        // 1200 by 1200 has a coverage of 80; any other resolution, such as 2400 by 1200, has 60
        // and lower totals for three and four inks.
        const bool coarse = int(pagesetup.x_resolution) == 1200 && int(pagesetup.y_resolution) == 1200;
        return coarse ? makeProfile(inks, 80, {100, 200, 270, 275}) : makeProfile(inks, 60, {100, 200, 230, 245});
    }
    const std::vector<BANDTYPE> bands = bandsOf(pagesetup.colourspace);
    if (model.usesLibrary()) return makeProfile(bands, 0, {100, 165, 168, 170});
    if (!bands.empty()) return makeProfile(bands, 0, {});
    KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(pagesetup.colourspace));
    return std::nullopt;
}

}  // namespace

std::span<const SERVER_COLOURSPACE> colourspaces()
{
    if (model.rip_screens) return screened_colourspaces;
    // Only the maker's library has tables for grey.
    return std::span(contone_colourspaces).first(model.usesLibrary() ? 3 : 2);
}

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    constexpr const char* advice = "Please change it in the pagesetup control panel";
    return choosePaperProfile(pagesetup, {.driver_file_name = model.file_name,
                                          .colourspaces = model.rip_screens ? colourspaces() : contone_colourspaces,
                                          .advice = advice,
                                          .colourspace_advice = model.rip_screens ? nullptr : advice,
                                          .complete_dots = model.rip_screens,
                                          .built_in = [&] { return builtInProfile(pagesetup); }});
}

}  // namespace garo
