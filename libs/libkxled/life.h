#pragma once

#include <cstdint>
#include <vector>

namespace led {

using CELLS = std::vector<std::uint8_t>;  // row by row; 1 is alive

// Conway's rule on a grid whose opposite edges meet. `next` has the size of `cells`.
void nextGeneration(const CELLS& cells, int width, CELLS& next);

}  // namespace led
