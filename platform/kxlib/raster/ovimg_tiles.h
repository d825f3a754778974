#pragma once
// Packs and unpacks single tiles. Pure; working memory is the thread's.

#include "kxlib/raster/ovimg_format.h"

// Samples of one plane within a block of lines; `stride` bytes from line to line.
struct OVIMGWINDOW {
    const std::uint8_t* first = nullptr;
    std::size_t stride = 0;
    unsigned width = 0, height = 0;    // samples and lines present; the tile's rest repeats the last ones
};

// The packed bytes belong to the thread and last until its next call; place and length are not set.
std::span<const std::uint8_t> ovimgPack(const OVIMGWINDOW&, const OVIMGLEVEL&, unsigned bits, unsigned compression, OVIMGTILE&);

// The whole tile, `stride` bytes from line to line. -1: it does not unpack to exactly its size.
int ovimgUnpack(std::span<const std::uint8_t> packed, const OVIMGTILE&, const OVIMGLEVEL&, unsigned bits, std::uint8_t* to, std::size_t stride);
