/*
 * Checks the threshold matrix, the screens made from it and the choice of ruling and angle. The
 * matrix is tested first by itself, for coverage, spacing and turns, then through a screening
 * object whose output bits are compared with it cell by cell. A wedge of rising tones then checks
 * several screening methods against the ink limit, and a table of cases covers the halftone
 * look-up.
 */
#include "kxlib/items/setup.h"
#include "shared/render/screening/halftone.h"
#include "shared/render/screening/threshold_matrix.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>

TEST(Thresholds, coverThePaperAsTheTonesSay)
{
    const struct {
        int tone;
        double percent;
    } shares[] = {{16, 3.35},   {32, 6.52},   {64, 13.04},  {96, 20.75},  {128, 29.25},
                  {160, 40.52}, {192, 53.15}, {224, 72.01}, {240, 80.43}, {255, 100}};
    constexpr unsigned size = THRESHOLD_MATRIX_SIZE;
    for (const double angle : {45, 15, 75, 90}) {
        const THRESHOLDMATRIX matrix = thresholdMatrix(angle);
        ASSERT_EQ(matrix.cells.size(), size * size);
        // Indices wrap, so the last row and column are compared with the first, as they meet when
        // the matrix is repeated over a plate.
        const auto at = [&](unsigned row, unsigned column) { return matrix.cells[row % size * size + column % size]; };
        // A dot prints where the tone reaches the threshold, so a threshold of 0 would put dots on
        // blank paper.
        EXPECT_EQ(std::count(matrix.cells.begin(), matrix.cells.end(), 0), 0);
        // One cell is 100 / 27889, about 0.0036 percent, so the tolerance allows for rounding to
        // whole cells. Tone 16 wants 934.28 cells; 934 of them make 3.349 percent.
        for (const auto& share : shares)
            EXPECT_NEAR(100.0 *
                            static_cast<double>(std::count_if(matrix.cells.begin(), matrix.cells.end(),
                                                              [&](int cell) { return cell <= share.tone; })) /
                            (size * size),
                        share.percent, 0.005)
                << share.tone;
        // Looking right and down is enough: with the wrapping, each pair of neighbours is seen
        // from one of its two cells. Up to tone 128 no two dots may touch along an edge.
        for (unsigned row = 0; row < size; ++row)
            for (unsigned column = 0; column < size; ++column)
                if (at(row, column) <= 128) {
                    ASSERT_TRUE(at(row + 1, column) > 128 && at(row, column + 1) > 128) << row << ", " << column;
                }
    }
    const THRESHOLDMATRIX black = thresholdMatrix(45), cyan = thresholdMatrix(15);
    // Row 3, column 5 of the turned matrix comes from row 161, column 3 of the black one.
    EXPECT_EQ(cyan.cells[3 * size + 5], black.cells[(size - 1 - 5) * size + 3]) << "a quarter turn";
}

// A plate's screen prints the matrix, whatever its depth, and begins anew with each of its rows and columns.
TEST(Thresholds, screenAPlate)
{
    const THRESHOLDMATRIX matrix = thresholdMatrix(45);
    // Three more than the matrix is wide, so columns 167 to 169 must repeat 0 to 2. It also leaves
    // only two pixels in the last byte.
    constexpr unsigned width = 170;
    const PAPERPROFILEBAND band{.bits = 1, .levels = 2, .tone_values = {0, 1}, .dot_values = {0, 1}};
    const auto screen =
        CreateScreeningObject({.method = 7, .width = width, .band = band, .angle = 45, .matrix = thresholdMatrix});
    ASSERT_TRUE(screen);
    std::uint8_t in[width], out[(width + 7) / 8];
    for (const unsigned line : {0U, 5U, 167U, 1000U})
        for (const unsigned tone : {0U, 1U, 20U, 128U, 254U, 255U}) {
            std::fill_n(in, width, static_cast<std::uint8_t>(tone));
            screen->screen(in, out, line);
            // The leftmost pixel is the highest bit of its byte.
            for (unsigned x = 0; x < width; ++x)
                ASSERT_EQ(out[x / 8] >> (7 - x % 8) & 1, tone >= matrix.cells[line % 167 * 167 + x % 167] ? 1 : 0)
                    << tone << " at " << x << ", " << line;
            // Pixels 168 and 169 take the top two bits of byte 21; the other six must stay 0.
            ASSERT_EQ(out[width / 8] & 0x3F, 0) << "spare bits";
        }
}

TEST(Thresholds, aWedgeRisesToTheCoverageOfItsInk)
{
    // Two whole matrices across and one down, so that each threshold counts equally and the
    // matrix's share of dots comes out exactly.
    constexpr unsigned width = 2 * THRESHOLD_MATRIX_SIZE, lines = THRESHOLD_MATRIX_SIZE;
    for (const int method : {3, 7, 8})
        for (const double coverage : {38, 60, 75, 80, 90, 100}) {
            const auto screen = CreateScreeningObject({.method = method,
                                                       .width = width,
                                                       .band = {.bits = 1, .levels = 2, .maximum_coverage = coverage},
                                                       .x_resolution = 600,
                                                       .y_resolution = 600,
                                                       .ruling = 75,
                                                       .angle = 45,
                                                       .matrix = thresholdMatrix});
            double percent = 0;
            // Steps of 15 reach 255 exactly, so the last percentage is that of full tone.
            for (unsigned tone = 0; tone <= 255; tone += 15) {
                const std::vector<std::uint8_t> in(width, static_cast<std::uint8_t>(tone));
                std::vector<std::uint8_t> out((width + 7) / 8);
                unsigned dots = 0;
                for (unsigned line = 0; line < lines; ++line) {
                    screen->screen(in.data(), out.data(), line);
                    // Whole bytes are counted, including the two spare bits at the end of each
                    // line, so this relies on them being 0.
                    for (const std::uint8_t byte : out) dots += static_cast<unsigned>(std::popcount(byte));
                }
                const double now = 100.0 * dots / (width * lines);
                // Each step must add dots. Tone 0 is compared with -1 instead, since it may print
                // none.
                EXPECT_GT(now, percent - (tone ? 0.0 : 1.0)) << "method " << method << ", tone " << tone;
                percent = now;
            }
            // Full tone has to stop at the maximum coverage rather than fill the paper.
            EXPECT_NEAR(percent, coverage, 1.6) << "method " << method;
        }
}

TEST(Halftone, ofEachSeparationType)
{
    PAGESETUP plain;
    plain.cyan_ruling = 60, plain.cyan_angle = 22, plain.default_ruling = 50, plain.default_angle = 33;
    PAGESETUP thresholds = plain;
    thresholds.screening_method = 7;
    PAGESETUP listed = thresholds;
    // Entries are given as type, angle, ruling, while the cases below list ruling before angle.
    listed.halftones = {{SEP_MAGENTA, 70, 100}, {SEP_EXTRA, 80, 110}, {17, 85, 120}};
    PAGESETUP incomplete = thresholds;
    // Cyan has no entry here and neither has its substitute SEP_EXTRA, so the default ruling of 50
    // applies, with the usual 45 degrees because of method 7.
    incomplete.halftones = {{SEP_MAGENTA, 70, 100}};
    const struct {
        const char* what;
        const PAGESETUP& pagesetup;
        unsigned type;
        double resolution, ruling, angle;
    } cases[] = {
        {"its own", plain, SEP_CYAN, 720, 60, 22},
        {"the matrix decides the angle", thresholds, SEP_CYAN, 720, 60, 15},
        {"of other types", plain, 16, 720, 50, 33},
        {"none is stored", plain, SEP_MAGENTA, 360, 45, 75},
        {"nor a resolution", plain, SEP_MAGENTA, 0, 22.5, 75},
        {"a coarse printer", plain, SEP_BLACK, 8, 2, 45},
        {"an entry keeps its angle", listed, SEP_MAGENTA, 720, 100, 70},
        {"a type without one takes that of further plates", listed, SEP_CYAN, 720, 110, 80},
        {"further plates take turns", listed, 19, 720, 120, 85},
        {"or the usual pair, not its own", incomplete, SEP_CYAN, 720, 50, 45},
    };
    // Exact comparison works because the expected values, 22.5 included, have exact binary forms.
    for (const auto& c : cases) {
        const HALFTONE halftone = GetHalftoneSettingsForSeptype(c.pagesetup, c.type, c.resolution);
        EXPECT_EQ(halftone.ruling, c.ruling) << c.what;
        EXPECT_EQ(halftone.angle, c.angle) << c.what;
    }
}
