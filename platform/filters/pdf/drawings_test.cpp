// Masks, gradients, pictures, layers and form fields.

#include "filters/pdf/testing/pdf_filter.h"

#include <cmath>

namespace {

// Two digits make a byte, so "ff4f" gives two. An odd digit at the end is ignored, and a pair that
// doesn't begin with a number makes std::stoi throw.
std::string fromHex(std::string_view digits)
{
    std::string bytes;
    for (; digits.size() > 1; digits.remove_prefix(2))
        bytes += char(std::stoi(std::string(digits.substr(0, 2)), nullptr, 16));
    return bytes;
}

}  // namespace

// Draws four columns of full cyan, each behind a luminosity mask of one even grey, and compares
// them with unmasked cyan on a second page. A mask of grey 0.25 must let a quarter of the colour
// through, on CMYK and RGB printers alike.
TEST_F(PdfFilter, letsThroughMasksWhatTheySay)
{
    const std::vector<double> shares{0.04, 0.25, 0.54, 0.96};
    std::vector<std::string> masks;
    std::string states, drawing = "0.4 g 4 0 4 4 re f ";
    for (const double share : shares) {
        const std::string number = std::to_string(masks.size());
        // Objects handed to pdf() are numbered from 3 here, so the first mask is 3 0 R. The number
        // is taken before the mask is added below; after it, each state would point to the next
        // mask.
        states += "/M" + number + "<</SMask<</S/Luminosity/G " + std::to_string(masks.size() + 3) + " 0 R>>>>";
        drawing += "q /M" + number + " gs 1 0 0 0 k " + number + " 0 1 4 re f Q ";
        masks.push_back(stream("/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency/CS/DeviceGray>>",
                               std::to_string(share) + " g 0 0 8 4 re f"));
    }
    const std::string states_of_page = "/Resources<</ExtGState<<" + states + ">>>>";
    for (const SERVER_COLOURSPACE printer : {CS_CMYK, CS_RGB}) {
        SCOPED_TRACE(printer);
        pagesetup.colourspace = printer;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf({{states_of_page, drawing}, {"", "1 0 0 0 k 0 0 8 4 re f"}}, masks), pages), 1);
        // The first plane is cyan in CMYK, where paper is 0, but red in RGB, where paper is 255
        // and ink lowers it. The formula serves both: with a cyan of 255 on paper 0, a share of
        // 0.25 gives about 64.
        const double paper = printer == CS_RGB ? 255 : 0, cyan = pages[1].at(0, 0).values[0];
        for (unsigned x = 0; x < shares.size(); ++x)
            EXPECT_NEAR(pages[0].at(x, 0).values[0], paper + shares[x] * (cyan - paper), 2) << shares[x];
        // The grey beside the columns has no mask and must stay exact: 0.4 of 255 is 102 in RGB,
        // and the remaining 0.6 is 153 of black.
        EXPECT_EQ(pages[0].at(6, 0), printer == CS_RGB ? (PIXEL{{102, 102, 102}}) : (PIXEL{{0, 0, 0, 153}}));
    }
}

// Browsers write the blurred shadow of a text as letters with masks or little opacity.
TEST_F(PdfFilter, drawsSoftLetters)
{
    const std::string mask =
        stream("/Subtype/Form/BBox[0 0 8 4]/Group<</S/Transparency/CS/DeviceGray>>", "0.4 g 0 0 8 4 re f");
    // Objects 3, 4 and 5 are the font, its only letter and the mask. The letter fills the page:
    // its left half is drawn through the mask, its right half with an opacity of 0.4. Because of
    // d1 it has no colour of its own and takes the black of the text.
    const std::vector<std::string> font{
        "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 8 4]/FirstChar 65/LastChar 65/Widths[8]"
        "/Encoding<</Differences[65/a]>>/CharProcs<</a 4 0 R>>/Resources<</ExtGState<</M<</SMask<</S/Luminosity/G 5 0 R>>>>/O<</ca 0.4>>>>>>>>",
        stream("", "8 0 0 0 8 4 d1 q /M gs 0 0 4 4 re f Q /O gs 4 0 4 4 re f"), mask};
    for (const SERVER_COLOURSPACE printer : {CS_CMYK, CS_RGB}) {
        pagesetup.colourspace = printer;
        std::vector<DRAWN> pages;
        // Black at 0.4 leaves 0.6 of the white paper, hence the plain 0.6 grey of the second page
        // to compare with.
        ASSERT_EQ(
            draw(pdf({{"/Resources<</Font<</F 3 0 R>>>>", "BT /F 1 Tf (A) Tj ET"}, {"", "0.6 0.6 0.6 rg 0 0 8 4 re f"}},
                     font),
                 pages),
            1);
        const PIXEL grey = pages[1].at(0, 0);
        // Column 1 lies in the masked half, column 6 in the half with opacity.
        for (const unsigned x : {1, 6})
            for (unsigned i = 0; i < grey.values.size(); ++i)
                EXPECT_NEAR(pages[0].at(x, 2).values[i], grey.values[i], 3)
                    << "at " << x << ", plane " << i << ", printer " << printer;
    }
}

// Concentric rings, as browsers write them.
TEST_F(PdfFilter, drawsGradientsThatRepeatThemselves)
{
    // Takes the distance from the centre and keeps its fraction: up to .5 gives 0, black, and more
    // gives 1, white. At a distance of 1.3 the fraction is .3, so it is black. The pattern's
    // matrix moves the centre to the middle of the page.
    const std::string rings = stream("/FunctionType 4/Domain[-4 4 -2 2]/Range[0 1]",
                                     "{dup mul exch dup mul add sqrt dup truncate sub .5 le {0} {1} ifelse}");
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(pdf({{"/Resources<</Pattern<</P<</PatternType 2/Matrix[1 0 0 1 4 2]/Shading<</ShadingType 1"
                         "/ColorSpace/DeviceGray/Domain[-4 4 -2 2]/Function 3 0 R>>>>>>>>",
                         "/Pattern cs /P scn 0 0 8 4 re f"}},
                       {rings}),
                   pages, 720, 720),
              1);
    for (unsigned y = 0; y < 40; ++y)
        for (unsigned x = 0; x < 80; ++x) {
            // At 720 dpi a point has 10 pixels, and the centre of the page lies between columns 39
            // and 40. Pixel 42, 20 is 2.5 and 0.5 pixels away from it, a radius of about 0.255,
            // which is in the middle of the first black ring.
            const double radius = std::hypot(x - 39.5, y - 19.5) / 10, from_ring = std::fmod(radius, 0.5);
            // Colours change at every multiple of 0.5, so 0.15 leaves out a pixel and a half on
            // both sides of each border.
            if (from_ring < 0.15 || from_ring > 0.35) continue;  // near a border
            const unsigned black = std::fmod(radius, 1) < 0.5 ? 255 : 0;
            ASSERT_EQ(pages[0].at(x, y).values[3], black) << x << ", " << y;
        }
}

// A grey dot as a bare codestream, whose head alone knows that it has 8 bits.
TEST_F(PdfFilter, believesCodestreamsOfJpeg2000)
{
    const std::string codestream = fromHex(
        "ff4fff510029000000000001000000010000000000000000000000010000000100000000000000000001070101ff52000c00000001000004"
        "040001ff5c00044040ff90000a0000000000130001ff93c3e704083fffd9");
    // What the dictionary says is right, then wrong, then missing. The result must be the same
    // each time.
    for (const std::string said : {"/BitsPerComponent 8/ColorSpace/DeviceGray", "/BitsPerComponent 1", ""}) {
        std::vector<DRAWN> pages;
        // The single pixel is stretched over the whole page, so any point in it will do for the
        // check.
        ASSERT_EQ(draw(pdf({{"/Resources<</XObject<</P 3 0 R>>>>", "8 0 0 4 0 0 cm /P Do"}},
                           {stream("/Subtype/Image/Width 1/Height 1/Filter/JPXDecode" + said, codestream)}),
                       pages),
                  1)
            << said;
        EXPECT_EQ(pages[0].at(4, 2), (PIXEL{{0, 0, 0, 153}})) << said;
    }
}

// The first part gives each of eight columns a layer or a note that depends on layers; the second
// fills in form fields whose stored look shows nothing, to learn when they are drawn anew.
TEST_F(PdfFilter, drawsLayersAsTheyPrintAndFieldsAsTheyAreFilled)
{
    const auto layer = [](const char* state) {
        return "<</Type/OCG/Name(L)/Usage<</Print<</PrintState/" + std::string(state) + ">>>>>>";
    };
    // the third is seen on a screen only, the fourth on paper only
    const auto note = [](int x, const char* on) {
        const std::string left = std::to_string(x), right = std::to_string(x + 1);
        return "<</Subtype/Stamp/F 4/Rect[" + left + " 0 " + right + " 4]/AP<</N 7 0 R>>/OC " + on + ">>";
    };
    // The layers A to D are objects 3 to 6, and object 7 is the look that all notes share.
    std::string document = pdf({{"/Resources<</Properties<</A 3 0 R/B 4 0 R/C 5 0 R/D 6 0 R>>>>/Annots[" +
                                     note(4, "3 0 R") + note(5, "4 0 R") + note(6, "<</Type/OCMD/OCGs[3 0 R 4 0 R]>>") +
                                     note(7, "<</Type/OCMD/OCGs[3 0 R 4 0 R]/P/AllOn>>") + "]",
                                 "/OC/A BDC 0 0 1 4 re f EMC /OC/B BDC 1 0 1 4 re f EMC /OC/C BDC 2 0 1 4 re f EMC "
                                 "/OC/D BDC 3 0 1 4 re f EMC"}},
                               {"<</Type/OCG/Name(L)>>", "<</Type/OCG/Name(L)>>", layer("OFF"), layer("ON"),
                                stream("/Subtype/Form/BBox[0 0 1 4]", "0 0 1 4 re f")});
    // Puts the layer settings behind the catalog's type; 8 is the length of "/Catalog". B and D
    // are off by default, but for printing C and D follow their own PrintState, so C goes off and
    // D on. A and D remain visible.
    document.replace(document.find("/Catalog"), 8,
                     "/Catalog/OCProperties<</OCGs[3 0 R 4 0 R 5 0 R 6 0 R]/D<</OFF[4 0 R 6 0 R]"
                     "/AS[<</Event/Print/Category[/Print]/OCGs[5 0 R 6 0 R]>>]>>>>");
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(document, pages), 1);
    // Columns 4 and 5 follow A and B directly. Column 6 names both without a policy, for which one
    // visible layer is enough; column 7 wants all of them on, and B is off.
    for (const auto& [x, seen] :
         {std::pair(0u, true), {1u, false}, {2u, false}, {3u, true}, {4u, true}, {5u, false}, {6u, true}, {7u, false}})
        EXPECT_EQ(pages[0].at(x, 0).values[3], seen ? 255u : 0u) << x;

    constexpr const char* earlier = "BT 3 Tr /F 4 Tf (m) Tj ET";  // value, which can't be seen
    const struct {
        // The beginning of the expected warning; empty if there must be none.
        const char *value, *warning;
        // Whether ink is expected. Each look in the table is empty or in text mode 3, which is
        // invisible, so ink can only come from drawing the value anew. A look of 5.00 for the
        // value 5 is kept and leaves none, while 0.00 for 5 is out of date and must be replaced.
        bool printed;
        const char *font = "ZapfDingbats", *look = "/Tx BMC EMC", *fonts_of_form = "/F 5 0 R", *kind = "/Tx";
    } fields[] = {{"(n)", "", true},
                  {"<FEFF006E>", "", true},
                  {"<FEFF65E5>", "Form fields whose text", false},
                  {"(n)", "", true, "ZapfDingbats", earlier},
                  {"(n)", "", true, "ZapfDingbats", earlier, "/F 6 0 R"},
                  {"(n)", "", true, "ZapfDingbats", earlier, "/F 5 0 R", "/Ch/Ff 131072"},
                  {"<FEFF00E4>", "", true, "Helvetica", "/Tx BMC EMC", ""},
                  {"<FEFF00E4>", "The font Sans", true, "Sans/Encoding/WinAnsiEncoding/FontDescriptor 7 0 R"},
                  {"<FEFF20AC>", "", true, "Helvetica"},
                  {"<FEFF20AC>", "", true, "Helvetica/Encoding/WinAnsiEncoding"},
                  {"<FEFF00E4>", "", false, "Helvetica/Encoding/MacRomanEncoding", "BT 3 Tr /F 4 Tf <8A> Tj ET"},
                  {"<FEFF0031202F20AC>", "", true, "Helvetica", earlier},
                  {"(n)/AA<</C<<>>>>", "", true, "ZapfDingbats", earlier},
                  {"(5)/AA<</F<<>>>>", "", true, "Helvetica", "BT 3 Tr /F 4 Tf (0.00) Tj ET"},
                  {"(5)/AA<</F<<>>>>", "", false, "Helvetica", "BT 3 Tr /F 4 Tf (5.00) Tj ET"},
                  {"(5.7E-14)/AA<</F<<>>>>", "", false, "Helvetica", "BT 3 Tr /F 4 Tf (0.00) Tj ET"},
                  {"(0.4)/AA<</F<<>>>>", "", false, "Helvetica", "BT 3 Tr /F 4 Tf (0) Tj ET"},
                  {"($0,50)/AA<</F<<>>>>", "", true, "Helvetica", "BT 3 Tr /F 4 Tf (0,00) Tj ET"}};
    // Each field gets a job number of its own, so that the warnings fetched below are those of
    // this field alone.
    unsigned number = 4000;
    for (const auto& field : fields) {
        const KXLOGJOB log(++number);
        const std::string font = "<</Type/Font/Subtype/Type1/BaseFont/" + std::string(field.font) + ">>";
        // Value and font are pasted in as they are, which lets a row append further entries, such
        // as /AA or /Encoding. The objects are the look 3, the field 4, the same font as 5 and 6,
        // and the descriptor 7. The second font lets the form use another object than the look
        // does under the same name F.
        std::string form = pdf({{"/Annots[4 0 R]", ""}},
                               {stream("/Subtype/Form/BBox[0 0 8 4]/Resources<</Font<</F 5 0 R>>>>", field.look),
                                "<</Type/Annot/Subtype/Widget/T(a)/F 4/Rect[0 0 8 4]/DA(/F 4 Tf 0 g)/AP<</N 3 0 R>>/V" +
                                    std::string(field.value) + "/FT" + field.kind + ">>",
                                font, font, "<</Type/FontDescriptor/FontName/Sans/Flags 4>>"});
        // The form's own fonts may be empty, as in one row; F is then found only in the resources
        // of the look.
        form.replace(form.find("/Catalog"), 8,
                     "/Catalog/AcroForm<</NeedAppearances true/Fields[4 0 R]/DR<</Font<<" +
                         std::string(field.fonts_of_form) + ">>>>>>");
        pages.clear();
        ASSERT_EQ(draw(form, pages, 720, 720), 1);
        unsigned ink = 0;
        // Row 20 is the middle of the 40 rows, where a text as high as the field has to leave ink.
        for (unsigned x = 0; x < 80; ++x) ink += pages[0].at(x, 20).values[3];
        EXPECT_EQ(ink > 0, field.printed) << field.value;
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text;
        // Only the start is compared, as the rest of the message may vary.
        EXPECT_TRUE(*field.warning ? warnings.starts_with(field.warning) : warnings.empty()) << warnings;
    }
}

// Each of Ghostscript's readers draws some fields that the other doesn't.
TEST_F(PdfFilter, drawsTextOfFieldsWhereItBelongs)
{
    // The look is empty, so all ink comes from the field's entries. The choice and the password
    // have a space as their value, which would leave no ink: it has to come from the text n of the
    // option and from the asterisk. The page is 400 columns wide at 720 dpi.
    const struct {
        const char *what, *field;
        unsigned from, to;  // columns with ink
    } cases[] = {
        {"one line", "/FT/Tx/V(n)", 0, 150},
        {"at the right", "/FT/Tx/Q 2/V(n)", 350, 400},
        {"the first of several lines", "/FT/Tx/Ff 4096/V(n n n n n n n n n n n n n n n n n n)", 0, 400},
        {"a choice whose value isn't its text", "/FT/Ch/V( )/Opt[[( )(n)]]", 0, 150},
        {"a password, as an asterisk", "/FT/Tx/Ff 8192/V( )", 0, 150},
    };
    for (const auto& c : cases) {
        std::string form = pdf({{"/MediaBox[0 0 40 20]/Annots[4 0 R]", ""}},
                               {stream("/Subtype/Form/BBox[0 0 40 20]", "/Tx BMC EMC"),
                                "<</Type/Annot/Subtype/Widget/T(a)/F 4/Rect[0 0 40 20]/DA(/F 4 Tf 0 g)/AP<</N 3 0 R>>" +
                                    std::string(c.field) + ">>"});
        form.replace(form.find("/Catalog"), 8,
                     "/Catalog/AcroForm<</NeedAppearances true/Fields[4 0 R]"
                     "/DR<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>>>>>");
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(form, pages, 720, 720), 1) << c.what;
        unsigned ink = 0;
        // Of 200 rows, the lowest 70 are left out, so text that is only at the bottom of the field
        // doesn't count.
        for (unsigned y = 0; y < 130; ++y)  // above the last line
            for (unsigned x = c.from; x < c.to; ++x) ink += pages[0].at(x, y).values[3] > 0;
        // Counts pixels, not their darkness, and asks for more than a few stray ones.
        EXPECT_GT(ink, 100u) << c.what;
    }
}
