/*
 * Adds up how much ink the lines of a page carry, plate by plate, and writes the result into the
 * job. Lines are first brought to their look on paper; then either contone samples are summed or,
 * for 1-bit lines when the profile gave dots, the pixels of each code weighted by their tone. The
 * sums are kept as pixels of full coverage, so those of several objects can be added together.
 * Only colours turns them into grams, which the update functions store as a page of the job.
 */
#include "kxlib/raster/inkusage.h"

#include "kxlib/colour/paper_profile.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/on_paper.h"
#include "kxlib/raster/screening.h"

#include <algorithm>

namespace {

// Pixels of full scale that the samples of a plane add up to.
double sumOf(const SCANLINEBUF& line, unsigned plane)
{
    const std::uint8_t* const samples = line.plane(plane);
    if (line.bits == 1) return static_cast<double>(kxKernels.countBits(samples, line.bytes_per_plane_line()));
    if (line.bits == 16)
        return static_cast<double>(kxKernels.sumWords(reinterpret_cast<const std::uint16_t*>(samples), line.width)) /
               65535;
    return static_cast<double>(kxKernels.sumBytes(samples, line.width)) / 255;
}

// Counts the pixels that have all bits of a set, for each set that adds bits from `next` on to `set`. `common` marks
// those of `set`.
void countSets(const std::uint8_t* planes, std::size_t bytes, unsigned bits, unsigned next, unsigned set,
               const std::uint8_t* common, double* pixels)
{
    // Each depth below the first has its own scratch row, since the caller's marks are still
    // needed for its next bits.
    SCRATCH scratch;
    std::uint8_t* __restrict const both = common ? scratch.bytes(bytes) : nullptr;
    for (unsigned bit = next; bit < bits; ++bit) {
        const std::uint8_t* marked = planes + bit * bytes;
        if (common) {
            for (std::size_t x = 0; x < bytes; ++x) both[x] = common[x] & marked[x];
            marked = both;
        }
        const std::uint64_t count = kxKernels.countBits(marked, bytes);
        pixels[set | 1U << bit] = static_cast<double>(count);
        // No pixel with these bits means none with more, and inkOf has already set those entries
        // to 0.
        if (count && bit + 1 < bits) countSets(planes, bytes, bits, bit + 1, set | 1U << bit, marked, pixels);
    }
}

}  // namespace

double INKUSAGE::PLATE::inkOf(const std::uint8_t* planes, std::size_t bytes) const
{
    const unsigned sets = 1U << bits;
    double pixels[kx_most_levels];
    std::fill_n(pixels, sets, 0.0);
    countSets(planes, bytes, bits, 0, 0, nullptr, pixels);
    // Counts of 10 for code 1, 6 for code 2 and 4 for code 3 include one another; taking the
    // larger sets away leaves 6, 2 and 4. Entry 0 gets no count of its own, and the sum skips
    // level 0.
    for (unsigned bit = 1; bit < sets; bit *= 2)  // now those that have no other bits: the pixels of that code
        for (unsigned set = 0; set < sets; ++set)
            if (!(set & bit)) pixels[set] -= pixels[set | bit];
    double ink = 0;
    for (std::size_t level = 1; level < codes.size(); ++level) ink += tones[level] * pixels[codes[level]];
    return ink;
}

INKUSAGE::INKUSAGE(std::vector<CMYKCOLOUR> plates, const PAPERPROFILE* screened)
    : colours_(std::move(plates)), full_(colours_.size())
{
    if (!screened) return;
    // A band without dots is left out; if others remain, the plates no longer match the colours
    // and add refuses screened lines.
    for (const PAPERPROFILEBAND& band : screened->bands)
        if (const auto dots = GeneratePixelThresholdsAndDensities(band))
            plates_.push_back({band.bits, dots->patterns, dots->densities});
}

int INKUSAGE::add(const SCANLINEBUF& lines)
{
    SCRATCH scratch;
    const SCANLINEBUF block = onPaper(lines, scratch);
    const bool screened = !plates_.empty() && block.bits == 1;
    unsigned planes = screened ? 0 : static_cast<unsigned>(colours_.size());
    if (screened)
        for (const PLATE& plate : plates_) planes += plate.bits;
    // Checked before anything is added, so refused lines leave the sums as they were. Four
    // screened plates of 2 bits need 8 planes.
    if (planes != scanlinebufColours(block) || (screened && plates_.size() != colours_.size())) {
        KXLOG(LOG_LEVEL_ERROR, "%u planes on a line of %zu colours", scanlinebufColours(block), colours_.size());
        return -1;
    }
    for (unsigned y = 0; y < block.lines; ++y) {
        const SCANLINEBUF line = block.line(y);
        for (unsigned i = 0, first = 0; i < colours_.size(); ++i) {
            if (screened) {
                full_[i] += plates_[i].inkOf(line.plane(first), line.bytes_per_plane_line());
                first += plates_[i].bits;
            } else {
                // Where fill is set, the empty value is full scale, and the ink is what the
                // samples lack of it.
                full_[i] += line.fill ? line.width - sumOf(line, i) : sumOf(line, i);
            }
        }
    }
    return 0;
}

void INKUSAGE::add(const INKUSAGE& other)
{
    for (std::size_t i = 0; i < std::min(full_.size(), other.full_.size()); ++i) full_[i] += other.full_[i];
}

std::vector<CMYKCOLOUR> INKUSAGE::colours(double x_resolution, double y_resolution) const
{
    constexpr double square_metres = 0.0254 * 0.0254, grams = 10;
    std::vector<CMYKCOLOUR> result = colours_;
    // At 600 x 600 this is 360000; as many pixels of full coverage give about 0.00645 g. Without a
    // resolution the ink is 0 instead of a division by zero.
    const double pixels = x_resolution > 0 && y_resolution > 0 ? x_resolution * y_resolution : 0;  // a square inch
    for (std::size_t i = 0; i < result.size(); ++i)
        result[i].ink_usage = pixels > 0 ? full_[i] / pixels * square_metres * grams : 0;
    return result;
}

int updateInkUsageOfPagetypeForKXJOB(KXJOB& job, const INKUSAGE& usage, RIPJOBPAGETYPE type, unsigned width,
                                     unsigned height, double x_resolution, double y_resolution)
{
    RIPJOBPAGE page{.width = width,
                    .height = height,
                    .x_resolution = x_resolution,
                    .y_resolution = y_resolution,
                    .type = type,
                    .colours = usage.colours(x_resolution, y_resolution)};
    if (RIPJOBPAGE* const old = KXFindRipJobPageOfType(job.output_pages, type)) *old = std::move(page);
    else job.output_pages.push_back(std::move(page));
    return 0;
}

int updateInkUsagePageForKXJOB(KXJOB& job, const INKUSAGE& usage, unsigned width, unsigned height, double x_resolution,
                               double y_resolution)
{
    // The two types are kept apart, so the ink of imaging doesn't replace that of rendering.
    return updateInkUsageOfPagetypeForKXJOB(job, usage, job.queue == QUEUE_IMAGE ? PAGE_IMAGED_INK : PAGE_RENDERED_INK,
                                            width, height, x_resolution, y_resolution);
}
