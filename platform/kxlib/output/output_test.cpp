/*
 * Tests what happens to a page between imaging and the printer: separation, line layout, print
 * files, paper profiles and printer status. The fixture gives each test a folder of its own and
 * makes it the current directory, because files go to the relative folder "raster". Tests of print
 * files count what is left there to see who owns them. The others work on structures in memory,
 * apart from the separation test, which writes a small image first.
 */
#include "kxlib/output/driverobject.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/output/preprocess.h"
#include "kxlib/output/printerstatus.h"
#include "kxlib/raster/ovimg.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

PAPERPROFILE profileOf(std::initializer_list<unsigned> bits)
{
    PAPERPROFILE profile;
    // Band types are numbered from 1 in the order of the depths, so no two bands of a profile
    // share one.
    for (const unsigned b : bits)
        profile.bands.push_back({.bits = std::uint16_t(b), .band_type = BANDTYPE(profile.bands.size() + 1)});
    return profile;
}

class Output : public testing::Test {
protected:
    void SetUp() override
    {
        std::filesystem::create_directories(folder_ + "/raster");
        // The current directory belongs to the whole process, so these tests can't run in several
        // threads at once.
        std::filesystem::current_path(folder_);
    }
    void TearDown() override
    {
        // Leaves the folder before deleting it, so that the process isn't left in a directory that
        // no longer exists.
        std::filesystem::current_path("/");
        std::filesystem::remove_all(folder_);
    }
    static std::size_t filesLeft()
    {
        return std::size_t(std::distance(std::filesystem::directory_iterator("raster"), {}));
    }
    static std::unique_ptr<OutputDriverObject> makeObject(const PAPERPROFILE& profile, unsigned width = 10)
    {
        // The job name contains slashes and ".." on purpose: its file still has to end up directly
        // in "raster".
        return CreateOutputDriverObject(profile, {}, KXJOB{.name = "../a/b"}, width, 5, CS_CMYK, 600, 300, 1, 3,
                                        ".prn");
    }
    // The process number keeps test programs that run at the same time out of each other's
    // folders.
    const std::string folder_ = testing::TempDir() + "output_test_" + std::to_string(::getpid());
};

}  // namespace

TEST_F(Output, screenPrintingSeparatesInksAndRefusesLight)
{
    const struct {
        const char* what;
        std::vector<CMYKCOLOUR> colours;
        OVIMGTYPE type;
        int result;
    } cases[] = {
        {"one plate", {{.name = "Gold"}}, OVIMG_TYPE_SEPARATIONS, 0},
        {"CMYK", {{.name = "Cyan"}, {.name = "Magenta"}, {.name = "Yellow"}, {.name = "Black"}}, OVIMG_TYPE_CMYK, 1},
        {"RGB", {{.name = "Red"}, {.name = "Green"}, {.name = "Blue"}}, OVIMG_TYPE_RGB, -1},
        {"grey, the film of its black ink", {{.name = "Grey"}}, OVIMG_TYPE_GREY, 0},
    };
    for (const auto& c : cases) {
        OVIMGHEADER header{.width = 4, .height = 1, .image_type = c.type};
        header.colour_count = unsigned(c.colours.size());
        // Only the separations file names its inks in the header. For the other types the header
        // has just their number, and the names are in the job's page.
        if (c.type == OVIMG_TYPE_SEPARATIONS) header.colours = c.colours;
        auto file = OVIMG_Create("page.ovg", header);
        ASSERT_TRUE(file);
        OVIMG_WriteScanline(*file, std::vector<std::uint8_t>(4 * c.colours.size()).data(), 0);
        ASSERT_EQ(OVIMG_Close(std::move(file)), 0);
        const KXJOB job{.output_pages = {{.type = PAGE_IMAGED, .files = {{.path = "page.ovg"}}, .colours = c.colours}}};
        // 1 means that the job will be separated, 0 that it needn't be, and -1 that it can't be.
        // Without the option for screen printing the answer is 0 for all four.
        EXPECT_EQ(AutoSeparateCheckIfKXJobWillSeparate(job, {.options2 = OPTION2_SCREENPRINT}), c.result) << c.what;
        EXPECT_EQ(AutoSeparateCheckIfKXJobWillSeparate(job, {}), 0) << c.what;
    }
}

TEST_F(Output, linesAreLaidOutByThePlanesOfTheProfile)
{
    const struct {
        // Depths of one line of 10 pixels. A bit plane takes 2 bytes there, so four planes of 2
        // bits have a stride of 4 and a line of 16.
        std::initializer_list<unsigned> bits;
        unsigned plane_line, stride, line;
        std::size_t last;
    } cases[] = {
        {{1, 1, 1, 1}, 2, 2, 8, 6},         {{2, 2, 2, 2}, 2, 4, 16, 12}, {{8, 8, 8, 8}, 10, 10, 40, 30},
        {{16, 16, 16, 16}, 10, 20, 80, 60}, {{4, 4, 2, 6}, 2, 8, 32, 20},
    };
    for (const auto& c : cases) {
        const auto object = makeObject(profileOf(c.bits));
        ASSERT_TRUE(object);
        EXPECT_EQ(object->bytes_per_plane_line, c.plane_line);
        EXPECT_EQ(object->plane_stride, c.stride);
        EXPECT_EQ(object->bytes_per_line, c.line);
        // The last plane, which shows whether differing depths add up: 8 + 8 + 4 = 20 in the mixed
        // case.
        EXPECT_EQ(OutputDriverPlaneOffset(*object, 3), c.last);
        EXPECT_EQ(OutputDriverUpdateDimensions(*object, 20, 7, 600, 600), 0);
        // At 20 pixels a bit plane grows from 2 bytes to 3, so the line is half as long again,
        // while contone doubles.
        EXPECT_EQ(object->bytes_per_line, *c.bits.begin() < 8 ? c.line / 2 * 3 : c.line * 2);
    }
    EXPECT_FALSE(makeObject(profileOf({1}), 0));
}

TEST_F(Output, printFilesBelongToThePageUntilAJobTakesThem)
{
    KXJOB job;
    {
        const auto object = makeObject(profileOf({1}));
        ASSERT_TRUE(object);
        EXPECT_EQ(std::filesystem::path(object->file_names.at(0)).parent_path(), "raster");
        // Removes the file from creation, so that the two added below are the only ones.
        ASSERT_EQ(FreeAllOutputDriverScratchFiles(*object), 0);
        ASSERT_EQ(AddOutputDriverScratchFile(*object, "page", ".prn"), 0);
        ASSERT_EQ(AddOutputDriverScratchFile(*object, "page", ".bmp"), 0);
        ASSERT_EQ(OpenOutputDriverScratchFiles(*object), 0);
        // Only the first file gets data, so the page's size of 4 below is 4 + 0.
        std::fputs("data", object->files.at(0).get());
        EXPECT_EQ(filesLeft(), 2u);
        ASSERT_EQ(OutputDriverUpdateKXJOB(*object, job), 0);
    }
    // The object is gone by now, yet both files remain, since the job took them over.
    EXPECT_EQ(filesLeft(), 2u);
    const RIPJOBPAGE& page = job.output_pages.at(0);
    EXPECT_EQ(page.type, PAGE_PRINT);
    EXPECT_EQ(page.files.at(0).size, 4u);
    EXPECT_EQ(page.size, 4u);
    EXPECT_TRUE(page.files.at(1).path.ends_with(".bmp"));
    EXPECT_EQ(page.width * page.height, 50u);

    // The temporary object lives until the end of this statement. It makes and opens a third file
    // and takes it along, so the count stays at 2.
    ASSERT_EQ(OpenOutputDriverScratchFiles(*makeObject(profileOf({1}))), 0);
    EXPECT_EQ(filesLeft(), 2u) << "an object that merely goes away removes its files";
}

TEST_F(Output, aFullDiskFailsThePage)
{
    const auto object = makeObject(profileOf({1}));
    ASSERT_TRUE(object);
    std::filesystem::remove(object->file_names.at(0));
    // Opening /dev/full works and writing to it fails for want of space. The four bytes wait in
    // the buffer, so the error appears only when OutputDriverUpdateKXJOB closes the file.
    std::filesystem::create_symlink("/dev/full", object->file_names.at(0));
    ASSERT_EQ(OpenOutputDriverScratchFiles(*object), 0);
    std::fputs("data", object->files.at(0).get());
    KXJOB job;
    EXPECT_EQ(OutputDriverUpdateKXJOB(*object, job), -1);
    // A failed page must not reach the job, or an incomplete file would be printed.
    EXPECT_TRUE(job.output_pages.empty());
}

TEST_F(Output, fillsInWhatAPaperProfileLacks)
{
    PAPERPROFILE profile = profileOf({2, 2, 8});
    profile.driver_file_name = "heron.so";
    profile.bands[1].levels = 3;
    profile.bands[1].dot_values = {0, 1, 3};
    // The media set-up fills gaps only: the profile keeps its own driver but takes the colour
    // space. The missing vertical resolution follows the horizontal one.
    RepairPaperProfile(
        profile,
        MEDIASETUP{.driver_file_name = "swan.so", .x_resolution = 720, .y_resolution = 0, .colourspace = CS_CMYK});
    EXPECT_EQ(profile.driver_file_name, "heron.so");
    EXPECT_EQ(profile.colourspace, CS_CMYK);
    EXPECT_EQ(profile.y_resolution, 720);
    // Each band adds 100, so the limit for three inks together is 300.
    EXPECT_EQ(profile.ink_limits, (std::vector<double>{100, 200, 300}));
    EXPECT_EQ(profile.bands[0].dot_values, (std::vector<std::uint16_t>{0, 1, 2, 3}));
    EXPECT_EQ(profile.bands[1].dot_values, (std::vector<std::uint16_t>{0, 1, 3}));
    // Tones go by the position among the levels and not by the dot value: the second of three
    // levels is 0.5, although its dot is 1 out of 3.
    EXPECT_EQ(profile.bands[1].tone_values, (std::vector<double>{0, 0.5, 1}));
    // The contone band of 8 bits gets no table of tones.
    EXPECT_TRUE(profile.bands[2].tone_values.empty());
}

TEST_F(Output, makesAProfileForEachColourSpace)
{
    PAPERPROFILE printer;
    // In the order of a printer, with light inks, grey and white among the rest. The profiles
    // below leave those out and put the four process colours first, then orange and violet.
    for (const BANDTYPE type : {BAND_LIGHT_CYAN, BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_GREY, BAND_BLACK,
                                BAND_ORANGE, BAND_WHITE, BAND_VIOLET})
        printer.bands.push_back({.band_type = type});
    using TYPES = std::vector<BANDTYPE>;
    const struct {
        SERVER_COLOURSPACE colourspace;
        const PAPERPROFILE* printer;
        TYPES types;
    } cases[] = {
        {CS_BLACK, nullptr, {BAND_BLACK}},
        {CS_CMYK, nullptr, {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK}},
        {CS_RGB, nullptr, {BAND_RED, BAND_RGB_GREEN, BAND_BLUE}},
        {CS_SEPARATIONS, nullptr, {BAND_BLACK}},
        {CS_CMYKNCOLOUR, &printer, {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_ORANGE, BAND_VIOLET}},
        {CS_NCOLOUR, &printer, {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_ORANGE, BAND_VIOLET}},
    };
    for (const auto& c : cases) {
        PAGESETUP pagesetup;
        pagesetup.colourspace = c.colourspace;
        const auto profile = defaultColourspacePaperProfileFromPagesetup(pagesetup, 8, 256, c.printer);
        ASSERT_TRUE(profile);
        TYPES types;
        for (const PAPERPROFILEBAND& band : profile->bands) types.push_back(band.band_type);
        EXPECT_EQ(types, c.types) << c.colourspace;
    }
}

TEST_F(Output, aNewCartridgeIsNotLowForever)
{
    // The percent sign in the second text would do harm if the text were used as a format, as
    // would the "%s" further down.
    constexpr STATUSCODEENTRY warnings[] = {{1, 0, "Ink is low"}, {2, 0, "100 % full"}};
    PRINTERSTATUS status{.inks = {{.name = "PK", .colour = BAND_BLACK}, {.name = "MK", .colour = BAND_BLACK}},
                         .tanks = {{}}};
    // The result is 0 for a code in the table and 1 for an unknown one, which is still added to
    // the warnings, with a text made from its number.
    EXPECT_EQ(processWarningcodePrinterstatus(status, 2, warnings), 0);
    EXPECT_EQ(processWarningcodePrinterstatus(status, 3, warnings), 1);
    // The last argument pads the number with zeros: 0x10A becomes "010A", while 3 above stays "3".
    EXPECT_EQ(processWarningcodePrinterstatus(status, 0x10A, warnings, 4), 1);
    EXPECT_EQ(status.warnings,
              (std::vector<PRINTERSTATUSLINE>{
                  {2, LINE_GENERAL, "100 % full"}, {3, LINE_GENERAL, "Code 3"}, {0x10A, LINE_GENERAL, "Code 010A"}}));
    processErrorcodePrinterstatus(status, 1, warnings);
    appendErrorPrinterstatus(status, 7, LINE_MEDIA, "Jam");
    processInfocodePrinterstatus(status, 1, warnings);
    appendInfoPrinterstatus(status, 8, LINE_INK, "%s");
    appendWarningPrinterstatus(status, 9, LINE_INK, "Old");
    EXPECT_EQ(status.errors, (std::vector<PRINTERSTATUSLINE>{{1, LINE_GENERAL, "Ink is low"}, {7, LINE_MEDIA, "Jam"}}));
    EXPECT_EQ(status.infos, (std::vector<PRINTERSTATUSLINE>{{1, LINE_GENERAL, "Ink is low"}, {8, LINE_INK, "%s"}}));
    EXPECT_EQ(status.warnings.back().code, 9u);
    // Both inks are black, so the name has to decide which of them is low.
    updateInkStatePrinterstatus(status, "MK", BAND_BLACK, INK_LOW);
    updateTankStatePrinterstatus(status, 0, INK_EMPTY);
    // There is only one tank, so this index lies beyond the list and must change nothing.
    updateTankStatePrinterstatus(status, 1, INK_EMPTY);
    EXPECT_EQ(status.inks[0].state, INK_OK);
    EXPECT_EQ(status.inks[1].state, INK_LOW);
    EXPECT_TRUE(hasInkPrinterstatus(status, "", BAND_BLACK));
    // Messages go, but inks and tanks stay in their lists with their states back at INK_OK. A
    // warning from an old cartridge would otherwise stay after it is replaced.
    resetPrinterstatus(status);
    EXPECT_TRUE(status.warnings.empty());
    EXPECT_EQ(status.inks.size(), 2u);
    EXPECT_EQ(status.inks[1].state, INK_OK);
    EXPECT_EQ(status.tanks[0].state, INK_OK);
}

TEST_F(Output, aPrintersTextsCanControlNoTerminal)
{
    PRINTERSTATUS status{.infos = {{.text = "Serial\x1b[2J\x7f: \xc3\xa9\xc2\x9b\xc2"}},
                         .inks = {{.name = "Cy\nan"}},
                         .jobname = std::string("a\0b", 3)};
    removeControlCharacters(status);
    // Escape and delete each become a space. The pair C2 9B is a control character in UTF-8 and
    // becomes a single space, while the letter C3 A9 stays. The lone C2 at the end is an
    // incomplete character and stays too.
    EXPECT_EQ(status.infos[0].text, "Serial [2J : \xc3\xa9 \xc2");
    EXPECT_EQ(status.inks[0].name + status.jobname, "Cy ana b");
}

TEST_F(Output, findsTheBandsOfAProfile)
{
    auto profile = CreateDefaultPaperProfileFromPagesetup({.colourspace = CS_HEXACHROME}, 2, 4);
    ASSERT_TRUE(profile);
    // Indices count from 0, so orange and green follow the four process colours. A band that the
    // profile lacks gives -1, which callers must check before using it as an index.
    EXPECT_EQ(findBandindexInPaperprofile(*profile, BAND_ORANGE), 4);
    EXPECT_EQ(findBandindexInPaperprofile(*profile, BAND_GREEN), 5);
    EXPECT_EQ(findBandindexInPaperprofile(*profile, BAND_WHITE), -1);
}
