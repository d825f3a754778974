#pragma once
// What the SC-P5000 and the SC-P5300 share.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"

namespace emodule {

constexpr PAPERPATH path{
    .side = mm(3), .top = mm(3), .roll_bottom = mm(3), .sheet_bottom = mm(14), .borderless_sheet_bottom = mm(17)};
// clang-format off
constexpr SOURCE sheet_sources[] = {
    {"Cut sheet (auto)",                    0x007, FEED::SHEET, path.sheet()},
    {"Cut sheet (auto, borderless)",        0x102, FEED::SHEET, path.borderlessSheet()},
    {"Cut sheet (manual feed)",             0x004, FEED::SHEET, path.sheet()},
    {"Cut sheet (manual feed, borderless)", 0x108, FEED::SHEET, path.borderlessSheet()},
};
// clang-format on

}  // namespace emodule
