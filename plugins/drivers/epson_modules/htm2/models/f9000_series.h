/*
 * Holds the paper types, print modes, cutter option and parameters from which two models build
 * their tables. The cutter option chooses between the end of the page and the end of the data, and
 * its index is sent as PARAM_PAPER_SAVE.
 */
#pragma once
// What the SC-F9300 and SC-F9400 share.

#include "plugins/drivers/epson_modules/htm2/driver.h"

namespace htm2 {

// These values index paper_types.
enum : int { FABRIC, RIGID };
inline constexpr const char* paper_types[] = {"Fabric", "Rigid"};

// clang-format off
// x dpi, y dpi, passes, quality
inline constexpr PRINTMODE fabric[] = {
    { 360,  720, "1", "Draft"},
    { 360,  720, "1"},
    { 360,  720, "2"},
    { 360,  720, "3"},
    { 720,  720, "2", "Speed"},
    { 720,  720, "2"},
    { 720,  720, "3"},
    { 720,  720, "4"},
    { 720,  720, "4", "High Quality"},
    { 720,  720, "5"},
    { 720,  720, "5", "High Quality"},
    { 720, 1440, "6"},
    { 720, 1440, "6", "High Quality"},
    { 720, 1440, "8"},
    { 720, 1440, "8", "High Quality"},
};
// A table of its own, as these two modes are not neighbours in fabric. Their order fixes the
// module's numbers: in a run from 700100 the second is 700101.
inline constexpr PRINTMODE rigid[] = {
    { 720, 1440, "6"},
    { 720, 1440, "8", "High Quality"},
};
// clang-format on

inline constexpr DRIVEROPTION cutter_control =
    choice(17, "Cutter Control", texts<"Cut at end of page", "Cut at end of data">, 1, CUTTER_CONTROL, UGD_CUTTER)
        .onDemand();

// clang-format off
inline constexpr PARAMETER f9000_parameters[] = {
    send_custom_paper,
    send_print_mode,
    send_feed_offset,
    send_drying_time,
    send_direction,
    {PARAM_PAPER_SAVE, asChosen<CUTTER_CONTROL>},
};
// clang-format on

}  // namespace htm2
