#pragma once
// Turns the lines that a driver gets into the rows of a raster format: channel after channel below 8 bits (2-bit
// pixels four to a byte), pixel by pixel from 8 bits on. One thread at a time uses a converter.

#include "libs/hp_common/raster_format.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace hp {

class ROWCONVERTER {
public:
    // The lines have the planes of `colourspace`, in the format's depth. Channels that only the printer has are 0,
    // but those named in `additive` are 0xFF: there that means no ink. Nothing comes back (logged) when the printer
    // lacks one of the planes.
    static std::optional<ROWCONVERTER> create(const RASTERFORMAT&, std::string_view colourspace, unsigned width,
                                              std::string_view additive = {});

    std::size_t bytesPerRow() const { return format_.bytesPerRow(width_); }

    // Writes all bytesPerRow() bytes of `row`, and allocates nothing.
    void convert(const std::uint8_t* line, std::uint8_t* row);

private:
    struct HPBAND {               // one channel of the printer
        int input_plane = -1;     // -1: the lines lack it
        std::uint8_t no_ink = 0;  // what it holds then
    };

    void arrange(const std::uint8_t* line, std::uint8_t* planes) const;

    RASTERFORMAT format_;
    unsigned width_ = 0;
    std::vector<HPBAND> bands_;
    std::vector<std::uint8_t> arranged_;  // a contone line in the printer's order; empty when lines come that way
};

}  // namespace hp
