/*
 * Supplies the options and job parameters of a printer family: f6000Options() puts a model's paper
 * types into a fixed list of nine, and the parameter functions turn the decoded choices into
 * numbers for the module.
 */
#pragma once
// What the SC-F6300, SC-F6400 and SC-F6400H share: they have a cutter, which can draw a line instead.

#include "plugins/drivers/epson_modules/htm2/driver.h"

namespace htm2 {

// In the order of the texts below, because the chosen index is compared with these values.
enum : int { CUTTING_OFF, CUTTING_ON, PAGE_LINE };
inline constexpr DRIVEROPTION cutter_control =
    choice(17, "Cutter Control", texts<"Auto Cutting Off", "Auto Cutting On", "Horizontal print page line">, CUTTING_ON,
           CUTTER_CONTROL, UGD_CUTTER);
inline constexpr DRIVEROPTION paper_save =
    choice(18, "Paper save", texts<"Cut at end of page", "Cut at end of data">, 1, PAPER_SAVE, UGD_MORE);

constexpr std::array<DRIVEROPTION, 9> f6000Options(std::span<const char* const> paper_types)
{
    return {paperType(paper_types), print_mode.onDemand(), direction(),     cutter_control,   paper_save,
            customPaper(10),        drying_time,           feed_adjustment, multiDutyFactor()};
}

inline std::optional<int> autoCut(const PRINTER_CONFIG& config)
{
    // Always sends a number: 1 for cutting, 0 for both other choices.
    return config.settings[CUTTER_CONTROL] == CUTTING_ON;
}

inline std::optional<int> pageLine(const PRINTER_CONFIG& config)
{
    // Sent only when the line is chosen; autoCut() then sends 0, so cutting and line exclude each
    // other.
    return config.settings[CUTTER_CONTROL] == PAGE_LINE ? std::optional(1) : std::nullopt;
}

// clang-format off
inline constexpr PARAMETER f6000_parameters[] = {
    send_custom_paper,
    send_print_mode,
    send_feed_offset,
    send_drying_time,
    send_direction,
    {PARAM_AUTO_CUT, autoCut},
    {PARAM_PAGE_LINE, pageLine},
    {PARAM_PAPER_SAVE, asChosen<PAPER_SAVE>},
};
// clang-format on

}  // namespace htm2
