// CMYK, RGB and grey, and what mixes them.

#include "filters/pdf/testing/pdf_filter.h"

#include <cmath>
#include <fstream>
#include <lcms2.h>

TEST_F(PdfFilter, keepsCmykValues)
{
    std::vector<DRAWN> pages;
    // At 144 by 72 dpi, 8 by 4 points are 16 by 4 pixels, and the second area begins at pixel 8.
    // It is two points high from the bottom, so it fills rows 2 and 3, as row 0 is the top.
    ASSERT_EQ(draw(pdf({{"", "0.2 0.4 0.6 0.1 k 0 0 4 4 re f 0 0 0 1 k 4 0 4 2 re f"}}), pages, 144, 72), 1);
    ASSERT_EQ(pages.size(), 1u);
    const RIPJOBPAGE& page = pages[0].page;
    EXPECT_EQ(page.width, 16u);
    EXPECT_EQ(page.height, 4u);
    EXPECT_EQ(page.x_resolution, 144);
    EXPECT_EQ(canonicalServerColourspace(page.files[0]), CS_CMYK);
    // 0.2, 0.4 and 0.6 of 255 are 51, 102 and 153, and 0.1 gives 25.5, which is cut to 25. There
    // is no tolerance, since no conversion may touch these inks.
    EXPECT_EQ(pages[0].at(0, 3), (PIXEL{{51, 102, 153, 25}}));
    EXPECT_EQ(pages[0].at(15, 0), (PIXEL{{0, 0, 0, 0}}));
    EXPECT_EQ(pages[0].at(8, 3), (PIXEL{{0, 0, 0, 255}}));
}

// CMYK that has a profile or passes through an RGB group must arrive with the numbers that the
// document gives. Each strip of the page takes another way there.
TEST_F(PdfFilter, keepsCmykThroughProfilesAndGroups)
{
    std::ifstream file("/usr/share/color/icc/ghostscript/ps_cmyk.icc", std::ios::binary);
    const std::string profile{std::istreambuf_iterator<char>(file), {}};
    // Without the profile's bytes the test would say nothing about profiles, so it stops here.
    ASSERT_FALSE(profile.empty());
    const std::string picture(4, '\x40');
    // Written out in full, so each Length has to fit. The form's content has 32 characters up to
    // its f and 7 spaces after it, which makes 39. The three become objects 3, 4 and 5, as the
    // resources name them.
    const std::vector<std::string> objects{
        "<</N 4/Length " + std::to_string(profile.size()) + ">>\nstream\n" + profile + "\nendstream",
        "<</Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace[/ICCBased 3 0 R]/Length 4>>\nstream\n" +
            picture + "\nendstream",
        "<</Type/XObject/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency/CS/DeviceRGB/I true>>/Length 39>>\nstream\n"
        "0.2 0.4 0.6 0.1 k  0 0 8 4 re  f       \nendstream",
    };
    // The profile is there twice: as I, which the content selects, and as DefaultCMYK, which PDF
    // puts in the place of DeviceCMYK. The state G is defined, but the content never selects it.
    const std::string resources =
        "/Resources<</ColorSpace<</I[/ICCBased 3 0 R]/DefaultCMYK[/ICCBased 3 0 R]>>/XObject<</P 4 0 R/F 5 0 R>>"
        "/ExtGState<</G<</ca 0.999>>>>>>";
    std::vector<DRAWN> pages;
    // The form fills the page first and the others cover parts of it: the picture x 0 to 2, the
    // area with a profile 2 to 4, and DefaultCMYK 7 to 8. From 4 to 7 the form still shows, so x 6
    // stands for it.
    ASSERT_EQ(draw(pdf({{resources + "/Group<</S/Transparency/CS/DeviceRGB>>",
                         "/F Do 0 g /DefaultCMYK cs 0.4 0.2 0.2 0 sc 7 0 1 4 re f "
                         "q 2 0 0 4 0 0 cm /P Do Q /I cs 0.2 0.4 0.6 0.2 sc 2 0 2 4 re f"}},
                       objects),
                   pages),
              1);
    EXPECT_EQ(pages[0].at(0, 0), (PIXEL{{64, 64, 64, 64}})) << "picture with a profile";
    EXPECT_EQ(pages[0].at(3, 0), (PIXEL{{51, 102, 153, 51}})) << "area with a profile";
    EXPECT_EQ(pages[0].at(6, 0), (PIXEL{{51, 102, 153, 25}})) << "group that blends in RGB";
    EXPECT_EQ(pages[0].at(7, 0), (PIXEL{{102, 51, 51, 0}})) << "the space that all CMYK has, by its name";
}

// Where something half transparent lies on a page, its colours mix as light does. What is black ink stays so there.
TEST_F(PdfFilter, blendsColoursAsOnAScreen)
{
    // Two ways lead to one colour: 0.4 0.2 0.2, half transparent over yellow 1 1 0, gives 0.7 0.6
    // 0.1, and so does the difference between yellow and 0.3 0.4 0.1. The text comes first, and
    // yellow covers the part of the letter beyond x 4.
    const std::string resources = "/Resources<</ExtGState<</H<</ca 0.5>>/M<</BM/Multiply>>/D<</BM/Difference>>>>"
                                  "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>"
                                  "/XObject<</X 3 0 R/Scan 4 0 R>>>>",
                      rgb = "/Group<</S/Transparency/CS/DeviceRGB>>", cmyk = "/Group<</S/Transparency/CS/DeviceCMYK>>",
                      letter = "BT /F 8 Tf 0 -1 Td (n) Tj ET ", text = "0 0 0 rg " + letter,
                      blended = "q /H gs 0.4 0.2 0.2 rg 4 0 4 4 re f Q ", yellow = "1 1 0 rg 4 0 4 4 re f ",
                      shared = "/Group 5 0 R";
    const std::vector<std::string> objects{
        stream("/Subtype/Form/BBox[0 0 8 4]" + rgb + resources, yellow + blended),
        stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 1/ColorSpace/DeviceGray", std::string(1, '\0')),
        "<</S/Transparency/CS/DeviceRGB>>"};
    // The field as_light asks whether the right half has that mix. Without a group, an area with
    // magenta makes the page mix inks, even an empty one, but black ink alone or a grey doesn't.
    // The last case blends nothing, so its plain yellow is far from the mix.
    const struct {
        const char* what;
        PAGE page;
        bool as_light;
    } cases[] = {
        {"an RGB group", {resources + rgb, text + yellow + blended}, true},
        {"without a group, as browsers write it", {resources, text + yellow + blended}, true},
        {"a group on the page", {resources, text + "/X Do"}, true},
        {"what black ink would make black",
         {resources + rgb, text + yellow + "/D gs 0.3 0.4 0.1 rg 4 0 4 4 re f"},
         true},
        {"a group that mixes inks", {resources + cmyk, text + yellow + blended}, false},
        {"inks without a group", {resources, text + yellow + blended + "0 0.5 0 0 k 0 0 0 0 re f"}, false},
        {"black ink without a group", {resources, yellow + blended + "0 0 0 1 k 0 0 4 4 re f"}, true},
        {"a grey area", {resources, yellow + blended + "0 g 0 0 4 4 re f"}, true},
        {"marked text", {resources, "0 g " + letter + "q 1 1 0 rg /M gs 0 0 4 4 re f Q " + yellow + blended}, true},
        {"text marked in red", {resources, text + "q 1 0 0 rg /M gs 0 0 4 4 re f Q " + yellow + blended}, true},
        {"text marked in blue", {resources, text + "q 0 0 1 rg /M gs 0 0 4 4 re f Q " + yellow + blended}, true},
        {"a marked scan", {resources, "q 4 0 0 4 0 0 cm /Scan Do Q " + yellow + blended}, false},
        {"a group that pages share", {resources + shared, text + yellow + blended}, true},
        {"nothing half transparent in it", {resources + shared, text + yellow}, false},
    };
    for (const unsigned full : {255, 65535}) {
        pagesetup.options3 = full > 255 ? unsigned(OPTION3_16BIT) : 0;
        // Page 0 has the mix as an opaque colour, which goes through the same conversion, so no
        // inks have to be written down here. Case i is therefore on page i + 1.
        std::vector<PAGE> document{{"", "0.7 0.6 0.1 rg 0 0 8 4 re f"}};
        for (const auto& c : cases) document.push_back(c.page);
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf(document, objects), pages), 1);
        const PIXEL wanted = pages.at(0).at(5, 1);
        for (std::size_t i = 0; i < std::size(cases); ++i) {
            const PIXEL mixed = pages.at(i + 1).at(5, 1);
            // The largest gap among the four inks, in steps of 8 bits, so that the limits below
            // fit both depths: 257 of 65535 count as 1.
            double difference = 0;
            for (unsigned ink = 0; ink < 4; ++ink)
                difference =
                    std::max(difference, std::abs(double(mixed.values[ink]) - wanted.values[ink]) * 255 / full);
            // Between 3 and 10 neither kind passes, so a mix that is only roughly right fails in
            // both.
            if (cases[i].as_light) EXPECT_LE(difference, 3) << cases[i].what << ": " << mixed << "for " << wanted;
            else EXPECT_GT(difference, 10) << cases[i].what;
            // Where Difference is used, the text isn't compared. On the other pages the letter
            // must be black ink alone, in whichever way the colours mix.
            if (cases[i].page.content.find("/D gs") != std::string::npos) continue;
            EXPECT_EQ(pages[i + 1].at(1, 1), (PIXEL{{0, 0, 0, full}})) << cases[i].what;
        }
    }
}

// On pages that blend light, Ghostscript says of a group's pixels what lies there, but not in which order.
TEST_F(PdfFilter, hidesBlackTextBelowGroupsAndKeepsItsInkInThem)
{
    // The strip of blended lies along the bottom, in row 3. It makes the page blend light but
    // leaves row 1 alone, where the pixels are taken.
    const std::string
        lost_font = "<</Type/Font/Subtype/Type0/BaseFont/Curly/Encoding/UniGB-UTF16-H/DescendantFonts"
                    "[<</Type/Font/Subtype/CIDFontType2/BaseFont/Curly/CIDSystemInfo"
                    "<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>/FontDescriptor"
                    "<</Type/FontDescriptor/FontName/Curly/Flags 4/FontBBox[0 0 1000 1000]>>>>]>>",
        resources = "/Resources<</ExtGState<</H<</ca 0.5>>>>/XObject<</X 3 0 R>>"
                    "/ColorSpace<</C[/CalRGB<</WhitePoint[0.95 1 1.09]>>]/G[/CalGray<</WhitePoint[0.95 1 1.09]>>]>>"
                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>/L " +
                    lost_font + ">>>>",
        text = "0 0 0 rg BT /F 8 Tf 0 -1 Td (n) Tj ET ", blended = "/H gs 1 0 0 rg 0 0 8 1 re f";
    // Draws a page with something below a group and returns two pixels of it: x 1, where a letter
    // would be, and x 7, beyond it. The group is object 3, which the resources call X.
    const auto drawGroup = [&](const std::string& below, const std::string& group) {
        std::vector<DRAWN> pages;
        draw(pdf({{resources, below + "q /X Do Q " + blended}},
                 {stream("/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency>>" + resources, group)}),
             pages);
        return std::pair(pages.at(0).at(1, 1), pages[0].at(7, 1));
    };
    // A black area in the group covers the whole letter below. If the letter still came through as
    // black ink alone, the two places would differ.
    const auto [hidden, beside] = drawGroup(text, "0 0 0 rg 0 0 8 4 re f");
    EXPECT_EQ(hidden, beside);
    EXPECT_GT(hidden.values[0], 0u) << "the area has all inks";
    // The entries need one type, hence c_str() beside the literals; the loop makes a string of
    // each. Now the letters are in the group, above yellow, and must be black ink alone, whether
    // Tj or the quote shows them and whether their black is RGB, CalRGB or CalGray.
    for (const std::string seen :
         {text.c_str(), "0 0 0 rg BT /F 8 Tf 0 -1 Td (n) ' ET", "/C cs 0 0 0 sc BT /F 8 Tf 0 -1 Td (n) Tj ET",
          "/G cs 0 sc BT /F 8 Tf 0 -1 Td (n) Tj ET",
          "0 0 0 rg BT /L 8 Tf 0 -1 Td <25A0> Tj ET"})  // Ghostscript's newer reader draws it
        EXPECT_EQ(drawGroup("1 1 0 rg 0 0 8 4 re f ", seen).first, (PIXEL{{0, 0, 0, 255}})) << seen;
    // The operator sc takes its numbers in the space that was selected last. If black ink for the
    // text left another space behind, 1 0 0 sc would no longer be the same red, and the area that
    // covers the text would differ from the page without text.
    const std::string black = "/DeviceRGB cs 0 0 0 sc ", red = "1 0 0 sc 0 0 8 4 re f";
    EXPECT_EQ(drawGroup("", black + "BT /F 8 Tf (n) Tj ET " + red), drawGroup("", black + red))
        << "the colour space is still the document's";
}

// Pages that blend light lie beside others in a document.
TEST_F(PdfFilter, printsGreysAsLightOnPagesThatBlend)
{
    const std::string press = "default_cmyk.icc", folder = "/usr/share/color/icc/ghostscript/";
    fs::create_directories("lib/icc");
    fs::copy_file(folder + press, "lib/icc/" + press, fs::copy_options::overwrite_existing);
    pagesetup.press_profile = press;
    // L*a*b* serves as the measure: pixels with quite different inks can be compared by how light
    // they look on this press.
    const cmsHPROFILE from = cmsOpenProfileFromFile((folder + press).c_str(), "r"), to = cmsCreateLab4Profile(nullptr);
    const cmsHTRANSFORM to_lab =
        cmsCreateTransform(from, TYPE_CMYK_8, to, TYPE_Lab_DBL, INTENT_RELATIVE_COLORIMETRIC, 0);
    // Takes the first four values as inks of 8 bits, as TYPE_CMYK_8 wants them, so it suits pages
    // of that depth alone.
    const auto lightness = [&](const PIXEL& pixel) {
        const std::uint8_t inks[] = {std::uint8_t(pixel.values[0]), std::uint8_t(pixel.values[1]),
                                     std::uint8_t(pixel.values[2]), std::uint8_t(pixel.values[3])};
        cmsCIELab lab;
        cmsDoTransform(to_lab, inks, &lab, 1);
        return lab.L;
    };
    const std::string half = "/Group<</S/Transparency/CS/DeviceRGB>>"
                             "/Resources<</ExtGState<</H<</ca 0.5>>>>/XObject<</P 3 0 R/Code 4 0 R>>>>",
                      blended = " /H gs 1 0 0 rg 6 0 2 4 re f";
    // The samples are the greys of the areas: 0xB2 is 178 of 255 or 0.7, 0x80 is 0.5 and 0x05 is
    // 0.02. The second picture has 32 bits in a row, thus 4 bytes for each of its 32 rows, all
    // black.
    const std::vector<std::string> pictures{
        stream("/Subtype/Image/Width 3/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "\xB2\x80\x05"),
        stream("/Subtype/Image/Width 32/Height 32/BitsPerComponent 1/ColorSpace/DeviceGray",
               std::string(4 * 32, '\0'))};
    // Three greys as black ink, as grey areas and as a picture, in strips of two points; 30 % ink
    // is grey 0.7. The fourth drawing is solid black.
    for (const std::string greys : {"0 0 0 0.3 k 0 0 2 4 re f 0 0 0 0.5 k 2 0 2 4 re f 0 0 0 0.98 k 4 0 2 4 re f",
                                    "0.7 g 0 0 2 4 re f 0.5 g 2 0 2 4 re f 0.02 g 4 0 2 4 re f",
                                    "q 6 0 0 4 0 0 cm /P Do Q", "q 6 0 0 4 0 0 cm /Code Do Q"}) {
        SCOPED_TRACE(greys);
        // The pictures of a large page are converted after its areas.
        const std::string large = half + "/MediaBox[0 0 1600 1200]", scale = "200 0 0 200 0 0 cm ";
        std::vector<DRAWN> pages;
        // The pages are pairs: 0 and 2 have the greys alone, 1 and 3 the same greys beside
        // something half transparent.
        ASSERT_EQ(
            draw(pdf({{half, greys}, {half, greys + blended}, {large, scale + greys}, {large, scale + greys + blended}},
                     pictures),
                 pages),
            1);
        const bool code = greys.find("Code") != greys.npos;
        for (const unsigned page : {0, 2}) {
            const unsigned unit = page ? 200 : 1;
            // Here x counts in units of the drawing, which are 200 pixels on the large page. The
            // row is 4 - 1 = 3 on the small page and 1200 - 200 = 1000 on the large one, both in
            // the lowest unit.
            const auto patch = [&](unsigned number, unsigned x) {
                return pages[number].at(x * unit, unsigned(pages[number].lines.size()) - unit);
            };
            // One place in each of the three greys. The two pages may use different inks, so their
            // lightness is compared, to within 1 of 100.
            for (const unsigned x : {1, 3, 5}) EXPECT_NEAR(lightness(patch(page + 1, x)), lightness(patch(page, x)), 1);
            // Of the four drawings, just the solid picture of one bit a pixel must be full black
            // ink alone on the page that blends.
            EXPECT_EQ(patch(page + 1, 3) == (PIXEL{{0, 0, 0, 255}}), code) << "black ink alone";
        }
    }
    cmsDeleteTransform(to_lab);
    cmsCloseProfile(from);
    cmsCloseProfile(to);
}

// Office programs draw a shadow partly as areas, partly as black pictures.
TEST_F(PdfFilter, blendsGreysAsColoursOfTheSameLook)
{
    // The strings greys and colours have the same two looks: black, and 0x50, which is 80 of 255
    // or the 0.3137 of the areas below. They contain zeros, hence the lengths.
    const std::string states = "/ExtGState<</O<</ca 1/BM/Normal/SMask/None>>/H<</ca 0.5>>/M<</BM/Multiply>>"
                               "/S<</SMask<</S/Luminosity/G 8 0 R>>>>>>",
                      group = "/Group<</S/Transparency/CS/DeviceRGB>>",
                      resources = "/Resources<</XObject<</Grey 3 0 R/Colour 4 0 R"
                                  "/GreyGroup 9 0 R/ColourGroup 10 0 R/GreyArea 11 0 R/ColourArea 12 0 R"
                                  "/GreyInk 13 0 R/ColourInk 14 0 R/GreySoft 5 0 R/ColourSoft 6 0 R>>" +
                                  states + ">>",
                      size = "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8", soft = "/SMask 7 0 R",
                      grey = "/ColorSpace/DeviceGray", colour = "/ColorSpace/DeviceRGB", greys{"\0\x50", 2},
                      colours{"\0\0\0\x50\x50\x50", 6}, form = "/Subtype/Form/BBox[0 0 1 1]";
    // The resources rely on this order, from object 3 to 14. A grey is followed by its twin in
    // colour: 3 and 4, 5 and 6, 9 and 10, 11 and 12, 13 and 14. Object 7 is the soft mask of the
    // second pair, and 8 is the form that the state S takes its mask from.
    const std::vector<std::string> objects{
        stream(size + grey, greys),
        stream(size + colour, colours),
        stream(size + grey + soft, greys),
        stream(size + colour + soft, colours),
        stream(size + grey, "\x80\x80"),
        stream("/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency/CS/DeviceGray>>", "0.5 g 0 0 8 4 re f"),
        stream(form + group + resources, "/O gs /Grey Do"),
        stream(form + group + resources, "/O gs /Colour Do"),
        stream(form, "0 g 0 0 0.5 1 re f 0.3137 g 0.5 0 0.5 1 re f"),
        stream(form, "0 0 0 rg 0 0 0.5 1 re f 0.3137 0.3137 0.3137 rg 0.5 0 0.5 1 re f"),
        stream(size + "/ColorSpace/DeviceCMYK", std::string("\0\0\0\xFF\0\0\0\xFF", 8)),
        stream(size + colour, std::string(6, '\0')),
    };
    // The kind is added to Grey and Colour and gives names such as GreySoft. Where blends is true,
    // a grey must look like its twin, else the two must differ. A state that Q or a later O has
    // undone before the drawing doesn't count.
    const struct {
        const char *state, *kind;
        bool blends;
        // Set in one case alone: a tiny picture with a soft mask in the corner, which must not
        // change the opaque grey elsewhere on the page.
        const char* beside = "";
    } cases[] = {{"/H gs", "", true},
                 {"/M gs", "", true},
                 {"/S gs", "", true},
                 {"/O gs", "Soft", true},
                 {"/O gs", "", false, "q 0.01 0 0 0.01 7.9 3.9 cm /GreySoft Do Q"},
                 {"/H gs", "Group", true},
                 {"/O gs", "Group", false},
                 {"/H gs /O gs", "", false},
                 {"q /M gs Q", "", false},
                 {"/H gs", "Area", true},
                 {"/O gs", "Area", false},
                 {"/H gs", "Ink", true},
                 {"/O gs", "Ink", false}};
    std::vector<PAGE> document;
    for (const auto& c : cases) {
        // Scales the unit square to half of the page, at x 0 for the grey and x 4 for its twin.
        // Between q and Q, the state of one can't reach the other.
        const auto place = [&](int x, const char* colours) {
            return std::string("q ") + c.state + " 4 0 0 4 " + std::to_string(x) + " 0 cm /" + colours + c.kind +
                   " Do Q ";
        };
        document.push_back(
            {resources + group, "0.9 0.9 1 rg 0 0 8 4 re f " + place(0, "Grey") + place(4, "Colour") + c.beside});
    }
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf(document, objects), pages), 1);
    for (std::size_t i = 0; i < std::size(cases); ++i)
        for (const unsigned x : {0, 2}) {
            const PIXEL of_grey = pages.at(i).at(x, 1), of_colour = pages[i].at(x + 4, 1);
            double difference = 0;
            for (unsigned ink = 0; ink < 4; ++ink)
                difference = std::max(difference, std::abs(double(of_grey.values[ink]) - of_colour.values[ink]));
            EXPECT_EQ(difference <= 6, cases[i].blends)
                << cases[i].state << ' ' << cases[i].kind << ", " << x << ": " << of_grey << "for " << of_colour;
        }
}

// Asks lcms for the inks and expects the filter to come within 3 of them, for two RGB profiles in
// turn.
TEST_F(PdfFilter, convertsRgbThroughTheProfilesOfThePageSetup)
{
    const std::string folder = "/usr/share/color/icc/ghostscript/";
    fs::create_directories("lib/icc");
    // The prefix keeps the copies apart from the default_cmyk.icc that another test puts into the
    // same folder.
    for (const char* name : {"default_cmyk.icc", "default_rgb.icc", "a98.icc"})
        fs::copy_file(folder + name, std::string("lib/icc/pdf_") + name, fs::copy_options::overwrite_existing);
    pagesetup.press_profile = "pdf_default_cmyk.icc";
    // Intent 1 is relative colorimetric, as in the transform below. The two have to agree.
    pagesetup.intent_rgb = 1;
    std::vector<PIXEL> greens;
    for (const std::string name : {"default_rgb.icc", "a98.icc"}) {
        pagesetup.rgb_profile = "pdf_" + name;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf({{"", "0 0.8 0.2 rg 0 0 8 4 re f"}}), pages), 1);
        greens.push_back(pages[0].at(0, 0));

        const cmsHPROFILE from = cmsOpenProfileFromFile((folder + name).c_str(), "r"),
                          to = cmsOpenProfileFromFile((folder + "default_cmyk.icc").c_str(), "r");
        const cmsHTRANSFORM transform =
            cmsCreateTransform(from, TYPE_RGB_8, to, TYPE_CMYK_8, INTENT_RELATIVE_COLORIMETRIC, 0);
        // The green of the page in 8 bits: 0.8 * 255 = 204 and 0.2 * 255 = 51.
        const std::uint8_t rgb[] = {0, 204, 51};
        std::uint8_t cmyk[4];
        cmsDoTransform(transform, rgb, cmyk, 1);
        for (unsigned ink = 0; ink < 4; ++ink)
            EXPECT_NEAR(greens.back().values[ink], cmyk[ink], 3) << name << ", ink " << ink;
        cmsDeleteTransform(transform);
        cmsCloseProfile(from);
        cmsCloseProfile(to);
    }
    // If the RGB profile were ignored, both rounds would give the same inks.
    EXPECT_NE(greens[0], greens[1]);
}

// Ghostscript converts areas one by one, pictures by lines, and groups by planes; its devices ask for 8 or 16 bits.
TEST_F(PdfFilter, givesAnRgbColourTheSameInksHoweverItIsDrawn)
{
    // 0x21, 0xCB and 0x7E are 33, 203 and 126, which are 0.129412, 0.796078 and 0.494118 of 255,
    // the colour of the area. The second pixel is white.
    const std::vector<std::string> objects{
        "<</Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Length 6>>\nstream\n\x21\xCB\x7E\xFF\xFF\xFF\nendstream",
        "[/Separation/Unused/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]"};
    const std::string drawing = "/G gs 0.129412 0.796078 0.494118 rg 0 0 2 4 re f q 4 0 0 4 2 0 cm /P Do Q";
    const std::string picture = "/Resources<</XObject<</P 3 0 R>>", opaque = "/ExtGState<</G<<>>>>>>";
    // The resources differ: an empty state, a separation that nothing is drawn with, and Darken in
    // an RGB group. On white paper none of them changes the colour, so the inks have to agree.
    const std::vector<PAGE> document{
        {picture + opaque, drawing},
        {picture + "/ColorSpace<</S 4 0 R>>" + opaque, drawing},
        {picture + "/ExtGState<</G<</BM/Darken>>>>>>/Group<</S/Transparency/CS/DeviceRGB>>", drawing},
    };
    // One step of 8 bits is 65535 / 255 = 257 at 16 bits, so the limits grow with the scale.
    for (const unsigned scale : {1, 257}) {
        pagesetup.options3 = scale > 1 ? unsigned(OPTION3_16BIT) : 0;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf(document, objects), pages), 1);
        const PIXEL area = pages[0].at(0, 0);
        // The first area is the measure for the rest, so it must be there itself, with a good deal
        // of cyan.
        EXPECT_GT(area.values[0], 100 * scale);
        for (const DRAWN& page : pages)
            for (unsigned ink = 0; ink < 4; ++ink) {
                EXPECT_NEAR(page.at(0, 0).values[ink], area.values[ink], scale) << "page " << page.page.page_number;
                // The picture begins at x 2 and has 2 pixels for each sample: x 3 has the colour
                // and x 5 the white, which must be free of ink without tolerance.
                EXPECT_NEAR(page.at(3, 0).values[ink], area.values[ink], scale) << "page " << page.page.page_number;
                EXPECT_EQ(page.at(5, 0).values[ink], 0u) << "white, page " << page.page.page_number;
            }
    }
}

TEST_F(PdfFilter, keepsRgbAndGreyValuesForPrintersWithoutColourInks)
{
    // Works as the content of a PDF page and, with the words that the program below defines, as
    // PostScript too.
    const std::string green_grey_black = "0 1 0.2 rg 0 0 2 4 re f 0.4 g 2 0 2 4 re f 0 g 4 0 2 4 re f ";
    const std::string document =
        pdf({{"/Group<</S/Transparency/CS/DeviceRGB>>/Resources<</ExtGState<</G<</BM/Darken>>>>>>",
              "/G gs " + green_grey_black + "1 1 1 1 k 6 0 2 4 re f"},
             {"/Resources<</ColorSpace<</S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>>>",
              "/S cs 1 scn 0 0 8 4 re f"}});
    // Here re is rectfill, which paints at once, so f has nothing left to do and is empty.
    const std::string program =
        "%!PS\n<</PageSize[8 4]>>setpagedevice/rg{setrgbcolor}def/g{setgray}def/re{rectfill}def/f{}def " +
        green_grey_black + "1 1 1 1 setcmykcolor 6 0 2 4 re showpage";
    // The file is a reference, so the loop can tell by its address which of the two strings it
    // has.
    const struct {
        SERVER_COLOURSPACE printer;
        unsigned options3;
        const std::string& file;
    } cases[] = {{CS_RGB, 0, document}, {CS_BLACK, OPTION3_16BIT, document}, {CS_GREY, OPTION3_16BIT, program}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.printer);
        pagesetup.colourspace = c.printer;
        pagesetup.options3 = c.options3;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1);
        ASSERT_EQ(canonicalServerColourspace(pages.at(0).page.files[0]), CS_RGB);
        const double level = pages[0].page.bits[0] == 16 ? 257 : 1;
        // One row for each strip: 0.2 and 0.4 of 255 are 51 and 102, and four full inks become
        // plain black.
        const unsigned wanted[4][3] = {{0, 255, 51}, {102, 102, 102}, {0, 0, 0}, {0, 0, 0}};
        for (unsigned patch = 0; patch < 4; ++patch)
            for (unsigned i = 0; i < 3; ++i)
                EXPECT_NEAR(pages[0].at(2 * patch, 1).values[i] / level, wanted[patch][i], 2) << patch;
        if (&c.file == &document) {
            EXPECT_EQ(canonicalServerColourspace(pages.at(1).page.files[0]), CS_RGB) << "a spot colour's stand-in";
        }
    }
}

TEST_F(PdfFilter, simulatesOverprintingInLight)
{
    // With OPM 1, an ink of 0 leaves what lies below, so cyan over yellow becomes green. With OPM
    // 0, as in E, it removes the yellow although overprinting is on.
    const std::string overprint = "/Resources<</ExtGState<</O<</OP true/op true/OPM 1>>/E<</op true/OPM 0>>>>"
                                  "/ColorSpace<</S[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1"
                                  "/C0[0 0 0 0]/C1[0 0.2 0.8 0]>>]>>>>",
                      yellow = "0 0 1 0 k 0 0 8 4 re f ", group = "/Group<</S/Transparency/CS/DeviceRGB>>";
    const struct {
        const char *what, *over_yellow;
        bool green;  // else what is drawn alone
    } cases[] = {
        {"cyan", "/O gs 1 0 0 0 k 0 0 8 4 re f", true},
        {"cyan as a line", "/O gs 1 0 0 0 K 8 w 0 2 m 8 2 l S", true},
        {"cyan that takes the place of others", "/E gs 1 0 0 0 k 0 0 8 4 re f", false},
        {"cyan without the state", "1 0 0 0 k 0 0 8 4 re f", false},
        {"cyan behind it", "q /O gs 0 0 0 0 k 0 0 8 4 re f Q 1 0 0 0 k 0 0 8 4 re f", false},
        {"light", "/O gs 1 0 0 0 k 0 0 0 0 re f 0 1 0.2 rg 0 0 8 4 re f", false},
        {"black", "/O gs 0 g 0 0 8 4 re f", false},
        {"black ink", "/O gs 0 0 0 1 k 0 0 8 4 re f", false},
        {"black with another ink", "/O gs 0.4 0 0 1 k 0 0 8 4 re f", false},
    };
    pagesetup.colourspace = CS_RGB;
    std::vector<PAGE> document;
    // Two pages for each case, over yellow and alone, so case i is on pages 2 * i and 2 * i + 1.
    for (const auto& c : cases)
        for (const std::string& below : {yellow, std::string()})
            document.push_back({overprint + group, below + c.over_yellow});
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf(document), pages), 1);
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const PIXEL over = pages.at(2 * i).at(4, 1), alone = pages.at(2 * i + 1).at(4, 1);
        // Where nothing overprints, the yellow below must leave no trace, and both pages are
        // equal.
        EXPECT_EQ(over == alone, !cases[i].green) << cases[i].what << ": " << over;
        if (!cases[i].green) continue;
        // Green as light: cyan takes the red and yellow much of the blue.
        EXPECT_LT(over.values[0], 60u) << cases[i].what;
        EXPECT_GT(over.values[1], 120u) << cases[i].what;
        EXPECT_LT(over.values[2], 120u) << cases[i].what;
    }
    // The 5 is the place of the case "light" in the table and has to move with it.
    EXPECT_EQ(pages[2 * 5].at(4, 1), (PIXEL{{0, 255, 51}})) << "beside inks, light keeps its colours";
}

// Alone, Ghostscript drops text that overprints and blends, and the area or the line where both are drawn at once.
TEST_F(PdfFilter, losesNothingThatOverprints)
{
    // At 720 dpi a point is 10 pixels. The operator B fills x 2 to 5 and strokes the edge with a
    // line one point wide, which at the left covers pixels 15 to 25. The state O overprints in
    // fills but not in lines, L the other way round, and B in both.
    const std::string
        resources =
            "/Resources<</ExtGState<</O<</OP false/op true/OPM 1>>/L<</OP true/op false/OPM 1>>/B<</OP true/op true/OPM 1>>"
            "/H<</op true/ca 0.5>>>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>",
        ground = "0.4 0.2 0.2 0 k 0 0 8 4 re f 0 0 0 1 k ", letter = "/F 4 Tf 2 0.6 Td (n) Tj ET",
        white_line = "0 0 0 0 K 1 w ", area = "2 1 3 2 re B";
    const struct {
        const char *what, *group;
        std::string drawing;
        bool white_line;
    } cases[] = {
        {"text", "", "/O gs BT " + letter, false},
        {"half transparent text", "/Group<</S/Transparency/CS/DeviceRGB>>", "/H gs BT " + letter, false},
        {"text in a line", "", "/O gs " + white_line + "2 Tr BT " + letter, true},
        {"an area in a line", "", "/O gs " + white_line + area, true},
        {"an area in a line that overprints", "", "/L gs 0 1 0 0 K " + area, false},
        {"text in a line, where both overprint", "", "/B gs 0 1 0 0 K 1 w 2 Tr BT " + letter, false},
        {"a picture in the drawing itself", "", "/O gs 3 0 0 2 2 1 cm BI/W 1/H 1/CS/G/BPC 8/F/AHx ID 00> EI", false},
    };
    std::vector<PAGE> document;
    for (const auto& c : cases) document.push_back({resources + c.group, ground + c.drawing});
    for (const SERVER_COLOURSPACE printer : {CS_CMYK, CS_RGB, CS_GREY}) {
        pagesetup.colourspace = printer;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf(document), pages, 720, 720), 1);
        const PIXEL paper = printer == CS_CMYK ? PIXEL{{0, 0, 0, 0}} : PIXEL{{255, 255, 255}};
        for (std::size_t i = 0; i < std::size(cases); ++i) {
            SCOPED_TRACE(testing::Message() << cases[i].what << ", printer " << printer);
            // Darkness in the same direction for inks and light: the black ink, or what the first
            // light lacks of 255.
            const auto black = [&](unsigned x) {
                const PIXEL pixel = pages.at(i).at(x, 20);
                return printer == CS_CMYK ? pixel.values[3] : 255 - pixel.values[0];
            };
            // In row 20, x 35 lies in the letter or area and x 3 on the ground alone. If the
            // drawing were lost, both would be alike; 30 is low enough for half transparent text.
            EXPECT_GT(black(35), black(3) + 30) << "it is darker than its ground";
            // Pixel 21 lies in the line around the letter or area. Where that line is white and
            // doesn't overprint, it must clear the ground down to paper.
            EXPECT_EQ(pages[i].at(21, 20) == paper, cases[i].white_line);
        }
    }
}
