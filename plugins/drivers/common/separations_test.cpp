/*
 * Runs lines of two pixels through makeSeparation and convertSeparation and compares the bytes
 * that come out. One helper builds the request, checks that the profile comes back exactly when a
 * separation was made, and turns a refusal into an empty buffer. The cases cover the plates, the
 * limit up to which ink is a trace, a page that only wants its profile, and inks that lack a
 * colour of the page. Lines are planar, so each pair of bytes is one ink.
 */
#include "plugins/drivers/common/separations.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<std::uint8_t>;

// Empty: refused.
Bytes separate(SERVER_COLOURSPACE source, const std::vector<BANDTYPE>& bands, std::vector<GENERATEDPLATE> plates,
               const Bytes& line, const std::vector<BANDTYPE>& spots = {}, const Bytes& spot_planes = {})
{
    constexpr unsigned pixels = 2;
    const SERVER_COLOURSPACE sources[] = {CS_CMYK, CS_NCOLOUR, CS_HEXACHROME};
    const PAGESETUP pagesetup{.colourspace = source};
    PAPERPROFILE printer;
    for (const BANDTYPE band : bands) printer.bands.push_back({.band_type = band});
    std::vector<CMYKCOLOUR> device_spots;
    for (const BANDTYPE band : spots) device_spots.emplace_back().band_type = band;

    std::optional<PAPERPROFILE> profile;
    const auto info = makeSeparation({.source = source,
                                      .pagesetup = pagesetup,
                                      .device_spots = device_spots,
                                      .sources = sources,
                                      .plates = std::move(plates),
                                      .printer = [&] { return printer; }},
                                     profile);
    EXPECT_EQ(profile, info ? std::optional(printer) : std::nullopt);
    // No case expects 0x77, so a plane that is left unwritten shows.
    Bytes inks(bands.size() * pixels, 0x77);
    // After a refusal info is null, for which convertSeparation returns -1.
    return convertSeparation(info.get(), line.data(), inks.data(), pixels,
                             spots.empty() ? nullptr : spot_planes.data()) == 0
               ? inks
               : Bytes();
}

}  // namespace

TEST(Separations, whiteAndClearPlatesFollowTheInks)
{
    const std::vector bands{BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_WHITE, BAND_CLEAR};
    const Bytes line{0, 40, 0, 60, 0, 80, 0, 100};  // bare paper, and a colour
    // In the second case clear stays 0 on bare paper although white is 255 there. In the third,
    // 215 is 255 less the pixel's smallest ink, 40, and 205 is 255 less half its largest, 100. In
    // the last, the whites 10 and 0 give 10, 51 and 51 give 92, and orange changes nothing.
    const struct {
        const char* what;
        PLATEGENERATION white, clear;
        std::vector<BANDTYPE> spots;
        Bytes spot_planes, plates;
    } cases[] = {
        {"full and empty", PLATE_FILL, PLATE_NONE, {}, {}, {255, 255, 0, 0}},
        {"from the inks, not from the white", PLATE_FILL, PLATE_FOR_CLEAR_MEDIA, {}, {}, {255, 255, 0, 255}},
        {"ground and coat", PLATE_FOR_OPAQUE_MEDIA, PLATE_CLEAR_COATING, {}, {}, {255, 215, 0, 205}},
        {"the page's own white",
         PLATE_FILL,
         PLATE_FILL,
         {BAND_WHITE, BAND_ORANGE, BAND_WHITE},
         {10, 51, 99, 99, 0, 51},
         {10, 92, 255, 255}},
    };
    // CS_CMYK goes through the table and CS_NCOLOUR is copied; both have to give the same bytes.
    for (const SERVER_COLOURSPACE source : {CS_CMYK, CS_NCOLOUR})
        for (const auto& c : cases) {
            Bytes expected = line;
            expected.insert(expected.end(), c.plates.begin(), c.plates.end());
            EXPECT_EQ(
                separate(source, bands, {{BAND_WHITE, c.white}, {BAND_CLEAR, c.clear}}, line, c.spots, c.spot_planes),
                expected)
                << c.what;
        }
}

// The white of a JPEG isn't clean.
TEST(Separations, layNoWhiteUnderTracesOfInk)
{
    // The limit is 2 for cyan and yellow and 7 for light cyan: 2 and 7 leave both plates empty, 3
    // and 8 don't.
    const struct {
        const char* what;
        BANDTYPE first;
        Bytes line, plates;
    } cases[] = {
        {"1 %, and a pale area", BAND_CYAN, {2, 0, 0, 0, 0, 3, 0, 0}, {0, 255, 0, 254}},
        {"the same in light ink", BAND_LIGHT_CYAN, {7, 8, 0, 0, 0, 0, 0, 0}, {0, 255, 0, 251}},
    };
    for (const auto& c : cases) {
        const Bytes made =
            separate(CS_NCOLOUR, {c.first, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_WHITE, BAND_CLEAR},
                     {{BAND_WHITE, PLATE_FOR_CLEAR_MEDIA}, {BAND_CLEAR, PLATE_CLEAR_COATING}}, c.line);
        // A refusal gives no bytes, and begin() + 8 would then run past the end.
        ASSERT_EQ(made.size(), 12u) << c.what;
        EXPECT_EQ(Bytes(made.begin() + 8, made.end()), c.plates) << c.what;
    }
}

TEST(Separations, giveAnRgbPageItsProfile)
{
    const SERVER_COLOURSPACE sources[] = {CS_CMYK};
    const PAPERPROFILE printer{
        .bands = {{.band_type = BAND_RED}, {.band_type = BAND_RGB_GREEN}, {.band_type = BAND_BLUE}}};
    std::optional<PAPERPROFILE> profile;
    // The source stays at its default, CS_CMYK, which differs from the RGB page. No table is
    // built, so the lack of CMYK inks is no failure.
    EXPECT_TRUE(makeSeparation({.pagesetup = {.colourspace = CS_RGB},
                                .device_spots = {},
                                .sources = sources,
                                .printer = [&] { return printer; }},
                               profile));
    EXPECT_EQ(profile, printer);
}

TEST(Separations, refuseInksThatWouldDropAColourOfThePage)
{
    const std::vector cmyk{BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
    std::vector six = cmyk;
    six.insert(six.end(), {BAND_ORANGE, BAND_GREEN});
    // Yellow is missing here, then orange and green; only the six inks take all the channels.
    EXPECT_EQ(separate(CS_CMYK, {BAND_CYAN, BAND_MAGENTA, BAND_BLACK}, {}, Bytes(8, 100)), Bytes());
    EXPECT_EQ(separate(CS_HEXACHROME, cmyk, {}, Bytes(12, 100)), Bytes());
    EXPECT_EQ(separate(CS_HEXACHROME, six, {}, Bytes(12, 100)), Bytes(12, 100));
}
