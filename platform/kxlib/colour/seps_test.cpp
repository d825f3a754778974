/*
 * Checks separation, the generated white and clear plates and the ink limit on lines of one to
 * four pixels, with expected values that can be worked out by hand. Most cases are written once
 * with 8 bits, widened for a run with 16 bits and narrowed again for the comparison. The ink limit
 * is also run on a long line, where its two implementations must agree.
 */
#include "kxlib/colour/inklimit.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/seps.h"
#include "kxlib/output/paperprofile.h"

#include <gtest/gtest.h>
#include <numeric>

namespace {

// White is flagged as special, and the ink limit cases below expect its values back unchanged.
PAPERPROFILE profileOf(std::initializer_list<BANDTYPE> types)
{
    PAPERPROFILE profile;
    for (const BANDTYPE type : types) {
        profile.bands.push_back({.band_type = type});
        if (type == BAND_WHITE) profile.bands.back().flags = PAPERBAND_SPECIAL;
    }
    return profile;
}

using LINE = std::vector<std::uint8_t>;

// The same samples with 16 bits, and back.
std::vector<std::uint16_t> widened(const LINE& line)
{
    std::vector<std::uint16_t> wide;
    // 257 takes 255 exactly to 65535 and keeps 0 at 0.
    for (const unsigned v : line) wide.push_back(static_cast<std::uint16_t>(v * 257));
    return wide;
}
LINE narrowed(const std::vector<std::uint16_t>& line)
{
    LINE narrow;
    // Adding 128, half of 257, rounds to the nearest 8-bit value, so small rounding differences of
    // the 16-bit run vanish: 32768 becomes 128.
    for (const unsigned v : line) narrow.push_back(static_cast<std::uint8_t>((v + 128) / 257));
    return narrow;
}

}  // namespace

TEST(Separation, lightInksTakeOverTheLightTones)
{
    // Only black and yellow have channels, so both greys must draw on black.
    const PAPERPROFILE inks = profileOf({BAND_BLACK, BAND_GREY, BAND_LIGHT_GREY, BAND_YELLOW});
    const auto seps = colourSepsInitFromPaperprofile(profileOf({BAND_BLACK, BAND_YELLOW}), inks, 8, {});
    ASSERT_TRUE(seps);
    // Both channels get the same tone, which lets one helper serve black and yellow alike; the
    // plate is picked by the place of its ink in the profile.
    const auto printed = [&](BANDTYPE ink, unsigned tone) {
        const LINE channels(2, static_cast<std::uint8_t>(tone));
        LINE plates(inks.bands.size());
        EXPECT_EQ(colourSepsConvert(*seps, channels.data(), plates.data(), 1, nullptr), 0);
        return plates.at(findBandindexInPaperprofile(inks, ink));
    };
    // The tones sit at the turning points: light grey peaks at 0.20 * 255 = 51 and grey at 0.45 *
    // 255 = 114.75. So 115 is the first tone without light grey, and 114 the last at which black
    // must still be empty. Yellow shares with no one and passes unchanged.
    const struct {
        BANDTYPE ink;
        unsigned tone, printed;
    } cases[] = {{BAND_LIGHT_GREY, 0, 0},   {BAND_LIGHT_GREY, 51, 255}, {BAND_LIGHT_GREY, 115, 0},
                 {BAND_LIGHT_GREY, 255, 0}, {BAND_GREY, 51, 0},         {BAND_GREY, 115, 255},
                 {BAND_GREY, 255, 0},       {BAND_BLACK, 114, 0},       {BAND_BLACK, 255, 255},
                 {BAND_YELLOW, 77, 77}};
    for (const auto& c : cases) EXPECT_EQ(printed(c.ink, c.tone), c.printed) << c.ink << " at " << c.tone;
    const std::vector<CMYKCOLOUR> colours = PaperprofileToColourList(inks);
    for (unsigned tone = 0; tone < 256; ++tone) {  // together they print the tone
        // At most two neighbouring inks print at one tone. Each is rounded by up to half a step
        // before it is weighted, which keeps the sum within 1.
        EXPECT_NEAR(printed(BAND_BLACK, tone) + 0.45 * printed(BAND_GREY, tone) + 0.2 * printed(BAND_LIGHT_GREY, tone),
                    tone, 1)
            << tone;
        LINE plates;
        // One byte a plane, in the order of the bands, as joinLighterInks expects it.
        for (const PAPERPROFILEBAND& band : inks.bands) plates.push_back(printed(band.band_type, tone));
        joinLighterInks(colours, plates.data(), 1);
        EXPECT_NEAR(plates[0], tone, 1);
        // The greys must be emptied after they have gone into black, and yellow must not be
        // touched.
        EXPECT_EQ(plates, (LINE{plates[0], 0, 0, static_cast<std::uint8_t>(tone)}));
    }
}

TEST(Separation, channelsFindTheirInks)
{
    const CMYKCOLOUR white{.band_type = BAND_WHITE}, gloss{.band_type = BAND_CLEAR};
    // In the case of two inks of one type, 7 and 8 must not both come from the first channel. In
    // the last case the gloss spot of 90 has no plate and must disappear, while the two whites
    // give 128 + 128 - 64 = 192 on a plate that no channel feeds.
    const struct {
        const char* what;
        PAPERPROFILE from, to;
        std::vector<CMYKCOLOUR> spots;
        LINE line, spot_planes, expected;
    } cases[] = {
        {"K first",
         profileOf({BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK}),
         profileOf({BAND_BLACK, BAND_CYAN, BAND_MAGENTA, BAND_YELLOW}),
         {},
         {1, 2, 3, 4},
         {},
         {4, 1, 2, 3}},
        {"light ink from its hue",
         profileOf({BAND_CYAN}),
         profileOf({BAND_LIGHT_CYAN, BAND_CYAN}),
         {},
         {255},
         {},
         {0, 255}},
        {"light ink with a channel of its own",
         profileOf({BAND_CYAN, BAND_LIGHT_CYAN}),
         profileOf({BAND_LIGHT_CYAN, BAND_CYAN}),
         {},
         {10, 200},
         {},
         {200, 10}},
        {"no source for orange", profileOf({BAND_BLACK}), profileOf({BAND_ORANGE, BAND_BLACK}), {}, {9}, {}, {0, 9}},
        {"two inks of one type",
         profileOf({BAND_UNKNOWN, BAND_UNKNOWN}),
         profileOf({BAND_UNKNOWN, BAND_UNKNOWN}),
         {},
         {7, 8},
         {},
         {7, 8}},
        {"spots over each other",
         profileOf({BAND_BLACK}),
         profileOf({BAND_BLACK, BAND_WHITE}),
         {white, gloss, white},
         {5},
         {128, 90, 128},
         {5, 192}},
    };
    for (const auto& c : cases) {
        const auto seps = colourSepsInitFromPaperprofile(c.from, c.to, 8, c.spots);
        ASSERT_TRUE(seps) << c.what;
        // Sized for the plates, of which each case has at least as many as channels, so that the
        // line fits in and the result can replace it.
        LINE answer(c.expected.size());
        std::copy(c.line.begin(), c.line.end(), answer.begin());
        // in place
        EXPECT_EQ(colourSepsConvert(*seps, answer.data(), answer.data(), 1,
                                    c.spot_planes.empty() ? nullptr : c.spot_planes.data()),
                  0);
        EXPECT_EQ(answer, c.expected) << c.what;

        // The 16-bit run uses separate buffers, so both ways of calling are covered.
        const auto wide = colourSepsInitFromPaperprofile(c.from, c.to, 16, c.spots);
        const auto line = widened(c.line), spots = widened(c.spot_planes);
        std::vector<std::uint16_t> wide_answer(c.expected.size());
        EXPECT_EQ(colourSepsConvert(*wide, line.data(), wide_answer.data(), 1, spots.empty() ? nullptr : spots.data()),
                  0);
        EXPECT_EQ(narrowed(wide_answer), c.expected) << c.what << ", 16 bits";
    }
}

TEST(Separation, whiteAndClearPlatesFollowTheInks)
{
    // Four pixels: bare paper, two light inks, two full inks, and one where only the second ink
    // lies. The last tells the smallest ink from the heaviest: opaque white stays at 255, while
    // the coating drops to 255 - 100 = 155.
    const LINE inks{0, 10, 255, 0, /* second plane */ 0, 30, 255, 200};
    const struct {
        const char* what;
        void (*make)(void*, const void*, unsigned, unsigned, unsigned);
        LINE expected;
    } cases[] = {
        {"clear media", autogenerateWhitePlateForClearMedia, {0, 255, 255, 255}},
        {"opaque media", autogenerateWhitePlateForOpaqueMedia, {255, 245, 0, 255}},
        {"coating", autogenerateClearCoatingPlate, {0, 240, 128, 155}},
    };
    for (const auto& c : cases) {
        LINE plate(4);
        c.make(plate.data(), inks.data(), 2, 4, 8);
        EXPECT_EQ(plate, c.expected) << c.what;
        std::vector<std::uint16_t> wide(4);
        // The widened inks are a temporary, which lives until the call has returned.
        c.make(wide.data(), widened(inks).data(), 2, 4, 16);
        EXPECT_EQ(narrowed(wide), c.expected) << c.what << ", 16 bits";
    }
}

TEST(InkLimit, shrinksTheColoursBeforeTheBlack)
{
    PAPERPROFILE profile = profileOf({BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_WHITE});
    // In the cases below the first entry is what one full ink may reach, the second two, and so
    // on, in percent. Two full inks share 1.5 * 255 = 382.5, hence 191 each. Four may reach 510;
    // black keeps its 255, and the three colours share the other 255 at 85 each.
    profile.ink_limits = {100, 150, 200, 200, 200};
    const struct {
        const char* what;
        LINE ink, expected;
    } cases[] = {
        {"an ink alone", {255, 0, 0, 0, 255}, {255, 0, 0, 0, 255}},
        {"two full inks: 150 %", {255, 255, 0, 0, 9}, {191, 191, 0, 0, 9}},
        {"one and a half: 125 %", {254, 127, 0, 0, 0}, {212, 106, 0, 0, 0}},
        {"light tones stay", {80, 80, 80, 80, 0}, {80, 80, 80, 80, 0}},
        {"black stays", {255, 255, 255, 255, 0}, {85, 85, 85, 255, 0}},
        {"nothing", {0, 0, 0, 0, 0}, {0, 0, 0, 0, 0}},
    };
    for (const unsigned bits : {8u, 16u}) {
        const auto limit = InkLimitInit(profile, bits);
        ASSERT_TRUE(limit);
        for (const auto& c : cases) {
            LINE answer = c.ink;
            auto wide = widened(c.ink);
            // Source and destination are the same buffer here, so the limit is also tested in
            // place.
            InkLimitConvertBuffer(*limit, bits == 8 ? static_cast<void*>(answer.data()) : wide.data(),
                                  bits == 8 ? static_cast<void*>(answer.data()) : wide.data(), 1);
            if (bits == 16) answer = narrowed(wide);
            // The tolerance is the comparison itself: 0 for 8 bits, 1 for 16 bits, where narrowing
            // rounds once more.
            for (std::size_t i = 0; i < answer.size(); ++i)
                EXPECT_NEAR(answer[i], c.expected[i], bits == 16) << c.what << ", ink " << i << ", " << bits << " bits";
        }
    }
    // An odd number of pixels leaves a remainder for any even block size. The samples come from a
    // fixed formula, so a failure repeats.
    std::vector<std::uint16_t> inks(5 * 2003), fast(inks.size()), plain(inks.size());
    for (std::size_t i = 0; i < inks.size(); ++i) inks[i] = static_cast<std::uint16_t>(i * i * 40503u >> 3);
    // With 8 bits the same memory is read as bytes, and only the first half of it holds the line.
    // Comparing whole vectors also shows when just one of the two writes beyond that.
    for (const unsigned bits : {8u, 16u}) {
        const auto limit = InkLimitInit(profile, bits);
        InkLimitConvertBuffer(*limit, inks.data(), fast.data(), 2003);
        InkLimitConvertBufferPlain(*limit, inks.data(), plain.data(), 2003);
        EXPECT_EQ(fast, plain) << bits << " bits";
    }

    // With no room for even one full ink black is reduced as well: half of 255 is 127.5, and 127
    // is expected.
    profile.ink_limits = {50};  // not even one ink may be full
    LINE black{0, 0, 0, 255, 0};
    InkLimitConvertBuffer(*InkLimitInit(profile, 8), black.data(), black.data(), 1);
    EXPECT_EQ(black[3], 127);
}
