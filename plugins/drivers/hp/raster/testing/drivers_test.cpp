// The drivers as their host calls them, over the stand-in of the raster library.

#include "plugins/drivers/common/testing/driver_fixture.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/standins.h"

#include "kxlib/log/log.h"
#include "libs/libkx_hp/options.h"

#include <cstring>
#include <gmock/gmock.h>
#include <set>

using namespace hpraster;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr unsigned PRINTER_MODEL = 1, MATTE_BLACK = 2, MODE_SELECTION = 2;

class HpDrivers : public DriverTest {
protected:
    HpDrivers() { kit.set("hpldrlgl"); }
    // The listener writes into this object, so it is removed here, before logged is destroyed.
    ~HpDrivers() override { LogErrorRemoveClient(listener_); }

    // The page set-up has the driver's options after these values were set, one after the other.
    static PAGESETUP setUp(const DRIVER& driver, SERVER_COLOURSPACE colourspace,
                           const std::vector<std::pair<unsigned, int>>& values = {})
    {
        const auto change = [&](USERGUI& options) {
            for (const auto& [id, value] : values) {
                // The update after each value lets the driver rebuild its gadgets, so a later
                // value lands in the options as the earlier ones left them. The gadget must exist
                // when its turn comes, because the pointer is used at once.
                KXUserGuiFindGadget(id, &options)->value = value;
                EXPECT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, colourspace), 0);
            }
        };
        return pagesetupWith(driver, change, colourspace);
    }

    KITDATA kit;
    std::string logged;

private:
    // Declared after logged, so the string already exists when the first message can arrive.
    const int listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) { logged += message.text + '\n'; });
};

TEST_F(HpDrivers, everyModelPrintsUnderTheLibrarysName)
{
    std::set<std::string> names;
    for (const OUTPUTDRIVERINFO& info : kxdrivers.infos) {
        if (info.family != "HPGL2/RTL") continue;
        const DRIVER driver(info.file_name);
        kit.set("hpldrlgl");
        // With descriptions kept from the driver before, this one might not ask the library at
        // all, and the test for calls below would skip it.
        HPRasterlib::forgetDescriptions();
        const std::optional<USERGUI> options = ENTRY(driver, OutputDriverGetCustomData)(0);
        if (kit.calls("hpldrlgl").empty()) continue;  // a driver over HP's other kit
        const USERGUIGADGET* const models = KXUserGuiFindGadget(PRINTER_MODEL, &options.value());
        const auto printedModel = [&](const std::vector<std::pair<unsigned, int>>& values) {
            const std::string file = printPage(driver, setUp(driver, info.colourspaces[0], values), {}, 8, 1);
            return readPam(file).at(0).comments["JobInfo/PrinterModel"];
        };
        const std::string usual = printedModel({});
        names.insert(usual);
        // The list pointer is tested first because a driver for a single model may have no such
        // gadget.
        for (int row = 0; models && row < std::ssize(models->choices); ++row) {
            const std::string name = printedModel({{PRINTER_MODEL, row}});
            // The library may spell a name with other capitals or make it longer: the choice "HP
            // Designjet Z6800" prints as "HP Designjet Z6800 Photo Production Printer". Hence the
            // comparison in lower case and of the beginning alone.
            EXPECT_THAT(QString(name.c_str()).toLower().toStdString(),
                        testing::StartsWith(QString(models->choices[row].c_str()).toLower().toStdString()));
            names.insert(name);
        }
        if (models) {
            // Rows outside the list, below and above, must fall back to the model that is printed
            // without a choice.
            EXPECT_EQ(printedModel({{PRINTER_MODEL, -1}}), usual) << info.file_name;
            EXPECT_EQ(printedModel({{PRINTER_MODEL, 9}}), usual) << info.file_name;
        }
    }
    EXPECT_THAT(names, testing::IsSupersetOf({"HP Designjet T790 24in", "HP DesignJet Z5600 PostScript",
                                              "HP Designjet T520 24in", "HP Designjet Z6800 Photo Production Printer",
                                              "HP Stitch S300 64in", "HP Latex 110"}));
}

TEST_F(HpDrivers, eachPlaneGoesToItsInk)
{
    // Plane n has its first dot at pixel n. `inked` has the printer's channels in the order of their dots.
    // clang-format off
    const struct { const char* driver; SERVER_COLOURSPACE page; std::vector<std::pair<unsigned, int>> values; const char* inked; } cases[] = {
        {"drv-hp-dj2530.so", CS_CMYK,    {},                                                     "CMYnk"},
        {"drv-hp-dj2530.so", CS_BLACK,   {{MATTE_BLACK, 1}},                                     "nK"},
        {"drv-hp-dj790.so",  CS_CMYK,    {{PAPER_TYPE, 1}, {PRINT_MODE, 0}, {MATTE_BLACK, 1}},   "CMYnK"},
        {"drv-hp-z5600.so",  CS_NCOLOUR, {},                                                     "CMYkR"},
        {"drv-hp-z5600.so",  CS_BLACK,   {},                                                     "k"},
        {"drv-hp-d5800.so",  CS_CMYK,    {},                                                     "CMYK"},
    };
    // clang-format on
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const std::size_t planes = std::strlen(c.inked);
        const auto fill = [&](std::vector<std::uint8_t>& line, unsigned) {
            // The planes lie one after the other in equal shares of the line. In a line of 5 bytes
            // with 5 planes, plane 3 begins at byte 3 and gets 0x10, the dot of pixel 3.
            for (std::size_t plane = 0; plane < planes; ++plane) line[plane * line.size() / planes] = 0x80 >> plane;
        };
        const PAMIMAGE picture = readPam(printPage(driver, setUp(driver, c.page, c.values), {}, 8, 1, fill)).at(0);
        std::string inked;
        for (unsigned x = 0; x < picture.width; ++x)
            for (unsigned channel = 0; channel < picture.depth; ++channel)
                if (picture.at(x, 0, channel)) inked += picture.channels[channel];
        EXPECT_EQ(inked, c.inked) << c.driver;
    }
}

TEST_F(HpDrivers, theOptionsDecideResolutionAndMargins)
{
    const DRIVER latex("drv-hp-latex360.so"), contone("drv-hp-dj2530-contone.so"), screened("drv-hp-dj2530.so");
    PAGESETUP pagesetup = setUp(latex, CS_CMYK, {{PRINT_MODE, 1}});
    USERGUI options = KXGetDBFileUsingKey(pagesetup.driver_options_key).value();
    EXPECT_EQ(optionText(&options, PRINT_MODE), "1200x 600dpi  10 Pass InkDensity  120");
    // The mode's text says 1200x 600dpi, yet the page is to be rendered at 600 in both directions.
    EXPECT_EQ(std::pair(pagesetup.x_resolution, pagesetup.y_resolution), std::pair(600.0, 600.0));

    options = KXGetDBFileUsingKey(setUp(contone, CS_RGB, {{MODE_SELECTION, 1}}).driver_options_key).value();
    // No print mode was set here; it follows from the update after the mode selection.
    EXPECT_EQ(optionText(&options, PRINT_MODE), "300dpi 2 Pass Fast");

    pagesetup = setUp(screened, CS_CMYK, {{PAPER_TYPE, 1}, {PAPER_SOURCE, 1}});
    EXPECT_EQ(std::pair(pagesetup.x_resolution, pagesetup.y_resolution), std::pair(1200.0, 600.0));
    EXPECT_EQ(KXGetDBFileUsingKey(pagesetup.driver_options_key)->gadgets.back().id, MATTE_BLACK);
    MEDIASETUP media{.colourspace = CS_CMYK, .driver_options_key = pagesetup.driver_options_key};
    ASSERT_EQ(ENTRY(screened, OutputDriverGetHardwareMargins)(media), 0);
    // The quotients are 0.125 and about 0.667, so exchanged margins would be noticed.
    EXPECT_EQ(media.hardware_margin_top, 1200 / 9600.0);
    EXPECT_EQ(media.hardware_margin_bottom, 6400 / 9600.0);

    PAGESETUP without_options{.colourspace = CS_CMYK};
    EXPECT_EQ(ENTRY(screened, OutputDriverGetResolution)(without_options), -1);
}

TEST_F(HpDrivers, aStoredProfileOrdersThePlanesAndMustHaveEveryInk)
{
    const DRIVER driver("drv-hp-dj2530.so");
    PAGESETUP pagesetup = setUp(driver, CS_BLACK);
    PAPERPROFILE profile = ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup).value();
    // The grey band normally comes first; reversed, the first plane of the page belongs to the
    // black ink.
    std::ranges::reverse(profile.bands);
    pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("black first", profile)->key;
    const auto first_plane = [](std::vector<std::uint8_t>& line, unsigned) { line[0] = 0x80; };
    const PAMIMAGE picture = readPam(printPage(driver, pagesetup, {}, 8, 1, first_plane)).at(0);
    EXPECT_EQ(picture.at(0, 0, unsigned(picture.channels.find('k'))), 1u);

    // After the reversal the last band is the grey one, so one band is left for two inks and
    // nothing may be printed.
    profile.bands.pop_back();
    pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("no grey", profile)->key;
    EXPECT_EQ(printPage(driver, pagesetup, {}, 8, 1), "");
    EXPECT_THAT(logged, HasSubstr("The paper profile has 1 bands; the printer takes 2"));
}

TEST_F(HpDrivers, theStitchCalibratesWhenItsModelAndAddressAreKnown)
{
    const DRIVER driver("drv-hp-stitch-s500.so");
    const auto calibrate = ENTRY(driver, OutputDriverCreatePrinterFunctionJob);
    const std::string file = kit.directory / "function";
    kit.set("unilib");
    const int printer = storeNetworkPrinter("10.0.0.9", "drv-hp-stitch-s500.so");
    // The printer has an address, but no stored page set-up yet from which its model could be
    // learnt.
    EXPECT_EQ(calibrate(printer, file, 0), -1);
    EXPECT_THAT(logged, HasSubstr("Could not determine the modelname of the printer"));

    PAGESETUP pagesetup = setUp(driver, CS_CMYK, {{PRINTER_MODEL, 0}});
    pagesetup.printer_key = KXDBFindKeyFromId(printer);
    pagesetup.media_key =
        KXPutNewDBFile<TYPE_MEDIASETUP>("media", {.driver_options_key = pagesetup.driver_options_key})->key;
    ASSERT_TRUE(KXPutNewDBFile<TYPE_PAGESETUP>("set-up", pagesetup));
    EXPECT_EQ(calibrate(printer, file, 1), -1);
    EXPECT_EQ(calibrate(printer, file, 0), 0);
    // The file must exist, as file_size throws otherwise, but stays empty: the calibration went
    // out through the library.
    EXPECT_EQ(std::filesystem::file_size(file), 0u);
    // The exact list also proves that the two refused attempts above never reached the library.
    EXPECT_THAT(kit.callNames("unilib"),
                ElementsAre("createContext", "triggerCalibration", "deleteBuffer", "deleteContext"));
    EXPECT_EQ(kit.calls("unilib").at(0)["model"].toString().toStdString(), "HP Stitch S300 64in");
}

}  // namespace
