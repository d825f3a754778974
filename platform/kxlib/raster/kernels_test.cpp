/*
 * Checks the raster kernels in three ways: against short rows worked out by hand, by converting
 * random rows there and back, and by running faster forms beside the plain ones on the same input.
 * The comparisons go from KX_AVX2 up to what kxProcessor() reports, so a lesser machine compares
 * less, or nothing. Output buffers there are prefilled and longer than needed, which makes a write
 * past the end show up as a difference. The random generators have fixed seeds, so the same build
 * meets the same data on each run.
 */
#include "kxlib/raster/kernels.h"

#include "kxlib/raster/kernel_table.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

namespace {

using BYTES = std::vector<std::uint8_t>;

BYTES packed(const BYTES& row)
{
    // The worst case is a row without repeats: one extra byte for every 128 literal ones, and one
    // for the rest. The buffer is then cut to the size the kernel returns.
    BYTES to(row.size() + row.size() / 128 + 1);
    to.resize(KXPackbits_Compress(row.data(), to.data(), row.size()));
    return to;
}
BYTES unpacked(const BYTES& from)
{
    BYTES row;
    for (std::size_t i = 0; i < from.size();) {
        // The code byte is signed. From 0 up it announces code + 1 literal bytes, below 0 it
        // repeats the next byte 1 - code times: 0xFE is -2 and gives three copies.
        const int code = static_cast<std::int8_t>(from[i++]);
        if (code >= 0) {
            row.insert(row.end(), from.begin() + static_cast<long>(i), from.begin() + static_cast<long>(i) + code + 1);
            i += static_cast<std::size_t>(code) + 1;
        } else {
            row.insert(row.end(), static_cast<std::size_t>(1 - code), from[i++]);
        }
    }
    return row;
}

}  // namespace

TEST(Kernels, samplesBecomeTheNearestOf255Steps)
{
    // The counter is wider than 16 bits, or it would wrap to 0 and never end the loop. As 65535 is
    // 255 * 257, a step is 257 wide: 128 still becomes 0, and 129 becomes 1.
    for (unsigned sample = 0; sample < 65536; ++sample)
        ASSERT_EQ(to8bit(static_cast<std::uint16_t>(sample)), (sample + 128) / 257) << sample;
}

TEST(Kernels, bitPlanesBecomePackedPixels)
{
    // Two planes of two bytes, the first plane holding the low bit of each pixel. The first bytes
    // 0x50 and 0x30 give the pixels 0 1 2 3, packed as 0x1B. The second bytes 0xC0 and 0x80 give 3
    // 1 0 0, or 0xD0.
    const BYTES planes2{0x50, 0xC0, 0x30, 0x80};
    BYTES pixels(4);
    bitShuffleLineToPixel2bpp(planes2.data(), pixels.data(), 2);
    EXPECT_EQ(pixels, (BYTES{0x1B, 0x00, 0xD0, 0x00}));

    const BYTES planes4{0x55, 0x33, 0x0F, 0x80};  // the pixels 8 1 2 3 4 5 6 7, less the 8's other bits
    bitShuffleLineToPixel4bpp(planes4.data(), pixels.data(), 1);
    EXPECT_EQ(pixels, (BYTES{0x81, 0x23, 0x45, 0x67}));
}

TEST(Kernels, packBitsRows)
{
    // Splitting {1, 2, 2, 3} at its pair would take six bytes, while one literal takes five. The
    // 130 sevens need two repeats, since 0x81 stands for 128 copies and 0xFF for the remaining
    // two.
    const struct {
        const char* what;
        BYTES row, expected;
    } cases[] = {
        {"nothing", {}, {}},
        {"a pair is a repeat when no literal is open", {1, 1, 2, 3}, {0xFF, 1, 1, 2, 3}},
        {"and a part of one that is", {1, 2, 2, 3}, {3, 1, 2, 2, 3}},
        {"three end it", {1, 2, 2, 2}, {0, 1, 0xFE, 2}},
        {"long runs", BYTES(130, 7), {0x81, 7, 0xFF, 7}},
    };
    for (const auto& c : cases) EXPECT_EQ(packed(c.row), c.expected) << c.what;

    std::mt19937 random(1);
    for (unsigned values : {1, 2, 3, 256})
        for (unsigned length = 0; length < 700; length += 1 + length / 9) {
            BYTES row(length);
            // About three bytes in eight are forced to zero, so that even rows of 256 values
            // contain some repeats.
            for (auto& byte : row) byte = static_cast<std::uint8_t>(random() % values * (random() % 8 < 5));
            ASSERT_EQ(unpacked(packed(row)), row) << values << " values, length " << length;
        }
}

TEST(Kernels, planesAndPixelsAndBack)
{
    std::mt19937 random(2);
    for (unsigned bits : {8, 16})
        for (unsigned count : {1, 2, 3, 4, 5, 8}) {
            // An odd width leaves a rest after whole vectors of any size, so the code for row ends
            // runs too.
            const unsigned width = 77, lines = 3, bytes = bits / 8;
            BYTES planes(std::size_t{width} * lines * count * bytes), pixels(planes.size()), back(planes.size());
            for (auto& byte : planes) byte = static_cast<std::uint8_t>(random());
            KX_interleavedLineToPixel(planes.data(), pixels.data(), width, lines, count, bits);
            // A line holds its planes one after another, so the second line starts after count *
            // width samples. With three 8-bit planes, byte 2 of this pixel is pixels[236] and
            // comes from planes[386].
            for (unsigned i = 0; i < count * bytes; ++i)  // the second pixel of the second line
                EXPECT_EQ(pixels[(width + 1) * count * bytes + i],
                          planes[((count + i / bytes) * width + 1) * bytes + i % bytes]);
            KX_pixelToInterleavedLine(pixels.data(), back.data(), width, lines, count, bits);
            EXPECT_EQ(back, planes) << count << " planes of " << bits << " bits";
        }
    // Two pixels in three planes: 1 2, then 3 4, then 5 6. The fourth byte of each pixel must come
    // out as 0.
    const BYTES rgb{1, 2, 3, 4, 5, 6};
    BYTES rgba(8);
    KX_interleavedLineToRGBA(rgb.data(), rgba.data(), 2, 1, 8);
    EXPECT_EQ(rgba, (BYTES{1, 3, 5, 0, 2, 4, 6, 0}));
}

TEST(Kernels, thresholds)
{
    // The three thresholds repeat along the row. A sample prints when it reaches its threshold, as
    // the third one does with 2 against 2, but 0 against 0 stays empty.
    const BYTES in{0, 1, 2, 3, 255, 2, 0, 9, 3, 4}, thresholds{0, 3, 2};  // an empty sample never prints
    // The fill of 0xAA makes sure that the six unused bits of the second byte are really cleared.
    BYTES out(2, 0xAA);
    thresholdLine(in.data(), out.data(), 10, thresholds.data(), 3);
    EXPECT_EQ(out, (BYTES{0b00111101, 0b11000000}));
}

// Each faster form gives the bytes of the plain one, at every length and without touching what lies around.
TEST(Kernels, fasterFormsGiveTheSameBytes)
{
    const KXKERNELS plain = kxKernelsFor(KX_PLAIN);
    std::mt19937 random(3);
    for (int processor = KX_AVX2; processor <= kxProcessor(); ++processor) {
        const KXKERNELS fast = kxKernelsFor(static_cast<KXPROCESSOR>(processor));
        // Every length up to 150 covers all the rests a 64-byte step can leave; beyond that,
        // samples are enough.
        for (std::size_t length = 0; length < 700; length += length < 150 ? 1 : 37) {
            const unsigned values = 1U << random() % 9;
            // The three extra bytes make up for the shifted start below, so 4 * length bytes can
            // be read from any of the four places.
            BYTES in(4 * length + 3);
            // Two times in three a byte repeats its neighbour, which gives the packing kernel runs
            // to find.
            for (std::size_t i = 0; i < in.size(); ++i)
                in[i] = random() % 3 && i ? in[i - 1] : static_cast<std::uint8_t>(random() % values);
            const std::uint8_t* from = in.data() + random() % 4;  // at odd places too
            const auto check = [&](const char* what, std::size_t size, auto run) {
                // The 64 bytes after the result must keep their fill in both buffers. A failed
                // assertion leaves just this lambda, so the kernels after it are still compared.
                BYTES a(size + 64, 0x5A), b = a;
                run(plain, a.data());
                run(fast, b.data());
                ASSERT_EQ(a, b) << what << ", length " << length << ", processor " << processor;
            };
            // Three levels in two planes have a form of their own in the AVX-512 kernel, while two
            // levels in four planes take the one with counts known at run time.
            for (KXTHRESHOLDS job : {KXTHRESHOLDS{},
                                     {.levels = 3, .planes = 2, .codes = {1, 2, 3}},
                                     {.levels = 2, .planes = 4, .codes = {8, 7}}}) {
                // The AVX-512 kernel moves on by 64 cells and wraps once, so shorter periods
                // aren't allowed.
                job.period = 64 + random() % 200;
                job.start = random() % job.period;
                BYTES cells;
                for (unsigned level = 0; level < job.levels; ++level)
                    for (unsigned x = 0; x < job.period + KXTHRESHOLDS::overlap; ++x)
                        cells.push_back(x < job.period ? static_cast<std::uint8_t>(random() % values)
                                                       : cells[cells.size() - job.period]);
                job.cells = cells.data();
                check("threshold", job.planes * ((length + 7) / 8), [&](const KXKERNELS& k, std::uint8_t* to) {
                    k.threshold(job, from, to, static_cast<unsigned>(length));
                });
            }
            check("packBits", length + length / 128 + 1, [&](const KXKERNELS& k, std::uint8_t* to) {
                const std::size_t size = k.packBits(from, to, length);
                ASSERT_LE(size, length + length / 128 + 1);
                // What a kernel leaves between its packed size and the upper bound doesn't count,
                // so it is overwritten before the comparison. The 64 bytes beyond the bound are
                // still checked.
                std::fill(to + size, to + length + length / 128 + 1, std::uint8_t{0x5A});
            });
            check("twoPlanes", 2 * length,
                  [&](const KXKERNELS& k, std::uint8_t* to) { k.twoPlanes(from, to, length); });
            check("fourPlanes", 4 * length,
                  [&](const KXKERNELS& k, std::uint8_t* to) { k.fourPlanes(in.data(), to, length); });
            check("threeToPixels", 3 * length,
                  [&](const KXKERNELS& k, std::uint8_t* to) { k.threeToPixels(from, to, length); });
            check("pixelsToThree", 3 * length,
                  [&](const KXKERNELS& k, std::uint8_t* to) { k.pixelsToThree(from, to, length); });
            check("pixelsToFour", 4 * length,
                  [&](const KXKERNELS& k, std::uint8_t* to) { k.pixelsToFour(from, to, length); });
            check("setWeighted", 2 * length, [&](const KXKERNELS& k, std::uint8_t* to) {
                k.setWeighted(from, 77, reinterpret_cast<std::uint16_t*>(to), length);
            });
            // The sums start from the fill, 0x5A5A in both buffers. Even a sample of 255 stays
            // within 16 bits: 23130 + 255 * 77 = 42765.
            check("addWeighted", 2 * length, [&](const KXKERNELS& k, std::uint8_t* to) {
                k.addWeighted(from, 77, reinterpret_cast<std::uint16_t*>(to), length);
            });
            // The AVX-512 kernel handles four taps itself and hands sixteen to the AVX2 one.
            for (const unsigned taps : {4, 16}) {
                // Starts advance by at most taps for each sample, so length * taps sums cover them
                // all. The spare ones are there for loads that reach past the last sum used.
                std::vector<std::uint16_t> sums(length * taps + KXWEIGHTS::spare);
                std::vector<unsigned> first(length);
                std::vector<std::int16_t> weights(taps * length);
                // The largest sum is 65280, or 255 * 256.
                for (auto& sum : sums) sum = static_cast<std::uint16_t>(random() % 65281);
                for (std::size_t i = 0; i < length; ++i) {
                    // Odd lengths always advance by the full number of taps, the widest spread a
                    // batch may have. Even ones advance at random, sometimes not at all.
                    first[i] = i ? first[i - 1] + (length % 2 ? taps : random() % (taps + 1)) : 0;
                    // Handing out 256 single units makes the weights of each sample add up to 256,
                    // which the AVX-512 kernel relies on when it undoes its shift.
                    for (int part = 0; part < 256; ++part) ++weights[taps * i + random() % taps];
                }
                check("weigh", length, [&](const KXKERNELS& k, std::uint8_t* to) {
                    k.weigh(sums.data(), {taps, first.data(), weights.data()}, to, length);
                });
            }
            check("halve", length,
                  [&](const KXKERNELS& k, std::uint8_t* to) { k.halve(from, from + 2 * length, to, length); });
            EXPECT_EQ(fast.countBits(from, length), plain.countBits(from, length));
            EXPECT_EQ(fast.sumBytes(from, length), plain.sumBytes(from, length));
            // Words are read from the start of the buffer, as the shifted start may be odd.
            const auto* words = reinterpret_cast<const std::uint16_t*>(in.data());
            EXPECT_EQ(fast.sumWords(words, length), plain.sumWords(words, length));
        }
    }
}

TEST(Kernels, diffusesAllLinesAsOneByOne)
{
    std::mt19937 random(4);
    std::vector<std::int16_t> tones(256), curved(256);
    // Squares give a bent curve that ends at 8128, while the straight one below is rounded and
    // ends at exactly 8192. Cases with an odd number of levels use the bent one.
    for (int i = 0; i < 256; ++i) curved[static_cast<std::size_t>(i)] = static_cast<std::int16_t>(i * i / 8);
    for (int i = 0; i < 256; ++i)
        tones[static_cast<std::size_t>(i)] = static_cast<std::int16_t>((i * 8192 + 127) / 255);
    // Each level has a tone, in rising order, and a code whose bits say which planes it prints in.
    // The second case prints both planes together with code 3.
    const struct {
        unsigned levels, planes;
        std::vector<std::int16_t> level_tones;
        BYTES codes;
    } cases[] = {{2, 1, {0, 8192}, {0, 1}},
                 {2, 2, {0, 8192}, {0, 3}},
                 {3, 2, {0, 3000, 8192}, {0, 1, 3}},
                 {4, 2, {0, 2000, 5000, 8192}, {0, 1, 2, 3}},
                 {7, 4, {0, 500, 1000, 2000, 3500, 6000, 8192}, {0, 1, 2, 4, 8, 9, 15}}};
    for (int processor = KX_AVX2; processor <= kxProcessor(); ++processor)
        for (const auto& c : cases)
            for (const unsigned width : {1, 2, 7, 16, 61, 300, 1000})
                for (const unsigned lines : {1, 3, 16}) {
                    const std::size_t plane = (width + 7) / 8;
                    BYTES in(width * lines), out[2];
                    // A new value comes about once in 50 pixels, and a quarter of these are plain
                    // 0 or 255, so long flat stretches and both ends of the scale occur.
                    for (std::size_t i = 0; i < in.size(); ++i)
                        in[i] = random() % 50 && i
                                    ? in[i - 1]
                                    : static_cast<std::uint8_t>(random() % 4 ? random() : random() % 2 * 255);
                    std::vector<std::int16_t> first(width + KXDIFFUSION::spare), errors[2];
                    for (unsigned x = 0; x < width; ++x) first[x] = static_cast<std::int16_t>(random() % 4000) - 2000;
                    // Both forms use this memory without clearing it in between, so the result
                    // must not depend on what it held before.
                    std::vector<std::uint16_t> work((width + KXDIFFUSION::spare) * c.planes);
                    // Form 0 is the plain kernel and form 1 the faster one. Both start from the
                    // same errors, since a run changes them.
                    for (int form = 0; form < 2; ++form) {
                        out[form].assign(plane * c.planes * lines + 8, 0x5A);
                        errors[form] = first;
                        KXDIFFUSION job{.width = width,
                                        .lines = lines,
                                        .backwards = lines == 3,
                                        .plane = plane,
                                        .noise = 3000,
                                        .tones = (c.levels % 2 ? curved : tones).data(),
                                        .levels = c.levels,
                                        .planes = c.planes,
                                        .errors = errors[form].data(),
                                        .work = work.data()};
                        std::copy(c.level_tones.begin(), c.level_tones.end(), job.level_tones);
                        std::copy(c.codes.begin(), c.codes.end(), job.codes);
                        for (unsigned i = 0; i < lines; ++i) {
                            job.in[i] = in.data() + i * width;
                            // The planes of one line lie next to each other, followed by those of
                            // the next line.
                            job.out[i] = out[form].data() + i * plane * c.planes;
                            job.seeds[i] = static_cast<std::uint16_t>(i * 777);
                        }
                        kxKernelsFor(form ? static_cast<KXPROCESSOR>(processor) : KX_PLAIN).diffuse(job);
                    }
                    ASSERT_EQ(out[0], out[1]) << c.levels << " levels, " << width << " x " << lines;
                    // The errors left behind must match as well, including the spare ones past the
                    // width.
                    ASSERT_EQ(errors[0], errors[1]) << c.levels << " levels, " << width << " x " << lines;
                }
}
