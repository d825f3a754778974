#pragma once
// Turns one plane of a line into the pixels that a Canon printer takes, before they are compressed.

#include <cstddef>
#include <cstdint>
#include <vector>

namespace canon {

// The object is only read once it is made, so any thread may convert with it.
class PLANEFORMAT {
public:
    // Screened planes keep their 1 or 2 bits. Contone planes of 8 or 16 bits become 8, 10 or 12 bits.
    // `bytes_per_plane_line` is that of the driver object.
    PLANEFORMAT(unsigned line_bits, unsigned printer_bits, std::size_t bytes_per_plane_line);

    std::size_t lineBytes() const { return line_bytes_; }
    std::size_t printerBytes() const { return printer_bytes_; }

    // The result is `plane` itself where nothing changes, else `scratch`, which has room for printerBytes().
    const std::uint8_t* convert(const std::uint8_t* plane, std::uint8_t* scratch) const;

private:
    template <class Sample> void widen(const Sample* samples, std::uint8_t* to) const;

    unsigned line_bits_, printer_bits_;
    std::size_t count_;  // samples, or the bytes of one bit plane
    std::size_t line_bytes_, printer_bytes_;
    std::vector<std::uint16_t> levels_;  // at 10 and 12 bits: the printer's level for each value of a sample
};

}  // namespace canon
