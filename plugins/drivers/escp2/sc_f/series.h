#pragma once
// What the dye-sublimation printers of the SC-F series share.

#include "plugins/drivers/escp2/common/production.h"

namespace escp2::sc_f {

enum : int { FABRIC, RIGID };  // PAPER_TYPE

// clang-format off
// These are the modes of the SC-F9300, and of the SC-F9400 with four colours.
// The columns are dpi, passes, weave, dot size, quality and detail.
inline constexpr PRINTMODE fabric_modes[] = {
    inPasses( 360,  720,  1, 240, 17, "", "Draft"),
    inPasses( 360,  720,  1, 241, 17),
    inPasses( 360,  720,  2, 242, 17),
    inPasses( 360,  720,  3, 243, 17),
    inPasses( 720,  720,  2, 240, 17, "", "Speed"),
    inPasses( 720,  720,  2, 241, 17),
    inPasses( 720,  720,  3, 242, 17),
    inPasses( 720,  720,  4, 243, 17),
    inPasses( 720,  720,  4, 244, 18, "", "High Quality"),
    inPasses( 720,  720,  5, 245, 17),
    inPasses( 720,  720,  5, 246, 18, "", "High Quality"),
    inPasses( 720, 1440,  6, 240, 17),
    inPasses( 720, 1440,  6, 241, 18, "", "High Quality"),
    inPasses( 720, 1440,  8, 242, 17),
    inPasses( 720, 1440,  8, 243, 18, "", "High Quality"),
};
inline constexpr PRINTMODE rigid_modes[] = {
    inPasses( 720, 1440,  6, 240, 17),
    inPasses( 720, 1440,  8, 243, 18, "", "High Quality"),
};

constexpr DRIVEROPTION thicknessOption(unsigned id)
{
    return choice(id, "Paper thickness", texts<"Printer's Default", "0.0 mm", "0.1 mm", "0.2 mm", "0.3 mm", "0.4 mm",
                  "0.5 mm", "0.6 mm", "0.7 mm", "0.8 mm", "0.9 mm", "1.0 mm", "1.1 mm", "1.2 mm", "1.3 mm", "1.4 mm",
                  "1.5 mm">, 0, THICKNESS);
}
// clang-format on
constexpr DRIVEROPTION baseFeedOption(unsigned id)
{
    return decimal(id, "Paper feed adjustment (-1.0% - 1.53%)", -1.0, 1.53, 0, BASE_FEED_ADJUSTMENT, UGD_MORE);
}
constexpr DRIVEROPTION verticalLinesOption(unsigned id)
{
    return choice(id, "Vertical line print mode", texts<"Off", "On">, 0, VERTICAL_LINES, UGD_MORE);
}
inline constexpr DRIVEROPTION paperTypeOption = choice(5, "Paper type", texts<"Fabric", "Rigid">, 0, PAPER_TYPE);
inline constexpr DRIVEROPTION overprintOption = integer(3, "Number of times to overprint", 0, 8, 0, OVERPRINT);

// A mode without a quality has two blanks in its name.
inline std::string modeName(const PRINTMODE& mode)
{
    char name[80];
    std::snprintf(name, sizeof name, "%ux%udpi %s %u Pass", mode.x_dpi, mode.y_dpi, mode.quality, mode.passes);
    return mode.detail ? std::string(name) + ' ' + mode.detail : name;
}

inline std::uint32_t baseFeedAdjustment(const PAGE& page)  // 0: none; 101 stands for 0 %
{
    const double percent = page.settings.number(BASE_FEED_ADJUSTMENT);
    return percent == 0 ? 0 : std::uint32_t(int(percent * 100) + 101);
}
inline std::uint32_t thickness(const PAGE& page)  // tenths of a millimetre; 0x80: the printer's default
{
    return page.settings[THICKNESS] == 0 ? 0x80 : std::uint32_t(page.settings[THICKNESS] - 1);
}
template <SETTING Switch> std::uint32_t cutAtEndOfData(const PAGE& page) { return page.settings[Switch] ? 0x41 : 0x40; }

// clang-format off
inline constexpr COMMAND feedSettings[] = {
    {"SN", {0, 0x08, 0}},
    {"SN", {0, 0x04, baseFeedAdjustment}},
    {"SN", {0, 0x82, feedAdjustment}},
};
// The header of the SC-F9300 and SC-F9400, up to the print mode.
template <FIELD::VALUE Cutter> inline constexpr COMMAND shortHeader[] = {
    {jobRecords<126>},
    {feedSettings},
    {"FP", {0, 0, 0}},
    {"AC", {0, Cutter}},
    {"EX", {0, 0, 0, 0, 0x14, VERTICAL_LINES}},
    dryingTime,
    {"PH", {0, thickness}},
    {startOfPageWithMode},
};
// clang-format on
inline constexpr COMMAND trailer[] = {{productionTrailer}, reset};

constexpr MODEL series()
{
    MODEL model = productionPrinter;
    model.announced_dpi = 720;
    model.mode_option.name = modeName;
    model.trailer = trailer;
    model.functions = textilePrinterFunctions;
    model.status = &epson::status_of::sc_f7200;
    return model;
}

}  // namespace escp2::sc_f
