// What inks a document's colours become, read back from print files.

#include "plugins/drivers/canon/ivec/testing/print_file_reader.h"
#include "plugins/drivers/other/testing/readers.h"
#include "shared/render/testing/profiles.h"
#include "tests/support/added_printer.h"
#include "tests/support/documents.h"

#include <cmath>
#include <fstream>
#include <gmock/gmock.h>

using testing::AllOf, testing::Contains, testing::DoubleNear, testing::Each, testing::Gt, testing::HasSubstr,
    testing::Lt, testing::Matcher, testing::Not, testing::Pointwise;

namespace {

// The tests write small PDFs, print them on a running installation and check the inks in the print
// file or the server's messages about them. The common path is print(): it adds a printer for a
// SETUP, sends its settings, prints patches.pdf and passes the first print file to dotsOf or
// samplesOf, which give one list of percentages per patch. The drawing, and the lists and profiles
// that a set-up names, must be there before that call. Results are compared with fixed numbers or
// with another patch or print, which needs no knowledge of the exact inks.
constexpr unsigned SIDE = 18;  // of a patch, in points

// How much of each ink a patch has, in per cent. On RGB printers it is the light.
using INKS = std::vector<double>;

// print() chooses its reader by these names: the file of SCREENED is counted dot by dot, that of
// another driver is read as an IVECFILE. A driver with a third format needs a branch there. Tests
// ask for RGB where a comparison turns round, since more light means less ink.
const std::string SCREENED = "drv-mimaki-jv400", CONTONE = "drv-canon-pro4600-htm", RGB = "drv-canon-pro4000-htm";
// These are settings for the media. The profile's path is relative to lib/icc, where the fixture
// writes it.
constexpr const char* six_inks = "colourspace=16 output_profile=printers/six.icc";

// The defaults let a set-up leave off its last members. For SCREENED each letter of inks becomes
// one value of a patch, so "W" gives lists of one number and "" gives empty ones. The pointers own
// nothing: text built at run time must outlive the call of print().
struct SETUP {
    std::string driver;
    PRINTERCHOICES choices;
    std::string inks = {};  // of the screened printer, in the order in which they are read
    const char *media = "", *pagesetup = "";
};

// Gives one figure per letter of inks, in that order: the share of pixels that aren't 0. How large
// a dot is doesn't count.
INKS dotsOf(const readers::DOTS& page, const std::string& inks, unsigned patch)
{
    // At 900 pixels to the inch a patch is 18 * 900 / 72 = 225 wide and the margin is 225 / 8 =
    // 28. Patch 0 is counted from pixel 28 to 196 and patch 1 from 253 to 421, which is 169 each
    // way. The margin leaves out the edges, where a neighbour's dots could be counted.
    const unsigned size = SIDE * 900 / 72, margin = size / 8;
    INKS coverage;
    for (const char ink : inks) {
        double dots = 0;
        for (unsigned y = margin; y < size - margin; ++y)
            for (unsigned x = patch * size + margin; x < (patch + 1) * size - margin; ++x)
                dots += page.at(ink, x, y) != 0;
        coverage.push_back(100 * dots / std::pow(size - 2 * margin, 2));
    }
    return coverage;
}

// In the order of the file: black first, or red, green and blue.
INKS samplesOf(const IVECFILE& file, unsigned patch)
{
    // One pixel in the middle stands for the whole patch, which is evenly coloured. At 600 pixels
    // to the inch, for example, a patch is 150 wide, and patch 2 is read in row 75 at 2 * 150 + 75
    // = 375.
    const unsigned size = SIDE * file.x_dpi / 72;
    const RASTERROW& row = file.rows.at(size / 2);
    INKS values;
    for (std::size_t plane = 0; plane < row.size(); ++plane) {
        const unsigned bits = file.planes.at(plane).bits;
        // The highest value that the plane's bits can hold is 100 %: with 8 bits, 51 of 255 gives
        // 20. The depth is looked up per plane, so planes may differ in it.
        values.push_back(100. * pixelOf(row[plane], patch * size + size / 2, bits) / ((1 << bits) - 1));
    }
    return values;
}

// Google Test makes a new object for each test, so every test has an installation of its own.
// Within a test, lists and profiles stay from one print() to the next.
class Inks : public testing::Test {
protected:
    Inks()
    {
        server.addStandIns();
        TESTPROFILE::save(server.root / "lib/icc/printers/six.icc", cmsSig6colorData, 6);
        server.start();
    }

    // Prints the document, whose patches stand side by side.
    std::vector<INKS> print(const SETUP& setup, unsigned patches)
    {
        const ADDEDPRINTER printer(server, setup.driver, setup.choices);
        // The first character decides: "" sends nothing, whereas "output_profile=" is sent and
        // sets an empty value.
        if (*setup.media) server.client("set media " + printer.name + ' ' + setup.media);
        if (*setup.pagesetup) server.client("set pagesetup " + printer.name + ' ' + setup.pagesetup);
        const PRINTOUT out = printer.print(server.root / "patches.pdf");
        // Stored before the early return, so that a test can show why there is no file. Each call
        // overwrites the messages of the one before.
        messages = out.messages;
        std::vector<INKS> all;
        // Without a file the list is empty, not full of zeros, so a caller must check its size or
        // use at() before it relies on a patch.
        if (out.files.empty()) return all;
        if (setup.driver == SCREENED) {
            const readers::DOTS page = readers::readMimaki(out.files[0]).page;
            for (unsigned patch = 0; patch < patches; ++patch) all.push_back(dotsOf(page, setup.inks, patch));
        } else {
            const IVECFILE file(out.files[0]);
            for (unsigned patch = 0; patch < patches; ++patch) all.push_back(samplesOf(file, patch));
        }
        return all;
    }

    INSTALLATION server;
    std::string messages;
};

}  // namespace

// A mixture, a picture's light and a spot colour on one page: none changes what the others print.
TEST_F(Inks, areThoseThatTheDocumentAsksFor)
{
    // The text serves twice: as the media setting of the first set-up, and further down as the
    // advice, quotes included, that the messages must hold when a printer is set up without it.
    const char* const white = R"('device_spots=[{"name": "White_1", "band_type": 8}]')";
    // A set-up's place here is its column in the patches' inks. A new set-up needs a new column in
    // every row: a row that lacks it has an empty list there, which fails the comparison.
    const SETUP setups[] = {
        {SCREENED, {"cmyk", {"Ink configuration=4 Colour + White"}}, "CMYKW", white},
        {SCREENED, {"cmyk", {"Ink configuration=6 Colour"}}, "CMYKOG", six_inks, "retain_black=on"},
        {SCREENED, {"black"}, "K"},
        {CONTONE, {"cmyk"}},
        {RGB, {"rgb"}},
    };
    // The screened printer's dots are larger than their pixels, so 40 % are 22 % of them.
    // clang-format off
    const struct { const char *what, *colour; INKS inks[std::size(setups)]; } patches[] = {  // in the order of the set-ups
        {"light",                  "0 1 0 rg",       {{41, 0, 100, 0, 0},  {11, 3, 19, 5, 10, 16},  {7},   {0, 63, 0, 100},  {0, 100, 0}}},
        {"inks",                   ".2 .4 .6 .1 k",  {{10, 22, 38, 5, 0},  {7, 13, 14, 7, 16, 9},   {23},  {10, 20, 40, 60}, {73, 56, 41}}},
        {"black ink",              "0 0 0 1 k",      {{0, 0, 0, 100, 0},   {0, 0, 0, 100, 0, 0},    {100}, {100, 0, 0, 0},   {14, 12, 13}}},
        {"a tint of it",           "0 0 0 .4 k",     {{0, 0, 0, 22, 0},    {0, 0, 0, 21, 0, 0},     {22},  {40, 0, 0, 0},    {66, 66, 67}}},
        {"grey",                   ".6 g",           {{0, 0, 0, 22, 0},    {0, 0, 0, 21, 0, 0},     {22},  {40, 0, 0, 0},    {60, 60, 60}}},
        {"a spot colour",          "/S cs 1 scn",    {{0, 61, 95, 0, 0},   {0, 21, 15, 6, 31, 1},   {24},  {0, 0, 80, 100},  {100, 35, 0}}},
        {"half of it",             "/S cs .5 scn",   {{0, 22, 29, 0, 0},   {2, 8, 7, 2, 10, 3},     {12},  {0, 0, 40, 50},   {100, 70, 52}}},
        {"channels named lights",  "/L cs 0 0 1 scn",{{72, 56, 0, 0, 0},   {27, 29, 7, 23, 14, 17}, {50},  {0, 88, 77, 0},   {0, 0, 100}}},
        {"white ink, if there is", "/W cs 1 scn",    {{0, 0, 0, 0, 75},    {2, 39, 4, 12, 30, 0},   {30},  {0, 0, 100, 0},   {93, 0, 55}}},
    };
    // clang-format on
    std::string drawing;
    // The place in the array gives the place on the page: the patch with index 2 starts at 36
    // points. print() counts patches the same way.
    for (const auto& patch : patches)
        drawing += std::string(patch.colour) + ' ' + std::to_string((&patch - patches) * SIDE) + " 0 18 18 re f\n";
    // Sunset runs from paper white to L* 65, a* 70, b* 80, so its half is 82.5, 35, 40. White_1
    // falls back on pure magenta, which makes a missing white ink easy to see: CONTONE then has
    // 100 as its third value. 5 0 R is the function handed to document() below; its empty program
    // returns the three channels as they are, so 0 0 1 is pure blue light.
    const std::string spaces =
        "/ColorSpace<</S[/Separation/Sunset[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -128 127]>>]"
        "<</FunctionType 2/Domain[0 1]/N 1/C0[100 0 0]/C1[65 70 80]>>]"
        "/W[/Separation/White_1/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 0 0]>>]"
        "/L[/DeviceN[/Red/Green/Blue]/DeviceRGB 5 0 R]>>";
    std::ofstream(server.root / "patches.pdf")
        << document({drawing}, SIDE * std::size(patches), SIDE, spaces,
                    {"<</FunctionType 4/Domain[0 1 0 1 0 1]/Range[0 1 0 1 0 1]/Length 2>>stream\n{}\nendstream"});

    for (const SETUP& setup : setups) {
        const std::vector<INKS> printed = print(setup, std::size(patches));
        // Stops the test here, as the loop below takes its length from printed and would check
        // nothing if that were empty.
        ASSERT_EQ(printed.size(), std::size(patches)) << messages;
        // The difference of the two addresses is the set-up's index and picks the column. Each ink
        // may be 1.5 off, so 22 accepts 20.5 to 23.5.
        for (std::size_t patch = 0; patch < printed.size(); ++patch)
            EXPECT_THAT(printed[patch], Pointwise(DoubleNear(1.5), patches[patch].inks[&setup - setups]))
                << patches[patch].what << ", set-up " << &setup - setups;
    }
    // Both set-ups leave device_spots out, one on a printer with white ink and one on a printer of
    // light. The percentages don't matter here, just the messages.
    for (const SETUP& setup :
         {SETUP{SCREENED, {"cmyk", {"Ink configuration=4 Colour + White"}}}, SETUP{RGB, {"rgb"}}}) {
        print(setup, 1);
        EXPECT_THAT(messages, HasSubstr(white)) << "how the document's white gets to its ink on " << setup.driver;
    }
}

// Such a page gets no generated white either, and previews don't show it.
TEST_F(Inks, ofWhiteAreMissedWhenTheyPrintNothing)
{
    // Both fills are opaque and cover the same square, so the later one wins: white + red leaves
    // no white, red + white leaves it on top.
    const std::string white = "/W cs 1 scn 0 0 18 18 re f ", red = "1 0 0 rg 0 0 18 18 re f ";
    for (const bool covered : {true, false}) {
        std::ofstream(server.root / "patches.pdf") << document(
            {covered ? white + red : red + white}, SIDE, SIDE,
            "/ColorSpace<</W[/Separation/White/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 0 0]>>]>>");
        // Reading "W" alone makes printed[0] a list of one number, the white.
        const std::vector<INKS> printed = print({SCREENED,
                                                 {"cmyk", {"Ink configuration=4 Colour + White"}},
                                                 "W",
                                                 R"('device_spots=[{"name": "White", "band_type": 8}]')"},
                                                1);
        ASSERT_EQ(printed.size(), 1u) << messages;
        // Compared with covered, not just tested for 0, so that the second round proves that this
        // white does print when nothing hides it.
        EXPECT_EQ(printed[0][0] == 0, covered);
        // The message must come in the covered case and stay away in the other.
        EXPECT_EQ(messages.find("\"White\", but nothing of it is printed") != messages.npos, covered) << messages;
    }
}

// As varnish it would be printed, and the page would get no other.
TEST_F(Inks, ofACuttersLineArentVarnishThatThePrinterHas)
{
    std::ofstream(server.root / "cut.pdf")
        << document({"/C CS 1 SCN 1 1 16 16 re S"}, SIDE, SIDE,
                    "/ColorSpace<</C[/Separation/CutContour/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]"
                    "/C1[0 1 0 0]>>]>>");
    // Without varnish the messages must offer an entry for the line. With it they may not mention
    // a band_type at all, whatever its number.
    const std::pair<const char*, Matcher<std::string>> cases[] = {
        {"CMYK", HasSubstr(R"("band_type": 19)")},
        {"CMYK + Varnish", Not(HasSubstr("band_type"))},
    };
    for (const auto& [inks, advice] : cases) {
        // The printer is used directly, not through print(), because the messages are all that is
        // checked and the print file needs no reader.
        const ADDEDPRINTER printer(server, "drv-teckwin-ts2513l", {"cmyk", {"Ink Type=" + std::string(inks)}});
        EXPECT_THAT(printer.print(server.root / "cut.pdf").messages, advice) << inks;
    }
}

TEST_F(Inks, ofBlackTextAreBlackAlone)
{
    // Patch 0 is full black and patch 1 a tint of 40 %, both in the K channel alone.
    std::ofstream(server.root / "patches.pdf")
        << document({"0 0 0 1 k 0 0 18 18 re f 0 0 0 .4 k 18 0 18 18 re f"}, 2 * SIDE, SIDE);
    // In the first two cases black is the fourth letter of CMYKOG, hence the 100 in fourth place.
    // For RGB pure black is no light at all, so its three values are 0.
    const struct {
        SETUP setup;
        INKS black;  // with retain_black
        bool mixed;  // without it
    } cases[] = {
        {{SCREENED, {"cmyk", {"Ink configuration=6 Colour"}}, "CMYKOG", six_inks}, {0, 0, 0, 100, 0, 0}, true},
        {{SCREENED, {"ncolour", {"Ink configuration=6 Colour"}}, "CMYKOG", "output_profile=printers/six.icc"},
         {0, 0, 0, 100, 0, 0},
         true},
        {{SCREENED, {"black"}, "K"}, {100}, false},
        {{RGB, {"rgb"}}, {0, 0, 0}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // A copy, since the second print needs another pagesetup and the cases are const.
        SETUP setup = c.setup;
        // The lists are compared exactly: one dot of another ink makes them differ. With a single
        // black ink there is nothing to mix, so that case must be equal even without the setting.
        EXPECT_EQ(print(setup, 1).at(0) != c.black, c.mixed) << messages;
        setup.pagesetup = "retain_black=on";
        const std::vector<INKS> retained = print(setup, 2);
        ASSERT_EQ(retained.size(), 2u) << messages;
        EXPECT_EQ(retained[0], c.black);
        // The tint must have some of the ink that black has and none of the others. On RGB all
        // three values must be above 0, because a tint lets light through where full black has
        // none.
        for (std::size_t ink = 0; ink < c.black.size(); ++ink)
            EXPECT_EQ(retained[1][ink] > 0, c.black[ink] > 0 || setup.driver == RGB) << "the tint";
    }
}

TEST_F(Inks, ofSpotColoursFollowTheListsOfTheSetupInLightToo)
{
    std::ofstream(server.root / "patches.pdf")
        << document({"/S cs 1 scn 0 0 18 18 re f"}, SIDE, SIDE,
                    "/ColorSpace<</S[/Separation/White_Brand/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]"
                    "/C1[0 .6 1 0]>>]>>");  // orange
    // The entry gives a blue, while the document's own values for the colour are orange, so the
    // print shows which of the two was used. It has both name and source_name because the same
    // file is added as a colour list and as a replacement set.
    const std::string blue = server.root / "blue.json";
    std::ofstream(blue)
        << R"([{"name": "White_Brand", "source_name": "White_Brand", "flags": 32, "L": 30, "a": 10, "b": -60}])";
    server.client("add colour-list Blue " + blue);
    server.client("add replace-colour-set Blue " + blue);
    // One key at a time, so that each kind of list must give the blue by itself.
    for (const char* const list : {"special_colours_key=Blue", "replace_colours_key=Blue"}) {
        const std::vector<INKS> light = print({RGB, {"rgb"}, "", "", list}, 1);
        ASSERT_EQ(light.size(), 1u) << messages;
        // Index 2 is the blue light and index 0 the red.
        EXPECT_GT(light[0][2], light[0][0]) << "blue, not red: " << list;
        EXPECT_THAT(messages, Not(HasSubstr("on the screen"))) << "a colour that the set-up gives";
    }
    // The name now differs in case and has a space for the underscore. The messages must point to
    // the similar entry. The key Blue stays, so the set-up string needs no change.
    std::ofstream(blue) << R"([{"name": "white brand", "flags": 32, "L": 30, "a": 10, "b": -60}])";
    server.client("change colour-list Blue " + blue);
    print({RGB, {"rgb"}, "", "", "special_colours_key=Blue"}, 1);
    EXPECT_THAT(messages, HasSubstr("it is called \"white brand\" there"));
    // Now the set turns White_Brand into Bleu and gives no values for it. This content stays in
    // force for the remaining prints of the test, so their order matters.
    std::ofstream(blue) << R"([{"source_name": "White_Brand", "name": "Bleu"}])";
    server.client("change replace-colour-set Blue " + blue);
    print({RGB, {"rgb"}, "", "", "replace_colours_key=Blue"}, 1);
    EXPECT_THAT(messages, HasSubstr("how the colour \"Bleu\" is printed")) << "a name that is spelt wrong";
    // Here device_spots gives Bleu an ink, so the question how it is printed must not come up.
    print({SCREENED,
           {"cmyk", {"Ink configuration=4 Colour + White"}},
           "CMYKW",
           R"('device_spots=[{"name": "Bleu", "band_type": 8}]')",
           "replace_colours_key=Blue"},
          1);
    EXPECT_THAT(messages, Not(HasSubstr("how the colour"))) << "the printer has an ink of that name";
    // The same entry on a printer without white ink: the messages must say that the colour is left
    // out.
    print({CONTONE, {"cmyk"}, "", R"('device_spots=[{"name": "Bleu", "band_type": 8}]')", "replace_colours_key=Blue"},
          1);
    EXPECT_THAT(messages, HasSubstr("no White ink in this mode. The colour \"Bleu\" is left out"));
}

// Only those in L*a*b* look alike whatever the press can print.
TEST_F(Inks, ofListedColoursAreThoseOfTheSameValuesInTheDrawing)
{
    // Patch 0 has the values directly, patch 1 is a spot colour listed with the same values, and
    // patch 2 is listed in L*a*b*. Both spot colours share an orange alternate, so a colour that
    // isn't found in the list shows. #D6 is Ö in Latin-1, so the name must match "Königsblau"
    // across case and encoding.
    std::ofstream(server.root / "patches.pdf") << document(
        {"1 .4 0 .1 k 0 0 18 18 re f /S cs 1 scn 18 0 18 18 re f /T cs 1 scn 36 0 18 18 re f"}, 3 * SIDE, SIDE,
        "/ColorSpace<</S[/Separation/K#D6NIGSBLAU/DeviceCMYK 5 0 R]/T[/Separation/Exact/DeviceCMYK 5 0 R]>>",
        {"<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .6 1 0]>>"});
    const std::string list = server.root / "list.json";
    // One byte per ink, cyan highest and black lowest: 255 is 1, 102 / 255 is .4, yellow is left
    // at 0 and 26 / 255 is about .1, the values of patch 0.
    std::ofstream(list) << R"([{"name": "Königsblau", "device": )" << (255u << 24 | 102 << 16 | 26)
                        << R"(}, {"name": "Exact", "flags": 32, "L": 42, "a": 62, "b": 38}])";
    server.client("add colour-list Listed " + list);
    for (const char* const folder : {"printers", "match"})
        TESTPROFILE::save(server.root / "lib/icc" / folder / "four.icc", cmsSigCmykData, 4);
    // The second round sets an empty output profile, so the rule is also tested without a named
    // one.
    for (const char* const paper : {"output_profile=printers/four.icc", "output_profile="}) {
        // Begun anew for each paper, because the L*a*b* colour has to agree between the two
        // presses, not between papers.
        std::vector<INKS> exact;
        for (const std::string press : {"cmyk", "four"}) {
            // Kept in a variable because SETUP stores just the pointer, which must stay valid
            // while print() runs.
            const std::string setup = "special_colours_key=Listed press_profile=match/" + press + ".icc";
            const std::vector<INKS> printed = print({SCREENED, {"cmyk"}, "CMYK", paper, setup.c_str()}, 3);
            ASSERT_EQ(printed.size(), 3u) << messages;
            EXPECT_THAT(printed[1], Pointwise(DoubleNear(1), printed[0])) << paper << ' ' << press;
            exact.push_back(printed[2]);
        }
        EXPECT_THAT(exact[1], Pointwise(DoubleNear(1), exact[0])) << paper;
    }
    const std::vector<INKS> light = print({RGB, {"rgb"}, "", "", "special_colours_key=Listed"}, 2);
    ASSERT_EQ(light.size(), 2u) << messages;
    EXPECT_GT(light[1][2], light[1][0]) << "blue, not the document's orange";
}

// One that looks like the paper can't be seen on it, and a dark one isn't lightened as pictures are.
TEST_F(Inks, ofListedColoursShowWhatWasMeasured)
{
    // Both colours have the same orange alternate, so a difference between them can come from the
    // list alone.
    std::ofstream(server.root / "patches.pdf")
        << document({"/P cs 1 scn 0 0 18 18 re f /D cs 1 scn 18 0 18 18 re f"}, 2 * SIDE, SIDE,
                    "/ColorSpace<</P[/Separation/Paper/DeviceCMYK 5 0 R]/D[/Separation/Dark/DeviceCMYK 5 0 R]>>",
                    {"<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .6 1 0]>>"});
    const std::string list = server.root / "list.json";
    std::ofstream(list) << R"([{"name": "Paper", "flags": 32, "L": 92, "a": 0, "b": 8},)"
                        << R"({"name": "Dark", "flags": 32, "L": 25, "a": 8, "b": -25}])";
    server.client("add colour-list Measured " + list);
    // The last argument gives the profile's paper the values 92, 0, 8, the same as the entry
    // "Paper". Change one and the other must follow, or the colour no longer looks like the paper.
    TESTPROFILE::save(server.root / "lib/icc/printers/four.icc", cmsSigCmykData, 4, cmsSigLabData, 17, {92, 0, 8});
    std::vector<INKS> dark;
    for (const char* const setup : {"special_colours_key=Measured", "special_colours_key=Measured black_point=off"}) {
        const std::vector<INKS> printed =
            print({SCREENED, {"cmyk"}, "CMYK", "output_profile=printers/four.icc", setup}, 2);
        ASSERT_EQ(printed.size(), 2u) << messages;
        // INKS(4) is four zeros: not one dot may be there. With braces it would be a list of the
        // single number 4.
        EXPECT_EQ(printed[0], INKS(4));
        dark.push_back(printed[1]);
    }
    // Equal to the dot with the default black point and with it off.
    EXPECT_EQ(dark[0], dark[1]);
}

TEST_F(Inks, ofANegativeShowWhatIsLightAsDark)
{
    // Nothing is drawn at 0, so patch 0 is bare paper. Black, cyan and a spot colour whose
    // alternate is the same cyan follow.
    std::ofstream(server.root / "patches.pdf")
        << document({"0 0 0 1 k 18 0 18 18 re f 1 0 0 0 k 36 0 18 18 re f /S cs 1 scn 54 0 18 18 re f"}, 4 * SIDE, SIDE,
                    "/ColorSpace<</S[/Separation/Brand/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]"
                    "/C1[1 0 0 0]>>]>>");
    const std::vector<INKS> inks = print({CONTONE, {"cmyk"}, "", "", "negative=on"}, 4),
                            light = print({RGB, {"rgb"}, "", "", "negative=on"}, 4);
    ASSERT_EQ(inks.size(), 4u) << messages;
    // Black comes first in these lists, so bare paper has turned into full black and black into
    // nothing.
    EXPECT_EQ(inks[0], (INKS{100, 0, 0, 0})) << "paper";
    EXPECT_EQ(inks[1], (INKS{0, 0, 0, 0})) << "black";
    // The opposite of cyan is magenta and yellow, the last two values. The spot colour must be
    // turned round just as the plain ink is.
    for (const unsigned cyan : {2, 3}) EXPECT_THAT(inks[cyan], Pointwise(DoubleNear(1), INKS{0, 0, 100, 100}));
    ASSERT_EQ(light.size(), 4u) << messages;
    EXPECT_EQ(light[0], (INKS{0, 0, 0}));
    EXPECT_THAT(light[1], Each(Gt(80)));
}

// Flattened shadows and gradients are mixtures of a spot colour with black, and lie on areas of that colour.
TEST_F(Inks, ofAMixtureAreThoseOfItsSpotColour)
{
    // For the operands 1 0 the program drops the black 0, computes 1 * -35 + 100 = 65, then 70 and
    // 80, and leaves 65 70 80. That is C1 of the plain spot colour, so both patches ask for the
    // same colour. Black has no effect on the result, which suffices for a patch without any.
    const std::string lab = "[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -128 127]>>]",
                      program = "{pop dup -35 mul 100 add exch dup 70 mul exch 80 mul}";
    std::ofstream(server.root / "patches.pdf")
        << document({"/S cs 1 scn 0 0 18 18 re f /M cs 1 0 scn 18 0 18 18 re f"}, 2 * SIDE, SIDE,
                    "/ColorSpace<</S[/Separation/Brand" + lab +
                        "<</FunctionType 2/Domain[0 1]/N 1/C0[100 0 0]/C1[65 70 80]>>]/M[/DeviceN[/Brand/Black]" + lab +
                        " 5 0 R]>>",
                    {"<</FunctionType 4/Domain[0 1 0 1]/Range[0 100 -128 127 -128 127]/Length " +
                     std::to_string(program.size()) + ">>stream\n" + program + "\nendstream"});
    const std::string blue = server.root / "blue.json";
    std::ofstream(blue) << R"([{"name": "Brand", "flags": 32, "L": 30, "a": 10, "b": -60}])";
    server.client("add colour-list Blue " + blue);
    TESTPROFILE::save(server.root / "lib/icc/printers/four.icc", cmsSigCmykData, 4);
    const char *const paper = "output_profile=printers/four.icc", *const list = "special_colours_key=Blue";
    // With the list, both patches must take its blue; without it, both must keep the document's
    // colour. A mixture that missed the list would differ from the area beside it.
    for (const SETUP& setup : {SETUP{SCREENED, {"cmyk"}, "CMYK", paper}, SETUP{SCREENED, {"cmyk"}, "CMYK", paper, list},
                               SETUP{SCREENED, {"ncolour", {"Ink configuration=4 Colour + White"}}, "CMYK", paper},
                               SETUP{RGB, {"rgb"}, "", "", list}}) {
        const std::vector<INKS> printed = print(setup, 2);
        ASSERT_EQ(printed.size(), 2u) << messages;
        EXPECT_THAT(printed[1], Pointwise(DoubleNear(1), printed[0])) << setup.driver;
    }
}

// It could only be drawn with them anew.
TEST_F(Inks, ofAPageWhoseDocumentIsGoneStayWhenItMovesToASetupWithAColourList)
{
    const std::string page = server.root / "page.pdf", list = server.root / "blue.json";
    std::ofstream(page) << document({"0 .6 1 0 k 0 0 18 18 re f"}, SIDE, SIDE);
    std::ofstream(list) << R"([{"name": "Brand", "flags": 32, "L": 30, "a": 10, "b": -60}])";
    const ADDEDPRINTER printer(server, CONTONE, {"cmyk"});
    server.client("add colour-list Blue " + list);
    // The list is set on the copy alone, so the job starts under a set-up without one and meets it
    // when it moves.
    server.client("copy pagesetup " + printer.name + " Listed");
    server.client("set pagesetup Listed special_colours_key=Blue");
    // Switched off first, so that the job stays in the queue and can be moved.
    server.client("switch " + printer.name + " off");
    server.client("print --no-wait --to " + printer.name + ' ' + page);
    // The spool is removed once the job is seen waiting.
    ASSERT_TRUE(waitUntil([&] { return server.client("jobs print").find("switched off") != std::string::npos; }));
    std::filesystem::remove_all(server.root / "spool");
    // atoi reads the number at the start of the listing and stops at the first other character.
    // The test has one job, so this is its number.
    const std::string number = std::to_string(std::atoi(server.client("jobs print").c_str()));
    EXPECT_EQ(server.client("move " + number + " Listed"), "");
    // The job must come to rest again before its state is read.
    ASSERT_TRUE(waitUntil([&] { return server.client("jobs print").find("switched off") != std::string::npos; }));
    EXPECT_THAT(server.client("job " + number), AllOf(HasSubstr("Listed"), Not(HasSubstr("can't keep"))));
}

// A spot colour that looks like the paper can't be seen on it, and neither can its tints.
TEST_F(Inks, ofProofsHoldThePressPaperOnce)
{
    // Patch 0 is bare, 1 and 2 are the spot colour at 1 and .5, and the cyan covers 3 and 4. Patch
    // 4 then gets the .5 tint again, overprinted, so it should equal the plain cyan of patch 3.
    std::ofstream(server.root / "patches.pdf")
        << document({".3 0 0 0 k 54 0 36 18 re f /S cs 1 scn 18 0 18 18 re f .5 scn 36 0 18 18 re f "
                     "/O gs 72 0 18 18 re f"},
                    5 * SIDE, SIDE,
                    "/ExtGState<</O<</OP true/op true>>>>/ColorSpace<</S[/Separation/Paper/DeviceCMYK"
                    "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 0 0]>>]>>");
    const std::string paper = server.root / "paper.json";
    std::ofstream(paper) << R"([{"name": "Paper", "flags": 32, "L": 88.7, "a": -0.2, "b": 3.6}])";
    server.client("add colour-list Paper " + paper);
    TESTPROFILE::save(server.root / "lib/icc/printers/four.icc", cmsSigCmykData, 4);
    const char* const proof = "intent=3 special_colours_key=Paper";
    // Inks beyond CMYK are always managed.
    const char* const unmanaged = "intent=3 special_colours_key=Paper colour_management=off";
    for (const SETUP& setup : {SETUP{SCREENED, {"cmyk"}, "CMYK", "output_profile=printers/four.icc", proof},
                               SETUP{SCREENED, {"cmyk", {"Ink configuration=6 Colour"}}, "CMYKOG", six_inks, unmanaged},
                               SETUP{RGB, {"rgb"}, "", "", proof}}) {
        const std::vector<INKS> printed = print(setup, 5);
        ASSERT_EQ(printed.size(), 5u) << messages;
        // Makes sure first that the bare patch is tinted, by more than 2 % of some ink or less
        // than 95 % of some light. Otherwise the comparisons below could hold with no paper
        // printed at all.
        EXPECT_THAT(printed[0], Contains(setup.driver == RGB ? Matcher<double>(Lt(95)) : Gt(2)))
            << "the paper can be seen";
        // Had the spot colour added its own paper tone to that of the page, it would be darker
        // than the bare patch.
        EXPECT_THAT(printed[1], Pointwise(DoubleNear(1), printed[0]));
        EXPECT_THAT(printed[2], Pointwise(DoubleNear(1), printed[0]));
        EXPECT_THAT(printed[4], Pointwise(DoubleNear(1), printed[3])) << "over cyan";
    }
}

TEST_F(Inks, ofALogoAreThoseOfItsColourOnThePage)
{
    // The page is two patches wide but just the left one is drawn; the logo fills the right one.
    std::ofstream(server.root / "patches.pdf") << document({"0 .2 .4 rg 0 0 18 18 re f"}, 2 * SIDE, SIDE);
    std::filesystem::create_directories(server.root / "lib/logos");
    // A picture of one pixel whose values 0, 51 and 102 of 255 are the 0, .2 and .4 of the
    // drawing. In inches its place of 0.25 and width of 0.25 are 18 points each, which is patch 1.
    std::ofstream(server.root / "lib/logos/blue.ppm") << "P3 1 1 255 0 51 102";
    const char* const logo =
        R"(print_logo=on black_point=on 'logo={"path": "lib/logos/blue.ppm", "x": 0.25, "width": 0.25, "height": 0.25}')";
    const std::vector<INKS> printed = print({SCREENED, {"cmyk"}, "CMYK", "", logo}, 2);
    ASSERT_EQ(printed.size(), 2u) << messages;
    EXPECT_THAT(printed[1], Pointwise(DoubleNear(1), printed[0]));
}

TEST_F(Inks, thatThePrinterLacksFailThePage)
{
    std::ofstream(server.root / "patches.pdf") << document({"0 .6 1 0 k 0 0 18 18 re f"}, SIDE);
    const char* const six_colours = "colourspace=7 output_profile=printers/six.icc";
    for (const std::string driver : {"vez-adevi-va-r9000", "drv-zorblx-42"}) {
        const ADDEDPRINTER printer(server, driver, {"cmyk"});
        // The profile is for six inks, while the printer was added without saying which ones it
        // holds.
        server.client("set media " + printer.name + ' ' + six_colours);
        const PRINTOUT lacking = printer.print(server.root / "patches.pdf");
        EXPECT_FALSE(lacking.printed);
        // The messages must name both the inks and the setting that would help.
        EXPECT_THAT(lacking.messages, AllOf(HasSubstr("no Orange and Green ink"), HasSubstr("\"Ink Set\"")));
        // The same printer and document again, with this setting as the one change, so the failure
        // above was due to it.
        server.client("settings media " + printer.name + " 'Ink Set=Violet'");
        const PRINTOUT whole = printer.print(server.root / "patches.pdf");
        EXPECT_TRUE(whole.printed) << whole.messages;
    }
}

// The black of this printer takes several inks.
TEST_F(Inks, ofABlackPagePrintOnATemplateToo)
{
    std::ofstream(server.root / "patches.pdf") << document({"0 0 0 1 k 0 0 18 18 re f"}, SIDE);
    std::ofstream(server.root / "frame.json") << R"([{"width": 0.25, "height": 0.25}])";
    std::ofstream(server.root / "ticket.json") << R"({"flags": 512, "draxel_template_key": "Label"})";
    // The order follows the references: the frame, then the ticket that names it by
    // draxel_template_key, then the page set-up that names the ticket. Both keys are "Label". The
    // frame's 0.25 inches are the 18 points of the page.
    server.client("add draxelframe Label '" + (server.root / "frame.json").string() + "'");
    server.client("add ticket Label '" + (server.root / "ticket.json").string() + "'");
    const ADDEDPRINTER printer(server, "drv-canon-pro4000", {"black"});
    server.client("set pagesetup " + printer.name + " jobticket_key=Label");
    const PRINTOUT out = printer.print(server.root / "patches.pdf");
    // The number of files is the whole check: the page must come out, whatever its inks.
    EXPECT_EQ(out.files.size(), 1u) << out.messages;
}
