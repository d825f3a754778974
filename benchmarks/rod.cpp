/*
 * Turns an RGB TIFF page into CMYK, screens it to one bit per ink, packs the planes and writes
 * them to a file, returning the seconds taken. runRod fills the tables at the top before it starts
 * any thread; from then on the workers only read them. Each worker has its own TIFF handle and
 * buffers and takes the next strip number under a mutex. It sends each line through throughTable
 * or lcms2, then through screen and pack, and waits until all earlier strips are written before it
 * writes its own.
 */
#include "benchmarks/rod.h"

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <immintrin.h>
#include <lcms2.h>
#include <mutex>
#include <thread>
#include <tiffio.h>
#include <vector>

namespace {

constexpr unsigned CELLS = 128;
alignas(32) std::uint8_t thresholds[CELLS][CELLS * 4];  // of pixel x, ink k at x * 4 + k; dispersed dots

// Each cell takes the fraction of a linear function of x and y, so neighbours get very different
// values. Each ink reads the same pattern from a place shifted by 37 columns and 61 rows, so that
// the dots of the four inks do not coincide.
void makeThresholds()
{
    for (unsigned y = 0; y < CELLS; ++y)
        for (unsigned x = 0; x < CELLS; ++x)
            for (unsigned k = 0; k < 4; ++k) {
                const double value = (x + 37 * k) * 0.7548776662466927 + (y + 61 * k) * 0.5698402909980532;
                // The fraction is below 1, so thresholds run from 1 to 255. As screen sets a dot
                // where the ink is at least the threshold, ink 0 gives no dots and ink 255 fills
                // the area.
                thresholds[y][x * 4 + k] =
                    static_cast<std::uint8_t>(1 + static_cast<int>((value - static_cast<long>(value)) * 255));
            }
}

constexpr int POINTS = 33;
// The entries beyond 33 * 33 * 33 are there for reading only. For white, throughTable starts at
// the last node, 35936, and still steps on by 1089, 33 and 1 to 37059. What it reads there has
// weight 0.
std::int16_t nodes[POINTS * POINTS * POINTS + POINTS * POINTS + POINTS + 2][4];  // 128 for each of 255 steps
std::uint16_t cells[256];
std::int16_t ways[256];  // into the cell, of 32768

void makeTable(cmsHTRANSFORM wide)
{
    std::vector<std::uint16_t> rgb;
    // Red is outermost and blue innermost, which gives node (r * 33 + g) * 33 + b. throughTable
    // computes its index and its strides from this order.
    for (int r = 0; r < POINTS; ++r)
        for (int g = 0; g < POINTS; ++g)
            for (int b = 0; b < POINTS; ++b)
                for (const int point : {r, g, b})
                    rgb.push_back(static_cast<std::uint16_t>(point * 65535 / (POINTS - 1)));
    std::vector<std::uint16_t> cmyk(rgb.size() / 3 * 4);
    cmsDoTransform(wide, rgb.data(), cmyk.data(), static_cast<unsigned>(rgb.size() / 3));
    // Full ink, 65535, becomes 32640, which is 255 * 128 and still fits a signed 16-bit number.
    // The seven extra bits keep the interpolation finer than the final bytes.
    for (std::size_t i = 0; i < cmyk.size(); ++i)
        nodes[i / 4][i % 4] = static_cast<std::int16_t>(cmyk[i] * 32640L / 65535);
    for (int value = 0; value < 256; ++value) {
        // The place on the axis in 256ths of a cell. Value 128 gives 4112, so cell 16 and a
        // remainder of 16, stored as 2048 of 32768, a sixteenth of the way. Value 255 gives 8192:
        // cell 32 with nothing left over.
        const int place = value * (POINTS - 1) * 256 / 255;
        cells[value] = static_cast<std::uint16_t>(place >> 8);
        ways[value] = static_cast<std::int16_t>((place & 255) << 7);
    }
}

// Walks from the lower corner of the cell to the upper one along its edges, the axis with the
// longest way first. Each step adds its edge's change in ink times the way along that axis, so
// four nodes suffice for a pixel instead of eight.
void throughTable(const std::uint8_t* rgb, std::uint8_t* cmyk, std::size_t width)
{
    struct AXIS {
        int way, stride;
    };
    const auto order = [](AXIS& longer, AXIS& shorter) {  // without a branch
        // All ones if the two must change places, otherwise 0. Masked with it, the exclusive-or
        // differences either swap both fields or leave them alone.
        const int exchange = -(longer.way < shorter.way);
        const int way = (longer.way ^ shorter.way) & exchange, stride = (longer.stride ^ shorter.stride) & exchange;
        longer = {longer.way ^ way, longer.stride ^ stride};
        shorter = {shorter.way ^ way, shorter.stride ^ stride};
    };
    const auto load = [](const std::int16_t* node) { return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(node)); };
    for (const std::uint8_t* const end = rgb + width * 3; rgb < end; rgb += 3, cmyk += 4) {
        // Strides count 16-bit values, four to a node, so a step in blue is 4 and a step in red
        // 4356.
        AXIS axes[] = {{ways[rgb[0]], POINTS * POINTS * 4}, {ways[rgb[1]], POINTS * 4}, {ways[rgb[2]], 4}};
        // Three compare-and-exchange steps sort the three axes, longest way first. Ways of 2048,
        // 8192 and 0 for red, green and blue make the path go green, red, blue. Axes with way 0
        // come last, so nodes past the table's edge cannot affect the sum.
        order(axes[0], axes[1]);
        order(axes[1], axes[2]);
        order(axes[0], axes[1]);
        const std::int16_t* node = nodes[(cells[rgb[0]] * POINTS + cells[rgb[1]]) * POINTS + cells[rgb[2]]];
        __m128i corner = load(node), sum = corner;
        for (const AXIS& axis : axes) {
            const __m128i next = load(node += axis.stride);
            // The multiplication returns the rounded product divided by 32768, so the way acts as
            // a fraction. The differences lie within 32640 either side of 0 and fit 16 bits.
            sum = _mm_add_epi16(
                sum, _mm_mulhrs_epi16(_mm_sub_epi16(next, corner), _mm_set1_epi16(static_cast<short>(axis.way))));
            corner = next;
        }
        // Rounds from 128ths to whole steps: 32640 + 64 shifted by 7 is 255. The packing below
        // also clamps to 0 to 255.
        sum = _mm_srai_epi16(_mm_add_epi16(sum, _mm_set1_epi16(64)), 7);
        _mm_storeu_si32(cmyk, _mm_packus_epi16(sum, sum));
    }
}

// Pixels to four planes of bits.
void screen(const std::uint8_t* cmyk, std::size_t y, std::uint8_t* bits, std::size_t width)
{
    // Within each half of the register, gathers the four pixels of one ink into four neighbouring
    // bytes, last pixel first. The mask puts byte 0 into bit 0, so this reversal brings the
    // leftmost pixel to the highest bit.
    const __m256i turn = _mm256_setr_epi8(12, 8, 4, 0, 13, 9, 5, 1, 14, 10, 6, 2, 15, 11, 7, 3, 12, 8, 4, 0, 13, 9, 5,
                                          1, 14, 10, 6, 2, 15, 11, 7, 3);
    // Joins the two halves so that each ink has eight bytes in a row, pixels 7 to 0. One mask then
    // holds a byte for each ink.
    const __m256i order = _mm256_setr_epi32(4, 0, 5, 1, 6, 2, 7, 3);
    // The four masks hold four inks for each of four groups of eight pixels. This turns them into
    // four groups for each ink, so planes[k] is 32 pixels of ink k.
    const __m128i transpose = _mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15);
    const std::uint8_t* const row = thresholds[y % CELLS];
    for (std::size_t x = 0; x < width; x += 32) {
        int masks[4];
        for (std::size_t j = 0; j < 4; ++j) {
            const __m256i ink = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(cmyk + x * 4 + j * 32));
            // x is a multiple of 32, so x % CELLS is at most 96 and the last load ends at byte
            // 512, just at the end of the row.
            const __m256i threshold =
                _mm256_loadu_si256(reinterpret_cast<const __m256i*>(row + x % CELLS * 4 + j * 32));
            // The larger of the two equals the ink exactly where ink >= threshold. AVX2 can
            // compare bytes for greater only as signed numbers, hence the detour.
            const __m256i dots = _mm256_cmpeq_epi8(_mm256_max_epu8(ink, threshold), ink);
            masks[j] = _mm256_movemask_epi8(_mm256_permutevar8x32_epi32(_mm256_shuffle_epi8(dots, turn), order));
        }
        std::uint32_t planes[4];
        _mm_storeu_si128(reinterpret_cast<__m128i*>(planes),
                         _mm_shuffle_epi8(_mm_setr_epi32(masks[0], masks[1], masks[2], masks[3]), transpose));
        for (std::size_t k = 0; k < 4; ++k) std::memcpy(bits + k * (width / 8) + x / 8, planes + k, 4);
    }
}

// PackBits, runs from three equal bytes on.
std::size_t pack(const std::uint8_t* from, std::size_t length, std::uint8_t* to)
{
    const std::uint8_t *const end = from + length, *literals = from;
    const std::uint8_t* const begin = to;
    const auto flush = [&](const std::uint8_t* until) {
        while (literals < until) {
            // A count byte of 0 to 127 stands for 1 to 128 literal bytes, so longer stretches are
            // split.
            const std::size_t count = std::min<std::size_t>(until - literals, 128);
            *to++ = static_cast<std::uint8_t>(count - 1);
            std::memcpy(to, literals, count);
            to += count, literals += count;
        }
    };
    while (from + 2 < end) {
        // The load at offset 2 reads up to from + 34; nearer the end the bytes are compared
        // singly.
        if (from + 34 <= end) {  // the next place where three bytes are equal
            const auto load = [&](int offset) {
                return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from + offset));
            };
            const __m256i second = load(1);
            // Bit i is set if the bytes i, i + 1 and i + 2 are equal, so the lowest set bit is the
            // start of the next run.
            const unsigned equal = static_cast<unsigned>(_mm256_movemask_epi8(
                _mm256_and_si256(_mm256_cmpeq_epi8(load(0), second), _mm256_cmpeq_epi8(second, load(2)))));
            if (!equal) {
                from += 32;
                continue;
            }
            from += __builtin_ctz(equal);
        } else if (from[0] != from[1] || from[1] != from[2]) {
            ++from;
            continue;
        }
        flush(from);
        const std::uint8_t value = *from;
        const std::uint8_t* run = from + 3;
        while (run + 32 <= end) {
            const unsigned other = ~static_cast<unsigned>(
                _mm256_movemask_epi8(_mm256_cmpeq_epi8(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(run)),
                                                       _mm256_set1_epi8(static_cast<char>(value)))));
            if (other) {
                run += __builtin_ctz(other);
                break;
            }
            run += 32;
        }
        while (run < end && *run == value) ++run;
        std::size_t left = run - from;
        // A repeat record of 2 to 128 bytes has the count byte 257 - count: 128 gives 129 and 2
        // gives 255. A run of 129 leaves one byte over, which goes to the literals that follow.
        while (left > 1) {
            const std::size_t count = std::min<std::size_t>(left, 128);
            *to++ = static_cast<std::uint8_t>(257 - count);
            *to++ = value;
            left -= count;
        }
        literals = run - left;
        from = run;
    }
    flush(end);
    return to - begin;
}

}  // namespace

double runRod(const std::string& tiff, const std::string& rgb_profile, const std::string& cmyk_profile,
              const std::string& output, unsigned threads, RODCOLOURS colours)
{
    // The clock starts before the profiles are opened, so the transform, the tables and the start
    // of the threads all count.
    const auto start = std::chrono::steady_clock::now();
    std::uint32_t width = 0, height = 0, rows = 0;
    TIFF* const page = TIFFOpen(tiff.c_str(), "r");
    TIFFGetField(page, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(page, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetField(page, TIFFTAG_ROWSPERSTRIP, &rows);
    TIFFClose(page);
    const cmsHPROFILE from = cmsOpenProfileFromFile(rgb_profile.c_str(), "r"),
                      to = cmsOpenProfileFromFile(cmyk_profile.c_str(), "r");
    const bool own_table = colours == RODCOLOURS::OWN_TABLE;
    const cmsHTRANSFORM transform =
        own_table ? cmsCreateTransform(from, TYPE_RGB_16, to, TYPE_CMYK_16, INTENT_RELATIVE_COLORIMETRIC, 0)
                  : cmsCreateTransform(from, TYPE_RGB_8, to, TYPE_CMYK_8, INTENT_RELATIVE_COLORIMETRIC, 0);
    if (own_table) makeTable(transform);
    makeThresholds();
    std::FILE* const file = std::fopen(output.c_str(), "wb");

    std::mutex mutex;
    std::condition_variable turn;
    // Both are touched only under the mutex: `next` is the strip to hand out, `written` the number
    // of strips already in the file.
    std::uint32_t next = 0, written = 0;
    const auto work = [&] {
        // Each thread opens the file for itself, since a TIFF handle keeps state between calls.
        // The m turns memory mapping off.
        TIFF* const strips = TIFFOpen(tiff.c_str(), "rm");
        // The packed buffer must hold a strip in which nothing repeats. At width 8640 a line has
        // 4320 bytes of planes, 36 count bytes and 12 header bytes; width / 200 + 64 leaves 107
        // for the last two.
        std::vector<std::uint8_t> rgb(std::size_t{width} * 3 * rows), cmyk(width * 4), bits(width / 2 + 64),
            packed(std::size_t{rows} * (width / 2 + width / 200 + 64));
        for (;;) {
            std::unique_lock lock(mutex);
            const std::uint32_t strip = next++;
            lock.unlock();
            if (strip * rows >= height) break;
            TIFFReadEncodedStrip(strips, strip, rgb.data(), -1);
            std::uint8_t* end = packed.data();
            // The last strip may have fewer rows than the others, hence the limit at the page's
            // height.
            for (std::uint32_t y = strip * rows; y < std::min(height, (strip + 1) * rows); ++y) {
                const std::uint8_t* const line = rgb.data() + std::size_t{y - strip * rows} * width * 3;
                if (own_table) throughTable(line, cmyk.data(), width);
                else cmsDoTransform(transform, line, cmyk.data(), width);
                screen(cmyk.data(), y, bits.data(), width);
                for (unsigned k = 0; k < 4; ++k) {
                    const std::size_t length = pack(bits.data() + k * (width / 8), width / 8, end + 3);
                    // Plane number, then the packed length with its low byte first: 1090 is stored
                    // as 66, 4.
                    end[0] = static_cast<std::uint8_t>(k), end[1] = static_cast<std::uint8_t>(length),
                    end[2] = static_cast<std::uint8_t>(length >> 8);
                    end += length + 3;
                }
            }
            lock.lock();
            // Numbers are handed out without gaps and each strip on the page gets written, so
            // every turn comes.
            turn.wait(lock, [&] { return written == strip; });
            std::fwrite(packed.data(), 1, static_cast<std::size_t>(end - packed.data()), file);
            ++written;
            // The waiting threads wait for different numbers; waking just one could wake one whose
            // turn has not come.
            turn.notify_all();
        }
        TIFFClose(strips);
    };
    std::vector<std::thread> workers;
    for (unsigned i = 0; i < threads; ++i) workers.emplace_back(work);
    // The workers use the file, the transform and this function's locals by reference, so they
    // must end before anything is closed.
    for (std::thread& worker : workers) worker.join();
    std::fclose(file);
    cmsDeleteTransform(transform);
    cmsCloseProfile(from);
    cmsCloseProfile(to);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}
