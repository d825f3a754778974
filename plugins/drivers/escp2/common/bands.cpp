#include "plugins/drivers/escp2/common/bands.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <cstring>

namespace {

bool isBlank(const std::uint8_t* bytes, std::size_t count)
{
    std::uint8_t any = 0;
    for (std::size_t i = 0; i < count; ++i) any |= bytes[i];
    return any == 0;
}

// In packed 2-bit pixels 2 becomes 3.
void mediumToLargeDots(std::uint8_t* pixels, std::size_t count)
{
    for (std::size_t i = 0; i < count; ++i) pixels[i] = std::uint8_t(pixels[i] | (pixels[i] >> 1 & 0x55));
}

std::uint8_t* putLittleEndian(std::uint8_t* to, std::uint32_t value, unsigned bytes)
{
    for (unsigned i = 0; i < bytes; ++i) *to++ = std::uint8_t(value >> 8 * i);
    return to;
}

constexpr std::uint8_t WITH_LENGTH = 5;
constexpr std::size_t HEADER = 14;

} // namespace

BANDWRITER::BANDWRITER(const MODEL& model, const std::vector<std::uint8_t>& colour_ids, unsigned bits, unsigned bytes_per_plane_line,
                       unsigned height, bool large_dots_only)
    : compression_(model.compression), bits_(bits), row_bytes_(bits * bytes_per_plane_line), height_(height), large_dots_only_(large_dots_only),
      line_bytes_(colour_ids.size() * std::size_t(row_bytes_)), held_(ROWS * line_bytes_), bands_(colour_ids.size())
{
    const std::size_t packed_row = row_bytes_ + row_bytes_ / 128 + 1;
    for (std::size_t i = 0; i < bands_.size(); ++i) {
        bands_[i].colour_id = colour_ids[i];
        bands_[i].row.resize(row_bytes_);
        bands_[i].command.resize(HEADER + ROWS * packed_row + 1);
    }
}

int BANDWRITER::writeLine(const std::uint8_t* line, FILE* file)
{
    std::memcpy(&held_[lines_ % ROWS * line_bytes_], line, line_bytes_);
    ++lines_;
    return lines_ % ROWS == 0 || lines_ == height_ ? writeBand(file) : 0;
}

void BANDWRITER::pack(BAND& band, const std::uint8_t* lines) const
{
    band.size = 0;
    bool blank = true;
    for (unsigned row = 0; row < ROWS && blank; ++row)
        blank = isBlank(lines + row * line_bytes_, row_bytes_);
    if (blank)
        return;

    std::uint8_t* to = band.command.data();
    *to++ = 0x1B;
    *to++ = 'i';
    *to++ = band.colour_id;
    *to++ = compression_;
    *to++ = std::uint8_t(bits_);
    to = putLittleEndian(to, row_bytes_, 2);
    to = putLittleEndian(to, ROWS, 2);
    std::uint8_t* length = nullptr;
    if (compression_ == WITH_LENGTH) {
        *to++ = 0;
        length = to;
        to += 4;
    }
    const std::uint8_t* const rows = to;
    for (unsigned row = 0; row < ROWS; ++row) {
        const std::uint8_t* from = lines + row * line_bytes_;
        if (bits_ == 2) {
            bitShuffleLineToPixel2bpp(from, band.row.data(), row_bytes_ / 2);
            if (large_dots_only_)
                mediumToLargeDots(band.row.data(), row_bytes_);
            from = band.row.data();
        }
        to += KXPackbits_Compress(from, to, row_bytes_);
    }
    if (length)
        putLittleEndian(length, std::uint32_t(to - rows), 4);
    *to++ = 0x0D;
    band.size = std::size_t(to - band.command.data());
}

int BANDWRITER::writeBand(FILE* file)
{
    if (const unsigned rows = lines_ % ROWS)
        std::fill(held_.begin() + std::ptrdiff_t(rows * line_bytes_), held_.end(), std::uint8_t(0));
    KXParallelFor(bands_.size(), 1, [this](std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i) pack(bands_[i], &held_[i * row_bytes_]);
    });

    for (std::size_t i = 0; i < bands_.size(); ++i) {
        if (std::fwrite(bands_[i].command.data(), 1, bands_[i].size, file) == bands_[i].size)
            continue;
        KXLOG(LOG_LEVEL_ERROR, "Error writing band %zu to file, Disk full?", i);
        return -1;
    }
    static constexpr std::uint8_t down[] = {0x1B, '(', 'v', 4, 0, ROWS, 0, 0, 0};
    return std::fwrite(down, 1, sizeof down, file) == sizeof down ? 0 : -1;
}
