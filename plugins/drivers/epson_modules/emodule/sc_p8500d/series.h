#pragma once
// What the SC-P8500D and the SC-T7700D share.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"

namespace emodule {

constexpr PRINTERFUNCTION functions[] = {{"Head Clean", escp2::LONG_HEAD_CLEAN}};

// clang-format off
constexpr SOURCE rolls[] = {
    {"Roll Auto",                      0x215, FEED::ROLL,   technical_path.roll()},
    {"Roll Auto (Borderless)",         0x217, FEED::ROLL,   technical_path.borderlessRoll()},
    {"Roll Auto (Banner)",             0x219, FEED::BANNER, technical_path.roll()},
    {"Roll Auto (Banner, borderless)", 0x21B, FEED::BANNER, technical_path.borderlessRoll()},
    {"Roll 1",                         0x212, FEED::ROLL,   technical_path.roll()},
    {"Roll 1 (Borderless)",            0x213, FEED::ROLL,   technical_path.borderlessRoll()},
    {"Roll 1 (Banner)",                0x100, FEED::BANNER, technical_path.roll()},
    {"Roll 1 (Banner, borderless)",    0x101, FEED::BANNER, technical_path.borderlessRoll()},
    {"Roll 2",                         0x214, FEED::ROLL,   technical_path.roll()},
    {"Roll 2 (Borderless)",            0x216, FEED::ROLL,   technical_path.borderlessRoll()},
    {"Roll 2 (Banner)",                0x218, FEED::BANNER, technical_path.roll()},
    {"Roll 2 (Banner, borderless)",    0x21A, FEED::BANNER, technical_path.borderlessRoll()},
};
// clang-format on
constexpr auto sources = tableOf<SOURCE>(rolls, cutSheetSources(technical_path), boardSource(technical_path.sheet()));

// These options follow the paper type.
// clang-format off
constexpr auto further_options = tableOf<DRIVEROPTION>(
    option::printMode(4),
    option::paperSource<sources>(5),
    option::outputMethod(13),
    option::sheetSize<technical_sheets>(7),
    option::sheetUnits(10),
    option::sheetWidth(8),
    option::sheetHeight(9),
    option::cutter(6).unstored(0),
    option::direction(2),
    option::inkDuty(11));
// clang-format on

constexpr MODEL series{
    .version = "1.04",
    .flags = usualFlags & ~OUTPUTDRIVER_NOZZLE_CHECK,
    .functions = functions,
    .sources = sources,
    .sheet_sizes = technical_sheets,
    .records = {.mode_flags = {MODE_ESCP3, MODE_ESCP3},
                .bottom = bottomBy300Dpi,
                .adjustment_version = 9,
                .neutral_channels = true,
                .texts = {.version = 8,
                          .leading_one = false,
                          .application = "Orvane",
                          .longest_document = 32,
                          .job_id = true,
                          .maker = "Kelvaro Software/Orvane/9.1",
                          .system = "macOS"},
                .amend = [](const PAGE&, RECORDS& records) { records.job.extra |= 0x200; }},
};

}  // namespace emodule
