/*
 * The tests build small PDF files as strings, write them out, and compare what the public
 * functions return and log. Most damage is made by replacing or cutting text in a good file, and
 * the expected log shows which check stopped the reading.
 */
#include "libs/libkx_pdf/document.h"

#include "libs/libkx_pdf/testing/pdf_text.h"
#include "tests/support/colour_files.h"

#include <zlib.h>

using namespace pdf::fixture;
using namespace std::string_literals;

namespace {

std::string deflated(const std::string& data)
{
    // compressBound gives the worst case. compress then sets size to the bytes really written, and
    // the rest is cut off.
    uLongf size = compressBound(data.size());
    std::string packed(size, 0);
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(data.data()), data.size());
    return packed.substr(0, size);
}

// The result is Flate data of so many mebibytes of zeros, and without an end.
std::string endlessZeros(int mebibytes)
{
    z_stream zip{};
    deflateInit(&zip, Z_BEST_COMPRESSION);
    std::string zeros(1 << 20, 0), packed(4096, 0);
    zip.next_in = reinterpret_cast<Bytef*>(zeros.data());
    zip.avail_in = zeros.size();
    zip.next_out = reinterpret_cast<Bytef*>(packed.data());
    zip.avail_out = packed.size();
    // A full flush ends on a byte boundary and forgets earlier data, so the blocks can be repeated
    // as they are. No final block is written, which leaves the stream without an end.
    deflate(&zip, Z_FULL_FLUSH);
    packed.resize(zip.total_out);
    deflateEnd(&zip);
    const std::string blocks = packed.substr(2);  // without the header
    for (int i = 1; i < mebibytes; ++i) packed += blocks;
    return packed;
}

// The file's one section is a cross-reference stream, the object 1 at offset 9.
std::string withXrefStream(const std::string& rows, const std::string& entries)
{
    // The first line with its newline is nine bytes long, which is why startxref says 9. Another
    // header length would need another number there.
    return "%PDF-1.5\n1 0 obj\n" + streamOf(rows, "/Type/XRef " + entries) + "\nendobj\nstartxref\n9\n%%EOF\n";
}

using Document = ColourFileTest;

}  // namespace

TEST_F(Document, readsObjectsAndStreams)
{
    // Two columns of one colour at the default 8 bits make rows of 2 bytes, each after a tag byte.
    const std::string up = "/Filter[/FlateDecode]/DecodeParms<</Colors 1/Columns 2/Predictor 12>>";
    const std::string long_text = "(" + std::string(300000, 'x') + ")";
    // In "up", the second row adds 1 and 0xFF to "ab": 'a' + 1 is 'b', and 'b' + 255 wraps round
    // to 'a'. The third row has one byte instead of two and is dropped, which leaves "abba". With
    // predictor 10 a short last row stays, hence "abc".
    const struct {
        const char* what;
        std::string object, content, message;
    } cases[] = {
        {"lines", "<< /A 1 % note\r\n\r\n/B (x\nendobj\n) >>", "<< /A 1  /B (x\nendobj\n) >> "},
        {"longer than a read", long_text, long_text + ' '},
        {"white data", streamOf("\n \0a"s), "\n \0a"s},
        {"indirect length", "<</Length 2 0 R>>stream\r\nabcdef\nendstream", "abc"},
        {"flate", streamOf(deflated(long_text), "/Filter/FlateDecode"), long_text},
        {"up", streamOf(deflated("\2ab\2\1\xFF\2x"), up), "abba"},
        {"no prediction", streamOf(deflated("\0ab\0c"s), replaced(up, "12", "10")), "abc"},
        {"other tag", streamOf(deflated("\2ab\1ab"), up), "null", "Unexpected png predictor algorithm 01\n"},
        {"other predictor", streamOf(deflated("ab"), replaced(up, "12", "2")), "null", "Unsupported predictor 2\n"},
        {"LZW", streamOf("ab", "/Filter/LZWDecode"), "null", "Unsupported stream compression 1\n"},
        {"two filters", streamOf(deflated("ab"), "/Filter[/FlateDecode/DCTDecode]"), "null"},
        {"cut data", streamOf(deflated(long_text).substr(0, 40), "/Filter/FlateDecode"), "null",
         "decompression err = -5\n"},
        {"gigabytes", "<</Length 900000000000>>stream\nab", "null"},
        {"gigabytes of flate", "<</Length 9000000000/Filter/FlateDecode>>stream\nab", "null",
         "Cannot read data from file\n"},
        {"its own length", "<</Length 1 0 R>>stream\n3\nendstream", "null"},
        {"no end of inflating", streamOf(endlessZeros(200), "/Filter/FlateDecode"), "null",
         "error appending 4096 bytes to membuf\n"},
    };
    for (const auto& c : cases) {
        log.clear();
        // The second object, "3", is there for the indirect length: it cuts "abcdef" to "abc". In
        // "its own length" the reference finds a dictionary instead of a number, so the length
        // counts as 0 and the result is null without a message.
        const PDFOWNER pdf(KX_pdfOpen(write("a.pdf", pdfOf({c.object, "3"}))));
        EXPECT_TRUE(textOf(KX_pdfReadObject(pdf.get(), 1)) == c.content) << c.what;
        EXPECT_EQ(log, c.message) << c.what;
    }
}

TEST_F(Document, theNewestSectionWins)
{
    const std::string first = pdfOf({"(root)", "(old)", "(deleted)"}, "/Root 1 0 R/Info 2 0 R");
    // The second section starts at object 2, so it replaces 2 and 3 and adds 4. Its trailer has no
    // /Root, which must therefore come from the older one.
    const std::string second = withSection(first, 2, {"(new)", "(x)", "(info)"}, "/Info 4 0 R" + previousOf(first));
    const std::string third_entry = entryAt(second.rfind("3 0 obj"));
    // The free entry is 20 bytes long, the fixed length of an entry in a cross-reference table.
    const PDFOWNER pdf(KX_pdfOpen(write("a.pdf", replaced(second, third_entry, "0000000000 00001 f\r\n"))));
    ASSERT_TRUE(pdf);
    EXPECT_EQ(std::pair(pdf->catalogue, pdf->information), std::pair(1u, 4u));
    EXPECT_EQ(textOf(KX_pdfReadObject(pdf.get(), 1)), "(root) ");
    EXPECT_EQ(textOf(KX_pdfReadObject(pdf.get(), 2)), "(new) ");
    EXPECT_FALSE(KX_pdfReadObject(pdf.get(), 3));
    EXPECT_FALSE(KX_pdfReadObject(pdf.get(), 5));
    // The whole log is compared, which also shows that the free object 3 gave null without a
    // message, unlike the unknown object 5.
    EXPECT_EQ(log, "Cannot find PDF object 5\n");
}

TEST_F(Document, cutsObjectsOutOfObjectStreams)
{
    // The header "10 0 11 4 " is ten bytes long, as /First says. Object 10 starts at 0 after it
    // and object 11 at 4, just behind "(a) ".
    const std::string objects = "10 0 11 4 (a) <</B\n1>>";
    const std::string start = "%PDF-1.5\n7 0 obj\n" + streamOf(objects, "/Type/ObjStm/N 2/First 10") + "\nendobj\n";
    // The index of object 11 is wrong. The objects 20 and 21 claim to lie in one another.
    const std::string rows = "\1\0\11\0"
                             "\2\0\7\0"
                             "\2\0\7\0"
                             "\2\0\25\0"
                             "\2\0\24\0"s;
    // Each row has a type, two bytes of value and one byte of index. The escapes are octal: \11 is
    // offset 9, where object 7 starts, while \25 and \24 are the objects 21 and 20. /Index assigns
    // the rows to 7, then 10 and 11, then 20 and 21.
    const PDFOWNER pdf(KX_pdfOpen(
        write("a.pdf", start + "1 0 obj\n" + streamOf(rows, "/Type/XRef/W[1 2 1]/Index[7 1 10 2 20 2]/Size 22") +
                           "\nendobj\nstartxref\n" + std::to_string(start.size()) + "\n%%EOF\n")));
    ASSERT_TRUE(pdf);
    EXPECT_EQ(textOf(KX_pdfReadObject(pdf.get(), 10)), "(a) ");
    EXPECT_EQ(textOf(KX_pdfReadObject(pdf.get(), 11)), "<</B 1>> ");
    // The object alone has its newline turned into a space, but the whole object stream comes back
    // byte for byte, header included.
    EXPECT_EQ(textOf(KX_pdfReadCompressedObject(pdf.get(), KX_pdfObjectReference(pdf.get(), 11))), objects);
    EXPECT_FALSE(KX_pdfReadObject(pdf.get(), 20));
    EXPECT_FALSE(KX_pdfReadCompressedObject(pdf.get(), KX_pdfObjectReference(pdf.get(), 7)));
    EXPECT_EQ(log, "object 7 is not a compressed stream object\n");
}

TEST_F(Document, saysWhyAFileDoesNotOpen)
{
    // The body of a file doesn't depend on its trailer, so previousOf(good) gives the offset of
    // the new file's own table, and the section leads to itself. The last case packs 1048576
    // one-byte rows into very little Flate data, so the number of entries must be limited too.
    const std::string good = pdfOf({"(a)"});
    const struct {
        std::string file, message;
    } cases[] = {
        {"%PS-Adobe\n" + good, "a.pdf is not a PDF file"},
        {good + std::string(64, ' '), "Cannot find PDF xref location\nCould not read xrefs table from a.pdf"},
        {replaced(good, " n \n", " n  \n"), "Malformed xref section encountered"},
        {replaced(good, "xref\n1 1", "xref\n1 4000000000"), "Malformed xref section encountered"},
        {replaced(good, ">>", ""), "Cannot load trailer"},
        {pdfOf({"(a)"}, "/Prev 17"), "Could not find xref table"},
        {pdfOf({"(a)"}, "/Prev 99999999999"), "Cannot seek to PDF xref location"},
        {pdfOf({"(a)"}, previousOf(good)), "lead back to one another"},
        {withXrefStream("\1\1\1", "/W[1 1 1]/Prev 9"), "lead back to one another"},
        {withXrefStream("\1\1\1\3\1\1", "/W[1 1 1]"), "Unknown xref object type 03 index = 1"},
        {withXrefStream(deflated(std::string(1 << 20, 0)), "/W[1 0 0]/Filter/FlateDecode"), "Cannot add object"},
    };
    for (const auto& c : cases) {
        log.clear();
        EXPECT_FALSE(PDFOWNER(KX_pdfOpen(write("a.pdf", c.file)))) << c.message;
        // Only a part is looked for, because KX_pdfOpen adds its own line after the one that names
        // the cause.
        EXPECT_NE(log.find(c.message), log.npos) << c.message << ": " << log;
    }
}

TEST_F(Document, fallsBackOnTheTrailerAtTheEnd)
{
    const std::string file = pdfOf({"(a)"}, "/Root 1 2 R");
    // With a startxref of 0 no section is read, yet the file opens: the trailer still gives the
    // catalogue, but there are no entries.
    const PDFOWNER pdf(KX_pdfOpen(write("a.pdf", file.substr(0, file.rfind("startxref")) + "startxref\n0\n%%EOF\n")));
    ASSERT_TRUE(pdf);
    EXPECT_TRUE(pdf->objects.empty());
    EXPECT_EQ(std::pair(pdf->catalogue, pdf->catalogue_generation), std::pair(1u, 2u));
}
