/*
 * Packs the lines of one side and writes each as a command that carries its own position. add()
 * cuts a line to the side, brings it to 8 bits and parks it in a batch. A full batch goes to
 * flush(), which packs its rows in parallel and then appends their commands one after the other.
 * Lines that do not fill a batch wait there, so flush() has to follow the last add(). On a turned
 * side pack() mirrors each row, while flush() reverses their order and keeps the commands in
 * held_.
 */
#include "plugins/drivers/escpr/common/rows.h"

#include "plugins/drivers/escpr/common/commands.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace escpr {

namespace {

constexpr unsigned BATCH = 64;               // rows
constexpr std::size_t LONGEST_ROW = 0xFFFF;  // packed bytes: a command has 16 bits for them
constexpr std::size_t LONGEST_BLOCK = 128;   // pixels
constexpr std::size_t RGB = 3;

// Marks each pixel that equals the one after it with 1; the last one has 0.
void markRepeats(const std::uint8_t* __restrict planes, std::uint8_t* __restrict same, std::size_t width)
{
    const std::uint8_t *red = planes, *green = red + width, *blue = green + width;
    for (std::size_t x = 0; x + 1 < width; ++x)
        same[x] = (red[x] == red[x + 1]) & (green[x] == green[x + 1]) & (blue[x] == blue[x + 1]);
    // With this end mark memchr in packPixels finds a 0 in every row, and the look-ahead there
    // stops before the end. It takes a width of at least 1.
    same[width - 1] = 0;
}

// This is PackBits on pixels of three bytes. A pair starts a run, but only three equal pixels end a literal.
std::size_t packPixels(const std::uint8_t* pixels, const std::uint8_t* same, std::size_t width, std::uint8_t* packed)
{
    std::uint8_t* to = packed;
    for (std::size_t x = 0; x < width;) {
        const bool run = same[x];
        std::size_t end = x + 1;
        // The first 0 marks the last pixel of the run: AAB has the marks 1 0 0, so memchr gives 1
        // and the run ends before 2.
        if (run) end = std::size_t(static_cast<const std::uint8_t*>(std::memchr(same + x, 0, width - x)) - same) + 1;
        else
            while (end < width && !(same[end] && same[end + 1])) ++end;
        while (x < end) {
            // Of 129 equal pixels one is left over. Its count byte is 1 - 1 = 0, the same as for a
            // literal of one pixel, so it needs no case of its own.
            const std::size_t count = std::min(end - x, LONGEST_BLOCK);
            *to++ = std::uint8_t(run ? 1 - count : count - 1);
            to = run ? std::copy_n(pixels + x * RGB, RGB, to) : std::copy_n(pixels + x * RGB, count * RGB, to);
            x += count;
        }
    }
    return std::size_t(to - packed);
}

void putRow(std::string& stream, unsigned x, unsigned y, const std::uint8_t* packed, std::size_t length)
{
    constexpr unsigned run_length_coded = 1;
    // The 7 bytes are two each for x, y and the length, and one for the coding.
    putCommandHead(stream, 'd', "dsnd", length + 7);
    putBigEndian(stream, x, 2);
    putBigEndian(stream, y, 2);
    putBigEndian(stream, run_length_coded, 1);
    putBigEndian(stream, std::uint32_t(length), 2);
    stream.append(reinterpret_cast<const char*>(packed), length);
}

}  // namespace

ROWWRITER::ROWWRITER(const SIDEFORMAT& format) : format_(format), batch_(BATCH)
{
    const std::size_t samples = std::size_t(format.width) * format.planes;
    for (ROW& row : batch_) {
        row.planes.resize(samples);
        row.pixels.resize(samples);
        row.same_as_next.resize(format.width);
        // Room for the worst case, a row without repeats: 129 RGB pixels take 387 bytes and 2
        // count bytes, and get 390.
        row.packed.resize(samples + format.width / LONGEST_BLOCK + 2);
    }
}

int ROWWRITER::add(const std::uint8_t* line, std::string& stream)
{
    if (lines_ == format_.height) return 0;
    for (std::size_t plane = 0; plane < format_.planes; ++plane) {
        std::uint8_t* const to = &batch_[waiting_].planes[plane * format_.width];
        const std::size_t first = plane * format_.incoming_width;
        if (format_.bits == 8) {
            std::memcpy(to, line + first, format_.width);
        } else {
            // `first` counts samples, not bytes, so it is added after the cast.
            const auto* const samples = reinterpret_cast<const std::uint16_t*>(line) + first;
            std::transform(samples, samples + format_.width, to, to8bit);
        }
    }
    ++lines_;
    ++waiting_;
    return waiting_ == BATCH ? flush(stream) : 0;
}

int ROWWRITER::flush(std::string& stream)
{
    // lines_ already includes the waiting rows: after 150 lines the last batch has 22, and its
    // first line is 128.
    const unsigned count = std::exchange(waiting_, 0), first_line = lines_ - count;
    // Each row has buffers of its own, so the threads share nothing that they write.
    KXParallelFor(count, 8, [this](std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i) pack(batch_[i]);
    });
    std::string& to = format_.turned ? held_.emplace_back() : stream;
    for (unsigned i = 0; i < count; ++i) {
        const unsigned index = format_.turned ? count - 1 - i : i, line = first_line + index;
        const ROW& row = batch_[index];
        if (row.length > LONGEST_ROW) {
            KXLOG(LOG_LEVEL_ERROR, "A page of %u pixels is too wide for the printer", format_.width);
            return -1;
        }
        const unsigned y = format_.turned ? format_.height - 1 - line : line;
        putRow(to, format_.left, format_.top + y, row.packed.data(), row.length);
    }
    return 0;
}

void ROWWRITER::pack(ROW& row) const
{
    const std::size_t width = format_.width;
    std::uint8_t* const planes = row.planes.data();
    if (format_.turned)
        for (unsigned plane = 0; plane < format_.planes; ++plane)
            std::reverse(planes + plane * width, planes + (plane + 1) * width);
    if (format_.planes == 1) {
        row.length = KXPackbits_Compress(planes, row.packed.data(), width);
        return;
    }
    KX_interleavedLineToPixel(planes, row.pixels.data(), format_.width, 1, RGB, 8);
    markRepeats(planes, row.same_as_next.data(), width);
    row.length = packPixels(row.pixels.data(), row.same_as_next.data(), width, row.packed.data());
}

}  // namespace escpr
