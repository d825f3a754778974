#pragma once
// Packs and unpacks single tiles. Pure; working memory is the thread's.

#include "kxlib/raster/ovimg_format.h"

// The samples of a tile, line after line at its full width, of which so many are part of the picture.
struct OVIMGPIXELS {
    std::uint8_t* samples = nullptr;
    unsigned width = 0, height = 0;
};

// Pads the samples to the full tile and sets coding and length, or a constant's value. Gives the bytes to store: the
// samples themselves, or the start of `packed`, which has room for a tile.
std::span<const std::uint8_t> ovimgPack(const OVIMGPIXELS&, const OVIMGLEVEL&, unsigned bits, unsigned compression,
                                        std::uint8_t* packed, OVIMGTILE&);

// The samples of a tile that has data in the file. -1: it can't be read, or does not unpack to exactly its size.
int ovimgUnpack(const OVIMGFILE&, const OVIMGTILE&, const OVIMGLEVEL&, unsigned bits, std::uint8_t* samples);

// The means of 2 x 2 samples of two lines that are `width` wide; an odd last column stands for itself. 8 or 16 bits.
void ovimgHalve(const std::uint8_t* above, const std::uint8_t* below, std::uint8_t* to, unsigned width, unsigned bits);
