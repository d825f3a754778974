/*
 * Checks the grids, their kernels and the cache by what they give back. Random lines go through
 * each available kernel and are compared with the plain one, an identity table has to return its
 * input, and counters in the callbacks show when a table or a cached thing is made anew. The
 * helpers at the top supply a function to tabulate and a repeatable line of pixels.
 */
#include "kxlib/colour/cache.h"
#include "kxlib/colour/grid.h"
#include "kxlib/colour/interpolate.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>

namespace {

// Any smooth function of the inputs that differs from output to output.
int mix(const std::uint16_t* from, std::uint16_t* to, unsigned pixels, unsigned inputs, unsigned outputs)
{
    for (unsigned x = 0; x < pixels; ++x)
        for (unsigned k = 0; k < outputs; ++k) {
            // A weighted mean of squares, so it stays within 16 bits, and odd outputs are turned
            // round. One input of 32768 gives 16384 for output 0 and 49151 for output 1.
            std::uint64_t sum = 0, all = 0;
            for (unsigned i = 0; i < inputs; ++i) {
                const std::uint64_t value = from[i * pixels + x], weight = (i * 7 + k * 5) % 11 + 1;
                sum += weight * (value * value / 65535);
                all += weight;
            }
            to[k * pixels + x] = static_cast<std::uint16_t>(k % 2 ? 65535 - sum / all : sum / all);
        }
    return 0;
}

std::vector<std::uint8_t> lineOf(unsigned inputs, unsigned bits, unsigned width)
{
    // The seed depends only on the arguments, so a failure can be repeated.
    std::mt19937 random(inputs * 100 + bits);
    std::vector<std::uint8_t> line(std::size_t{inputs} * width * bits / 8);
    // About one byte in six is forced to 0 or 255, to meet the ends of the range more often.
    for (auto& byte : line) byte = static_cast<std::uint8_t>(random() % 6 ? random() : random() % 2 * 255);
    const std::size_t plane = line.size() / inputs;  // and long runs of one colour, as on a page
    // The run starts at an even byte, so that 16-bit samples in it are all alike. With 8 bits and
    // 1003 pixels it covers 250 to 751, and seven blocks from 256 on take the shortcut for
    // repeats.
    for (unsigned i = 0; i < inputs; ++i)
        for (std::size_t x = plane / 4 & ~1u; x < plane * 3 / 4; ++x)
            line[i * plane + x] = static_cast<std::uint8_t>(200 + i);
    return line;
}

}  // namespace

TEST(ContentCache, letsGoWhatNobodyHasUsedSinceTheLastCall)
{
    struct THING {
        std::size_t bytes;
    };
    CONTENTCACHE<THING> cache(1000);
    unsigned made = 0;
    const auto get = [&](const char* name) {
        return cache.get(name, [&] {
            ++made;
            return std::make_shared<const THING>(THING{100});
        });
    };
    // Keeping the pointer is what makes this thing count as in use during the calls below.
    const auto in_use = get("in use");
    get("old");
    get("older than the rest");
    get("old");
    cache.releaseIdle(200);
    // Four requests for three names: the second one for the old thing was answered from the cache.
    EXPECT_EQ(made, 3u);
    get("new");
    cache.releaseIdle(200);  // of four things two may stay
    for (const char* name : {"in use", "new"}) get(name);
    // Neither the thing still held nor the one just asked for was made again, so both survived.
    // The next two requests raise the count to 6, which shows that the idle ones were dropped.
    EXPECT_EQ(made, 4u);
    for (const char* name : {"old", "older than the rest"}) get(name);
    EXPECT_EQ(made, 6u);
}

TEST(Grid, allKernelsGiveTheSameBytes)
{
    for (const unsigned inputs : {1u, 2u, 3u, 4u, 5u, 7u, 10u})
        for (const unsigned outputs : {1u, 3u, 4u, 7u, 18u})
            for (const unsigned bits : {8u, 16u}) {
                // Linear inputs are tried only with 16 bits, more than four inputs and an odd
                // number of outputs; at least three inputs are left to be sorted.
                const unsigned linear = bits == 16 && inputs > 4 && outputs % 2 ? std::min(inputs - 3, mostLinear) : 0;
                // The number of points falls as inputs are added, because the nodes grow with its
                // power: 33 points make 35937 nodes for three inputs, 3 points 59049 for ten.
                const unsigned points = fittingPoints(inputs, outputs,
                                                      inputs < 4   ? 33
                                                      : inputs < 6 ? 9
                                                                   : 3),
                               width = 1003, sample = bits / 8;
                const auto grid = makeGrid(
                    inputs, outputs, points, bits,
                    [&](const auto* from, auto* to, unsigned pixels) { return mix(from, to, pixels, inputs, outputs); },
                    linear);
                ASSERT_TRUE(grid);
                const auto from = lineOf(inputs, bits, width);
                std::vector<std::uint8_t> expected(std::size_t{outputs} * width * sample);
                (bits == 8 ? gridPlain.line8 : gridPlain.line16)(*grid, from.data(), width * sample, expected.data(),
                                                                 width * sample, width);
                for (const GRIDKERNELS& kernels : gridKernels()) {
                    // One byte more than the answer needs; if it changes, a kernel has written
                    // past its last plane.
                    std::vector<std::uint8_t> answer(expected.size() + 1, 0xaa);
                    (bits == 8 ? kernels.line8 : kernels.line16)(*grid, from.data(), width * sample, answer.data(),
                                                                 width * sample, width);
                    EXPECT_EQ(std::memcmp(answer.data(), expected.data(), expected.size()), 0)
                        << kernels.name << ' ' << inputs << " to " << outputs << ", " << bits << " bits";
                    EXPECT_EQ(answer.back(), 0xaa) << kernels.name;
                }
            }
}

TEST(Grid, lookingUpGivesTheSameBytes)
{
    std::vector<std::uint8_t> table(256), from(1000);
    // As 7 is odd, all 256 entries differ, so a wrong index can't give the right byte by chance.
    for (unsigned i = 0; i < 256; ++i) table[i] = static_cast<std::uint8_t>(i * 7 + 3);
    for (unsigned i = 0; i < from.size(); ++i) from[i] = static_cast<std::uint8_t>(i * i);
    // The counts lie around the 64 bytes of a vector, with none at all and a long line with a
    // rest. Bytes from count on have to stay unchanged.
    for (const GRIDKERNELS& kernels : gridKernels())
        for (const std::size_t count : {0u, 1u, 63u, 64u, 65u, 999u}) {
            auto line = from;
            kernels.look_up(line.data(), line.data(), count, table.data());
            for (std::size_t i = 0; i < line.size(); ++i)
                ASSERT_EQ(line[i], i < count ? table[from[i]] : from[i])
                    << kernels.name << ", " << i << " of " << count;
        }
}

TEST(Grid, anIdentityGivesEveryValueBack)
{
    for (const unsigned points : {2u, 3u, 9u, 17u, 33u, 49u, 256u}) {
        const auto table = TableInterpolatorInit(
            2, 2, points, 8,
            [](const void* from, void* to, unsigned pixels) {
                std::memcpy(to, from, pixels * 2);
                return 0;
            },
            "identity", 0);
        ASSERT_TRUE(table);
        std::vector<std::uint8_t> from(2 * 65536);
        // The low byte of i goes to the first plane and the high byte to the second, so the line
        // contains each pair of byte values exactly once.
        for (unsigned i = 0; i < 65536; ++i)
            from[i] = static_cast<std::uint8_t>(i), from[65536 + i] = static_cast<std::uint8_t>(i >> 8);
        auto line = from;
        EXPECT_EQ(TableInterpolatorConvertRect(*table, line.data(), 65536, line.data(), 65536, 65536), 0);  // in place
        EXPECT_EQ(line, from) << points;
    }
}

TEST(Grid, tablesStayWithinTheirLimit)
{
    // The last column is what has to come back. Three inputs get the 49 they ask for, eight get 7
    // instead of 9, sixteen get 0. More asked for can mean fewer: four inputs get 33 for 33 but 17
    // for 255.
    const struct {
        unsigned inputs, outputs, asked, points;
    } cases[] = {{3, 4, 49, 49}, {4, 4, 33, 33}, {6, 8, 9, 9},   {8, 8, 9, 7},
                 {10, 10, 9, 4}, {12, 12, 9, 3}, {16, 16, 9, 0}, {4, 4, 255, 17}};
    for (const auto& c : cases) {
        EXPECT_EQ(fittingPoints(c.inputs, c.outputs, c.asked), c.points) << c.inputs;
    }
}

TEST(Grid, tablesAreMadeAgainWhenTheirContentChanges)
{
    std::atomic<int> made = 0;
    const auto ask = [&](const char* key, std::uint64_t content, int result) {
        // Counts the calls of this request alone; the answer says whether the callback ran at all.
        made = 0;
        const auto table = TableInterpolatorInit(
            1, 1, 2, 8,
            [&](const void*, void* to, unsigned pixels) {
                ++made;
                std::memset(to, 0, pixels);
                return result;
            },
            key, content);
        // A result other than 0 from the callback has to leave the caller without a table.
        EXPECT_EQ(!table, result != 0);
        return made > 0;
    };
    // A failure isn't remembered, so the same request calls again. Once it succeeds, the third
    // request is served without a call, until the content or the key differs.
    EXPECT_TRUE(ask("a", 1, -1));
    EXPECT_TRUE(ask("a", 1, 0));
    EXPECT_FALSE(ask("a", 1, 0));
    EXPECT_TRUE(ask("a", 2, 0));
    EXPECT_TRUE(ask("b", 1, 0));
}
