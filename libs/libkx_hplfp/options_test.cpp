#include "kxlib/usergui/options.h"
#include "libs/libkx_hplfp/job.h"
#include "libs/libkx_hplfp/testing/sdk_fixture.h"

using namespace hplfp;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::string chosen(const USERGUI& options)
{
    std::string all;
    for (const USERGUIGADGET& gadget : options.gadgets)
        if (gadget.kind == UG_CHOICE) all += gadget.label + '=' + optionText(&options, gadget.id) + '\n';
    return all;
}

TEST_F(Sdk, offersWhatThePrinterSupports)
{
    USERGUI options = optionsWith();
    EXPECT_EQ(
        chosen(options),
        "Paper type=Photo Gloss Paper\nPrint mode= 300x 300dpi   4 Pass Fast\nPaper Source=Roll1\n"
        "Roll Switching Policy=Printer's default\nPrint Destination=Bin\nDouble Sided Printing=Printer's default\n"
        "Margins=Normal\nClip content by margin=Off\nRGB colourspace=Automatic\n"
        "Rendering intent=Relative Colourimetric\nPaper Cutter=On\nV Trimmer=Off\nDrying time=Normal\n");
    EXPECT_THAT(
        KXUserGuiFindGadget(PRINT_MODE, &options)->choices,
        ElementsAre(" 300x 300dpi   4 Pass Fast", " 600x 600dpi   8 Pass Normal", "1200x1200dpi  16 Pass Best"));
    EXPECT_THAT(KXUserGuiFindGadget(MARGIN_TYPE, &options)->choices,
                ElementsAre("Normal", "Small", "Extended", "Borderless"));

    answer("sampleCapabilities.xml", sample("sampleCapabilities.xml", "Supported=\"true\"", "Supported=\"TRUE\""));
    options.gadgets.push_back({.id = PRINT_AREA});
    updateUSERGUI(*HPLFPSDKlib::openForOptions(model, ""), options, 0);
    EXPECT_EQ(chosen(options), "Paper type=Photo Gloss Paper\nPrint mode= 300x 300dpi   4 Pass Fast\n");
    EXPECT_EQ(options.gadgets.size(), 3u);
}

TEST_F(Sdk, keepsChoicesByTheirTextWhenTheListsChange)
{
    const std::pair<unsigned, std::string> matte{PAPER_TYPE, "Proofing Matte Paper"};
    USERGUI options = optionsWith({{PRINT_MODE, " 600x 600dpi   8 Pass Normal"}, {MARGIN_TYPE, "Borderless"}, matte});
    EXPECT_EQ(optionText(&options, PRINT_MODE), " 600x 600dpi   8 Pass Normal");
    answer("sampleCapabilities.xml", sample("sampleCapabilities.xml", "SmallMargin", "Other"));
    updateUSERGUI(*HPLFPSDKlib::openForOptions(model, ""), options, 0);
    EXPECT_EQ(getMarginKind(&options), MARGINKIND::BORDERLESS);

    options = optionsWith({{PRINT_MODE, "1200x1200dpi  16 Pass Best"}, matte});
    EXPECT_EQ(optionValue(&options, PRINT_MODE, -1), 0) << "this paper lacks the print mode";
}

TEST_F(Sdk, declaresTheColoursThatAPageHasUnlessTheyWereChosenByHand)
{
    using enum hp::RGBNUMBERS;
    const auto stored_earlier = [](int chosen) {
        return USERGUI{.gadgets = {{.id = RGB_COLOURSPACE, .choices = {"Device Calibrated", "sRGB"}, .value = chosen}}};
    };
    const struct {
        const char* what;
        USERGUI options;
        hp::RGBNUMBERS of_srgb_page, of_device_page;
    } cases[] = {
        {"new options", optionsWith(), SRGB, DEVICE},
        {"sRGB by hand", optionsWith({{RGB_COLOURSPACE, "sRGB"}}), SRGB, SRGB},
        {"the device's by hand", optionsWith({{RGB_COLOURSPACE, "Device Calibrated"}}), DEVICE, DEVICE},
        {"an earlier version's preset", stored_earlier(0), SRGB, DEVICE},
        {"an earlier version's choice", stored_earlier(1), SRGB, SRGB},
    };
    for (const auto& c : cases) {
        USERGUI options = c.options;
        for (const char* const when : {" as stored", " after a refresh"}) {
            EXPECT_EQ(declaredNumbers(&options, SRGB), c.of_srgb_page) << c.what << when;
            EXPECT_EQ(declaredNumbers(&options, DEVICE), c.of_device_page) << c.what << when;
            updateUSERGUI(*HPLFPSDKlib::openForOptions(model, ""), options, 0);
        }
    }
}

TEST_F(Sdk, findsThePrintModeFromTheOptionsAlone)
{
    USERGUI options = optionsWith({{PRINT_MODE, "1200x1200dpi  16 Pass Best"}});  // it is a borderless one
    std::filesystem::remove_all("lib");
    const auto mode = getPrintmode(*HPLFPSDKlib::openForJob(&options, model, ""), &options, "RGB");
    ASSERT_TRUE(mode) << logged;
    EXPECT_EQ(mode->resolution, (hp::RESOLUTION{1200, 1200}));
    EXPECT_EQ(mode->raster_config_key, "CONTONE-1200-RGB");
    EXPECT_EQ(mode->media_id, "2000");

    KXUserGuiFindGadget(CURRENT_PRINTMODE, &options)->text_value.resize(200);
    EXPECT_FALSE(HPLFPSDKlib::openForJob(&options, model, ""));
}

TEST_F(Sdk, takesAnotherPrintModeIfThePrinterNoLongerListsTheChosenOne)
{
    USERGUI options = optionsWith({{PRINT_MODE, " 600x 600dpi   8 Pass Normal"}});
    KXUserGuiFindGadget(PAPER_TYPE, &options)->flags &= ~GADGET_PRESET;  // as it is once they have been stored
    std::ofstream(papersOf(model, "").of_model) << sample("medialib.xml", "Passes=\"8\"", "Passes=\"9\"");
    const USERGUI present = withPaper(*HPLFPSDKlib::openForJob(&options, model, ""), options);
    EXPECT_EQ(optionText(&present, PRINT_MODE), " 300x 300dpi   4 Pass Fast");
    EXPECT_EQ(logged, "");
    const auto write = [](std::string_view) { return 0; };
    EXPECT_TRUE(PRINTJOB::startJob({.model = model, .options = options, .resolution = {300, 300}}, write));
    EXPECT_THAT(logged, HasSubstr("lacks the print mode \" 600x 600dpi   8 Pass Normal\""));
    EXPECT_FALSE(PRINTJOB::startJob({.model = model, .options = options, .resolution = {600, 600}}, write));
    EXPECT_THAT(logged, HasSubstr("The page was drawn at 600 x 600 dpi"));
}

TEST_F(Sdk, choosesTheBorderlessOneOfTwoPrintModesByTheMargins)
{
    std::ofstream(papersOf(model, "").of_model) << sample(
        "medialib.xml", "HorizResolution=\"1200\" VertResolution=\"1200\" Passes=\"16\" PrintQuality=\"Best\"",
        "HorizResolution=\"600\" VertResolution=\"600\" Passes=\"8\" PrintQuality=\"Normal\"");
    const auto printer = HPLFPSDKlib::openForOptions(model, "");
    for (const bool borderless : {false, true}) {
        const XMLELEMENT* const mode =
            printer->media().getPrintmode("Photo Gloss Paper", " 600x 600dpi   8 Pass Normal", borderless);
        ASSERT_TRUE(mode);
        EXPECT_EQ(mode->attribute("Borderless") == "true", borderless);
    }
}

TEST_F(Sdk, saysWhyAPrintModeCannotBeUsed)
{
    // clang-format off
    const struct { const char *file, *from, *to, *colourspace, *message; } cases[] = {
        {"medialib.xml",           "",                        "",                      "CMYK", "Cannot find matching rasterformat"},
        {"medialib.xml",           "CONTONE-300-",            "CONTONE-3000-",         "RGB",  "Cannot find matching rasterformat"},
        {"medialib.xml",           "VertResolution=\"300\"",  "VertResolution=\"-\"",  "RGB",  "Cannot extract print resolution"},
        {"medialib.xml",           "COLOR",                   "color",                 "RGB",  "Could not determine a printmode"},
        {"sampleCapabilities.xml", "vres=\"300\"",            "vres=\"600\"",          "RGB",  "Cannot find matching rasterformat"},
        {"sampleCapabilities.xml", "BBBB\"",                  "BBBBKKKK\"",            "RGB",  "bpp mismatch 4 is not equal to 8"},
    };
    // clang-format on
    for (const auto& c : cases) {
        const auto changed = [&](std::string name) {
            return name == c.file ? sample(name, c.from, c.to) : sample(name);
        };
        std::ofstream(papersOf(model, "").of_model) << changed("medialib.xml");
        answer("sampleCapabilities.xml", changed("sampleCapabilities.xml"));
        const USERGUI options = optionsWith();
        logged.clear();
        EXPECT_FALSE(getPrintmode(*HPLFPSDKlib::openForOptions(model, ""), &options, c.colourspace)) << c.to;
        EXPECT_THAT(logged, HasSubstr(c.message)) << c.to;
    }
}

}  // namespace
