/*
 * Checks the import on small CxF documents put together from strings. One test takes Argyll's
 * command-line tools as the reference for L*a*b* values, given or computed, and also reads the
 * same document back out of a PDF. The others compare with numbers known beforehand: each kind of
 * value, spectra with unusable wavelengths, and the grouping of spot-ink tints. The last feeds in
 * malicious and damaged XML, where an empty or short list is the right answer.
 */
#include "libs/libkx_pdf/cxf.h"

#include "kxlib/colour/measure.h"
#include "libs/libkx_pdf/queries.h"
#include "libs/libkx_pdf/testing/pdf_text.h"
#include "tests/support/colour_files.h"
#include "tests/support/peers.h"

using namespace pdf::fixture;

namespace {

using Cxf = ColourFileTest;

// Half a percent of black shows the rounding to 16 bits: 327.7 becomes 328.
const std::string cmyk =
    "<cc:Cyan>100</cc:Cyan><cc:Magenta>50</cc:Magenta><cc:Yellow>0</cc:Yellow><cc:Black>0.5</cc:Black>";

std::string device(const std::string& model, const std::string& values)
{
    return "<cc:DeviceColorValues><cc:" + model + " ColorSpecification=\"s\">" + values + "</cc:" + model +
           "></cc:DeviceColorValues>";
}

// Without `start` the attribute is left out altogether, so the start of the specification applies.
std::string spectrum(const std::string& values, const std::string& start = {})
{
    return "<cc:ReflectanceSpectrum ColorSpecification=\"s\"" + (start.empty() ? "" : " StartWL=\"" + start + '"') +
           '>' + values + "</cc:ReflectanceSpectrum>";
}

std::string measured(const std::string& spectrum) { return "<cc:ColorValues>" + spectrum + "</cc:ColorValues>"; }

std::string range(int start, int step)
{
    return "<cc:ColorSpecification Id=\"s\"><cc:MeasurementSpec><cc:WavelengthRange StartWL=\"" +
           std::to_string(start) + "\" Increment=\"" + std::to_string(step) +
           "\"/></cc:MeasurementSpec></cc:ColorSpecification>";
}

// One string shows the order, the names and the source Ids together, so a single comparison covers
// all three.
std::string namesOf(const std::vector<KXCOMBOCOLOUR>& colours)
{
    std::string names;
    for (const KXCOMBOCOLOUR& colour : colours) names += colour.name + '=' + colour.source_name + ' ';
    return names;
}

}  // namespace

TEST_F(Cxf, coloursAreThoseThatArgyllReadsAndComputes)
{
    std::string labs, spectra;
    for (int patch = 0; patch < 6; ++patch) {
        std::string values;
        // 36 bands in steps of 10 nm run from 380 to 730. The values stay between 0.05 and 0.85,
        // so they are read as fractions and not scaled.
        for (int band = 0; band < 36; ++band)
            values += std::to_string(0.45 + 0.4 * std::sin(patch + band * patch / 20.)) + ' ';
        labs += cxfObject("P" + std::to_string(patch), cxfLab(15 * patch + 5) + device("ColorCMYK", cmyk));
        spectra +=
            cxfObject("P" + std::to_string(patch), measured(spectrum(values, "380")) + device("ColorCMYK", cmyk));
    }
    const struct {
        std::string objects, command;
    } cases[] = {
        {labs, "cxf2ti3 a.cxf theirs"},
        // spec2cie needs two keywords that cxf2ti3 doesn't write.
        {spectra, "cxf2ti3 a.cxf spectra && sed -i '1a DEVICE_CLASS OUTPUT\\nCOLOR_REP CMYK_XYZ' spectra.ti3 && "
                  "spec2cie -n spectra.ti3 theirs.ti3 && ! grep SPEC_4 theirs.ti3"},
    };
    // The first case compares L*a*b* values that stand in the document, the second those computed
    // from spectra. The grep there makes the command fail if spectral columns are left, so that
    // the reference really is spec2cie's own result.
    for (const auto& c : cases) {
        const std::string cxf = cxfOf(c.objects, range(380, 10));
        const auto ours = importCXF_File(write("a.cxf", cxf));
        const SHELLRESULT argyll = shell(c.command);
        ASSERT_EQ(argyll.status, 0) << argyll.output;
        const auto theirs = CgatsToKXCOMBOCOLOUR(contentOf("theirs.ti3"), 6);
        ASSERT_EQ(ours.size(), 6u);
        ASSERT_EQ(theirs.size(), 6u) << contentOf("theirs.ti3");
        // The distance in L*a*b* space over all three coordinates.
        for (std::size_t i = 0; i < ours.size(); ++i)
            EXPECT_LT(std::hypot(ours[i].L - theirs[i].L, ours[i].a - theirs[i].a, ours[i].b - theirs[i].b), 0.05)
                << c.command << i;

        // The document goes into the SpectralData of an output intent, and qpdf then packs the
        // objects into object streams. The colours must be equal to those read from the plain
        // file.
        write("a.pdf", pdfOf({"<</Type/Catalog/Pages 3 0 R/OutputIntents[<</SpectralData<</Ink 2 0 R>>>>]>>",
                              streamOf(cxf), "<</Type/Pages/Count 0/Kids[]>>"}));
        ASSERT_EQ(shell("qpdf --warning-exit-0 --object-streams=generate a.pdf packed.pdf").status, 0);
        EXPECT_TRUE(KX_pdfSpectralData("packed.pdf") == ours);
    }
}

TEST_F(Cxf, readsEveryKindOfValue)
{
    // The second spot colour has no percentage and must not become a channel.
    const std::string spots = "<cc:SpotColor><cc:Name>O</cc:Name><cc:Percentage>20</cc:Percentage></cc:SpotColor>"
                              "<cc:SpotColor><cc:Name>G</cc:Name></cc:SpotColor>";
    const std::string cxf =
        cxfOf(cxfObject("rgb", device("ColorRGB", "<cc:R>255</cc:R><cc:G>1.9</cc:G><cc:B>-4</cc:B>")) +
                  cxfObject("n", device("ColorCMYKPlusN", cmyk + spots)) + cxfObject("empty", "") +
                  cxfObject("both", cxfLab(40, spectrum("50 25", "500")) + device("ColorCMYK", cmyk)) +
                  cxfObject("white", measured(spectrum("100\n 100"))),
              range(380, 10) + range(400, 20));
    XriteCXF reader;
    // Removing the prefix from all elements tests the plain spelling. Of the two ranges the last
    // one, 400 by 20, holds.
    const auto colours = reader.import(write("a.cxf", replaced(cxf, "cc:", "")), false, 0);
    // The object without values gives no colour, and not an empty one.
    ASSERT_EQ(namesOf(colours), "rgb=irgb n=in both=iboth white=iwhite ");
    EXPECT_EQ(colours[0].flags, COLOUR_RGB);
    EXPECT_EQ(colours[0].device, 0xFF0100u);
    // 100, 50, 0 and 0.5 % and the spot's 20 % of 65535, rounded; there is no sixth channel.
    EXPECT_EQ(colours[1].ncolour, (std::vector<std::uint16_t>{65535, 32768, 0, 328, 13107}));
    // The spectrum's own start of 500 beats the specification's 400, while the step of 20 comes
    // from there. 50 and 25 are divided by 100, as the document holds values above 5.
    EXPECT_TRUE(colours[2].measurements.at(0) == (SPECTROMEASUREMENT{3, 40, -1.5, 20.25, 500, 20, {0.5, 0.25}}));
    EXPECT_NEAR(colours[3].L, 100, 0.01);
    EXPECT_EQ(colours[3].measurements.at(0).first_wavelength, 400);

    // The same reader goes on with a document that has the prefix.
    const auto by_device = reader.import(write("a.cxf", cxf), true, 0);
    // Measured values were taken above; with the preference set, the same object gives its CMYK.
    // Each channel fills 16 bits, black being 0x0148, or 328.
    EXPECT_EQ(by_device.at(2).flags, COLOUR_16BIT);
    EXPECT_EQ(by_device.at(2).device, 0xFFFF'8000'0000'0148u);
    EXPECT_TRUE(reader.canImport("a.cxf", 0));
    EXPECT_FALSE(reader.canImport(write("a.cxf", replaced(cxf, "cc:", "x:")), 0));
}

TEST_F(Cxf, aSpectrumThatCantBeUsedDoesntBecomeBlack)
{
    const std::string grey = cxfObject("grey", measured(spectrum("0.18 0.18")));
    // A reflectance of 0.18 throughout gives L* = 116 * cbrt(0.18) - 16, about 49.5. With a step
    // of 7 nm nothing can be computed, and the colour has to disappear.
    EXPECT_NEAR(importCXF(cxfOf(grey, range(380, 1)).c_str()).at(0).L, 49.5, 0.01);
    EXPECT_TRUE(importCXF(cxfOf(grey, range(380, 7)).c_str()).empty());
}

TEST_F(Cxf, gathersTheTintsOfASpotInk)
{
    std::string objects;
    for (const char* const name : {"first", "25", "50", "100", "k50", "k100", "lone"})
        objects += cxfObject(name, cxfLab(50));
    const auto set = [](const std::string& background,
                        std::initializer_list<std::pair<std::string, std::string>> tints) {
        std::string text = "<sic:MeasurementSet Background='" + background + "'>";
        for (const auto& [level, id] : tints)
            text += "<sic:Measurement TintLevel='" + level + "' ObjectRef='" + id + "'/>";
        return text + "</sic:MeasurementSet>";
    };
    const auto ink = [](const std::string& name, const std::string& sets) {
        return "<sic:SpotInkCharacterisation SpotInkName='" + name + "'>" + sets + "</sic:SpotInkCharacterisation>";
    };
    // Red holds the special cases: 24.5 is rounded to 25, the second use of i50 is ignored, "none"
    // matches no object, and the set on another background leaves "first" alone. The second ink
    // has no solid, so "lone" stays a plain colour.
    const std::string inks =
        ink("Red", set("Substrate", {{"100", "i100"}, {"24.5", "i25"}, {"50", "i50"}, {"60", "i50"}, {"70", "none"}}) +
                       set("Process_Black", {{"100", "ik100"}, {"50", "ik50"}}) + set("Other", {{"10", "ifirst"}})) +
        ink("No solid", set("Substrate", {{"50", "ilone"}}));
    const auto colours = importCXF(cxfOf(objects, "", inks).c_str());
    // Red stands at the place of i100, its first listed measurement, and the places of its other
    // tints are gone.
    ASSERT_EQ(namesOf(colours), "first=ifirst Red=i100 lone=ilone ");
    // The solid appears among its own tints, and the list is ascending although the document's
    // isn't.
    EXPECT_EQ(namesOf(colours[1].substrate_tints), "Red 25%=i25 Red 50%=i50 Red 100%=i100 ");
    EXPECT_EQ(namesOf(colours[1].black_tints), "Red 50%=ik50 Red 100%=ik100 ");
}

TEST_F(Cxf, refusesHostileXml)
{
    const std::string cxf =
        cxfOf(cxfObject("a", cxfLab(50)) + cxfObject("b", measured(spectrum("0.5 0.25 1e9"))), range(400, 10));
    // Entities that refer to one another would grow enormously when expanded; the import must give
    // up with an empty list.
    EXPECT_TRUE(
        importCXF(replaced(replaced(cxf, "?>\n", "?>" + multiplyingEntities()), "-1.5", "&e9;").c_str()).empty());
    std::string deep;
    // Elements nested this deep would exhaust the stack of a reader that recurses without a limit.
    for (int i = 0; i < 100000; ++i) deep += "<cc:CxF>";
    EXPECT_TRUE(importCXF(deep.c_str()).empty());
    // Damage may cost colours but must not add to the two of the document, nor crash the reader.
    forDamagedCopies(cxf, 600, [](const std::string& copy) { EXPECT_LE(importCXF(copy.c_str()).size(), 2u); });
}
