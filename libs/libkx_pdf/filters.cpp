/*
 * Turns the bytes of a stream into its data in two steps. encodingOf first reduces the dictionary
 * values to a filter, a predictor and a row length; PDF_decode_stream then copies the bytes or
 * inflates them and undoes the prediction. Inflating draws on the budget of the SOURCE, which the
 * caller's other reads share.
 */
#include "libs/libkx_pdf/filters.h"

#include "kxlib/log/log.h"
#include "libs/libkx_pdf/syntax.h"

#include <algorithm>
#include <zlib.h>

namespace pdf {
namespace {

enum : unsigned { PREDICTOR_NONE = 1, PREDICTOR_PNG_NONE = 10, PREDICTOR_PNG_UP = 12 };
constexpr unsigned char png_tag_up = 2;
constexpr std::size_t input_chunk = 64 << 10, output_chunk = 4096;

std::string withoutRowTags(std::string_view data, std::size_t row_bytes)
{
    std::string rows;
    // substr shortens a last row that is incomplete, so its bytes are kept. With rows of 2 bytes,
    // "\0ab\0c" gives "abc".
    for (std::size_t tag = 0; tag < data.size(); tag += row_bytes + 1) rows += data.substr(tag + 1, row_bytes);
    return rows;
}

// A last row that is cut short is dropped.
std::optional<std::string> PDF_decode_predictor_png_up(std::string_view data, std::size_t row_bytes)
{
    if (data.size() <= row_bytes) return std::nullopt;
    // Eight bytes with rows of 2 and a tag leave 8 % 3 = 2 bytes over; two whole rows remain. The
    // check above makes sure that there is at least one.
    data.remove_suffix(data.size() % (row_bytes + 1));
    for (std::size_t tag = 0; tag < data.size(); tag += row_bytes + 1) {
        if (data[tag] == png_tag_up) continue;
        KXLOG(LOG_LEVEL_ERROR, "Unexpected png predictor algorithm %02x", static_cast<unsigned char>(data[tag]));
        return std::nullopt;
    }
    std::string rows = withoutRowTags(data, row_bytes);
    // Each byte is the difference from the byte above it, modulo 256. Going forwards matters, as
    // the row above must already be decoded. The first row has nothing above and stays as it is.
    for (std::size_t i = row_bytes; i < rows.size(); ++i) rows[i] = static_cast<char>(rows[i] + rows[i - row_bytes]);
    return rows;
}

std::optional<std::string> PDF_decode_stream_flatedecode(SOURCE& source, std::uint64_t offset, std::uint64_t length,
                                                         const ENCODING& encoding)
{
    z_stream zip{};
    if (inflateInit(&zip) != Z_OK) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot allocate zip compression object");
        return std::nullopt;
    }
    // Frees zlib's state on every return below.
    const std::unique_ptr<z_stream, decltype(&inflateEnd)> ending(&zip, inflateEnd);

    const bool in_file = offset + length <= source.size();
    std::string input, data;
    for (int result = Z_OK; result != Z_STREAM_END;) {
        // zlib reads straight from input, so the string may change only once all of it is
        // consumed.
        if (zip.avail_in == 0) {
            input.clear();
            // All earlier input is consumed here, so total_in is also the position of the next
            // unread byte. At the end of the data this asks for 0 bytes: inflate may still hold
            // output, and if it can't go on it reports -5, as for a stream that was cut.
            if (!in_file || !source.read(offset + zip.total_in, std::min(length - zip.total_in, input_chunk), input)) {
                KXLOG(LOG_LEVEL_ERROR, "Cannot read data from file");
                return std::nullopt;
            }
            zip.next_in = reinterpret_cast<Bytef*>(input.data());
            zip.avail_in = static_cast<uInt>(input.size());
        }
        char chunk[output_chunk];
        zip.next_out = reinterpret_cast<Bytef*>(chunk);
        zip.avail_out = sizeof chunk;
        result = inflate(&zip, Z_NO_FLUSH);
        if (result != Z_OK && result != Z_STREAM_END) {
            KXLOG(LOG_LEVEL_ERROR, "decompression err = %d", result);
            return std::nullopt;
        }
        const std::size_t inflated = sizeof chunk - zip.avail_out;
        // Two limits apply before the chunk is kept: the total output against the input consumed
        // so far, and the budget of the source. As a round yields at most 4096 bytes, a stream
        // that inflates without end stops soon after passing either.
        if (zip.total_out > allowedGrowth(zip.total_in) || !source.spend(inflated)) {
            KXLOG(LOG_LEVEL_ERROR, "error appending %lu bytes to membuf", inflated);
            return std::nullopt;
        }
        data.append(chunk, inflated);
    }

    switch (encoding.predictor) {
    case PREDICTOR_NONE: return data;
    case PREDICTOR_PNG_NONE: return withoutRowTags(data, encoding.row_bytes);
    case PREDICTOR_PNG_UP: return PDF_decode_predictor_png_up(data, encoding.row_bytes);
    }
    KXLOG(LOG_LEVEL_ERROR, "Unsupported predictor %u", static_cast<unsigned>(encoding.predictor));
    return std::nullopt;
}

}  // namespace

std::optional<ENCODING> encodingOf(const std::string& filter, const std::string& parameters)
{
    const std::string name = onlyElement(filter), dictionary = onlyElement(parameters);
    if (name.empty()) return ENCODING{};
    // LZW passes here although it can't be decoded, so that PDF_decode_stream can log it. Other
    // names give null without a message.
    if (name != "/FlateDecode" && name != "/LZWDecode") return std::nullopt;

    // The limits keep the product below within 64 bits.
    const auto parameter = [&](const char* key, std::uint64_t fallback, std::uint64_t largest) {
        return std::min(unsignedOf(valueOf(dictionary, key)).value_or(fallback), largest);
    };
    // The largest product is below 2^32 * 2^8 * 2^4 = 2^44. Rows are rounded up to whole bytes: 3
    // columns of 1 bit give (3 + 7) / 8 = 1.
    const std::uint64_t row_bits =
        parameter("/Columns", 1, UINT32_MAX) * parameter("/Colors", 1, 256) * parameter("/BitsPerComponent", 8, 16);
    return ENCODING{.filter = name == "/FlateDecode" ? PDF_FILTER_FLATE : PDF_FILTER_LZW,
                    .predictor = parameter("/Predictor", PREDICTOR_NONE, UINT32_MAX),
                    .row_bytes = (row_bits + 7) / 8};
}

std::optional<std::string> PDF_decode_stream(SOURCE& source, std::uint64_t offset, std::uint64_t length,
                                             const ENCODING& encoding)
{
    if (encoding.filter == PDF_FILTER_FLATE) return PDF_decode_stream_flatedecode(source, offset, length, encoding);
    if (encoding.filter != PDF_FILTER_NONE) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported stream compression %u", encoding.filter);
        return std::nullopt;
    }
    std::string data;
    if (!source.read(offset, length, data)) return std::nullopt;
    return data;
}

}  // namespace pdf
