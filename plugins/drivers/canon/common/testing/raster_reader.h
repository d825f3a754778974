#pragma once
// Reads the rows of a raster stream back, for tests. What doesn't fit the format throws.

#include <stdexcept>
#include <string>
#include <vector>

inline std::string unpacked(const std::string& packed)
{
    std::string pixels;
    for (std::size_t at = 0; at < packed.size();) {
        const int count = static_cast<signed char>(packed[at++]);
        if (count >= 0) pixels += packed.substr(at, std::size_t(count) + 1);
        else pixels.append(std::size_t(1 - count), packed.at(at));
        at += count >= 0 ? std::size_t(count) + 1 : 1;
    }
    return pixels;
}

// Each row has the unpacked pixels of each plane; they are empty where the command has no data.
inline std::vector<std::vector<std::string>> rowsOfRaster(const std::string& raster)
{
    std::vector<std::vector<std::string>> all(1);
    std::size_t at = raster.find("\x1B*b2M") + 5;
    while (raster.compare(at, 3, "\x1B*b") == 0) {
        std::size_t digits = 0;
        const std::size_t length = std::stoul(raster.substr(at + 3, 10), &digits);
        at += 3 + digits;
        all.back().push_back(unpacked(raster.substr(at + 1, length)));
        if (raster.at(at) == 'W') all.emplace_back();
        at += 1 + length;
    }
    if (!all.back().empty() || raster.substr(at) != "\x1B*rC\x1B$E\x1B%-12345X")
        throw std::runtime_error("the rows don't end with the trailer");
    all.pop_back();
    return all;
}
