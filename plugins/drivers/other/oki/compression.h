#pragma once
// OKI's raster compression, method 131. Each byte is predicted: by the byte above it, or by what followed that byte
// when it last stood above. The data are groups of a run of predicted bytes and one to eight literal bytes.

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace oki {

class COMPRESSOR {  // for the bands of one plane; nothing allocates after the constructor
public:
    // A row has `bytes_per_bit_plane` for each of its 1 or 4 bits a pixel.
    COMPRESSOR(std::size_t bytes_per_bit_plane, unsigned bits, unsigned rows);

    // The result holds until the next call.
    std::span<const std::uint8_t> compress(std::span<const std::uint8_t> band);

private:
    unsigned bits_;
    std::vector<std::uint8_t> blank_row_, compressed_;
};

}  // namespace oki
