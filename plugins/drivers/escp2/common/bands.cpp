#include "plugins/drivers/escp2/common/bands.h"

#include "plugins/drivers/escp2/common/stream.h"

namespace escp2 {

using namespace std::string_view_literals;

namespace {

constexpr unsigned ROWS = 16;
constexpr auto MOVE_DOWN = "\x1B(v\x04\0\x10\0\0\0"sv;  // by a band

}  // namespace

BANDWRITER::BANDWRITER(const MODEL& model, const PRINTMODE& mode, std::vector<std::uint8_t> colour_ids,
                       unsigned bytes_per_bit_plane, unsigned height)
    : compression_(model.compression), bits_(mode.bits), colour_ids_(std::move(colour_ids)),
      bands_({.rows = ROWS,
              .height = height,
              .bytes_per_bit_plane = bytes_per_bit_plane,
              .bits = std::vector(colour_ids_.size(), mode.bits),
              .large_dots_only = model.large_dots_only && mode.x_dpi == 1200 && mode.y_dpi == 1200})
{
}

int BANDWRITER::writeLine(const std::uint8_t* line, FILE* file)
{
    if (!bands_.add(line)) return 0;
    for (std::size_t plane = 0; plane < colour_ids_.size(); ++plane) writePlane(plane);
    out_.bytes() += MOVE_DOWN;
    return out_.passOn(file);
}

void BANDWRITER::writePlane(std::size_t plane)
{
    const PACKEDBANDS::BYTES rows = bands_.rows(plane);
    if (rows.empty()) return;
    std::string& to = out_.bytes();
    to += {'\x1B', 'i', char(colour_ids_[plane]), char(compression_), char(bits_)};
    putNumber(to, std::uint32_t(bands_.bytesPerRow(plane)), 2);
    putNumber(to, ROWS, 2);
    if (compression_ == PACKED_ROWS_WITH_LENGTH) {
        putNumber(to, 0, 1);
        putNumber(to, std::uint32_t(rows.size()), 4);
    }
    to.append(reinterpret_cast<const char*>(rows.data()), rows.size());
    to += '\r';
}

}  // namespace escp2
