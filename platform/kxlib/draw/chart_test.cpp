/*
 * Paints charts, shapes, text and check labels and compares the rasters with expected bytes,
 * mostly at resolutions so coarse that a patch is one pixel or a drawing a few characters. The
 * helper painted takes a list of colours through frame, painter and raster, so that a table can
 * check what each kind of first colour leads to. The measurement tests judge a copy of the default
 * chart's own patches, which must score 100, and then change the copy to see what follows.
 */
#include "kxlib/draw/chart.h"
#include "kxlib/draw/checkchart.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

using BYTES = std::vector<std::uint8_t>;

// The colour of the patch and the black and paper beside it, as they are painted.
std::array<BYTES, 3> painted(const std::vector<KXCOMBOCOLOUR>& colours, bool one_plane)
{
    const auto frame = CHARTFRAME::create(colours, one_plane);
    // Three squares of 25.4 mm, which is one inch, lie side by side, so a raster of one dot an
    // inch holds one pixel of each and comes out 3 by 1.
    frame->patch(colours.front(), 0, 0, 25.4, 25.4);
    frame->bar(25.4, 0, 25.4, 25.4);
    frame->paper(50.8, 0, 25.4, 25.4);
    const auto painter = frame->finish();
    const std::size_t planes = painter->planes().size();
    // The ground of 77 is none of the expected values, so a square left unpainted would show up as
    // a mismatch.
    const PAINTERRASTER raster(*painter, 1, 1, BYTES(planes, 77));
    EXPECT_EQ(raster.width(), 3u);
    EXPECT_EQ(raster.height(), 1u);
    BYTES line(3 * planes);
    raster.readLine(line.data(), 0);
    // The line holds the planes one after another, three pixels each: plane 1 of pixel 2 is at 3 *
    // 1 + 2 = 5. They are gathered by pixel here.
    std::array<BYTES, 3> pixels;
    for (unsigned x = 0; x < 3; ++x)
        for (std::size_t plane = 0; plane < planes; ++plane) pixels[x].push_back(line[3 * plane + x]);
    return pixels;
}

}  // namespace

TEST(Chart, theFirstColourDecidesWhatPatchesAreMadeOf)
{
    // Its L* of 10 against the 90 of the colour it is paired with makes it the one that the bar is
    // painted in. It has five values, but the planes are those of the first colour, so a chart of
    // three planes expects just 1, 2, 3.
    const KXCOMBOCOLOUR dark{.flags = COLOUR_NCOLOUR, .L = 10, .ncolour = {1, 2, 3, 4, 250}};
    const struct {
        const char* what;
        std::vector<KXCOMBOCOLOUR> colours;
        bool one_plane;
        // Half of 255 is expected cut down to 127. L*a*b* values take two bytes each, high byte
        // first: an a* of 0 is (0 + 128) * 257 = 0x8080, 127 gives 0xFFFF and -128 gives 0. Black
        // has L* code 1, because code 0 stands for nothing painted.
        BYTES patch, black, paper;
    } cases[] = {
        {"half tint", {{.tint = 50}}, true, {127}, {255}, {0}},
        {"solid tint", {{.tint = 100}}, true, {255}, {255}, {0}},
        {"no tint", {{}}, true, {255}, {255}, {0}},
        {"L*a*b* white",
         {{.flags = COLOUR_LAB, .L = 100}},
         false,
         {0xFF, 0xFF, 0x80, 0x80, 0x80, 0x80},
         {0, 1, 0x80, 0x80, 0x80, 0x80},
         {0xFF, 0xFF, 0x80, 0x80, 0x80, 0x80}},
        {"L*a*b* black isn't nothing",
         {{.flags = COLOUR_LAB, .a = 127, .b = -128}},
         false,
         {0, 1, 0xFF, 0xFF, 0, 0},
         {0, 1, 0x80, 0x80, 0x80, 0x80},
         {0xFF, 0xFF, 0x80, 0x80, 0x80, 0x80}},
        {"RGB", {{.flags = COLOUR_RGB, .device = 0x102030}}, false, {0x10, 0x20, 0x30}, {0, 0, 0}, {255, 255, 255}},
        {"RGB, 16 bits",
         {{.flags = COLOUR_RGB | COLOUR_16BIT, .device = 0x1010'8080'FFFF}},
         false,
         {0x10, 0x80, 0xFF},
         {0, 0, 0},
         {255, 255, 255}},
        {"CMYK", {{.device = 0x10203040}}, false, {0x10, 0x20, 0x30, 0x40}, {0, 0, 0, 255}, {0, 0, 0, 0}},
        {"five inks, the darkest is the pen",
         {{.flags = COLOUR_NCOLOUR, .L = 90, .ncolour = {9, 8, 7}}, dark},
         false,
         {9, 8, 7},
         {1, 2, 3},
         {255, 255, 255}},
        {"five inks without L*",
         {{.flags = COLOUR_NCOLOUR, .ncolour = {9, 8, 7, 6, 5}}},
         false,
         {9, 8, 7, 6, 5},
         {0, 0, 0, 255, 0},
         {0, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        const auto pixels = painted(c.colours, c.one_plane);
        EXPECT_EQ(pixels[0], c.patch) << c.what;
        EXPECT_EQ(pixels[1], c.black) << c.what;
        EXPECT_EQ(pixels[2], c.paper) << c.what;
    }
    // Without a first colour there is nothing to choose the planes by, so no frame is made.
    EXPECT_FALSE(CHARTFRAME::create({}, false));
}

TEST(Chart, rows)
{
    const struct {
        std::size_t colours;
        unsigned wanted, maximum;
        // When set, no row may hold a single patch: 17 colours in rows of 16 would leave one over,
        // so 15 is expected, which leaves two. Where narrowing would end at one patch a row, as
        // with 3 colours in rows of 2, the answer is 0.
        bool two;
        unsigned row;
    } cases[] = {
        {100, 0, 70, false, 16}, {100, 90, 70, false, 70}, {17, 0, 70, true, 15}, {48, 16, 70, true, 16},
        {7, 6, 70, true, 5},     {3, 2, 30, true, 0},      {2, 16, 30, true, 16}, {5, 1, 30, true, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(chartPatchesPerRow(c.colours, c.wanted, c.maximum, c.two), c.row) << c.colours << " in " << c.wanted;
    // Labels of one letter cover 26 rows and those of two letters 26 * 26 more, so row 26 * 27 =
    // 702 is the first with three.
    EXPECT_EQ(getSpectrophotometerLabelForRow(0), "A");
    EXPECT_EQ(getSpectrophotometerLabelForRow(25), "Z");
    EXPECT_EQ(getSpectrophotometerLabelForRow(26), "AA");
    EXPECT_EQ(getSpectrophotometerLabelForRow(26 * 27), "AAA");
}

TEST(Painter, shapesTextAndExtents)
{
    const BYTES ink{200};
    KXPAINTER painter({"Black"});
    painter.drawFilledRectangle(ink, -1, -1, 1, 1);
    // The stroke is centred on the outline, so half of 0.2 lies outside and the right edge is 1 +
    // 4 + 0.1 = 5.1.
    painter.drawRectangle(ink, 1, 1, 4, 4, 0.2);
    double left, top, right, bottom;
    painter.calculatePageExtents(left, top, right, bottom);
    EXPECT_DOUBLE_EQ(left, -1);
    EXPECT_DOUBLE_EQ(right, 5.1);
    // It is the corner of the painted extents that moves there, not the old origin: the left edge
    // goes from -1 to 2.
    painter.translateOriginToXY(2, 3);
    painter.calculatePageExtents(left, top, right, bottom);
    EXPECT_DOUBLE_EQ(left, 2);
    EXPECT_DOUBLE_EQ(top, 3);

    // The raster begins at the extents' corner: 6.1 inches at 10 dots make 61 columns. Row 20 lies
    // in the upper stroke, 4.2 inches or 42 dots long, and row 40 crosses two sides of 2 dots
    // each.
    const PAINTERRASTER raster(painter, 10, 10, {});
    ASSERT_EQ(raster.width(), 61u);
    BYTES line(raster.width());
    const auto inkOf = [&](unsigned y) {
        raster.readLine(line.data(), y);
        return std::count(line.begin(), line.end(), 200);
    };
    EXPECT_EQ(inkOf(0), 10);
    EXPECT_EQ(inkOf(15), 0);
    EXPECT_EQ(inkOf(20), 42) << "an outline's upper stroke";
    EXPECT_EQ(inkOf(40), 4) << "and its sides";

    // A letter has the height and the weight that its size says, and a hole.
    KXPAINTER text({"Black"});
    text.drawText("O", ink, 0, 1, 72);
    text.calculatePageExtents(left, top, right, bottom);
    EXPECT_NEAR(bottom - top, 0.76, 0.03);
    EXPECT_NEAR(text.textWidth("OO", 72), 2 * text.textWidth("O", 72), 1e-9);
    const PAINTERRASTER letter(text, 100, 100, {});
    line.resize(letter.width());
    letter.readLine(line.data(), letter.height() / 2);
    EXPECT_EQ(line.front(), 200);
    EXPECT_EQ(line[letter.width() / 2], 0);
}

TEST(Painter, arrowsAndCropMarks)
{
    const std::uint8_t ink[] = {1};
    const auto picture = [](const KXPAINTER& painter) {
        const PAINTERRASTER raster(painter, 1, 1, {});
        std::string text;
        BYTES line(raster.width());
        for (unsigned y = 0; y < raster.height(); ++y, text += '|') {
            raster.readLine(line.data(), y);
            for (const std::uint8_t dot : line) text += dot ? '#' : '.';
        }
        return text;
    };
    KXPAINTER left({""}), up({""}), marks({""});
    left.drawArrowLeft(ink, 0, 0, 18, 1);
    EXPECT_EQ(picture(left), "...#..............|##################|...#..............|");
    up.drawArrowUp(ink, 0, 0, 18, 1);
    EXPECT_TRUE(picture(up).starts_with(".#.|.#.|.#.|###|.#.|.#.|")) << picture(up);
    marks.drawFilledRectangle(ink, 0, 0, 2, 1);
    // The expected picture has the rectangle at its centre and eight marks round it. The marks
    // count in the extents, so the raster grows to 10 by 7.
    marks.drawInnerCropmarks(ink, 1, 1.5, 3.5, 2.5, 1);
    EXPECT_EQ(picture(marks), "..#....#..|..........|#........#|....##....|#........#|..........|..#....#..|");
}

TEST(Chart, theFooterStandsBelowAllElse)
{
    const auto frame = CHARTFRAME::create({{}}, false);
    frame->bar(0, 0, 25.4, 25.4);
    frame->footer("Heron", 25.4, 18);
    double left, top, right, bottom;
    frame->painter().calculatePageExtents(left, top, right, bottom);
    // The bar ends at 1 inch and the base line is expected 36 points below it, twice the text size
    // of 18.
    EXPECT_NEAR(bottom, 1 + 36 / 72., 0.01) << "its base line";
    EXPECT_GT(right, 1 + frame->painter().textWidth("Heron 2000-01-01", 18));
}

TEST(CheckChart, theLabelKeepsItsSizeWhateverItSays)
{
    const CALCHECKRESULTS results{.delta_e = CALCHECKDELTAS{.gray = 1e20}, .instrument = std::string(300, 'W')};
    // At 254 dots an inch a millimetre is 10 dots, so 130 by 38 mm give 1300 by 380. The long
    // names and the huge delta would enlarge the raster if they ran over the label's edge.
    const auto label = CheckchartLabelInit({.name = std::string(300, 'W')}, results, {}, 254, 254);
    EXPECT_EQ(label->width(), 1300u);
    EXPECT_EQ(label->height(), 380u);
}

TEST(CheckChart, judgesMeasurements)
{
    const CALCHECKCHART chart = getDefaultCheckchart();
    EXPECT_EQ(chart.patches.size(), 48u);
    auto measured = chart.patches;
    const auto judge = [&] { return calcheckResults(chart, measured, "Heron", SPECTRO_M1); };
    ASSERT_TRUE(judge());
    EXPECT_TRUE(calcheckPasses(*judge()));
    EXPECT_EQ(judge()->score, 100);

    measured[1].L += 12;  // solid cyan
    const auto results = judge();
    EXPECT_FALSE(calcheckPasses(*results));
    // One patch of 48 is out of tolerance, which leaves about 97.92 percent.
    EXPECT_NEAR(results->score, 100 * 47 / 48., 1e-9);
    EXPECT_GT(results->delta_e->cyan, 0);
    EXPECT_EQ(results->delta_e->magenta, 0);
    EXPECT_EQ(results->delta_ch->maximum, 0) << "lighter, but the same hue and chroma";
    measured.pop_back();
    EXPECT_FALSE(judge());
}

TEST(CheckChart, labelGoesIntoTheBlackPlane)
{
    const CALCHECKCHART chart = getDefaultCheckchart();
    const auto label =
        CheckchartLabelInit(chart, *calcheckResults(chart, chart.patches, "Heron", SPECTRO_M1), {}, 360, 180);
    // 130 mm at 360 dots an inch are 1842.5 dots, and 38 mm at 180 are 269.3; the limits are these
    // rounded up.
    EXPECT_LE(label->width(), 1843u);
    EXPECT_LE(label->height(), 270u);
    unsigned black = 0;
    BYTES grey(label->width());
    for (unsigned y = 0; y < label->height(); ++y) {
        label->readLine(grey.data(), y);
        black += unsigned(std::count(grey.begin(), grey.end(), 0));
    }
    EXPECT_GT(black, 5000u);

    const std::uint8_t line[] = {0, 255, 100, 200};
    const struct {
        const char* what;
        SERVER_COLOURSPACE colourspace;
        bool screened;
        unsigned bits;
        BYTES bytes;
    } cases[] = {
        {"ink", CS_CMYK, false, 8, {255, 0, 155, 55, 9, 9, 9, 9, 9, 9, 9, 9}},
        {"ink, 16 bits", CS_CMYK, false, 16, {255, 255, 0, 0, 155, 155, 55, 55, 9, 9, 9, 9}},
        {"light", CS_RGB, false, 8, {0, 255, 100, 200, 0, 255, 100, 200, 0, 255, 100, 200}},
        {"dots of two bits", CS_CMYK, true, 2, {0xA9, 9, 9, 9, 0xA9, 9, 9, 9, 9, 9, 9, 9}},
    };
    for (const auto& c : cases) {
        // The nines show which bytes a conversion leaves alone. On the two-bit plates 9 is
        // 00001001: the four pixels set, clear, set and clear its upper bits and keep the lower
        // four, which gives 10101001 or 0xA9.
        BYTES to(12, 9);
        CheckchartLabelConvertScanline(to.data(), line, 4, 4, c.colourspace, c.screened, c.bits);
        EXPECT_EQ(to, c.bytes) << c.what;
    }
}
