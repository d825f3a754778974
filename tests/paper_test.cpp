// Where ink lands on paper, read back from the print files of several engines.

#include "plugins/drivers/canon/ivec/testing/print_file_reader.h"
#include "plugins/drivers/escp2/testing/stream_reader.h"
#include "plugins/drivers/escpr/testing/stream_reader.h"
#include "plugins/drivers/other/testing/readers.h"
#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"
#include "tests/support/standins.h"

#include "kxlib/raster/ovimg.h"
#include "kxlib/system/units.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>

namespace {

struct PICTURE {
    unsigned width = 0, height = 0;
    std::function<double(unsigned x, unsigned y)> ink;  // 0 to 1

    bool isDark(unsigned x, unsigned y) const { return ink(x, y) > 0.5; }
};
using PICTURES = std::vector<PICTURE>;

PICTURE pictureOfRows(std::vector<std::string> rows, unsigned pixel_bytes)
{
    const unsigned width = unsigned(rows.at(0).size() / pixel_bytes), height = unsigned(rows.size());
    return {width, height, [rows = std::move(rows), pixel_bytes](unsigned x, unsigned y) {
                return 1 - std::uint8_t(rows[y][x * pixel_bytes]) / 255.0;
            }};
}

PICTURE pictureOfDots(std::vector<std::string> rows, unsigned bits)
{
    std::size_t longest = 0;
    for (const std::string& row : rows) longest = std::max(longest, row.size());
    for (std::string& row : rows) row.resize(longest);
    const unsigned width = unsigned(longest * 8 / bits), height = unsigned(rows.size());
    return {width, height, [rows = std::move(rows), bits](unsigned x, unsigned y) {
                const auto byte = std::uint8_t(rows[y][x * bits / 8]);
                const unsigned largest = (1u << bits) - 1;
                return double(byte >> (8 - bits - x * bits % 8) & largest) / largest;
            }};
}

// Lays the dots of one more ink over a row.
void overprint(std::string& row, const std::string& dots)
{
    row.resize(std::max(row.size(), dots.size()));
    for (std::size_t i = 0; i < dots.size(); ++i) row[i] = char(row[i] | dots[i]);
}

// The printer leaves out what lies beyond the bottom margin that it was told.
PICTURES readEscp2(const std::string& file)
{
    std::vector<std::string> rows;
    unsigned bits = 1;
    const ESCP2STREAM stream = ESCP2READER(file).read();
    for (const ESCP2BAND& band : stream.bands) {
        bits = band.bits;
        rows.resize(std::max<std::size_t>(rows.size(), band.line + band.rows));
        for (unsigned row = 0; row < band.rows; ++row) overprint(rows[band.line + row], band.pixels[row]);
    }
    const auto page = std::ranges::find(stream.commands, "(c", &ESCP2COMMAND::name);
    std::uint32_t top = 0, bottom = 0;
    std::memcpy(&top, page->parameters.data(), sizeof top);
    std::memcpy(&bottom, page->parameters.data() + sizeof top, sizeof bottom);
    rows.resize(bottom - top);
    return {pictureOfDots(std::move(rows), bits)};
}

PICTURES readEscpr(const std::string& file)
{
    PICTURES sides;
    for (ESCPRSIDE& side : ESCPRREADER(file).read().sides) sides.push_back(pictureOfRows(std::move(side.rows), 3));
    return sides;
}

PICTURES readOki(const std::string& file)
{
    PICTURES sides;
    for (readers::DOTS& side : readers::readOki(file).pages) {
        const unsigned width = side.width, height = side.height;
        sides.push_back({width, height, [side = std::move(side)](unsigned x, unsigned y) {
                             return double(side.at('K', x, y)) / ((1u << side.bits) - 1);
                         }});
    }
    return sides;
}

PICTURES readIvec(const std::string& file)
{
    std::vector<std::string> rows;
    std::size_t longest = 0;
    for (const RASTERROW& row : IVECFILE(file).rows) longest = std::max(longest, rows.emplace_back(row.at(0)).size());
    for (std::string& row : rows) row.resize(longest, '\xFF');  // one without data is bare
    return {pictureOfRows(std::move(rows), 1)};
}

// Of a page that the server has screened.
PICTURES readIvecDots(const std::string& file)
{
    const IVECFILE job(file);
    std::vector<std::string> rows;
    for (const RASTERROW& inks : job.rows) {
        std::string& row = rows.emplace_back();
        for (const std::string& dots : inks) overprint(row, dots);
    }
    return {pictureOfDots(std::move(rows), job.planes.at(0).bits)};
}

PICTURES readModule(const std::string& file)
{
    PAMIMAGE image = readPam(file).at(0);
    const unsigned width = image.width, height = image.height;
    return {{width, height, [image = std::move(image)](unsigned x, unsigned y) {
                 return 1 - double(image.at(x, y, 0)) / image.maxval;
             }}};
}

PICTURES previewOf(const INSTALLATION& server)
{
    const std::vector<KXJOB> done = jobsIn(server, QUEUE_DONE);
    const auto file = OVIMG_Open(server.root / std::ranges::max(done, {}, &KXJOB::id).rendered_preview);
    if (!file) return {};
    const OVIMGHEADER& header = OVIMG_Header(*file);
    const auto line = scanlinebufAlloc(OVIMG_Format(header));
    std::vector<std::string> rows;
    for (unsigned y = 0; y < header.height; ++y) {
        OVIMG_ReadScanlineSB(*file, *line, y);
        rows.emplace_back(reinterpret_cast<const char*>(line->plane(0)), header.width);
    }
    return {pictureOfRows(std::move(rows), 1)};
}

// Where the ink on the middle lines begins and ends, in pixels.
struct FRAME {
    double left = -1, top = -1, right = -1, bottom = -1;
};
FRAME frameOn(const PICTURE& picture)
{
    FRAME frame;
    for (unsigned x = 0; x < picture.width; ++x)
        if (picture.isDark(x, picture.height / 2)) {
            if (frame.left < 0) frame.left = x;
            frame.right = x + 1;
        }
    for (unsigned y = 0; y < picture.height; ++y)
        if (picture.isDark(picture.width / 2, y)) {
            if (frame.top < 0) frame.top = y;
            frame.bottom = y + 1;
        }
    return frame;
}

// Its black frame is 1 mm wide and begins 5 mm inside the edge.
std::string a4(bool landscape, unsigned pages = 1)
{
    const std::string size = landscape ? "841.89 595.276" : "595.276 841.89";
    std::string document = "%!PS\n<</PageSize[" + size + "]>>setpagedevice\n";
    for (unsigned page = 0; page < pages; ++page)
        document +=
            "2.83465 setlinewidth 15.5906 dup " + size + " exch 31.1811 sub exch 31.1811 sub rectstroke showpage\n";
    return document;
}

constexpr double WIDTH = 210, HEIGHT = 297, FRAME_AT = 5;  // millimetres

struct PRINTERCASE {
    const char* driver;
    PRINTERCHOICES choices;
    unsigned dpi;
    PICTURES (*read)(const std::string& file);
    double left, top, bottom;  // margins in millimetres; the right one is like the left
};
const PRINTERCASE printers[] = {
    // clang-format off
    {"drv-epson-sc-p9500",     {"cmyk",  {"Paper source=Cut sheet", "Sheet size=A4"}, "300"}, 300, readEscp2,  3,    3,    14},
    {"vez-adevi-va-r9000",     {"cmyk",  {"Paper source=Manual Feed", "Sheet size=A4"}, "360"}, 360, readEscp2, 2.97, 2.97, 2.97},
    {"drv-epson-wf-r8590",     {"rgb",   {"Sheet size=A4"}, "300"},                           300, readEscpr,  3,    3,    3},
    {"drv-oki-pro-9000",       {"black", {"Sheet size=A4"}, "600"},                           600, readOki,    4.23, 4.23, 4.23},
    {"drv-canon-pro1000-htm",  {"rgb",   {"Print Quality=draft", "Sheet size=A4"}},           300, readIvec,   3.4,  3,    5},
    {"drv-epson-sc-p9500-htm", {"rgb",   {"Paper source=Cut sheet", "Sheet size=A4"}, "600"}, 600, readModule, 3,    3,    14},
    // clang-format on
};

class Paper : public testing::Test {
protected:
    void SetUp() override
    {
        server.addStandIns();
        server.start();
    }
    INSTALLATION server;
};

}  // namespace

TEST_F(Paper, aPageLosesItsMarginsAndNothingElse)
{
    for (const PRINTERCASE& c : printers) {
        const ADDEDPRINTER printer(server, c.driver, c.choices);
        for (const bool landscape : {false, true}) {
            SCOPED_TRACE(std::string(c.driver) + (landscape ? ", landscape" : ", upright"));
            const PRINTOUT out = printer.printDocument(a4(landscape));
            ASSERT_TRUE(out.printed && !out.files.empty()) << out.messages;
            EXPECT_EQ(out.messages.find("larger than its sheet"), std::string::npos) << out.messages;
            const PICTURE page = c.read(out.files[0]).at(0);
            const auto pixels = [&](double millimetres) { return MillimetresToInches(millimetres) * c.dpi; };
            constexpr double near = 1.5;  // pixels: one, and half of one for the rounding of the size
            const FRAME frame = frameOn(page);
            const double width = pixels(WIDTH - 2 * c.left), height = pixels(HEIGHT - c.top - c.bottom);
            EXPECT_NEAR(frame.left, pixels(FRAME_AT - c.left), near);
            EXPECT_NEAR(frame.right, pixels(WIDTH - FRAME_AT - c.left), near);
            EXPECT_NEAR(frame.top, pixels(FRAME_AT - c.top), near);
            if (c.bottom < FRAME_AT) {
                EXPECT_NEAR(frame.bottom, pixels(HEIGHT - FRAME_AT - c.top), near);
            }
            EXPECT_GE(page.height, height - near);

            const PICTURES preview = previewOf(server);
            ASSERT_EQ(preview.size(), 1u);
            const FRAME shown = frameOn(preview[0]);
            const double scale = preview[0].width / width;
            EXPECT_NEAR(preview[0].height, height * scale, 1.5);
            EXPECT_NEAR(shown.left, frame.left * scale, 1.5);
            EXPECT_NEAR(shown.right, frame.right * scale, 1.5);
            EXPECT_NEAR(shown.top, frame.top * scale, 1.5);
        }
    }
}

TEST_F(Paper, backsLieOnTheirFronts)
{
    const struct {
        const char *driver, *colours, *option;
        PICTURES (*read)(const std::string& file);
    } cases[] = {{"drv-epson-wf-r8590", "rgb", "Binding Edge=Long", readEscpr},
                 {"drv-epson-wf-r8590", "rgb", "Bottom margin=Maximum", readEscpr},
                 {"drv-oki-pro-9000", "black", "Duplexing Mode=Long edge binding", readOki}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.driver) + ", " + c.option);
        const ADDEDPRINTER printer(server, c.driver, {c.colours, {"Sheet size=A4", c.option}, "300"});
        server.client("set pagesetup " + printer.name + " job_flags2+=" + std::to_string(JOB2_DUPLEX));
        const PRINTOUT out = printer.printDocument(a4(false, 2));
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        const PICTURES sides = c.read(out.files[0]);
        ASSERT_EQ(sides.size(), 2u);
        const FRAME front = frameOn(sides[0]), back = frameOn(sides[1]);
        EXPECT_GT(front.left, 0);
        EXPECT_NEAR(front.left, back.left, 1);
        EXPECT_NEAR(front.top, back.top, 1);
        EXPECT_NEAR(front.right, back.right, 1);
        EXPECT_NEAR(front.bottom, back.bottom, 1);
    }
}

// A page as large as the sheet fills it.
TEST_F(Paper, nestSheetsLeaveTheMarginsFree)
{
    const ADDEDPRINTER printer(server, "drv-epson-wf-r8590", {"rgb", {"Sheet size=A4"}, "300"});
    const PRINTOUT alone = printer.printDocument(a4(false));
    ASSERT_EQ(alone.files.size(), 1u) << alone.messages;
    const PICTURE page = readEscpr(alone.files[0]).at(0);
    server.client("set pagesetup " + printer.name + " nesting=on");
    for (const std::string size : {"sheet_width=0 sheet_height=0", "sheet_width=8.268 sheet_height=11.693"}) {
        server.client("set media " + printer.name + ' ' + size);
        const PRINTOUT out = printer.printDocument(a4(false));
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        const PICTURE sheet = readEscpr(out.files[0]).at(0);
        EXPECT_EQ(std::pair(sheet.width, sheet.height), std::pair(page.width, page.height)) << size;
        EXPECT_EQ(frameOn(sheet).left, frameOn(page).left) << size;
    }
}

TEST_F(Paper, aPageThatIsTooLargeSaysSo)
{
    const ADDEDPRINTER printer(server, "drv-epson-wf-r8590", {"rgb", {"Sheet size=A4"}, "300"});
    const PRINTOUT out = printer.printDocument("%!PS\n<</PageSize[700 900]>>setpagedevice showpage\n");
    EXPECT_TRUE(out.printed);
    EXPECT_NE(out.messages.find("is larger than its sheet"), std::string::npos) << out.messages;

    server.client("set pagesetup " + printer.name + " calibration_check=on measuring_file_name=meter-techkon.so");
    const std::string with_chart = printer.printDocument(a4(false)).messages;
    EXPECT_NE(with_chart.find("chart of job"), std::string::npos) << with_chart;
}

// It is black all over, opaque at the left and clear at the right.
TEST_F(Paper, aSoftShadowFadesWithItsOpacity)
{
    const std::filesystem::path shadow = server.root / "shadow.png";
    const std::string command = "convert -size 144x36 xc:black \\( -size 36x144 gradient:white-black -rotate -90 \\) "
                                "-alpha off -compose CopyOpacity -composite -density 72 -units PixelsPerInch '" +
                                shadow.string() + "'";
    ASSERT_EQ(std::system(command.c_str()), 0);
    const struct {
        const char *driver, *colours;
        PICTURES (*read)(const std::string& file);
    } cases[] = {{"drv-epson-sc-f7200", "black", readEscp2},
                 {"drv-oki-pro-9000", "black", readOki},
                 {"drv-canon-tx4000", "black", readIvecDots}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const PRINTOUT out = ADDEDPRINTER(server, c.driver, {.colours = c.colours}).print(shadow);
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        const PICTURE page = c.read(out.files[0]).at(0);
        constexpr unsigned strips = 6;
        double darker = 1.01;
        for (unsigned strip = 0; strip < strips; ++strip) {
            const unsigned from = page.width * strip / strips, to = page.width * (strip + 1) / strips;
            const unsigned top = page.height / 8, bottom = page.height / 4;
            double ink = 0;
            for (unsigned y = top; y < bottom; ++y)
                for (unsigned x = from; x < to; ++x) ink += page.ink(x, y);
            const double share = ink / (to - from) / (bottom - top);
            EXPECT_LT(share, darker - 0.01) << "strip " << strip;
            EXPECT_GT(share, 0) << "strip " << strip;
            darker = share;
        }
    }
}
