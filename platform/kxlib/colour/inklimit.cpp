/*
 * Reduces the ink of planar 8 or 16 bit images to what a paper profile allows. InkLimitInit turns
 * the profile's percentages into an INKLIMIT, which the converters only read, so threads can share
 * it. For each pixel limitLine sums the inks, derives the overlap and from it the allowance, and
 * scales the plates by one factor for black and one for the other counted inks.
 * InkLimitConvertBuffer picks the build of that loop that suits the processor.
 */
#include "kxlib/colour/inklimit.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <vector>

class INKLIMIT {
public:
    unsigned bits = 8;
    std::vector<bool> counts;  // of each plate: a process ink
    std::vector<bool> black;
    float first = 0;           // full tones allowed where one ink stands alone
    std::vector<float> steps;  // and how many more with each further ink
};
// The class is defined here and not in the header, so its deletion has to be compiled here as
// well.
void std::default_delete<INKLIMIT>::operator()(INKLIMIT* limit) const { delete limit; }

namespace {

// The planes follow each other without gaps, each of `pixels` samples. The function must be
// inlined, so that its loops are built with the instruction set of the caller.
template <class Sample>
[[gnu::always_inline]] inline void limitLine(const INKLIMIT& limit, const void* from_, void* to_, std::size_t pixels)
{
    constexpr unsigned block = 512;
    constexpr float full = static_cast<Sample>(-1);
    const Sample* from = static_cast<const Sample*>(from_);
    Sample* to = static_cast<Sample*>(to_);
    float total[block], heaviest[block], black[block], others_part[block], black_part[block];
    // Working in blocks keeps the sums in small arrays on the stack. A block's sums are complete
    // before its first sample is written, which is what lets source and destination be one buffer.
    for (std::size_t first = 0; first < pixels; first += block) {
        const unsigned width = static_cast<unsigned>(std::min<std::size_t>(block, pixels - first));
        std::fill_n(total, width, 0.0f), std::fill_n(heaviest, width, 0.0f), std::fill_n(black, width, 0.0f);
        for (std::size_t plate = 0; plate < limit.counts.size(); ++plate) {
            if (!limit.counts[plate]) continue;
            const Sample* plane = from + plate * pixels + first;
            const float as_black = limit.black[plate] ? 1.0f : 0.0f;
            for (unsigned x = 0; x < width; ++x) {
                const float ink = plane[x];
                total[x] += ink;
                black[x] += ink * as_black;
                heaviest[x] = heaviest[x] > ink ? heaviest[x] : ink;
            }
        }
        // Overlap is the total in units of the heaviest ink: 1 for an ink alone, 2 for two alike.
        for (unsigned x = 0; x < width; ++x) {
            // Samples are whole numbers, so the lower bound of 1 matters just for a pixel without
            // ink, where it avoids 0 / 0. From here to the factors below, others_part holds the
            // overlap and black_part the allowance in full tones.
            others_part[x] = total[x] / (heaviest[x] > 1 ? heaviest[x] : 1);
            black_part[x] = limit.first;
        }
        for (std::size_t i = 0; i < limit.steps.size(); ++i) {
            // Step i is added in proportion while the overlap goes from i + 1 to i + 2. With
            // limits of 100, 180 and 240 percent an overlap of 1.5 allows 1 + 0.8 * 0.5 = 1.4 full
            // tones. Overlap beyond the last limit adds nothing.
            const float step = limit.steps[i], below = static_cast<float>(i + 1);
            for (unsigned x = 0; x < width; ++x) {
                const float into = others_part[x] - below, positive = into > 0 ? into : 0;
                black_part[x] += step * (positive < 1 ? positive : 1);
            }
        }
        for (unsigned x = 0; x < width; ++x) {
            // With the same limits, full cyan, magenta and black at 8 bits total 765 and may have
            // 2.4 * 255 = 612. Black keeps 255, which leaves 357 for the other 510: their factor
            // is 0.7 and each becomes 178. Black shrinks only when it exceeds the allowance by
            // itself, and the others are then 0.
            const float allowed = black_part[x] * full, others = total[x] - black[x], left = allowed - black[x];
            const bool within = total[x] <= allowed;
            others_part[x] = within ? 1 : (left > 0 ? left : 0) / (others > 1 ? others : 1);
            black_part[x] = within || left >= 0 ? 1 : allowed / (black[x] > 1 ? black[x] : 1);
        }
        for (std::size_t plate = 0; plate < limit.counts.size(); ++plate) {
            const Sample* plane = from + plate * pixels + first;
            Sample* answer = to + plate * pixels + first;
            if (!limit.counts[plate]) {
                if (plane != answer) std::copy_n(plane, width, answer);
                continue;
            }
            const float* part = limit.black[plate] ? black_part : others_part;
            // The cast cuts the fraction off, so rounding cannot lift a pixel above its limit. A
            // factor of 1 gives the sample back exactly, as a float holds 16 bit values without
            // loss.
            for (unsigned x = 0; x < width; ++x)
                answer[x] = static_cast<Sample>(static_cast<int>(static_cast<float>(plane[x]) * part[x]));
        }
    }
}

#ifdef __x86_64__
// The same loops for wider registers; without fused operations, so the bytes are the same.
[[gnu::target("avx2")]] void limitAvx2(const INKLIMIT& limit, const void* from, void* to, unsigned pixels)
{
    limit.bits == 16 ? limitLine<std::uint16_t>(limit, from, to, pixels)
                     : limitLine<std::uint8_t>(limit, from, to, pixels);
}
#endif

}  // namespace

void InkLimitConvertBufferPlain(const INKLIMIT& limit, const void* from, void* to, unsigned pixels)
{
    limit.bits == 16 ? limitLine<std::uint16_t>(limit, from, to, pixels)
                     : limitLine<std::uint8_t>(limit, from, to, pixels);
}

std::unique_ptr<INKLIMIT> InkLimitInit(const PAPERPROFILE& profile, unsigned bits)
{
    // The first limit is read without a further check below, so an empty list must stop here.
    if ((bits != 8 && bits != 16) || profile.bands.empty() || profile.ink_limits.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "The paper profile has %zu inks and %zu ink limits for %u bits", profile.bands.size(),
              profile.ink_limits.size(), bits);
        return nullptr;
    }
    std::unique_ptr<INKLIMIT> limit(new INKLIMIT);
    limit->bits = bits;
    for (const PAPERPROFILEBAND& band : profile.bands) {
        limit->counts.push_back(!(band.flags & PAPERBAND_SPECIAL));
        limit->black.push_back(band.band_type == BAND_BLACK);
    }
    limit->first = static_cast<float>(profile.ink_limits[0] / 100);
    // Stores differences: 100, 180 and 240 percent become first = 1 and steps of 0.8 and 0.6.
    for (std::size_t i = 1; i < profile.ink_limits.size(); ++i)
        limit->steps.push_back(static_cast<float>((profile.ink_limits[i] - profile.ink_limits[i - 1]) / 100));
    return limit;
}

void InkLimitConvertBuffer(const INKLIMIT& limit, const void* from, void* to, unsigned pixels)
{
#ifdef __x86_64__
    // Chosen once, on the first call. A processor without AVX2 would stop at an unknown
    // instruction in the other build.
    static const auto fastest = __builtin_cpu_supports("avx2") ? limitAvx2 : InkLimitConvertBufferPlain;
#else
    constexpr auto fastest = InkLimitConvertBufferPlain;
#endif
    fastest(limit, from, to, pixels);
}
