// What can't be drawn, and what is said of it.

#include "filters/pdf/testing/pdf_filter.h"

#include "kxlib/log/step.h"
#include "tests/support/jpeg.h"

#include <fstream>

// Draws documents that are cut, damaged, locked or otherwise odd, and checks the result of draw(),
// the number of pages that came and what was logged or which dots were set. The first and last
// tests are tables: small lambdas and strings put together the bytes of a file, and one loop draws
// the files in turn, under a job number of their own, by which the messages are found again. The
// two tests between them are about Ghostscript ending early, and expect all pages nevertheless.
// PATH and the settings of the job outlast a single call of draw(), so the order in which they are
// changed matters.
TEST_F(PdfFilter, failsWithGhostscriptsOwnWords)
{
    // The 6000 spaces lengthen the second page, so that taking 3000 bytes off the end costs the
    // tail of the file and a part of that page, but not the first one. With a new %%EOF behind the
    // cut, the first page still comes before the error; without it, the same cut is reported as a
    // missing end and no page comes.
    const std::string whole =
        pdf({{"", "0 0 0 1 k 0 0 4 4 re f"}, {"", "0 0 0 1 k 0 0 4 4 re f " + std::string(6000, ' ')}});
    // The entries go in before the last /Root, that of the trailer. It lies behind the objects and
    // their cross-reference table, so the offsets in the file still hold.
    const auto encrypted = [&](const std::string& how) {
        std::string document = whole;
        // insert() returns a reference to the local string, but the deduced return type of the
        // lambda is std::string, so the caller gets a copy.
        return document.insert(whole.rfind("/Root"), "/ID[<00><00>]/Encrypt<<" + how + ">>");
    };
    // 64 hexadecimal digits make the 32 bytes that /O and /U must have in this kind of encryption.
    // A wrong length would test a malformed dictionary instead of a password.
    const std::string locked =
        encrypted("/Filter/Standard/V 1/R 2/P -4/O<" + std::string(64, '4') + ">/U<" + std::string(64, '5') + ">");
    // Unlike the trailer's entries, these go in before other objects and move them, so the offsets
    // in the cross-reference table no longer fit. With a field in the list both pages must come
    // all the same; with an empty list the form is refused.
    const auto formWith = [&](const std::string& fields) {
        std::string document = whole;
        return document.insert(whole.find("/Pages"),
                               "/NeedsRendering true/AcroForm<</XFA(form)/Fields[" + fields + "]>>");
    };
    // The picture is on the second of three pages, as object 3, the first one after the pages. So
    // one page means that drawing ended at the picture, and three that it went on behind it. Whole
    // data are 64 x 64 = 4096 bytes at 8 bits; the case in hexadecimal digits has 2 * 64 * 50 of
    // them, which is 50 rows of 64.
    const auto pictureOf = [](const std::string& filter, const std::string& data, const std::string& bits = "8") {
        return pdf({{"", ""}, {"/Resources<</XObject<</P 3 0 R>>>>", "8 0 0 4 0 0 cm /P Do"}, {"", ""}},
                   {stream("/Subtype/Image/Width 64/Height 64/ColorSpace/DeviceGray/BitsPerComponent " + bits +
                               "/Filter/" + filter,
                           data)});
    };
    // A page of 64 x 64 dots, and a region of it that is packed like a fax, all white.
    const std::string size("\0\0\0\x40\0\0\0\x40", 8);
    // The lengths are passed because a string made from a literal alone would end at its first
    // zero byte. They must be changed along with the bytes. The case that is cut loses the last
    // four of the eight 0xFF bytes.
    const std::string jbig2 = std::string("\0\0\0\0\x30\0\1\0\0\0\x13", 11) + size + std::string(11, '\0') +
                              std::string("\0\0\0\1\x26\0\1\0\0\0\x1A", 11) + size + std::string(9, '\0') + '\1' +
                              std::string(8, '\xFF');
    const auto junkUnder = [&](const std::string& filter) { return pictureOf(filter, "junkjunkjunk"); };
    // It is shortened in two ways: to half its length, which must be noticed, and by its last two
    // bytes, the marker for the end of the image, without which the picture is still whole.
    const std::string jpeg = texturedJpeg(64);
    // Stored, not packed, and with a wrong checksum. The second picture's data have a hole from their middle on.
    const auto stored = [](const std::string& data) {
        // The length of a stored block has 16 bits, low byte first, and is followed by its
        // complement. For 4096 = 0x1000 that gives 00 10 FF EF. Data of 65,536 bytes or more
        // wouldn't fit.
        const char low = char(data.size()), high = char(data.size() >> 8);
        return std::string("\x78\x01\x01") + low + high + char(~low) + char(~high) + data + "sum.";
    };
    const std::string dots(64 * 64, 'x');
    // Seven bytes come before the data and four after them, so this has 7 + 2048 + 4 = 2059 bytes,
    // with half of the dots.
    std::string holed = stored(dots.substr(0, 64 * 32));
    holed[2] = 0;  // further data follow
    // This adds 2037 zeros. Where the next block should begin, at byte 2055, the decoder finds the
    // false checksum and then the zeros.
    holed.resize(64 * 64, '\0');
    // Two cases share this wrong checksum: one has a valid drawing and must pass, the other has
    // the unknown operator "rere" and must fail. So the checksum alone mustn't condemn a drawing.
    const auto drawingOf = [&](const std::string& data) {
        return pdf({{"/Resources<</XObject<</P 3 0 R>>>>", "/P Do"}},
                   {stream("/Subtype/Form/BBox[0 0 8 4]/Filter/FlateDecode", stored(data))});
    };
    const auto withGradient = [](const std::string& more) {
        return pdf({{"/Resources<</Shading<</S<</ShadingType 2/ColorSpace/DeviceGray" + more + ">>>>>>", "/S sh"}});
    };
    // These become objects 3 to 6, and refer to each other by these numbers. The last is a font
    // file of junk, which is in use only if `file` names it as object 6; otherwise the font counts
    // as not embedded.
    const auto curly = [](const std::string& ordering, const std::string& file) {
        return std::vector<std::string>{
            "<</Type/Font/Subtype/Type0/BaseFont/Curly/Encoding/Identity-H/DescendantFonts[4 0 R]>>",
            "<</Type/Font/Subtype/CIDFontType2/BaseFont/Curly/CIDSystemInfo<</Registry(Adobe)/Ordering(" + ordering +
                ")/Supplement 0>>/FontDescriptor 5 0 R>>",
            "<</Type/FontDescriptor/FontName/Curly/Flags 4/FontBBox[0 0 1000 1000]/ItalicAngle 0/Ascent 800"
            "/Descent -200/CapHeight 700/StemV 80" +
                file + ">>",
            stream("", "no font")};
    };
    // The text is two codes of two bytes, 0x0024 and 0x0025. In the order "Identity" they are mere
    // numbers of glyphs in the font itself, so no other font can stand in for it; in "Japan1" they
    // stand for known characters, and one can. With "3 Tr" the text is invisible and needs no
    // font.
    const auto compositeText = [&](const std::string& ordering, const std::string& file, const std::string& mode = "") {
        return pdf({{"/Resources<</Font<</F 3 0 R>>>>", "BT " + mode + " /F 4 Tf <00240025> Tj ET"}},
                   curly(ordering, file));
    };
    // Both names have ten characters, so the offsets in the file stay right. The search includes
    // "-H" and so finds the encoding, not the ordering of the same name.
    std::string unordered = compositeText("Identity", "");
    unordered.replace(unordered.find("Identity-H"), 10, "Anything-H");
    // Both pages call their font F, but they are different fonts: the missing one is used for
    // invisible text alone, the visible letter is in Times-Roman. Whoever mixes them up by name
    // would refuse the document.
    const std::string scan =
        pdf({{"/Resources<</Font<</F 3 0 R>>>>", "BT 3 Tr /F 4 Tf <00240025> Tj ET"},
             {"/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>>>", "BT /F 4 Tf (a) Tj ET"}},
            curly("Identity", ""));
    const struct {
        const char* what;
        std::string file;
        int result;
        // Also counted when drawing fails: pages that came before the error.
        std::size_t pages;
        // A part of what must be logged for the job; other messages may stand beside it.
        const char* message;
    } cases[] = {
        {"a piece is lost", whole.substr(0, whole.size() - 3000) + "\n%%EOF\n", -1, 1, "Page drawing error"},
        {"cut", whole.substr(0, whole.size() - 3000), -3, 0, "the end of the file is missing"},
        {"only the last mark is missing", whole.substr(0, whole.size() - 6), 1, 2, ""},
        {"repaired", whole.substr(0, whole.rfind("startxref")) + "startxref\n7\n%%EOF\n", 1, 2, ""},
        {"no JPEG", junkUnder("DCTDecode"), -1, 1, "A picture can't be decoded"},
        {"no JPEG 2000", junkUnder("JPXDecode"), -1, 1, "A picture can't be decoded"},
        {"no JBIG2", junkUnder("JBIG2Decode"), -1, 1, "A picture can't be decoded"},
        {"a picture without its last rows", pictureOf("ASCIIHexDecode", std::string(2 * 64 * 50, '7') + '>'), -1, 1,
         "A picture can't be decoded"},
        {"a JPEG that is cut", pictureOf("DCTDecode", jpeg.substr(0, jpeg.size() / 2)), -1, 1, "A picture is damaged"},
        {"a whole JBIG2 picture", pictureOf("JBIG2Decode", jbig2, "1"), 1, 3, ""},
        {"a JBIG2 picture that is cut", pictureOf("JBIG2Decode", jbig2.substr(0, jbig2.size() - 4), "1"), -1, 1,
         "are damaged"},
        {"a picture with a hole in its data", pictureOf("FlateDecode", holed), -1, 1, "A picture can't be decoded"},
        {"a whole picture with a wrong checksum", pictureOf("FlateDecode", stored(dots)), 1, 3, ""},
        {"a drawing with a wrong checksum", drawingOf("0 0 4 4 re f"), 1, 1, ""},
        {"a drawing that is wrong itself", drawingOf("0 0 4 4 rere f"), -1, 0, "are damaged"},
        {"an empty drawing that is said to be packed",
         pdf({{"/Resources<</XObject<</P 3 0 R>>>>", "/P Do"}},
             {stream("/Subtype/Form/BBox[0 0 8 4]/Filter/FlateDecode", "")}),
         1, 1, ""},
        {"a JPEG without its last mark", pictureOf("DCTDecode", jpeg.substr(0, jpeg.size() - 2)), 1, 3, ""},
        {"a gradient without a function", withGradient("/Coords[0 0 8 0]"), -1, 0,
         "A gradient or picture can't be drawn"},
        {"a picture that isn't in the file", pdf({{"/Resources<</XObject<</P 99 0 R>>>>", "8 0 0 4 0 0 cm /P Do"}}), -1,
         0, "A gradient or picture can't be drawn"},
        {"a whole gradient", withGradient("/Coords[0 0 8 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>"), 1, 1, ""},
        {"numbers without their font", compositeText("Identity", ""), -1, 0,
         "The font Curly is not embedded, and no other"},
        {"invisible numbers without their font", compositeText("Identity", "", "3 Tr"), 1, 1, ""},
        {"invisible numbers without their font, beside a font of the same name", scan, 1, 2, ""},
        {"letters with a damaged part of their font",
         pdf({{"/Resources<</Font<</F 3 0 R>>>>", "BT /F 4 Tf (a) Tj ET"}},
             {"<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Curly/FirstChar 97/LastChar 97/Widths[600]/FontDescriptor 4 0 R>>",
              "<</Type/FontDescriptor/FontName/ABCDEF+Curly/Flags 4/FontBBox[0 0 1000 1000]/FontFile2 5 0 R>>",
              stream("", "no font")}),
         -1, 0, "The font ABCDEF+Curly is damaged"},
        {"numbers with a damaged font", compositeText("Identity", "/FontFile2 6 0 R"), -1, 0,
         "The font Curly is damaged"},
        {"Japanese without its font", compositeText("Japan1", ""), 1, 1, ""},
        {"numbers in an unknown order", unordered, -1, 0, "The font F is damaged, and no other"},
        {"without its last lines", whole.substr(0, whole.rfind("startxref")), 1, 2, ""},
        {"nothing in it", "%PDF-1.4\nnothing\n%%EOF", -1, 0, "**** Error"},
        {"locked", locked, -3, 0, "requires a password"},
        {"a form that asks to wait", formWith(""), -3, 0, "is a form that only Acrobat shows"},
        {"a form that others show, too", formWith("<</T(a)>>"), 1, 2, ""},
        {"encrypted for a certificate",
         encrypted("/Filter/Adobe.PubSec/SubFilter/adbe.pkcs7.s3/V 1/Recipients[<3080>]"), -3, 0,
         "is encrypted for the owners of certain certificates"},
        {"mistake", "%!PS\n<</PageSize[8 4]>>setpagedevice showpage hello\n", -1, 1, "/undefined in hello"},
        {"mistake after much talk", "%!PS\n9999{(talk)=}repeat hello\n", -1, 0, "/undefined in hello"},
        {"mistake that the document handles itself",
         "%!PS\n<</PageSize[8 4]>>setpagedevice showpage (%%[ Error handled by a ]%%)= showpage\n", -1, 1,
         "It can't be drawn: %%[ Error"},
        {"reads a file", "%!PS\n(/etc/passwd)(r)file showpage\n", -1, 0, "/invalidfileaccess"},
        {"a size that no page has", pdf({{"/MediaBox[0 0 1e9 1e9]", ""}}), -1, 0, "No page can be drawn in this size"},
        {"another kind of file", "hello", -2, 0, ""},
        {"an archive of documents", "PK\3\4" + whole, -2, 0, ""},
    };
    unsigned number = 1000;
    for (const auto& c : cases) {
        // It has a name so that it lives until the end of the round; a temporary would be gone
        // before draw() is called.
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.file, pages), c.result) << c.what;
        EXPECT_EQ(pages.size(), c.pages) << c.what;
        const std::string messages = errorsOfJob(number);
        EXPECT_NE(messages.find(c.message), std::string::npos) << c.what << ": " << messages;
    }
}

// Ghostscript's older reader ends in the middle of a page with such a stamp, and the newer one leaves the stamp out.
TEST_F(PdfFilter, drawsTheOtherPagesWhenAnErrorEndsGhostscript)
{
    // `stamped` copies from `plain`, which must therefore be declared before it.
    const PAGE plain{"/MediaBox[0 0 595 842]", "0 0 0 1 k 0 0 595 842 re f"},
        stamped{plain.attributes + "/Annots[<</Subtype/Stamp/Name/Other/CA 0.5/Rect[100 600 300 660]/F 4>>]",
                plain.content};
    const KXSTEPLOG log(6000);
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(pdf({stamped, plain, stamped}), pages), 1);
    ASSERT_EQ(pages.size(), 3u);
    // Row 841 is the lowest of the page, far from the stamp, so its colour shows that the page was
    // drawn to its end.
    for (const DRAWN& page : pages) EXPECT_EQ(page.at(0, 841), (PIXEL{{0, 0, 0, 255}}));
    // One message for two stamped pages. ASSERT, because the next line reads the first element.
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_TRUE(log.messages()[0].text.starts_with("A stamp is missing"));
}

// Here it crashes whenever it draws in bands: before a page, and in the middle of one.
TEST_F(PdfFilter, drawsAPageAsAWholeWhenGhostscriptCrashesInBands)
{
    const std::string document = pdf({{"", "0 0 0 1 k 0 0 4 4 re f"}, {"", "0 1 0 0 k 0 0 8 1 re f"}});
    // The path must be absolute, as Ghostscript is started in the directory of the job. The old
    // PATH is copied because setenv() may replace what getenv() points to.
    const std::string usual_path = std::getenv("PATH"), folder = fs::absolute("crashing").string();
    fs::create_directory(folder);
    for (const unsigned bytes : {0, 150}) {
        // The script stands in for "gs" and first restores PATH, or it would call itself without
        // end. Arguments with MaxBitmap, which this document gets only when it isn't drawn in
        // bands, go to the real program; otherwise some bytes of its output pass and the shell
        // kills itself. The stream is a temporary, so the file is closed before it is run.
        std::ofstream(folder + "/gs") << "#!/bin/sh\nPATH='" << usual_path
                                      << "'\ncase \"$*\" in *MaxBitmap*) exec gs \"$@\"; esac\ngs \"$@\" | head -c "
                                      << bytes << "\nkill -SEGV $$\n";
        // A file from ofstream isn't executable.
        fs::permissions(folder + "/gs", fs::perms::owner_all);
        ::setenv("PATH", (folder + ':' + usual_path).c_str(), 1);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(document, pages), 1) << bytes;
        ::setenv("PATH", usual_path.c_str(), 1);
        // PATH is already restored here, since a failed ASSERT leaves the test at once.
        ASSERT_EQ(pages.size(), 2u) << bytes;
        for (unsigned y = 0; y < 4; ++y) {
            EXPECT_EQ(pages[0].at(0, y), (PIXEL{{0, 0, 0, 255}})) << bytes;
            // Rows count from the top and PDF's y from the bottom, so a rectangle of height 1 at y
            // = 0 is row 3 of 4.
            EXPECT_EQ(pages[1].at(0, y), (PIXEL{{0, y == 3 ? 255u : 0u, 0, 0}})) << bytes;
        }
    }
    fs::remove_all(folder);
}

TEST_F(PdfFilter, failsWhenTheEndOfPostScriptIsMissing)
{
    const std::string setup = "<</PageSize[8 4]>>setpagedevice\n", page = "%%Page: 1 1\n0 0 4 4 rectfill\nshowpage\n",
                      end = "%%Trailer\n%%EOF\n";
    // A missing end is an error if pages are missing as well: one page of two fails, two of two
    // pass, and with %%EOF one of nine passes too. Comments inside an embedded resource or
    // document don't count. The last case has all its pages and still fails before drawing; there
    // %%Creator names ps2write.
    const struct {
        const char* what;
        std::string file;
        int result;
        std::size_t pages;
    } cases[] = {
        {"whole", "%!PS-Adobe-3.0\n%%Pages: 2\n" + setup + page + page + end, 1, 2},
        {"cut between pages", "%!PS-Adobe-3.0\n%%Pages: 2\n" + setup + page, -1, 1},
        {"cut in a page",
         "%!PS-Adobe-3.0\n%%Pages: (atend)\n%%BeginResource: a\n%%EOF\n%%EndResource\n" + setup + page +
             "%%Page: 2 2\n0 0 4 4 rectfill\n",
         -1, 1},
        {"cut before the first page", "%!PS-Adobe-3.0\r%%Pages: (atend)\r/Prolog 1 def\r", -1, 0},
        {"without the last comment", "%!PS-Adobe-3.0\n%%Pages: 2\n" + setup + page + page, 1, 2},
        {"without the number that was to follow", "%!PS-Adobe-3.0\n%%Pages: (atend)\n" + setup + page, 1, 1},
        {"fewer pages than announced, and its end", "%!PS-Adobe-3.0\n%%Pages: 9\n" + setup + page + end, 1, 1},
        {"no comments", "%!PS\n" + setup + "showpage\n", 1, 1},
        {"a picture with comments of its own",
         "%!PS-Adobe-3.0\n" + setup + "%%Page: 1 1\n%%BeginDocument: a\n%%Page: 1 1\n%%EndDocument\nshowpage\n", 1, 1},
        {"two documents",
         "%!PS-Adobe-3.0\n%%Pages: 1\n" + setup + page + end + "%!PS-Adobe-3.0\n%%Pages: 2\n" + page + page, 1, 3},
        {"cut in a page that comes all the same",
         "%!PS-Adobe-3.0\n%%Creator: GPL Ghostscript 10000 (ps2write)\n%%Pages: 1\n" + setup + page, -3, 0},
    };
    unsigned number = 5000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(c.file, pages), c.result) << c.what;
        EXPECT_EQ(pages.size(), c.pages) << c.what;
        // Compares two truths, so the message must also be absent whenever drawing succeeds.
        EXPECT_EQ(errorsOfJob(number).find("the end of the file is missing") != std::string::npos, c.result < 0)
            << c.what;
    }
    // Set after the loop above, whose cases are drawn without a range.
    job.flags2 = JOB2_PAGE_RANGE;
    const struct {
        const char* what;
        unsigned range;
        // Refers to rows of the table above by index, so a row inserted before them would change
        // what is tested. Row 1 failed there as cut, but passes here because the page that is
        // asked for has come.
        const std::string& file;
        std::size_t pages;
    } ranges[] = {{"the page that has come", 1, cases[1].file, 1},
                  {"after a stop behind the last page", (3 << 16) + 0xFFFF, cases[4].file, 0}};
    for (const auto& c : ranges) {
        job.input_pages = {RIPJOBPAGE{.page_number = c.range}};
        std::vector<DRAWN> pages;
        // No page at all is a success too, if the range holds none.
        EXPECT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(pages.size(), c.pages) << c.what;
    }
}
