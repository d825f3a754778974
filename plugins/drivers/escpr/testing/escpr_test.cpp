/*
 * Prints small pages through the two real drivers, decodes the bytes that come out and compares
 * them with what the printer should get. Most tests change some options by id, paint the lines
 * with a function and look at the header commands or at the rows of a side. Rows are checked
 * packed where the coding itself matters, and unpacked where position and turning do. Failures are
 * seen as an empty output or a result of -1, and for pages also by the logged message.
 */
#include "plugins/drivers/escp2/testing/fixture.h"
#include "plugins/drivers/escpr/testing/stream_reader.h"

using Escpr = DriverTest;
using namespace std::string_literals;

namespace {

constexpr char R8590[] = "drv-epson-wf-r8590.so", C869R[] = "drv-epson-wf-c869r.so";

ESCPRSTREAM decoded(const std::string& bytes) { return ESCPRREADER(bytes).read(); }

// A letter stands for a pixel whose red is that letter, with a green of 1 and a blue of 2.
void paint(std::vector<std::uint8_t>& line, const std::string& pixels)
{
    // The line is planar, so red, green and blue of one pixel lie a page width apart. The text
    // therefore has to be as long as the page is wide.
    for (std::size_t x = 0; x < pixels.size(); ++x) {
        line[x] = std::uint8_t(pixels[x]);
        line[pixels.size() + x] = 1;
        line[2 * pixels.size() + x] = 2;
    }
}

}  // namespace

TEST_F(Escpr, writesTheOptionsIntoTheCommands)
{
    // The numbers are big-endian. For A4 the sheet is 0x1361 = 4961 pixels wide, and a margin of
    // 0x47 = 71 on both sides leaves 0x12d3 = 4819. In "size of image" no user size is given, so
    // the sheet grows around the page: 4800 + 2 * 71 = 4942, or 0x134e.
    const struct {
        const char *what, *driver;
        // Option ids and their values. The same value can mean another entry in each driver: {4,
        // 22} is "User defined" for the R8590 and the 8K sheet for the C869R. Values out of range
        // are there on purpose: a gamma of 0.5 gives dc, which is 220 for the default of 2.2.
        std::vector<CHANGE> options;
        const char *command, *parameters;
        SERVER_COLOURSPACE colourspace = CS_RGB;
    } cases[] = {
        // clang-format off
        // The page has 4800 x 10 pixels.
        {"A4",             R8590, {},                "setj", "00 00 13 61 00 00 1b 68 00 47 00 47 00 00 12 d3 00 00 1a da 03 00"},
        {"bottom margin",  R8590, {{11, 1}, {20, 1}}, "setj", "00 00 13 61 00 00 1b 68 00 47 00 47 00 00 12 d3 00 00 19 bf 03 01"},
        {"draft",          R8590, {{3, 0}},          "setj", "00 00 09 b0 00 00 0d b4 00 23 00 23 00 00 09 69 00 00 0d 6d 02 00"},
        {"size of image",  R8590, {{4, 22}},         "setj", "00 00 13 4e 00 00 00 98 00 47 00 47 00 00 12 c0 00 00 00 0a 03 00"},
        {"own size is A4", R8590, {{4, 22}, {7, 1}, {5, 8.27}, {6, 11.69}}, "setm", "00 00 00 01 00 00 00"},
        {"own size",       R8590, {{4, 22}, {7, 1}, {5, 8.3}, {6, 11.7}, {9, 3}}, "setm", "63 00 00 63 00 00 00"},
        {"8K, switches",   C869R, {{4, 22}, {25, 1}, {26, 1}}, "setm", "4d 00 01 01 00 00 01"},
        {"media, quality", R8590, {{1, 1}, {3, 5}, {13, -1}, {14, 2}, {15, 3}}, "setq", "36 05 00 ff 02 03 00 00 00"},
        {"grey, outside",  C869R, {{1, 1}, {3, 5}},  "setq", "fd 01 01 00 00 00 02 00 00", CS_GREY},
        {"adjustments",    R8590, {{12, 1.15}, {13, 1}, {16, -50}, {19, 7}}, "side",  "00 00 ff 00 72 ce 01 00 00 00 00 07"},
        {"gamma too low",  R8590, {{12, 0.5}},       "side",  "02 02 ff 00 dc 00 00 00 00 00 00 00", CS_GREY},
        {"a single side",  R8590, {},                "DP",   "00"},
        {"rear feed",      R8590, {{2, 7}},          "PP",   "01 00"},
        {"paper handling", C869R, {{11, 1}, {21, 2}, {24, 1}}, "US", "00 01 01 02 04 01 05 01 06 00 07 00"},
        // clang-format on
    };
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const ESCPRSTREAM stream =
            decoded(printPage(driver, changedPagesetup(driver, c.options, c.colourspace), {}, 4800, 10));
        // The s makes this a comparison of texts; two plain literals would be compared by address.
        // "side" is no header command but stands for the quality of the first side.
        EXPECT_EQ(hex(c.command == "side"s ? stream.sides.at(0).quality : stream.header.at(c.command)), c.parameters)
            << c.what;
    }
}

TEST_F(Escpr, describesTheJobInRemoteMode)
{
    const DRIVER driver(R8590);
    // Longer than either command has room for: JS takes 64 letters of it and JH 32.
    KXJOB job{.name = std::string(80, 'n')};
    job.id = 0x0102;
    const ESCPRSTREAM stream =
        decoded(printSides(driver, changedPagesetup(driver, {{2, 9}, {27, 60}}, CS_RGB), job, 4, 4, 2));
    // The length 0x41 is 65, for the 64 letters and the byte before them.
    EXPECT_TRUE(stream.header.at("JS").starts_with("\0\2\1\0\1\7\1orvane\1\x41\3"s + std::string(64, 'n') + '\1'));
    EXPECT_TRUE(stream.header.at("JS").ends_with("\3\1\1\1"));
    // The four bytes after the first are the job's id, 0x0102, high byte first.
    EXPECT_EQ(stream.header.at("JH"), "\1\0\0\1\2"s + std::string(32, 'n'));
    // Source 9 is past the eight in the list, and the last byte is ff, where the rear feed gives
    // 00.
    EXPECT_EQ(hex(stream.header.at("PP")), "01 ff");
    EXPECT_EQ(hex(stream.header.at("DR")), "42 3c 00");
    EXPECT_TRUE(stream.duplex);
    EXPECT_EQ(stream.sides.size(), 2u);
}

TEST_F(Escpr, packsPixels)
{
    // Builds the same pixels as paint(), but interleaved, as they are in the packed row.
    const auto of = [](const std::string& pixels) {
        std::string bytes;
        for (const char red : pixels) bytes += {red, 1, 2};
        return bytes;
    };
    std::string mixed;
    while (mixed.size() < 130) mixed += "AB";
    // The first byte of a block is its count less 1 for a literal and 1 less its count for a run:
    // three equal pixels give 1 - 3 = -2, or FE. ABBC stays one literal, because a pair inside it
    // does not end it, while the three Bs of ABBBC do. The long cases go past the 128 pixels of a
    // block.
    const struct {
        std::string pixels, packed;
    } cases[] = {
        {"A", '\0' + of("A")},
        {"AAA", '\xFE' + of("A")},
        {"AAB", '\xFF' + of("A") + '\0' + of("B")},
        {"ABBC", '\3' + of("ABBC")},
        {"ABB", '\2' + of("ABB")},
        {"ABBBC", '\0' + of("A") + '\xFE' + of("B") + '\0' + of("C")},
        {std::string(129, 'A'), '\x81' + of("A") + '\0' + of("A")},
        {std::string(130, 'A'), '\x81' + of("A") + '\xFF' + of("A")},
        {mixed, '\x7F' + of(mixed.substr(0, 128)) + '\1' + of("AB")},
    };
    const DRIVER driver(R8590);
    const PAGESETUP pagesetup = changedPagesetup(driver, {}, CS_RGB);
    for (const auto& c : cases) {
        const std::string stream = printPage(driver, pagesetup, {}, unsigned(c.pixels.size()), 1,
                                             [&](auto& line, unsigned) { paint(line, c.pixels); });
        EXPECT_EQ(decoded(stream).sides.at(0).packed_rows, std::vector{c.packed}) << c.pixels;
    }
}

// The page is smaller than its sheet, so that a turned one begins in the far corner.
TEST_F(Escpr, turnsTheBackOfASheetThatIsBoundOnItsLongEdge)
{
    constexpr unsigned height = 150;                                     // more than two batches of rows
    constexpr unsigned printable_width = 4819, printable_height = 6874;  // of A4 at 600 dpi
    const DRIVER driver(R8590);
    // Each line has its number as the red of its first pixel, so both a swapped row and a row that
    // is not mirrored show up.
    const auto fill = [](auto& line, unsigned y) { paint(line, {char(y), '\xFF'}); };
    for (const bool short_edge : {false, true}) {
        const PAGESETUP pagesetup = changedPagesetup(driver, {{23, double(short_edge)}}, CS_RGB);
        const ESCPRSTREAM stream = decoded(printSides(driver, pagesetup, {}, 2, height, 3, fill));
        // Side 1 is the only back; side 2 is the front of the second sheet and is not turned.
        for (unsigned side = 0; side < 3; ++side) {
            const bool turned = side == 1 && !short_edge;
            const std::vector<std::string>& rows = stream.sides.at(side).rows;
            // A turned page ends at the last printable row, so the decoded side has all 6874 rows
            // and the page begins at 6724.
            ASSERT_EQ(rows.size(), turned ? printable_height : height);
            const std::string paper(turned ? 3 * (printable_width - 2) : 0, '\xFF');
            for (unsigned y = 0; y < height; ++y) {
                const char left = turned ? '\xFF' : char(y), right = turned ? char(height - 1 - y) : '\xFF';
                ASSERT_TRUE((rows.at(rows.size() - height + y) == paper + std::string{left, 1, 2, right, 1, 2}))
                    << side << ", " << y;
            }
        }
    }
}

TEST_F(Escpr, cutsABackThatIsTooWideWhereItsFrontIsCut)
{
    constexpr std::size_t printable_width = 4819, page_width = printable_width + 2;
    const DRIVER driver(R8590);
    // The page is two pixels wider than the paper can take. The cut comes before the turn, so 'Z'
    // is lost on the back too, and 'A' moves from the first place to the last.
    const std::string pixels = 'A' + std::string(page_width - 2, '\xFF') + 'Z';
    const ESCPRSTREAM stream = decoded(printSides(driver, changedPagesetup(driver, {}, CS_RGB), {}, page_width, 1, 2,
                                                  [&](auto& line, unsigned) { paint(line, pixels); }));
    const std::string& back = stream.sides.at(1).rows.back();
    ASSERT_EQ(back.size(), 3 * printable_width);
    EXPECT_EQ(back[3 * (printable_width - 1)], 'A');
    EXPECT_EQ(back[0], '\xFF');
}

TEST_F(Escpr, leavesAMissingBackBlank)
{
    const DRIVER driver(R8590);
    // The back page is begun and ended without a line, and the && stops at the first call that
    // fails.
    const auto frontAndNoBack = [&](OutputDriverObject& object) {
        return ENTRY(driver, OutputDriverBeginJob)(object) == 0 &&
               ENTRY(driver, OutputDriverBeginFrontPage)(object) == 0 && writeLines(driver, object, {}) &&
               ENTRY(driver, OutputDriverEndPage)(object) == 0 &&
               ENTRY(driver, OutputDriverBeginBackPage)(object) == 0 &&
               ENTRY(driver, OutputDriverEndPage)(object) == 0 && ENTRY(driver, OutputDriverEndJob)(object) == 0;
    };
    const ESCPRSTREAM stream =
        decoded(printWith(driver, changedPagesetup(driver, {}, CS_RGB), {}, 4, 3, frontAndNoBack));
    ASSERT_EQ(stream.sides.size(), 2u);
    EXPECT_EQ(stream.sides[0].rows.size(), 3u);
    // The side is still there, so the sheets stay in step, but it has no rows.
    EXPECT_TRUE(stream.sides[1].rows.empty());
}

TEST_F(Escpr, takesSixteenBitsAsEight)
{
    const DRIVER driver(R8590);
    PAGESETUP pagesetup = changedPagesetup(driver, {}, CS_GREY);
    pagesetup.options3 |= OPTION3_16BIT;
    const std::string stream = printPage(driver, pagesetup, {}, 2, 1, [](auto& line, unsigned) {
        // Two samples, 0x1010 and 0xFFFF. Both bytes of each are equal, so the result does not
        // depend on the byte order of the machine.
        line = {0x10, 0x10, 0xFF, 0xFF};
    });
    EXPECT_EQ(decoded(stream).sides.at(0).rows, std::vector{"\x10\xFF"s});
}

TEST_F(Escpr, failsWhatItCannotWrite)
{
    const DRIVER driver(C869R);
    PAGESETUP pagesetup = changedPagesetup(driver, {}, CS_RGB);
    const auto failed = [](const char* message) { return lastError().find(message) != std::string::npos; };
    for (const unsigned size : {1, 2000}) {
        EXPECT_FALSE(printsOnFullDisk(driver, pagesetup, size, size));
        EXPECT_TRUE(failed("Disk full")) << lastError();
    }
    // No two neighbouring pixels are equal, so nothing can be packed: 22000 pixels take 66000
    // bytes and 172 count bytes, more than the 65535 of a command.
    const auto noise = [](auto& line, unsigned) { std::iota(line.begin(), line.end(), std::uint8_t(0)); };
    EXPECT_EQ(printPage(driver, pagesetup, {}, 22000, 1, noise), "");
    EXPECT_TRUE(failed("too wide"));
    // A command has 16 bits for its row, so 70000 lines are more than the 65536 it can number.
    EXPECT_EQ(printPage(driver, pagesetup, {}, 1, 70000), "");
    EXPECT_TRUE(failed("too long"));
    EXPECT_EQ(printPage(driver, changedPagesetup(driver, {}, CS_CMYK), {}, 1, 1), "");
    EXPECT_TRUE(failed("Unsupported colourspace"));
    // Neither 300 nor 600, the resolutions in the table of the C869R. It is set last, since the
    // cases above use the same page setup.
    pagesetup.x_resolution = 1200;
    EXPECT_EQ(printPage(driver, pagesetup, {}, 1, 1), "");
    EXPECT_TRUE(failed("Unknown resolution"));
}

TEST_F(Escpr, writesMaintenanceJobs)
{
    const DRIVER driver(R8590);
    const char* const expected[] = {"@ @ @ TI JS PP NC VI LD FF @ @ JE ", "@ @ @ CH LD "};
    for (unsigned index = 0; index < 2; ++index) {
        ASSERT_EQ(ENTRY(driver, OutputDriverCreatePrinterFunctionJob)(0, "function", index), 0);
        // Only the names of the commands are compared here, not their parameters.
        EXPECT_EQ(names(ESCP2READER(contentOf("function")).read()), expected[index]);
    }
    EXPECT_EQ(ENTRY(driver, OutputDriverCreatePrinterFunctionJob)(0, "function", 2), -1);
    // Linux fails each write to /dev/full as if the disk had no room left.
    EXPECT_EQ(ENTRY(driver, OutputDriverCreatePrinterFunctionJob)(0, "/dev/full", 0), -1);
}
