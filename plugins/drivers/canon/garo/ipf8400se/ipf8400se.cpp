// The iPF6400SE to iPF8410SE, with the RIP's screening.

#include "plugins/drivers/canon/garo/ipf8400se/series.h"

namespace garo {

// clang-format off
constexpr MEDIUM media[] = {
    // name, class, flag, code, group
    {"Universal Bond Paper",              3, 1,  14,  1},
    {"Canon Premium Plain Paper 80",      3, 1,  47,  2},
    {"Canon Matte Coated Paper 90gsm",   36, 0, 246,  3},
    {"Canon Hi Resolution Coated Bond",  36, 1,  56,  3},
    {"Canon Opaque White Paper 120g",    36, 0, 215,  3},
    {"Canon Heavyweight Coated Paper",   37, 0,  29,  3},
    {"Canon Matt Coated Paper 140g",     36, 0, 241,  3},
    {"Canon Matte Coated Paper 170gsm",  37, 1,  17,  3},
    {"Canon Matt Coated Paper 180g",     37, 0, 214,  3},
    {"Canon Hi Res Barrier Paper",       37, 0, 222,  3},
    {"Canon Hi Res Graphic Paper",       37, 0, 219,  8},
    {"Colored Coated Paper",             37, 0,  67,  5},
    {"Canon Glossy Photo Paper 170gsm",  39, 1,  73,  6},
    {"Canon Satin Photo Paper 170gsm",   38, 1,  74,  7},
    {"Canon Glossy Photo Paper HG 170",  39, 1,  57,  6},
    {"Canon Semi-GlossyPhotoPaperHG170", 38, 1,  58,  7},
    {"Canon Glossy Photo Paper 200gsm",  39, 1,  75,  6},
    {"Canon Satin Photo Paper 200gsm",   38, 1,  76,  7},
    {"Canon Glossy Photo Paper 240gsm",  39, 1,  77,  6},
    {"Canon Satin Photo Paper 240gsm",   38, 1,  78,  7},
    {"Canon Glossy Photo Paper HG 255",  39, 1,  59,  6},
    {"Canon Semi-GlossyPhotoPaperHG255", 38, 1,  60,  7},
    {"Canon Premium RC Photo Luster",    38, 1,  16,  7},
    {"Canon Pearl Photo paper 260g",     38, 0, 240,  7},
    {"Canon Premium Glossy Paper 2 280", 39, 1,  65,  6},
    {"Canon PremiumSemi-GlossyPpr2 280", 38, 1,  66,  7},
    {"Lightweight Photo Paper",          39, 1,  93,  6},
    {"Heavyweight Photo Paper",          39, 1,  94,  6},
    {"Synthetic Paper",                  44, 0,  36,  8},
    {"Adhesive Synthetic Paper",         44, 0,  37,  8},
    {"Canon Adhesive Matte Vinyl",       44, 1,  32, 14},
    {"Canon Scrim Banner Vinyl",         44, 1,  40, 14},
    {"Canon Durable Banner",             44, 1,   5, 14},
    {"Roll-Up Gloss Film 180",           13, 1,  63,  9},
    {"Canon Backlit Film HG",            44, 1,  42, 10},
    {"Backprint Film",                   40, 0,  91, 11},
    {"Canon Durable Backlit Film",       44, 1,   4, 10},
    {"Canon Flame-Resistant Cloth",      45, 0,  35, 12},
    {"Canon Flame-Resistant Cloth HG",   45, 1,  43, 12},
    {"Fabric Banner",                    45, 0,  70, 12},
    {"Thin Fabric Banner 3",             45, 1,  55, 13},
    {"CAD Tracing Paper",                44, 0, 202, 15},
    {"CAD Translucent Matte Film",       44, 0,  72, 17},
    {"CAD Clear Film",                   44, 1,  85, 16},
    {"Lightweight Coated Paper",         36, 1,  86,  3},
    {"Heavyweight Coated Paper",         37, 1,  87,  3},
    {"Adhesive Vinyl",                   44, 1,  88, 14},
    {"Banner Vinyl",                     44, 1,  89, 14},
    {"Glossy Film",                      13, 1,  90,  9},
    {"Synthetic Paper (Miscellaneous)",  44, 1,  91,  8},
    {"CAD Tracing Paper (Low Ink)",      44, 1,  92, 15},
    {"Plain Paper",                       3, 0,  68,  1},
    {"Canon Coated Paper",               36, 0,  30,  3},
    {"Canon Heavyweight Coated PaperHG", 37, 1, 100,  3},
    {"Special 1",                        14, 0,  45,  6},
    {"Special 2",                        14, 0,  46,  6},
    {"Special 3",                        14, 0,  47,  6},
    {"Special 4",                        14, 0,  48,  6},
    {"Special 5",                        14, 0,  49,  6},
    {"Special 6",                        14, 0,  50,  4},
    {"Special 7",                        14, 0,  51,  4},
    {"Special 8",                        14, 0,  52,  4},
    {"Special 9",                        14, 0,  53,  4},
    {"Special 10",                       14, 0,  54,  4},
};
// clang-format on

// clang-format off
constexpr RESOLUTIONGROUP resolutions[] = {
    // group, priority, draft, normal and high
    { 1, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}},
    { 2, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}},
    { 3, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}},
    { 4, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}},
    { 5, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}},
    { 6, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    { 7, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    { 8, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}},
    { 9, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    {10, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    {11, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    {12, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}},
    {13, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}},
    {14, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}},
    {15, PRIORITY_LINES, {dpi_1200, dpi_1200, dpi_2400}},
    {16, PRIORITY_LINES, {dpi_1200, dpi_1200, dpi_2400}},
    {17, PRIORITY_LINES, {dpi_1200, dpi_1200, dpi_2400}},
};
// clang-format on

// clang-format off
constexpr DRIVEROPTION options[] = {
    printerModel(8, namesIn<printers>, 2),
    rollAndSheetSources(5),
    mediaType(4, namesIn<media>, 0),
    printQuality(1),
    bidirectional(6, true),
    borderless(7),
    cutMethod(2),
    paperSave(9),
};
// clang-format on

constexpr MODEL description{
    .series = series,
    .file_name = "drv-canon-ipf8400se.so",
    .version = "2.01",
    .rip_screens = true,
    .options_version = 2,
    .options = options,
    .media = media,
    .resolutions = resolutions,
    .sets_job_kind = true,
};

}  // namespace garo

// The tables above have to agree. The media option and the description share one list, because a
// choice is a place in it. Pages find their paper by its name, so a renamed medium is lost to
// pages that hold the old one. Each medium's group needs a row in resolutions, and it doesn't
// follow from the class: class 44 has media in groups 8, 10 and 14 to 17. Canon Glossy Photo Paper
// 170gsm, in group 6, has dpi_2400 in normal quality; CAD Tracing Paper, in group 15, has dpi_1200
// and PRIORITY_LINES, which only groups 15 to 17 use.
EXPORT_GARO_DRIVER(garo::description)
EXPORT_GARO_MAINTENANCE
