#pragma once
// A table in place of a chain of steps: the chain is asked once for a grid of colours, lines are interpolated between
// them. A table takes at most 128 MiB; tables are kept and found again.

#include "kxlib/items/attached.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// Converts planes that follow each other without gaps, from many threads at once. Non-zero fails.
using CHAIN = std::function<int(const void* from, void* to, unsigned pixels)>;

KX_OPAQUE(TABLEINTERPOLATOR);

// 1 to 16 inputs, any outputs, 8 or 16 bits on both sides. `grid` points an axis, or fewer when they don't fit.
// `content` is a digest of all that the answers depend on and `key` leaves out: only a table with the same two is used
// again. At 8 bits a chain that changes nothing gives every value back. Null after logging, or when the chain failed.
std::unique_ptr<TABLEINTERPOLATOR> TableInterpolatorInit(unsigned inputs, unsigned outputs, unsigned grid,
                                                         unsigned bits, const CHAIN&, const std::string& key,
                                                         std::uint64_t content);

// Distances between planes are bytes. Any thread; source and destination may be one buffer.
int TableInterpolatorConvertRect(const TABLEINTERPOLATOR&, const void* from, std::size_t from_plane, void* to,
                                 std::size_t to_plane, unsigned width);
