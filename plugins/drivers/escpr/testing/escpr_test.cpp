#include "plugins/drivers/escp2/testing/fixture.h"

using Escpr = DriverTest;
using namespace std::string_literals;

namespace {

constexpr char R8590[] = "drv-epson-wf-r8590.so", C869R[] = "drv-epson-wf-c869r.so";

// The parameters of every command with this letter and name, in hexadecimal.
std::vector<std::string> commands(const std::string& stream, char letter, const std::string& name)
{
    std::vector<std::string> found;
    for (std::size_t at = stream.find("ESCPR") + 5; stream.at(at + 1) != '@';) {
        const std::size_t length = std::uint8_t(stream[at + 2]) + 256u * std::uint8_t(stream[at + 3]);
        if (stream[at + 1] == letter && stream.substr(at + 6, 4) == name)
            found.push_back(hex(stream.substr(at + 10, length)));
        at += 10 + length;
    }
    return found;
}

// A letter stands for a pixel whose red is that letter, with a green of 1 and a blue of 2.
void paint(std::vector<std::uint8_t>& line, const std::string& pixels)
{
    for (std::size_t x = 0; x < pixels.size(); ++x) {
        line[x] = std::uint8_t(pixels[x]);
        line[pixels.size() + x] = 1;
        line[2 * pixels.size() + x] = 2;
    }
}

}  // namespace

TEST_F(Escpr, writesTheOptionsIntoTheCommands)
{
    const struct {
        const char *what, *driver;
        std::vector<CHANGE> options;
        const char *command, *parameters;
        SERVER_COLOURSPACE colourspace = CS_RGB;
    } cases[] = {
        // clang-format off
        // The page has 4800 x 10 pixels.
        {"A4",             R8590, {},                "jsetj", "00 00 13 61 00 00 1b 68 00 47 00 47 00 00 12 d3 00 00 1a da 03 00"},
        {"bottom margin",  R8590, {{11, 1}, {20, 1}}, "jsetj", "00 00 13 61 00 00 1b 68 00 47 00 47 00 00 12 d3 00 00 19 bf 03 01"},
        {"draft",          R8590, {{3, 0}},          "jsetj", "00 00 09 b0 00 00 0d b4 00 23 00 23 00 00 09 69 00 00 0d 6d 02 00"},
        {"size of image",  R8590, {{4, 22}},         "jsetj", "00 00 13 4e 00 00 00 98 00 47 00 47 00 00 12 c0 00 00 00 0a 03 00"},
        {"own size is A4", R8590, {{4, 22}, {7, 1}, {5, 8.27}, {6, 11.69}}, "msetm", "00 00 00 01 00 00 00"},
        {"own size",       R8590, {{4, 22}, {7, 1}, {5, 8.3}, {6, 11.7}, {9, 3}}, "msetm", "63 00 00 63 00 00 00"},
        {"8K, switches",   C869R, {{4, 22}, {25, 1}, {26, 1}}, "msetm", "4d 00 01 01 00 00 01"},
        {"media, quality", R8590, {{1, 1}, {3, 5}, {13, -1}, {14, 2}, {15, 3}}, "qsetq", "36 05 00 ff 02 03 00 00 00"},
        {"grey, outside",  C869R, {{1, 1}, {3, 5}},  "qsetq", "fd 01 01 00 00 00 02 00 00", CS_GREY},
        {"adjustments",    R8590, {{12, 1.15}, {13, 1}, {16, -50}, {19, 7}}, "psetq", "00 00 ff 00 72 ce 01 00 00 00 00 07"},
        {"gamma too low",  R8590, {{12, 0.5}},       "psetq", "02 02 ff 00 dc 00 00 00 00 00 00 00", CS_GREY},
        {"a single side",  R8590, {},                "pendp", "00"},
        // clang-format on
    };
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const std::string stream = printPage(driver, changedPagesetup(driver, c.options, c.colourspace), {}, 4800, 10);
        EXPECT_EQ(commands(stream, c.command[0], c.command + 1), std::vector<std::string>{c.parameters}) << c.what;
    }
}

TEST_F(Escpr, describesTheJobInRemoteMode)
{
    const DRIVER driver(R8590);
    KXJOB job{.name = std::string(80, 'n')};
    job.id = 0x0102;
    const std::string bytes = printSides(driver, changedPagesetup(driver, {{2, 9}, {27, 60}}, CS_RGB), job, 4, 4, 2);
    const ESCP2STREAM header = ESCP2READER(std::string_view(bytes).substr(0, bytes.find("\x1B(R\x06"))).read();
    EXPECT_EQ(names(header), "@ @ TI JS JH PP DP SN US US US US US US DR ST @ (A ");
    EXPECT_NE(parametersOf(header, "JS", hex("\0\0\2\1\0\1\7\1orvane\1\x41\3"s + std::string(64, 'n') + '\1')), "-");
    EXPECT_EQ(parametersOf(header, "JH", ""), hex("\0\1\0\0\1\2"s + std::string(32, 'n')));
    EXPECT_EQ(parametersOf(header, "PP", ""), "00 01 ff");
    EXPECT_EQ(parametersOf(header, "DP", ""), "00 02");
    EXPECT_EQ(parametersOf(header, "DR", ""), "00 42 3c 00");
    EXPECT_EQ(commands(bytes, 'p', "endp"), (std::vector<std::string>{"ff", "ff"}));
    EXPECT_TRUE(bytes.ends_with("\x1Bj\0\0\0\0endj\x1B@\x1B(R\x08\0\0REMOTE1LD\0\0JE\1\0\0\x1B\0\0\0"s));
}

TEST_F(Escpr, packsPixels)
{
    const auto of = [](const std::string& pixels) {
        std::string bytes;
        for (const char red : pixels) bytes += {red, 1, 2};
        return bytes;
    };
    std::string mixed;
    while (mixed.size() < 130) mixed += "AB";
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
        const std::string head{0, 0, 0, 0, 1, char(c.packed.size() >> 8), char(c.packed.size())};
        EXPECT_EQ(commands(stream, 'd', "dsnd"), std::vector{hex(head + c.packed)}) << c.pixels;
    }
}

TEST_F(Escpr, turnsTheBackOfASheetThatIsBoundOnItsLongEdge)
{
    constexpr unsigned height = 150;  // more than two batches of rows
    const DRIVER driver(R8590);
    const auto fill = [](auto& line, unsigned y) { paint(line, {char(y), '\xFF'}); };
    for (const bool short_edge : {false, true}) {
        const PAGESETUP pagesetup = changedPagesetup(driver, {{23, double(short_edge)}}, CS_RGB);
        const auto rows = commands(printSides(driver, pagesetup, {}, 2, height, 3, fill), 'd', "dsnd");
        ASSERT_EQ(rows.size(), 3 * height);
        for (unsigned i = 0; i < rows.size(); ++i) {
            const unsigned y = i % height;
            const bool turned = i / height == 1 && !short_edge;
            const char left = turned ? '\xFF' : char(y), right = turned ? char(height - 1 - y) : '\xFF';
            ASSERT_EQ(rows[i], hex(std::string{0, 0, 0, char(y), 1, 0, 7, 1, left, 1, 2, right, 1, 2})) << i;
        }
    }
}

TEST_F(Escpr, takesSixteenBitsAsEight)
{
    const DRIVER driver(R8590);
    PAGESETUP pagesetup = changedPagesetup(driver, {}, CS_GREY);
    pagesetup.options3 |= OPTION3_16BIT;
    const std::string stream = printPage(driver, pagesetup, {}, 2, 1, [](auto& line, unsigned) {
        line = {0x10, 0x10, 0xFF, 0xFF};
    });
    EXPECT_EQ(commands(stream, 'd', "dsnd"), std::vector{"00 00 00 00 01 00 03 01 10 ff"s});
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
    const auto noise = [](auto& line, unsigned) { std::iota(line.begin(), line.end(), std::uint8_t(0)); };
    EXPECT_EQ(printPage(driver, pagesetup, {}, 22000, 1, noise), "");
    EXPECT_TRUE(failed("too wide"));
    EXPECT_EQ(printPage(driver, pagesetup, {}, 1, 70000), "");
    EXPECT_TRUE(failed("too long"));
    EXPECT_EQ(printPage(driver, changedPagesetup(driver, {}, CS_CMYK), {}, 1, 1), "");
    EXPECT_TRUE(failed("Unsupported colourspace"));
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
        EXPECT_EQ(names(ESCP2READER(contentOf("function")).read()), expected[index]);
    }
    EXPECT_EQ(ENTRY(driver, OutputDriverCreatePrinterFunctionJob)(0, "function", 2), -1);
    EXPECT_EQ(ENTRY(driver, OutputDriverCreatePrinterFunctionJob)(0, "/dev/full", 0), -1);
}
