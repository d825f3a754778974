#pragma once
// The table behind every colour transform: a grid of nodes over its inputs, and the loops that run lines through it.
// Inside the colour folder only; others call interpolate.h.

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct GRID {  // only read once it is made
    unsigned inputs = 0, outputs = 0, points = 0, bits = 8;
    // so many inputs, the first ones, are interpolated one after the other; with 16 bits and more than four inputs only
    unsigned linear = 0;
    unsigned groups = 0;  // a node holds its outputs in groups of four words, so one load takes a group
    alignas(64) std::array<std::uint32_t, 16> strides{};  // words from a node to the next one of each input
    // A node stands on a whole 8-bit value, at 16 bits on 257 times that. The last node begins a cell of its own, whose
    // further nodes weigh nothing; the memory goes on far enough for reading them.
    std::vector<std::uint8_t> positions;                // of each point
    alignas(64) std::array<std::uint8_t, 256> cells{};  // of each 8-bit value: the last point that isn't above it
    // of its 12-bit way to the next point: upper 8 bits, lower 4 bits x 16
    alignas(64) std::array<std::uint8_t, 256> high{}, low{};
    // cell x 65536 + its 12-bit way, for those who look up one value at a time
    alignas(64) std::array<std::uint32_t, 256> ways{};
    // of each cell at 16 bits: its first value; a full part / width, shifted
    alignas(64) std::array<std::uint16_t, 258> starts{}, scales{};
    unsigned scale_shift = 0;
    // 8 bits: 128 for each of 255 steps; 16 bits: the value less 32768
    const std::int16_t* nodes = nullptr;
    std::size_t bytes = 0;  // of the nodes
    std::shared_ptr<const void> memory;
};

constexpr std::size_t gridLimit = std::size_t{128} << 20;  // bytes of a table

// A pixel's weights add up to 1 << these, so that products with a node's words fit vector instructions.
constexpr unsigned weightBits8 = 12, weightBits16 = 14;

// Fills `to` with the planes' answers for planes of `from`; both have 16 bits. -1 fails.
using SAMPLER = std::function<int(const std::uint16_t* from, std::uint16_t* to, unsigned pixels)>;

// The largest usable grid that isn't finer than `points`; 0: none fits.
unsigned fittingPoints(unsigned inputs, unsigned outputs, unsigned points);

// Asks the sampler for all nodes, on all cores. Null when it fails.
std::shared_ptr<const GRID> makeGrid(unsigned inputs, unsigned outputs, unsigned points, unsigned bits, const SAMPLER&,
                                     unsigned linear = 0);
constexpr unsigned mostLinear = 5;  // each doubles the nodes of a pixel

// The one that was made under this key, which says all that its nodes depend on; else it is made.
std::shared_ptr<const GRID> cachedGrid(const std::string& key,
                                       const std::function<std::shared_ptr<const GRID>()>& make);

// Distances between planes are bytes.
using LINEKERNEL = void (*)(const GRID&, const void* from, std::size_t from_plane, void* to, std::size_t to_plane,
                            unsigned width);
struct GRIDKERNELS {
    const char* name;
    LINEKERNEL line8, line16;
    // to = table[from]; may be one buffer
    void (*look_up)(const std::uint8_t* from, std::uint8_t* to, std::size_t count, const std::uint8_t* table);
};
// The plain one is what the others are tested against: all give the same bytes.
extern const GRIDKERNELS gridPlain, gridAvx2, gridAvx512;
std::span<const GRIDKERNELS> gridKernels();  // those that this processor runs, the fastest first
const GRIDKERNELS& fastestKernels();
void convertLine(const GRID&, const void* from, std::size_t from_plane, void* to, std::size_t to_plane, unsigned width);
