// What the inspection finds in a document, and changes in it.

#include "filters/common/filter_test.h"

#include <zlib.h>

namespace {

// Each test draws in CMYK, so that values[3] of a dot is its black: 255 on black, 0 on white.
struct Inspection : FILTERTEST {
    Inspection() : FILTERTEST("pdf.so") { pagesetup.colourspace = CS_CMYK; }
};

// The body of a stream object: the caller's dictionary entries, then the packing and the length,
// then the data packed by zlib.
std::string packed(const std::string& dictionary, const std::string& data, bool right_checksum)
{
    // compressBound gives the most that the data can take. compress reads this room from size and
    // leaves the real length there.
    std::string all(::compressBound(data.size()), '\0');
    uLongf size = all.size();
    ::compress(reinterpret_cast<Bytef*>(all.data()), &size, reinterpret_cast<const Bytef*>(data.data()), data.size());
    // zlib data ends with a checksum of four bytes. Changing its last byte makes it wrong and
    // leaves the packed data itself whole.
    if (!right_checksum) ++all[size - 1];
    // The length counts the packed bytes alone, without the line breaks around them. The rest of
    // the buffer is cut off.
    return "<<" + dictionary + "/Filter/FlateDecode/Length " + std::to_string(size) + ">>stream\n" +
           all.substr(0, size) + "\nendstream";
}

// The first three objects are the catalogue, the page tree and the only page.
std::string pdf(const std::string& resources, const std::vector<std::string>& more)
{
    // The place in the list gives the number: more[0] becomes object 4, which the page takes for
    // its drawing, and more[1] becomes object 5.
    std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>",
                                     "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 8 4]>>",
                                     "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + resources + ">>>>"};
    objects.insert(objects.end(), more.begin(), more.end());
    std::string pdf = "%PDF-1.4\n";
    for (std::size_t i = 0; i < objects.size(); ++i)
        pdf += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    // There is no table of places, so a reader has to search for the objects. lacksEnd finds the
    // mark, so open lets qpdf do that. Size is one above the highest number: 6 for five objects.
    return pdf + "trailer<</Root 1 0 R/Size " + std::to_string(objects.size() + 1) + ">>\n%%EOF\n";
}

// A page that shows two letters in an embedded font. The checksums of the drawing and of the font
// can be spoilt apart from each other.
std::string text(bool checksum_of_drawing, bool checksum_of_font)
{
    // The test needs this font installed at this place.
    std::ifstream file("/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf", std::ios::binary);
    const std::string font{std::istreambuf_iterator<char>(file), {}};
    // The objects become 4 to 7 in this order, on which the references between them rely. 97 and
    // 98 are a and b, hence two widths. Length1 is the size of the unpacked font.
    return pdf("/Font<</F 5 0 R>>",
               {packed("", "BT /F 4 Tf (ab) Tj ET", checksum_of_drawing),
                "<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Serif/Encoding/WinAnsiEncoding/FirstChar 97/LastChar 98"
                "/Widths[600 600]/FontDescriptor 6 0 R>>",
                "<</Type/FontDescriptor/FontName/ABCDEF+Serif/Flags 32/FontBBox[0 0 1000 1000]/FontFile2 7 0 R>>",
                packed("/Length1 " + std::to_string(font.size()), font, checksum_of_font)});
}

}  // namespace

// Ghostscript would leave out letters without a word. Some programs write wrong checksums everywhere.
TEST_F(Inspection, failsWhenAFontIsDamaged)
{
    // A wrong checksum of the font counts only if the drawing has a right one. Where both are
    // wrong, it says nothing about the font, and the page is drawn. The result is what draw
    // returns: 1 with the page drawn, -1 for a failure.
    const struct {
        const char* what;
        bool checksum_of_drawing, checksum_of_font;
        int result;
    } cases[] = {{"a sound font", true, true, 1},
                 {"a damaged font", true, false, -1},
                 {"a program without right checksums", false, false, 1}};
    // Each case gets a job number of its own, from 4001 on, so that errorsOfJob can't find the
    // message of another case.
    unsigned number = 4000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(text(c.checksum_of_drawing, c.checksum_of_font), pages), c.result) << c.what;
        EXPECT_EQ(errorsOfJob(number).find("are damaged") != std::string::npos, c.result < 0) << c.what;
    }
}

// From black over white to black, as offices write it.
TEST_F(Inspection, joinsTheColoursOfAGradientByStraightLines)
{
    std::vector<DRAWN> pages;
    // The three samples are black, white and black at 0, 0.5 and 1, and Order 3 asks for a cubic
    // curve between them. The string needs its length, since it begins with a zero byte.
    ASSERT_EQ(draw(pdf("/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 8 0]/Function 5 0 R>>>>",
                       {packed("", "/S sh", true),
                        packed("/FunctionType 0/Order 3/Domain[0 1]/Range[0 1]/Size[3]/BitsPerSample 8",
                               std::string("\0\xFF\0", 3), true)}),
                   pages, 720, 720),
              1);
    // Eight points at 720 dpi are 80 dots, so white lies at dot 40. On a straight line, dot 10 has
    // 255 - 63 = 192 of black and dot 30 has 64.
    for (const unsigned x : {10, 20, 30}) EXPECT_NEAR(pages.at(0).at(x, 20).values[3], 255 - x * 255 / 40, 8) << x;
}

// As browsers write them, with the whole page for their domain.
TEST_F(Inspection, keepsStripesOfGradients)
{
    // The function gets x and y. "pop" drops y, so the stripes run down the page; "exch pop" drops
    // x.
    for (const std::string direction : {"pop", "exch pop"}) {  // down and across
        // The part behind the point decides: up to .5 gives 0, which is black, and above it 1,
        // which is white. A stripe is thus half a point wide, or 5 dots.
        const std::string program = '{' + direction + " dup floor sub .5 le {0} {1} ifelse}";
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf("/Pattern<</P<</PatternType 2/Shading<</ShadingType 1/ColorSpace/DeviceGray"
                           "/Domain[-9 9 -9 9]/Function 5 0 R>>>>>>",
                           {packed("", "/Pattern cs /P scn 0 0 8 4 re f", true),
                            packed("/FunctionType 4/Domain[-9 9 -9 9]/Range[0 1]", program, true)}),
                       pages, 720, 720),
                  1);
        // The places 2, 7, 12 and so on lie within the stripes, away from their edges. Dot 2 is at
        // 0.2 and black, dot 7 at 0.7 and white. Rows count from the top but y from the bottom,
        // hence 39 - place on a page 40 dots high.
        for (unsigned place = 2; place < 40; place += 5)
            EXPECT_EQ(pages.at(0).at(direction == "pop" ? place : 20, direction == "pop" ? 20 : 39 - place).values[3],
                      place % 10 < 5 ? 255u : 0u)
                << direction << ' ' << place;
    }
}

// Ghostscript alone would print the comment and one mask too many, ask for a password and draw the attachment.
TEST_F(Inspection, drawsWhatAViewerShows)
{
    // Puts more before the first occurrence of place, which chooses the dictionary: "/Parent" is
    // in the page, "/Root" in the trailer and "/Pages 2" in the catalogue. Further objects count
    // from 5.
    const auto blackPage = [](const char* place, const std::string& more,
                              const std::vector<std::string>& objects = {}) {
        std::vector<std::string> all{packed("", "0 0 8 4 re f", true)};
        all.insert(all.end(), objects.begin(), objects.end());
        std::string document = pdf("", all);
        return document.insert(document.find(place), more);
    };
    const std::string picture = "/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8",
                      unknown(32, 'x'), attachment = pdf("", {packed("", "", true)});
    // Black, unless the first byte of the row, its predictor, is taken for a pixel.
    const std::string predicted =
        packed(picture + "/Decode[1 0]/DecodeParms<</Predictor 12/Columns 1>>", "\2\xFF", true);
    // Swaps the value that follows key. Of before only the length is used, so it has to be the
    // very text that stands there. The packed data and its length stay as they are.
    const auto pictureWith = [&](std::string_view key, const std::string& before, const std::string& after) {
        std::string changed = predicted;
        const std::size_t at = changed.find(key) + key.size();
        changed.replace(at, before.size(), after);
        return pdf("/XObject<</P 5 0 R>>", {packed("", "8 0 0 4 0 0 cm /P Do", true), changed});
    };
    // Moves the same packed bytes into the drawing. The end is searched from behind, as packed
    // data may hold any bytes.
    const auto pictureInDrawing = [&](const std::string& packing) {
        const std::size_t data = predicted.find("stream\n") + 7, end = predicted.rfind("\nendstream");
        return pdf("", {packed("",
                               "8 0 0 4 0 0 cm BI/W 1/H 1/CS/G/BPC 8/D[1 0]" + packing + " ID " +
                                   predicted.substr(data, end - data) + "\nEI",
                               true)});
    };
    // Each page must come out black, and each has something that could make it white. The hard
    // mask [0 0] would hide the only pixel, whose value is 0, but a soft mask takes precedence.
    // The nearly transparent note is white and would cover the page if it were opaque. The
    // encryption names a method for embedded files alone, so the drawing is readable without a
    // password.
    const struct {
        const char* what;
        std::string file;
    } cases[] = {
        {"a comment whose window is open",
         blackPage("/Parent", "/Annots[<</Type/Annot/Subtype/Popup/Open true/F 4/Rect[0 0 8 4]>>]")},
        {"a picture with a soft mask and a hard one",
         pdf("/XObject<</P 5 0 R>>",
             {packed("", "8 0 0 4 0 0 cm /P Do", true), packed(picture + "/SMask 6 0 R/Mask[0 0]", {"\0", 1}, true),
              packed(picture, "\xFF", true)})},
        {"encrypted attachments",
         blackPage("/Root", "/ID[<00><00>]/Encrypt<</Filter/Standard/V 4/R 4/Length 128/P -4/O(" + unknown + ")/U(" +
                                unknown + ")/CF<</StdCF<</CFM/AESV2/Length 16>>>>/EFF/StdCF>>")},
        {"attachments of a portfolio that is shown as a document",
         blackPage(
             "/Pages 2",
             "/Collection<</View/H>>/Names<</EmbeddedFiles<</Names[(a)<</Type/Filespec/F(a)/EF<</F 5 0 R>>>>]>>>>",
             {packed("", attachment + std::string(400, ' '), true)})},
        {"a crop that leaves nothing", blackPage("/Parent", "/CropBox[0 0 0 0]")},
        {"an opacity above 1", pdf("/ExtGState<</H<</ca 1.5>>>>", {packed("", "/H gs 0 0 8 4 re f", true)})},
        {"a note that is nearly transparent",
         blackPage("/Parent", "/Annots[<</Type/Annot/Subtype/Square/IC[1 1 1]/CA 0.01/F 4/Rect[0 0 8 4]>>]")},
        {"a picture whose packing stands in a list, and the parameters don't",
         pictureWith("/Filter", "/FlateDecode", "[/FlateDecode]")},
        {"a picture whose parameters stand in a list, and the packing doesn't",
         pictureWith("/DecodeParms", "<</Predictor 12/Columns 1>>", "[<</Predictor 12/Columns 1>>]")},
        {"the former in the drawing itself", pictureInDrawing("/F[/Fl]/DP<</Predictor 12/Columns 1>>")},
        {"the latter there", pictureInDrawing("/F/Fl/DP[<</Predictor 12/Columns 1>>]")},
        {"a picture there whose packing is null",
         pdf("", {packed("", "8 0 0 4 0 0 cm BI/W 1/H 1/CS/G/BPC 8/D[1 0]/F null ID \xFF\nEI", true)})},
    };
    for (const auto& c : cases) {
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.file, pages), 1) << c.what;
        ASSERT_EQ(pages.size(), 1u) << c.what;
        // The limit leaves room for the white note, which at an opacity of 0.01 takes about 3 of
        // the 255.
        EXPECT_GT(pages[0].at(4, 1).values.at(3), 200u) << c.what;
    }
}
