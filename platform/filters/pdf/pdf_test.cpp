// Draws small files whose values are known.

#include "filters/common/filter_test.h"

#include "kxlib/colour/lists.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/system/start.h"
#include "tests/support/jpeg.h"
#include "tests/support/small_disk.h"

#include <cmath>
#include <fstream>
#include <lcms2.h>
#include <numeric>
#include <sys/stat.h>
#include <thread>

namespace {

class PdfFilter : public FILTERTEST {
protected:
    PdfFilter() : FILTERTEST("pdf.so") { pagesetup.colourspace = CS_CMYK; }
    ~PdfFilter() override { limitGhostscript(usual.ghostscript_memory_limit, usual.ghostscript_time_limit); }

    static void limitGhostscript(unsigned megabytes, unsigned seconds)
    {
        auto& variables = const_cast<SERVERVARIABLES&>(*KXGetVariables());
        variables.ghostscript_memory_limit = megabytes;
        variables.ghostscript_time_limit = seconds;
    }
    const SERVERVARIABLES usual{};
};

std::string stream(const std::string& dictionary, const std::string& data)
{
    return "<<" + dictionary + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

std::string fromHex(std::string_view digits)
{
    std::string bytes;
    for (; digits.size() > 1; digits.remove_prefix(2))
        bytes += char(std::stoi(std::string(digits.substr(0, 2)), nullptr, 16));
    return bytes;
}

// Objects 1 and 2 are catalogue and page tree; `extra` begins with object 3, then come the pages and their contents.
struct PAGE {
    std::string attributes, content;
};
std::string pdf(const std::vector<PAGE>& pages, const std::vector<std::string>& extra = {})
{
    std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", ""};
    objects.insert(objects.end(), extra.begin(), extra.end());
    std::string kids;
    for (const PAGE& page : pages) {
        const std::string number = std::to_string(objects.size() + 1), content = std::to_string(objects.size() + 2);
        kids += number + " 0 R ";
        objects.push_back("<</Type/Page/Parent 2 0 R" + page.attributes + "/Contents " + content + " 0 R>>");
        objects.push_back("<</Length " + std::to_string(page.content.size()) + ">>\nstream\n" + page.content +
                          "\nendstream");
    }
    objects[1] = "<</Type/Pages/Count " + std::to_string(pages.size()) + "/MediaBox[0 0 8 4]/Kids[" + kids + "]>>";
    std::string file = "%PDF-1.6\n", table;
    for (std::size_t i = 0; i < objects.size(); ++i) {
        char entry[32];
        std::snprintf(entry, sizeof entry, "%010zu 00000 n \n", file.size());
        table += entry;
        file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const std::string count = std::to_string(objects.size() + 1), place = std::to_string(file.size());
    return file + "xref\n0 " + count + "\n0000000000 65535 f \n" + table + "trailer\n<</Size " + count +
           "/Root 1 0 R>>\nstartxref\n" + place + "\n%%EOF\n";
}

}  // namespace

TEST_F(PdfFilter, keepsCmykValues)
{
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf({{"", "0.2 0.4 0.6 0.1 k 0 0 4 4 re f 0 0 0 1 k 4 0 4 2 re f"}}), pages, 144, 72), 1);
    ASSERT_EQ(pages.size(), 1u);
    const RIPJOBPAGE& page = pages[0].page;
    EXPECT_EQ(page.width, 16u);
    EXPECT_EQ(page.height, 4u);
    EXPECT_EQ(page.x_resolution, 144);
    EXPECT_EQ(canonicalServerColourspace(page.files[0]), CS_CMYK);
    EXPECT_EQ(pages[0].at(0, 3), (PIXEL{{51, 102, 153, 25}}));
    EXPECT_EQ(pages[0].at(15, 0), (PIXEL{{0, 0, 0, 0}}));
    EXPECT_EQ(pages[0].at(8, 3), (PIXEL{{0, 0, 0, 255}}));
}

TEST_F(PdfFilter, givesSpotColoursPlatesOfTheirOwn)
{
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
        EXPECT_EQ(page.colours[4].device, (std::array<std::uint16_t, 4>{0, 0, 255, 204}));
        const PIXEL pixel = pages[1].at(0, 0);
        ASSERT_EQ(pixel.values.size(), 5u);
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

// The darkest that a grey or black printer has is its black ink. One with RGB inks takes black ink alone for the dark
// grey of a press, unless it is asked to retain it.
TEST_F(PdfFilter, takesBlackInkAloneForThePrintersBlack)
{
    const std::string document = pdf({{"/Resources<</XObject<</P 3 0 R>>>>",
                                       "0 0 0 1 k 0 0 2 4 re f 0 0 0 0.4 k 2 0 2 4 re f q 2 0 0 4 4 0 cm /P Do Q"}},
                                     {stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceCMYK",
                                             std::string("\0\0\0\xff", 4))});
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
            EXPECT_EQ(text, (PIXEL{{0, 0, 0}}));
            EXPECT_EQ(tint, (PIXEL{{153, 153, 153}}));
        } else {
            EXPECT_GT(text.values[0], 20u);
        }
    }
}

TEST_F(PdfFilter, drawsThePagesAskedForInTheirOwnShape)
{
    const std::vector<PAGE> document{
        {"/CropBox[2 0 8 4]", "1 0 0 0 k 2 0 1 4 re f"},            // the left column of what is seen
        {"/CropBox[2 0 8 4]/Rotate 90", "1 0 0 0 k 2 0 1 4 re f"},  // turned clockwise: the top line
        {"/UserUnit 2", "1 0 0 0 k 0 0 8 4 re f"},
        {"", ""},
    };
    const struct {
        const char* what;
        unsigned flags2, range;
        std::vector<unsigned> numbers;
    } cases[] = {
        {"all", 0, 3, {1, 2, 3, 4}},
        {"one", JOB2_PAGE_RANGE, 2, {2}},
        {"some", JOB2_PAGE_RANGE, (2 << 16) + 3, {2, 3}},
        {"to the end", JOB2_PAGE_RANGE, (3 << 16) + 0xFFFF, {3, 4}},
        {"behind the end", JOB2_PAGE_RANGE, (7 << 16) + 0xFFFF, {}},
    };
    for (const auto& c : cases) {
        job.flags2 = c.flags2;
        job.input_pages = {RIPJOBPAGE{.page_number = c.range}};
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(pdf(document), pages), 1) << c.what;
        std::vector<unsigned> numbers;
        for (const DRAWN& one : pages) numbers.push_back(one.page.page_number);
        EXPECT_EQ(numbers, c.numbers) << c.what;
        if (numbers.size() == 4) {
            EXPECT_EQ(pages[0].page.width, 6u);
            EXPECT_EQ(pages[0].at(0, 2), (PIXEL{{255, 0, 0, 0}}));
            EXPECT_EQ(pages[0].at(1, 2), (PIXEL{{0, 0, 0, 0}}));
            EXPECT_EQ(pages[1].page.width, 4u);
            EXPECT_EQ(pages[1].page.height, 6u);
            EXPECT_EQ(pages[1].at(3, 0), (PIXEL{{255, 0, 0, 0}}));
            EXPECT_EQ(pages[1].at(3, 1), (PIXEL{{0, 0, 0, 0}}));
            EXPECT_EQ(pages[2].page.width, 16u);
        }
    }
}

TEST_F(PdfFilter, keepsCmykThroughProfilesAndGroups)
{
    std::ifstream file("/usr/share/color/icc/ghostscript/ps_cmyk.icc", std::ios::binary);
    const std::string profile{std::istreambuf_iterator<char>(file), {}};
    ASSERT_FALSE(profile.empty());
    const std::string picture(4, '\x40');
    const std::vector<std::string> objects{
        "<</N 4/Length " + std::to_string(profile.size()) + ">>\nstream\n" + profile + "\nendstream",
        "<</Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace[/ICCBased 3 0 R]/Length 4>>\nstream\n" +
            picture + "\nendstream",
        "<</Type/XObject/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency/CS/DeviceRGB/I true>>/Length 39>>\nstream\n"
        "0.2 0.4 0.6 0.1 k  0 0 8 4 re  f       \nendstream",
    };
    const std::string resources =
        "/Resources<</ColorSpace<</I[/ICCBased 3 0 R]>>/XObject<</P 4 0 R/F 5 0 R>>/ExtGState<</G<</ca 0.999>>>>>>";
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf({{resources + "/Group<</S/Transparency/CS/DeviceRGB>>",
                         "/F Do q 2 0 0 4 0 0 cm /P Do Q /I cs 0.2 0.4 0.6 0.2 sc 2 0 2 4 re f"}},
                       objects),
                   pages),
              1);
    EXPECT_EQ(pages[0].at(0, 0), (PIXEL{{64, 64, 64, 64}})) << "picture with a profile";
    EXPECT_EQ(pages[0].at(3, 0), (PIXEL{{51, 102, 153, 51}})) << "area with a profile";
    EXPECT_EQ(pages[0].at(6, 0), (PIXEL{{51, 102, 153, 25}})) << "group that blends in RGB";
}

// Where something half transparent lies on a page, its colours mix as light does. Black text keeps its one ink there.
TEST_F(PdfFilter, blendsColoursAsOnAScreen)
{
    const std::string resources = "/Resources<</ExtGState<</H<</ca 0.5>>/D<</BM/Difference>>>>"
                                  "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>/XObject<</X 3 0 R>>>>",
                      rgb = "/Group<</S/Transparency/CS/DeviceRGB>>", cmyk = "/Group<</S/Transparency/CS/DeviceCMYK>>",
                      text = "0 0 0 rg BT /F 8 Tf 0 -1 Td (n) Tj ET ",
                      blended = "q /H gs 0.4 0.2 0.2 rg 4 0 4 4 re f Q ", yellow = "1 1 0 rg 4 0 4 4 re f ";
    const std::string group = stream("/Subtype/Form/BBox[0 0 8 4]" + rgb + resources, yellow + blended);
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
        {"inks without a group", {resources, text + yellow + blended + "0 0 0 0.5 k 0 0 0 0 re f"}, false},
    };
    for (const unsigned full : {255, 65535}) {
        pagesetup.options3 = full > 255 ? unsigned(OPTION3_16BIT) : 0;
        std::vector<PAGE> document{{"", "0.7 0.6 0.1 rg 0 0 8 4 re f"}};
        for (const auto& c : cases) document.push_back(c.page);
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf(document, {group}), pages), 1);
        const PIXEL wanted = pages.at(0).at(5, 1);
        for (std::size_t i = 0; i < std::size(cases); ++i) {
            const PIXEL mixed = pages.at(i + 1).at(5, 1);
            double difference = 0;
            for (unsigned ink = 0; ink < 4; ++ink)
                difference =
                    std::max(difference, std::abs(double(mixed.values[ink]) - wanted.values[ink]) * 255 / full);
            if (cases[i].as_light) EXPECT_LE(difference, 3) << cases[i].what << ": " << mixed << "for " << wanted;
            else EXPECT_GT(difference, 10) << cases[i].what;
            if (cases[i].page.content.find("/D gs") != std::string::npos) continue;
            EXPECT_EQ(pages[i + 1].at(1, 1), (PIXEL{{0, 0, 0, full}})) << cases[i].what;
        }
    }
}

TEST_F(PdfFilter, convertsRgbThroughTheProfilesOfThePageSetup)
{
    const std::string folder = "/usr/share/color/icc/ghostscript/";
    fs::create_directories("lib/icc");
    for (const char* name : {"default_cmyk.icc", "default_rgb.icc", "a98.icc"})
        fs::copy_file(folder + name, std::string("lib/icc/pdf_") + name, fs::copy_options::overwrite_existing);
    pagesetup.press_profile = "pdf_default_cmyk.icc";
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
        const std::uint8_t rgb[] = {0, 204, 51};
        std::uint8_t cmyk[4];
        cmsDoTransform(transform, rgb, cmyk, 1);
        for (unsigned ink = 0; ink < 4; ++ink)
            EXPECT_NEAR(greens.back().values[ink], cmyk[ink], 3) << name << ", ink " << ink;
        cmsDeleteTransform(transform);
        cmsCloseProfile(from);
        cmsCloseProfile(to);
    }
    EXPECT_NE(greens[0], greens[1]);
}

// Ghostscript converts areas one by one, pictures by lines, and groups by planes; its devices ask for 8 or 16 bits.
TEST_F(PdfFilter, givesAnRgbColourTheSameInksHoweverItIsDrawn)
{
    const std::vector<std::string> objects{
        "<</Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Length 6>>\nstream\n\x21\xCB\x7E\xFF\xFF\xFF\nendstream",
        "[/Separation/Unused/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]"};
    const std::string drawing = "/G gs 0.129412 0.796078 0.494118 rg 0 0 2 4 re f q 4 0 0 4 2 0 cm /P Do Q";
    const std::string picture = "/Resources<</XObject<</P 3 0 R>>", opaque = "/ExtGState<</G<<>>>>>>";
    const std::vector<PAGE> document{
        {picture + opaque, drawing},
        {picture + "/ColorSpace<</S 4 0 R>>" + opaque, drawing},
        {picture + "/ExtGState<</G<</BM/Darken>>>>>>/Group<</S/Transparency/CS/DeviceRGB>>", drawing},
    };
    for (const unsigned scale : {1, 257}) {
        pagesetup.options3 = scale > 1 ? unsigned(OPTION3_16BIT) : 0;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf(document, objects), pages), 1);
        const PIXEL area = pages[0].at(0, 0);
        EXPECT_GT(area.values[0], 100 * scale);
        for (const DRAWN& page : pages)
            for (unsigned ink = 0; ink < 4; ++ink) {
                EXPECT_NEAR(page.at(0, 0).values[ink], area.values[ink], scale) << "page " << page.page.page_number;
                EXPECT_NEAR(page.at(3, 0).values[ink], area.values[ink], scale) << "page " << page.page.page_number;
                EXPECT_EQ(page.at(5, 0).values[ink], 0u) << "white, page " << page.page.page_number;
            }
    }
}

TEST_F(PdfFilter, keepsRgbAndGreyValuesForPrintersWithoutColourInks)
{
    const std::string green_grey_black = "0 1 0.2 rg 0 0 2 4 re f 0.4 g 2 0 2 4 re f 0 g 4 0 2 4 re f ";
    const std::string document =
        pdf({{"/Group<</S/Transparency/CS/DeviceRGB>>/Resources<</ExtGState<</G<</BM/Darken>>>>>>",
              "/G gs " + green_grey_black + "1 1 1 1 k 6 0 2 4 re f"},
             {"/Resources<</ColorSpace<</S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>>>",
              "/S cs 1 scn 0 0 8 4 re f"}});
    const std::string program =
        "%!PS\n<</PageSize[8 4]>>setpagedevice/rg{setrgbcolor}def/g{setgray}def/re{rectfill}def/f{}def " +
        green_grey_black + "1 1 1 1 setcmykcolor 6 0 2 4 re showpage";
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
        const unsigned wanted[4][3] = {{0, 255, 51}, {102, 102, 102}, {0, 0, 0}, {0, 0, 0}};
        for (unsigned patch = 0; patch < 4; ++patch)
            for (unsigned i = 0; i < 3; ++i)
                EXPECT_NEAR(pages[0].at(2 * patch, 1).values[i] / level, wanted[patch][i], 2) << patch;
        if (&c.file == &document) {
            EXPECT_EQ(canonicalServerColourspace(pages.at(1).page.files[0]), CS_RGB) << "a spot colour's stand-in";
        }
    }
}

TEST_F(PdfFilter, printsBlackWithBlackInkAndLeavesPaperWhite)
{
    const std::string spaces =
        "/Resources<</ColorSpace<</L[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -128 127]>>]"
        "/S[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]>>>>";
    const std::string plain = spaces.substr(0, spaces.find("/S[")) + ">>>>";
    const std::string drawing =
        "0 g 0 0 2 4 re f 0.4 g 2 0 2 4 re f /L cs 100 0 0 sc 4 0 2 4 re f 50 0 0 sc 6 0 2 4 re f";
    for (const auto& [intent, full] : {std::pair(0u, 255u), std::pair(1u, 65535u), std::pair(2u, 255u)}) {
        pagesetup.intent_rgb = intent;
        pagesetup.options3 = full > 255 ? unsigned(OPTION3_16BIT) : 0;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf({{plain, drawing}, {spaces, drawing}}), pages), 1);
        for (const DRAWN& page : pages) {
            SCOPED_TRACE(testing::Message() << "intent " << intent << ", page " << page.page.page_number);
            const auto inks = [&](unsigned x) {
                PIXEL pixel = page.at(x, 1);
                pixel.values.resize(4);
                return pixel;
            };
            EXPECT_EQ(inks(0), (PIXEL{{0, 0, 0, full}}));
            EXPECT_NEAR(inks(2).values[3], full * 0.6, full / 255.);
            EXPECT_EQ(inks(4), (PIXEL{{0, 0, 0, 0}}));
            EXPECT_GT(inks(6).values[0], 0u) << "a grey of L*a*b* is a colour like any other";
        }
    }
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
    const std::string square = " 6 0 2 4 re f BT /F 8 Tf 0 -1 Td (n) Tj ET";  // the letter is one too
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
                PIXEL text = page.at(2, 1), area = page.at(7, 1);
                text.values.resize(4);
                area.values.resize(4);
                const unsigned sum = std::accumulate(area.values.begin(), area.values.end(), 0u);
                if (printer == CS_CMYK) {
                    EXPECT_EQ(text, (PIXEL{{0, 0, 0, 255}}));
                    EXPECT_GT(sum, 255u);
                    EXPECT_LT(sum, 4 * 240u);
                } else {
                    EXPECT_EQ(text, area);
                    EXPECT_EQ(sum, page.page.page_number == 1 ? 4 * 255u : 0u);
                }
            }
        }
    }
}

// Where there is no bold font, programs make letters thicker by a line around them.
TEST_F(PdfFilter, printsThickenedBlackTextWithBlackInk)
{
    const std::string resources =
        "/Resources<</ExtGState<</H<</ca 0.5>>>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>";
    const std::string text = "0 0 0 rg 0 0 0 RG 1 w BT 2 Tr /F 4 Tf 2 0 Td (n) Tj ET ",
                      red = "1 0 0 RG BT /F 4 Tf 2 0 Td (n) Tj ET ", group = "/Group<</S/Transparency/CS/DeviceRGB>>";
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf({{resources, text},
                        {resources + group, text},
                        {resources + group, text + "/H gs 1 0 0 rg 7 3 1 1 re f"},
                        {resources, text + red}}),
                   pages, 720, 720),
              1);
    for (const DRAWN& page : pages) {
        unsigned black = 0, coloured = 0;
        for (unsigned x = 0; x < 65; ++x) {
            const PIXEL dot = page.at(x, 25);
            black += dot == PIXEL{{0, 0, 0, 255}};
            coloured += dot.values[1] > 0;
        }
        EXPECT_GT(black, 10u);
        EXPECT_EQ(coloured > 0, page.page.page_number == 4) << "page " << page.page.page_number;
    }
}

TEST_F(PdfFilter, letsThroughMasksWhatTheySay)
{
    const std::vector<double> shares{0.04, 0.25, 0.54, 0.96};
    std::vector<std::string> masks;
    std::string states, drawing = "0.4 g 4 0 4 4 re f ";
    for (const double share : shares) {
        const std::string number = std::to_string(masks.size());
        states += "/M" + number + "<</SMask<</S/Luminosity/G " + std::to_string(masks.size() + 3) + " 0 R>>>>";
        drawing += "q /M" + number + " gs 1 0 0 0 k " + number + " 0 1 4 re f Q ";
        masks.push_back(stream("/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency/CS/DeviceGray>>",
                               std::to_string(share) + " g 0 0 8 4 re f"));
    }
    const std::string states_of_page = "/Resources<</ExtGState<<" + states + ">>>>";
    for (const SERVER_COLOURSPACE printer : {CS_CMYK, CS_RGB}) {
        SCOPED_TRACE(printer);
        pagesetup.colourspace = printer;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf({{states_of_page, drawing}, {"", "1 0 0 0 k 0 0 8 4 re f"}}, masks), pages), 1);
        const double paper = printer == CS_RGB ? 255 : 0, cyan = pages[1].at(0, 0).values[0];
        for (unsigned x = 0; x < shares.size(); ++x)
            EXPECT_NEAR(pages[0].at(x, 0).values[0], paper + shares[x] * (cyan - paper), 2) << shares[x];
        EXPECT_EQ(pages[0].at(6, 0), printer == CS_RGB ? (PIXEL{{102, 102, 102}}) : (PIXEL{{0, 0, 0, 153}}));
    }
}

// Browsers write the blurred shadow of a text as letters with masks or little opacity.
TEST_F(PdfFilter, drawsSoftLetters)
{
    const std::string mask =
        stream("/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency/CS/DeviceGray>>", "0.4 g 0 0 8 4 re f");
    const std::vector<std::string> font{
        "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 8 4]/FirstChar 65/LastChar 65/Widths[8]"
        "/Encoding<</Differences[65/a]>>/CharProcs<</a 4 0 R>>/Resources<</ExtGState<</M<</SMask<</S/Luminosity/G 5 0 R>>>>/O<</ca 0.4>>>>>>>>",
        stream("", "8 0 0 0 8 4 d1 q /M gs 0 0 4 4 re f Q /O gs 4 0 4 4 re f"), mask};
    for (const SERVER_COLOURSPACE printer : {CS_CMYK, CS_RGB}) {
        pagesetup.colourspace = printer;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf({{"/Resources<</Font<</F 3 0 R>>>>", "BT /F 1 Tf (A) Tj ET"}}, font), pages), 1);
        for (const unsigned x : {1, 6})
            EXPECT_NEAR(pages[0].at(x, 2).values.back(), printer == CS_RGB ? 153 : 102, 2) << x;
    }
}

// Concentric rings, as browsers write them.
TEST_F(PdfFilter, drawsGradientsThatRepeatThemselves)
{
    const std::string rings = stream("/FunctionType 4/Domain[-4 4 -2 2]/Range[0 1]",
                                     "{dup mul exch dup mul add sqrt dup truncate sub .5 le {0} {1} ifelse}");
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf({{"/Resources<</Pattern<</P<</PatternType 2/Matrix[1 0 0 1 4 2]/Shading<</ShadingType 1"
                         "/ColorSpace/DeviceGray/Domain[-4 4 -2 2]/Function 3 0 R>>>>>>>>",
                         "/Pattern cs /P scn 0 0 8 4 re f"}},
                       {rings}),
                   pages, 720, 720),
              1);
    for (unsigned y = 0; y < 40; ++y)
        for (unsigned x = 0; x < 80; ++x) {
            const double radius = std::hypot(x - 39.5, y - 19.5) / 10, from_ring = std::fmod(radius, 0.5);
            if (from_ring < 0.15 || from_ring > 0.35) continue;  // near a border
            const unsigned black = std::fmod(radius, 1) < 0.5 ? 255 : 0;
            ASSERT_EQ(pages[0].at(x, y).values[3], black) << x << ", " << y;
        }
}

TEST_F(PdfFilter, simulatesOverprintingInLight)
{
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
    };
    pagesetup.colourspace = CS_RGB;
    std::vector<PAGE> document;
    for (const auto& c : cases)
        for (const std::string& below : {yellow, std::string()})
            document.push_back({overprint + group, below + c.over_yellow});
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf(document), pages), 1);
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const PIXEL over = pages.at(2 * i).at(4, 1), alone = pages.at(2 * i + 1).at(4, 1);
        EXPECT_EQ(over == alone, !cases[i].green) << cases[i].what << ": " << over;
        if (!cases[i].green) continue;
        EXPECT_LT(over.values[0], 60u) << cases[i].what;
        EXPECT_GT(over.values[1], 120u) << cases[i].what;
        EXPECT_LT(over.values[2], 120u) << cases[i].what;
    }
    EXPECT_EQ(pages[2 * 5].at(4, 1), (PIXEL{{0, 255, 51}})) << "beside inks, light keeps its colours";
}

TEST_F(PdfFilter, drawsPostScript)
{
    const std::string two =
        "<</PageSize[8 4]>>setpagedevice 0.2 0.4 0.6 0.1 setcmykcolor 0 0 8 4 rectfill showpage "
        "<</PageSize[6 4]>>setpagedevice [/Separation(Gold)/DeviceCMYK{0 exch dup 0}]setcolorspace 1 setcolor 0 0 8 4 rectfill showpage\n";
    const std::string size_at_end =
        "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: (atend)\n%%HiResBoundingBox: (atend)\n%%EndComments\n"
        "0.2 0.4 0.6 0.1 setcmykcolor 10 10 36 18 rectfill\n%%Trailer\n%%BoundingBox: 10 10 15 12\n%%EOF\n";
    ASSERT_LT(size_at_end.size(), 256u);
    const struct {
        const char* what;
        std::string file;
        unsigned type;
        std::size_t pages;
        unsigned width;
    } cases[] = {
        {"plain", "%!PS\n" + two, 51, 2, 8},
        {"from a printer port", "\x1B%-12345X@PJL JOB\n@PJL ENTER LANGUAGE=POSTSCRIPT\n%!PS\n" + two + "\x1B%-12345X",
         51, 2, 8},
        {"picture",
         "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 10 15 12\n0.2 0.4 0.6 0.1 setcmykcolor 10 10 36 18 rectfill\n", 52,
         1, 5},
        {"picture with its size at the end", size_at_end, 52, 1, 5},
        {"picture with its size at the end, and a preview",
         std::string("\xC5\xD0\xD3\xC6\x0C\0\0\0", 8) + char(size_at_end.size()) + std::string(3, '\0') + size_at_end +
             "II*preview",
         52, 1, 5},
        {"picture behind blank lines",
         "\r\n\r\n%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 10 15 12\n0.2 0.4 0.6 0.1 setcmykcolor 10 10 36 18 "
         "rectfill\n",
         52, 1, 5},
        {"picture that names spots",
         "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 10 10 15 12\n%%DocumentCustomColors: (Gold)\n%%EndComments\n"
         "0.2 0.4 0.6 0.1 setcmykcolor 10 10 1 2 rectfill\n",
         52, 1, 5},
    };
    for (const auto& c : cases) {
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(job.type, c.type) << c.what;
        ASSERT_EQ(pages.size(), c.pages) << c.what;
        EXPECT_EQ(pages[0].page.width, c.width) << c.what;
        PIXEL corner = pages[0].at(0, 0);
        corner.values.resize(4);
        EXPECT_EQ(corner, (PIXEL{{51, 102, 153, 25}})) << c.what;
        if (c.pages == 2) {
            EXPECT_EQ(pages[1].page.colours.at(4).name, "Gold") << c.what;
            EXPECT_EQ(pages[1].at(0, 0), (PIXEL{{0, 0, 0, 0, 255}})) << c.what;
        }
    }
}

TEST_F(PdfFilter, failsWithGhostscriptsOwnWords)
{
    const std::string whole =
        pdf({{"", "0 0 0 1 k 0 0 4 4 re f"}, {"", "0 0 0 1 k 0 0 4 4 re f " + std::string(6000, ' ')}});
    const std::string locked = whole.substr(0, whole.rfind("/Root")) + "/Encrypt<</Filter/Standard/V 1/R 2/P -4/O<" +
                               std::string(64, '4') + ">/U<" + std::string(64, '5') + ">>>/ID[<00><00>]" +
                               whole.substr(whole.rfind("/Root"));
    const auto pictureOf = [](const std::string& filter, const std::string& data, const std::string& bits = "8") {
        return pdf({{"", ""}, {"/Resources<</XObject<</P 3 0 R>>>>", "8 0 0 4 0 0 cm /P Do"}, {"", ""}},
                   {stream("/Subtype/Image/Width 64/Height 64/ColorSpace/DeviceGray/BitsPerComponent " + bits +
                               "/Filter/" + filter,
                           data)});
    };
    // A page of 64 x 64 dots, and a region of it that is packed like a fax, all white.
    const std::string size("\0\0\0\x40\0\0\0\x40", 8);
    const std::string jbig2 = std::string("\0\0\0\0\x30\0\1\0\0\0\x13", 11) + size + std::string(11, '\0') +
                              std::string("\0\0\0\1\x26\0\1\0\0\0\x1A", 11) + size + std::string(9, '\0') + '\1' +
                              std::string(8, '\xFF');
    const auto junkUnder = [&](const std::string& filter) { return pictureOf(filter, "junkjunkjunk"); };
    const std::string jpeg = texturedJpeg(64);
    // Stored, not packed, and with a wrong checksum. The second picture's data have a hole from their middle on.
    const auto stored = [](const std::string& data) {
        const char low = char(data.size()), high = char(data.size() >> 8);
        return std::string("\x78\x01\x01") + low + high + char(~low) + char(~high) + data + "sum.";
    };
    const std::string dots(64 * 64, 'x');
    std::string holed = stored(dots.substr(0, 64 * 32));
    holed[2] = 0;  // further data follow
    holed.resize(64 * 64, '\0');
    const auto drawingOf = [&](const std::string& data) {
        return pdf({{"/Resources<</XObject<</P 3 0 R>>>>", "/P Do"}},
                   {stream("/Subtype/Form/BBox[0 0 8 4]/Filter/FlateDecode", stored(data))});
    };
    const auto withGradient = [](const std::string& more) {
        return pdf({{"/Resources<</Shading<</S<</ShadingType 2/ColorSpace/DeviceGray" + more + ">>>>>>", "/S sh"}});
    };
    const auto curly = [](const std::string& ordering, const std::string& file) {
        return std::vector<std::string>{
            "<</Type/Font/Subtype/Type0/BaseFont/Curly/Encoding/Identity-H/DescendantFonts[4 0 R]>>",
            "<</Type/Font/Subtype/CIDFontType2/BaseFont/Curly/CIDSystemInfo<</Registry(Adobe)/Ordering(" + ordering +
                ")/Supplement 0>>/FontDescriptor 5 0 R>>",
            "<</Type/FontDescriptor/FontName/Curly/Flags 4/FontBBox[0 0 1000 1000]/ItalicAngle 0/Ascent 800"
            "/Descent -200/CapHeight 700/StemV 80" +
                file + ">>",
            stream("", "no font")};
    };
    const auto compositeText = [&](const std::string& ordering, const std::string& file, const std::string& mode = "") {
        return pdf({{"/Resources<</Font<</F 3 0 R>>>>", "BT " + mode + " /F 4 Tf <00240025> Tj ET"}},
                   curly(ordering, file));
    };
    std::string unordered = compositeText("Identity", "");
    unordered.replace(unordered.find("Identity-H"), 10, "Anything-H");
    const std::string scan =
        pdf({{"/Resources<</Font<</F 3 0 R>>>>", "BT 3 Tr /F 4 Tf <00240025> Tj ET"},
             {"/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>>>", "BT /F 4 Tf (a) Tj ET"}},
            curly("Identity", ""));
    const struct {
        const char* what;
        std::string file;
        int result;
        std::size_t pages;
        const char* message;
    } cases[] = {
        {"a piece is lost", whole.substr(0, whole.size() - 3000) + "\n%%EOF\n", -1, 1, "Page drawing error"},
        {"cut", whole.substr(0, whole.size() - 3000), -3, 0, "the end of the file is missing"},
        {"only the last mark is missing", whole.substr(0, whole.size() - 6), 1, 2, ""},
        {"repaired", whole.substr(0, whole.rfind("startxref")) + "startxref\n7\n%%EOF\n", 1, 2, ""},
        {"no JPEG", junkUnder("DCTDecode"), -1, 1, "A picture can't be decoded"},
        {"no JPEG 2000", junkUnder("JPXDecode"), -1, 1, "A picture can't be decoded"},
        {"no JBIG2", junkUnder("JBIG2Decode"), -1, 1, "A picture can't be decoded"},
        {"a picture without its last rows", pictureOf("ASCIIHexDecode", std::string(2 * 64 * 50, '7') + '>'), -1, 1,
         "A picture can't be decoded"},
        {"a JPEG that is cut", pictureOf("DCTDecode", jpeg.substr(0, jpeg.size() / 2)), -1, 1, "A picture is damaged"},
        {"a whole JBIG2 picture", pictureOf("JBIG2Decode", jbig2, "1"), 1, 3, ""},
        {"a JBIG2 picture that is cut", pictureOf("JBIG2Decode", jbig2.substr(0, jbig2.size() - 4), "1"), -1, 1,
         "are damaged"},
        {"a picture with a hole in its data", pictureOf("FlateDecode", holed), -1, 1, "A picture can't be decoded"},
        {"a whole picture with a wrong checksum", pictureOf("FlateDecode", stored(dots)), 1, 3, ""},
        {"a drawing with a wrong checksum", drawingOf("0 0 4 4 re f"), 1, 1, ""},
        {"a drawing that is wrong itself", drawingOf("0 0 4 4 rere f"), -1, 0, "are damaged"},
        {"an empty drawing that is said to be packed",
         pdf({{"/Resources<</XObject<</P 3 0 R>>>>", "/P Do"}},
             {stream("/Subtype/Form/BBox[0 0 8 4]/Filter/FlateDecode", "")}),
         1, 1, ""},
        {"a JPEG without its last mark", pictureOf("DCTDecode", jpeg.substr(0, jpeg.size() - 2)), 1, 3, ""},
        {"a gradient without a function", withGradient("/Coords[0 0 8 0]"), -1, 0,
         "A gradient or picture can't be drawn"},
        {"a picture that isn't in the file", pdf({{"/Resources<</XObject<</P 99 0 R>>>>", "8 0 0 4 0 0 cm /P Do"}}), -1,
         0, "A gradient or picture can't be drawn"},
        {"a whole gradient", withGradient("/Coords[0 0 8 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>"), 1, 1, ""},
        {"numbers without their font", compositeText("Identity", ""), -1, 0,
         "The font Curly is not embedded, and no other"},
        {"invisible numbers without their font", compositeText("Identity", "", "3 Tr"), 1, 1, ""},
        {"invisible numbers without their font, beside a font of the same name", scan, 1, 2, ""},
        {"letters with a damaged part of their font",
         pdf({{"/Resources<</Font<</F 3 0 R>>>>", "BT /F 4 Tf (a) Tj ET"}},
             {"<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Curly/FirstChar 97/LastChar 97/Widths[600]/FontDescriptor 4 0 R>>",
              "<</Type/FontDescriptor/FontName/ABCDEF+Curly/Flags 4/FontBBox[0 0 1000 1000]/FontFile2 5 0 R>>",
              stream("", "no font")}),
         -1, 0, "The font ABCDEF+Curly is damaged"},
        {"numbers with a damaged font", compositeText("Identity", "/FontFile2 6 0 R"), -1, 0,
         "The font Curly is damaged"},
        {"Japanese without its font", compositeText("Japan1", ""), 1, 1, ""},
        {"numbers in an unknown order", unordered, -1, 0, "The font F is damaged, and no other"},
        {"without its last lines", whole.substr(0, whole.rfind("startxref")), 1, 2, ""},
        {"nothing in it", "%PDF-1.4\nnothing\n%%EOF", -1, 0, "**** Error"},
        {"locked", locked, -3, 0, "requires a password"},
        {"mistake", "%!PS\n<</PageSize[8 4]>>setpagedevice showpage hello\n", -1, 1, "/undefined in hello"},
        {"mistake after much talk", "%!PS\n9999{(talk)=}repeat hello\n", -1, 0, "/undefined in hello"},
        {"reads a file", "%!PS\n(/etc/passwd)(r)file showpage\n", -1, 0, "/invalidfileaccess"},
        {"a size that no page has", pdf({{"/MediaBox[0 0 1e9 1e9]", ""}}), -1, 0, "No page can be drawn in this size"},
        {"another kind of file", "hello", -2, 0, ""},
    };
    unsigned number = 1000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.file, pages), c.result) << c.what;
        EXPECT_EQ(pages.size(), c.pages) << c.what;
        const std::string messages = errorsOfJob(number);
        EXPECT_NE(messages.find(c.message), std::string::npos) << c.what << ": " << messages;
    }
}

TEST_F(PdfFilter, writesChineseJapaneseAndKoreanWithoutTheirFonts)
{
    const struct {
        const char *ordering, *encoding, *letter;  // the letter is one of the country's own
    } cases[] = {{"Japan1", "UniJIS-UTF16-H", "30DD"},
                 {"Japan1", "UniJIS-UTF16-H", "FF7E"},  // of half the width
                 {"Korea1", "UniKS-UTF16-H", "D3EC"},
                 {"GB1", "UniGB-UTF16-H", "6D77"},
                 {"CNS1", "UniCNS-UTF16-H", "6D77"}};
    for (const auto& c : cases) {
        const std::vector<std::string> font{
            std::string("<</Type/Font/Subtype/Type0/BaseFont/Curly/DescendantFonts[4 0 R]/Encoding/") + c.encoding +
                ">>",
            std::string("<</Type/Font/Subtype/CIDFontType2/BaseFont/Curly/FontDescriptor 5 0 R/CIDSystemInfo"
                        "<</Registry(Adobe)/Supplement 2/Ordering(") +
                c.ordering + ")>>>>",
            "<</Type/FontDescriptor/FontName/Curly/Flags 4/FontBBox[0 0 1000 1000]>>"};
        std::vector<PAGE> letters;
        for (const std::string letter : {c.letter, "0041", "0037"})
            letters.push_back({"/Resources<</Font<</F 3 0 R>>>>", "BT /F 4 Tf <" + letter + "> Tj ET"});
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf(letters, font), pages, 720, 720), 1);
        for (const DRAWN& page : pages) {
            unsigned ink = 0;
            for (unsigned x = 0; x < 40; ++x) ink += page.at(x, 25).values[3];
            EXPECT_GT(ink, 0u) << c.ordering << ", letter " << page.page.page_number;
        }
    }
}

// Programs embed a font for its special characters, and leave out the ordinary one of the same name. And some embed
// fonts that only Ghostscript's older reader understands.
TEST_F(PdfFilter, writesWithEmbeddedCompositeFonts)
{
    std::ifstream file("/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf", std::ios::binary);
    std::string font{std::istreambuf_iterator<char>(file), {}};
    ASSERT_FALSE(font.empty());
    // Without hints, as many programs embed it. FreeType then looks for characters itself.
    for (const char* table : {"fpgm", "prep"}) font.replace(font.find(table), 4, "none");
    std::size_t maximums = 0;
    for (std::size_t byte = font.find("maxp") + 8, end = byte + 4; byte < end; ++byte)
        maximums = maximums << 8 | std::uint8_t(font[byte]);
    constexpr std::size_t longest_hint = 26;
    font.replace(maximums + longest_hint, 2, 2, '\0');

    const auto written = [&](const std::string& type) {
        const std::string fonts = "/Resources<</Font<</F 3 0 R/G 7 0 R>>>>";
        return pdf({{fonts, "BT /F 4 Tf <00240025> Tj /G 1 Tf (a) Tj ET"}, {fonts, "BT /F 4 Tf <00240025> Tj ET"}},
                   {"<<" + type + "/Subtype/Type0/BaseFont/Curly/Encoding/Identity-H/DescendantFonts[4 0 R]>>",
                    "<</Type/Font/Subtype/CIDFontType2/BaseFont/Curly/DW 600/CIDToGIDMap/Identity/CIDSystemInfo"
                    "<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor 5 0 R>>",
                    "<</Type/FontDescriptor/FontName/Curly/Flags 4/FontBBox[0 0 1000 1000]/FontFile2 6 0 R>>",
                    stream("/Length1 " + std::to_string(font.size()), font),
                    "<</Type/Font/Subtype/TrueType/BaseFont/Curly/Encoding/WinAnsiEncoding>>"});
    };
    const KXLOGJOB log(2900);
    std::vector<DRAWN> sound, odd;
    ASSERT_EQ(draw(written("/Type/Font"), sound, 720, 720), 1);
    for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, 2900))
        EXPECT_EQ(message.text.find("Characters"), std::string::npos) << message.text;
    ASSERT_EQ(draw(written(""), odd, 720, 720), 1);
    ASSERT_EQ(odd.size(), 2u);
    for (unsigned page = 0; page < 2; ++page) {
        unsigned ink = 0;
        for (unsigned x = 0; x < 40; ++x) {
            ink += sound[page].at(x, 30).values[3];
            EXPECT_EQ(odd[page].at(x, 30), sound[page].at(x, 30)) << "page " << page << ", dot " << x;
        }
        EXPECT_GT(ink, 0u);
    }
}

// All Japanese text without its font gets the same one.
TEST_F(PdfFilter, takesGothicForGothicAndTellsWhatItLacks)
{
    const auto written = [](const std::vector<std::string>& names, const std::string& text) {
        std::vector<std::string> objects;
        std::string fonts, content;
        for (const std::string& name : names) {
            const std::string number = std::to_string(objects.size() + 3);
            fonts += "/F" + number + ' ' + number + " 0 R";
            content += "BT /F" + number + " 4 Tf <" + text + "> Tj ET ";
            objects.push_back(
                "<</Type/Font/Subtype/Type0/BaseFont/" + name +
                "/Encoding/UniJIS-UTF16-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/" + name +
                "/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/FontDescriptor<</Type/FontDescriptor/FontName/" +
                name + "/Flags 4/FontBBox[0 0 1000 1000]>>>>]>>");
        }
        return pdf({{"/Resources<</Font<<" + fonts + ">>>>", content}}, objects);
    };
    const std::string gothic = "The font MS-Gothic is not embedded; fonts-japanese-gothic takes its place",
                      mincho = "The font MS-Mincho is not embedded; fonts-japanese-mincho takes its place",
                      mixed = "The font MS-Gothic is not embedded; fonts-japanese-mincho takes its place";
    const struct {
        std::vector<std::string> fonts;
        const char* text;
        std::string warnings;
    } cases[] = {
        {{"MS-Gothic"}, "6C38", gothic},
        {{"MS-Mincho"}, "6C38", mincho},
        {{"MS-Mincho", "MS-Gothic"}, "6C38", mincho + mixed},
        {{"MS-Gothic"},
         "6C384E024E024E04",
         gothic + "Characters that can't be printed: 2. IPAGothic has taken the place of their font and lacks them. "
                  "Embed all fonts when you export the file"},
    };
    unsigned number = 3000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(written(c.fonts, c.text), pages), 1);
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text;
        EXPECT_EQ(warnings, c.warnings);
    }
}

// A grey dot as a bare codestream, whose head alone knows that it has 8 bits.
TEST_F(PdfFilter, believesCodestreamsOfJpeg2000)
{
    const std::string codestream = fromHex(
        "ff4fff510029000000000001000000010000000000000000000000010000000100000000000000000001070101ff52000c00000001000004"
        "040001ff5c00044040ff90000a0000000000130001ff93c3e704083fffd9");
    for (const std::string said : {"/BitsPerComponent 8/ColorSpace/DeviceGray", "/BitsPerComponent 1", ""}) {
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf({{"/Resources<</XObject<</P 3 0 R>>>>", "8 0 0 4 0 0 cm /P Do"}},
                           {stream("/Subtype/Image/Width 1/Height 1/Filter/JPXDecode" + said, codestream)}),
                       pages),
                  1)
            << said;
        EXPECT_EQ(pages[0].at(4, 2), (PIXEL{{0, 0, 0, 153}})) << said;
    }
}

TEST_F(PdfFilter, drawsLayersAsTheyPrintAndFieldsAsTheyAreFilled)
{
    const auto layer = [](const char* state) {
        return "<</Type/OCG/Name(L)/Usage<</Print<</PrintState/" + std::string(state) + ">>>>>>";
    };
    // the third is seen on a screen only, the fourth on paper only
    const auto note = [](int x, const char* on) {
        const std::string left = std::to_string(x), right = std::to_string(x + 1);
        return "<</Subtype/Stamp/F 4/Rect[" + left + " 0 " + right + " 4]/AP<</N 7 0 R>>/OC " + on + ">>";
    };
    std::string document = pdf({{"/Resources<</Properties<</A 3 0 R/B 4 0 R/C 5 0 R/D 6 0 R>>>>/Annots[" +
                                     note(4, "3 0 R") + note(5, "4 0 R") + note(6, "<</Type/OCMD/OCGs[3 0 R 4 0 R]>>") +
                                     note(7, "<</Type/OCMD/OCGs[3 0 R 4 0 R]/P/AllOn>>") + "]",
                                 "/OC/A BDC 0 0 1 4 re f EMC /OC/B BDC 1 0 1 4 re f EMC /OC/C BDC 2 0 1 4 re f EMC "
                                 "/OC/D BDC 3 0 1 4 re f EMC"}},
                               {"<</Type/OCG/Name(L)>>", "<</Type/OCG/Name(L)>>", layer("OFF"), layer("ON"),
                                stream("/Subtype/Form/BBox[0 0 1 4]", "0 0 1 4 re f")});
    document.replace(document.find("/Catalog"), 8,
                     "/Catalog/OCProperties<</OCGs[3 0 R 4 0 R 5 0 R 6 0 R]/D<</OFF[4 0 R 6 0 R]"
                     "/AS[<</Event/Print/Category[/Print]/OCGs[5 0 R 6 0 R]>>]>>>>");
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(document, pages), 1);
    for (const auto& [x, seen] :
         {std::pair(0u, true), {1u, false}, {2u, false}, {3u, true}, {4u, true}, {5u, false}, {6u, true}, {7u, false}})
        EXPECT_EQ(pages[0].at(x, 0).values[3], seen ? 255u : 0u) << x;

    const struct {
        const char *value, *warning;
        bool printed;
    } fields[] = {{"(n)", "", true}, {"<FEFF006E>", "", true}, {"<FEFF65E5>", "Form fields whose text", false}};
    unsigned number = 4000;
    for (const auto& field : fields) {
        const KXLOGJOB log(++number);
        std::string form =
            pdf({{"/Annots[4 0 R]", ""}}, {stream("/Subtype/Form/BBox[0 0 8 4]", "/Tx BMC EMC"),
                                           "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/F 4/Rect[0 0 8 4]/DA(/F 4 Tf 0 g)"
                                           "/AP<</N 3 0 R>>/V" +
                                               std::string(field.value) + ">>"});
        form.replace(form.find("/Catalog"), 8,
                     "/Catalog/AcroForm<</NeedAppearances true/Fields[4 0 R]"
                     "/DR<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>>>");
        pages.clear();
        ASSERT_EQ(draw(form, pages, 720, 720), 1);
        unsigned ink = 0;
        for (unsigned x = 0; x < 80; ++x) ink += pages[0].at(x, 20).values[3];
        EXPECT_EQ(ink > 0, field.printed) << field.value;
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text;
        EXPECT_TRUE(*field.warning ? warnings.starts_with(field.warning) : warnings.empty()) << warnings;
    }
}

// Each of Ghostscript's readers draws some fields that the other doesn't.
TEST_F(PdfFilter, drawsTextOfFieldsWhereItBelongs)
{
    const struct {
        const char *what, *field;
        unsigned from, to;  // columns with ink
    } cases[] = {
        {"one line", "/V(n)", 0, 150},
        {"at the right", "/Q 2/V(n)", 350, 400},
        {"the first of several lines", "/Ff 4096/V(n n n n n n n n n n n n n n n n n n)", 0, 400},
    };
    for (const auto& c : cases) {
        std::string form =
            pdf({{"/MediaBox[0 0 40 20]/Annots[4 0 R]", ""}},
                {stream("/Subtype/Form/BBox[0 0 40 20]", "/Tx BMC EMC"),
                 "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/F 4/Rect[0 0 40 20]/DA(/F 4 Tf 0 g)/AP<</N 3 0 R>>" +
                     std::string(c.field) + ">>"});
        form.replace(form.find("/Catalog"), 8,
                     "/Catalog/AcroForm<</NeedAppearances true/Fields[4 0 R]"
                     "/DR<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>>>");
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(form, pages, 720, 720), 1) << c.what;
        unsigned ink = 0;
        for (unsigned y = 0; y < 130; ++y)  // above the last line
            for (unsigned x = c.from; x < c.to; ++x) ink += pages[0].at(x, y).values[3] > 0;
        EXPECT_GT(ink, 100u) << c.what;
    }
}

TEST_F(PdfFilter, warnsOfReplacedFontsAndOfNothingElse)
{
    const auto written = [](const std::string& font) {
        return pdf(
            {{"/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/" + font + ">>>>>>", "BT /F 4 Tf (a) Tj ET"}});
    };
    const struct {
        std::string file, warnings;
        bool shows_text = false;
    } cases[] = {
        {written("Times-Bold"), "", true},
        {pdf({{"/Resources<</Pattern<</P 3 0 R>>>>", "/Pattern cs /P scn 0 0 8 4 re f 0 0 8 4 re f"}},
             {stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 0 0]/XStep 0/YStep 0/Resources<<>>", "")}),
         "A pattern can't be drawn and is missing"},
        {pdf({{"", "/Nothing gs 0 0 8 4 re f"}}), "Something on the page can't be drawn and is missing"},
        {written("Curly"), "The font Curly is not embedded; Helvetica takes its place"},
        {written("Curly/FontDescriptor<</FontName/Curly/Flags 33>>"),
         "The font Curly is not embedded; Courier takes its place"},
        {written("Helvetica/Encoding<</Differences[97/won]>>"),
         "Characters that can't be printed: 1. Nimbus Sans has taken the place of their font and lacks them. Embed all "
         "fonts when you export the file",
         true},
        {"%!PS\n<</PageSize[8 4]>>setpagedevice/Times-Bold 4 selectfont/Curly 4 selectfont showpage",
         "The font Curly is not embedded; Courier takes its place"},
    };
    unsigned number = 2000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.file, pages, 720, 720), 1);
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text;
        EXPECT_EQ(warnings, c.warnings);
        if (!c.shows_text) continue;
        unsigned ink = 0;
        for (unsigned x = 0; x < 80; ++x) ink += pages.at(0).at(x, 30).values[3];
        EXPECT_GT(ink, 0u) << c.warnings;
    }
}

// A layered picture of four planes and 1000 lines, as PostScript's text: what Ghostscript itself begins a page with.
static std::string headOfPage(const std::string& width)
{
    return "<38425053 0001 000000000000 0004 000003E8 " + width + " 0008 0004 00000000 00000000 00000000 0000>";
}

TEST_F(PdfFilter, endsWhatTakesTooMuch)
{
    const struct {
        const char* what;
        unsigned megabytes, seconds;
        std::string program;
        int result;
        const char* message;
    } cases[] = {
        {"time", 0, 1, "{} loop", -1, "ghostscript_time_limit"},
        {"each page has its own time", 0, 2,
         "5 { showpage usertime 500 add { dup usertime lt { exit } if } loop } repeat", 1, ""},
        {"a page that the document itself writes, a byte now and then", 0, 1,
         "/F (%pipe%page1) (w) file def F " + headOfPage("00000008") +
             " writestring { F 0 write F flushfile usertime 300 add { dup usertime lt { exit } if } loop pop } loop",
         -1, "ghostscript_time_limit"},
        {"a huge page that the document itself announces", 0, 0,
         "(%pipe%page1) (w) file dup " + headOfPage("30000000") + " writestring flushfile", -1, "is too large"},
        {"memory", 200, 0, "[ 20 { 16000000 string } repeat ]", -1, "ghostscript_memory_limit"},
    };
    unsigned number = 2000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        limitGhostscript(c.megabytes, c.seconds);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw("%!PS\n<</PageSize[8 4]>>setpagedevice " + c.program + "\n", pages), c.result) << c.what;
        EXPECT_NE(errorsOfJob(number).find(c.message), std::string::npos) << c.what;
    }
}

// A job without its profiles, the copy of its document or a scratch file would be drawn in other colours, in another
// size or not at all.
TEST_F(PdfFilter, waitsForRoomOnADiskThatTakesNoFurtherFiles)
{
    std::string& temp_dir = const_cast<SERVERVARIABLES&>(*KXGetVariables()).temp_dir;
    const std::string usual_place = temp_dir;
    const SMALLDISK disk(fs::absolute("few_files"), "10m,nr_inodes=40");
    if (!disk.mounted) GTEST_SKIP() << "no file system can be mounted here";
    fs::create_directories("lib/icc");
    for (const char* const name : {"default_cmyk.icc", "a98.icc"})
        fs::copy_file(fs::path("/usr/share/color/icc/ghostscript") / name, fs::path("lib/icc") / name,
                      fs::copy_options::overwrite_existing);
    pagesetup.press_profile = "default_cmyk.icc";
    pagesetup.rgb_profile = "a98.icc";
    const struct {
        const char* what;
        std::string document;
    } cases[] = {
        {"CMYK and RGB in a group",
         pdf({{"/Group<</S/Transparency/CS/DeviceRGB>>/Resources<</ExtGState<</H<</ca 0.5>>>>>>",
               "0.2 0.4 0.6 0.1 k 0 0 4 4 re f /H gs 0 0.8 0.2 rg 4 0 4 4 re f"}})},
        {"size at the end",
         "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: (atend)\n%%EndComments\n0 0.8 0.2 setrgbcolor 10 10 36 18 rectfill\n"
         "%%Trailer\n%%BoundingBox: 10 10 18 14\n%%EOF\n"},
    };
    unsigned number = 3000;
    for (const auto& c : cases) {
        std::vector<DRAWN> wanted;
        ASSERT_EQ(draw(c.document, wanted), 1) << c.what;
        temp_dir = disk.path;
        unsigned free = 0;
        for (bool drawn = false; !drawn && free < 30; ++free) {
            unsigned others = 0;
            while (std::ofstream(disk.path / std::to_string(others))) ++others;
            for (unsigned i = 0; i < free; ++i) fs::remove(disk.path / std::to_string(i));
            const KXSTEPLOG log(++number);
            std::vector<DRAWN> pages;
            drawn = draw(c.document, pages) == 1;
            if (!drawn) EXPECT_EQ(log.cause(), FAILURE_NO_ROOM) << c.what << ", room for " << free << " files";
            else
                for (const unsigned x : {1, 6}) EXPECT_EQ(pages.at(0).at(x, 1), wanted.at(0).at(x, 1)) << c.what;
        }
        EXPECT_GT(free, 3u) << c.what;
        EXPECT_LT(free, 30u) << c.what << ": it is drawn when there is room";
        temp_dir = usual_place;
    }
}

// Here it crashes whenever it draws in bands: before a page, and in the middle of one.
TEST_F(PdfFilter, drawsAPageAsAWholeWhenGhostscriptCrashesInBands)
{
    const std::string document = pdf({{"", "0 0 0 1 k 0 0 4 4 re f"}, {"", "0 1 0 0 k 0 0 8 1 re f"}});
    const std::string usual_path = std::getenv("PATH"), folder = fs::absolute("crashing").string();
    fs::create_directory(folder);
    for (const unsigned bytes : {0, 150}) {
        std::ofstream(folder + "/gs") << "#!/bin/sh\nPATH='" << usual_path
                                      << "'\ncase \"$*\" in *MaxBitmap*) exec gs \"$@\"; esac\ngs \"$@\" | head -c "
                                      << bytes << "\nkill -SEGV $$\n";
        fs::permissions(folder + "/gs", fs::perms::owner_all);
        ::setenv("PATH", (folder + ':' + usual_path).c_str(), 1);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(document, pages), 1) << bytes;
        ::setenv("PATH", usual_path.c_str(), 1);
        ASSERT_EQ(pages.size(), 2u) << bytes;
        for (unsigned y = 0; y < 4; ++y) {
            EXPECT_EQ(pages[0].at(0, y), (PIXEL{{0, 0, 0, 255}})) << bytes;
            EXPECT_EQ(pages[1].at(0, y), (PIXEL{{0, y == 3 ? 255u : 0u, 0, 0}})) << bytes;
        }
    }
    fs::remove_all(folder);
}

// The second page, which isn't asked for, has 200 GB of contents to look through for CMYK colours.
TEST_F(PdfFilter, drawsWithoutAnInspectionThatTakesTooLong)
{
    std::string contents;
    for (int i = 0; i < 50'000; ++i) contents += "3 0 R ";
    std::string document = pdf({{"", ""}, {"/Group<</S/Transparency/CS/DeviceRGB>>/Contents[" + contents + "]", ""}},
                               {"<</Length 4000000>>\nstream\n" + std::string(4'000'000, ' ') + "\nendstream"});
    document.replace(document.rfind("/Contents"), 9, "/Replaced");
    job.flags2 |= JOB2_PAGE_RANGE;
    job.input_pages.emplace_back().page_number = 1;
    limitGhostscript(0, 2);
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(document, pages), 1);
    EXPECT_EQ(pages.size(), 1u);
}

// The document is linked into the job's directory, as the preloaded library and the profiles are.
// As after a kill of the server, which can stop nobody any more.
TEST_F(PdfFilter, anInspectionEndsWhenNobodyReadsItsAnswer)
{
    const std::string endless = std::filesystem::temp_directory_path() / ("endless_" + std::to_string(::getpid()));
    ASSERT_EQ(::mkfifo(endless.c_str(), 0600), 0);
    const std::string inspection =
        "timeout 60 " KX_TREE "/lib/inputfilters/pdf.inspect " + endless + " '' '' inks spots";
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(std::system((inspection + " | true").c_str()), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
    std::filesystem::remove(endless);
}

TEST_F(PdfFilter, letsNoDocumentWriteThroughALink)
{
    // A temporary file's name, whose last 9 letters are its own, tells the document its directory.
    const std::string program = "/Own null (w) .tempfile closefile def /Folder Own length 9 sub def\n"
                                "/Path Folder Name length add string def\n"
                                "Path 0 Own 0 Folder getinterval putinterval Path Folder Name putinterval\n"
                                "{ Path (a) file dup (%) writestring closefile } stopped showpage\n";
    for (const std::string name : {"document", "../document"}) {
        const std::string document = "%!PS\n<</PageSize[8 4]>>setpagedevice /Name (" + name + ") def\n" + program;
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(document, pages), 1);
        EXPECT_EQ(fs::file_size(file), document.size()) << name;
    }
}

// A page tree so deep that libqpdf runs out of stack.
TEST_F(PdfFilter, outlivesAHostileDocument)
{
    std::vector<std::string> chain;
    for (unsigned number = 3; number < 60000; ++number)
        chain.push_back("<</Type/Pages/Count 1/Kids[" + std::to_string(number + 1) + " 0 R]>>");
    std::string document = pdf({{"", ""}}, chain);
    document.replace(document.find("Kids[60000"), 10, "Kids[    3");
    std::jthread stopper([&](const std::stop_token& ended) {  // Ghostscript may take its time over it
        for (int i = 0; i < 200 && !ended.stop_requested(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        KXAbort(abort);
    });
    std::vector<DRAWN> pages;
    EXPECT_NE(draw(document, pages), -2);
}

TEST_F(PdfFilter, stopsAtOnceAndLeavesNothingBehind)
{
    const auto directories = [] { return std::distance(fs::directory_iterator("tmp"), fs::directory_iterator()); };
    fs::create_directory("tmp/drawing_1.job");  // a crash left it
    std::ofstream("tmp/drawing_1.job/document") << "old";
    KXDllClose(filter.module);
    filter.module = KXDllOpenFile(KX_TREE "/lib/inputfilters/pdf.so");
    EXPECT_EQ(directories(), 0);

    std::ofstream(file) << "%!PS\n{} loop\n";
    job.input_pages = {RIPJOBPAGE{.received_files = {PAGEFILE{.path = file}}}};
    job.type = 51;
    InputFilterObject object;
    object.abort = &abort;
    RIPJOBPAGE page;
    void* const handle =
        filter.bind<decltype(InputFilterOpen)>("InputFilterOpen")(job, pagesetup, nullptr, object, 72, 72);
    ASSERT_TRUE(handle);
    EXPECT_EQ(directories(), 1);
    std::thread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        KXAbort(abort);
    });
    EXPECT_EQ(filter.bind<decltype(InputFilterGetNextPageInfo)>("InputFilterGetNextPageInfo")(handle, job, pagesetup,
                                                                                              object, page),
              -1);
    stopper.join();
    filter.bind<decltype(InputFilterClose)>("InputFilterClose")(handle);
    EXPECT_EQ(directories(), 0);
}
