// A page through the installed server, from the hot folder to the print file of each printer.

#include "plugins/drivers/escp2/testing/stream_reader.h"
#include "shared/render/testing/profiles.h"
#include "tests/support/added_printer.h"

#include "kxlib/items/server.h"
#include "kxlib/raster/ovimg.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <fstream>
#include <gtest/gtest.h>
#include <map>

namespace fs = std::filesystem;

namespace {

// One printer to test: its driver, its page setup and what its stream must hold. A new printer
// needs just a row in the table below, since the server's items, the dropped pages and the
// expected results are all made from these fields.
struct PRINTERCASE {
    std::string name, driver;
    unsigned x_dpi, y_dpi;
    const char* gadgets;               // options that differ from the defaults
    std::vector<unsigned> colour_ids;  // of the planes of a CMYK page
    // The stream must then move down by just the height of the page. Otherwise the height is
    // rounded up to steps of 16 lines, so that 1060 becomes 1072.
    bool last_band_by_rows = false;
    unsigned special_points = 0;  // the height that the last plane covers, where that is a special ink
};
// No name may be the beginning of another, as a print file is matched to its row by how its name
// starts. pageWidthOf counts on the place in this array, so a row has to be passed by reference,
// never as a copy.
const PRINTERCASE printers[] = {
    {"P9500",
     "drv-epson-sc-p9500.so",
     1200,
     1200,
     R"({"id": 1}, {"id": 2, "value": 5}, {"id": 8, "value": 1}, {"id": 27})",
     {18, 2, 17, 1, 4, 48, 16, 5}},
    {"P5000",
     "vav-erize-ro-r5000.so",
     2880,
     1440,
     R"({"id": 2, "value": 2}, {"id": 8, "value": 1})",
     {18, 2, 17, 1, 4, 16, 0}},
    {"P9000", "vez-adevi-va-r9000.so", 720, 1440, "", {18, 2, 17, 1, 4, 48, 16, 0}},
    // light and dark inks in one band
    {"ZORBLX", "drv-zorblx-42.so", 360, 360, R"({"kind": 5, "id": 21, "value": 0})", {18, 2, 17, 1, 4, 48, 16, 0}},
    {"P20000", "ruz-uvodo-di-r20000.so", 600, 600, R"({"id": 8, "value": 1})", {18, 2, 17, 1, 4, 48, 21, 16, 5}},
    {"F9200", "drv-epson-sc-f7200.so", 720, 720, R"({"id": 1, "value": 2})", {2, 1, 4, 0}, true},
    {"F9300", "drv-epson-sc-f9300.so", 360, 720, "", {2, 1, 4, 0}, true},
    {"F9400", "drv-epson-sc-f9400.so", 720, 1440, R"({"id": 5, "value": 1})", {2, 1, 4, 0}},
    {"S60600", "drv-epson-sc-s60600.so", 1440, 1440, R"({"id": 10, "value": 2})", {2, 1, 4, 0}, true},
    {"S40600", "drv-epson-sc-s40600.so", 720, 720, "", {2, 1, 4, 0}, true},
    // White lies under all that has colour; metallic fills the page, in reverse order.
    {"White",
     "drv-epson-sc-s80600.so",
     720,
     720,
     R"({"id": 16, "value": 1}, {"id": 18, "value": 1})",
     {0x52, 0x42, 0x51, 0x41, 0x44, 0x50, 0x40, 0x3F},
     true,
     32},
    {"Metallic",
     "drv-epson-sc-s80600.so",
     720,
     1440,
     R"({"id": 16, "value": 2}, {"id": 17, "value": 1}, {"id": 18, "value": 0})",
     {18, 2, 17, 1, 4, 16, 0, 0x7F},
     true,
     53},
};

// Each ink from none to full, and bare paper around. A page's width in points tells which printer it was made for.
long pageWidthOf(const PRINTERCASE& printer) { return 100 + (&printer - printers); }
// Continues after the page width, so the page is 53 points high. Four ramps, each 8 points high,
// stand at 5, 15, 25 and 35 points. In each, one ink rises from 0 to 1 in 90 steps while the inner
// loop leaves 0 for the other three. White under all of them thus covers 4 * 8 = 32 points, and
// metallic all 53.
constexpr const char* ramps = R"( 53] >> setpagedevice
0 1 3 { /ink exch def 0 1 90 { /x exch def
    0 1 3 { ink eq { x 90 div } { 0 } ifelse } for setcmykcolor x 4 add ink 10 mul 5 add 1 8 rectfill } for } for
showpage
)";

// The server's configuration as one JSON array: first the items that all printers share, then four
// for each printer. These four carry the printer's name, which is also the key by which they refer
// to each other.
std::string items()
{
    std::string json = R"([
      {"class": "OEMINFO", "name": "Product", "item": {"maker": "M", "product": "Test server", "product_key": "test", "product_line": "T"}},
      {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"options": )" +
                       std::to_string(SETTING_DUMP_SCREENING) + R"(}},
      {"class": "USERGUI", "name": "Folder", "item": {"gadgets": [{"kind": 7, "id": 1, "text_value": "prints"}]}},
      {"class": "DESTINATION", "name": "Folder", "item": {"plugin_file_name": "folder.so", "settings_key": "Folder"}})";
    for (const PRINTERCASE& printer : printers) {
        const std::string name = '"' + printer.name + '"', driver = R"("driver_file_name": ")" + printer.driver + '"';
        const std::string page = R"("colourspace": 2, "x_resolution": )" + std::to_string(printer.x_dpi) +
                                 R"(, "y_resolution": )" + std::to_string(printer.y_dpi);
        // Each entry brings its own comma in front, which works because the shared items come
        // first.
        const auto add = [&](const std::string& type, const std::string& fields) {
            json += R"(, {"class": ")" + type + R"(", "name": )" + name + R"(, "item": {)" + fields + "}}";
        };
        add("USERGUI", std::string(R"("gadgets": [)") + printer.gadgets + ']');
        add("PRINTER", R"("flags": 4, "destination_key": "Folder", )" + driver);
        add("MEDIASETUP", driver + ", " + page + R"(, "screening_method": 7, "driver_options_key": )" + name);
        add("PAGESETUP", page + R"(, "options2": 4098, "printer_key": )" + name + R"(, "media_key": )" + name);
    }
    return json + ']';
}

// A folder that isn't there gives an empty list, since the error code keeps the iterator's
// constructor from throwing. That lets a caller poll the folder before it exists.
std::vector<fs::path> filesIn(const fs::path& folder, const std::string& extension)
{
    std::vector<fs::path> files;
    std::error_code missing;
    for (const auto& entry : fs::recursive_directory_iterator(folder, missing))
        if (entry.path().extension() == extension) files.push_back(entry.path());
    return files;
}

// The bit planes that the pipeline screened, as the printer's pixels: the first pixel in the top bits.
std::string pixelsOf(const std::uint8_t* bit_planes, std::size_t bytes, unsigned bits, unsigned screened_bits)
{
    std::string pixels(bytes * bits, '\0');
    // With two bits, pixel 0 lands in bits 7 and 6 of the first byte and pixel 3 in bits 1 and 0;
    // the first plane gives the lower bit of each pair. Where just one plane was screened for two
    // bits, the remainder picks it twice, so that a dot becomes the value 3.
    for (std::size_t x = 0; x < bytes * 8; ++x)
        for (unsigned bit = 0; bit < bits; ++bit)
            if (bit_planes[bit % screened_bits * bytes + x / 8] >> (7 - x % 8) & 1)
                pixels[x * bits / 8] |= char(1 << (8 - bits - x * bits % 8 + bit));
    return pixels;
}

// Compares each line of each expected ink with the server's own dump. It then checks that every
// ink was used over the height of its ramp, so that two blank pages can't pass as equal.
void expectTheScreenedDots(const ESCP2STREAM& stream, const PRINTERCASE& printer, OVIMG& screened)
{
    std::map<std::pair<unsigned, unsigned>, std::string> printed;  // by ink and line
    for (const ESCP2BAND& band : stream.bands)
        for (unsigned row = 0; row < band.rows; ++row) printed[{band.colour_id, band.line + row}] = band.pixels[row];

    const auto line = scanlinebufAlloc(OVIMG_Format(OVIMG_Header(screened)));
    const unsigned bits = stream.bands.at(0).bits, height = OVIMG_Header(screened).height;
    const bool metallic = printer.name == "Metallic";  // its last plane has one bit, and prints large dots
    // Metallic has one plane less: with two bits per pixel, its eight inks come as 7 * 2 + 1 = 15
    // planes.
    ASSERT_EQ(line->channels, printer.colour_ids.size() * bits - metallic);
    EXPECT_EQ(stream.lines, printer.last_band_by_rows ? height : (height + 15) / 16 * 16);
    const std::string blank(line->bytes_per_plane_line() * bits, '\0');
    std::map<unsigned, unsigned> inked_lines;
    for (unsigned y = 0; y < height; ++y) {
        ASSERT_EQ(OVIMG_ReadScanlineSB(screened, *line, y), 0);
        for (unsigned plane = 0; plane < printer.colour_ids.size(); ++plane) {
            const unsigned ink = printer.colour_ids[plane];
            // A line without a band counts as blank, so the driver may leave it out, but only
            // where the screened line is blank too.
            const std::string& row = printed.try_emplace({ink, y}, blank).first->second;
            const unsigned screened_bits = metallic && ink == printer.colour_ids.back() ? 1 : bits;
            ASSERT_TRUE(row == pixelsOf(line->plane(plane * bits), line->bytes_per_plane_line(), bits, screened_bits))
                << "ink " << ink << ", line " << y;
            inked_lines[ink] += row != blank;
        }
    }
    // At 720 dpi a ramp of 8 points is 80 lines high, and white's 32 points are 320. A difference
    // of 2 lines passes, or of 8 for a special ink.
    for (const auto& [ink, lines] : inked_lines) {
        const bool special = printer.special_points && ink == printer.colour_ids.back();
        EXPECT_NEAR(lines, printer.y_dpi * (special ? printer.special_points : 8) / 72, special ? 8 : 2)
            << "the ramp of ink " << ink;
    }
}

// gutenprint's parser knows the language, not us. It has no bands with a length, so those get the other form first.
void expectAnotherParserToAgree(const fs::path& parser, std::string bytes, const ESCP2STREAM& own,
                                const fs::path& scratch)
{
    // This goes from the last band to the first, since each erase shifts all that follows while
    // the starts of earlier bands stay right.
    for (auto band = own.bands.rbegin(); band != own.bands.rend(); ++band)
        if (band->compression == 5) {
            // Counted from ESC, byte 3 is the compression. Bytes 9 to 13 are one extra byte and
            // the four of the length, which the other form doesn't have.
            bytes[band->start + 3] = 1;
            bytes.erase(band->start + 9, 5);
        }
    std::ofstream(scratch / "plain", std::ios::binary) << bytes;
    ASSERT_EQ(
        std::system(("cd '" + scratch.string() + "' && perl '" + parser.string() + "' plain >parsed 2>errors").c_str()),
        0);
    std::ifstream parsed(scratch / "parsed");
    std::size_t bands = 0;
    // A band shows as ESC i at column 8 of the parser's output. The only byte that may be marked
    // as unknown is a carriage return, 0d, at the end of a line.
    for (std::string line; std::getline(parsed, line);) {
        bands += line.find("  1b  i ") == 8;
        const std::size_t unknown = line.find('*');  // a byte that belongs to no command
        EXPECT_TRUE(unknown == line.npos || line.substr(unknown) == "*0d ") << line;
    }
    EXPECT_EQ(bands, own.bands.size());
    EXPECT_EQ(contentOf(scratch / "errors"), "");
}

}  // namespace

TEST(Escp2Printers, printWhatThePipelineScreened)
{
    INSTALLATION server(items());
    server.start();
    for (const PRINTERCASE& printer : printers) {
        ASSERT_TRUE(waitUntil([&] { return fs::exists(server.root / "drop" / printer.name); })) << server.log();
        server.drop(printer.name, printer.name + ".ps",
                    "%!PS\n<< /PageSize [" + std::to_string(pageWidthOf(printer)) + ramps);
    }
    const fs::path parser = fs::path(KX_TREE).parent_path() / "parse-escp2/parse-escp2";
    const bool have_parser = std::system((KX_SOURCE "/plugins/drivers/escp2/testing/fetch_parser.sh '" +
                                          parser.parent_path().string() + "' >/dev/null 2>&1")
                                             .c_str()) == 0;
    ASSERT_TRUE(waitUntil([&] { return filesIn(server.root / "prints", ".ep2").size() == std::size(printers); }))
        << server.log();

    std::map<long, std::unique_ptr<OVIMG>> screened;  // by the width of the page
    for (const fs::path& path : filesIn(server.root, ".ovg"))
        if (path.filename().string().starts_with("aaa_ovsepsDump_screened"))
            if (auto file = OVIMG_Open(path)) {
                // Rounded, because a page need not end on a whole pixel: 1667 pixels at 1200 dpi
                // are 100.02 points, which leads to 100, the first row of the table.
                const long points = std::lround(OVIMG_Header(*file).width * 72 / OVIMG_Header(*file).x_resolution);
                screened[points] = std::move(file);
            }

    for (const fs::path& path : filesIn(server.root / "prints", ".ep2")) {
        const PRINTERCASE& printer = *std::ranges::find_if(
            printers, [&](const auto& one) { return path.filename().string().starts_with(one.name); });
        SCOPED_TRACE(printer.name);
        const std::string bytes = contentOf(path);
        const ESCP2STREAM stream = ESCP2READER(bytes).read();
        // A page without a dump gives a null pointer here, which ends the test before it is
        // dereferenced.
        ASSERT_TRUE(screened[pageWidthOf(printer)]);
        expectTheScreenedDots(stream, printer, *screened[pageWidthOf(printer)]);
        if (have_parser) expectAnotherParserToAgree(parser, bytes, stream, server.root);
    }
    // Skipping comes last, so that the comparison with the screened dots has been made even where
    // the parser can't be had.
    if (!have_parser)
        GTEST_SKIP() << "Debian's source package gutenprint can't be had here, so no other parser has read the files";
}

TEST(Escp2Printers, printFurtherInksWhereTheProfileSaysSo)
{
    INSTALLATION server;
    TESTPROFILE::save(server.root / "lib/icc/printers/seven.icc", cmsSig7colorData, 7);
    server.start();
    const ADDEDPRINTER printer(server, "vez-adevi-va-r9000", {.colours = "extended", .options = {"Ink Set=Violet"}});
    server.client("set media " + printer.name + " output_profile=printers/seven.icc");
    const PRINTOUT print = printer.printDocument("%!PS\n<</PageSize[72 72]>>setpagedevice\n"
                                                 "1 .5 0 setrgbcolor 0 48 72 24 rectfill\n"
                                                 "0 .7 .4 setrgbcolor 0 24 72 24 rectfill\n"
                                                 ".5 .2 .8 setrgbcolor 0 0 72 24 rectfill showpage\n");
    ASSERT_EQ(print.files.size(), 1u) << print.messages;

    const ESCP2STREAM stream = ESCP2READER(print.files[0]).read();
    std::map<unsigned, std::array<int, 3>> bits;  // by ink, in the orange, the green and the violet strip
    for (const ESCP2BAND& band : stream.bands)
        for (unsigned row = 0; row < band.rows; ++row)
            for (const char byte : band.pixels[row])
                bits[band.colour_id][std::min((band.line + row) * 3 / stream.lines, 2u)] +=
                    std::popcount(std::uint8_t(byte));
    constexpr unsigned orange = 0x0A, green = 0x0B, violet = 0x30;
    for (int strip = 0; const unsigned ink : {orange, green, violet}) {
        const std::array<int, 3>& printed = bits[ink];
        EXPECT_EQ(std::ranges::max_element(printed) - printed.begin(), strip++) << "ink " << ink;
        // An ink that was never printed has three zeros, whose maximum is found at strip 0, so
        // orange would pass the check above without this one.
        EXPECT_GT(std::ranges::max(printed), 0) << "ink " << ink;
    }
}
