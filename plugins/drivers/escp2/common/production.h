#pragma once
// What the descriptions of the production printers share: those for dye sublimation and for signage print on rolls, and
// keep the settings of their media under a number.

#include "plugins/drivers/escp2/common/driver.h"

namespace escp2 {

constexpr PRINTMODE inPasses(unsigned x_dpi, unsigned y_dpi, unsigned passes, std::uint8_t weave, std::uint8_t dot_size,
                             const char* quality = "", const char* detail = nullptr)
{
    return {.x_dpi = x_dpi,
            .y_dpi = y_dpi,
            .bits = 2,
            .dot_size = dot_size,
            .weave = weave,
            .quality = quality,
            .detail = detail,
            .passes = passes};
}

// Clients change this option by one at a time.
constexpr DRIVEROPTION stepped(DRIVEROPTION option, const char* unit = "")
{
    option.row.step = 1;
    option.row.unit = unit;
    return option;
}
constexpr DRIVEROPTION customPaperOption(unsigned id)
{
    return stepped(integer(id, "Custom Paper #", 1, 30, 1, CUSTOM_PAPER, UGD_MORE));
}
constexpr DRIVEROPTION directionOption(unsigned id)
{
    return choice(id, "Direction Control", texts<"Bi-Directional", "Uni-Directional">, 1, UNIDIRECTIONAL,
                  UGD_DIRECTION);
}
constexpr DRIVEROPTION dryingTimeOption(unsigned id)
{
    return integer(id, "Drying time (secs)", 0, 0, 0, DRYING_TIME, UGD_DRYING_TIME);
}
constexpr DRIVEROPTION feedOffsetOption(unsigned id)
{
    return decimal(id, "Paper feed adjustment offset (-0.7% - 0.7%)", -0.7, 0.7, 0, FEED_ADJUSTMENT, UGD_MORE);
}

inline constexpr SERVER_COLOURSPACE fourColourspaces[] = {CS_CMYK, CS_BLACK};
inline constexpr unsigned separatingFlags = OUTPUTDRIVER_COLOUR_SEPS | OUTPUTDRIVER_NCOLOUR_SEPS;

// clang-format off
inline constexpr INK fourInks[] = {
    {BAND_CYAN, COLOUR_PAGES, {0x02}},
    {BAND_MAGENTA, COLOUR_PAGES, {0x01}},
    {BAND_YELLOW, COLOUR_PAGES, {0x04}},
    {BAND_BLACK, EVERY_PAGE, {0x00}},
};

template <std::size_t LongestName> inline constexpr COMMAND jobRecords[] = {
    {startOfJob},
    {"JS", jobName<LongestName>},
    {"JH", hostName},
    {"JU", userName},
    {"HD", producerField},
    {"HD", systemField},
    {"EX", {0, 0, 0, 0, 0x1C, CUSTOM_PAPER, 0}},
};
inline constexpr COMMAND dryingTime{"DR", {0, 0x01, word(DRYING_TIME)}};
inline constexpr COMMAND startOfPageWithMode[] = {
    {startOfPage},
    {"(i", {1, weave, 0}},
    {"(e", {0, dotSize}},
};
inline constexpr COMMAND sizeAndStartOfImage[] = {{pageSize}, skipHead, startOfImage};
inline constexpr COMMAND productionTrailer[] = {
    formFeed, reset, enterRemoteMode,
    {"LD", {}},
    {"JE", {0}},
    leaveRemoteMode,
};
// clang-format on

inline PLACEMENT onRoll(const SETTINGS&)
{
    constexpr double margin = 0.197;  // inches
    return placeImage(true, false, margin, margin);
}

// A description begins as a copy of this one, which is that of a printer with four inks.
inline constexpr MODEL productionPrinter{
    .flags = OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_RESOLUTION | OUTPUTDRIVER_PAPER_PROFILE |
             OUTPUTDRIVER_NOZZLE_CHECK | OUTPUTDRIVER_STATUS_MONITOR | OUTPUTDRIVER_UNUSED_10000,
    .colourspaces = fourColourspaces,
    .inks = fourInks,
    .planes = 4,
    .scale_factor = 1.6,
    .profile_advice = "Please change it in the pagesetup control panel",
    .placement = onRoll,
    .trailer = productionTrailer,
    .last_band = LASTBAND::ROW_BY_ROW,
    .black_first = true,
};

}  // namespace escp2
