/*
 * Chooses the lookup table files for a medium and a print quality and loads them into the print
 * mode. readLookupTables turns the settings into a row of one of two constant tables, first the
 * one for drawings if the priority asks for it, then the one for images. fileNames makes relative
 * paths from the row, and readTable loads each file whole. The tables reach mode.tables in the
 * order of fileNames, so that order is part of the result. A missing row or an unreadable file
 * ends the work with -1.
 */
#include "plugins/drivers/canon/garo/ipf815/lookup_tables.h"

#include "plugins/drivers/canon/garo/common/print_mode.h"

#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"

#include <unistd.h>

namespace garo {
namespace {

// One row names the files for one medium at one quality. The texts are only the changing parts of
// the file names; fileNames adds directory, prefix and ending. Rows may share files, as Coated
// Paper and Heavyweight Coated Paper do with the key 1E_00.
struct TABLEFILES {
    // Compared letter by letter with the medium's name in the model, so both spellings have to
    // stay the same.
    std::string_view paper;
    QUALITY quality;
    const char* key;  // of the colour conversion and the output gamma
    const char *resolution_conversion, *error_diffusion, *index;
};

// clang-format off
constexpr TABLEFILES canon_lut_table_image[] = {
    // paper, quality, key, RESCO, ERDIF, INDEX
    {"Plain Paper",                    DRAFT,  "44_0",  "res2x2", "ed0011c4",  "index2x2-2"},
    {"Plain Paper",                    NORMAL, "44_1",  "res1x1", "ed0020c4",  "index2x2-1"},
    {"Plain Paper",                    HIGH,   "44_2",  "res1x1", "ed0020c4",  "index2x2-1"},
    {"Plain Paper (High Grade)",       DRAFT,  "CE_0",  "res2x2", "ed0011c4",  "index2x2-2"},
    {"Plain Paper (High Grade)",       NORMAL, "CE_1",  "res1x1", "ed0020c4",  "index2x2-1"},
    {"Plain Paper (High Grade)",       HIGH,   "CE_2",  "res1x1", "ed0020c4",  "index2x2-1"},
    {"Coated Paper",                   DRAFT,  "1E_00", "res1x1", "ed0080c4",  "index2x2-1"},
    {"Coated Paper",                   NORMAL, "1E_10", "res2x2", "ed00B0c4",  "index2x1"},
    {"Coated Paper",                   HIGH,   "1E_10", "res2x2", "ed00B0c4",  "index2x1"},
    {"Heavyweight Coated Paper",       DRAFT,  "1E_00", "res1x1", "ed0080c4",  "index2x2-1"},
    {"Heavyweight Coated Paper",       NORMAL, "1E_10", "res2x2", "ed00B0c4",  "index2x1"},
    {"Heavyweight Coated Paper",       HIGH,   "1E_10", "res2x2", "ed00B0c4",  "index2x1"},
    {"Premium Matte Paper",            DRAFT,  "4C_00", "res1x1", "ed00812c4", "index2x2-4"},
    {"Premium Matte Paper",            NORMAL, "4C_10", "res2x2", "ed00B0c4",  "index2x1"},
    {"Premium Matte Paper",            HIGH,   "4C_10", "res2x2", "ed00B1c4",  "index2x1"},
    {"Premium Glossy Paper 280",       DRAFT,  "11C_0", "res1x1", "ed00812c4", "index2x2-4"},
    {"Premium Glossy Paper 280",       NORMAL, "11C_1", "res2x2", "ed00B0c4",  "index2x1"},
    {"Premium Glossy Paper 280",       HIGH,   "11C_1", "res2x2", "ed00B1c4",  "index2x1"},
    {"Premium Semi-Glossy Paper 280",  DRAFT,  "11C_0", "res1x1", "ed00812c4", "index2x2-4"},
    {"Premium Semi-Glossy Paper 280",  NORMAL, "11C_1", "res2x2", "ed00B0c4",  "index2x1"},
    {"Premium Semi-Glossy Paper 280",  HIGH,   "11C_1", "res2x2", "ed00B1c4",  "index2x1"},
    {"Backlit Film",                   DRAFT,  "21_0",  "res1x1", "ed0080c4",  "index2x2-1"},
    {"Backlit Film",                   NORMAL, "21_1",  "res2x2", "ed00B0c4",  "index2x1"},
    {"Backlit Film",                   HIGH,   "21_1",  "res2x2", "ed00B0c4",  "index2x1"},
    {"Special 1",                      DRAFT,  "2D_0",  "res1x1", "ed00812c4", "index2x2-4"},
    {"Special 1",                      NORMAL, "2D_1",  "res2x2", "ed00B0c4",  "index2x1"},
    {"Special 1",                      HIGH,   "2D_1",  "res2x2", "ed00B1c4",  "index2x1"},
    {"Special 2",                      DRAFT,  "2E_0",  "res1x1", "ed00812c4", "index2x2-4"},
    {"Special 2",                      NORMAL, "2E_1",  "res2x2", "ed00B0c4",  "index2x1"},
    {"Special 2",                      HIGH,   "2E_1",  "res2x2", "ed00B1c4",  "index2x1"},
    {"Special 3",                      DRAFT,  "2F_0",  "res1x1", "ed00812c4", "index2x2-4"},
    {"Special 3",                      NORMAL, "2F_1",  "res2x2", "ed00B0c4",  "index2x1"},
    {"Special 3",                      HIGH,   "2F_1",  "res2x2", "ed00B1c4",  "index2x1"},
    {"Special 4",                      DRAFT,  "30_0",  "res1x1", "ed00812c4", "index2x2-4"},
    {"Special 4",                      NORMAL, "30_1",  "res2x2", "ed00B0c4",  "index2x1"},
    {"Special 4",                      HIGH,   "30_1",  "res2x2", "ed00B1c4",  "index2x1"},
    {"Special 5",                      DRAFT,  "31_0",  "res1x1", "ed00812c4", "index2x2-4"},
    {"Special 5",                      NORMAL, "31_1",  "res2x2", "ed00B0c4",  "index2x1"},
    {"Special 5",                      HIGH,   "31_1",  "res2x2", "ed00B1c4",  "index2x1"},
    {"Glossy Photo Paper HG 170",      DRAFT,  "139_0", "res1x1", "ed00812c4", "index2x2-4"},
    {"Glossy Photo Paper HG 170",      NORMAL, "139_1", "res2x2", "ed00B0c4",  "index2x1"},
    {"Glossy Photo Paper HG 170",      HIGH,   "139_1", "res2x2", "ed00B1c4",  "index2x1"},
    {"Semi-Glossy Photo Paper HG 170", DRAFT,  "13A_0", "res1x1", "ed00812c4", "index2x2-4"},
    {"Semi-Glossy Photo Paper HG 170", NORMAL, "13A_1", "res2x2", "ed00B0c4",  "index2x1"},
    {"Semi-Glossy Photo Paper HG 170", HIGH,   "13A_1", "res2x2", "ed00B1c4",  "index2x1"},
    {"Glossy Photo Paper HG 255",      DRAFT,  "13B_0", "res1x1", "ed00812c4", "index2x2-4"},
    {"Glossy Photo Paper HG 255",      NORMAL, "13B_1", "res2x2", "ed00B0c4",  "index2x1"},
    {"Glossy Photo Paper HG 255",      HIGH,   "13B_1", "res2x2", "ed00B1c4",  "index2x1"},
    {"Semi-Glossy Photo Paper HG 255", DRAFT,  "13C_0", "res1x1", "ed00812c4", "index2x2-4"},
    {"Semi-Glossy Photo Paper HG 255", NORMAL, "13C_1", "res2x2", "ed00B0c4",  "index2x1"},
    {"Semi-Glossy Photo Paper HG 255", HIGH,   "13C_1", "res2x2", "ed00B1c4",  "index2x1"},
};
// clang-format on

// These are for line drawings and office documents.
// clang-format off
constexpr TABLEFILES canon_lut_table_cad[] = {
    // paper, quality, key, RESCO, ERDIF, INDEX
    {"Plain Paper",              DRAFT,  "44_0",  "res2x2", "ed0011c4", "index2x2-2"},
    {"Plain Paper",              NORMAL, "44_1",  "res1x1", "ed0020c4", "index2x2-1"},
    {"Plain Paper",              HIGH,   "44_2",  "res1x1", "ed0020c4", "index2x2-1"},
    {"Plain Paper (High Grade)", DRAFT,  "CE_0",  "res2x2", "ed0011c4", "index2x2-2"},
    {"Plain Paper (High Grade)", NORMAL, "CE_1",  "res1x1", "ed0020c4", "index2x2-1"},
    {"Plain Paper (High Grade)", HIGH,   "CE_2",  "res1x1", "ed0020c4", "index2x2-1"},
    {"Coated Paper",             DRAFT,  "1E_01", "res2x2", "ed0070c4", "index2x2-1"},
    {"Coated Paper",             NORMAL, "1E_11", "res1x1", "ed0080c4", "index2x2-1"},
    {"Coated Paper",             HIGH,   "1E_11", "res1x1", "ed0080c4", "index2x2-1"},
    {"Heavyweight Coated Paper", DRAFT,  "1E_01", "res2x2", "ed0070c4", "index2x2-1"},
    {"Heavyweight Coated Paper", NORMAL, "1E_11", "res1x1", "ed0080c4", "index2x2-1"},
    {"Heavyweight Coated Paper", HIGH,   "1E_11", "res1x1", "ed0080c4", "index2x2-1"},
    {"Premium Matte Paper",      DRAFT,  "4C_01", "res2x2", "ed0070c4", "index2x2-1"},
    {"Premium Matte Paper",      NORMAL, "4C_11", "res1x1", "ed0080c4", "index2x2-1"},
    {"Premium Matte Paper",      HIGH,   "4C_11", "res1x1", "ed0080c4", "index2x2-1"},
};
// clang-format on

const TABLEFILES* findFiles(std::span<const TABLEFILES> table, std::string_view paper, int quality)
{
    // The first match wins, so a second row for the same medium and quality would have no effect.
    for (const TABLEFILES& files : table)
        if (files.paper == paper && files.quality == quality) return &files;
    // Not yet an error: for the drawing table it means that the image table is tried next.
    return nullptr;
}

// Gives the file's bytes unchanged, zeros included, as they are appended by count. An empty file
// gives an empty string, which differs from no result.
std::optional<std::string> readTable(const std::string& path)
{
    const KXFILE file = KX_fopen(path, "r");
    if (!file) {
        // Only the wording of the log depends on this check; the opening has failed already.
        if (::access(path.c_str(), F_OK) != 0) KXLOG(LOG_LEVEL_ERROR, "file %s does not exist", path.c_str());
        else KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", path.c_str());
        return std::nullopt;
    }
    std::string table;
    char block[4096];
    while (const std::size_t count = std::fread(block, 1, sizeof block, file.get())) table.append(block, count);
    // fread returns 0 at the end of the file and after an error alike, so only ferror tells a
    // whole table from one cut short.
    if (!std::ferror(file.get())) return table;
    KXLOG(LOG_LEVEL_ERROR, "Error reading from LUT file");
    return std::nullopt;
}

// Gives six names for RGB input and four otherwise. Plain Paper in draft with RGB has
// IGAMM/60_igam08b.tbl, CSC/60_csc_44_0_k.tbl, OGAMM/60_ogam_44_0.tbl, RESCO/60_res2x2.tbl,
// ERDIF/60_ed0011c4.tbl and INDEX/60_index2x2-2.tbl.
std::vector<std::string> fileNames(const TABLEFILES& files, bool rgb)
{
    const std::string key = files.key;
    std::vector<std::string> names;
    // Input gamma and colour conversion are needed for RGB only and come first. This assignment
    // replaces the whole list, so it has to stand before the others are added. The input gamma is
    // the same file for every medium.
    if (rgb) names = {"IGAMM/60_igam08b.tbl", "CSC/60_csc_" + key + "_k.tbl"};
    names.push_back("OGAMM/60_ogam_" + key + ".tbl");
    names.push_back(std::string("RESCO/60_") + files.resolution_conversion + ".tbl");
    names.push_back(std::string("ERDIF/60_") + files.error_diffusion + ".tbl");
    names.push_back(std::string("INDEX/60_") + files.index + ".tbl");
    return names;
}

}  // namespace

// Tables are added behind those that mode.tables already holds. After a failure the priority is
// set and the tables read so far remain, so the mode is of use only if the result is 0.
int readLookupTables(const SETTINGS& settings, bool rgb, PRINTMODE& mode)
{
    // The setting is a place in the model's media list and has to be within it. The name found
    // there leads to the files.
    const char* const paper = model.media[settings[MEDIA_TYPE]].name;
    const TABLEFILES* files = nullptr;
    // The drawing table covers only the plain, coated and matte papers. Coated Paper in normal
    // quality gets the key 1E_11 here, but 1E_10 from the image table.
    if (settings[PRINT_PRIORITY] != PRIORITY_IMAGE)
        files = findFiles(canon_lut_table_cad, paper, settings[PRINT_QUALITY]);
    // This has to come before the image table is tried, while files still tells whether the
    // drawing table had a row. Backlit Film with PRIORITY_LINES has none there, so its mode gets
    // PRIORITY_IMAGE and the files of the key 21_1.
    mode.priority = files ? PRIORITY(settings[PRINT_PRIORITY]) : PRIORITY_IMAGE;
    if (!files) files = findFiles(canon_lut_table_image, paper, settings[PRINT_QUALITY]);
    // Both tables know draft, normal and high only, so another quality ends here, as does a medium
    // without rows.
    if (!files) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot fetch luts for selected paper and print quality");
        return -1;
    }
    for (const std::string& name : fileNames(*files, rgb)) {
        std::optional<std::string> table = readTable(KXPageDataPath(model.series.data_directory) + '/' + name);
        // readTable has logged the reason already.
        if (!table) return -1;
        mode.tables.push_back(std::move(*table));
    }
    return 0;
}

}  // namespace garo
