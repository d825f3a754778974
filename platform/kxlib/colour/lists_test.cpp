/*
 * Pins down how colour lists are matched, numbered and classified, with small tables of inputs and
 * expected results. Profiles and pages are built by hand, turned into lists of colours, and those
 * lists or their plates are then asked for their colour space. Other cases cover the spots a
 * device prints itself and the RGB shown on screen. Nothing is shared between the tests, so they
 * can run in any order.
 */
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"

#include <gtest/gtest.h>

TEST(ColourLists, anInkHasOneNameInAnyEncoding)
{
    // The first name holds ü as two UTF-8 bytes, the second as the single Latin-1 byte FC, and it
    // also differs in case and by a trailing blank.
    EXPECT_TRUE(isSameInkName("Company Grün", "COMPANY GR\xFCN "));
    EXPECT_FALSE(isSameInkName("Grün", "Gran"));
}

TEST(ColourLists, platesOfAProfileAreNumberedByPlace)
{
    PAPERPROFILE profile;
    // Black comes before cyan and occurs twice, so a channel taken from the position in the list
    // or from the band type alone would fail.
    for (const BANDTYPE type : {BAND_BLACK, BAND_CYAN, BAND_LIGHT_CYAN, BAND_BLACK, BAND_WHITE})
        profile.bands.push_back({.band_type = type});
    profile.bands[3].name = "Matte Black";
    profile.bands[4].name = "White";
    // With both names set, the custom one must win, hence "Opaque" below.
    profile.bands[4].custom_name = "Opaque";
    const struct {
        const char* name;
        unsigned channel;
    } expected[] = {{"Black", SEP_BLACK},
                    {"Cyan", SEP_CYAN},
                    {"Light Cyan", SEP_EXTRA},
                    {"Matte Black", SEP_EXTRA + 1},
                    {"Opaque", SEP_EXTRA + 2}};
    // Extra plates are numbered among themselves: Light Cyan is the third band but the first
    // extra, so it gets SEP_EXTRA, and the next two follow on.
    const auto colours = PaperprofileToColourList(profile);
    ASSERT_EQ(colours.size(), std::size(expected));
    for (std::size_t i = 0; i < colours.size(); ++i) {
        EXPECT_EQ(colours[i].name, expected[i].name);
        EXPECT_EQ(colours[i].channel, expected[i].channel) << expected[i].name;
    }
}

TEST(ColourLists, plateTypesTellTheColourSpace)
{
    const struct {
        std::vector<unsigned> plates;
        SERVER_COLOURSPACE space;
    } cases[] = {{{SEP_CMYK}, CS_CMYK},
                 {{SEP_RGB}, CS_RGB},
                 {{SEP_GREY}, CS_GREY},
                 {{SEP_HEXACHROME}, CS_HEXACHROME},
                 {{SEP_BLACK}, CS_BLACK},
                 {{SEP_LAB}, CS_LAB},
                 {{SEP_CMYKRGB}, CS_CMYKRGB},
                 {{SEP_CYAN, SEP_MAGENTA, SEP_YELLOW, SEP_BLACK}, CS_CMYK},
                 {{SEP_BLACK, SEP_CYAN, SEP_MAGENTA, SEP_YELLOW}, CS_SEPARATIONS},
                 {{SEP_EXTRA, SEP_GREEN}, CS_RGB_SEPARATIONS},
                 {{SEP_EXTRA}, CS_SEPARATIONS}};
    // The order of plates matters: the same four inks are CMYK with cyan first, but mere
    // separations with black first.
    for (const auto& c : cases) {
        PAGEFILE file;
        for (const unsigned plate : c.plates) file.plates.push_back({plate, plate});
        EXPECT_EQ(canonicalServerColourspace(file), c.space) << c.plates[0];

        // The page starts without colours, so the list has to come from the plate types.
        RIPJOBPAGE page{.files = {file}};
        page.colours = KXPageToColourList(page);
        const unsigned channels = NumberofBandsFromColourSpace(c.space);
        // A space reporting zero channels has no fixed number of them, and then one colour a plate
        // is expected.
        EXPECT_EQ(page.colours.size(), channels ? channels : c.plates.size()) << c.plates[0];
        if (channels && c.space != CS_LAB) {
            EXPECT_EQ(fundamentalServerColourspace(page), c.space) << c.plates[0];
        }
    }
}

TEST(ColourLists, deviceSpotsAreFoundByName)
{
    std::vector<CMYKCOLOUR> colours(3);
    colours[0].name = "white  ";
    colours[1].name = "Reflex";
    colours[2].name = "GLOSS";
    const std::vector<CMYKCOLOUR> spots{{.name = "Gloss", .band_type = BAND_CLEAR},
                                        {.name = "White", .band_type = BAND_WHITE}};
    // The result follows the order of the colours, not of the spots: white comes out first
    // although Gloss leads the spots.
    const auto moved = extractDeviceSpotColours(colours, spots);
    ASSERT_EQ(moved.size(), 2u);
    EXPECT_EQ(moved[0].band_type, BAND_WHITE);
    EXPECT_EQ(moved[1].band_type, BAND_CLEAR);
    EXPECT_TRUE(moved[1].flags & COLOUR_DEVICE_SPOT);
    ASSERT_EQ(colours.size(), 1u);
    EXPECT_EQ(colours[0].name, "Reflex");
}

TEST(ColourLists, displayColours)
{
    const struct {
        const char* what;
        KXCOMBOCOLOUR colour;
        unsigned rgb;
    } cases[] = {
        {"paper", {.flags = COLOUR_LAB, .L = 100}, 0xffffff},
        {"black", {.flags = COLOUR_LAB}, 0x000000},
        {"red", {.flags = COLOUR_LAB, .L = 54.29, .a = 80.81, .b = 69.89}, 0xff0000},
        {"as it is", {.flags = COLOUR_RGB, .device = 0x123456}, 0x123456},
        {"16 bits", {.flags = COLOUR_RGB | COLOUR_16BIT, .device = 0x121234345656}, 0x123456},
    };
    // Each case is copied because the call writes display_rgb into its argument. In the 16-bit
    // case the words 1212, 3434 and 5656 must shrink to the bytes 12, 34 and 56.
    for (auto c : cases) {
        KXComboColourToRgb(c.colour);
        EXPECT_EQ(c.colour.display_rgb, c.rgb) << c.what;
    }
}

TEST(ColourLists, redIsALightOnlyAmongLights)
{
    for (const bool beside_inks : {false, true}) {
        RIPJOBPAGE page;
        page.colours = {{.name = "Green", .channel = SEP_EXTRA}, {.name = "RED", .channel = SEP_EXTRA + 1}};
        if (beside_inks) page.colours.push_back({.name = "Black", .channel = SEP_BLACK});
        page.files.emplace_back();
        // The plates repeat the channels of the colours, since the check below reads the file's
        // plates and not the page's colours.
        for (const CMYKCOLOUR& colour : page.colours) page.files[0].plates.push_back({colour.channel, colour.channel});
        RIPJOBPAGEToRgb(page);
        EXPECT_EQ(canonicalServerColourspace(page.files[0]), beside_inks ? CS_SEPARATIONS : CS_RGB_SEPARATIONS);
    }
}
