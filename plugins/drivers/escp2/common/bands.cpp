/*
 * Turns the screened lines of one page into ESC/P2 image commands. Each line is brought to the
 * bits of the print mode if need be and packed into the current band; a complete band becomes one
 * command for each plane with ink and a move down the paper. The bytes collect in out_, which
 * passes them on to the file. Call begin first, then writeLine for the lines from top to bottom,
 * then finish once, which also writes a band that is still open.
 */
#include "plugins/drivers/escp2/common/bands.h"

#include "plugins/drivers/escp2/common/stream.h"

#include "kxlib/raster/kernels.h"

#include <numeric>

namespace escp2 {

namespace {

constexpr unsigned ROWS = 16;
constexpr std::uint8_t BLACK_ID = 0;

}  // namespace

BANDWRITER::BANDWRITER(const MODEL& model, const PRINTMODE& mode, std::vector<BANDPLANE> planes,
                       unsigned bytes_per_bit_plane, unsigned height)
    : model_(model), bits_(mode.bits), bytes_per_bit_plane_(bytes_per_bit_plane), planes_(std::move(planes)),
      order_(planes_.size()),
      bands_({.rows = ROWS,
              .height = height,
              .bytes_per_bit_plane = bytes_per_bit_plane,
              .bits = std::vector(planes_.size(), mode.bits),
              .large_dots_only = model.large_dots_only && mode.x_dpi == 1200 && mode.y_dpi == 1200})
{
    std::iota(order_.begin(), order_.end(), std::size_t(0));
    // The partition is stable, so the other planes keep their order: colour ids 1, 2, 0 give the
    // order 2, 0, 1.
    if (model.black_first)
        std::ranges::stable_partition(order_, [&](std::size_t plane) { return planes_[plane].colour_id == BLACK_ID; });
    // Stays empty when lines come in with all bits, and withBitsOfMode takes that as the sign to
    // pass them through.
    if (bytesPerLine() != bands_.bytesPerLine()) widened_.resize(bands_.bytesPerLine());

    const std::vector<std::uint8_t> blank(bands_.bytesPerRow(0));
    // PackBits adds at most one byte for every 128 begun, so this is room for the worst case; the
    // next line cuts it to the packed size.
    blank_row_.resize(blank.size() + blank.size() / 128 + 1);
    blank_row_.resize(KXPackbits_Compress(blank.data(), blank_row_.data(), blank.size()));
}

std::size_t BANDWRITER::bytesPerLine() const
{
    std::size_t bytes = 0;
    for (const BANDPLANE& plane : planes_) bytes += std::size_t(plane.bits) * bytes_per_bit_plane_;
    return bytes;
}

int BANDWRITER::writeLine(const std::uint8_t* line, FILE* file)
{
    // Counts real lines only, not the blank ones that finish adds, so that writeBand can tell a
    // short band from a full one.
    ++rows_held_;
    if (!bands_.add(withBitsOfMode(line))) return 0;
    writeBand();
    return out_.passOn(file);
}

int BANDWRITER::finish(std::string_view trailer, FILE* file)
{
    // A page that has ended early keeps the lines since its last band.
    if (rows_held_ > 0) {
        const std::vector<std::uint8_t> blank(bands_.bytesPerLine());
        while (!bands_.add(blank.data())) continue;
        writeBand();
    }
    out_.bytes() += trailer;
    return out_.finish(file);
}

// A single bit plane stands for both of the mode's.
const std::uint8_t* BANDWRITER::withBitsOfMode(const std::uint8_t* line)
{
    if (widened_.empty()) return line;
    std::uint8_t* to = widened_.data();
    for (const BANDPLANE& plane : planes_) {
        const std::size_t bytes = std::size_t(plane.bits) * bytes_per_bit_plane_;
        // In a mode of 2 bits a plane of 1 bit is copied twice, which sets both bits of each dot.
        // With 100 bytes per bit plane, planes of 1 and 2 bits come in as 300 bytes and leave as
        // 400.
        for (unsigned copy = 0; copy < bits_ / plane.bits; ++copy) to = std::copy_n(line, bytes, to);
        line += bytes;
    }
    return widened_.data();
}

void BANDWRITER::writeBand()
{
    // A short last band goes out as 16 rows only if the model wants it filled up. Otherwise its
    // lines go out one by one: a page of 1000 lines has 62 full bands and 8 single rows.
    if (rows_held_ == ROWS || model_.last_band == LASTBAND::FILLED_UP) {
        for (const std::size_t plane : order_) writePlane(plane, bands_.rows(plane), ROWS);
        moveDown(ROWS);
    } else {
        for (unsigned row = 0; row < rows_held_; ++row) {
            for (const std::size_t plane : order_)
                if (!std::ranges::equal(bands_.row(plane, row), blank_row_))
                    writePlane(plane, bands_.row(plane, row), 1);
            // Rows without ink need the move as well, or what follows would print too high.
            moveDown(1);
        }
    }
    rows_held_ = 0;
}

void BANDWRITER::writePlane(std::size_t plane, PACKEDBANDS::BYTES packed, unsigned rows)
{
    if (packed.empty()) return;
    std::string& to = out_.bytes();
    to += {'\x1B', 'i', char(planes_[plane].colour_id), char(model_.compression), char(bits_)};
    // The length of a row before packing; with two bytes it must not exceed LONGEST_ROW, which is
    // not checked here.
    putLittleEndian(to, std::uint32_t(bands_.bytesPerRow(plane)), 2);
    putLittleEndian(to, rows, 2);
    if (model_.compression == PACKED_ROWS_WITH_LENGTH) {
        putLittleEndian(to, 0, 1);
        putLittleEndian(to, std::uint32_t(packed.size()), 4);
    }
    to.append(reinterpret_cast<const char*>(packed.data()), packed.size());
    // The carriage return takes the next plane back to the left edge of the same band.
    to += '\r';
}

// The distance is a little-endian number of four bytes; at most 16 rows fit in the first.
void BANDWRITER::moveDown(unsigned rows) { putCommand(out_.bytes(), "(v", std::string{char(rows), 0, 0, 0}); }

}  // namespace escp2
