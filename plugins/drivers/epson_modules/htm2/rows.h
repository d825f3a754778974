#pragma once
// The options and parameters that several descriptions have in their tables.

#include "plugins/drivers/epson_modules/htm2/config.h"

namespace htm2 {

// Options

constexpr DRIVEROPTION paperType(std::span<const char* const> names, int usual = 0)
{
    return choice(10, "Paper Type", names, usual, PAPER_TYPE);
}

constexpr DRIVEROPTION direction(int unidirectional = 1)
{
    return choice(12, "Direction Control", texts<"Bi-Directional", "Uni-Directional">, unidirectional, UNIDIRECTIONAL,
                  UGD_DIRECTION);
}

constexpr DRIVEROPTION customPaper(int highest, unsigned id = 15)
{
    DRIVEROPTION option = integer(id, "Custom Paper #", 1, highest, 1, CUSTOM_PAPER, UGD_MORE);
    option.row.step = 1;
    return option;
}

constexpr DRIVEROPTION multiDutyFactor(unsigned id = 16)
{
    DRIVEROPTION option = decimal(id, "Multi Duty Factor", 0.125, 8.0, 1.0, MULTI_DUTY_FACTOR);
    option.row.float_step = 0.005;
    return option;
}

inline constexpr DRIVEROPTION print_mode = choice(11, "Print mode", {}, 0, PRINT_MODE, UGD_PRINT_MODE);
inline constexpr DRIVEROPTION drying_time = integer(13, "Drying time (secs)", 0, 0, 0, DRYING_TIME, UGD_DRYING_TIME);
inline constexpr DRIVEROPTION feed_adjustment =
    decimal(14, "Paper feed adjustment offset (-0.7% - 0.7%)", -0.7, 0.7, 0.0, FEED_ADJUSTMENT, UGD_MORE);

// Parameters

template <SETTING Setting> std::optional<int> asChosen(const PRINTER_CONFIG& config)
{
    return config.settings[Setting];
}

inline std::optional<int> alwaysOn(const PRINTER_CONFIG&) { return 1; }
inline std::optional<int> moduleModeId(const PRINTER_CONFIG& config) { return config.printmode.module_mode_id; }
inline std::optional<int> isBidirectional(const PRINTER_CONFIG& config) { return !config.settings[UNIDIRECTIONAL]; }

// The module counts hundredths of a percent from 1 for -0.7 %; 0 leaves the feed to the printer.
inline std::optional<int> feedOffset(const PRINTER_CONFIG& config)
{
    const double percent = config.settings.number(FEED_ADJUSTMENT);
    return percent == 0.0 ? 0 : int(percent * 100) + 71;
}

inline constexpr PARAMETER send_custom_paper{PARAM_CUSTOM_PAPER, asChosen<CUSTOM_PAPER>};
inline constexpr PARAMETER send_print_mode{PARAM_PRINT_MODE, moduleModeId};
inline constexpr PARAMETER send_feed_offset{PARAM_FEED_OFFSET, feedOffset};
inline constexpr PARAMETER send_drying_time{PARAM_DRYING_PER_PAGE, asChosen<DRYING_TIME>};
inline constexpr PARAMETER send_direction{PARAM_BIDIRECTIONAL, isBidirectional};
inline constexpr PARAMETER send_paper_save_on{PARAM_PAPER_SAVE, alwaysOn};

}  // namespace htm2
