#include "kxlib/raster/inkusage.h"

#include "kxlib/colour/paper_profile.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/raster/screening.h"

#include <algorithm>
#include <array>

static void both(const std::uint8_t* one, const std::uint8_t* other, std::uint8_t* to, std::size_t bytes)
{
    for (std::size_t x = 0; x < bytes; ++x) to[x] = one[x] & other[x];
}

INKUSAGE::INKUSAGE(std::vector<CMYKCOLOUR> plates, const PAPERPROFILE* screened) : colours_(std::move(plates)), full_(colours_.size())
{
    if (!screened) return;
    for (const PAPERPROFILEBAND& band : screened->bands)
        if (const auto dots = GeneratePixelThresholdsAndDensities(band)) plates_.push_back({band.bits, dots->patterns, dots->densities});
}

int INKUSAGE::add(const SCANLINEBUF& block)
{
    const bool screened = !plates_.empty() && block.bits == 1;
    unsigned planes = screened ? 0 : static_cast<unsigned>(colours_.size());
    if (screened)
        for (const PLATE& plate : plates_) planes += plate.bits;
    if (planes != scanlinebufColours(block) || (screened && plates_.size() != colours_.size())) {
        KXLOG(LOG_LEVEL_ERROR, "%u planes on a line of %zu colours", scanlinebufColours(block), colours_.size());
        return -1;
    }
    SCRATCH scratch;
    const std::size_t bytes = block.bytes_per_plane_line();
    std::uint8_t* const dots = scratch.bytes(bytes);
    for (unsigned y = 0; y < block.lines; ++y) {
        const SCANLINEBUF line = block.line(y);
        unsigned first = 0;
        for (std::size_t i = 0; i < colours_.size(); ++i) {
            if (!screened) {
                const std::uint8_t* samples = line.plane(static_cast<unsigned>(i));
                const double sum = line.bits == 1    ? static_cast<double>(kxKernels.countBits(samples, bytes))
                                   : line.bits == 16 ? static_cast<double>(kxKernels.sumWords(reinterpret_cast<const std::uint16_t*>(samples), line.width)) / 65535
                                                     : static_cast<double>(kxKernels.sumBytes(samples, line.width)) / 255;
                full_[i] += line.fill ? line.width - sum : sum;
                continue;
            }
            const PLATE& plate = plates_[i];
            // Pixels that have all bits of a set, then those that have no others.
            const unsigned sets = 1U << plate.bits;
            std::array<double, kx_most_levels> pixels;
            pixels[0] = 0;
            for (unsigned set = 1; set < sets; ++set) {
                const std::uint8_t* common = nullptr;
                for (unsigned bit = 0; bit < plate.bits; ++bit) {
                    if (!(set >> bit & 1)) continue;
                    const std::uint8_t* const plane = line.plane(first + bit);
                    if (common) both(common, plane, dots, bytes);
                    common = common ? dots : plane;
                }
                pixels[set] = static_cast<double>(kxKernels.countBits(common, bytes));
            }
            for (unsigned bit = 1; bit < sets; bit *= 2)
                for (unsigned set = 0; set < sets; ++set)
                    if (!(set & bit)) pixels[set] -= pixels[set | bit];
            for (std::size_t level = 1; level < plate.codes.size(); ++level) full_[i] += plate.tones[level] * pixels[plate.codes[level] & (sets - 1)];
            first += plate.bits;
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
    const double pixels = x_resolution > 0 && y_resolution > 0 ? x_resolution * y_resolution : 0;        // a square inch
    for (std::size_t i = 0; i < result.size(); ++i) result[i].ink_usage = pixels > 0 ? full_[i] / pixels * square_metres * grams : 0;
    return result;
}

int updateInkUsageOfPagetypeForKXJOB(KXJOB& job, const INKUSAGE& usage, RIPJOBPAGETYPE type, unsigned width, unsigned height, double x_resolution, double y_resolution)
{
    RIPJOBPAGE page{.width = width, .height = height, .x_resolution = x_resolution, .y_resolution = y_resolution, .type = type,
                    .colours = usage.colours(x_resolution, y_resolution)};
    const auto old = std::find_if(job.output_pages.begin(), job.output_pages.end(), [&](const RIPJOBPAGE& each) { return each.type == type; });
    if (old != job.output_pages.end()) *old = std::move(page);
    else job.output_pages.push_back(std::move(page));
    return 0;
}

int updateInkUsagePageForKXJOB(KXJOB& job, const INKUSAGE& usage, unsigned width, unsigned height, double x_resolution, double y_resolution)
{
    return updateInkUsageOfPagetypeForKXJOB(job, usage, job.queue == QUEUE_IMAGE ? PAGE_IMAGED_INK : PAGE_RENDERED_INK, width, height, x_resolution, y_resolution);
}
