// A page through the installed server to each HTM2 printer, whose module is the stand-in.

#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"
#include "tests/support/standins.h"

#include "kxlib/raster/ovimg.h"

#include <cstring>
#include <fstream>
#include <gmock/gmock.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// The lines that the pipeline's colour conversion made of the last page.
std::unique_ptr<OVIMG> takeConvertedPage(const INSTALLATION& server)
{
    // The dump is deleted as soon as it is opened, so the search after the next print cannot find
    // this page again. Returning at once also means that the iterator never steps on from the
    // entry just removed. Without a dump the result is null, which the caller checks.
    for (const auto& entry : fs::recursive_directory_iterator(server.root))
        if (entry.path().filename().string().starts_with("aaa_ovsepsDump_colourspace")) {
            auto page = OVIMG_Open(entry.path());
            fs::remove(entry);
            return page;
        }
    return nullptr;
}

// The planes are the last channels of the picture: those of a black page follow three empty ones. Metallic ink covers
// at most 75 %.
void expectTheSamePixels(const PAMIMAGE& picture, OVIMG& converted)
{
    const auto line = scanlinebufAlloc(OVIMG_Format(OVIMG_Header(converted)));
    ASSERT_EQ(picture.width, line->width);
    ASSERT_EQ(picture.height, OVIMG_Header(converted).height);
    // The largest value has all bits of a sample set: 255 for 8 bits, 65535 for 16.
    ASSERT_EQ(picture.maxval, (1u << line->bits) - 1);
    ASSERT_GE(picture.depth, line->channels);
    // A black page has one converted channel, so in a CMYK picture first is 4 - 1 = 3 and plane 0
    // is compared with K. The check above keeps this unsigned subtraction from wrapping.
    const unsigned first = picture.depth - line->channels;
    const auto printed = [&](unsigned sample, unsigned channel) {
        // The channel is an index into the picture, not into the converted planes. A full metallic
        // sample of 255 is expected as 255 * 3 / 4 = 191, rounded down.
        return picture.channels[channel] == 'S' ? sample * 3 / 4 : sample;
    };
    for (unsigned y = 0; y < picture.height; ++y) {
        ASSERT_EQ(OVIMG_ReadScanlineSB(converted, *line, y), 0);
        for (unsigned plane = 0; plane < line->channels; ++plane)
            for (unsigned x = 0; x < picture.width; ++x) {
                // Only one or two bytes are copied per sample, so the rest must be zero
                // beforehand. The copy fills the low bytes, as a little-endian machine needs.
                unsigned sample = 0;
                std::memcpy(&sample, line->plane(plane) + x * line->bytes_per_sample(), line->bytes_per_sample());
                ASSERT_EQ(picture.at(x, y, first + plane), printed(sample, first + plane))
                    << "plane " << plane << " at " << x << ", " << y;
            }
    }
    // Two blank pages would pass the comparison above, so the picture must also show a difference.
    // Yellow leaves red at full and black takes it away; with inks, only the black square uses
    // channel 3.
    const unsigned dark = picture.channels == "RGB" ? 0 : 3;  // red or black
    EXPECT_NE(picture.at(picture.width / 4, picture.height / 4, dark),
              picture.at(picture.width * 3 / 4, picture.height / 4, dark))
        << "the yellow and the black square";
}

// Each case prints one page and compares the PAM that comes out with the pipeline's own dump,
// sample by sample. The cases vary the colours sent, the ink set, the extra channels and the
// sample depth; a case that leaves out the last member has 8 bits.
TEST(Htm2Printers, printWhatThePipelineConverted)
{
    // clang-format off
    const struct { const char* driver; PRINTERCHOICES choices; const char* channels; bool wide; } cases[] = {
        {"drv-epson-sc-r5000-htm",  {"cmyk"},  "CMYK"},
        {"zer-uvoza-vi-v10000-uro", {"black"}, "CMYK"},
        {"red-avozu-da-d6300-iri",  {"cmyk"},  "CMYK", true},
        {"zud-ovoze-da-d6400-iza",  {"cmyk"},  "CMYK"},
        {"drv-epson-sc-f6400h-htm", {"cmyk", {"Inkset=CMYKFpFy", "Print mode=CMYKFpFy - 300x600dpi - 2.1 Pass"}}, "CMYKpy"},
        {"diz-iruvo-ze-d9300-uvi",  {"cmyk"},  "CMYK"},
        {"drv-epson-sc-f9400-htm",  {"black", {"CMYK + Fluorescent Spots=on"}}, "CMYKpy", true},
        {"drv-epson-sc-s40600-htm", {"rgb"},   "RGB", true},
        {"drv-epson-sc-s60600-htm", {"cmyk"},  "CMYK"},
        {"drv-epson-sc-s80600-htm", {"rgb"},   "RGB"},
        {"drv-epson-sc-s80600-htm", {"cmyk", {"Inks to use=Colour + White", "White / Metallic generation=Automatic (clear media)"}}, "CMYKW", true},
        {"drv-epson-sc-s80600-htm", {"black", {"Inks to use=Colour + Metallic", "White / Metallic generation=Fill"}}, "CMYKS"},
    };
    // clang-format on
    INSTALLATION server;
    server.addStandIns();
    server.start();
    // This makes the pipeline leave the file that takeConvertedPage looks for, so it has to be set
    // before the first print.
    change<TYPE_SYSTEMSETTINGS>(server, [](SYSTEMSETTINGS& settings) { settings.options |= SETTING_DUMP_COLOURSPACE; });
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.driver) + ' ' + c.choices.colours);
        const ADDEDPRINTER printer(server, c.driver, c.choices);
        // The option must be set before the page is printed; it is what raises the expected
        // largest value from 255 to 65535.
        if (c.wide) server.client("set pagesetup " + printer.name + " options3=" + std::to_string(OPTION3_16BIT));
        const PRINTOUT out = printer.printDocument();
        EXPECT_TRUE(out.printed) << out.messages;
        if (out.files.size() != 1) continue;
        const std::vector<PAMIMAGE> pages = readPam(out.files[0]);
        ASSERT_EQ(pages.size(), 1u);
        EXPECT_EQ(pages[0].channels, c.channels);
        EXPECT_EQ(pages[0].maxval, c.wide ? 65535u : 255u);
        const std::unique_ptr<OVIMG> converted = takeConvertedPage(server);
        ASSERT_TRUE(converted);
        expectTheSamePixels(pages[0], *converted);
        // The temporary stream closes at the end of this statement, so the file is complete when
        // pamfile opens it. Reading all images with a second program checks the format
        // independently of readPam.
        std::ofstream(server.root / "print.pam") << out.files[0];
        EXPECT_EQ(std::system(("pamfile -allimages >/dev/null " + (server.root / "print.pam").string()).c_str()), 0);
    }
}

TEST(Htm2Printers, printADocumentsOwnSpotColoursWithTheirInks)
{
    // Four squares: the spot colours "Second" and "First" below, black and bare paper above.
    constexpr const char* document = R"(%!PS
<< /PageSize [20 20] >> setpagedevice
/spot { [/Separation 3 -1 roll /DeviceCMYK {0 0 0}] setcolorspace 1 setcolor } def
(Second) spot 0 0 10 10 rectfill  (First) spot 10 0 10 10 rectfill
0 0 0 1 setcmykcolor 0 10 10 10 rectfill showpage
)";
    // clang-format off
    const struct { const char* driver; PRINTERCHOICES choices; BANDTYPE first, second; const char* inks; } cases[] = {
        {"drv-epson-sc-s80600-htm", {"cmyk", {"Inks to use=Colour + White", "Print order=Reverse"}}, BAND_WHITE, BAND_WHITE, "W,W,K,"},
        {"drv-epson-sc-s80600-htm", {"black", {"Inks to use=Colour + Metallic"}}, BAND_METALLIC, BAND_WHITE, ",S,K,"},
        {"drv-epson-sc-f9400-htm",  {"cmyk", {"CMYK + Fluorescent Spots=on"}}, BAND_FLUORESCENT_PINK, BAND_FLUORESCENT_YELLOW, "y,p,K,"},
    };
    // clang-format on
    INSTALLATION server;
    server.addStandIns();
    server.start();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.inks);
        const ADDEDPRINTER printer(server, c.driver, c.choices);
        // Ties the two names used in the document to band types, so the same page asks for
        // different inks in each case.
        server.client("set media " + printer.name + R"( 'device_spots=[{"name": "First", "band_type": )" +
                      std::to_string(c.first) + R"(}, {"name": "Second", "band_type": )" + std::to_string(c.second) +
                      "}]'");
        const PRINTOUT out = printer.printDocument(document);
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        const PAMIMAGE picture = readPam(out.files[0]).at(0);
        // Quarters 1 and 3 are the middles of the squares. An ink counts above half of the largest
        // value, which full metallic ink still reaches: 191 against 127.
        const auto inksAt = [&](unsigned right, unsigned down) {  // quarters of the page
            std::string inks;
            for (unsigned channel = 0; channel < picture.depth; ++channel)
                if (picture.at(picture.width * right / 4, picture.height * down / 4, channel) > picture.maxval / 2)
                    inks += picture.channels[channel];
            return inks;
        };
        // PostScript counts from the bottom and the picture from the top, so the order here is
        // "Second", "First", black, paper. A spot that fell back on its CMYK alternate would show
        // as C, since the tint is left as cyan. With metallic ink "Second" asks for white, which
        // that ink set lacks, so its entry is empty.
        EXPECT_EQ(inksAt(1, 3) + ',' + inksAt(3, 3) + ',' + inksAt(1, 1) + ',' + inksAt(3, 1), c.inks);
    }
}

// Prints the four squares and looks at the JPEG that the module was given.
void expectAThumbnailOfThePage(const INSTALLATION& server, KITDATA& kit)
{
    // The callers may have scripted a failure before, and this page has to print, so the kit is
    // set again without a script.
    const ADDEDPRINTER printer(server, "drv-epson-sc-r5000-htm");
    kit.set("htm2");
    const PRINTOUT out = printer.printDocument();
    ASSERT_TRUE(out.printed) << out.messages;
    const std::vector<QJsonObject> values = kit.calls("htm2", "EPHR_SetValue");
    // The JPEG is found by its position, in the call just before the last one. Checking the id of
    // the last call guards that order.
    ASSERT_EQ(values.back()["id"].toInt(), 447);
    const fs::path jpeg = kit.directory / "thumbnail.jpg", decoded = kit.directory / "thumbnail.pam";
    std::ofstream(jpeg) << kit.bytes(values[values.size() - 2]["bytes"]);
    // djpeg writes a PNM, which pamtopam turns into the PAM that readPam takes.
    ASSERT_EQ(std::system(("djpeg " + jpeg.string() + " | pamtopam >" + decoded.string()).c_str()), 0);
    const PAMIMAGE picture = readPam(contentOf(decoded)).at(0);
    ASSERT_EQ(picture.width, 54u);
    ASSERT_EQ(picture.height, 54u);
    // Yellow and black stand above cyan and magenta; each takes away its own light.
    const auto isDark = [&](unsigned x, unsigned y, unsigned channel) { return picture.at(x, y, channel) < 100; };
    // The points 13 and 40 are near the middles of the squares in 54 pixels. Channels are red,
    // green and blue: yellow darkens blue, cyan red, magenta green, and black all three.
    EXPECT_TRUE(isDark(13, 13, 2) && !isDark(13, 13, 0));
    EXPECT_TRUE(isDark(40, 13, 0) && isDark(40, 13, 1) && isDark(40, 13, 2));
    EXPECT_TRUE(isDark(13, 40, 0) && !isDark(13, 40, 2));
    EXPECT_TRUE(isDark(40, 40, 1) && !isDark(40, 40, 0));
}

TEST(Htm2Printers, showAThumbnailAndOutliveAModuleThatFails)
{
    KITDATA kit;
    INSTALLATION server;
    server.addStandIns();
    server.start();
    const ADDEDPRINTER printer(server, "zud-ovoze-da-d6400-iza");
    // The third band is refused with 7, and that number has to come back in the message to the
    // user.
    kit.set("htm2", R"({"play": [{"call": "EPHR_BandOut", "nth": 3, "result": 7}]})");
    const PRINTOUT out = printer.printDocument();
    EXPECT_FALSE(out.printed);
    EXPECT_THAT(out.messages, HasSubstr("Error 7 while writing band for scanline 191"));
    // A failed job must not leave a partly written print file anywhere in the installation.
    for (const auto& entry : fs::recursive_directory_iterator(server.root)) EXPECT_NE(entry.path().extension(), ".ep2");
    // The same server has to print a good page after the failure, which shows that it outlived it.
    expectAThumbnailOfThePage(server, kit);

    // This comes last because the first printer cannot print any more once the directory is gone.
    fs::remove_all(server.root / "lib/epson/plugins/scf6400");
    server.client("set media " + printer.name + " screening_method=0");
    EXPECT_TRUE(logs(server, "A mediasetup requires additional software to be installed"));
    EXPECT_THAT(printer.printDocument().messages, HasSubstr("EPHR_KG36.plugin does not exist"));
}

TEST(Htm2Printers, showAThumbnailWhenANodeRenders)
{
    KITDATA kit;
    // The node is set up and switched on first, since the server's items need its port.
    INSTALLATION node({}, "ovslave");
    node.addStandIns();
    switchOn(node);
    INSTALLATION server(itemsWith({{node.port}}));
    server.addStandIns();
    server.start();
    expectAThumbnailOfThePage(server, kit);
    // The settings given to the module begin with a path. That it lies in the node's root and not
    // the server's proves where the page was rendered; canonical resolves links so that the two
    // spellings agree.
    EXPECT_THAT(kit.calls("htm2", "EPHR_CreateInstance").back()["settings"].toString().toStdString(),
                testing::StartsWith(fs::canonical(node.root)));
}

}  // namespace
