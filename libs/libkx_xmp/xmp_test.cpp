/*
 * Feeds a hand-written XMP packet to the spot colour reader, first as bare text in memory, then
 * inside a small PDF that also carries CxF data. The helpers build the packet from the inside out:
 * tagged values, a list item around them, then a list of five swatches. Two of the five must not
 * come back, Process for its type and No B for its missing value.
 */
#include "libs/libkx_xmp/xmp.h"

#include "libs/libkx_pdf/testing/pdf_text.h"
#include "tests/support/colour_files.h"

using namespace pdf::fixture;

namespace {

using Xmp = ColourFileTest;
constexpr unsigned all_modes = XMP_CMYK | XMP_LAB | XMP_RGB;

std::string fields(std::initializer_list<std::pair<std::string, std::string>> values)
{
    std::string text;
    for (const auto& [name, value] : values) text += "<xmpG:" + name + '>' + value + "</xmpG:" + name + '>';
    return text;
}

// The tint of 49.5 is there for the rounding: the tests expect 50.
std::string swatch(const std::string& name, const std::string& mode, const std::string& values,
                   const std::string& type = "SPOT")
{
    return "<rdf:li rdf:parseType='Resource'>" +
           fields({{"swatchName", name}, {"mode", mode}, {"type", type}, {"tint", "49.5"}}) + values + "</rdf:li>";
}

std::string packet()
{
    const std::string lab = fields({{"L", "60"}, {"A", "50.5"}, {"B", "-70"}});
    return "<?xpacket begin='\xEF\xBB\xBF'?><x:xmpmeta><rdf:RDF><xmpG:Colorants><rdf:Seq>" +
           swatch("Orange", "LAB", lab) + swatch("Process", "LAB", lab, "PROCESS") +
           swatch("No B", "LAB", fields({{"L", "1"}, {"A", "2"}})) +
           swatch("Cyan", "CMYK", fields({{"cyan", "100"}, {"magenta", "0"}, {"yellow", "20"}, {"black", "50"}})) +
           swatch(std::string(300, 'r'), "RGB", fields({{"red", "255"}, {"green", "128"}, {"blue", "1"}})) +
           "</rdf:Seq></xmpG:Colorants></rdf:RDF></x:xmpmeta>\n  \n<?xpacket end='w'?>";
}

std::vector<CMYKCOLOUR> spotsOf(const std::string& text, unsigned modes)
{
    KXMEMBUF buffer;
    buffer.puts(text);
    return spotsFromXMP_MemBuf(&buffer, modes);
}

}  // namespace

TEST_F(Xmp, readsTheSpotSwatchesOfTheAcceptedModes)
{
    // Device values start with black, so cyan, magenta, yellow and black of 100, 0, 20 and 50
    // percent become 32768, 65535, 0, 13107. RGB keeps its 0 to 255 behind a zero, and the name of
    // 300 letters is cut to 255.
    const std::vector<CMYKCOLOUR> spots = {
        {.name = "Orange", .channel = 16, .flags = COLOUR_LAB, .L = 60, .a = 50.5, .b = -70, .tint = 50},
        {.name = "Cyan", .channel = 16, .flags = COLOUR_16BIT, .device = {32768, 65535, 0, 13107}, .tint = 50},
        {.name = std::string(255, 'r'), .channel = 16, .flags = COLOUR_RGB, .device = {0, 255, 128, 1}, .tint = 50},
    };
    EXPECT_TRUE(spotsOf(packet(), all_modes) == spots);
    EXPECT_TRUE(spotsOf(packet(), XMP_CMYK) == std::vector{spots[1]});
    EXPECT_TRUE(spotsOf(packet(), XMP_LAB) == std::vector{spots[0]});
    // These 600 bytes still hold the whole Orange swatch, but broken XML must give nothing, not
    // the swatches before the break.
    EXPECT_TRUE(spotsOf(packet().substr(0, 600), all_modes).empty());
    EXPECT_TRUE(spotsOf(multiplyingEntities() + replaced(packet(), "Orange", "&e9;"), all_modes).empty());
}

TEST_F(Xmp, measuredColoursReplaceSwatchesOfTheirName)
{
    const char* const path =
        write("a.pdf",
              pdfOf({"<</Metadata 2 0 R/SpectralData<</O 3 0 R>>>>", streamOf(packet(), "/Type/Metadata/Subtype/XML"),
                     streamOf(cxfOf(cxfObject("Orange", cxfLab(10)) + cxfObject("Orange", cxfLab(20))))}));
    EXPECT_EQ(textOf(xmpFromPDF(path)), packet());
    // The packet's Orange is accepted in the first round only, yet both rounds end with the CxF
    // one: it goes to the end of the list, not to the place of the swatch, and the later of two
    // CxF objects with one name wins.
    for (const unsigned modes : {unsigned{XMP_CMYK | XMP_LAB}, unsigned{XMP_CMYK}}) {
        const auto spots = spotsFromXMP_PDF(path, modes);
        ASSERT_EQ(spots.size(), 2u);
        EXPECT_EQ(spots[0].name + spots[1].name, "CyanOrange");
        EXPECT_EQ(spots[1].L, 20);
    }
    EXPECT_TRUE(spotsFromXMP_PDF("missing.pdf", all_modes).empty());
}
