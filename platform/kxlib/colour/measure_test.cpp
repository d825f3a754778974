/*
 * Checks the conversion of spectra and of CGATS text to colours against known answers.
 * Reflectances come from smooth curves, because one ink must give nearly the same L*a*b* at each
 * allowed step; emitted light is tested with a single narrow line whose luminance can be worked
 * out by hand. Small CGATS texts, some of them unreadable, are compared by the number of colours
 * and by the first colour.
 */
#include "kxlib/colour/measure.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

// A smooth ink: reflects `low` below the edge and `high` above it.
std::vector<double> spectrum(double low, double high, double edge, int step)
{
    std::vector<double> values;
    // A logistic step: at the edge the value is halfway between low and high, and 15 nm above it
    // 73 percent of the way is done. With low equal to high the spectrum is flat and the edge
    // doesn't matter.
    for (int nm = 380; nm <= 730; nm += step) values.push_back(low + (high - low) / (1 + std::exp((edge - nm) / 15)));
    return values;
}

}  // namespace

TEST(Measure, spectraToLab)
{
    // The expected values are those of argyll's spec2cie for D50 and 2 degrees.
    const struct {
        double low, high, edge, lab[3];
    } cases[] = {{1, 1, 550, {100, 0, 0}},
                 {0.18, 0.18, 550, {49.50, 0, 0}},
                 {0.05, 0.85, 500, {90.09, -5.33, 78.46}},
                 {0.04, 0.8, 600, {51.80, 58.42, 48.23}},
                 {0.6, 0.05, 560, {63.90, -42.88, -30.65}}};
    for (const auto& c : cases)
        for (const int step : {1, 2, 4, 5, 10, 20}) {
            double lab[3];
            ASSERT_TRUE(KXCMS_spectralToLab(spectrum(c.low, c.high, c.edge, step), 380, step, lab));
            EXPECT_LT(KXCMS_ColourDiff_DeltaE(lab, c.lab), 0.15)
                << c.low << " to " << c.high << " in steps of " << step;
        }
    double lab[3];
    // These 36 values would end at 380 + 35 * 7 = 625 nm, within range, so only the step can cause
    // the refusal.
    EXPECT_FALSE(KXCMS_spectralToLab(std::vector<double>(36, 0.5), 380, 7, lab));
    // The last of the 50 values lies at 350 + 49 * 10 = 840 nm, past the limit.
    EXPECT_FALSE(KXCMS_spectralToLab(std::vector<double>(50, 0.5), 350, 10, lab));
    EXPECT_FALSE(KXCMS_spectralToLab({}, 380, 10, lab));
}

TEST(Measure, emissiveSpectraToXYZ)
{
    std::vector<double> line(75);  // all light at 555 nm: 100 candela a square metre
    // Values count per nanometre and each stands for 5 of them, hence the division by the step;
    // 683 lumens a watt then give 100 candela again.
    line[(555 - 360) / 5] = 100 / 683.0 / 5;
    double xyz[3];
    ASSERT_TRUE(KXCMS_spectralToXYZ(line, 360, 5, xyz));
    EXPECT_NEAR(xyz[0], 0.512, 0.001);
    EXPECT_NEAR(xyz[1], 1, 0.001);
    EXPECT_NEAR(xyz[2], 0.0057, 0.001);
}

TEST(Measure, readsCgats)
{
    const std::string head = "CGATS.17\nNUMBER_OF_FIELDS 4\nBEGIN_DATA_FORMAT\n";
    const struct {
        const char* what;
        std::string text;
        unsigned patches;
        std::size_t count;
        double L, a, b;
    } cases[] = {
        {"L*a*b*",
         head +
             "SAMPLE_ID LAB_L LAB_A LAB_B\nEND_DATA_FORMAT\nNUMBER_OF_SETS 2\nBEGIN_DATA\n1 50.5 -10 20\n2 1 2 3\nEND_DATA\n",
         2, 2, 50.5, -10, 20},
        {"percent",
         head +
             "SAMPLE_ID SPEC_480 SPEC_500 SPEC_520\nEND_DATA_FORMAT\nNUMBER_OF_SETS 1\nBEGIN_DATA\nA1 18 18 18\nEND_DATA\n",
         1, 1, 49.5, 0, 0},
        {"fractions",
         head +
             "SAMPLE_ID nm480 nm500 nm520\nEND_DATA_FORMAT\nNUMBER_OF_SETS 1\nBEGIN_DATA\nA1 .18 .18 .18\nEND_DATA\n",
         1, 1, 49.5, 0, 0},
        {"more than expected",
         head +
             "SAMPLE_ID LAB_L LAB_A LAB_B\nEND_DATA_FORMAT\nNUMBER_OF_SETS 4\nBEGIN_DATA\n1 9 0 0\n2 9 0 0\n3 9 0 0\n4 9 0 0\nEND_DATA\n",
         1, 2, 9, 0, 0},
        {"no colours",
         head + "SAMPLE_ID CMYK_C CMYK_M CMYK_Y\nEND_DATA_FORMAT\nNUMBER_OF_SETS 1\nBEGIN_DATA\n1 9 0 0\nEND_DATA\n", 1,
         0, 0, 0, 0},
        {"no CGATS", "<html>", 1, 0, 0, 0, 0},
        {"nothing", "", 1, 0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        const auto colours = CgatsToKXCOMBOCOLOUR(c.text, c.patches);
        ASSERT_EQ(colours.size(), c.count) << c.what;
        if (colours.empty()) continue;
        EXPECT_NEAR(colours[0].L, c.L, 0.01) << c.what;
        EXPECT_NEAR(colours[0].a, c.a, 0.01) << c.what;
        EXPECT_NEAR(colours[0].b, c.b, 0.01) << c.what;
    }
}
