/*
 * Translates a numeric media id into an English paper name by searching one constant table.
 */
#include "libs/libkx_epson/status_reply.h"

// The result points to a string literal, which lives as long as the program, so callers must not
// free it. For example, 13 gives "Premium Luster Photo Paper", while 14 has no row and gives a
// null pointer.
const char* epson::epsonMedianameFromMediaid(unsigned id)
{
    // Being static and constexpr, the table is not rebuilt on each call. Ids must stay unique,
    // because the first matching row wins and a later duplicate would never be reached. Id 0 is a
    // real medium here and cannot serve as a mark for "none".
    static constexpr struct {
        unsigned id;
        const char* name;
    } media[] = {
        // clang-format off
        {0, "Plain Paper"},
        {11, "Premium Glossy Photo Paper"},
        {12, "Premium Semigloss Photo Paper"},
        {13, "Premium Luster Photo Paper"},
        {15, "Archival Matte Paper"},
        {16, "Watercolor Paper Radiant White"},
        {25, "Velvet Fine Art Paper"},
        {29, "Photo Quality Inkjet Paper"},
        {39, "UltraSmooth Fine Art Paper"},
        {128, "Singleweight Matte Paper"},
        {130, "Doubleweight Matte Paper"},
        {131, "Textured Fine Art Paper"},
        {132, "Canvas"},
        {133, "Enhanced Matte Poster Board"},
        {135, "Enhanced Synthetic Paper"},
        {136, "Enhanced Adhesive Synthetic Paper"},
        {137, "Premium Glossy Photo Paper (250)"},
        {138, "Premium Semigloss Photo Paper (250)"},
        {139, "Premium Luster Photo Paper (260)"},
        {140, "Premium Glossy Photo Paper (170)"},
        {141, "Premium Semigloss Photo Paper (170)"},
        {142, "EPSON Proofing Paper White Semimatte"},
        {143, "EPSON Proofing Paper Publication"},
        {144, "Premium Semimatte Photo Paper (260)"},
        {145, "Photo Paper Gloss (250)"},
        {146, "Singleweight Matte Paper (line drawing)"},
        {147, "Plain Paper (line drawing)"},
        {148, "EPSON Proofing Paper Commercial"},
        {150, "Tracing Paper"},
        {165, "Proof Paper-1"},
        {166, "Proof Paper-2"},
        {169, "Canvas Matte"},
        {171, "Canvas Satin"},
        {172, "Proof Paper-3"},
        {174, "Baryta"},
        {178, "Enhanced Matte Paper"},
        {179, "Backlit"},
        {180, "Backlit (High Density Print)"},
        {182, "Enhanced Low Adhesive Synthetic Paper"},
        {204, "Washi - Thin"},
        {205, "Washi"},
        {206, "Fine Art Matte"},
        {207, "Backlit Film Roll MK"},
        {211, "Backlit Film Roll PK"},
        // clang-format on
    };
    for (const auto& medium : media)
        if (medium.id == id) return medium.name;
    // An id without a row is an expected outcome, so callers must test for null before they use
    // the name as a string.
    return nullptr;
}
