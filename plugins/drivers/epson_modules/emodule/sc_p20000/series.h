#pragma once
// What the SC-P20000 and the SC-P20500 share.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"

namespace emodule {

constexpr PAPERPATH path{.side = 0.117, .top = 0.117, .roll_bottom = 0.117, .sheet_bottom = 0.63};
constexpr auto sources = tableOf<SOURCE>(rollSources(path), cutSheetSources(path), boardSource(path.roll()));

// These options follow the paper type.
// clang-format off
constexpr auto paper_options = tableOf<DRIVEROPTION>(
    option::printMode(6),
    option::paperSource<sources>(7),
    option::outputMethod(22),
    separator(14),
    option::sheetSize<p9000_sheets>(10),
    option::sheetUnits(13),
    option::sheetWidth(11),
    option::sheetHeight(12),
    separator(15),
    option::cutter(8));
// clang-format on

// clang-format off
constexpr auto adjustments = tableOf<DRIVEROPTION>(
    option::direction(2),
    option::dryingTime(3),
    option::passDryingTime(4),
    option::feedAdjustment(9),
    option::suction(16),
    option::platenGap(17),
    option::inkDuty(18),
    option::rollTension(19),
    option::thickness(20));
// clang-format on

}  // namespace emodule
