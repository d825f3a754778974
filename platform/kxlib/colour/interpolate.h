#pragma once

#include "kxlib/items/attached.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// 1 to 16 inputs, any outputs, planar, 8 or 16 bits. Simplex interpolation: one vector load a node for all outputs
// a pixel equal to the one before reuses its answer.
using CHAIN = std::function<int(const void* from, void* to, unsigned pixels)>;  // pure
KX_OPAQUE(TABLEINTERPOLATOR);
std::unique_ptr<TABLEINTERPOLATOR> TableInterpolatorInit(unsigned inputs, unsigned outputs, unsigned grid, unsigned bits, const CHAIN&,
                                                         const std::string& key, std::uint64_t content);
int TableInterpolatorConvertRect(const TABLEINTERPOLATOR&, const void* from, std::size_t from_plane, void* to, std::size_t to_plane, unsigned width);
bool TableInterpolatorFits(unsigned inputs, unsigned outputs, unsigned bits);
