// Error diffusion of 16 lines at once: each line runs four pixels behind the one above, whose errors are then there.

#include "kxlib/raster/kernel_table.h"

#include <immintrin.h>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using s16 = std::int16_t;

// What pixel x of a line gets from the line above is complete only after that line's pixel x + 2.
// The delays in STATE are laid out for a lag of 4, and piece has to stay a multiple of the 16
// steps that fillStraight takes.
constexpr unsigned lag = 4, piece = 256;  // pixels behind the line above; steps between two rearrangements

// The noise of a line that only begins after some steps: its seed so many steps earlier.
u16 earlier(u16 seed, unsigned steps)
{
    // The multiplier is odd and so has an inverse modulo 65536, which lets a step of the noise be
    // undone: subtract the summand, then multiply by the inverse.
    constexpr u16 inverse = [] {
        u16 value = 1;  // each round doubles the bits that are right
        for (int i = 0; i < 5; ++i) value = static_cast<u16>(value * (2U - 25173U * value));
        return value;
    }();
    static_assert(static_cast<u16>(inverse * 25173) == 1);
    while (steps--) seed = static_cast<u16>((seed - 13849U) * inverse);
    return seed;
}

// Each line's value moves to the line below; `top` comes in above.
inline __m256i down(__m256i lines, s16 top)
{
    const __m256i lower = _mm256_permute2x128_si256(lines, lines, 0x08);
    return _mm256_or_si256(_mm256_alignr_epi8(lines, lower, 14),
                           _mm256_zextsi128_si256(_mm_cvtsi32_si128(static_cast<u16>(top))));
}

inline unsigned signs(__m256i words)
{
    return static_cast<unsigned>(
        _mm_movemask_epi8(_mm_packs_epi16(_mm256_castsi256_si128(words), _mm256_extracti128_si256(words, 1))));
}

// What the lines carry from step to step.
struct STATE {
    // The lengths are the delays: when a step begins, beneath[3] comes from four steps ago,
    // second[2] from three and third[1] from two, which are the three shares of one and the same
    // pixel of the line below.
    __m256i random, ahead, third[2], second[3], beneath[4];  // newest first
};

// `tones`: of the 16 lines for each step. `dots`: for each step and plane a bit a line.
template <unsigned Levels>
void run(const KXDIFFUSION& job, STATE& state, const s16 (*tones)[16], u16* const* dots, unsigned first, unsigned steps)
{
    const unsigned levels = Levels ? Levels : job.levels;
    const __m256i zero = _mm256_setzero_si256(), noise = _mm256_set1_epi16(job.noise), half = _mm256_set1_epi16(16384),
                  spread = _mm256_set1_epi16(10240);
    const __m256i factor = _mm256_set1_epi16(25173), summand = _mm256_set1_epi16(13849);
    // AVX2 compares signed words only for equal and greater, so "at least t" is asked as "more
    // than t - 1", here and in bounds. The first level's tone is taken to be 0: above starts as
    // the tone itself and the step as level_tones[1].
    const __m256i below_top = _mm256_set1_epi16(static_cast<s16>(job.level_tones[levels - 1] - 1)),
                  first_step = _mm256_set1_epi16(job.level_tones[1]);
    __m256i bounds[16], rises[16], changes[16];  // of the levels between the first and the last
    for (unsigned i = 1; i + 1 < levels; ++i) {
        const int before = job.level_tones[i] - job.level_tones[i - 1],
                  after = job.level_tones[i + 1] - job.level_tones[i];
        bounds[i] = _mm256_set1_epi16(static_cast<s16>(job.level_tones[i] - 1));
        rises[i] = _mm256_set1_epi16(static_cast<s16>(before));
        changes[i] = _mm256_set1_epi16(static_cast<s16>(after - before));
    }
    const __m256i codes = _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(job.codes)));
    STATE now = state;
    alignas(32) s16 below[16];

    for (unsigned i = 0; i < steps; ++i) {
        const unsigned step_number = first + i;
        const __m256i tone = _mm256_load_si256(reinterpret_cast<const __m256i*>(tones[i]));
        // With level tones 0, 100 and 250, a tone of 180 passes bounds[1] = 99: above falls to 80,
        // step grows from 100 to 150, and level becomes 1, as reached is -1.
        __m256i above = tone, step = first_step, level = zero;
        for (unsigned k = 1; k + 1 < levels; ++k) {
            const __m256i reached = _mm256_cmpgt_epi16(tone, bounds[k]);
            above = _mm256_sub_epi16(above, _mm256_and_si256(reached, rises[k]));
            step = _mm256_add_epi16(step, _mm256_and_si256(reached, changes[k]));
            level = _mm256_sub_epi16(level, reached);
        }
        const __m256i empty = _mm256_cmpeq_epi16(tone, zero), solid = _mm256_cmpgt_epi16(tone, below_top);
        __m256i threshold =
            _mm256_add_epi16(_mm256_sub_epi16(above, _mm256_srai_epi16(above, 2)), _mm256_srai_epi16(step, 3));
        threshold = _mm256_add_epi16(threshold, _mm256_mulhrs_epi16(_mm256_mulhrs_epi16(now.random, step), noise));

        const __m256i collected = _mm256_add_epi16(_mm256_add_epi16(now.beneath[3], now.second[2]), now.third[1]);
        // Writes trail the reads of the same array by lag * lines entries, so the incoming errors
        // are used before they are replaced. With 16 lines, step 64 stores pixel 0.
        if (step_number >= lag * job.lines) {  // complete for the line below the last one
            _mm256_store_si256(reinterpret_cast<__m256i*>(below), collected);
            job.errors[step_number - lag * job.lines] = below[job.lines - 1];
        }
        const __m256i wanted =
            _mm256_add_epi16(_mm256_add_epi16(above, down(collected, job.errors[step_number])), now.ahead);
        const __m256i full = _mm256_or_si256(_mm256_andnot_si256(empty, _mm256_cmpgt_epi16(wanted, threshold)), solid);
        // Lines that haven't begun or have ended have tone 0 and so give no error, whatever
        // job.errors holds past the width.
        const __m256i error =
            _mm256_andnot_si256(_mm256_or_si256(empty, solid), _mm256_sub_epi16(wanted, _mm256_and_si256(full, step)));
        // mulhrs rounds just as part does in diffusion.cpp. With noise 0 an error of 160 gives 80
        // ahead, 20 and 10 to the pixels already passed and the remaining 50 beneath, so rounding
        // loses nothing.
        const __m256i ahead =
            _mm256_mulhrs_epi16(error, _mm256_add_epi16(half, _mm256_mulhrs_epi16(now.random, spread)));
        const __m256i second = _mm256_srai_epi16(error, 3), third = _mm256_srai_epi16(error, 4);

        now.beneath[3] = now.beneath[2];
        now.beneath[2] = now.beneath[1];
        now.beneath[1] = now.beneath[0];
        now.beneath[0] = _mm256_sub_epi16(_mm256_sub_epi16(error, ahead), _mm256_add_epi16(second, third));
        now.second[2] = now.second[1];
        now.second[1] = now.second[0];
        now.second[0] = second;
        now.third[1] = now.third[0];
        now.third[0] = third;
        now.ahead = ahead;
        now.random = _mm256_add_epi16(_mm256_mullo_epi16(now.random, factor), summand);

        // The one plane is the choice itself, without a look at the codes. Only dots[0] is
        // written, so two levels on several planes have to take run<0>.
        if (Levels == 2) {
            dots[0][step_number] = static_cast<u16>(signs(full));
            continue;
        }
        // Taking away full, which is -1 where set, goes one level up. The upper byte of each word
        // looks up codes[0], but the shift of at least 12 pushes it out and leaves the plane's bit
        // of the code as the sign.
        const __m256i code = _mm256_shuffle_epi8(codes, _mm256_sub_epi16(level, full));
        for (unsigned plane = 0; plane < job.planes; ++plane)
            dots[plane][step_number] =
                static_cast<u16>(signs(_mm256_sll_epi16(code, _mm_cvtsi32_si128(static_cast<int>(15 - plane)))));
    }
    state = now;
}

inline __m128i load(const u8* from) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)); }

// When the tones are a fixed part of the samples, the part of 256 that gives them all; else 0.
s16 straight(const s16* tones)
{
    // Rounded from the last tone: 4080 gives 4096, and sample 3 then 48. The multiplication may
    // replace the table only if all 256 tones agree.
    const int factor = (tones[255] * 512 + 255) / 510;
    for (int sample = 0; sample < 256; ++sample)
        if ((sample * factor + 128) >> 8 != tones[sample]) return 0;
    return static_cast<s16>(factor);
}

// Sixteen steps of sixteen lines, all of them within their lines.
void fillStraight(const KXDIFFUSION& job, s16 factor, s16 (*tones)[16], unsigned step)
{
    const __m128i turned = _mm_setr_epi8(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0);
    __m128i rows[16], other[16];
    for (unsigned line = 0; line < 16; ++line) {
        const unsigned at = step - lag * line;
        if (line >= job.lines) rows[line] = _mm_setzero_si128();
        else
            rows[line] = job.backwards ? _mm_shuffle_epi8(load(job.in[line] + job.width - 16 - at), turned)
                                       : load(job.in[line] + at);
    }
    for (unsigned round = 0; round < 4; ++round) {  // each takes one row of the upper and one of the lower half
        for (unsigned i = 0; i < 8; ++i) {
            other[2 * i] = _mm_unpacklo_epi8(rows[i], rows[i + 8]);
            other[2 * i + 1] = _mm_unpackhi_epi8(rows[i], rows[i + 8]);
        }
        for (unsigned i = 0; i < 16; ++i) rows[i] = other[i];
    }
    // The sample times 128, multiplied with rounding, equals (sample * factor + 128) >> 8, the
    // very formula that straight has checked.
    const __m256i part = _mm256_set1_epi16(factor);
    for (unsigned i = 0; i < 16; ++i)
        _mm256_store_si256(reinterpret_cast<__m256i*>(tones[i]),
                           _mm256_mulhrs_epi16(_mm256_slli_epi16(_mm256_cvtepu8_epi16(rows[i]), 7), part));
}

// The tones of `count` steps; 0 where a line hasn't begun or has ended.
void fill(const KXDIFFUSION& job, s16 factor, s16 (*tones)[16], unsigned first, unsigned count)
{
    if (factor && first >= lag * 15 && first + piece <= job.width) {
        for (unsigned i = 0; i < piece; i += 16) fillStraight(job, factor, tones + i, first + i);
        return;
    }
    __builtin_memset(tones, 0, piece * sizeof *tones);
    for (unsigned line = 0; line < job.lines; ++line) {
        const unsigned start = lag * line;  // the step of its first pixel
        const unsigned from = first > start ? first : start,
                       until = first + count < start + job.width ? first + count : start + job.width;
        const u8* const in = job.in[line];
        for (unsigned i = from; i < until; ++i)
            tones[i - first][line] = job.tones[in[job.backwards ? job.width - 1 - (i - start) : i - start]];
    }
}

// Bits of one line out of those of all steps. `from` is the step of the line's first pixel in page order.
void collect(const u16* from, unsigned line, u8* out, unsigned width)
{
    // The mask gives the first step the lowest bit, while the leftmost pixel is a byte's highest,
    // so each group of eight is reversed.
    const __m128i turned = _mm_setr_epi8(7, 6, 5, 4, 3, 2, 1, 0, 15, 14, 13, 12, 11, 10, 9, 8),
                  shift = _mm_cvtsi32_si128(static_cast<int>(15 - line));
    const auto sixteen = [&](const u16* steps) {
        const __m256i bits = _mm256_sll_epi16(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(steps)), shift);
        const __m128i bytes = _mm_packs_epi16(_mm256_castsi256_si128(bits), _mm256_extracti128_si256(bits, 1));
        return static_cast<u16>(_mm_movemask_epi8(_mm_shuffle_epi8(bytes, turned)));
    };
    unsigned x = 0;
    for (; x + 16 <= width; x += 16) {
        const u16 both = sixteen(from + x);
        __builtin_memcpy(out + x / 8, &both, 2);
    }
    if (x == width) return;
    // Reads a full 16 steps, up to 15 beyond the line, so the work memory must reach that far.
    // Bits past the width are cleared: with 3 pixels left, the mask is 0xE0.
    const unsigned rest = width - x, both = sixteen(from + x);
    const unsigned first = both & 0xFF, second = both >> 8;
    out[x / 8] = static_cast<u8>(rest < 8 ? first & (0xFF00 >> rest) : first);
    if (rest > 8) out[x / 8 + 1] = static_cast<u8>(second & (0xFF00 >> (rest - 8)));
}

}  // namespace

void kxDiffuseAvx2(const KXDIFFUSION& job)
{
    if (job.planes > 4) return kxDiffuse(job);  // the codes of 16 levels fill a register
    // The last line starts lag * (lines - 1) steps late, and four more steps bring out its errors
    // for the line below.
    const unsigned steps = job.width + lag * job.lines;
    STATE state;
    __builtin_memset(&state, 0, sizeof state);
    alignas(32) u16 seeds[16] = {};
    // run advances the noise of all lines from step 0, so each seed is wound back to be right at
    // its line's first pixel. There is room for 16 lines at most.
    for (unsigned line = 0; line < job.lines; ++line) seeds[line] = earlier(job.seeds[line], lag * line);
    state.random = _mm256_load_si256(reinterpret_cast<const __m256i*>(seeds));

    u16* dots[4];
    for (unsigned plane = 0; plane < job.planes; ++plane)
        dots[plane] = job.work + std::size_t{plane} * (job.width + KXDIFFUSION::spare);

    const s16 factor = straight(job.tones);
    alignas(32) s16 tones[piece][16];
    for (unsigned first = 0; first < steps; first += piece) {
        const unsigned count = steps - first < piece ? steps - first : piece;
        fill(job, factor, tones, first, count);
        switch (job.planes == 1 ? 2 : job.levels) {
        case 2:
            job.planes == 1 ? run<2>(job, state, tones, dots, first, count)
                            : run<0>(job, state, tones, dots, first, count);
            break;
        case 3: run<3>(job, state, tones, dots, first, count); break;
        case 4: run<4>(job, state, tones, dots, first, count); break;
        default: run<0>(job, state, tones, dots, first, count);
        }
    }
    for (unsigned plane = 0; plane < job.planes; ++plane) {
        u16* const all = dots[plane];
        if (job.backwards)
            for (unsigned a = 0, b = steps - 1; a < b; ++a, --b) {
                const u16 kept = all[a];
                all[a] = all[b];
                all[b] = kept;
            }
        for (unsigned line = 0; line < job.lines; ++line)
            collect(all + (job.backwards ? lag * (job.lines - line) : lag * line), line,
                    job.out[line] + plane * job.plane, job.width);
    }
}
