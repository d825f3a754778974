// The three plug-ins as their host calls them.

#include "kxlib/plugins/destination.h"
#include "kxlib/log/log.h"
#include "plugins/drivers/common/testing/driver_fixture.h"
#include "tests/support/standins.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

using HpLfp = DriverTest;
// Gadget ids by which the test finds options; they have to agree with the ids that the drivers
// give them.
constexpr unsigned PRINTER_MODEL = 1, PAPER_TYPE = 8192, PRINT_MODE = 8193, V_TRIMMER = 8210;

// Runs work with a log listener attached and returns the texts it caught, one to a line. The
// listener writes to a local variable, so it has to be removed before the function returns.
std::string errorsOf(const std::function<void()>& work)
{
    std::string logged;
    const int listener = LogErrorAddClient([&](const LOGMESSAGE& message) { logged += message.text + '\n'; });
    work();
    LogErrorRemoveClient(listener);
    return logged;
}

TEST_F(HpLfp, everyModelHasItsOwnOptionsAndPrintsWhatItGets)
{
    const struct {
        const char *file, *first_paper;
        unsigned flags;
        int models;
    } series[] = {{"drv-hp-z9-contone.so", "Photo Gloss Paper", 0xa18088, 8},
                  {"drv-hp-dj2600-contone.so", "Coated Paper", 0xa10088, 5},
                  {"drv-hp-dj1700-contone.so", "Coated Paper", 0xa10088, 2}};
    KITDATA data;
    for (const auto& s : series) {
        const DRIVER driver(s.file);
        EXPECT_EQ(ENTRY(driver, OutputDriverGetInfo)()->flags, s.flags);
        for (int row = 0; row < s.models; ++row) {
            std::string model;
            const auto choose = [&](USERGUI& options) {
                KXUserGuiFindGadget(PRINTER_MODEL, &options)->value = row;
                KXUserGuiFindGadget(PRINT_MODE, &options)->value = 1;
                // The papers and the trimmer follow from the model, so the checks below come after
                // the update that refits the options to the row just set.
                ASSERT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, CS_RGB), 0);
                model = optionText(&options, PRINTER_MODEL);
                EXPECT_EQ(optionText(&options, PAPER_TYPE), s.first_paper);
                // T1700dr must have the trimmer and T1700 must not.
                EXPECT_EQ(KXUserGuiFindGadget(V_TRIMMER, &options) != nullptr,
                          testing::Value(model, testing::ContainsRegex("dr|XL|Pro")))
                    << model;
            };
            const PAGESETUP pagesetup = pagesetupWith(driver, choose, CS_RGB);
            SCOPED_TRACE(model);
            EXPECT_EQ(pagesetup.x_resolution, 600);
            MEDIASETUP media{.colourspace = CS_RGB, .driver_options_key = pagesetup.driver_options_key};
            ASSERT_EQ(ENTRY(driver, OutputDriverGetHardwareMargins)(media), 0);
            // 1920 / 9600 is 0.2. The four margins all differ, so two swapped sides would show.
            EXPECT_EQ(std::vector({media.hardware_margin_top, media.hardware_margin_bottom, media.hardware_margin_left,
                                   media.hardware_margin_right}),
                      std::vector({1920 / 9600., 2080 / 9600., 1600 / 9600., 1760 / 9600.}));

            // Starts the record of calls afresh, so that at(0) below is this row's printer and not
            // that of an earlier row.
            data.set("hplfpsdk");
            constexpr unsigned width = 37, height = 11;
            // Neighbouring bytes and lines differ. The largest value compared is 2 * 37 + 36 + 10
            // * 5 = 160, so nothing wraps at 256.
            const auto fill = [](std::vector<std::uint8_t>& line, unsigned y) {
                for (unsigned i = 0; i < line.size(); ++i) line[i] = std::uint8_t(i + 5 * y);
            };
            const PAMIMAGE page = readPam(printPage(driver, pagesetup, {}, width, height, fill)).at(0);
            std::vector<std::uint16_t> expected;
            for (unsigned i = 0; i < width * height * 3; ++i)
                expected.push_back(i % 3 * width + i / 3 % width + i / 3 / width * 5);
            EXPECT_EQ(page.samples, expected);
            EXPECT_EQ(data.calls("hplfpsdk", "hplfpsdk_getNewPrinter").at(0)["model"].toString().toStdString(), model);
        }
    }
}

TEST_F(HpLfp, refusesPagesThatItCannotPrint)
{
    const DRIVER driver("drv-hp-z9-contone.so");
    const PAGESETUP good = pagesetupWith(driver, {}, CS_RGB);
    PAGESETUP cmyk = good, lost = good;
    cmyk.colourspace = CS_CMYK;
    // One off from the key that was stored, so it leads to no options.
    ++lost.driver_options_key.low;
    for (const auto& c : {std::pair{cmyk, "Unsupported colourspace"}, {lost, "Cannot load printer custom"}})
        EXPECT_THAT(errorsOf([&] { EXPECT_EQ(printPage(driver, c.first, {}, 10, 10), ""); }), HasSubstr(c.second));

    // Puts a link to /dev/full in place of the output file before the driver is initialised.
    // Opening that device works and writing to it fails, so Init still succeeds and the error has
    // to come from the lines or the close.
    const auto onFullDisk = [&](OutputDriverObject& object) {
        std::filesystem::remove(object.file_names.at(0));
        std::filesystem::create_symlink("/dev/full", object.file_names.at(0));
        EXPECT_EQ(ENTRY(driver, OutputDriverInit)(object), 0);
        return writeLines(driver, object, {}) && ENTRY(driver, OutputDriverClose)(object) == 0;
    };
    // The 300 bytes of the small page can wait in a buffer until the close, while the 12 million
    // of the large one can't. The failure must be reported on both ways.
    for (const unsigned size : {10, 2000})
        EXPECT_THAT(errorsOf([&] { EXPECT_EQ(printWith(driver, good, {}, size, size, onFullDisk), ""); }),
                    HasSubstr("Disk full?"));
}

TEST_F(HpLfp, deliversAChartOnlyToAPrinterOnTheNetwork)
{
    const DRIVER driver("drv-hp-z9-contone.so");
    const DESTINATION folder{.plugin_file_name = "folder.so"},
        port{.plugin_file_name = "rawsocket.so", .address = "127.0.0.1"};
    const CALCHECKCHART chart{.patches_per_row = 1, .patches = {{.flags = COLOUR_LAB}}};
    KXJOB job{
        .output_pages = {{.x_resolution = 300, .y_resolution = 300, .type = PAGE_CALCHECK, .calcheck_chart = chart},
                         {.x_resolution = 300, .y_resolution = 300, .type = PAGE_PRINT, .files = {{.path = "gone"}}}}};
    const ABORTFLAG abort = 0;
    // The folder is refused for what it is. The raw socket passes that check, and the job then
    // fails on the file of its print page, which doesn't exist.
    for (const auto& c : {std::pair{folder, "Only network connected"}, {port, "Cannot open gone for read"}})
        EXPECT_THAT(errorsOf([&] { EXPECT_EQ(ENTRY(driver, DestinationPrintJob)(1, job, &c.first, abort), -1); }),
                    HasSubstr(c.second));
}

}  // namespace
