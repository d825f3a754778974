#pragma once

#include <cstddef>
#include <cstdint>

// Nearest of 255 steps.
constexpr std::uint8_t to8bit(std::uint16_t sample) { return static_cast<std::uint8_t>((sample * 255U + 32895) >> 16); }

bool allBytesAre(std::uint8_t value, const std::uint8_t* bytes, std::size_t count);

// May work in place.
void bufNegative(const void* from, void* to, std::size_t bytes);

// `count` planes `width` samples apart, each line with its own planes; 8 or 16 bits; not in place.
void KX_interleavedLineToPixel(const void* planes, void* pixels, unsigned width, unsigned lines, unsigned count,
                               unsigned bits);

// The way back, for filters whose library or process gives pixels.
void KX_pixelToInterleavedLine(const void* pixels, void* planes, unsigned width, unsigned lines, unsigned count,
                               unsigned bits);

// Fourth sample 0.
void KX_interleavedLineToRGBA(const void* planes, void* pixels, unsigned width, unsigned lines, unsigned bits);

// 2 (or 4) bit planes to packed pixels: the planes 50 C0, 30 80 become 1B 00 D0 00. Touches exactly the bytes named.
void bitShuffleLineToPixel2bpp(const void* planes, void* pixels, std::size_t bytes_per_bit_plane);
void bitShuffleLineToPixel4bpp(const void* planes, void* pixels, std::size_t bytes_per_bit_plane);

// PackBits (TIFF 32773) of one row; gives the compressed length, at most length + length / 128 + 1. A run of two
// becomes a repeat only when no literal is open.
std::size_t KXPackbits_Compress(const void* row, void* to, std::size_t length);

// Bit set when the sample is not 0 and at least the threshold; the row repeats.
void thresholdLine(const std::uint8_t* in, std::uint8_t* out, unsigned width, const std::uint8_t* thresholds,
                   unsigned row_length);
