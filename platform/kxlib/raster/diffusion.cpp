// Error diffusion. Half of a pixel's error, give or take noise, goes to the next pixel of the line, the rest to three
// pixels of the line below: 1/16 and 2/16 to those already passed, what is left to the one beneath. The noise keeps
// even tones free of patterns.

#include "kxlib/raster/kernel_table.h"

#include <algorithm>

namespace {

using s16 = std::int16_t;

int part(int a, int b) { return (a * b + 0x4000) >> 15; }  // of 32768, rounded

void diffuseLine(const KXDIFFUSION& job, unsigned line)
{
    const std::uint8_t* const in = job.in[line];
    std::uint8_t* const out = job.out[line];
    for (unsigned plane = 0; plane < job.planes; ++plane)
        std::fill_n(out + plane * job.plane, (job.width + 7) / 8, std::uint8_t{0});

    std::uint16_t random = job.seeds[line];
    // for the next pixel; collected for the lower line's pixels one and two back
    int ahead = 0, beneath = 0, passed = 0;
    for (unsigned i = 0; i < job.width; ++i) {
        const unsigned x = job.backwards ? job.width - 1 - i : i;
        const int tone = job.tones[in[x]], top = job.level_tones[job.levels - 1];
        unsigned level = 0;
        while (level + 2 < job.levels && tone >= job.level_tones[level + 1]) ++level;
        const int step = job.level_tones[level + 1] - job.level_tones[level], above = tone - job.level_tones[level];
        const int noise = static_cast<s16>(random);
        // Near the middle the threshold would let a light tone begin with empty lines, and a dark one with full ones.
        const int threshold = above - (above >> 2) + (step >> 3) + part(part(noise, step), job.noise);
        const int wanted = above + job.errors[i] + ahead;
        const bool choice = tone > 0 && tone < top;
        const bool full = choice ? wanted > threshold : tone > 0;
        const int error = choice ? wanted - (full ? step : 0) : 0;  // where there is no choice, errors end

        ahead = part(error, 16384 + part(noise, 10240));
        const int second = error >> 3, third = error >> 4;
        if (i >= 2) job.errors[i - 2] = static_cast<s16>(passed + third);
        passed = beneath + second;
        beneath = error - ahead - second - third;
        random = static_cast<std::uint16_t>(random * 25173 + 13849);

        const unsigned code = job.codes[level + full];
        for (unsigned plane = 0; plane < job.planes; ++plane)
            out[plane * job.plane + x / 8] |= static_cast<std::uint8_t>((code >> plane & 1) << (7 - x % 8));
    }
    if (job.width >= 2) job.errors[job.width - 2] = static_cast<s16>(passed);
    job.errors[job.width - 1] = static_cast<s16>(beneath);
}

}  // namespace

void kxDiffuse(const KXDIFFUSION& job)
{
    for (unsigned line = 0; line < job.lines; ++line) diffuseLine(job, line);
}
