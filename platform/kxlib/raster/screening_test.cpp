/*
 * Prints even tones through the screens of CreateScreeningObject and judges them mostly by their
 * average: the ink on the page must match the tone that went in. The helper `band` describes the
 * dots, and `printed` runs the lines in order and turns the bit planes back into one code per
 * pixel, on which most tests then do their sums. Where order or block size must not matter, the
 * output bytes are compared directly. The last test looks at the matrix of clusteredDots itself
 * and measures its frequency.
 */
#include "kxlib/raster/screen_matrix.h"
#include "kxlib/raster/screening.h"

#include <gtest/gtest.h>
#include <numeric>

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <vector>

namespace {

using BYTES = std::vector<std::uint8_t>;

PAPERPROFILEBAND band(unsigned bits, std::vector<double> tones = {}, std::vector<std::uint16_t> codes = {})
{
    // The number of levels is read before `tones` is moved from, which holds because a braced list
    // is evaluated from left to right. Without tones `levels` is 0, and the tests then expect
    // equal steps over all codes of the given bits.
    return {.bits = static_cast<std::uint16_t>(bits),
            .levels = static_cast<std::uint16_t>(tones.size()),
            .tone_values = std::move(tones),
            .dot_values = std::move(codes)};
}

// Codes of the pixels of an even tone.
std::vector<unsigned> printed(const SCREENREQUEST& request, unsigned tone, unsigned lines)
{
    const auto screen = CreateScreeningObject(request);
    EXPECT_TRUE(screen);
    const BYTES narrow(request.width, static_cast<std::uint8_t>(tone));
    // 255 * 257 is 65535, so both depths ask for the same share of full scale.
    const std::vector<std::uint16_t> wide(request.width, static_cast<std::uint16_t>(tone * 257));
    // Each plane's line fills whole bytes: 601 pixels take 76, the last of which holds a single
    // pixel.
    const std::size_t bytes = (request.width + 7) / 8;
    BYTES out(bytes * screen->outputPlanes());
    std::vector<unsigned> codes;
    for (unsigned y = 0; y < lines; ++y) {
        // Lines go in from 0 upwards, since error diffusion accepts no other order.
        screen->screen(request.bits == 16 ? static_cast<const void*>(wide.data()) : narrow.data(), out.data(), y);
        for (unsigned x = 0; x < request.width; ++x) {
            unsigned code = 0;
            // The leftmost pixel is the highest bit of its byte, and plane j gives bit j of the
            // code. Pixel 10, for example, is bit 5 of byte 1.
            for (unsigned plane = 0; plane < screen->outputPlanes(); ++plane)
                code |= (out[plane * bytes + x / 8] >> (7 - x % 8) & 1U) << plane;
            codes.push_back(code);
        }
    }
    return codes;
}

}  // namespace

TEST(Screening, everyToneIsPrintedInFull)
{
    // Ink of equally spaced levels: steps(16) runs 0, 1/15, 2/15 up to 1.
    const auto steps = [](unsigned levels) {
        std::vector<double> ink;
        for (unsigned level = 0; level < levels; ++level) ink.push_back(level / (levels - 1.));
        return ink;
    };
    // `ink` is indexed by the printed code, not by the level. With the codes 0, 1 and 3 the entry
    // for 2 is a filler without ink, so a stray code 2 would pull the average down. The top level
    // counts as 1 although its tone value is 1.3, while 0.4 stays 0.4.
    const struct {
        const char* what;
        PAPERPROFILEBAND band;
        std::vector<double> ink;
    } dots[] = {
        {"on or off", band(1), {0, 1}},
        {"three equal steps", band(2), {0, 1 / 3., 2 / 3., 1}},
        {"three levels of two bits", band(2, {0, 0.4, 1.3}, {0, 1, 3}), {0, 0.4, 0, 1}},
        {"four bits", band(4), steps(16)},
        {"three inks of two bits", band(6), steps(64)},
    };
    for (const int method : {1, 3})
        for (const unsigned bits : {8, 16})
            for (const auto& dot : dots)
                for (const unsigned tone : {0, 1, 9, 40, 85, 127, 128, 170, 200, 254, 255}) {
                    const SCREENREQUEST request{.method = method,
                                                .width = 601,
                                                .bits = bits,
                                                .band = dot.band,
                                                .x_resolution = 720,
                                                .y_resolution = 720,
                                                .ruling = 60,
                                                .angle = 45};
                    double ink = 0;
                    const auto codes = printed(request, tone, 300);
                    for (const unsigned code : codes) {
                        // Stops before a code beyond the table is used as an index.
                        ASSERT_LT(code, dot.ink.size());
                        ink += dot.ink[code];
                    }
                    const double share = ink / static_cast<double>(codes.size());
                    const std::string what =
                        std::string(dot.what) + ", method " + std::to_string(method) + ", tone " + std::to_string(tone);
                    // Blank and full must be exact, and there the integer division tone / 255
                    // gives just 0 or 1. Tones between may miss by 0.004, about one level of 255.
                    if (tone == 0 || tone == 255) EXPECT_DOUBLE_EQ(share, tone / 255) << what;
                    else EXPECT_NEAR(share, tone / 255., 0.004) << what;
                }
}

TEST(Screening, aMatrixHoldsBackOnlyDotsOfOneSize)
{
    // The thresholds rise with the square root of the cell's rank, so tone 128 reaches (127 /
    // 254)², a quarter of the cells. With one bit the ink therefore follows the square of the
    // tone, about 0.25 here. With two bits the same matrix has to give the plain tone, about 0.5.
    const auto holdingBack = [](double) {  // half the tone covers a quarter of the paper
        THRESHOLDMATRIX matrix{32, 32, {}};
        for (unsigned cell = 0; cell < 1024; ++cell)
            matrix.cells.push_back(static_cast<std::uint8_t>(1 + 254 * std::sqrt(cell / 1023.)));
        return matrix;
    };
    for (const unsigned bits : {1, 2})
        for (const unsigned tone : {40, 128, 210}) {
            // 32 pixels by 32 lines use each cell of the matrix once, so the average has no error
            // from a cut-off repeat. The highest code, 3 for two bits, counts as full ink.
            const auto codes = printed({.method = 7, .width = 32, .band = band(bits), .matrix = holdingBack}, tone, 32);
            const double ink = std::accumulate(codes.begin(), codes.end(), 0.0) / 1024 / ((1 << bits) - 1);
            EXPECT_NEAR(ink, bits == 1 ? std::pow(tone / 255., 2) : tone / 255., 0.01)
                << bits << " bits, tone " << tone;
        }
}

TEST(Screening, tonesOf16BitsLieBetweenThoseOf8)
{
    for (const int method : {3, 8}) {
        const auto screen = CreateScreeningObject({.method = method,
                                                   .width = 800,
                                                   .bits = 16,
                                                   .band = band(1),
                                                   .x_resolution = 720,
                                                   .y_resolution = 720,
                                                   .ruling = 53,
                                                   .angle = 15});
        // Counts the dots of 800 by 800 pixels; a line of one plane is 100 bytes.
        const auto share = [&](unsigned tone) {
            const std::vector<std::uint16_t> in(800, static_cast<std::uint16_t>(tone));
            double dots = 0;
            for (unsigned y = 0; y < 800; ++y) {
                std::uint8_t out[100];
                screen->screen(in.data(), out, y);
                for (const std::uint8_t byte : out) dots += std::popcount(byte);
            }
            return dots;
        };
        // Neighbouring tones of 8 bits lie 257 apart, so 64 more is a quarter of the way. The full
        // step is about 640000 / 255 = 2510 dots, the quarter some 630. A screen that dropped the
        // low byte would land on 0 or 1 instead of 0.25.
        const double low = share(20 * 257), high = share(21 * 257);
        EXPECT_NEAR((share(20 * 257 + 64) - low) / (high - low), 0.25, 0.08) << "method " << method;
    }
}

// A cell that is skipped or used twice where the matrix repeats shows as a stripe: the blurred page is then uneven.
TEST(Screening, matricesJoinWithoutSeams)
{
    // 720 / 53 is 13.58 pixels and 720 / 71 is 10.14: such cells do not end on whole pixels.
    const struct {
        double ruling, angle;
    } screens[] = {{53, 15}, {60, 22.5}, {71, 75}};
    constexpr unsigned size = 1500;
    for (const auto& screen : screens) {
        const auto codes = printed({.method = 8,
                                    .width = size,
                                    .band = band(1),
                                    .x_resolution = 720,
                                    .y_resolution = 720,
                                    .ruling = screen.ruling,
                                    .angle = screen.angle},
                                   90, size);
        // At ruling 53 this is 10.9 pixels, and the blur then reaches 43 pixels to each side.
        const double spread = 0.8 * 720 / screen.ruling;  // of a blur that hides the dots themselves
        const int reach = static_cast<int>(4 * spread);
        std::vector<double> bell;
        // The weights add up to nearly 1, so the blurred value is itself a share of ink and can be
        // compared with 90 of 255.
        for (int i = -reach; i <= reach; ++i)
            bell.push_back(std::exp(-i * i / (2 * spread * spread)) / (spread * std::sqrt(2 * M_PI)));
        double worst = 0;
        // A step of 13 pixels leaves no gaps, because the windows are more than 60 pixels wide and
        // overlap. Both loops stop early enough for a window to stay on the page.
        for (unsigned top = 0; top + bell.size() < size; top += 13)
            for (unsigned left = 0; left + bell.size() < size; left += 13) {
                double tone = 0;
                // The blur is done along the row first and then weighted down the rows. The start
                // value 0.0 makes inner_product add in double; with an integer 0 each partial sum
                // would be cut to a whole number.
                for (unsigned y = 0; y < bell.size(); ++y)
                    tone +=
                        bell[y] * std::inner_product(bell.begin(), bell.end(), &codes[(top + y) * size + left], 0.0);
                worst = std::max(worst, std::abs(tone * 255 - 90));
            }
        EXPECT_LT(worst, 2.5) << "levels of 255; " << screen.ruling << " at " << screen.angle;
    }
}

TEST(Screening, diffusedInksOfOneToneDoNotLieOnEachOther)
{
    // The requests differ in nothing but the band type. Tone 64 covers a quarter of the paper, so
    // independent patterns meet on 0.25 * 0.25 = 0.0625 of the pixels, whereas identical ones
    // would meet on 0.25.
    SCREENREQUEST request{.method = 3, .width = 400, .band = band(1)};
    request.band.band_type = BAND_CYAN;
    const auto cyan = printed(request, 64, 200);
    request.band.band_type = BAND_MAGENTA;
    const auto magenta = printed(request, 64, 200);
    EXPECT_NEAR(std::inner_product(cyan.begin(), cyan.end(), magenta.begin(), 0.0) / static_cast<double>(cyan.size()),
                0.25 * 0.25, 0.02);
}

TEST(Screening, diffusionGivesTheSameBytesInBlocksAndAcrossBlankLines)
{
    const SCREENREQUEST request{.method = 3, .width = 600, .band = band(2)};
    // An output line is two planes of 75 bytes. Both buffers start with the same filler other than
    // 0, so a blank line that just one of the two ways leaves unwritten shows as a difference.
    BYTES in(600 * 70), single(150 * 70, 0xAA), blocks = single;
    for (std::size_t i = 0; i < in.size(); ++i) in[i] = i / 600 % 23 < 3 ? 0 : static_cast<std::uint8_t>(i % 600 / 3);
    const auto screen = CreateScreeningObject(request);
    for (unsigned y = 0; y < 70; ++y) screen->screen(&in[600 * y], &single[150 * y], y);
    // A fresh object, because error diffusion carries state from line to line and the first one
    // has already seen the page.
    CreateScreeningObject(request)->screenBlock(in.data(), 600, blocks.data(), 150, 0, 70);
    EXPECT_TRUE(single == blocks);
}

TEST(Screening, pureScreensKnowNoOrder)
{
    // Thresholds 1, 18, 35 up to 239 come for angle 75 alone. For another angle all cells are 255,
    // so a screen that asked its maker for the wrong angle would print blank paper below full
    // scale.
    const MATRIXMAKER maker = [](double angle) {
        THRESHOLDMATRIX matrix{5, 3, std::vector<std::uint8_t>(15)};
        for (unsigned i = 0; i < 15; ++i) matrix.cells[i] = static_cast<std::uint8_t>(angle == 75 ? 1 + 17 * i : 255);
        return matrix;
    };
    for (const int method : {7, 8}) {
        const SCREENREQUEST request{.method = method,
                                    .width = 99,
                                    .band = band(2),
                                    .x_resolution = 360,
                                    .y_resolution = 720,
                                    .ruling = 50,
                                    .angle = 75,
                                    .matrix = maker};
        const auto screen = CreateScreeningObject(request);
        ASSERT_TRUE(screen);
        ASSERT_TRUE(screen->pure());
        // 99 pixels take 13 bytes a plane, so 26 for the two planes.
        BYTES in(99 * 50), down(50 * 26), up(50 * 26);
        for (std::size_t i = 0; i < in.size(); ++i) in[i] = static_cast<std::uint8_t>(i / 7);
        for (unsigned y = 0; y < 50; ++y) screen->screen(&in[99 * y], &down[26 * y], y);
        // Counts from 49 down to 0: the unsigned `y` is compared before it is lowered, so the loop
        // ends in time.
        for (unsigned y = 50; y-- > 0;) screen->screen(&in[99 * y], &up[26 * y], y);
        EXPECT_EQ(down, up) << "method " << method;
        screen->screenBlock(in.data(), 99, up.data(), 26, 0, 50);
        EXPECT_EQ(down, up) << "method " << method << ", in a block";
    }
    // The matrix repeats after 5 pixels and 3 lines, and a pixel prints when its threshold is not
    // above the tone. At tone 100 cells 0 to 5 print, since cell 5 has 86 and cell 6 has 103.
    const auto codes = printed({.method = 7, .width = 10, .band = band(1), .angle = 75, .matrix = maker}, 100, 3);
    for (unsigned i = 0; i < 30; ++i)
        EXPECT_EQ(codes[i], 1 + 17 * (i / 10 * 5 + i % 5) <= 100) << "the caller's cells, pixel " << i;
    EXPECT_FALSE(CreateScreeningObject({.method = 0, .width = 10}));
    EXPECT_FALSE(CreateScreeningObject({.method = 13, .width = 10}));
}

TEST(Screening, curveThenCoverageThenDots)
{
    // The curve is flat at 128 between its ends, which makes the order of the steps visible. For
    // "both", tone 200 becomes 128 and half of that is 64. Coverage first would give 100, which
    // the curve lifts to 128, twice the expected ink.
    KXDOTGAINCURVE curve{.table = BYTES(256, 128)};
    curve.table[0] = 0;
    curve.table[255] = 255;
    const struct {
        const char* what;
        double coverage;
        bool curved;
        unsigned tone;
        double share;
    } cases[] = {{"coverage", 60, false, 255, 0.6},
                 {"0 limits nothing", 0, false, 255, 1},
                 {"curve", 100, true, 20, 128 / 255.},
                 {"both", 50, true, 200, 64 / 255.}};
    for (const int method : {3, 8})
        for (const auto& c : cases) {
            SCREENREQUEST request{.method = method,
                                  .width = 500,
                                  .band = band(1),
                                  .x_resolution = 720,
                                  .y_resolution = 720,
                                  .ruling = 70,
                                  .angle = 15};
            request.band.maximum_coverage = c.coverage;
            if (c.curved) request.curve = curve;
            double share = 0;
            // The page has 500 * 500 = 250000 pixels.
            for (const unsigned code : printed(request, c.tone, 500)) share += code / 250000.;
            EXPECT_NEAR(share, c.share, 0.005) << c.what << ", method " << method;
        }
    const auto screen = CreateScreeningObject({.method = 8,
                                               .width = 4,
                                               .bits = 16,
                                               .band = band(8),
                                               .x_resolution = 720,
                                               .y_resolution = 720,
                                               .ruling = 70,
                                               .contone_output = true});
    const std::uint16_t in[] = {0, 0xFFFF, 0, 0xFFFF};
    // Filled with values that are neither empty nor full, so that a sample left unwritten is
    // noticed.
    std::uint16_t out[4] = {1, 2, 3, 4};
    screen->screen(in, out, 0);
    EXPECT_TRUE(std::equal(in, in + 4, out)) << "simulated dots are samples";
}

// The dots' rows are where ruling and angle put them: the picture of a half tone swings most at just that frequency.
TEST(Screening, clusteredDotsKeepRulingAndAngle)
{
    const struct {
        double x_resolution, y_resolution, ruling, angle;
    } cases[] = {
        {720, 720, 60, 45}, {1440, 720, 75, 15}, {360, 360, 45, 0}, {2880, 1440, 60, 75}, {5760, 1440, 120, 22.5}};
    for (const auto& c : cases) {
        const unsigned size = 2048;
        const auto matrix = clusteredDots(c.x_resolution, c.y_resolution, c.ruling, c.angle, 0);
        // No threshold is 0, as it would print on blank paper. The counts may differ by one
        // because the number of cells need not divide by 255.
        std::vector<int> counts(256);
        for (const std::uint8_t cell : matrix->cells) ++counts[cell];
        EXPECT_EQ(counts[0], 0);
        EXPECT_LE(*std::max_element(counts.begin() + 1, counts.end()) -
                      *std::min_element(counts.begin() + 1, counts.end()),
                  1)
            << "each threshold equally often";

        const auto swing = [&](double ruling, double angle) {
            const double x_step = 2 * M_PI * ruling * std::cos(angle * M_PI / 180) / c.x_resolution,
                         y_step = -2 * M_PI * ruling * std::sin(angle * M_PI / 180) / c.y_resolution;
            std::vector<std::complex<double>> columns(size);
            // The phase splits into a factor for the column and one for the line, so 2048 values
            // replace a call of polar for each of four million pixels.
            for (unsigned x = 0; x < size; ++x) columns[x] = std::polar(1.0, x * x_step);
            std::complex<double> sum = 0;
            for (unsigned y = 0; y < size; ++y) {
                std::complex<double> line = 0;
                // `row` wraps with the height, while start() receives the full line number and
                // gives the column of the matrix at which that line begins. Leaving it out would
                // put the repeats in the wrong place.
                const unsigned start = matrix->start(y), row = y % matrix->height * matrix->width;
                for (unsigned x = 0, cell = start; x < size; ++x) {
                    if (matrix->cells[row + cell] <= 128) line += columns[x];
                    if (++cell == matrix->width) cell = 0;
                }
                sum += line * std::polar(1.0, y * y_step);
            }
            return std::abs(sum);
        };
        // Over 2048 pixels at 720 dpi there are about 170 periods of ruling 60. A ruling 1 percent
        // off drifts by 1.7 periods and nearly cancels, so even small errors of ruling or angle
        // make a neighbour stronger than the wanted frequency.
        const double wanted = swing(c.ruling, c.angle);
        EXPECT_GT(wanted, 0.05 * size * size) << c.ruling;
        for (const auto& [ruling, angle] : {std::pair{0.99, 0.0}, {1.01, 0.0}, {1.0, -0.3}, {1.0, 0.3}})
            EXPECT_GT(wanted, swing(c.ruling * ruling, c.angle + angle))
                << c.x_resolution << " dpi, " << c.ruling << " at " << c.angle;
    }
}
