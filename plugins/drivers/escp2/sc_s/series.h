#pragma once
// What the signage printers of the SC-S series share.

#include "plugins/drivers/escp2/common/production.h"

namespace escp2::sc_s {

enum : std::uint8_t { VINYL, BANNER, FILM };     // PAPER_TYPE: the kinds that have print modes of their own
enum : int { NO_SPECIAL_INK, WHITE, METALLIC };  // SPECIAL_INK

inline constexpr std::uint8_t paper_kinds[] = {VINYL, BANNER, FILM, FILM, VINYL, VINYL, VINYL};
inline constexpr DRIVEROPTION paperTypeOption =
    choice(10, "Paper Type", texts<"Vinyl", "Banner", "Backlit Film", "Frontlit Film", "Canvas", "Textile", "Other">, 0,
           PAPER_TYPE)
        .coded(paper_kinds, VINYL);
inline constexpr DRIVEROPTION printModeOption = choice(11, "Print mode", {}, 0, PRINT_MODE, UGD_PRINT_MODE);

inline std::string modeName(const PRINTMODE& mode)
{
    char name[80];
    std::snprintf(name, sizeof name, "%ux%udpi - %u Pass", mode.x_dpi, mode.y_dpi, mode.passes);
    return mode.detail ? std::string(name) + " - " + mode.detail : name;
}

inline std::uint32_t feedOffset(const PAGE& page)  // 71 stands for 0 %
{
    return std::uint32_t(int(page.settings.number(FEED_ADJUSTMENT) * 100) + 71);
}
inline bool hasSpecialInk(const PAGE& page) { return page.settings[SPECIAL_INK] != NO_SPECIAL_INK; }
inline std::uint32_t specialInk(const PAGE& page) { return page.settings[SPECIAL_INK] == WHITE ? 0x61 : 0x81; }

// clang-format off
inline constexpr COMMAND header[] = {
    {jobRecords<118>},
    {"SN", {0, 0x08, 0}},
    {"SN", {0, 0x82, feedOffset}},
    dryingTime,
    {"IK", {0, specialInk}, hasSpecialInk},
    {startOfPageWithMode},
    {sizeAndStartOfImage},
};

// The SC-S60600 and SC-S40600 have these options, and these modes for film.
inline constexpr DRIVEROPTION four_ink_options[] = {
    paperTypeOption,
    printModeOption,
    customPaperOption(15),
    directionOption(12),
    dryingTimeOption(13),
    feedOffsetOption(14),
};
// The columns are dpi, passes, weave, dot size, quality and detail.
inline constexpr PRINTMODE four_ink_film_modes[] = {
    inPasses(1440, 1440, 12, 240, 17),
    inPasses(1440, 1440, 16, 241, 17),
    inPasses(1440, 1440, 24, 242, 17),
};
// clang-format on

constexpr MODEL series()
{
    MODEL model = productionPrinter;
    model.options_version = 2;
    model.options = four_ink_options;
    model.mode_option.name = modeName;
    model.header = header;
    model.functions = signagePrinterFunctions;
    model.auto_nozzle_check = 0x10;
    return model;
}

}  // namespace escp2::sc_s
