// Text whose fonts are embedded, replaced or missing.

#include "filters/pdf/testing/pdf_filter.h"

#include <fstream>

// Draws three pages for each case, with the country's own letter, then A (0041) and 7 (0037), in a
// font that isn't embedded. Latin letters are tried too, because a substitute might have only one
// of the two kinds.
TEST_F(PdfFilter, writesChineseJapaneseAndKoreanWithoutTheirFonts)
{
    const struct {
        const char *ordering, *encoding, *letter;  // the letter is one of the country's own
    } cases[] = {{"Japan1", "UniJIS-UTF16-H", "30DD"},
                 {"Japan1", "UniJIS-UTF16-H", "FF7E"},  // of half the width
                 {"Korea1", "UniKS-UTF16-H", "D3EC"},
                 {"GB1", "UniGB-UTF16-H", "6D77"},
                 {"CNS1", "UniCNS-UTF16-H", "6D77"}};
    for (const auto& c : cases) {
        // pdf() gets these as objects 3, 4 and 5, the numbers that the pages and the font use to
        // refer to them. The descriptor names no font file, so the font has to be replaced.
        const std::vector<std::string> font{
            std::string("<</Type/Font/Subtype/Type0/BaseFont/Curly/DescendantFonts[4 0 R]/Encoding/") + c.encoding +
                ">>",
            std::string("<</Type/Font/Subtype/CIDFontType2/BaseFont/Curly/FontDescriptor 5 0 R/CIDSystemInfo"
                        "<</Registry(Adobe)/Supplement 2/Ordering(") +
                c.ordering + ")>>>>",
            "<</Type/FontDescriptor/FontName/Curly/Flags 4/FontBBox[0 0 1000 1000]>>"};
        // With one letter to a page, a missing one leaves its page blank and can't hide behind the
        // ink of the others.
        std::vector<PAGE> letters;
        for (const std::string letter : {c.letter, "0041", "0037"})
            letters.push_back({"/Resources<</Font<</F 3 0 R>>>>", "BT /F 4 Tf <" + letter + "> Tj ET"});
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(pdf(letters, font), pages, 720, 720), 1);
        for (const DRAWN& page : pages) {
            unsigned ink = 0;
            // At 720 dots per inch a point is 10 dots, so the 4 point letter lies within 40
            // columns. values[3] is the black of a dot in row 25.
            for (unsigned x = 0; x < 40; ++x) ink += page.at(x, 25).values[3];
            EXPECT_GT(ink, 0u) << c.ordering << ", letter " << page.page.page_number;
        }
    }
}

// Programs embed a font for its special characters, and leave out the ordinary one of the same name. And some embed
// fonts that only Ghostscript's older reader understands.
TEST_F(PdfFilter, writesWithEmbeddedCompositeFonts)
{
    // A real font from the system is changed in memory and embedded. Each change keeps the length,
    // so the offsets in the font's table directory still hold.
    std::ifstream file("/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf", std::ios::binary);
    std::string font{std::istreambuf_iterator<char>(file), {}};
    // In an empty string find() would give npos, and replace() would throw there instead of
    // telling what is wrong.
    ASSERT_FALSE(font.empty());
    // Without hints, as many programs embed it. FreeType then looks for characters itself.
    for (const char* table : {"fpgm", "prep"}) font.replace(font.find(table), 4, "none");
    // The directory entry of a table has its tag, a checksum and its offset, 4 bytes each, so the
    // offset of maxp begins 8 bytes after the tag. It has its high byte first: 00 00 01 58 gives
    // 344.
    std::size_t maximums = 0;
    for (std::size_t byte = font.find("maxp") + 8, end = byte + 4; byte < end; ++byte)
        maximums = maximums << 8 | std::uint8_t(font[byte]);
    constexpr std::size_t longest_hint = 26;
    // Says that the longest program of a letter has 0 bytes, in keeping with the hint tables that
    // were renamed above.
    font.replace(maximums + longest_hint, 2, 2, '\0');

    // The type is put into object 3, the composite font. G, object 7, has the same name but no
    // font file. The first page uses both fonts and the second only the embedded one, so that a
    // mix-up of the two shows.
    const auto written = [&](const std::string& type) {
        const std::string fonts = "/Resources<</Font<</F 3 0 R/G 7 0 R>>>>";
        // With Identity-H and an identity map, 0024 and 0025 are numbers of glyphs in the font
        // file, 36 and 37, and not characters.
        return pdf({{fonts, "BT /F 4 Tf <00240025> Tj /G 1 Tf (a) Tj ET"}, {fonts, "BT /F 4 Tf <00240025> Tj ET"}},
                   {"<<" + type + "/Subtype/Type0/BaseFont/Curly/Encoding/Identity-H/DescendantFonts[4 0 R]>>",
                    "<</Type/Font/Subtype/CIDFontType2/BaseFont/Curly/DW 600/CIDToGIDMap/Identity/CIDSystemInfo"
                    "<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor 5 0 R>>",
                    "<</Type/FontDescriptor/FontName/Curly/Flags 4/FontBBox[0 0 1000 1000]/FontFile2 6 0 R>>",
                    stream("/Length1 " + std::to_string(font.size()), font),
                    "<</Type/Font/Subtype/TrueType/BaseFont/Curly/Encoding/WinAnsiEncoding>>"});
    };
    // The messages are looked up by this job number below, so it must differ from those of the
    // other tests.
    const KXLOGJOB log(2900);
    std::vector<DRAWN> sound, odd;
    ASSERT_EQ(draw(written("/Type/Font"), sound, 720, 720), 1);
    // Glyphs chosen by number must not be reported as characters that the font lacks.
    for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, 2900))
        EXPECT_EQ(message.text.find("Characters"), std::string::npos) << message.text;
    // Without its /Type the font must still give the same dots as the sound one.
    ASSERT_EQ(draw(written(""), odd, 720, 720), 1);
    ASSERT_EQ(odd.size(), 2u);
    for (unsigned page = 0; page < 2; ++page) {
        unsigned ink = 0;
        // The ink is summed too, since two blank pages would also be equal.
        for (unsigned x = 0; x < 40; ++x) {
            ink += sound[page].at(x, 30).values[3];
            EXPECT_EQ(odd[page].at(x, 30), sound[page].at(x, 30)) << "page " << page << ", dot " << x;
        }
        EXPECT_GT(ink, 0u);
    }
}

// All Japanese text without its font gets the same one.
TEST_F(PdfFilter, takesGothicForGothicAndTellsWhatItLacks)
{
    // Makes one page that writes the same text once in each font. Descendant and descriptor are
    // written inline, so a font takes exactly one object and its number follows from the count:
    // two names give F3 and F4.
    const auto written = [](const std::vector<std::string>& names, const std::string& text) {
        std::vector<std::string> objects;
        std::string fonts, content;
        for (const std::string& name : names) {
            const std::string number = std::to_string(objects.size() + 3);
            fonts += "/F" + number + ' ' + number + " 0 R";
            content += "BT /F" + number + " 4 Tf <" + text + "> Tj ET ";
            objects.push_back(
                "<</Type/Font/Subtype/Type0/BaseFont/" + name +
                "/Encoding/UniJIS-UTF16-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/" + name +
                "/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/FontDescriptor<</Type/FontDescriptor/FontName/" +
                name + "/Flags 4/FontBBox[0 0 1000 1000]>>>>]>>");
        }
        return pdf({{"/Resources<</Font<<" + fonts + ">>>>", content}}, objects);
    };
    const std::string gothic = "The font MS-Gothic is not embedded; fonts-japanese-gothic takes its place",
                      mincho = "The font MS-Mincho is not embedded; fonts-japanese-mincho takes its place",
                      mixed = "The font MS-Gothic is not embedded; fonts-japanese-mincho takes its place";
    // The third case has both fonts, and mincho then replaces gothic too. In the last one 4E02
    // comes twice and counts once, so with 4E04 two characters are missing; 6C38 is there, as the
    // first case shows.
    const struct {
        std::vector<std::string> fonts;
        const char* text;
        std::string warnings;
    } cases[] = {
        {{"MS-Gothic"}, "6C38", gothic},
        {{"MS-Mincho"}, "6C38", mincho},
        {{"MS-Mincho", "MS-Gothic"}, "6C38", mincho + mixed},
        {{"MS-Gothic"},
         "6C384E024E024E04",
         gothic + "Characters that can't be printed: 2. IPAGothic has taken the place of their font and lacks them. "
                  "Embed all fonts when you export the file"},
    };
    unsigned number = 3000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(written(c.fonts, c.text), pages), 1);
        // The texts are joined without a separator and compared as a whole, so an additional,
        // repeated or misplaced warning fails the test as well.
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text;
        EXPECT_EQ(warnings, c.warnings);
    }
}

// Standard fonts and their common aliases must be replaced silently and still leave ink, while
// other replacements and lost drawing must be told once, even where the pattern is filled twice.
TEST_F(PdfFilter, warnsOfReplacedFontsAndOfNothingElse)
{
    // The argument lands inside the font's dictionary, so it may carry further entries after the
    // name, such as a descriptor or an encoding.
    const auto written = [](const std::string& font) {
        return pdf(
            {{"/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/" + font + ">>>>>>", "BT /F 4 Tf (a) Tj ET"}});
    };
    // Flags 33 is 32 + 1, and 1 means a fixed pitch, hence Courier where plain Curly gets
    // Helvetica. Differences[97/won] gives the code of the letter a to a character that the
    // substitute lacks; shows_text asks for a mark even there.
    const struct {
        std::string file, warnings;
        bool shows_text = false;
    } cases[] = {
        {written("Times-Bold"), "", true},
        {written("TimesNewRomanPS-BoldItalicMT"), "", true},
        {written("Arial,Bold"), "", true},
        {written("ArialNarrow"), "The font ArialNarrow is not embedded; Helvetica-Narrow takes its place"},
        {pdf({{"/Resources<</Pattern<</P 3 0 R>>>>", "/Pattern cs /P scn 0 0 8 4 re f 0 0 8 4 re f"}},
             {stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 0 0]/XStep 0/YStep 0/Resources<<>>", "")}),
         "A pattern can't be drawn and is missing"},
        {pdf({{"", "/Nothing gs 0 0 8 4 re f"}}), "Something on the page can't be drawn and is missing"},
        {written("Curly"), "The font Curly is not embedded; Helvetica takes its place"},
        {written("Curly/FontDescriptor<</FontName/Curly/Flags 33>>"),
         "The font Curly is not embedded; Courier takes its place"},
        {written("Helvetica/Encoding<</Differences[97/won]>>"),
         "Characters that can't be printed: 1. Nimbus Sans has taken the place of their font and lacks them. Embed all "
         "fonts when you export the file",
         true},
        {"%!PS\n<</PageSize[8 4]>>setpagedevice/Times-Bold 4 selectfont/Curly 4 selectfont showpage",
         "The font Curly is not embedded; Courier takes its place"},
    };
    // Each case logs under a job number of its own, from 2001 on, so it doesn't see the warnings
    // of the one before.
    unsigned number = 2000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.file, pages, 720, 720), 1);
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text;
        EXPECT_EQ(warnings, c.warnings);
        if (!c.shows_text) continue;
        unsigned ink = 0;
        // 80 columns are 8 points at this resolution. at(0) throws when no page has come, where an
        // index would read past the end.
        for (unsigned x = 0; x < 80; ++x) ink += pages.at(0).at(x, 30).values[3];
        EXPECT_GT(ink, 0u) << c.warnings;
    }
}
