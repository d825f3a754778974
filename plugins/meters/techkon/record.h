#pragma once
// Measurements as the instrument sends them over the network.

#include <array>
#include <ctime>
#include <string_view>
#include <vector>

namespace spectrodens {

struct RECORD {
    std::time_t time = 0;
    std::array<double, 31> remission{};  // 400 to 700 nm
    std::array<double, 3> lab{};
    std::array<double, 4> cmyk{};  // densities, to three decimals
};

// This decodes the whole records of a transfer on the bulk channel, a hundred at most.
std::vector<RECORD> densReadMeasurements(std::string_view transfer);

// The 16-bit number at that place; the instrument sends the low byte first.
inline unsigned wordAt(std::string_view bytes, std::size_t offset)
{
    return static_cast<unsigned char>(bytes[offset]) | static_cast<unsigned char>(bytes[offset + 1]) << 8;
}

}  // namespace spectrodens
