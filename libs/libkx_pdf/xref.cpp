/*
 * Builds the object table of a PDF file by following its cross-reference sections from the newest
 * to the oldest. The number behind the last "startxref" leads to the first section, and a
 * section's /Prev leads to the next. Tables and streams both append their entries to the shared
 * PDFFILE, while the catalogue and information numbers are kept from the first section that has
 * them. The entries are sorted and the older duplicates dropped only after the whole chain is
 * read, so their newest-first order has to hold until then.
 */
#include "libs/libkx_pdf/xref.h"

#include "kxlib/log/log.h"
#include "libs/libkx_pdf/filters.h"
#include "libs/libkx_pdf/syntax.h"

#include <algorithm>
#include <array>
#include <climits>
#include <set>

namespace pdf {
namespace {

// These many bytes at the end of the file are searched for "startxref" and "trailer".
constexpr std::uint64_t startxref_reach = 64, trailer_reach = 256;
// An object takes at least a byte of the file, but free entries in a stream take next to nothing.
constexpr std::uint64_t spare_entries = 1 << 16;

// The words of a line of a cross-reference table; those that it lacks are empty.
std::array<std::string_view, 3> wordsOf(std::string_view line)
{
    // The words are views into the caller's text and are valid only as long as that is.
    std::array<std::string_view, 3> words;
    for (std::string_view& word : words) {
        word = takePiece(line);
        if (isGap(word)) word = takePiece(line);
    }
    return words;
}

// The bytes must hold at least `width`, or remove_prefix would go past their end. The bytes 01 2C
// give 1 * 256 + 44 = 300, and a width of 0 gives 0.
std::uint64_t takeBigEndian(std::string_view& bytes, std::size_t width)
{
    std::uint64_t number = 0;
    for (const unsigned char byte : bytes.substr(0, width)) number = number << 8 | byte;
    bytes.remove_prefix(width);
    return number;
}

using WIDTHS = std::array<std::size_t, 3>;

std::optional<WIDTHS> widthsOf(const std::string& array)
{
    std::string_view elements = elementsOf(array);
    WIDTHS widths;
    for (std::size_t& width : widths) {
        const auto number = unsignedOf(takeObject(elements));
        // A field of more than 8 bytes wouldn't fit in the number that takeBigEndian builds.
        if (!number || *number > sizeof(std::uint64_t)) return std::nullopt;
        width = *number;
    }
    return widths;
}

// One reader serves one file. It holds a reference to the PDFFILE, which must outlive it.
class XREFREADER {
public:
    explicit XREFREADER(PDFFILE& pdf) : pdf_(pdf), source_(pdf) {}

    bool PDF_read_xref_table();
    void PDF_read_trailer();

private:
    std::optional<std::uint64_t> offsetBehindLast(std::string_view keyword, std::uint64_t reach);
    std::optional<std::uint64_t> PDF_xref_offset();
    // These three return the section's dictionary, which is empty for a table that breaks off, or nothing on failure.
    std::optional<std::string> readSection(std::uint64_t offset);
    std::optional<std::string> readTable(SCANNER& scanner);
    std::optional<std::string> PDF_read_xref_stream(SCANNER& scanner);
    bool addStreamRows(std::string_view rows, const WIDTHS& widths, const std::string& dictionary);
    bool PDF_add_object_reference(std::uint64_t number, std::uint64_t generation, PDFXREFKIND kind,
                                  std::uint64_t value);
    void takeRootAndInfo(const std::string& trailer);

    PDFFILE& pdf_;
    SOURCE source_;
};

// These two log under a fixed name whichever method uses them; being macros, they give the line of
// the use.
#define LOG_TABLE(...) \
    KXLogMessageWithLine(KX_LOG_SOURCE, __LINE__, "PDF_read_xref_table", LOG_LEVEL_ERROR, __VA_ARGS__)
#define LOG_STREAM(...) \
    KXLogMessageWithLine(KX_LOG_SOURCE, __LINE__, "PDF_read_xref_stream", LOG_LEVEL_ERROR, __VA_ARGS__)

// The result is the file offset just behind the keyword's last occurrence. In a file of 1000 bytes
// a reach of 64 starts at 936, so "startxref" at 40 in the tail gives 936 + 40 + 9 = 985.
std::optional<std::uint64_t> XREFREADER::offsetBehindLast(std::string_view keyword, std::uint64_t reach)
{
    // Taking the smaller number keeps the start from wrapping below 0 in a short file.
    const std::uint64_t start = pdf_.size - std::min(reach, pdf_.size);
    std::string tail;
    if (!source_.read(start, pdf_.size - start, tail)) return std::nullopt;
    const std::size_t found = tail.rfind(keyword);
    if (found == tail.npos) return std::nullopt;
    return start + found + keyword.size();
}

std::optional<std::uint64_t> XREFREADER::PDF_xref_offset()
{
    if (pdf_.size < startxref_reach) {
        KXLOG(LOG_LEVEL_ERROR, "Seek failed");
        return std::nullopt;
    }
    const auto offset = offsetBehindLast("startxref", startxref_reach);
    return offset ? unsignedOf(SCANNER(source_, *offset).word()) : std::nullopt;
}

// The walk ends at a section without a /Prev, or with one of 0. After a failure the entries of the
// sections already read are still in the table, unsorted, so it is complete only if the answer is
// true.
bool XREFREADER::PDF_read_xref_table()
{
    const auto newest = PDF_xref_offset();
    if (!newest) {
        LOG_TABLE("Cannot find PDF xref location");
        return false;
    }
    std::set<std::uint64_t> seen;
    for (std::uint64_t offset = *newest; offset != 0;) {
        // Without this check a /Prev that leads back to an earlier stop would keep the loop going
        // forever.
        if (!seen.insert(offset).second) {
            LOG_TABLE("The xref sections lead back to one another");
            return false;
        }
        const std::optional<std::string> dictionary = readSection(offset);
        if (!dictionary || source_.exhausted()) return false;
        // This has to come before the older sections are read, because the first catalogue found
        // is the one that stays.
        takeRootAndInfo(*dictionary);
        // A table that breaks off has an empty dictionary and so no /Prev: the walk ends there,
        // with success.
        offset = unsignedOf(valueOf(*dictionary, "/Prev")).value_or(0);
    }
    return true;
}

std::optional<std::string> XREFREADER::readSection(std::uint64_t offset)
{
    if (offset >= pdf_.size) {
        LOG_TABLE("Cannot seek to PDF xref location");
        return std::nullopt;
    }
    // Each attempt gets its own scanner at the same offset, because the first has already taken a
    // word when it fails.
    if (SCANNER scanner(source_, offset); scanner.word() == "xref") return readTable(scanner);
    if (SCANNER scanner(source_, offset); scanner.objectHeader()) return PDF_read_xref_stream(scanner);
    LOG_TABLE("Could not find xref table");
    return std::nullopt;
}

// A table consists of runs, each with a header such as "0 6" for the objects 0 to 5, and ends at
// the word "trailer".
std::optional<std::string> XREFREADER::readTable(SCANNER& scanner)
{
    for (;;) {
        const std::string header(scanner.word());
        if (header == "trailer") break;
        // The first number is already taken, so the count is the first word in the rest of the
        // line.
        const auto first = unsignedOf(header), count = unsignedOf(wordsOf(scanner.line())[0]);
        if (!first || !count) return "";

        // Both numbers fit in 63 bits, so their sum can't overflow 64.
        for (std::uint64_t number = *first; number < *first + *count; ++number) {
            const std::string_view line = scanner.line();
            const auto [value, generation, kind] = wordsOf(line);
            // Ten digits, a space, five digits, a space and the letter make 18 characters; a space
            // before the line end makes 19.
            const bool fits = line.size() == 18 || line.size() == 19;
            // A line of the right length without a third word means that the table breaks off; the
            // entries so far are kept. Other malformed lines make the whole read fail.
            if (fits && kind.empty()) return "";
            const auto offset = unsignedOf(value), version = unsignedOf(generation);
            if (!fits || !offset || !version || (kind != "n" && kind != "f")) {
                LOG_TABLE("Malformed xref section encountered");
                return std::nullopt;
            }
            // Free entries are added too, so that a newer section can hide an object that an older
            // one still has in use.
            if (!PDF_add_object_reference(number, *version, kind == "n" ? PDF_IN_USE : PDF_FREE, *offset)) {
                LOG_TABLE("Cannot add object %u", static_cast<unsigned>(number));
                return std::nullopt;
            }
        }
    }
    std::optional<std::string> trailer = scanner.dictionary();
    if (!trailer) LOG_TABLE("Cannot load trailer");
    return trailer;
}

std::optional<std::string> XREFREADER::PDF_read_xref_stream(SCANNER& scanner)
{
    // If the body can't be read, the empty object has no /Type and ends in the message below.
    const OBJECT object = scanner.objectBody().value_or(OBJECT{});
    const auto encoding = encodingOf(valueOf(object.text, "/Filter"), valueOf(object.text, "/DecodeParms"));
    if (valueOf(object.text, "/Type") != "/XRef" || !encoding) {
        LOG_TABLE("Could not find xref table");
        return std::nullopt;
    }
    // A section without usable data adds nothing, and the older ones are still read.
    const std::uint64_t length = unsignedOf(valueOf(object.text, "/Length")).value_or(0);
    const auto widths = widthsOf(valueOf(object.text, "/W"));
    if (!object.data_offset || length == 0 || !widths) return object.text;
    const auto rows = PDF_decode_stream(source_, *object.data_offset, length, *encoding);
    // Data that can't be decoded is passed over like missing data, but a bad row is a failure.
    if (rows && !addStreamRows(*rows, *widths, object.text)) return std::nullopt;
    return object.text;
}

bool XREFREADER::addStreamRows(std::string_view rows, const WIDTHS& widths, const std::string& dictionary)
{
    constexpr PDFXREFKIND kinds[] = {PDF_FREE, PDF_IN_USE, PDF_COMPRESSED};
    const std::size_t row_bytes = widths[0] + widths[1] + widths[2];
    // Three widths of 0 would make the division below one by zero.
    if (row_bytes == 0) return true;
    const std::uint64_t size = unsignedOf(valueOf(dictionary, "/Size")).value_or(UINT_MAX);
    // Only whole rows count, which keeps takeBigEndian within the data: with widths 1, 2 and 1, 42
    // bytes hold 10 rows and the last 2 bytes are ignored.
    const std::uint64_t row_count = std::min(rows.size() / row_bytes, size);

    // /Index holds the first object number and the count of each run of rows.
    std::string index = valueOf(dictionary, "/Index");
    if (index.empty()) index = "[0 " + std::to_string(row_count) + ']';
    std::string_view runs = elementsOf(index);
    for (std::uint64_t row = 0; row < row_count;) {
        const auto first = unsignedOf(takeObject(runs));
        const auto count = unsignedOf(takeObject(runs));
        if (!first || !count) break;
        // The data may end before the run does. A run that ends first leads on to the next pair in
        // /Index.
        for (std::uint64_t number = *first; number < *first + *count && row < row_count; ++number, ++row) {
            // Without a type field the row is an object in use. With widths 1, 2 and 1, the row 01
            // 01 2C 00 has type 1, value 300 and generation 0.
            const std::uint64_t type = widths[0] == 0 ? 1 : takeBigEndian(rows, widths[0]);
            const std::uint64_t value = takeBigEndian(rows, widths[1]);
            const std::uint64_t generation = takeBigEndian(rows, widths[2]);
            if (type >= std::size(kinds)) {
                LOG_STREAM("Unknown xref object type %02x index = %d", static_cast<unsigned>(type),
                           static_cast<int>(row));
                return false;
            }
            if (!PDF_add_object_reference(number, generation, kinds[type], value)) {
                LOG_STREAM("Cannot add object %u", static_cast<unsigned>(number));
                return false;
            }
        }
    }
    return true;
}

bool XREFREADER::PDF_add_object_reference(std::uint64_t number, std::uint64_t generation, PDFXREFKIND kind,
                                          std::uint64_t value)
{
    // Repeated numbers count towards the limit too, as they are dropped only at the end. A file of
    // 1000 bytes may have 1000 + 65536 = 66536 entries.
    if (number > UINT_MAX || pdf_.objects.size() >= pdf_.size + spare_entries) return false;
    pdf_.objects.push_back({.value = static_cast<std::int64_t>(value),
                            .number = static_cast<unsigned>(number),
                            .generation = static_cast<int>(generation),
                            .kind = kind});
    return true;
}

void XREFREADER::takeRootAndInfo(const std::string& trailer)
{
    // Zero means not found yet. The number and the generation are taken from the same reference:
    // "7 0 R" gives 7 and 0.
    if (pdf_.catalogue == 0) {
        const std::string root = valueOf(trailer, "/Root");
        pdf_.catalogue = referenceOf(root);
        pdf_.catalogue_generation = static_cast<unsigned>(unsignedOf(wordsOf(root)[1]).value_or(0));
    }
    if (pdf_.information == 0) pdf_.information = referenceOf(valueOf(trailer, "/Info"));
    // One section with /Encrypt is enough, be it new or old.
    if (!valueOf(trailer, "/Encrypt").empty()) pdf_.encrypted = true;
}

// The trailer at the end of the file stands in when the sections name no catalogue.
void XREFREADER::PDF_read_trailer()
{
    const auto offset = offsetBehindLast("trailer", trailer_reach);
    if (!offset) return;
    if (const auto trailer = SCANNER(source_, *offset).dictionary()) takeRootAndInfo(*trailer);
    else KXLOG(LOG_LEVEL_ERROR, "Cannot load trailer");
}

}  // namespace

bool readCrossReferences(PDFFILE& pdf)
{
    XREFREADER reader(pdf);
    if (!reader.PDF_read_xref_table()) return false;
    if (pdf.catalogue == 0) reader.PDF_read_trailer();

    // The entries were added newest first, and the first of each number stays.
    if (!std::ranges::is_sorted(pdf.objects, {}, &PDFXREF::number))
        std::ranges::stable_sort(pdf.objects, {}, &PDFXREF::number);
    // This needs equal numbers side by side, newest first, hence the stable sort: 5, 1, 5 becomes
    // 1, 5, 5, and the second 5, from the older section, goes. The table is then ascending and has
    // each number once.
    pdf.objects.erase(std::ranges::unique(pdf.objects, {}, &PDFXREF::number).begin(), pdf.objects.end());
    return true;
}

}  // namespace pdf
