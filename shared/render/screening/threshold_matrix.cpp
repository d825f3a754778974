/*
 * Serves the black matrix, built into the program, in one of four quarter turns, so that the dots
 * of different inks don't all fall on the same cells.
 */
#include "shared/render/screening/threshold_matrix.h"

#include <cstdint>

static constexpr std::uint8_t black[] = {
#include "black_thresholds.inc"
};

THRESHOLDMATRIX thresholdMatrix(double angle)
{
    constexpr unsigned size = THRESHOLD_MATRIX_SIZE, last = size - 1;
    THRESHOLDMATRIX matrix{size, size, {}};
    matrix.cells.reserve(std::size_t{size} * size);
    for (unsigned row = 0; row < size; ++row)
        for (unsigned column = 0; column < size; ++column) {
            // The angle is compared exactly, so 15.5 would give the black matrix. For 15, the top
            // left cell comes from the bottom left one.
            const unsigned from = angle == 15   ? (last - column) * size + row  // turned by 90 degrees, clockwise
                                  : angle == 75 ? (last - row) * size + last - column  // 180
                                  : angle == 90 ? column * size + last - row           // 270
                                                : row * size + column;
            matrix.cells.push_back(black[from]);
        }
    return matrix;
}
