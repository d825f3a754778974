#pragma once
// What the SC-P600 and the SC-P800 share.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"

namespace emodule {

constexpr SOURCE sources[] = {desktop::feeder, desktop::board, desktop::fine_art, desktop::roll};

constexpr int DEFAULT_PAPER = 8;
// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(1),
    option::mediaAndPrintMode(4, DEFAULT_PAPER).otherwise(DEFAULT_PAPER),
    option::paperSource<sources>(5),
    option::borderless(11),
    separator(13),
    option::sheetSize<p600_sheets>(6, option::a4_of<p600_sheets>),
    option::sheetUnits(9),
    option::sheetWidth(7),
    option::sheetHeight(8),
    separator(14),
    option::direction(2),
    option::passDryingTime(3),
    option::feedAdjustment(12),
    option::inkDuty(10),
    option::abwpOptions(15));
// clang-format on

constexpr MODEL series{
    .version = "1.03",
    .stream = ESC_P2,
    .flags = usualFlags & ~OUTPUTDRIVER_16BIT,
    .functions = {},
    .options = options,
    .sources = sources,
    .sheet_sizes = p600_sheets,
    .matches_sheet_sizes = false,
    .allowance = 0.234,
    .media_folder = false,
    .records = {.job_version = {8, 8},
                .output_code = 9,
                .colour_kind = {0, 0},
                .borderless_flags = 0x10010,
                .borderless_record = false,
                .bottom = bottomBy720Dpi,
                .adjustment_version = 2,
                .texts = {.version = 2, .longest_document = std::string::npos, .maker = nullptr},
                .paths_version = 0},
};

}  // namespace emodule
