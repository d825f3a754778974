/*
 * Collects lines until a band is full or the page ends, then packs its planes in parallel. A line
 * holds the planes one behind the other, and a plane of several bits holds its bit planes
 * likewise; pixelsOf joins these to pixels before pack compresses them. The results stay in
 * buffers that the next band overwrites, so a caller has to use them before it adds the line that
 * completes that band.
 */
#include "plugins/drivers/common/bands.h"

#include "kxlib/raster/kernels.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <cstring>

namespace {

// In packed 2-bit pixels 2 becomes 3.
void mediumToLargeDots(std::span<std::uint8_t> pixels)
{
    // The high bit of each pixel is copied to its low bit: 0x1B, the pixels 0 1 2 3, becomes 0x1F,
    // or 0 1 3 3. The mask stops low bits from spilling into the next pixel.
    for (std::uint8_t& four : pixels) four = std::uint8_t(four | (four >> 1 & 0x55));
}

}  // namespace

PACKEDBANDS::PACKEDBANDS(BANDLAYOUT layout) : layout_(std::move(layout))
{
    for (const unsigned bits : layout_.bits) {
        const std::size_t row_bytes = std::size_t(bits) * layout_.bytes_per_bit_plane;
        PLANE& plane = planes_.emplace_back(PLANE{.offset = line_bytes_, .bits = bits});
        plane.pixels.resize(row_bytes);
        // PackBits needs at most one count byte for 128 bytes. A row of 300 bytes gets 300 + 2 + 1
        // = 303, enough for three counts.
        plane.packed.resize(layout_.rows * (row_bytes + row_bytes / 128 + 1));
        plane.starts.resize(layout_.rows + 1);
        line_bytes_ += row_bytes;
    }
    held_.resize(layout_.rows * line_bytes_);
}

bool PACKEDBANDS::add(const std::uint8_t* line)
{
    const std::size_t rows = lines_++ % layout_.rows + 1;
    std::memcpy(&held_[(rows - 1) * line_bytes_], line, line_bytes_);
    if (rows < layout_.rows && lines_ != layout_.height) return false;

    // A page's last band may be short, and the rows behind it still hold lines of the band before.
    std::fill(held_.begin() + std::ptrdiff_t(rows * line_bytes_), held_.end(), std::uint8_t(0));
    // Tasks only read held_ and write to their own plane, so they need no lock.
    KXParallelFor(planes_.size(), 1, [this](std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i) pack(planes_[i]);
    });
    return true;
}

PACKEDBANDS::BYTES PACKEDBANDS::rows(std::size_t plane) const
{
    return BYTES(planes_[plane].packed).first(planes_[plane].starts.back());
}

PACKEDBANDS::BYTES PACKEDBANDS::row(std::size_t plane, unsigned row) const
{
    const std::vector<std::size_t>& starts = planes_[plane].starts;
    return rows(plane).subspan(starts[row], starts[row + 1] - starts[row]);
}

bool PACKEDBANDS::isBlank(const PLANE& plane) const
{
    for (unsigned row = 0; row < layout_.rows; ++row)
        if (!allBytesAre(0, &held_[row * line_bytes_ + plane.offset], plane.pixels.size())) return false;
    return true;
}

// The pointer may lead into plane.pixels, which the next row overwrites.
const std::uint8_t* PACKEDBANDS::pixelsOf(PLANE& plane, unsigned row) const
{
    const std::uint8_t* const bit_planes = &held_[row * line_bytes_ + plane.offset];
    if (plane.bits == 1) return bit_planes;
    (plane.bits == 2 ? bitShuffleLineToPixel2bpp : bitShuffleLineToPixel4bpp)(bit_planes, plane.pixels.data(),
                                                                              layout_.bytes_per_bit_plane);
    if (plane.bits == 2 && layout_.large_dots_only) mediumToLargeDots(plane.pixels);
    return plane.pixels.data();
}

void PACKEDBANDS::pack(PLANE& plane) const
{
    // With all starts at 0, rows and row return empty spans, whatever an earlier band left in
    // packed.
    if (isBlank(plane)) return void(std::ranges::fill(plane.starts, 0));
    for (unsigned row = 0; row < layout_.rows; ++row)
        plane.starts[row + 1] =
            plane.starts[row] +
            KXPackbits_Compress(pixelsOf(plane, row), &plane.packed[plane.starts[row]], plane.pixels.size());
}
