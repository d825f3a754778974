/*
 * Lines are copied into a batch of rows, and a full batch is converted, compressed and turned into
 * commands on several cores. The commands then go to the stream one row after another, so the page
 * keeps its order. The owner must call `flush` after the last line, or the rows still held are
 * lost.
 */
#include "plugins/drivers/canon/common/raster_rows.h"

#include "kxlib/raster/kernels.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace canon {
namespace {

// So many bytes of lines are worth the start of other cores, and still fit their caches.
constexpr std::size_t batch_bytes = 512 << 10;
// A line of 20000 bytes gives batches of 26 rows. Very long lines still get 8, and short ones no
// more than 64.
constexpr std::size_t fewest_rows = 8, most_rows = 64;

// Three bytes of prefix, up to 20 digits of a 64-bit length and the final letter.
constexpr std::size_t longest_command = 24;  // without its data

}  // namespace

RASTERROWS::RASTERROWS(const OutputDriverObject& object, ROWLAYOUT layout)
    : layout_(std::move(layout)),
      format_(object.bits_per_plane.at(0), layout_.printer_bits, object.bytes_per_plane_line),
      rows_(std::clamp(batch_bytes / object.bytes_per_line, fewest_rows, most_rows))
{
    // PackBits needs at most one extra byte for each started 128 bytes, so 1000 bytes take no more
    // than 1008.
    const std::size_t pixel_bytes = format_.printerBytes(), packed_bytes = pixel_bytes + pixel_bytes / 128 + 1;
    for (ROW& row : rows_) {
        row.line.resize(object.bytes_per_line);
        row.pixels.resize(pixel_bytes);
        row.packed.resize(packed_bytes);
        row.commands.reserve(layout_.planes.size() * (longest_command + packed_bytes));
    }
}

int RASTERROWS::add(const std::uint8_t* line, FRAMEDSTREAM& stream)
{
    ROW& row = rows_[held_++];
    row.has_line = line != nullptr;
    // The line is worked on only in a later flush, so it is copied. A null line keeps its place as
    // an empty row.
    if (line) std::memcpy(row.line.data(), line, row.line.size());
    return held_ == rows_.size() ? flush(stream) : 0;
}

int RASTERROWS::flush(FRAMEDSTREAM& stream)
{
    const std::span<ROW> rows(rows_.data(), held_);
    // The batch counts as empty even if writing fails below; `rows` still covers the filled ones.
    held_ = 0;
    // Each row has buffers of its own, so rows can be made at the same time. The stream is for one
    // thread and is written afterwards.
    KXParallelFor(rows.size(), 1, [&](std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i) makeCommands(rows[i]);
    });
    for (const ROW& row : rows)
        if (stream.write(row.commands) != 0) return -1;
    return 0;
}

// The result is the length of the data in `row.packed`.
std::size_t RASTERROWS::packPlane(ROW& row, int plane) const
{
    if (plane == NO_PLANE || !row.has_line) return 0;
    const std::uint8_t* const source = &row.line[std::size_t(plane) * format_.lineBytes()];
    // Testing the source first saves the conversion of blank planes.
    if (layout_.zero_is_blank && allBytesAre(0, source, format_.lineBytes())) return 0;
    const std::uint8_t* const pixels = format_.convert(source, row.pixels.data());
    // The faintest samples of 16 bits are nothing at 8.
    if (layout_.zero_is_blank && pixels != source && allBytesAre(0, pixels, format_.printerBytes())) return 0;
    return KXPackbits_Compress(pixels, row.packed.data(), format_.printerBytes());
}

void RASTERROWS::makeCommands(ROW& row) const
{
    row.commands.clear();
    for (std::size_t i = 0; i < layout_.planes.size(); ++i) {
        const std::size_t length = packPlane(row, layout_.planes[i]);
        char digits[longest_command];
        // Each plane gets a command, even with length 0, and the last one ends in W. Lengths 120,
        // 0 and 45 give b120V, b0V and b45W, each after its escape and asterisk.
        row.commands += "\x1B*b";
        row.commands.append(digits, std::to_chars(digits, std::end(digits), length).ptr);
        row.commands += i + 1 < layout_.planes.size() ? 'V' : 'W';
        row.commands.append(reinterpret_cast<const char*>(row.packed.data()), length);
    }
}

}  // namespace canon
