/*
 * Builds tables of nodes from a sampler's answers and picks the loops that run lines through them.
 * fittingPoints finds a grid size that keeps within the byte limit; makeGrid lays out the axes,
 * has the sampler fill the nodes in parallel blocks and gives out a table that is only read from
 * then on. One cache for the whole process keeps tables by key. The kernels are chosen once from
 * what the processor supports, so convertLine only decides between 8 and 16 bits. Points must lie
 * between 2 and 256, because place divides by one less than their number and stores positions in
 * bytes.
 */
#include "kxlib/colour/grid.h"

#include "kxlib/colour/cache.h"
#include "kxlib/system/idle_memory.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <sys/mman.h>

namespace {

unsigned groupsOf(unsigned outputs) { return (outputs + 3) / 4; }

// A double, because 256 points over 16 inputs make 2^128 nodes, which would overflow a 64-bit
// integer before the limit could be checked.
double bytesOf(unsigned inputs, unsigned outputs, unsigned points)
{
    return std::pow(points, inputs) * groupsOf(outputs) * 8;
}

// Fresh pages read as zeros and take no memory before they are written, so what lies behind the nodes costs nothing.
std::shared_ptr<std::int16_t> pages(std::size_t bytes)
{
    void* const memory =
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    // Only a hint, so the result can be ignored: a refusal costs speed, not correctness.
    if (bytes > std::size_t{1} << 20) madvise(memory, bytes, MADV_HUGEPAGE);
    return {static_cast<std::int16_t*>(memory), [bytes](std::int16_t* nodes) { munmap(nodes, bytes); }};
}

void place(GRID& grid)
{
    grid.positions.resize(grid.points);
    for (unsigned i = 0; i < grid.points; ++i)
        grid.positions[i] = static_cast<std::uint8_t>((i * 255 + (grid.points - 1) / 2) / (grid.points - 1));
    unsigned cell = 0, narrowest = 255;
    for (unsigned i = 1; i < grid.points; ++i)
        narrowest = std::min<unsigned>(narrowest, grid.positions[i] - grid.positions[i - 1]);
    // Ends at the largest shift whose scale for the narrowest cell still fits 16 bits. With 17
    // points that cell is 15 wide: 2^27 / 3855 = 34816 fits, 2^28 / 3855 = 69633 doesn't, so the
    // shift is 13.
    while (grid.scale_shift < 17 && (2u << (weightBits16 + grid.scale_shift)) / (narrowest * 257) < 65535)
        ++grid.scale_shift;
    for (unsigned v = 0; v < 256; ++v) {
        // One step is enough, as neighbouring positions differ by at least one.
        if (cell + 1 < grid.points && v == grid.positions[cell + 1]) ++cell;
        const unsigned start = grid.positions[cell],
                       width = cell + 1 < grid.points ? grid.positions[cell + 1] - start : 1;
        // Rounds 4096 * (v - start) / width: 4 values into a cell of 16 give (2048 + 1) / 2 =
        // 1024. v stays below the next position, so the result stays below 4096 and fits 12 bits.
        const unsigned part = ((v - start) * 8192 / width + 1) / 2;
        grid.cells[v] = static_cast<std::uint8_t>(cell);
        grid.high[v] = static_cast<std::uint8_t>(part >> 4);
        grid.low[v] = static_cast<std::uint8_t>(part << 4);
        grid.ways[v] = cell << 16 | part;
        grid.starts[cell] = static_cast<std::uint16_t>(start * 257);
        grid.scales[cell] = static_cast<std::uint16_t>(
            cell + 1 < grid.points ? (1u << (weightBits16 + grid.scale_shift)) / (width * 257) : 0);
    }
}

}  // namespace

unsigned fittingPoints(unsigned inputs, unsigned outputs, unsigned points)
{
    if (inputs < 1 || inputs > 16 || outputs < 1 || points < 2) return 0;
    points = std::min(points, 256u);
    // Six inputs, three outputs and 33 points: 33 is too many, 17 needs 193 million bytes and is
    // over the limit too, 9 needs 4.3 million and is taken.
    for (const unsigned fewer : {points, 17u, 9u, 7u, 5u, 4u, 3u})
        if (fewer <= points && bytesOf(inputs, outputs, fewer) <= gridLimit) return fewer;
    return 0;
}

std::shared_ptr<const GRID> makeGrid(unsigned inputs, unsigned outputs, unsigned points, unsigned bits,
                                     const SAMPLER& sampler, unsigned linear)
{
    const auto grid = std::make_shared<GRID>();
    grid->inputs = inputs;
    grid->outputs = outputs;
    grid->points = points;
    grid->bits = bits;
    grid->groups = groupsOf(outputs);
    grid->linear = linear;
    place(*grid);

    std::size_t count = 1, behind = 16;  // words: one load takes so many
    const unsigned words = grid->groups * 4;
    // The last input varies fastest: 3 inputs, 3 outputs and 17 points give strides of 1156, 68
    // and 4 words. A walk from the very last node can go one stride further along each axis, hence
    // their sum in `behind`.
    for (unsigned axis = inputs; axis-- > 0; count *= points) {
        grid->strides[axis] = static_cast<std::uint32_t>(count * words);
        behind += grid->strides[axis];
    }
    grid->bytes = count * words * sizeof(std::int16_t);
    const auto nodes = pages(grid->bytes + behind * sizeof(std::int16_t));

    constexpr std::size_t block = 2048;
    std::atomic<bool> failed = false;
    // Each block writes only its own nodes, so no lock is needed, but the sampler has to stand
    // calls from several threads at once. After a failure the other threads stop before their next
    // block.
    KXParallelFor((count + block - 1) / block, 1, [&](std::size_t first_block, std::size_t end_block) {
        std::vector<std::uint16_t> from(block * inputs), to(block * outputs);
        for (std::size_t first = first_block * block; first < std::min(count, end_block * block) && !failed;
             first += block) {
            const std::size_t here = std::min(block, count - first);
            // Takes the node's number apart with the last axis first, matching the strides. Planes
            // lie `here` apart, not `block`, so a short last block stays packed.
            for (std::size_t i = 0; i < here; ++i)
                for (std::size_t axis = inputs, rest = first + i; axis-- > 0; rest /= points)
                    from[axis * here + i] = static_cast<std::uint16_t>(grid->positions[rest % points] * 257);
            if (sampler(from.data(), to.data(), static_cast<unsigned>(here)) != 0) {
                failed = true;
                break;
            }
            for (unsigned output = 0; output < outputs; ++output)
                for (std::size_t i = 0; i < here; ++i) {
                    // Both forms fit a signed word. At 8 bits 65535 becomes 32640, which is 255 *
                    // 128, and the added 128 rounds to the nearest.
                    const unsigned value = to[output * here + i];
                    nodes.get()[(first + i) * words + output] =
                        static_cast<std::int16_t>(bits == 16 ? int(value) - 32768 : int((value * 128 + 128) / 257));
                }
        }
    });
    if (failed) return nullptr;
    grid->nodes = nodes.get();
    grid->memory = nodes;
    return grid;
}

static CONTENTCACHE<GRID>& grids()
{
    static CONTENTCACHE<GRID> cache(2 * gridLimit);
    return cache;
}

std::shared_ptr<const GRID> cachedGrid(const std::string& key, const std::function<std::shared_ptr<const GRID>()>& make)
{
    return grids().get(key, make);
}

void KXReleaseIdleTables()
{
    constexpr std::size_t usual_set = 32 << 20;  // bytes of the tables that most page set-ups need
    grids().releaseIdle(usual_set);
}

std::span<const GRIDKERNELS> gridKernels()
{
    // The plain kernels are always added, so the list is never empty. It holds copies, so filling
    // in look_up leaves the constants alone.
    static const std::vector<GRIDKERNELS> usable = [] {
        std::vector<GRIDKERNELS> list;
#ifdef __x86_64__
        if (__builtin_cpu_supports("avx512vbmi") && __builtin_cpu_supports("avx512vnni") &&
            __builtin_cpu_supports("avx512vl") && __builtin_cpu_supports("avx512bw"))
            list.push_back(gridAvx512);
        if (__builtin_cpu_supports("avx2")) list.push_back(gridAvx2);
#endif
        list.push_back(gridPlain);
        for (GRIDKERNELS& kernels : list)
            if (!kernels.look_up) kernels.look_up = gridPlain.look_up;
        return list;
    }();
    return usable;
}

const GRIDKERNELS& fastestKernels()
{
    static const GRIDKERNELS& fastest = gridKernels().front();
    return fastest;
}

void convertLine(const GRID& grid, const void* from, std::size_t from_plane, void* to, std::size_t to_plane,
                 unsigned width)
{
    const GRIDKERNELS& fastest = fastestKernels();
    (grid.bits == 16 ? fastest.line16 : fastest.line8)(grid, from, from_plane, to, to_plane, width);
}
