// Pages through the installed server to each of the six drivers.

#include "plugins/drivers/other/testing/readers.h"
#include "shared/render/testing/profiles.h"
#include "tests/support/added_printer.h"
#include "tests/support/standins.h"

#include "kxlib/items/server.h"
#include "kxlib/raster/ovimg.h"

#include <fstream>
#include <gmock/gmock.h>

namespace fs = std::filesystem;
using namespace readers;

namespace {

const std::string OKI = "drv-oki-pro-9000", MIMAKI = "drv-mimaki-jv400", Q5 = "drv-cet-q5", K2 = "drv-cet-k2",
                  TECKWIN = "drv-teckwin-ts2513l", NANOO = "drv-xp6090";
// The model that offers both white and clear. Cases with a fifth toner choose it first, since the
// ink option does not exist for the default model.
const std::string C941 = "Printer model=OKI C941/Pro9541/ES9541";

// Windows bitmaps begin with these two letters. They tell the picture that comes with a page from
// the page itself.
bool isBitmap(const std::string& file) { return file.starts_with("BM"); }

// Takes the first file that is no bitmap and gives it to the reader of the driver's format. Only
// the flatbed reader is told the inks; for the other two drivers they come out of the stream. If
// nothing was printed, the exception carries the server's messages.
DOTS readPage(const std::string& driver, const PRINTOUT& out, const std::string& inks)
{
    const auto file = std::ranges::find_if_not(out.files, isBitmap);
    if (!out.printed || file == out.files.end()) throw std::runtime_error("Nothing was printed: " + out.messages);
    if (driver == OKI) return readOki(*file).pages.at(0);
    return driver == MIMAKI ? readMimaki(*file).page : readFlatbed(*file, inks).page;
}

class OtherPrinters : public testing::Test {
protected:
    // Saves the profiles with six and seven inks before the server starts. Cases refer to them as
    // printers/six.icc and printers/seven.icc.
    OtherPrinters()
    {
        TESTPROFILE::save(server.root / "lib/icc/printers/six.icc", cmsSig6colorData, 6);
        TESTPROFILE::save(server.root / "lib/icc/printers/seven.icc", cmsSig7colorData, 7);
        server.start();
    }

    // `planes` has the inks in the order of the pipeline's dump, which is then removed.
    void expectWhatWasScreened(const DOTS& page, const std::string& planes) const
    {
        std::unique_ptr<OVIMG> dump;
        for (const auto& entry : fs::directory_iterator(server.root / "raster"))
            if (entry.path().filename().string().starts_with("aaa_ovsepsDump_screened")) {
                dump = OVIMG_Open(entry.path());
                // The dump is removed as soon as it is open, so the next case on the same server
                // finds only its own.
                fs::remove(entry);
            }
        ASSERT_TRUE(dump);
        const OVIMGHEADER& header = OVIMG_Header(*dump);
        const auto line = scanlinebufAlloc(OVIMG_Format(header));
        // The dump keeps each bit of a dot as a plane of its own: four inks with two bits make
        // eight planes.
        ASSERT_EQ(line->bits * scanlinebufColours(*line), page.bits * planes.size());
        // A page may be wider by what fills its last byte, and longer by what fills a band of 128
        // rows. The numbers are unsigned, so a page smaller than the dump wraps to a huge
        // difference and fails as well.
        ASSERT_LT(page.width - header.width, 8u);
        ASSERT_LT(page.height - header.height, 128u);
        std::string inked(planes.size(), '-');
        for (unsigned y = 0; y < page.height; ++y) {
            // Below the end of the dump nothing is read, and dot stays 0, so the rows added there
            // must be bare.
            ASSERT_TRUE(y >= header.height || OVIMG_ReadScanlineSB(*dump, *line, y) == 0);
            for (unsigned plane = 0; plane < planes.size(); ++plane)
                for (unsigned x = 0; x < page.width; ++x) {
                    unsigned dot = 0;
                    // Puts the dot together from its planes, lowest bit first. Pixels run from the
                    // top bit of each byte: x = 10 is in byte 1, shifted down by 7 - 2 = 5.
                    for (unsigned bit = 0; bit < page.bits && y < header.height; ++bit)
                        dot |= (line->plane(plane * page.bits + bit)[x / 8] >> (7 - x % 8) & 1) << bit;
                    // Stops at the first dot that differs, as one message with ink and place says
                    // enough.
                    if (page.at(planes[plane], x, y) != dot) FAIL() << planes[plane] << " at " << x << ", " << y;
                    if (dot) inked[plane] = planes[plane];
                }
        }
        // Guards against two empty pages that agree: an ink without a single dot leaves its '-' in
        // the string.
        EXPECT_EQ(inked, planes) << "every ink is used";
    }

    INSTALLATION server;
};

TEST_F(OtherPrinters, printWhatThePipelineScreened)
{
    // Four columns, one for each process ink, with a patch at 30 % and one at 95 % above it. Every
    // ink thus has both loose and dense dots to compare.
    const std::string strip =
        "%!PS\n<</PageSize[37 18]>>setpagedevice 0 1 3 { /ink exch def [0.3 0.95] { /tint exch def\n"
        "0 1 3 { ink eq { tint } { 0 } ifelse } for setcmykcolor ink 9 mul tint 9 mul 8 5 rectfill } forall } for\n"
        "showpage\n";
    // clang-format off
    const struct { std::string driver; PRINTERCHOICES choices; const char *inks, *planes; unsigned bits; const char* media = ""; } cases[] = {
        {OKI,     {"cmyk"},                                                                        "CMYK",   "CMYK",   1},
        {OKI,     {"black", {"Print Quality=Fine / Detail"}},                                      "K",      "K",      1},
        {OKI,     {"cmyk", {"Print Quality=Pro Q / High Quality", C941, "Inks to use=CMYK + Clear", "Clear Ink Generation=Fill"}}, "CMYKV", "CMYKV", 4},
        {OKI,     {"ncolour", {C941, "Inks to use=CMYK + White", "White Ink Generation=Fill"}},    "CMYKW",  "CMYKW",  1, "output_profile=match/cmyk.icc"},
        {MIMAKI,  {"cmyk", {"Ink configuration=6 Colour"}},                                        "KCMY",   "CMYK",   1},
        {MIMAKI,  {"black", {"Ink configuration=4 Colour + White", "Drop Type=Variable dot"}},     "KW",     "KW",     2},
        {MIMAKI,  {"ncolour", {"Ink configuration=6 Colour + White"}, "1200x900"},                 "KCMYOGW", "CMYKOGW", 1, "output_profile=printers/six.icc"},
        {Q5,      {"cmyk", {"Ink Type=CMYKLcLm + White + Varnish"}},                               "CMYKcmWV", "cCmMYKWV", 2},
        {Q5,      {"ncolour", {"Ink Type=CMYK + Orange + Green + Blue + White", "Use Variable Dot=off"}}, "CMYKOGBW", "CMYKOGBW", 1, "output_profile=printers/seven.icc"},
        {MIMAKI,  {"cmyk", {"Ink configuration=6 Colour + White"}},                                "KCMYOGW", "CMYKOGW", 1, "colourspace=7 output_profile=printers/six.icc"},
        {Q5,      {"cmyk", {"Ink Type=CMYKLcLm + Orange + Green + Blue + White"}},                 "CMYKcmOGBW", "cCmMYKOGBW", 2, "colourspace=16 output_profile=printers/seven.icc"},
        {K2,      {"cmyk"},                                                                        "CMYKcm", "cCmMYK", 2},
        {TECKWIN, {"cmyk", {"Ink Type=CMYKLcLm + Varnish"}},                                       "KCMYcmV", "cCmMYKV", 2},
        {NANOO,   {"cmyk", {"Ink Type=CMYK + White"}},                                             "KCMYW",  "CMYKW",  2},
    };
    // clang-format on
    server.client("set system options+=" + std::to_string(SETTING_DUMP_SCREENING));
    // inks has the order in the printer's file and planes the order in the pipeline: the K2 writes
    // CMYKcm where the pipeline has cCmMYK. Comparing by letter checks that the driver sorted the
    // planes and mixed up none. The bits follow from the choices, 4 for OKI's "Pro Q / High
    // Quality" and 1 for its other two qualities.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver + ", " + c.inks);
        const ADDEDPRINTER printer(server, c.driver, c.choices);
        if (*c.media) server.client("set media " + printer.name + ' ' + c.media);
        const DOTS page = readPage(c.driver, printer.printDocument(strip), c.inks);
        EXPECT_EQ(page.inks, c.inks);
        EXPECT_EQ(page.bits, c.bits);
        expectWhatWasScreened(page, c.planes);
    }
}

// For each quarter of a page, from the left: '.' without the ink, '#' with much of it. Mimaki's white is never solid.
std::string quartersOf(const DOTS& page, char ink)
{
    std::string quarters;
    // The sample in each quarter is a square with sides of a sixteenth of the page's width,
    // starting at the quarter's middle. On a page 800 dots wide the squares are 50 dots wide and
    // begin at 100, 301, 502 and 703, well away from the borders between quarters.
    const unsigned size = page.width / 16;
    for (unsigned middle = page.width / 8; middle < page.width; middle += page.width / 4 + 1) {
        unsigned dots = 0;
        for (unsigned i = 0; i < size * size; ++i) dots += page.at(ink, middle + i % size, size + i / size) != 0;
        // '?' stands for a little ink, up to a third of the square. No case expects it, so stray
        // dots fail the comparison.
        quarters += dots == 0 ? '.' : dots > size * size / 3 ? '#' : '?';
    }
    return quarters;
}

TEST_F(OtherPrinters, whiteAndVarnishAreGeneratedOrComeFromTheDocument)
{
    // The quarters are black and bare; in the second document the last two are painted in the spot colours.
    const std::string plain = "%!PS\n<</PageSize[72 18]>>setpagedevice 0 0 18 18 rectfill\n";
    // The procedures give the process colours to use if a spot colour has no plane of its own.
    // White would then become full ink in all four colours, and the test of the black quarters
    // below would notice it.
    const std::string spots = plain + "[/Separation /White /DeviceCMYK {dup dup dup}] setcolorspace 1 setcolor\n"
                                      "36 0 18 18 rectfill\n"
                                      "[/Separation /Varnish /DeviceCMYK {0 0 0}] setcolorspace 1 setcolor\n"
                                      "54 0 18 18 rectfill\n";
    // The expected strings follow from the generation. On clear media white lies under the print,
    // "#..."; on opaque media it fills what is bare, ".###"; Q5's default puts it everywhere,
    // "####". With the second document white and varnish appear only where it paints them.
    const std::string both = "Ink Type=CMYK + White + Varnish", with_white = "Ink configuration=4 Colour + White",
                      clear_media = "White generation=Automatic (clear media)";
    // clang-format off
    const struct { std::string driver; PRINTERCHOICES choices; const char* inks; std::string document; const char *white, *varnish; } cases[] = {
        {Q5,      {"cmyk", {both}},                                                     "CMYKWV", plain, "####", "#..."},
        {TECKWIN, {"cmyk", {both, clear_media, "Varnish generation=None"}},             "KCMYWV", plain, "#...", "...."},
        {K2,      {"cmyk", {both}},                                                     "CMYKWV", spots, "..#.", "...#"},
        {MIMAKI,  {"black", {with_white, clear_media}},                                 "KW",     plain, "#...", ""},
        {MIMAKI,  {"black", {with_white, "White generation=Automatic (opaque media)"}}, "KW",     plain, ".###", ""},
        {MIMAKI,  {"black", {with_white}},                                              "KW",     spots, "..#.", ""},
        {MIMAKI,  {"cmyk", {with_white}},                                               "KCMYW",  spots, "..#.", ""},
        {OKI,     {"cmyk", {C941, "Inks to use=CMYK + White"}},                         "CMYKW",  spots, "..#.", ""},
        {OKI,     {"cmyk", {C941, "Inks to use=CMYK + Clear"}},                         "CMYKV",  spots, "",     "...#"},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        const ADDEDPRINTER printer(server, c.driver, c.choices);
        server.client("set pagesetup " + printer.name + " rotation=0");  // the page is wider than high
        // Only the second document has spot colours, so only its cases tell the media which band
        // each name belongs to.
        if (c.document == spots)
            server.client(
                "set media " + printer.name +
                R"( 'device_spots=[{"name": "White", "band_type": 8}, {"name": "Varnish", "band_type": 19}]')");
        const DOTS page = readPage(c.driver, printer.printDocument(c.document + "showpage\n"), c.inks);
        EXPECT_EQ(quartersOf(page, 'K'), "#...");
        // A page without the plane counts as an empty string, which is what the cases for printers
        // without white or varnish expect. quartersOf is called only if the plane exists.
        EXPECT_EQ(page.planes.contains('W') ? quartersOf(page, 'W') : "", c.white);
        EXPECT_EQ(page.planes.contains('V') ? quartersOf(page, 'V') : "", c.varnish);
    }
}

// The logo lies in the corner of the board, the page in its right half.
TEST_F(OtherPrinters, aBoardStaysBareBesideThePageAndItsLogo)
{
    // The page is one inch wide and moved one inch to the right, so the board is two inches wide
    // and each quarter half an inch.
    const ADDEDPRINTER printer(server, TECKWIN, {"cmyk", {"Ink Type=CMYK + White"}});
    fs::create_directories(server.root / "lib/logos");
    // A picture of a single grey pixel, which the settings below enlarge to half an inch, the
    // first quarter. The temporary stream is closed at the end of the statement, so the file is
    // complete before the server reads it.
    std::ofstream(server.root / "lib/logos/grey.ppm") << "P3 1 1 255 99 99 99\n";
    server.client("set pagesetup " + printer.name +
                  R"( rotation=0 image_x=1 print_logo=on 'logo={"path": "lib/logos/grey.ppm", "width": 0.5}')");
    const PRINTOUT out = printer.printDocument("%!PS\n<</PageSize[72 36]>>setpagedevice showpage\n");
    // White lies under the logo and under the page, though the page paints nothing. The second
    // quarter, between the two, must stay bare.
    EXPECT_EQ(quartersOf(readPage(TECKWIN, out, "KCMYW"), 'W'), "#.##") << out.messages;
}

// The driver writes two files, the page and a bitmap that shows it. The bitmap is converted with
// the Netpbm tools, which must be installed, and is then judged by its colours.
TEST_F(OtherPrinters, aCetPageComesWithItsPicture)
{
    const PRINTOUT out = ADDEDPRINTER(server, K2).printDocument();
    const auto bitmap = std::ranges::find_if(out.files, isBitmap);
    ASSERT_TRUE(out.files.size() == 2 && bitmap != out.files.end()) << out.messages;
    std::ofstream(server.root / "page.bmp", std::ios::binary) << *bitmap;
    const std::string command = "cd '" + server.root.string() + "' && bmptopnm -quiet page.bmp | pamtopam >page.pam";
    ASSERT_EQ(std::system(command.c_str()), 0);
    const PAMIMAGE picture = readPam(contentOf(server.root / "page.pam")).at(0);
    ASSERT_EQ(std::pair(picture.width, picture.height), std::pair(500u, 500u));
    std::string bright;
    // Looks at the middle of each quarter of the 500 x 500 picture, upper row first. A channel
    // above 110 counts as bright: yellow has red and green, black none, cyan green and blue,
    // magenta red and blue.
    for (const unsigned y : {125, 375})
        for (const unsigned x : {125, 375}) {
            for (unsigned channel = 0; channel < 3; ++channel)
                bright += picture.at(x, y, channel) > 110 ? "RGB"[channel] : '-';
            bright += ' ';
        }
    EXPECT_EQ(bright, "RG- --- -GB R-B ") << "yellow and black above cyan and magenta";
}

// Prints two pages as the sides of one sheet through the server, and checks that they share a job,
// that each side keeps its full printable area and that the sides differ.
TEST_F(OtherPrinters, bothSidesOfAnA4SheetAreOneOkiJobAndLoseNoRow)
{
    const ADDEDPRINTER printer(server, OKI, {"black", {"Sheet size=A4"}});
    server.client("set pagesetup " + printer.name + " job_flags2+=" + std::to_string(JOB2_DUPLEX));
    // Two pages with a black bar at the left edge over the full height, 100 points wide on the
    // first and 200 on the second.
    std::ofstream(server.root / "sheet.ps")
        << "%!PS\n<</PageSize[595.28 841.89]>>setpagedevice [100 200] { 0 0 3 -1 roll 842 rectfill showpage } forall\n";
    server.client("print --no-wait --to " + printer.name + " '" + (server.root / "sheet.ps").string() + "'");
    fs::path file;
    ASSERT_TRUE(waitUntil([&] {
        // The folder may not exist yet when the wait begins. With an error code the iterator is
        // then simply at its end, where the other constructor would throw and end the test.
        std::error_code none_yet;
        for (const auto& entry : fs::directory_iterator(server.root / "prints", none_yet))
            if (entry.path().extension() == ".pcl") file = entry;
        return !file.empty();
    })) << server.client("jobs")
        << server.log();

    const OKIJOB job = readOki(contentOf(file));
    // 26 is the code of A4, and 1S turns on duplex with binding at the long edge.
    EXPECT_THAT(job.setup, testing::HasSubstr("^&l26A^&l1S"));
    ASSERT_EQ(job.pages.size(), 2u);
    for (const DOTS& side : job.pages) {
        unsigned rows = 0;
        // Column 400 is about 48 points from the left of the printed area, inside the bar on both
        // sides. A black dot is 1 here, so the sum is the number of black rows.
        for (unsigned y = 0; y < side.height; ++y) rows += side.at('K', 400, y);
        // A4 has 4960 x 7014 dots at 600 dpi, less 100 at each edge.
        EXPECT_EQ(std::pair(side.width, rows), std::pair(4760u, 6814u));
    }
    // Column 1200 is about 144 points in, beyond the narrow bar but inside the wide one. The two
    // sides must differ there, so a page printed twice would fail.
    EXPECT_NE(job.pages[0].at('K', 1200, 99), job.pages[1].at('K', 1200, 99));
}

}  // namespace
