/*
 * Lists, at compile time, the papers that one driver offers and the print modes of each. The paper
 * rows refer to shared mode tables, so a change to one table reaches each paper that names it;
 * proofing_modes serves seven rows. A chosen paper or mode is kept as its position in the list, so
 * the order of the rows is part of what stored options mean: paper 13, counted from 0, is the
 * generic coated paper. In each mode table exactly one quality name ends in an asterisk.
 */
#pragma once
// The papers that the SC-T5400 knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page, quality
constexpr PRINTMODE proofing_modes[] = {
    {1200,  600, 2, 0x03, 600, "Speed"},
    {1200, 1200, 2, 0x03, 600, "Quality*"},
    {2400, 1200, 1, 0x03, 600, "Max Quality"},
};
// These are the last two rows of proofing_modes. In both tables the 2400 x 1200 mode takes a page
// rendered at 600 dpi, so the resolution of a mode and that of its page are separate values.
constexpr PRINTMODE enhanced_modes[] = {
    {1200, 1200, 2, 0x03, 600, "Quality*"},
    {2400, 1200, 1, 0x03, 600, "Max Quality"},
};
constexpr PRINTMODE inkjet_modes[] = {
    {1200,  600, 2, 0x03, 600, "Quality*"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
constexpr PRINTMODE singleweight_modes[] = {
    { 600, 1200, 2, 0x01, 600, "Speed*"},
    {1200,  600, 2, 0x03, 600, "Quality"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
// The 600 x 1200 row carries flags 0x03 here but 0x01 in singleweight_modes, so the same
// resolution doesn't mean the same row.
constexpr PRINTMODE singleweight_cad_modes[] = {
    { 600,  600, 2, 0x01, 600, "Speed*"},
    { 600, 1200, 2, 0x03, 600, "Quality"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
constexpr PRINTMODE doubleweight_modes[] = {
    { 600, 1200, 2, 0x01, 600, "Speed*"},
    {1200,  600, 2, 0x03, 600, "Quality"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
constexpr PRINTMODE coated_modes[] = {
    { 300,  600, 2, 0x01, 300, "Draft"},
    { 600,  600, 2, 0x01, 600, "Speed*"},
    { 600, 1200, 2, 0x01, 600, "Quality"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
// The rows of coated_modes without "Draft", which shifts the positions: 0 is "Speed*" here and
// "Draft" there.
constexpr PRINTMODE coated_cad_modes[] = {
    { 600,  600, 2, 0x01, 600, "Speed*"},
    { 600, 1200, 2, 0x01, 600, "Quality"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
constexpr PRINTMODE plain_modes[] = {
    { 300,  600, 2, 0x01, 300, "Draft"},
    { 600,  600, 2, 0x01, 600, "Speed*"},
    { 600, 1200, 2, 0x01, 600, "Quality"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
// Differs from plain_modes only in the last row, whose page is rendered at 1200 instead of 600
// dpi. That is twice the dots each way, so four times as many for the same sheet.
constexpr PRINTMODE plain_cad_modes[] = {
    { 300,  600, 2, 0x01,  300, "Draft"},
    { 600,  600, 2, 0x01,  600, "Speed*"},
    { 600, 1200, 2, 0x01,  600, "Quality"},
    {1200, 1200, 2, 0x03, 1200, "Max Quality"},
};
constexpr PRINTMODE banner_modes[] = {
    {1200,  600, 2, 0x03, 600, "Quality*"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
constexpr PRINTMODE synthetic_modes[] = {
    {1200,  600, 2, 0x03, 600, "Quality*"},
    {1200, 1200, 2, 0x03, 600, "Max Quality"},
};
constexpr PRINTMODE tracing_modes[] = {
    { 600,  600, 2, 0x01,  600, "Speed"},
    { 600, 1200, 2, 0x01,  600, "Quality*"},
    {1200, 1200, 2, 0x03, 1200, "Max Quality"},
};
constexpr PRINTMODE film_modes[] = {
    { 600,  600, 2, 0x01,  600, "Speed"},
    { 600, 1200, 2, 0x01,  600, "Quality*"},
    {1200, 1200, 2, 0x03, 1200, "Max Quality"},
};
// Here 2400 x 1200 has 2 bits, whereas proofing_modes and enhanced_modes have 1 bit at that
// resolution.
constexpr PRINTMODE backlit_modes[] = {
    {1200, 1200, 2, 0x03, 600, "Quality*"},
    {2400, 1200, 2, 0x03, 600, "Max Quality"},
};

// options_test.cpp expects 25 rows for this printer and tries each mode of each row, so adding or
// removing a paper changes the count there as well.
constexpr PAPER papers[] = {
    // media code, print modes, name
    {363, proofing_modes,         "Premium Glossy Photo Paper (170)"},
    {364, proofing_modes,         "Premium Semigloss Photo Paper (170)"},
    {281, proofing_modes,         "Premium Glossy Photo Paper"},
    {275, proofing_modes,         "Premium Semigloss Photo Paper"},
    {284, proofing_modes,         "Premium Luster Photo Paper"},
    {396, proofing_modes,         "Photo Paper Glossy"},
    {421, proofing_modes,         "Photo Paper (Generic)"},
    {306, enhanced_modes,         "Enhanced Matte Paper"},
    {274, enhanced_modes,         "Archival Matte Paper"},
    {318, inkjet_modes,           "Photo Quality Ink Jet Paper"},
    {330, singleweight_modes,     "Singleweight Matte Paper"},
    {334, singleweight_cad_modes, "Singleweight Matte Paper (Line Drawing)"},
    {279, doubleweight_modes,     "Doubleweight Matte Paper"},
    {422, coated_modes,           "Coated Paper (Generic)"},
    {423, coated_cad_modes,       "Coated Paper (Generic) (Line Drawing)"},
    {  1, plain_modes,            "Plain Paper"},
    {332, plain_cad_modes,        "Plain Paper (Line Drawing)"},
    {288, banner_modes,           "Heavy Weight Polyester Banner"},
    {429, synthetic_modes,        "Enhanced Synthetic Paper"},
    {428, synthetic_modes,        "Enhanced Adhesive Synthetic Paper"},
    {427, synthetic_modes,        "Enhanced Low Adhesive Synthetic Paper"},
    {333, tracing_modes,          "Tracing Paper"},
    {394, tracing_modes,          "Tracing Paper (Low Duty)"},
    {425, film_modes,             "Matte film"},
    {426, backlit_modes,          "Backlight Film Roll"},
};
// clang-format on

}  // namespace emodule
