#pragma once
// The kernels that have faster forms for newer processors. The plain ones are the measure: every form gives their bytes.
//
// Files of faster forms are compiled for their processor. They include nothing with inline functions, since the linker
// might take such a function for the whole program.

#include <cstddef>
#include <cstdint>

struct KXKERNELS {
    // A bit for each of `pixels` samples, a multiple of 8: set when the sample is not 0 and at least its threshold.
    void (*atLeast)(const std::uint8_t* in, const std::uint8_t* thresholds, std::uint8_t* out, std::size_t pixels);
    void (*above)(const std::uint8_t* in, const std::uint8_t* thresholds, std::uint8_t* out, std::size_t pixels);     // set when it is larger
};
extern const KXKERNELS kxPlainKernels, kxAvx2Kernels, kxAvx512Kernels;
extern const KXKERNELS* kxKernels;             // the best that this processor knows; chosen at start
bool kxCanUse(const KXKERNELS&);

// thresholdLine for samples above their thresholds, with the first pixel's cell.
void kxAboveLine(const std::uint8_t* in, std::uint8_t* out, unsigned width, const std::uint8_t* thresholds, unsigned row_length, unsigned start);
