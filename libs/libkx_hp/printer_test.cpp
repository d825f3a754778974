/*
 * Checks which options a printer's description leads to, and which print mode and raster format
 * those options choose. The tests open a printer from XML fragments, a MODEUSE and feature bits,
 * have optionsOf make its options, and compare their lists and texts or the result of
 * getPrintmode. The order of the settings given to optionsOf matters, since the paper type decides
 * which print modes are on offer.
 */
#include "libs/libkx_hp/testing/test_printer.h"

#include "kxlib/usergui/options.h"

using namespace hpraster;
using enum HPRASTERLIB_PRINTMODETYPE;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using HpPrinter = HpRasterTest;

// The third halftone mode names no paper and so shows up under both Gloss and Plain. The gray
// contone mode is in none of the lists expected below.
const std::string modes = R"(
 <PrintMode type="Halftone"><MediaTypeId uniqueId="7">Plain</MediaTypeId><HorizResolution>600</HorizResolution>
  <Passes>4</Passes><Direction>Bi</Direction></PrintMode>
 <PrintMode type="Halftone"><MediaTypeId uniqueId="8">Gloss</MediaTypeId><HorizResolution>1200</HorizResolution>
  <VertResolution>600</VertResolution><PassesNumber>12</PassesNumber></PrintMode>
 <PrintMode type="Halftone"><PrinterResolution>300</PrinterResolution><Quality>Draft</Quality></PrintMode>
 <PrintMode type="Contone"><HorizResolution>1200</HorizResolution><color>COLOR</color><speed>3</speed>
  <InkDensity>90</InkDensity><EfficiencyMode>On</EfficiencyMode></PrintMode>
 <PrintMode type="Contone"><HorizResolution>600</HorizResolution><PassesNumber>6</PassesNumber>
  <printQuality>Best</printQuality></PrintMode>
 <PrintMode type="Contone"><HorizResolution>150</HorizResolution><color>gray</color></PrintMode>)";

// The choices are copied, because callers pass options that end with the same statement. An option
// that isn't there gives an empty list.
std::vector<std::string> choices(const USERGUI& options, unsigned id)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, &options);
    return gadget ? gadget->choices : std::vector<std::string>();
}

std::vector<unsigned> ids(const USERGUI& options)
{
    std::vector<unsigned> all;
    for (const USERGUIGADGET& gadget : options.gadgets) all.push_back(gadget.id);
    return all;
}

TEST_F(HpPrinter, printModesFollowThePaperAndKeepTheirChoice)
{
    const HPRasterlib printer = open(modes, "").value();
    EXPECT_THAT(choices(optionsOf(printer), PAPER_TYPE), ElementsAre("Unknown", "Gloss", "Plain"));
    EXPECT_THAT(choices(optionsOf(printer, {{PAPER_TYPE, 1}}), PRINT_MODE),
                ElementsAre("1200x600dpi 12 Pass", "300dpi Draft"));
    // The settings apply in order: Gloss, its second mode, then Plain. The choice is kept by its
    // text, as 300dpi Draft is number 1 under Gloss but 0 under Plain, where 1 would be the 600dpi
    // mode.
    const USERGUI kept = optionsOf(printer, {{PAPER_TYPE, 1}, {PRINT_MODE, 1}, {PAPER_TYPE, 2}});
    EXPECT_THAT(choices(kept, PRINT_MODE), ElementsAre("300dpi Draft", "600dpi 4 Pass Bi"));
    EXPECT_EQ(optionText(&kept, PRINT_MODE), "300dpi Draft");

    EXPECT_THAT(choices(optionsOf(open(modes, "", {CONTONE}).value()), PRINT_MODE),
                ElementsAre("1200dpi Speed 3 InkDensity 90 EfficiencyMode On", "600dpi 6 Pass Best"));
    // Padded numbers make the order of the texts agree with that of the values; in the list above
    // 1200dpi comes before 600dpi. With 0 for the features, speed, ink density and efficiency mode
    // drop out of the name.
    EXPECT_THAT(
        choices(optionsOf(open(modes, "", {.type = CONTONE, .sort_numerically = true}, "0").value()), PRINT_MODE),
        ElementsAre(" 600dpi   6 Pass Best", "1200dpi"));

    const USERGUI nameless = optionsOf(
        open(R"(<PrintMode type="Halftone"><MediaTypeId uniqueId="9"/><Passes>2</Passes></PrintMode>)", "").value());
    EXPECT_EQ(optionText(&nameless, PAPER_TYPE), "9");
    EXPECT_EQ(optionText(&nameless, PRINT_MODE), "2 Pass");
}

TEST_F(HpPrinter, optionsComeAndGoWithItsFeatures)
{
    // These older choices lack the printer's third one. Renewing the options must add it and still
    // keep Off, whose value is 0.
    USERGUI old{.gadgets = {{.id = PAPER_CUTTER, .choices = {"Off", "On"}, .value = 0}}};
    USERGUI options = optionsOf(open(modes, "", {CONTONE}).value(), {{DRYING_TIME, 40}}, old);
    EXPECT_THAT(ids(options), ElementsAre(8192, 8193, 8194, 8203, 8205, 8204, 8200, 8207, 8197, 8195, 8196, 8199, 8198,
                                          8201, 8202, 8206));
    EXPECT_THAT(choices(options, PAPER_CUTTER), ElementsAre("Off", "On", "Printer's default"));
    EXPECT_EQ(optionText(&options, PAPER_CUTTER), "Off");
    EXPECT_EQ(optionText(&options, RGB_COLOURSPACE), "Automatic");
    EXPECT_EQ(optionValue(&options, DRYING_TIME, -1), 40);
    EXPECT_THAT(choices(options, MARGIN_TYPE), ElementsAre("Normal", "Small", "Extended", "Borderless"));

    // The full set goes in as the old options, so this shows that options without a feature behind
    // them are removed: sixteen ids shrink to four.
    options = optionsOf(open(modes, "", {STANDARD}, "0x401000").value(), {}, options);
    EXPECT_THAT(ids(options), ElementsAre(8194, 8203, 8200, 8206));
    EXPECT_THAT(choices(options, MARGIN_TYPE), ElementsAre("Normal"));
    EXPECT_EQ(choices(options, PRINT_DESTINATION).back(), "Generic Accessory");
}

TEST_F(HpPrinter, choosesTheFirstRasterFormatThatTakesThePage)
{
    // A channel has as many bits as its letter has places: KKCC with MMYY gives 2 for each of four
    // channels, and KKK gives the 3 that is refused. Format 3 is format 4 with eight places of R
    // added; the halftone case takes it for a K page, while the contone and standard cases go on
    // to format 4.
    const std::string formats = R"(
      <RasterFormat id="1"><Plane layout="KKCC" hres="1200" vres="600"/><Plane layout="MMYY"/></RasterFormat>
      <RasterFormat id="2"><Plane layout="K" hres="1200" vres="600"/></RasterFormat>
      <RasterFormat id="3"><Plane layout="KKKKKKKKRRRRRRRR" hres="600" vres="600"/></RasterFormat>
      <RasterFormat id="4"><Plane layout="KKKKKKKK" hres="600" vres="600"/></RasterFormat>
      <RasterFormat id="5"><Plane layout="KKK" hres="1200" vres="600"/></RasterFormat>)";
    using enum RENDERRESOLUTION;
    // clang-format off
    const struct { const char* type; MODEUSE use; const char *ids, *channels, *outcome; } cases[] = {
        {"Halftone", {HALFTONE},          ",2,,1", "K",    "K 1 1200x600"},
        {"Halftone", {HALFTONE},          "2,1",   "CMYK", "KCMY 2 1200x600"},
        {"Halftone", {HALFTONE, SMALLER}, "2,3,4", "K",    "KR 8 600x600"},
        {"Contone",  {CONTONE, SMALLER},  "2,3,4", "K",    "K 8 600x600"},
        {"Standard", {STANDARD},          "2,3,4", "K",    "K 8 600x600"},
        {"Halftone", {HALFTONE},          "1,2",   "k",    "Could not determine a rasterformat"},
        {"Halftone", {HALFTONE, SMALLER}, "1,2",   "K",    "Could not determine a rasterformat"},
        {"Halftone", {HALFTONE},          "5",     "K",    "Unsupported bpp value of 3\nError parsing selected rasterformat"},
        {"Contone",  {HALFTONE},          "2",     "K",    "Could not determine a printmode"},
    };
    // clang-format on
    for (const auto& c : cases) {
        // For halftone use, AS_PRINTED looks for a format at 1200x600 and SMALLER at 600x600. So
        // with ids 2,3,4 SMALLER passes over format 2, and with 1,2 it finds nothing.
        const std::string mode = std::string("<PrintMode type='") + c.type +
                                 "'><HorizResolution>1200</HorizResolution><PrinterResolution>600</PrinterResolution>"
                                 "<VertResolution>600</VertResolution><ValidRasterFormatIds>" +
                                 c.ids + "</ValidRasterFormatIds></PrintMode>";
        const HPRasterlib printer = open(mode, formats, c.use).value();
        const USERGUI options = optionsOf(printer);
        std::ostringstream outcome;
        if (const auto chosen = printer.getPrintmode(&options, c.channels))
            outcome << chosen->format.channels << ' ' << chosen->format.bits << ' ' << chosen->resolution.x << 'x'
                    << chosen->resolution.y;
        // The log comes first in the compared text, so a chosen format passes only when nothing
        // was logged before it.
        EXPECT_THAT(logged + outcome.str(), testing::StartsWith(c.outcome)) << c.type << ' ' << c.ids;
    }
}

TEST_F(HpPrinter, anUnknownModelOrABrokenDescriptionIsTold)
{
    const USERGUI options;
    // Opening succeeds even with broken XML, and the trouble is told when a print mode is asked
    // for. An unknown model already fails in open.
    EXPECT_FALSE(open("<broken", "").value().getPrintmode(&options, "K"));
    EXPECT_THAT(logged, HasSubstr("No PrinterInfo available"));
    EXPECT_FALSE(HPRasterlib::open("Egret", {}, ""));
    EXPECT_THAT(logged, HasSubstr("Error 1 while querying printer info"));
}

}  // namespace
