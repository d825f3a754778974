#pragma once
// The media of the iPF780 and iPF830 series, for the drivers whose pages the RIP screens.

#include "plugins/drivers/canon/garo/common/model.h"

namespace garo {

// clang-format off
inline constexpr MEDIUM cad_media[] = {
    // name, class, flag, code, group
    {"Universal Bond Paper",               3, 1,  14,  0},
    {"Plain Paper (High Grade)",           3, 0, 206,  1},
    {"Canon Premium Plain Paper 80",       3, 1,  47,  1},
    {"Canon PremPlainPpr80(BrdrlssPrt)",   3, 1,  52,  3},
    {"All Plain Paper_Conserve MBK",       3, 1,   6,  2},
    {"Canon Matte Coated Paper 90gsm",    36, 0, 246,  3},
    {"Canon Hi Resolution Coated Bond",   36, 1,  56,  3},
    {"Canon Opaque White Paper 120g",     36, 0, 215,  3},
    {"Canon Heavyweight Coated Paper",    37, 0,  29,  3},
    {"Canon Matt Coated Paper 140g",      36, 0, 241,  3},
    {"Canon Matte Coated Paper 170gsm",   37, 1,  17,  3},
    {"Canon Matt Coated Paper 180g",      37, 0, 214,  3},
    {"Canon Hi Res Barrier Paper",        37, 0, 222,  3},
    {"Canon Hi Res Graphic Paper",        37, 0, 219,  8},
    {"Colored Coated Paper",              37, 0,  67,  4},
    {"Canon Glossy Photo Paper 170gsm",   39, 1,  73,  5},
    {"Canon Satin Photo Paper 170gsm",    38, 1,  74,  5},
    {"Canon Glossy Photo Paper HG 170",   39, 1,  57,  5},
    {"Canon Semi-GlossyPhotoPaperHG170",  38, 1,  58,  5},
    {"Canon Glossy Photo Paper 200gsm",   39, 1,  75,  5},
    {"Canon Satin Photo Paper 200gsm",    38, 1,  76,  5},
    {"Canon Glossy Photo Paper 240gsm",   39, 1,  77,  5},
    {"Canon Satin Photo Paper 240gsm",    38, 1,  78,  5},
    {"Canon Glossy Photo Paper HG 255",   39, 1,  59,  5},
    {"Canon Semi-GlossyPhotoPaperHG255",  38, 1,  60,  5},
    {"Canon Premium RC Photo Luster",     38, 1,  16,  5},
    {"Canon Pearl Photo paper 260g",      38, 0, 240,  5},
    {"Canon Premium Glossy Paper 2 280",  39, 1,  65,  5},
    {"Canon PremiumSemi-GlossyPpr2 280",  38, 1,  66,  5},
    {"Lightweight Photo Paper",           39, 1,  93,  5},
    {"Heavyweight Photo Paper",           39, 1,  94,  5},
    {"Canon PhotoPaper Plus Semi-Gloss",  39, 0, 204,  5},
    {"Canon Proofing Paper",             104, 0,  43,  7},
    {"Canon Proofing Paper Glossy 195g", 104, 1,  10,  7},
    {"Canon ProofingPprSemiglossy 195g", 104, 1,  11,  7},
    {"Canon ProofingPprSemiglossy 255g", 104, 1,  12,  7},
    {"Newsprint for Proofing",           116, 1,  95,  6},
    {"Synthetic Paper",                   44, 0,  36,  8},
    {"Adhesive Synthetic Paper",          44, 0,  37,  8},
    {"Canon Durable Backlit Film",        44, 1,   4,  9},
    {"CAD Tracing Paper",                 44, 0, 202, 10},
    {"CAD Translucent Matte Film",        44, 0,  72, 10},
    {"CAD Clear Film",                    44, 1,  85, 11},
    {"Lightweight Coated Paper",          36, 1,  86,  3},
    {"Heavyweight Coated Paper",          37, 1,  87,  3},
    {"CAD Tracing Paper (Low Ink)",       44, 1,  92, 12},
    {"Lightweight Photo Paper (LowInk)",  39, 1,  97,  5},
    {"Heavyweight Photo Paper (LowInk)",  39, 1,  98,  5},
    {"Synthetic Paper (Low Ink)",         44, 1,  99,  8},
    {"Plain Paper",                        3, 0,  68,  0},
    {"Canon Coated Paper",                36, 0,  30,  3},
    {"Canon Heavyweight Coated PaperHG",  37, 1, 100,  3},
    {"Special 1",                         14, 0,  45,  5},
    {"Special 2",                         14, 0,  46,  5},
    {"Special 3",                         14, 0,  47,  5},
    {"Special 4",                         14, 0,  48,  5},
    {"Special 5",                         14, 0,  49,  5},
};
// clang-format on

// clang-format off
inline constexpr RESOLUTIONGROUP cad_resolutions[] = {
    // group, priority, the printer's draft, normal and high, the page's, whether economy and highest are offered too
    { 0, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_1200}},
    { 1, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_1200}},
    { 2, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_1200}},
    { 3, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}, {}, true, true},
    { 4, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_1200}},
    { 5, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    { 6, PRIORITY_LINES, {dpi_1200, dpi_1200, dpi_1200}},
    { 7, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    { 8, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    { 9, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    {10, PRIORITY_LINES, {dpi_1200, dpi_1200, dpi_1200}, {}, true, false},
    {11, PRIORITY_LINES, {dpi_1200, dpi_1200, dpi_1200}},
    {12, PRIORITY_LINES, {dpi_1200, dpi_1200, dpi_1200}},
};
// clang-format on

}  // namespace garo
