#pragma once
// The kernels that have faster forms for newer processors. The plain ones are the measure: every form gives their
// bytes.
//
// Files of faster forms are compiled for their processor. They include nothing with inline functions, since the linker
// might take such a function for the whole program.

#include <cstddef>
#include <cstdint>

// A screened plate has up to 7 bit planes: three inks of two bits in one band have 6.
constexpr unsigned kx_most_planes = 7, kx_most_levels = 1U << kx_most_planes;

// Kernels that do little with a line ask for their input so many bytes early: it comes from memory, or from another
// core.
constexpr unsigned kx_fetch_ahead = 2048;

// Up to 16 lines of error diffusion that run in one direction. All lines are arrays of samples or bits in page order;
// the errors alone stand in the direction of the run.
struct KXDIFFUSION {
    static constexpr unsigned most_lines = 16;
    static constexpr std::int16_t full_dot = 8192;
    static constexpr unsigned spare = 80;

    unsigned width = 0, lines = 0;
    bool backwards = false;  // from the right edge to the left
    const std::uint8_t* in[most_lines] = {};
    std::uint8_t* out[most_lines] = {};  // bit plane 0; the next ones follow `plane` bytes apart
    std::size_t plane = 0;
    std::uint16_t seeds[most_lines] = {};           // of the noise
    std::int16_t noise = 0;                         // of 32768: on the threshold
    const std::int16_t* tones = nullptr;            // of each sample, at most the last level's
    unsigned levels = 0, planes = 1;                // at least 2 levels
    std::int16_t level_tones[kx_most_levels] = {};  // ascending without equals, from 0
    std::uint8_t codes[kx_most_levels] = {};        // the first is 0
    std::int16_t* errors = nullptr;                 // from the line above, then for the line below; `spare` more
    std::uint16_t* work = nullptr;                  // width + `spare` entries for each bit plane
};

// One row of a threshold matrix. A pixel gets the code of the highest level whose cell is below its sample, else 0.
struct KXTHRESHOLDS {
    static constexpr unsigned overlap = 64;  // a level's cells are followed by the first so many once more

    unsigned levels = 1, planes = 1;  // the levels above paper
    std::uint8_t codes[kx_most_levels] = {1};
    unsigned period = overlap;            // pixels after which the cells repeat; at least `overlap`
    const std::uint8_t* cells = nullptr;  // period + overlap for each level
    unsigned start = 0;                   // the cell of pixel 0
};

// A line's samples, each from some of another line that lie side by side; the weights of one add up to 256.
struct KXWEIGHTS {
    static constexpr unsigned spare = 32;  // so many sums may be read behind the last tap

    unsigned taps = 8;                // of each sample, 4 or a multiple of 8; unused ones weigh nothing, but are read
    const unsigned* first = nullptr;  // ascending; with 4 taps by at most 4 from sample to sample
    const std::int16_t* weights = nullptr;
};

struct KXKERNELS {
    void (*threshold)(const KXTHRESHOLDS&, const std::uint8_t* in, std::uint8_t* bit_planes, unsigned width);

    std::size_t (*packBits)(const std::uint8_t* row, std::uint8_t* to, std::size_t length);

    // Bit planes to pixels of 2 and 4 bits; lowest plane first.
    void (*twoPlanes)(const std::uint8_t* planes, std::uint8_t* pixels, std::size_t bytes);
    void (*fourPlanes)(const std::uint8_t* planes, std::uint8_t* pixels, std::size_t bytes);

    // Three or four planes of bytes, one behind the other, to pixels and back.
    void (*threeToPixels)(const std::uint8_t* planes, std::uint8_t* pixels, std::size_t width);
    void (*pixelsToThree)(const std::uint8_t* pixels, std::uint8_t* planes, std::size_t width);
    void (*pixelsToFour)(const std::uint8_t* pixels, std::uint8_t* planes, std::size_t width);

    void (*diffuse)(const KXDIFFUSION&);

    std::uint64_t (*countBits)(const std::uint8_t* bytes, std::size_t count);
    std::uint64_t (*sumBytes)(const std::uint8_t* samples, std::size_t count);
    std::uint64_t (*sumWords)(const std::uint16_t* samples, std::size_t count);

    // Several lines into one, with weights that add up to 256: the first sets the sums, the others add to them. Then
    // its columns.
    void (*setWeighted)(const std::uint8_t* samples, std::uint16_t weight, std::uint16_t* sums, std::size_t count);
    void (*addWeighted)(const std::uint8_t* samples, std::uint16_t weight, std::uint16_t* sums, std::size_t count);
    void (*weigh)(const std::uint16_t* sums, const KXWEIGHTS&, std::uint8_t* samples, std::size_t count);

    // `count` means of 2 x 2 samples, rounded.
    void (*halve)(const std::uint8_t* above, const std::uint8_t* below, std::uint8_t* means, std::size_t count);
};
extern KXKERNELS kxKernels;             // the best for this processor; filled at start, then only read
extern const KXKERNELS kxPlainKernels;  // faster forms leave the end of a line to these

enum KXPROCESSOR { KX_PLAIN, KX_AVX2, KX_AVX512 };
KXPROCESSOR kxProcessor();
KXKERNELS kxKernelsFor(KXPROCESSOR);
void kxDiffuse(const KXDIFFUSION&);  // the plain form
void kxDiffuseAvx2(const KXDIFFUSION&);
void kxWeighAvx2(const std::uint16_t* sums, const KXWEIGHTS&, std::uint8_t* samples, std::size_t count);
void kxAddAvx2(KXKERNELS&);  // replace those that gain by it
void kxAddAvx512(KXKERNELS&);
