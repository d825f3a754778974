// Black ink.

#include "filters/pdf/testing/pdf_filter.h"

#include <fstream>
#include <numeric>

// The darkest that a grey or black printer has is its black ink. One with RGB inks takes black ink alone for the dark
// grey of a press, unless it is asked to retain it.
TEST_F(PdfFilter, takesBlackInkAloneForThePrintersBlack)
{
    // Three black things side by side on 8 by 4 points: full black ink at x 0 to 2, 40 % of it at
    // 2 to 4, and from 4 on a CMYK picture of one pixel with black alone. Its bytes need the
    // length of 4, or the string would end at the first zero.
    const std::string document = pdf({{"/Resources<</XObject<</P 3 0 R>>>>",
                                       "0 0 0 1 k 0 0 2 4 re f 0 0 0 0.4 k 2 0 2 4 re f q 2 0 0 4 4 0 cm /P Do Q"}},
                                     {stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceCMYK",
                                             std::string("\0\0\0\xff", 4))});
    // The field black tells whether ink 0 0 0 1 must come out as the deepest black. The RGB
    // printer stands here twice, since there the option alone decides it.
    const struct {
        SERVER_COLOURSPACE printer;
        unsigned options1;
        bool black;
    } cases[] = {{CS_BLACK, 0, true}, {CS_GREY, 0, true}, {CS_RGB, OPTION1_RETAIN_BLACK, true}, {CS_RGB, 0, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.printer << ", options " << c.options1);
        pagesetup.colourspace = c.printer;
        pagesetup.options1 = c.options1;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(document, pages), 1);
        const PIXEL text = pages[0].at(0, 0), tint = pages[0].at(2, 0);
        EXPECT_EQ(text, pages[0].at(4, 0)) << "the same in a picture";
        if (c.black) {
            // The pages come as light here, three values of 0 to 255: none for full black, and 255
            // * (1 - 0.4) = 153 for the tint.
            EXPECT_EQ(text, (PIXEL{{0, 0, 0}}));
            EXPECT_EQ(tint, (PIXEL{{153, 153, 153}}));
        } else {
            EXPECT_GT(text.values[0], 20u);
        }
    }
}

TEST_F(PdfFilter, printsBlackWithBlackInkAndLeavesPaperWhite)
{
    const std::string spaces =
        "/Resources<</ColorSpace<</L[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -128 127]>>]"
        "/S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>>>";
    // Cuts the spot colour off before /S[ and closes the two dictionaries that are still open
    // there, so this depends on the order in spaces.
    const std::string plain = spaces.substr(0, spaces.find("/S[")) + ">>>>";
    // Four strips of two points: black, grey 0.4, the white of L*a*b* (L 100) and a middle grey of
    // it (L 50). None uses the spot colour, so the two pages differ just in what their resources
    // name.
    const std::string drawing =
        "0 g 0 0 2 4 re f 0.4 g 2 0 2 4 re f /L cs 100 0 0 sc 4 0 2 4 re f 50 0 0 sc 6 0 2 4 re f";
    for (const auto& [intent, full] : {std::pair(0u, 255u), std::pair(1u, 65535u), std::pair(2u, 255u)}) {
        pagesetup.intent_rgb = intent;
        pagesetup.options3 = full > 255 ? unsigned(OPTION3_16BIT) : 0;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf({{plain, drawing}, {spaces, drawing}}), pages), 1);
        for (const DRAWN& page : pages) {
            SCOPED_TRACE(testing::Message() << "intent " << intent << ", page " << page.page.page_number);
            // The page that names a spot colour may have further plates. Cut to four inks, both
            // pages can be held against the same values.
            const auto inks = [&](unsigned x) {
                PIXEL pixel = page.at(x, 1);
                pixel.values.resize(4);
                return pixel;
            };
            EXPECT_EQ(inks(0), (PIXEL{{0, 0, 0, full}}));
            // Grey 0.4 is 60 % of black ink: 153 of 255, or 39321 of 65535. The tolerance is one
            // step of 8 bits, which is 257 at 16.
            EXPECT_NEAR(inks(2).values[3], full * 0.6, full / 255.);
            EXPECT_EQ(inks(4), (PIXEL{{0, 0, 0, 0}}));
            EXPECT_GT(inks(6).values[0], 0u) << "a grey of L*a*b* is a colour like any other";
        }
    }
}

// As the same picture is in a TIFF or PNG file.
TEST_F(PdfFilter, printsLineArtInBlackInkAlone)
{
    // Left open at the end: colourOf adds the two colours of the palette and the closing bracket.
    // The picture's only bit is 0, so it shows the first of them.
    const std::string table = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 1/ColorSpace[/Indexed/DeviceRGB 1";
    const auto colourOf = [&](const std::string& colours) {
        std::vector<DRAWN> pages;
        // An ASSERT returns without a value and can't stand in a lambda that gives a PIXEL. Should
        // no page come, at(0) below throws.
        EXPECT_EQ(draw(pdf({{"/Resources<</XObject<</P 3 0 R>>>>", "8 0 0 4 0 0 cm /P Do"}},
                           {stream(table + colours + ']', std::string(1, '\0'))}),
                       pages),
                  1);
        return pages.at(0).at(1, 1);
    };
    EXPECT_EQ(colourOf("<000000FFFFFF>"), (PIXEL{{0, 0, 0, 255}}));
    EXPECT_EQ(colourOf("<FFFFFF000000>"), (PIXEL{{0, 0, 0, 0}}));
    EXPECT_GT(colourOf("<800000FFFFFF>").values[1], 99u) << "red is a colour";
}

// Text is sharp with one ink. An area is as deep as the pictures beside it, but paper doesn't take all inks at once;
// only where the page becomes light in the end, they are the darkest black.
TEST_F(PdfFilter, printsBlackOfOtherColourSpaces)
{
    std::ifstream file("/usr/share/color/icc/ghostscript/sgray.icc", std::ios::binary);
    const std::string grey_profile{std::istreambuf_iterator<char>(file), {}};
    const std::string spot = "/S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]";
    const auto resources = [](const std::string& more) {
        return "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>/ColorSpace<</I[/ICCBased 3 0 R]" +
               more + ">>>>";
    };
    // The letter is one too. Half of the area is drawn behind it, in two parts.
    const std::string square = " 6 0 2 2 re f BT /F 8 Tf 0 -1 Td (n) Tj ET q 6 2 1 2 re f Q 7 2 1 2 re f";
    // The band has the name of the document's spot colour, so the first page, which names it, is
    // drawn for other plates than the two after it.
    pagesetup.device_spots = {{.name = "Gold", .band_type = BAND_METALLIC}};
    for (const SERVER_COLOURSPACE printer : {CS_CMYK, CS_RGB}) {
        pagesetup.colourspace = printer;
        for (const std::string colour : {"0 0 0 rg", "/I cs 0 sc"}) {
            std::vector<DRAWN> pages;
            ASSERT_EQ(draw(pdf({{resources(spot), colour + square},
                                {resources(""), colour + square},
                                {resources("") + "/Group<</S/Transparency/CS/DeviceRGB>>", colour + square}},
                               {stream("/N 1", grey_profile)}),
                           pages),
                      1);
            for (const DRAWN& page : pages) {
                SCOPED_TRACE(testing::Message()
                             << colour << ", printer " << printer << ", page " << page.page.page_number);
                // Row 0 is the top. Row 1 lies in the upper part of the area, which is drawn after
                // the letter, and row 3 in the part that is drawn before it.
                PIXEL text = page.at(2, 1), area = page.at(7, 1);
                EXPECT_EQ(area, page.at(7, 3)) << "before and behind the text";
                // A page in light has three values and gets a fourth of 0, which doesn't change
                // the sum. One with a spot colour loses the plates after the fourth.
                text.values.resize(4);
                area.values.resize(4);
                const unsigned sum = std::accumulate(area.values.begin(), area.values.end(), 0u);
                if (printer == CS_CMYK) {
                    EXPECT_EQ(text, (PIXEL{{0, 0, 0, 255}}));
                    // One ink alone can't give more than 255, and four full ones would give 1020.
                    // The sum has to lie between, below 960.
                    EXPECT_GT(sum, 255u);
                    EXPECT_LT(sum, 4 * 240u);
                } else {
                    EXPECT_EQ(text, area);
                    // Page 1 has a spot colour and stays in inks even for this printer, with 4 *
                    // 255 = 1020 for its darkest black. The other two are light, where black is 0.
                    EXPECT_EQ(sum, page.page.page_number == 1 ? 4 * 255u : 0u);
                }
            }
        }
    }
}

// Else solid black would be dotted, and need four films. Where it may lie beside the black of a photograph or gradient,
// it has the same inks.
TEST_F(PdfFilter, givesBlackDrawingsOneFilm)
{
    std::ifstream file("/usr/share/color/icc/ghostscript/srgb.icc", std::ios::binary);
    const std::string rgb_profile{std::istreambuf_iterator<char>(file), {}};
    // The area covers x 0 to 2, and the line, 2 wide around x 4, covers 3 to 5; the test looks at
    // x 1 and 4. The stencil reaches from 0 to 6 and covers both. Its byte @ is 0x40, whose first
    // bit is 0, and a mask paints where it has 0.
    const std::string black = "0 0 0 rg 0 0 0 RG 0 0 2 4 re f 2 w 4 0 m 4 4 l S ",
                      spot = "/ColorSpace<</S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>",
                      shades = "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0]/C1[1 0 0]>>",
                      picture = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace",
                      stencil = "0 0 0 rg q 6 0 0 4 0 0 cm BI /W 1 /H 1 /IM true ID @ EI Q ";
    // The field solid asks for black ink alone. The last two pages name a photograph or a gradient
    // in their resources but never draw it: the name is enough to give black other inks too.
    // Objects 3, 4 and 5 are the grey picture, the RGB picture and the profile, in the order in
    // which they are handed to pdf below.
    const struct {
        const char* what;
        PAGE page;
        bool solid;
    } cases[] = {
        {"alone", {"", black}, true},
        {"by a profile",
         {"/Resources<</ColorSpace<</I[/ICCBased 5 0 R]>>>>",
          "/I cs /I CS 0 0 0 sc 0 0 0 SC 0 0 2 4 re f 2 w 4 0 m 4 4 l S"},
         true},
        {"beside a spot colour", {"/Resources<<" + spot + ">>", black + "/S cs 1 scn 7 0 1 1 re f"}, true},
        {"where colours blend",
         {"/Resources<</ExtGState<</H<</ca 0.5>>>>>>", black + "/H gs 1 0 0 rg 7 0 1 1 re f"},
         true},
        {"a stencil", {"", stencil}, true},
        {"a stencil where colours blend",
         {"/Resources<</ExtGState<</H<</ca 0.5>>>>>>", stencil + "/H gs 1 0 0 rg 7 0 1 1 re f"},
         true},
        {"behind a grey picture",
         {"/Resources<</XObject<</P 3 0 R>>/ColorSpace<</I[/ICCBased 5 0 R]>>>>",
          "1 0 0 rg 7 0 1 1 re f q 1 0 0 1 7 1 cm /P Do Q /I cs /I CS 0 0 0 sc 0 0 0 SC 0 0 2 4 re f 2 w 4 0 m 4 4 l S"},
         true},
        {"beside a photograph", {"/Resources<</XObject<</P 4 0 R>>>>", black}, false},
        {"beside a gradient",
         {"/Resources<</Shading<</G<</ShadingType 2/ColorSpace/DeviceRGB/Coords[6 0 8 0]/Function" + shades + ">>>>>>",
          black},
         false},
    };
    std::vector<PAGE> document;
    for (const auto& c : cases) document.push_back(c.page);
    pagesetup.options2 |= OPTION2_SCREENPRINT;
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf(document, {stream(picture + "/DeviceGray", std::string(1, '\0')),
                                  stream(picture + "/DeviceRGB", std::string(3, '\0')), stream("/N 3", rgb_profile)}),
                   pages),
              1);
    for (std::size_t i = 0; i < std::size(cases); ++i)
        for (const unsigned x : {1u, 4u}) {
            PIXEL inks = pages.at(i).at(x, 1);
            inks.values.resize(4);
            // Compares two truths, so a page whose black should have more inks fails as well when
            // it comes with one.
            EXPECT_EQ(inks == (PIXEL{{0, 0, 0, 255}}), cases[i].solid) << cases[i].what << ": " << inks;
        }
}

// Other pages whose colours blend are drawn in light, where marks are a black like others and come on its film alone.
TEST_F(PdfFilter, putsRegisterMarksOnEachFilm)
{
    // The name All stands for each plate, and black is only its substitute in RGB. If the
    // substitute counted, the mark at x 0 to 2 would look like the black at 3 to 5. The half
    // transparent red at 6 makes the page one whose colours blend.
    const PAGE page{"/Group<</S/Transparency/CS/DeviceRGB>>/Resources<</ExtGState<</H<</ca 0.5>>>>/ColorSpace<</M"
                    "[/Separation/All/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[0 0 0]>>]>>>>",
                    "/M cs 1 scn 0 0 2 4 re f 0 0 0 rg 3 0 2 4 re f /H gs 1 0 0 rg 6 0 2 4 re f"};
    pagesetup.options2 |= OPTION2_SCREENPRINT;
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf({page}), pages), 1);
    EXPECT_EQ(pages[0].at(1, 1), (PIXEL{{255, 255, 255, 255}}));
    EXPECT_EQ(pages[0].at(4, 1), (PIXEL{{0, 0, 0, 255}}));
}

// What was blacked out can't be read. A black page stays even between dark photographs, and so does a grey one on it.
TEST_F(PdfFilter, hidesBlackTextOnBlackAreas)
{
    // In ZapfDingbats, n is a filled square, so the letter has a solid place to look at. The red
    // of blended lies at the right edge, away from both pixels that are compared.
    const std::string
        font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>",
        plain = "/Resources<<" + font + ">>", half = "/Resources<</ExtGState<</H<</ca 0.5>>>>" + font + ">>",
        spot = "/Resources<</ColorSpace<</S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>" + font +
               ">>",
        area = "0 0 0 rg 1 1 6 2 re f ", letter = "BT /F 2 Tf 3 1.1 Td (n) Tj ET ",
        two = "0 0 0 rg 1 1 2 2 re f 4 1 2 2 re f ", blended = "/H gs 1 0 0 rg 7.5 0 0.5 1 re f ";
    // Where a line crosses the text, the letter begins on paper and meets black 0.3 points thick,
    // about 3 rows at 720 dpi. BLACKONBLACK counts them as 1, 2, 3 and leaves the letter alone
    // below its limit, which is 0.5 / 25.4 * 720 + 1 = 15.2, cut to 15.
    const struct {
        const char* what;
        PAGE page;
        // False also for black that is a ground. The slide and the headline are 1900 and 200
        // pixels wide, more than the 180 of the widest letter at 720 dpi, and begin above the
        // areas. So their first row is marked as ground, and what has ground above it becomes
        // ground too, down to the row that is compared.
        bool even;  // the place in the middle is as the area
    } cases[] = {
        {"text", {plain, area + letter}, true},
        {"grey text", {plain, area + "0 g " + letter}, true},
        {"text that is stroked", {plain, area + "0 0 0 RG 0.2 w 2 Tr " + letter}, true},
        {"the like where colours blend", {half, area + "0 0 0 RG 0.2 w 2 Tr " + letter + blended}, true},
        {"grey words drawn as areas", {plain, area + "0 g 3 1.1 1.6 1.2 re f"}, true},
        {"words of a scan", {plain, area + "0 g 1.6 0 0 1.2 3 1.1 cm BI/W 1/H 1/IM true/F/AHx ID 00> EI"}, true},
        {"text that the area doesn't cover", {plain, area + "BT /F 2.6 Tf 2.7 1.15 Td (n) Tj ET "}, true},
        {"a line on which a whole word hangs", {plain, area + "0 0 0 1 k 1.5 1.1 5 0.8 re f"}, true},
        {"text that reaches beyond the area", {plain, "0 0 0 rg 1 1 3 2 re f " + letter}, true},
        {"beside a spot colour", {spot, area + letter + "/S cs 1 scn 0 0 0.5 0.5 re f"}, true},
        {"where colours blend", {half, area + letter + blended}, true},
        {"white text", {plain, area + "1 g " + letter}, false},
        {"text that a line crosses", {plain, "0 0 0 rg 0 1.1 8 0.3 re f 1 2 1 1 re f " + letter}, false},
        {"a dark grey picture in a frame",
         {plain, area + "q 2 0 0 1.5 3 1.1 cm BI/W 40/H 30/CS/G/BPC 8/F/AHx ID " +
                     std::string(std::size_t{2 * 40 * 30}, '0') + "> EI Q"},
         false},
        {"a black page between photographs", {plain, "0 0 0 1 k 0 0 8 4 re f " + two}, false},
        {"a black slide on a sheet", {plain + "/MediaBox[0 0 800 4]", "0 0 0 1 k 0.5 0.5 190 3 re f " + two}, false},
        {"the like where colours blend", {half, "0 g 0 0 8 4 re f " + two + blended}, false},
        {"a headline that sinks into a dark photograph",
         {plain + "/MediaBox[0 0 800 4]", "0 0 0 1 k 3 0 20 3.9 re f 0 0 0 rg 1 0 2 3.4 re f 23 0 2 3.4 re f"},
         false},
    };
    std::vector<PAGE> document;
    for (const auto& c : cases) document.push_back(c.page);
    // Lines of 16 bits take other instances of mark and fill than those of 8, so the pages are
    // drawn at both depths.
    for (const unsigned depth : {0u, unsigned(OPTION3_16BIT)}) {
        pagesetup.options3 = depth;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf(document), pages, 720, 720), 1);
        for (std::size_t i = 0; i < std::size(cases); ++i) {
            // At 10 pixels a point, (15, 15) is in the area, 1.5 points from the left and the top.
            // (36, 27) is at x 3.6 and about 1.25 above the bottom, in the letter or in the black
            // between two areas.
            const PIXEL beside = pages.at(i).at(15, 15), middle = pages[i].at(36, 27);
            // The area must have cyan. Else equal pixels could also mean that area and text both
            // have black ink alone.
            EXPECT_GT(beside.values[0], 99u) << cases[i].what;
            EXPECT_EQ(middle == beside, cases[i].even) << cases[i].what << ": " << middle << "on " << beside;
        }
    }
}

// Where there is no bold font, programs make letters thicker by a line around them.
TEST_F(PdfFilter, printsThickenedBlackTextWithBlackInk)
{
    const std::string resources =
        "/Resources<</ExtGState<</H<</ca 0.5>>>>/ColorSpace<</C[/CalRGB<</WhitePoint[0.95 1 1.09]>>]>>"
        "/Font<</G 3 0 R/F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>";
    const std::string chinese =
        "<</Type/Font/Subtype/Type0/BaseFont/Curly/Encoding/UniGB-UTF16-H/DescendantFonts[<</Type/Font/Subtype"
        "/CIDFontType2/BaseFont/Curly/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>/FontDescriptor"
        "<</Type/FontDescriptor/FontName/Curly/Flags 4/FontBBox[0 0 1000 1000]>>>>]>>";
    // Tr 2 fills the letters and strokes them with a line of one point in the same black. TJ shows
    // two pieces with a shift between them; the second is a quote mark, here a letter and not the
    // operator of that name.
    const std::string black = "0 0 0 rg 0 0 0 RG 1 w ", letters = "BT 2 Tr /F 4 Tf 2 0 Td [(n) 9 (')] TJ ET ",
                      group = "/Group<</S/Transparency/CS/DeviceRGB>>";
    // The field coloured expects magenta somewhere in the row, be it from red or from a black of
    // several inks. Where red is set between q and Q, it is gone again before the text and must
    // not count.
    const struct {
        const char* what;
        PAGE page;
        bool coloured;
    } cases[] = {
        {"text", {resources, black + letters}, false},
        {"in a group", {resources + group, black + letters}, false},
        {"where colours blend", {resources + group, black + letters + "/H gs 1 0 0 rg 7 3 1 1 re f"}, false},
        {"black of a colour space", {resources, black + "/C CS 0 0 0 SC q 1 0 0 RG Q " + letters}, false},
        {"lines after text", {resources, black + letters + "0 1.5 m 2 1.5 l S"}, true},
        {"red around black", {resources, black + letters + "1 0 0 RG " + letters}, true},
        // The newer reader draws this page, and would draw those behind it.
        {"a font that isn't embedded", {resources, black + "BT 2 Tr /G 4 Tf 2 0 Td <6D77> Tj ET"}, false},
    };
    std::vector<PAGE> document;
    for (const auto& c : cases) document.push_back(c.page);
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf(document, {chinese}), pages, 720, 720), 1);
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        unsigned black_ink = 0, coloured = 0;
        // Row 25 is about 1.5 points above the bottom and crosses the letters and the extra line.
        // The half transparent red of one page begins at x 70 and ends at row 10, so it isn't
        // counted.
        for (unsigned x = 0; x < 65; ++x) {
            const PIXEL dot = pages.at(i).at(x, 25);
            black_ink += dot == PIXEL{{0, 0, 0, 255}};
            coloured += dot.values[1] > 0;
        }
        // Asked of each page, coloured or not: a line in other inks must not take the black ink
        // from the text before it.
        EXPECT_GT(black_ink, 10u) << cases[i].what;
        EXPECT_EQ(coloured > 0, cases[i].coloured) << cases[i].what;
    }
}
