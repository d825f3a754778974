#pragma once

#include <cstdint>
#include <memory>
#include <vector>

// Thresholds from 1 to 255 that cover the plane without seams: `height` rows of `width` cells. Each time that the rows
// are used again, `shift` more cells are skipped at the start of a line.
struct SCREENMATRIX {
    unsigned width = 0, height = 0, shift = 0;
    std::vector<std::uint8_t> cells;

    // Cell of pixel 0 in that line.
    unsigned start(unsigned line) const { return static_cast<unsigned>(std::uint64_t{line / height} * shift % width); }
};

// Each threshold equally often. Clustered dots at that many lines an inch and degrees, for pixels that need not be
// square. Dot shapes: 0 round, 1 ellipse, 2 square, 3 and any other number round with squares at half tone, 4 diamond,
// 5 line. The last ones are kept, since every page and plate asks anew.
std::shared_ptr<const SCREENMATRIX> clusteredDots(double x_resolution, double y_resolution, double ruling, double angle,
                                                  unsigned dot_shape);
