// The iPF810 to iPF825, with the printer's screening.

#include "plugins/drivers/canon/garo/common/driver.h"
#include "plugins/drivers/canon/garo/ipf815/lookup_tables.h"

namespace garo {

// The driver doesn't tell its printers apart.
constexpr PRINTERMODEL printers[] = {{.side_margin = 50, .top_margin = 200, .stores_jobs = true}};

// All four names stand for the one entry in printers. No place is given beside them, as there is
// no second entry to point to, and the options have no choice of printer either.
constexpr PRINTERNAME names[] = {{"iPF810"}, {"iPF815"}, {"iPF820"}, {"iPF825"}};

// The directory is the root under which readLookupTables finds its files. The output gamma of
// plain paper in draft, for example, is lib/canon/iPF815/OGAMM/60_ogam_44_0.tbl, below the place
// that KXPageDataPath adds.
constexpr SERIES series{
    .name = "Canon iPF810 / iPF815 / iPF820 / iPF825",
    .printers = printers,
    .further_names = names,
    .data_directory = "lib/canon/iPF815",
};

// clang-format off
constexpr MEDIUM media[] = {
    // name, class, flag, code, group
    {"Plain Paper",                     3, 0,  68,  0},
    {"Plain Paper (High Grade)",        3, 0, 206,  1},
    {"Coated Paper",                   36, 0,  30,  3},
    {"Heavyweight Coated Paper",       37, 0,  29,  3},
    {"Premium Matte Paper",            37, 0,  76,  4},
    {"Premium Glossy Paper 280",       39, 1,  65,  6},
    {"Premium Semi-Glossy Paper 280",  38, 1,  66,  6},
    {"Backlit Film",                   13, 0, 229, 12},
    {"Special 1",                      14, 0,  45,  6},
    {"Special 2",                      14, 0,  46,  6},
    {"Special 3",                      14, 0,  47,  6},
    {"Special 4",                      14, 0,  48,  6},
    {"Special 5",                      14, 0,  49,  6},
    {"Glossy Photo Paper HG 170",      39, 1,  57,  6},
    {"Semi-Glossy Photo Paper HG 170", 38, 1,  58,  6},
    {"Glossy Photo Paper HG 255",      39, 1,  59,  6},
    {"Semi-Glossy Photo Paper HG 255", 38, 1,  60,  6},
};
// clang-format on

// clang-format off
constexpr RESOLUTIONGROUP resolutions[] = {
    // group, priority, the printer's draft, normal and high, the page's
    { 0, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}, {300, 600, 600}},
    { 1, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}, {300, 600, 600}},
    { 2, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_2400}, {300, 600, 600}},
    { 3, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}, {600, 600, 600}},
    { 4, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}, {600, 600, 600}},
    { 5, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_1200}, {600, 600, 600}},
    { 6, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}, {600, 600, 600}},
    { 9, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}, {600, 600, 600}},
    {10, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}, {600, 600, 600}},
    {11, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_1200}, {600, 600, 600}},
    {12, PRIORITY_IMAGE, {dpi_1200, dpi_2400, dpi_2400}, {600, 600, 600}},
    {13, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_1200}, {600, 600, 600}},
    {14, PRIORITY_IMAGE, {dpi_1200, dpi_1200, dpi_1200}, {600, 600, 600}},
};
// clang-format on

// clang-format off
constexpr DRIVEROPTION options[] = {
    twoRollSources(7),
    mediaType(6, namesIn<media>, 2),
    printQuality(1),
    outputMethod(2),
    printPriority(3),
    bidirectional(8, false),
    borderless(9),
    cutMethod(4),
    paperSave(10),
    disableOverlay(5),
};
// clang-format on

constexpr MODEL description{
    .series = series,
    .file_name = "drv-canon-ipf815-htm.so",
    .version = "2.02",
    .options_version = 2,
    .options = options,
    .media = media,
    .resolutions = resolutions,
    .read_tables = readLookupTables,
    .has_maintenance = false,
    .announces_paper_size = false,
};

}  // namespace garo

// The tables above depend on each other. The media option and the description have to share one
// media list, because a choice is a place in it. A medium's name is also the key by which
// readLookupTables finds its files, so a renamed or new medium needs the same name there, for
// draft, normal and high. Its group needs a row in resolutions: Plain Paper has group 0, whose
// draft is dpi_1200 for the printer and 300 for the page. As has_maintenance is false, the
// maintenance export is left out here.
EXPORT_GARO_DRIVER(garo::description)
EXPORT_DOWNLOAD_EXTRAS(garo)
