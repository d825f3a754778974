#include "libs/libkx_hp/job.h"

#include "libs/libkx_hp/testing/test_printer.h"

#include "kxlib/files/stream.h"
#include "kxlib/items/user.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/store.h"

#include <future>
#include <regex>

using namespace hpraster;
using enum HPRASTERLIB_PRINTMODETYPE;
using testing::HasSubstr;

namespace {

// Spelt to exercise the halftone table: "inkSet" and "speed" are the substitute names, Direction
// is empty, and Other is a setting that no table lists.
const std::string halftone = R"(<PrintMode type="Halftone"><MediaTypeId uniqueId="7">Plain</MediaTypeId>
    <inkSet>A</inkSet><speed>2</speed><Direction/><Bpp>2</Bpp><PrinterResolution>720</PrinterResolution><Passes>4</Passes>
    <Other>1</Other><ValidRasterFormatIds>1</ValidRasterFormatIds></PrintMode>)";
// Has no MediaTypeId, so the job must fall back on the default id, and has its Direction empty to
// show that contone jobs keep it.
const std::string contone = R"(<PrintMode type="Contone"><InkSet>A</InkSet><Direction/><Speed>2</Speed>
    <HorizResolution>720</HorizResolution><ValidRasterFormatIds>2</ValidRasterFormatIds></PrintMode>)";
// Format 1 has three channels of two bits and format 2 one channel of eight. Each mode above names
// the one it can use.
const std::string formats = R"(<RasterFormat id="1"><Plane layout="KKnnCC" hres="720" vres="720"/></RasterFormat>
    <RasterFormat id="2"><Plane layout="KKKKKKKK" hres="720" vres="720"/></RasterFormat>)";
// Gives cyan before black, the reverse of the printer's order, and is five pixels wide so that the
// rows need padding.
const PAGEFORMAT small_page{.width = 5, .height = 2, .resolution = {720, 720}, .bits = 2, .channels = "CK"};

class HpJob : public HpRasterTest {
protected:
    // Prints one page as a driver does, and answers whether every step succeeded.
    bool print(const HPRasterlib& printer, const USERGUI& options, const PAGEFORMAT& page = small_page,
               const std::string& to = {})
    {
        // Declared before the job, so that it is closed only after the job has been destroyed; an
        // abort may still write to it.
        KXFILE file = KX_fopen(to.empty() ? (kit.directory / "print").string() : to, "wb");
        // Without a buffer a full disk is noticed at the write itself, inside the library's
        // callback, and not only when the file is closed.
        std::setvbuf(file.get(), nullptr, _IONBF, 0);
        const auto raster = RASTERJOB::startJob(printer, job, &options, page, file.get());
        bool sound = raster && raster->startPage(page) == 0;
        // The low and the high bit plane of each channel: cyan is 0 1 2 3 3, black 3 0 0 0 1.
        const std::uint8_t line[] = {0b01011000, 0b00111000, 0b10001000, 0b10000000, 0};
        // Every row gets the same samples. An eight-bit page of five pixels reads all five bytes
        // of the line, a two-bit page the four of its planes.
        for (unsigned y = 0; sound && y < page.height; ++y) sound = raster->writeScanline(line) == 0;
        // A failed step skips the later ones. The job is then destroyed without its end, which
        // makes it abort.
        return sound && raster->endPage(preview) == 0 && raster->endJob() == 0;
    }

    // The document of a call, without its declaration, layout and addresses.
    std::string document(const char* call) const
    {
        // The first call of that name since the printer was opened; at() throws if there was none.
        const std::string text = kit.calls("hpldrlgl", call).at(0)["text"].toString().toStdString();
        return std::regex_replace(text, std::regex(R"(<\?.*\?>|\n *|0x[0-9a-f]+)"), "");
    }

    // Writes a real image of one row and sets the path that print() passes on. Tests that don't
    // call this print with an empty path and so without a preview.
    void makePreview()
    {
        preview = kit.directory / "preview";
        const OVIMGHEADER header = previewHeader();
        auto file = OVIMG_Create(preview, header);
        ASSERT_EQ(OVIMG_WriteScanlineSB(*file, *scanlinebufAlloc(OVIMG_Format(header)), 0), 0);
        ASSERT_EQ(OVIMG_Close(std::move(file)), 0);
    }

    // The name holds characters that XML must escape, to show that they reach the library as
    // entities.
    KXJOB job{.name = "A & <B>", .user = "anna"};
    std::string preview;

private:
    static OVIMGHEADER previewHeader()
    {
        OVIMGHEADER header;
        header.image_type = OVIMG_TYPE_RGB;
        header.width = 100;
        header.height = 1;
        header.bits = 8;
        header.colour_count = 3;
        header.x_resolution = header.y_resolution = 72;
        return header;
    }
};

TEST_F(HpJob, sendsRowsInThePrintersChannels)
{
    const HPRasterlib printer = open(halftone, formats).value();
    ASSERT_TRUE(print(printer, optionsOf(printer))) << logged;
    // The format's id is gone: it only served to find the format, and the library gets the layout
    // alone.
    EXPECT_EQ(document("HPDRLGL_RasterStart"),
              R"(<RasterFormat><Plane layout="KKnnCC" hres="720" vres="720"/></RasterFormat>)");
    std::ostringstream file;
    file << std::ifstream(kit.directory / "print").rdbuf();
    const PAMIMAGE picture = readPam(file.str()).at(0);
    EXPECT_EQ(picture.channels, "KnC");
    EXPECT_EQ(picture.height, 2u);
    std::string row;
    for (unsigned channel = 0; channel < 3; ++channel, row += ' ')
        for (unsigned x = 0; x < picture.width; ++x) row += char('0' + picture.at(x, 1, channel));
    // The second row, channel by channel. Black comes first although the page gave it last, and
    // "n", which the page lacks, stays 0. Five pixels are filled up to eight with zeros, as in 3 0
    // 0 0 1 0 0 0 for black.
    EXPECT_EQ(row, "30001000 00000000 01233000 ");
}

TEST_F(HpJob, tellsTheLibraryWhatTheOptionsSay)
{
    const std::string start = "<JobInfo><PrinterModel>Heron</PrinterModel><JobTitle>A &amp; &lt;B&gt;</JobTitle>"
                              R"(<PrinterDataProcCallback address="" userData="" cadence="65536"/>)";
    HPRasterlib printer = open(halftone, formats).value();
    // Most of these values are not the defaults, so that each reaches its element by way of its
    // own rule: choice 3 of the two-sided option becomes "Side B", and PIN 42 becomes "0042".
    ASSERT_TRUE(print(printer, optionsOf(printer, {{PAPER_SOURCE, 1},
                                                   {PAPER_CUTTER, 0},
                                                   {DOUBLE_SIDED, 3},
                                                   {CONTINUOUS_PRINTING, 2},
                                                   {DRYING_TIME, 30},
                                                   {PRIVACY_LEVEL, 3},
                                                   {PIN_NUMBER, 42},
                                                   {PRINT_DESTINATION, 4},
                                                   {FOLDING_METHOD, 9},
                                                   {INK_VOLUME, 80},
                                                   {MARGIN_TYPE, 3}})));
    // The whole document is compared, so order counts as much as content. The empty Direction has
    // vanished, "speed" has become "Speed", and "inkSet" has kept its name.
    EXPECT_EQ(
        document("HPDRLGL_JobStart"),
        start +
            "<MediaSource>Sheet</MediaSource><Cutter>Off</Cutter><DualSidePrinting>Side B</DualSidePrinting>"
            "<TailGating>On</TailGating><Accounting><ApplicationVersion>9.1</ApplicationVersion>"
            "<Application>Kelvaro Orvane</Application><AccountableUserName>anna</AccountableUserName></Accounting>"
            "<PrintAreaMode>InkedArea</PrintAreaMode><DryTime>30</DryTime><CompressionControl>0</CompressionControl>"
            "<PrivacyLevel>Pin</PrivacyLevel><PrivacyPin>0042</PrivacyPin><MediaDestination>Folder</MediaDestination>"
            "<FolderInfo><FoldingMethodType>Standard</FoldingMethodType><FoldingMethodEnum>266</FoldingMethodEnum></FolderInfo>"
            "<InkVolume>80</InkVolume>"
            R"(<MarginType method="Crop" oversprayLeft="300" oversprayRight="100" oversprayTop="200" oversprayBottom="50">)"
            R"(NoMargins</MarginType><PrintMode type="Halftone"><MediaTypeId>7</MediaTypeId><Passes>4</Passes><Bpp>2</Bpp>)"
            "<PrinterResolution>720</PrinterResolution><Speed>2</Speed><inkSet>A</inkSet></PrintMode></JobInfo>");

    job.user.clear();
    // No store is open here, so uid 501 has no account, and with the sender's name cleared the
    // number itself has to serve.
    job.ownership = {.uid = 501};
    // This printer has fewer capabilities, so elements such as Cutter, DryTime and PrivacyLevel
    // must be missing from the document.
    printer = open(contone, formats, {CONTONE}, "0x42803").value();
    ASSERT_TRUE(print(printer, optionsOf(printer, {{PAPER_CUTTER, 2}}), {5, 1, {720, 720}, 8, "K"})) << logged;
    // Contone rules show in the print mode: the default media id, an empty Direction that stays,
    // "Speed" under its own name, and InkSet twice.
    EXPECT_EQ(
        document("HPDRLGL_JobStart"),
        start +
            "<MediaSource>Roll</MediaSource><Accounting><ApplicationVersion>9.1</ApplicationVersion>"
            "<Application>Kelvaro Orvane</Application><AccountableUserName>uid 501</AccountableUserName></Accounting>"
            "<CompressionControl>0</CompressionControl><RGBColorManagement>AdobeRGB</RGBColorManagement>"
            R"(<MarginType method="Excluded">Normal</MarginType><PrintMode type="Contone"><MediaTypeId>1000</MediaTypeId>)"
            "<Direction/><HorizResolution>720</HorizResolution><InkSet>A</InkSet><Speed>2</Speed><InkSet>A</InkSet>"
            "</PrintMode></JobInfo>");
}

TEST_F(HpJob, accountsForTheOwnerByName)
{
    ASSERT_EQ(KXInitDB(kit.directory / "items", KXDB_OWNER, {}), 0);
    // The first account has no uid given and stands for the superuser, as the third case below
    // shows.
    ASSERT_TRUE(KXPutNewDBFile<TYPE_USERACCOUNT>("Users", {{.name = "chief"}, {.uid = 101, .gid = 1, .name = "anna"}}));
    const struct {
        int uid;
        const char *user, *name;
    } cases[] = {{101, "berta", "anna"}, {0, "berta", "berta"}, {0, "", "chief"}, {7, "", "uid 7"}};
    // Account names win for ordinary users, the sender's name wins for uid 0, and an unknown uid
    // without a name is written as a number. The checks here don't leave the test on failure, so
    // the store still gets closed.
    for (const auto& c : cases) {
        const HPRasterlib printer = open(halftone, formats).value();
        job.ownership = {.uid = c.uid};
        job.user = c.user;
        EXPECT_TRUE(print(printer, optionsOf(printer)));
        EXPECT_THAT(document("HPDRLGL_JobStart"), HasSubstr("<AccountableUserName>" + std::string(c.name) + "<"));
    }
    // Later tests in this process expect to find no accounts.
    KXCloseDB();
}

TEST_F(HpJob, thePageGrowsByItsMargins)
{
    // Eight pixels by two are 107 by 27 units.
    const struct {
        // The option values of a case. The width starts from eight pixels and not from the page's
        // five, because the output row is padded. The added numbers are the left and right margins
        // together, and the top and bottom ones. Clipped content adds none, except that a
        // borderless page still shrinks by its overspray, here below zero to -293 by -223.
        std::vector<std::pair<unsigned, int>> values;
        int width, height;
    } cases[] = {
        {{}, 107 + 40, 27 + 60},
        {{{PAPER_SOURCE, 1}, {MARGIN_TYPE, 1}}, 107 + 12, 27 + 14},
        {{{MARGIN_TYPE, 2}, {CLIP_CONTENT, 1}}, 107, 27},
        {{{MARGIN_TYPE, 3}, {CLIP_CONTENT, 1}}, 107 - 400, 27 - 250},
    };
    for (const auto& c : cases) {
        const HPRasterlib printer = open(halftone, formats).value();
        ASSERT_TRUE(print(printer, optionsOf(printer, c.values)));
        EXPECT_EQ(document("HPDRLGL_PageStart"), "<PageInfo><Width>" + std::to_string(c.width) + "</Width><Height>" +
                                                     std::to_string(c.height) + "</Height></PageInfo>");
    }
}

TEST_F(HpJob, aFailureIsToldAndLeavesNoJobOpen)
{
    // Without a preview the library would not be asked to embed one, and that case could not fail.
    makePreview();
    // clang-format off
    const struct { const char *call, *message, *last_call; int nth = 1; } cases[] = {
        {"JobStart",          "error 7 while starting job",           "JobStart"},
        {"PageStart",         "Error 7 while starting page",          "JobAbort"},
        {"RasterStart",       "Error 7 while starting raster",        "JobAbort"},
        {"RasterRow",         "Error 7 while writing raster",         "JobAbort", 2},
        {"RasterEnd",         "Error 7 while writing raster",         "JobAbort"},
        {"EmbedPrintPreview", "error 7 while embedding page prewiew", "JobAbort"},
        {"PageEnd",           "error 7 while ending page",            "JobAbort"},
        {"JobEnd",            "error 7 while ending job",             "JobAbort"},
    };
    // clang-format on
    for (const auto& c : cases) {
        const std::string play = std::string(R"("play": [{"result": 7, "call": "HPDRLGL_)") + c.call + R"(", "nth": )" +
                                 std::to_string(c.nth) + "}],";
        const HPRasterlib printer = open(halftone, formats, {}, all_features, play).value();
        EXPECT_FALSE(print(printer, optionsOf(printer))) << c.call;
        // Compared in full, so a failure must be logged once and not again by the steps around it.
        EXPECT_EQ(logged, c.message + std::string("\n"));
        // A job that could not start has no handle and so needs no abort. In every other case, a
        // failed JobEnd included, JobAbort must come last.
        EXPECT_EQ(kit.callNames("hpldrlgl").back(), std::string("HPDRLGL_") + c.last_call);
    }

    const HPRasterlib printer = open(halftone, formats).value();
    const USERGUI options = optionsOf(printer);
    // Every write to this device fails for lack of space, which must lead to the message about the
    // disk instead of a bare error number.
    EXPECT_FALSE(print(printer, options, small_page, "/dev/full"));
    EXPECT_THAT(logged, HasSubstr("Disk full?"));
    // The mode is chosen by channels, so the different depth is noticed only afterwards, but still
    // before the library starts a job.
    EXPECT_FALSE(print(printer, options, {5, 1, {720, 720}, 8, "K"}));
    EXPECT_THAT(logged, HasSubstr("bpp mismatch 8 is not equal to 2"));
    preview += ".gone";
    EXPECT_FALSE(print(printer, options));
    EXPECT_THAT(logged, HasSubstr("Could not open preview file"));
    // Both counts run from the last opening of the printer. The full disk and the missing preview
    // each start a job and abort it, while the wrong depth starts none, so there are two of each.
    EXPECT_EQ(kit.calls("hpldrlgl", "HPDRLGL_JobAbort").size(), kit.calls("hpldrlgl", "HPDRLGL_JobStart").size());
}

TEST_F(HpJob, takesExactlyTheRowsOfItsPage)
{
    const HPRasterlib printer = open(halftone, formats).value();
    const USERGUI options = optionsOf(printer);
    const KXFILE file = KX_fopen("/dev/null", "wb");
    const auto raster = RASTERJOB::startJob(printer, job, &options, small_page, file.get());
    const std::uint8_t line[4] = {};
    ASSERT_EQ(raster->startPage(small_page), 0);
    EXPECT_EQ(raster->writeScanline(line), 0);
    // One of two rows is missing, so the library won't end the page. The page stays open all the
    // same, and the next line is able to complete it.
    EXPECT_EQ(raster->endPage(""), -1);
    EXPECT_EQ(raster->writeScanline(line), 0);
    // A third row on a page of two is refused before it gets to the library, and the page can
    // still be ended.
    EXPECT_EQ(raster->writeScanline(line), -1);
    EXPECT_EQ(raster->endPage(""), 0);
}

TEST_F(HpJob, anotherThreadWaitsForASlowRow)
{
    // The row is slow enough for another thread to try the library meanwhile, and its result of 7
    // makes the print fail.
    const HPRasterlib printer = open(halftone, formats, {}, all_features,
                                     R"("play": [{"call": "HPDRLGL_RasterRow", "delay_ms": 200, "result": 7}],)")
                                    .value();
    auto slow = std::async(std::launch::async, [&] { return print(printer, optionsOf(printer)); });
    while (!kit.waits("hpldrlgl", "HPDRLGL_RasterRow")) std::this_thread::sleep_for(std::chrono::milliseconds(2));
    // Called while the row is still in the library, so opening has to wait its turn.
    EXPECT_TRUE(HPRasterlib::open("Heron", {}, ""));
    // Waits for the other thread to finish, so that the list of calls is complete before it is
    // read.
    EXPECT_FALSE(slow.get());
    const std::vector<std::string> calls = kit.callNames("hpldrlgl");
    // Had opening not waited, one of its calls could stand between the start of the raster and the
    // slow row.
    EXPECT_EQ(*(std::ranges::find(calls, "HPDRLGL_RasterStart") + 1), "HPDRLGL_RasterRow");
}

}  // namespace
