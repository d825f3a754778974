/*
 * Holds what two drivers build upon: the options that follow the paper source, and a model that
 * each driver copies and completes with its own tables. The suction option turns its position into
 * a code through suction_codes, so the texts and the codes must agree in order and number;
 * position 8, "Maximum", gives 168.
 */
#pragma once
// What the SC-T5100 and the SC-T5400 share. They have no modules for CMYK pages.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"

namespace emodule {

constexpr SERVER_COLOURSPACE colourspaces[] = {CS_RGB, CS_BLACK};
// Leaves out usualFunctions[1], so a position in this list isn't always the one in usualFunctions:
// 1 here is 2 there.
constexpr PRINTERFUNCTION functions[] = {usualFunctions[0], usualFunctions[2]};

// These options follow the paper source.
constexpr std::uint8_t suction_codes[] = {0, 84, 66, 50, 34, 120, 140, 160, 168};
// clang-format off
constexpr auto further_options = tableOf<DRIVEROPTION>(
    separator(14),
    option::sheetSize<technical_sheets>(10),
    option::sheetUnits(13),
    option::sheetWidth(11),
    option::sheetHeight(12),
    separator(15),
    option::cutter(8).unstored(0),
    option::direction(2),
    option::dryingTime(3),
    option::passDryingTime(4),
    option::feedAdjustment(9),
    choice(16, "Paper suction adjustment", texts<"Standard", "-1", "-2", "-3", "-4", "+1", "+2", "+3", "Maximum">, 0, SUCTION, UGD_MORE).coded(suction_codes, 0).otherwise(100),
    option::platenGap(17),
    option::inkDuty(18),
    option::rollTension(19),
    option::thickness(20),
    option::printMode(6));
// clang-format on

constexpr MODEL series{
    .stream = ESC_P2,
    .colourspaces = colourspaces,
    .functions = functions,
    .modes_follow_paper_type = false,
    .sheet_sizes = technical_sheets,
    .records = {.bottom = bottomBy300Dpi,
                .adjustment_version = 8,
                .neutral_channels = true,
                .texts = {.version = 6, .job_id = true},
                .page_word = 16,
                .managed_colour = 0},
};

}  // namespace emodule
