/*
 * Parses whole print jobs, held in memory, into pages with one plane of packed pixels per ink. A
 * cursor walks the bytes from front to back; the reader of each format takes its fields from it,
 * checks sizes and markers on the way and appends the raster to the page. Compressed bands are
 * unpacked as they are met, PackBits rows only once the last line is in, and flatbed rows are
 * stored as they come. Looking up a dot relies on the page's depth and row length, so these are
 * set first.
 */
#include "plugins/drivers/other/testing/readers.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <stdexcept>
#include <tiffio.h>
#include <unistd.h>
#include <utility>

namespace readers {
namespace {

void require(bool holds, const std::string& what)
{
    if (!holds) throw std::runtime_error("The print file lacks " + what);
}

// A cursor over bytes that it doesn't own: the buffer must outlive it and the views it hands out.
// It only moves forward, and a failed skip() leaves it in place.
class INPUT {
public:
    explicit INPUT(std::string_view bytes) : rest_(bytes) {}

    std::string_view rest() const { return rest_; }
    std::string_view take(std::size_t count)
    {
        // substr() would quietly shorten a count that is too large. An npos from a search without
        // a result fails here too.
        require(count <= rest_.size(), "its end");
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return taken;
    }
    bool skip(std::string_view text)
    {
        if (!rest_.starts_with(text)) return false;
        take(text.size());
        return true;
    }
    std::uint32_t number(unsigned bytes)  // little-endian
    {
        std::uint32_t value = 0;
        // The cast to an unsigned byte stops values from 0x80 up from spreading their sign. The
        // bytes 0x34 0x12 give 0x1234; more than four wouldn't fit.
        for (unsigned i = 0; i < bytes; ++i) value |= std::uint32_t(std::uint8_t(take(1)[0])) << 8 * i;
        return value;
    }

private:
    std::string_view rest_;
};

constexpr std::string_view universal_exit = "\x1B%-12345X";
constexpr unsigned band_rows = 128;

struct PCLCOMMAND {
    std::string name;  // without its number: "*bW"
    unsigned value = 0;
    std::string_view data, text;
};

// ESC*b131M gives the name "*bM", the value 131 and the text "*b131M". Without digits the value is
// 0. Signs and lower-case letters behind the number are refused.
PCLCOMMAND readPclCommand(INPUT& in)
{
    require(in.skip("\x1B"), "a PCL command");
    const std::string_view start = in.rest();
    PCLCOMMAND command{.name = std::string(in.take(2))};
    char next = in.take(1)[0];
    for (; next >= '0' && next <= '9'; next = in.take(1)[0]) command.value = command.value * 10 + (next - '0');
    require(next >= 'A' && next <= 'Z', "the end of a PCL command");
    command.name += next;
    // Here the number counts the bytes behind the letter; left unread, they would be taken for the
    // next command.
    if (next == 'W' || command.name == "*bV") command.data = in.take(command.value);
    command.text = start.substr(0, start.size() - in.rest().size());
    return command;
}

// From behind the command that starts the raster to the one that ends it.
void readOkiBands(INPUT& in, DOTS& page)
{
    // Without inks the loop below would read nothing and never arrive at the end command.
    require(page.width % 8 == 0 && !page.inks.empty(), "the width or the planes of a page");
    page.row_bytes = page.width / 8 * page.bits;
    for (; !in.skip("\x1B*rC"); page.height += band_rows)
        for (const char ink : page.inks) {
            const PCLCOMMAND band = readPclCommand(in);
            require(band.name == (ink == page.inks.back() ? "*bW" : "*bV"), "a plane of a band");
            // A plane without data is a blank band. The unpacker can't be asked for it, as it
            // would demand input.
            page.planes[ink] += band.data.empty() ? std::string(page.row_bytes * band_rows, '\0')
                                                  : unpackMethod131(band.data, page.row_bytes, band_rows, page.bits);
        }
}

// The stream doesn't tell the length of a packed row: it ends with the run that fills the row.
std::string_view takePackedRow(INPUT& in, std::size_t row_bytes)
{
    const std::string_view start = in.rest();
    std::size_t filled = 0;
    while (filled < row_bytes) {
        // A count of -2 (0xFE) means one byte repeated 3 times, and 2 means 3 literal bytes, so
        // both fill abs(count) + 1 bytes. -128 fills nothing and has no data behind it.
        const auto count = std::int8_t(in.number(1));
        if (count == -128) continue;
        in.take(count < 0 ? 1 : count + 1);
        filled += std::abs(count) + 1;
    }
    require(filled == row_bytes, "a run that ends with its row");
    return start.substr(0, start.size() - in.rest().size());
}

// Wraps the packed rows in a TIFF of a single strip and reads it back. Each byte poses as one
// 8-bit pixel, whatever the depth of the dots, so the image is row_bytes wide. Calls within a
// process mustn't overlap, as they share the file's name.
std::string unpackWithLibtiff(std::string packed, std::size_t row_bytes, unsigned rows)
{
    const auto path = std::filesystem::temp_directory_path() / ("packbits" + std::to_string(::getpid()) + ".tif");
    TIFF* tiff = TIFFOpen(path.c_str(), "w");
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, std::uint32_t(row_bytes));
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, rows);
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, rows);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_PACKBITS);
    TIFFWriteRawStrip(tiff, 0, packed.data(), tmsize_t(packed.size()));
    TIFFClose(tiff);

    std::string plane(row_bytes * rows, '\0');
    tiff = TIFFOpen(path.c_str(), "r");
    const tmsize_t unpacked = TIFFReadEncodedStrip(tiff, 0, plane.data(), -1);
    TIFFClose(tiff);
    // Removed before the check, so that a strip that fails to unpack leaves no file behind.
    std::filesystem::remove(path);
    require(unpacked == tmsize_t(plane.size()), "rows that libtiff can unpack");
    return plane;
}

// Appends the packed rows of one line to the page's planes.
void readMimakiLine(INPUT& in, DOTS& page)
{
    using namespace std::string_view_literals;
    static const std::map<unsigned, char> channels = {{0, 'K'}, {1, 'M'}, {2, 'C'},   {4, 'Y'},
                                                      {5, 'O'}, {6, 'G'}, {0xFE, 'W'}};
    std::string inks;
    while (!in.skip("QR\x01\x01")) {
        // 0x0A is the length of the fields: three single bytes, two for the row length and five at
        // the end make 10. The packed row behind them isn't counted.
        require(in.skip("QD\x0A"), "a raster command");
        inks += channels.at(in.number(1));
        require(in.number(1) == 1, "the second byte of a raster command");
        const unsigned bits = in.number(1);
        const std::size_t row_bytes = in.number(2);
        require(in.skip("\x01\0\0\0\0"sv), "the end of a raster command");
        if (page.planes.empty()) std::tie(page.bits, page.row_bytes) = std::pair(bits, row_bytes);
        require(bits == page.bits && row_bytes == page.row_bytes, "rows of one size");
        page.planes[inks.back()] += takePackedRow(in, row_bytes);
        require(in.skip("QR\x01\0"sv), "the end of a plane");
    }
    if (page.height++ == 0) page.inks = inks;
    require(inks == page.inks, "the same planes in every line");
}

}  // namespace

unsigned DOTS::at(char ink, unsigned x, unsigned y) const
{
    // With 2 bits, x = 5 starts at bit 10: byte 1 of the row, shifted right by 8 - 2 - 2 = 4 and
    // masked with 3.
    const std::uint8_t byte = planes.at(ink).at(y * row_bytes + x * bits / 8);
    return byte >> (8 - bits - x * bits % 8) & ((1 << bits) - 1);
}

std::string unpackMethod131(std::string_view data, std::size_t row_bytes, unsigned rows, unsigned bits)
{
    // A 4-bit row of 32 bytes is handled as four lines of 8 columns, each predicted from the line
    // before it.
    const std::size_t columns = row_bytes / bits;
    const unsigned period = bits == 1 ? 1 : 15;
    // The nibbles of the latest literal, filed under the phase of its column and the nibble above
    // it. The highest index is 16 * 14 + 15 = 239.
    std::array<std::uint8_t, 256> high{}, low{};
    std::vector<std::uint8_t> above(columns);
    bool use_above = false;
    INPUT in(data);
    std::string band;
    while (band.size() < row_bytes * rows) {
        const unsigned command = in.number(1);
        std::size_t run = command & 31;
        // A run of 31 goes on in further bytes, up to the first that isn't 255: 31, 255 and 10
        // make 296. The command's top three bits hold the number of literals less one.
        for (unsigned extension = run == 31 ? 255 : 0; extension == 255; run += extension) extension = in.number(1);
        const std::size_t first = band.size() % columns, end = first + run + (command >> 5) + 1;
        require(end <= columns, "a group that ends in its row");
        for (std::size_t column = first; column < end; ++column) {
            const unsigned phase = unsigned(column % period);
            std::uint8_t &upper = high[16 * phase + above[column] / 16], &lower = low[16 * phase + above[column] % 16];
            // Formed before a literal overwrites both nibbles, since the literal is compared with
            // this old prediction.
            const std::uint8_t learned = std::uint8_t(16 * upper + lower);
            std::uint8_t byte = use_above ? above[column] : learned;
            if (column >= first + run) {
                byte = std::uint8_t(in.number(1));
                upper = byte / 16;
                lower = byte % 16;
                // Literals also steer the predictor: one that the tables would have guessed
                // selects them, one that equals the byte above selects copying, and any other
                // leaves the choice alone.
                if (byte == learned) use_above = false;
                else if (byte == above[column]) use_above = true;
            }
            above[column] = byte;
            band += char(byte);
        }
    }
    require(in.rest().empty(), "a band that ends with its last row");
    return band;
}

OKIJOB readOki(std::string_view file)
{
    INPUT in(file);
    OKIJOB job;
    require(in.skip(universal_exit), "the start of the job");
    while (job.pjl.empty() || job.pjl.back() != "ENTER LANGUAGE=PCL") {
        require(in.skip("@PJL "), "a PJL line");
        // Stopping at an escape as well makes a line without its newline fail below instead of
        // swallowing the PCL behind it.
        job.pjl.emplace_back(in.take(in.rest().find_first_of("\n\x1B")));
        require(in.skip("\n"), "the end of a PJL line");
    }
    DOTS page;
    // Split in two because "\x1BE" would be read as one long hexadecimal escape.
    while (!in.skip("\x1B"
                    "E")) {
        const PCLCOMMAND command = readPclCommand(in);
        job.setup += '^' + std::string(command.text);
        if (command.name == "*bM") {
            require(command.value == 131 || command.value == 179, "a compression method");
            page.bits = command.value == 131 ? 1 : 4;
        }
        if (command.name == "*rS") page.width = command.value;
        if (command.name == "*rT") require(command.value == band_rows, "bands of 128 rows");
        if (command.name == "/rW") page.inks = command.data;
        if (command.name == "*rA") {
            std::ranges::replace(page.inks, 'L', 'V');
            readOkiBands(in, page);
            // Leaves a fresh page, so width, depth and inks don't carry over to the next one.
            job.pages.push_back(std::exchange(page, {}));
        }
    }
    require(in.rest() == universal_exit, "the end of the job");
    return job;
}

MIMAKIJOB readMimaki(std::string_view file)
{
    INPUT in(file);
    MIMAKIJOB job;
    while (!in.rest().starts_with("QD")) {
        const std::string name(in.take(2));
        job.order += name + ' ';
        job.commands[name] = in.take(in.number(1));
    }
    DOTS& page = job.page;
    while (!in.skip("QE")) readMimakiLine(in, page);
    require(in.number(1) == 0 && in.rest().empty(), "the end of the job");
    for (auto& [ink, plane] : page.planes) plane = unpackWithLibtiff(plane, page.row_bytes, page.height);

    // The medium is a centimetre longer and wider than the page.
    INPUT mode(job.commands.at("QP")), medium(job.commands.at("QS"));
    mode.take(1);
    // Each call takes the next side, first the height and then the width. A centimetre is 0.394
    // inch: at 720 dots per inch that is 283.68, rounded to 284 dots to subtract.
    const auto pageSide = [&] { return medium.number(4) - unsigned(mode.number(2) * 0.394 + 0.5); };
    require(pageSide() == page.height, "as many lines as it announces");
    page.width = pageSide();
    require(page.row_bytes == (page.width + 7) / 8 * page.bits, "rows as wide as it announces");
    return job;
}

FLATBEDJOB readFlatbed(std::string_view file, const std::string& inks)
{
    // Of a header: its words; the word with the bytes of a row, which height and width follow; the word with the bits.
    struct FORM {
        unsigned words, row_bytes_word, bits_word;
    };
    // Free to serve as a marker, because word 0 of a header is the one that selects the form.
    constexpr unsigned always_two_bits = 0;
    static const std::map<std::uint32_t, FORM> forms = {{0x355132, {31, 3, 10}},
                                                        {0x4331, {31, 3, 10}},
                                                        {0xFAFA, {256, 4, always_two_bits}},
                                                        {0x5555, {12, 3, always_two_bits}}};
    INPUT in(file);
    FLATBEDJOB job{.header = {in.number(4)}};
    const FORM form = forms.at(job.header[0]);
    while (job.header.size() < form.words) job.header.push_back(in.number(4));
    DOTS& page = job.page;
    // Read before the trailing zeros are dropped, as these words could be among them. The dropping
    // ends at the first word at the latest, which is a nonzero key of `forms`.
    page = {.width = job.header[form.row_bytes_word + 2],
            .height = job.header[form.row_bytes_word + 1],
            .bits = form.bits_word == always_two_bits ? 2 : job.header[form.bits_word],
            .row_bytes = job.header[form.row_bytes_word],
            .inks = inks};
    while (job.header.back() == 0) job.header.pop_back();
    // 100 pixels of 2 bits need 4 groups of 32, so 4 * 4 * 2 = 32 bytes.
    require(page.row_bytes == (page.width + 31) / 32 * 4 * page.bits, "rows of whole groups of 32 pixels");
    for (unsigned y = 0; y < page.height; ++y)
        for (const char ink : inks) {
            page.planes[ink] += in.take(page.row_bytes);
            // For a width of 100 this looks at the pixels 100 to 127 of the row just appended.
            for (unsigned x = page.width; x % 32; ++x) require(page.at(ink, x, y) == 0, "zeros behind a row");
        }
    require(in.rest().empty(), "an end behind its last line");
    return job;
}

}  // namespace readers
