#pragma once
// Screened lines, collected into bands and packed: each row of each plane as the printer's pixels in PackBits.
// What stands around the rows in the print file is the family's business.

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

struct BANDLAYOUT {
    unsigned rows = 16;   // of a band
    unsigned height = 0;  // of the page; its last band is filled up with blank rows
    unsigned bytes_per_bit_plane = 0;
    std::vector<unsigned> bits;    // of each plane of a line: 1, 2 or 4
    bool large_dots_only = false;  // two-bit planes: medium dots print as large ones
};

class PACKEDBANDS {  // of one page; lines come in order. Nothing allocates after the constructor.
public:
    using BYTES = std::span<const std::uint8_t>;

    explicit PACKEDBANDS(BANDLAYOUT layout);
    std::size_t bytesPerLine() const { return line_bytes_; }
    std::size_t bytesPerRow(std::size_t plane) const { return planes_[plane].pixels.size(); }  // before packing

    // True when the line completes a band, which is then packed, its planes side by side.
    bool add(const std::uint8_t* line);

    // Of the band that the last line completed. Empty for a plane without ink in the whole band.
    BYTES rows(std::size_t plane) const;  // one after the other
    BYTES row(std::size_t plane, unsigned row) const;

private:
    struct PLANE {
        std::size_t offset = 0;  // in a line
        unsigned bits = 1;
        std::vector<std::uint8_t> pixels, packed;
        std::vector<std::size_t> starts;  // of the rows in `packed`, and the end of the last
    };
    bool isBlank(const PLANE& plane) const;
    const std::uint8_t* pixelsOf(PLANE& plane, unsigned row) const;
    void pack(PLANE& plane) const;

    const BANDLAYOUT layout_;
    std::size_t line_bytes_ = 0;
    unsigned lines_ = 0;              // received so far
    std::vector<std::uint8_t> held_;  // the lines of the current band, as they came
    std::vector<PLANE> planes_;
};
