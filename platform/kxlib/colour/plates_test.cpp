/*
 * Checks the painting of plates with known bytes, mostly one pixel at a time. A table of cases
 * covers inks, spots, light plates, grey, black and the press's paper; further tests compare the
 * grouped conversion with a direct one, and a long line with the same line painted in blocks. The
 * last test covers the two helpers that work on masks. Each request goes through preparing and
 * painting, so both steps are tested together.
 */
#include "kxlib/colour/lists.h"
#include "kxlib/colour/plates.h"
#include "kxlib/colour/transform.h"

#include <gtest/gtest.h>
#include <lcms2.h>

namespace {

// The expected bytes below depend on these installed profiles; other profiles would give other
// numbers.
const std::string profiles = "/usr/share/color/icc/ghostscript/", cmyk = profiles + "default_cmyk.icc",
                  srgb = profiles + "srgb.icc", grey = profiles + "sgray.icc";
using LINE = std::vector<std::uint8_t>;

CMYKCOLOUR ink(BANDTYPE type) { return *KXBandTypeToColour(type); }
// The orange has L*a*b*. The other has neither L*a*b* nor a flag, only device values, where black
// comes first: the 255 is magenta.
const CMYKCOLOUR orange{.name = "Spot", .flags = COLOUR_LAB, .L = 66, .a = 58, .b = 80},
    raw{.name = "Raw", .device = {0, 0, 255, 0}};
const std::vector<CMYKCOLOUR> process{ink(BAND_CYAN), ink(BAND_MAGENTA), ink(BAND_YELLOW), ink(BAND_BLACK)};

std::vector<CMYKCOLOUR> with(std::vector<CMYKCOLOUR> colours, const CMYKCOLOUR& further)
{
    colours.push_back(further);
    return colours;
}

// One pixel of each plate.
LINE painted(const PLATESREQUEST& request, SERVER_COLOURSPACE space, const LINE& plates, LINE to)
{
    // With one pixel a plate, planes lie one byte apart. `to` comes in by value holding what was
    // there before.
    const auto renderer = KX_PlatesRendererInitCMYKCOLOUR(request);
    EXPECT_TRUE(renderer && KX_PlatesRendererPaint(*renderer, space, to.data(), 1, plates.data(), 1, 1) == 0);
    return to;
}

}  // namespace

TEST(Plates, arePaintedOverEachOther)
{
    // Where a ground is laid, `before` holds 9s that must vanish; only with paint_over does it
    // count. In the case of light plates the last plate is 255, which is empty there, so the
    // orange leaves no trace.
    const struct {
        const char* what;
        PLATESREQUEST request;
        SERVER_COLOURSPACE space;
        LINE plates, before, expected;
    } cases[] = {
        {"a spot's own values, over a converted line",
         {.colours = {raw}, .output_profile = cmyk, .paint_over = true},
         CS_CMYK,
         {128},
         {10, 128, 0, 7},
         {10, 192, 0, 7}},
        {"plates of the output's own inks",
         {.colours = {process[3], process[0]}, .output_profile = cmyk},
         CS_CMYK,
         {200, 30},
         {9, 9, 9, 9},
         {30, 0, 0, 200}},
        {"bare paper",
         {.colours = with(process, orange), .press_profile = cmyk, .output_profile = srgb},
         CS_RGB,
         {0, 0, 0, 0, 0},
         {9, 9, 9},
         {255, 255, 255}},
        {"a spot as it looks",
         {.colours = with(process, orange), .press_profile = cmyk, .output_profile = srgb},
         CS_RGB,
         {0, 0, 0, 0, 255},
         {9, 9, 9},
         {255, 109, 0}},
        {"a spot on the press's paper, which the line shows",
         {.colours = {orange},
          .press_profile = cmyk,
          .output_profile = profiles + "ps_cmyk.icc",
          .intent = 3,
          .paint_over = true},
         CS_CMYK,
         {255},
         {65, 67, 80, 0},
         {65, 216, 248, 0}},
        {"a dark spot isn't lightened",
         {.colours = {{.flags = COLOUR_LAB, .L = 25, .a = 8, .b = -25}},
          .output_profile = cmyk,
          .black_point = true,
          .paint_over = true},
         CS_CMYK,
         {255},
         {0, 0, 0, 0},
         {254, 246, 88, 73}},
        {"a spot in CMYK looks like the same inks on the press's paper",
         {.colours = with(process, raw), .press_profile = cmyk, .output_profile = srgb, .intent = 3},
         CS_RGB,
         {0, 0, 0, 0, 255},
         {9, 9, 9},
         {207, 33, 121}},
        {"grey is lightness", {.colours = {orange}, .output_profile = grey}, CS_GREY, {255}, {9}, {143}},
        {"black is ink", {.colours = {orange}, .output_profile = grey}, CS_BLACK, {255}, {9}, {112}},
        {"light plates",
         {.colours = {ink(BAND_RED), ink(BAND_RGB_GREEN), ink(BAND_BLUE), orange},
          .rgb_profile = srgb,
          .output_profile = srgb,
          .rgb_plates = true},
         CS_RGB,
         {10, 20, 30, 255},
         {9, 9, 9},
         {10, 20, 30}},
    };
    for (const auto& c : cases) {
        const LINE answer = painted(c.request, c.space, c.plates, c.before);
        // Allows a difference of 1 for rounding.
        for (std::size_t i = 0; i < answer.size(); ++i)
            EXPECT_NEAR(answer[i], c.expected[i], 1) << c.what << ", channel " << i;
    }
}

TEST(Plates, processPlatesGoTogetherThroughThePressProfile)
{
    // Named like press inks, in any order; a dot gain curve comes first.
    std::vector<CMYKCOLOUR> colours{{.name = "schwarz "}, {.name = "Blau"}};
    // The varnish isn't a press ink, so four remain for the four channels. The plate names differ
    // from these in case and in a trailing space and must still match.
    const std::vector<KXCOMBOCOLOUR> inks{{.name = "blau"},
                                          {.name = "rot"},
                                          {.name = "gelb"},
                                          {.name = "Schwarz"},
                                          {.name = "Lack", .flags = COLOUR_NOT_PRESS}};
    KXDOTGAINCURVE half;
    for (unsigned v = 0; v < 256; ++v) half.table.push_back(static_cast<std::uint8_t>(v / 2));
    const LINE answer = painted(
        {.colours = colours, .dotgain = {{}, half}, .press_inks = inks, .press_profile = cmyk, .output_profile = srgb},
        CS_RGB, {40, 200}, {0, 0, 0});

    const auto direct = KXCMSInit(
        {.source = cmsSigCmykData, .destination = cmsSigRgbData, .source_profile = cmyk, .destination_profile = srgb});
    // Only the plate of the first ink has the curve, which makes 100 of 200; the 40 of black
    // stays. The two inks without a plate give 0.
    const LINE from{100, 0, 0, 40};
    LINE expected(3);
    ASSERT_EQ(KXCMSConvert(*direct, from.data(), expected.data(), 1), 0);
    EXPECT_EQ(answer, expected);
    // One ink can't fill four channels, so no renderer comes back.
    EXPECT_FALSE(KX_PlatesRendererInitCMYKCOLOUR(
        {.colours = colours, .press_inks = {{.name = "blau"}}, .press_profile = cmyk, .output_profile = srgb}));
}

TEST(Plates, linesAndBlocksGiveTheSameBytes)
{
    const auto renderer = KX_PlatesRendererInitCMYKCOLOUR(
        {.colours = with(process, orange), .press_profile = cmyk, .output_profile = srgb, .bits = 16});
    ASSERT_TRUE(renderer);
    // Longer than two pieces of 1024, so the whole line is cut at places where the blocks of 100
    // are not.
    constexpr unsigned pixels = 2500;
    std::vector<std::uint16_t> from(5 * pixels), whole(3 * pixels), parts(3 * pixels);
    // Stretches of 700 samples are blank in turn. Some blocks then meet an empty plate and skip
    // it, while the longer piece around them doesn't.
    for (unsigned i = 0; i < from.size(); ++i) from[i] = static_cast<std::uint16_t>(i * i * 31 * (i / 700 % 2));
    EXPECT_EQ(KX_PlatesRendererPaint(*renderer, CS_RGB, whole.data(), 2 * pixels, from.data(), 2 * pixels, pixels), 0);
    for (unsigned x = 0; x < pixels; x += 100)
        EXPECT_EQ(
            KX_PlatesRendererPaint(*renderer, CS_RGB, parts.data() + x, 2 * pixels, from.data() + x, 2 * pixels, 100),
            0);
    EXPECT_EQ(whole, parts);
}

TEST(Plates, mergingTakesAwayTheSimulatedPaper)
{
    const LINE second{0, 100, 100, 255};
    const std::uint8_t mask1[] = {0, 0, 255, 0}, mask2[] = {0, 255, 255, 255};
    LINE with_masks{8, 8, 8, 8}, without = with_masks;
    mergeSubtractiveBuffersUsingMasks(with_masks.data(), second.data(), mask1, mask2, 4, 8, 1, 4);
    // The first pixel keeps its paper, as neither set has ink. In the second only the new ink
    // counts, so the 8 goes. In the third both have ink: 8 + 100 - 3 = 105.
    EXPECT_EQ(with_masks, (LINE{8, 100, 105, 255}));
    mergeSubtractiveBuffersUsingMasks(without.data(), second.data(), nullptr, nullptr, 4, 8, 1, 4);
    EXPECT_EQ(without, (LINE{8, 105, 105, 255}));

    // Two planes of three pixels. The 256 has ink only in its high byte, which a test of single
    // low bytes would miss.
    const std::uint16_t planes[] = {0, 1, 0, 0, 0, 256};
    std::uint8_t mask[3];
    KXCalculateAlphaChannel(planes, mask, 2, 3, 16);
    EXPECT_EQ(LINE(mask, mask + 3), (LINE{0, 255, 255}));
}
