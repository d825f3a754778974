// Plates of spot colours.

#include "filters/pdf/testing/pdf_filter.h"

// Pages with a spot alternate with pages without, so plates have to come and go within one job.
TEST_F(PdfFilter, givesSpotColoursPlatesOfTheirOwn)
{
    // #20 is PDF's way to write a space in a name, hence "PANTONE Red" below. Gold is defined but
    // not painted with, and the count of five colours shows that it gets no plate. 3 0 R and 4 0 R
    // are the two entries of objects, as pdf() numbers extras from 3.
    const std::string spots =
        "/Resources<</ColorSpace<</S[/Separation/PANTONE#20Red 3 0 R 4 0 R]/Unused[/Separation/Gold 3 0 R 4 0 R]>>"
        "/ExtGState<</O<</OP true/op true/OPM 1>>/T<</ca 0.5>>>>>>";
    const std::vector<std::string> objects{"/DeviceCMYK",
                                           "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 0.8 0]>>"};
    // cyan, and half of it under a spot that overprints
    const std::string drawing = "1 0 0 0 k 0 0 8 4 re f /O gs /S cs 0.5 scn 0 0 4 4 re f";
    for (const unsigned bits : {8, 16}) {
        pagesetup.options3 = bits == 16 ? unsigned(OPTION3_16BIT) : 0;
        const unsigned full = bits == 16 ? 65535 : 255;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf({{"", "0 0 0 1 k 0 0 4 4 re f"},
                            {spots, drawing},
                            {"", "0 1 0 0 k 0 0 4 4 re f"},
                            {spots, "/S cs 1 scn 0 0 8 4 re f /T gs 0 1 0 0 k 4 0 4 4 re f"}},
                           objects),
                       pages),
                  1);
        ASSERT_EQ(pages.size(), 4u);
        // The half transparent magenta touches just the right half of this page, so the left must
        // keep a full spot and no process ink.
        EXPECT_EQ(pages[3].at(0, 0), (PIXEL{{0, 0, 0, 0, full}})) << "beside something transparent";
        EXPECT_EQ(canonicalServerColourspace(pages[0].page.files[0]), CS_CMYK);
        EXPECT_EQ(pages[0].at(0, 0), (PIXEL{{0, 0, 0, full}}));
        EXPECT_EQ(pages[2].at(0, 0), (PIXEL{{0, full, 0, 0}}));

        const RIPJOBPAGE& page = pages[1].page;
        EXPECT_EQ(canonicalServerColourspace(page.files[0]), CS_SEPARATIONS);
        EXPECT_EQ(page.page_number, 2u);
        ASSERT_EQ(page.colours.size(), 5u);
        EXPECT_EQ(page.colours[3].band_type, BAND_BLACK);
        EXPECT_EQ(page.colours[4].name, "PANTONE Red");
        EXPECT_EQ(page.colours[4].channel, unsigned(SEP_EXTRA));
        // C1 of the tint function in bytes: 1 is 255 and 0.8 is 204.
        EXPECT_EQ(page.colours[4].device, (std::array<std::uint16_t, 4>{0, 0, 255, 204}));
        const PIXEL pixel = pages[1].at(0, 0);
        ASSERT_EQ(pixel.values.size(), 5u);
        // Cyan stays full below the spot because that overprints; otherwise it would be knocked
        // out to 0. The half tint may be one 8-bit level off, which is 257 at 16 bits.
        EXPECT_EQ(pixel.values[0], full);
        EXPECT_EQ(pixel.values[1], 0u);
        EXPECT_NEAR(pixel.values[4], full / 2., full / 255.);
        EXPECT_EQ(pages[1].at(7, 0), (PIXEL{{full, 0, 0, 0, 0}}));
    }
}

// Channels that a program has named after lights, and a gradient's mixture of a spot colour with black.
TEST_F(PdfFilter, drawsMixturesInTheirOwnColourUnlessThePrinterHasAnInkOfThem)
{
    const std::string lights = "/L[/DeviceN[/Red/Green/Blue]/DeviceRGB 3 0 R]",
                      mixture = "/M[/DeviceN[/Black/Gold]/DeviceCMYK 4 0 R]",
                      gold = "/S[/Separation/Gold[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -128 127]>>]"
                             "<</FunctionType 2/Domain[0 1]/N 1/C0[100 0 0]/C1[65 70 80]>>]";
    const auto function = [](const char* domain, const char* range, const char* program) {
        return stream("/FunctionType 4/Domain[" + std::string(domain) + "]/Range[" + range + ']', program);
    };
    // Objects 3 to 5. The empty program hands the lights on as RGB. The second drops black and
    // multiplies gold, so 0 of black and 1 of gold give 0.2, 0.4, 0.6 and 0, in bytes 51, 102, 153
    // and 0. The form sets no colour of its own.
    const std::vector<std::string> objects{
        function("0 1 0 1 0 1", "0 1 0 1 0 1", "{}"),
        function("0 1 0 1", "0 1 0 1 0 1 0 1", "{exch pop dup 0.2 mul exch dup 0.4 mul exch dup 0.6 mul exch 0 mul}"),
        stream("/Type/XObject/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency/CS/DeviceCMYK>>", "6 0 2 4 re f")};
    const std::string drawing = "/Blend gs /L cs 0 0 1 sc 0 0 2 4 re f /M cs 0 1 sc 2 0 2 4 re f";
    const auto page = [](const std::string& spaces, const std::string& content) {
        return PAGE{"/Resources<</ColorSpace<<" + spaces +
                        ">>/XObject<</Group 5 0 R>>/ExtGState<</Blend<</BM/Multiply>>>>>>",
                    content};
    };
    const std::string document =
        pdf({page(lights + mixture, drawing),
             page(lights + mixture + gold, drawing + " /S cs 1 sc 4 0 2 4 re f 0 1 0 0 k /Group Do")},
            objects);
    // The first page has gold in the mixture alone, so it gets a plate just when the printer has
    // that ink; the second also paints with gold itself and has the plate in both cases. The
    // printer's "gold" must match "Gold" in spite of the small letter.
    const struct {
        const char* what;
        std::vector<CMYKCOLOUR> device_spots;
        std::size_t plates[2];  // beside the process inks
        PIXEL mixture;          // on the second page
    } cases[] = {
        {"no ink of the printer", {}, {0, 1}, {{51, 102, 153, 0, 0}}},
        {"one", {{.name = "gold", .band_type = BAND_METALLIC}}, {1, 1}, {{0, 0, 0, 0, 255}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        pagesetup.device_spots = c.device_spots;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(document, pages), 1);
        for (std::size_t i = 0; i < 2; ++i) {
            const PIXEL blue = pages.at(i).at(0, 0);
            EXPECT_EQ(blue.values.size(), 4 + c.plates[i]);
            EXPECT_GT(blue.values[0] + blue.values[1], 300u) << "cyan and magenta";
            EXPECT_LT(blue.values[2], 60u);
        }
        EXPECT_EQ(pages[1].at(2, 0), c.mixture);
        EXPECT_EQ(pages[1].at(4, 0).values.back(), 255u);
        EXPECT_EQ(pages[1].at(6, 0), (PIXEL{{0, 255, 0, 0, 0}})) << "a group takes the colour from outside";
        const CMYKCOLOUR& spot = pages[1].page.colours.at(4);
        EXPECT_EQ(spot.name, "Gold");
        EXPECT_TRUE(spot.flags & COLOUR_LAB);
        EXPECT_EQ((std::array{spot.L, spot.a, spot.b}), (std::array{65., 70., 80.}));
    }
}

// Beside a mixture, Ghostscript is told the names of all.
TEST_F(PdfFilter, drawsAnyNumberOfSpotsWithLongNames)
{
    const std::string to_cmyk = "/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0.3 0.8 0]>>]";
    std::string spaces = "/M[/DeviceN[/Black/Gold]/DeviceCMYK 3 0 R]", drawing = "/M cs 1 0 scn 0 0 8 4 re f ";
    for (char colour = 'a'; colour < 'a' + 20; ++colour) {
        spaces += std::string("/") + colour + "[/Separation/" + std::string(99, colour) + to_cmyk;
        drawing += std::string("/") + colour + " cs 1 scn 0 0 1 4 re f ";
    }
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf({{"/Resources<</ColorSpace<<" + spaces + ">>>>", drawing}},
                       {stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]", "{pop 0 0 0 4 -1 roll}")}),
                   pages),
              1);
    // The spots are painted over each other without overprint, so the last one alone is left here,
    // and it has the last plate. The count of 24 leaves none for Gold, which occurs in the mixture
    // alone.
    const PIXEL last = pages.at(0).at(0, 1);
    ASSERT_EQ(last.values.size(), 4u + 20);
    EXPECT_EQ(last.values.back(), 255u);
}

// Something half transparent in an RGB group makes Ghostscript crash unless it is told the number of plates.
TEST_F(PdfFilter, drawsSpotsBesideGroupsThatBlendLight)
{
    const std::string rgb = "/Group<</S/Transparency/CS/DeviceRGB/I true>>",
                      resources =
                          "/Resources<</ColorSpace<</S[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]"
                          "/N 1/C0[0 0 0 0]/C1[0 0.3 0.8 0]>>]>>/ExtGState<</H<</ca 0.5>>>>/XObject<</G 3 0 R>>>>",
                      gold = "/S cs 1 scn 0 0 200 400 re f ";
    // The first page is itself an RGB group; the second is not, but draws the form at half
    // strength. There the red is halved twice, outside and within the form, so a quarter of it
    // remains, and the bound of 30 below leaves room for that.
    const std::string document =
        pdf({{resources + rgb + "/MediaBox[0 0 400 400]", gold + "/G Do"},
             {resources + "/MediaBox[0 0 400 400]", gold + "/H gs /G Do"}},
            {stream("/Subtype/Form/BBox[0 0 400 400]" + rgb + resources, "/H gs 1 0 0 rg 300 0 100 400 re f")});
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(document, pages), 1);
    ASSERT_EQ(pages.size(), 2u);
    for (const DRAWN& page : pages) {
        EXPECT_EQ(page.at(100, 300), (PIXEL{{0, 0, 0, 0, 255}}));
        EXPECT_GT(page.at(350, 300).values[1], 30u);
    }
}

// Where Ghostscript itself doesn't look for spot colours before it draws a page.
TEST_F(PdfFilter, drawsThePlatesOfSpotsWhereverTheyAreNamed)
{
    const std::string gold = "/ColorSpace<</S[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]"
                             "/C1[0 0.3 0.8 0]>>]>>",
                      area = "/S cs 1 scn 0 0 4 4 re f", rest = "0 1 0 0 k 4 0 4 4 re f ";
    std::string inherited = pdf({{"", rest + area}});
    // 11 is the length of "/Type/Pages", so the resources land within the page tree's dictionary.
    // The catalogue has /Type/Catalog/Pages and isn't found by this search.
    inherited.insert(inherited.find("/Type/Pages") + 11, "/Resources<<" + gold + ">>");
    // The pages' own dictionaries don't define the spot. The letter is drawn at size 1 with an
    // identity matrix, so its units are points, and d0 lets it set colours itself. For the button,
    // /AS picks the state On, and flag 4 lets it print.
    const struct {
        const char* what;
        std::string file;
    } cases[] = {
        {"in the page tree", inherited},
        {"in a font's letters",
         pdf({{"/Resources<</Font<</F 3 0 R>>>>", rest + "BT /F 1 Tf (A) Tj ET"}},
             {"<</Type/Font/Subtype/Type3/FontBBox[0 0 8 4]/FontMatrix[1 0 0 1 0 0]/FirstChar 65/LastChar 65/Widths[8]"
              "/Encoding<</Differences[65/A]>>/CharProcs<</A 4 0 R>>/Resources<<" +
                  gold + ">>>>",
              stream("", "8 0 d0 " + area)})},
        {"in a state of a button",
         pdf({{"/Annots[<</Type/Annot/Subtype/Widget/FT/Btn/T(a)/F 4/Rect[0 0 8 4]/AS/On/AP<</N<</On 3 0 R>>>>>>]",
               rest}},
             {stream("/Subtype/Form/BBox[0 0 8 4]/Resources<<" + gold + ">>", area)})},
    };
    // A printer of RGB must get the same five plates for such a page.
    for (const SERVER_COLOURSPACE printer : {CS_CMYK, CS_RGB}) {
        pagesetup.colourspace = printer;
        pagesetup.device_spots = {{.name = "Gold", .band_type = BAND_METALLIC}};
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            std::vector<DRAWN> pages;
            ASSERT_EQ(draw(c.file, pages), 1);
            ASSERT_EQ(pages.at(0).page.colours.size(), 5u);
            for (unsigned y = 0; y < 4; ++y) {
                EXPECT_EQ(pages[0].at(1, y), (PIXEL{{0, 0, 0, 0, 255}}));
                EXPECT_EQ(pages[0].at(6, y), (PIXEL{{0, 255, 0, 0, 0}}));
            }
        }
    }
}

// A signature on every page of a letter, of which only the second has a spot colour.
TEST_F(PdfFilter, multipliesLineArtBesideSpots)
{
    // Left open, so that the second page can add its colour space before the dictionary is closed.
    const std::string resources = "/Resources<</XObject<</P 3 0 R>>/ExtGState<</M<</BM/Multiply>>>>",
                      gold = "/ColorSpace<</S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>",
                      signature = "/M gs q 8 0 0 4 0 0 cm /P Do Q";
    std::vector<DRAWN> pages;
    ASSERT_EQ(
        draw(pdf({{resources + ">>", signature}, {resources + gold + ">>", "/S cs 1 scn 0 0 8 1 re f " + signature}},
                 {stream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 1/ColorSpace/DeviceGray", "\x40")}),
             pages, 720, 720),
        1);
    // The image's byte 0x40 holds the samples 0 and 1, black and white, each stretched over 40
    // pixels. So x = 10 is black, and x = 70 is white, which changes nothing when multiplied. The
    // strip of gold, 10 pixels high, doesn't reach this row.
    EXPECT_EQ(pages.at(1).at(10, 10), (PIXEL{{0, 0, 0, 255, 0}}));
    EXPECT_EQ(pages[1].at(70, 10), (PIXEL{{0, 0, 0, 0, 0}}));
}

// Black letters on a black area can't be seen, but the varnish that overprints them must survive.
// The letter n of ZapfDingbats is a filled square, so a pixel inside it is easy to hit.
TEST_F(PdfFilter, keepsVarnishOnBlackLettersThatAreHidden)
{
    const std::string resources =
        "/Resources<</ColorSpace<</S[/Separation/Varnish/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>"
        "/ExtGState<</O<</op true>>>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>";
    const std::string letter = "BT /F 2 Tf 3 1.1 Td (n) Tj ET ";
    std::vector<DRAWN> pages;
    ASSERT_EQ(
        draw(pdf({{resources, "0 0 0 rg 1 1 6 2 re f " + letter + "/O gs /S cs 1 scn " + letter}}), pages, 720, 720),
        1);
    // Inside the black area, which starts at 10 pixels, but left of the letter, which starts at
    // 30. Once the varnish is set to 0 in the copy, both pixels must have the same process inks.
    const PIXEL beside = pages.at(0).at(15, 15);
    PIXEL letters = pages[0].at(36, 27);
    EXPECT_EQ(letters.values.at(4), 255u);
    letters.values[4] = 0;
    EXPECT_EQ(letters, beside);
}

// Their lines would overprint as their areas do.
TEST_F(PdfFilter, drawsLettersOfWhiteLinesBesideSpots)
{
    const std::string resources =
        "/Resources<</ColorSpace<</S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>"
        "/ExtGState<</O<</OP false/op true/OPM 1>>/H<</ca 0.5>>>>"
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>";
    std::vector<DRAWN> pages;
    // The small square of gold gives the page its fifth plate. 1 Tr strokes the letter without
    // filling it, in the white of K, and OP false makes strokes knock out what lies below. If op,
    // which is for fills, were applied to them, zero inks under OPM 1 would leave the background
    // as it was.
    ASSERT_EQ(draw(pdf({{resources, "0.4 0.2 0.2 0 k 0 0 8 4 re f /S cs 1 scn 0 0 1 1 re f "
                                    "/O gs 0 0 0 1 k 0 0 0 0 K 1 w "
                                    "1 Tr BT /F 4 Tf 2 0.6 Td (n) Tj ET"}}),
                   pages, 720, 720),
              1);
    // This pixel is on the outline, 10 pixels wide; the next one is inside the square and keeps
    // the background, 0.4 and 0.2 of 255.
    EXPECT_EQ(pages.at(0).at(21, 20), (PIXEL{{0, 0, 0, 0, 0}}));
    EXPECT_EQ(pages[0].at(35, 20), (PIXEL{{102, 51, 51, 0, 0}}));
}
