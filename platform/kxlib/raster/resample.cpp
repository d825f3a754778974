/*
 * Scales pictures line by line, first down and then across. put adds a source line, weighted, to
 * the sums of the output rows it touches; get filters the oldest row across once its last source
 * line is in; pull runs both from a reader and skips lines that no output needs. Source lines must
 * come in ascending order, and rows leave in order too. Bytes without alpha to multiply are summed
 * in whole numbers by kxKernels, the rest in floats from 0 to 1.
 */
#include "kxlib/raster/resample.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace {

// The largest sample, 255 or 65535. The cast is needed because ~ works on an int and gives -1.
template <class Sample> constexpr float full = static_cast<Sample>(~Sample{0});

template <class Sample> void add(const Sample* __restrict from, float* __restrict sums, std::size_t count, float weight)
{
    for (std::size_t x = 0; x < count; ++x) sums[x] += weight * from[x];
}
template <class Sample>
void addWithAlpha(const Sample* __restrict from, const Sample* __restrict alpha, float* __restrict sums,
                  std::size_t count, float weight)
{
    for (std::size_t x = 0; x < count; ++x) sums[x] += weight * from[x] * alpha[x];
}

// Planes follow each other, alpha last. Colours are multiplied by alpha before summing, or the
// hidden colour of transparent pixels would show in their neighbours; filter divides it out again.
template <class Sample> void addLine(const SCANLINEBUF& line, bool with_alpha, float* sums, float weight)
{
    const std::size_t width = line.width, colours = scanlinebufColours(line);
    const Sample* samples = reinterpret_cast<const Sample*>(line.pixels);
    weight /= full<Sample>;
    if (!with_alpha) {
        add(samples, sums, width * line.channels, weight);
        return;
    }
    // Two samples are multiplied, so the full value is divided out twice: 200 at alpha 128 adds
    // 200 * 128 / 255 / 255 = 0.394 times the weight.
    for (std::size_t i = 0; i < colours; ++i)
        addWithAlpha(samples + i * width, samples + colours * width, sums + i * width, width, weight / full<Sample>);
    add(samples + colours * width, sums + colours * width, width, weight);
}

template <class Sample> void store(const float* __restrict from, Sample* __restrict to, unsigned width)
{
    // Adding a half rounds to the nearest. The upper limit catches sums slightly above 1 from
    // rounded weights; below 0 they can't get, as no weight is negative.
    for (unsigned x = 0; x < width; ++x)
        to[x] = static_cast<Sample>(
            std::min(static_cast<int>(from[x] * full<Sample> + 0.5F), static_cast<int>(full<Sample>)));
}

// Taps 0: `most` of them.
template <unsigned Taps>
void weigh(const float* sums, const unsigned* first, const float* weights, unsigned most, unsigned step,
           float* __restrict to, unsigned width)
{
    // The weights of one output lie `step` apart, though fewer may be used. A fixed number of taps
    // lets the compiler unroll the inner loop.
    for (unsigned x = 0; x < width; ++x, weights += step) {
        float sum = 0;
        for (unsigned i = 0; i < (Taps ? Taps : most); ++i) sum += sums[first[x] + i] * weights[i];
        to[x] = sum;
    }
}

// The stretch of the source, in samples from its edge, that an output covers.
struct STRETCH {
    double low, high;
    bool narrow;  // no wider than a sample: `low` is its centre, counted from the first sample's centre
};
STRETCH stretchOf(unsigned output, unsigned source, unsigned target, double blur)
{
    // From 2 samples to 4, output 1 has its centre at 1.5 * 0.5 = 0.75. A blur wider than the
    // scale widens the stretch.
    const double scale = double(source) / target, centre = (output + 0.5) * scale, width = std::max(scale, blur);
    // The clamp repeats the edge: outputs beyond the outermost centres get the outermost sample.
    if (width <= 1) return {.low = std::clamp(centre - 0.5, 0.0, source - 1.0), .narrow = true};
    return {.low = std::max(0.0, centre - width / 2), .high = std::min<double>(source, centre + width / 2)};
}

bool needsPremultiplying(const SCANLINEBUF& line)
{
    return scanlinebufHaveAlpha(line) && !(line.flags & SCANLINE_PREMULTIPLIED);
}

}  // namespace

// The result doesn't fall as `output` grows; put and the search in needs rely on that.
unsigned RESAMPLER::AXIS::firstOf(unsigned output) const
{
    if (single) return std::min(source - 1, static_cast<unsigned>((output + 0.5) * (double(source) / target)));
    return static_cast<unsigned>(stretchOf(output, source, target, blur).low);
}

void RESAMPLER::AXIS::spanOf(unsigned output, SPAN& span) const
{
    const auto [low, high, narrow] = stretchOf(output, source, target, blur);
    span.first = firstOf(output);
    span.weights.clear();
    if (single) {
        span.weights.push_back(1);
    } else if (narrow) {  // between the two nearest centres
        // With 2 samples to 4, output 1 has low 0.25, so the weights are 0.75 and 0.25. At the
        // last sample `second` is 0, and no tap goes past the edge.
        const float second = static_cast<float>(low - span.first);
        span.weights.push_back(1 - second);
        if (second > 0) span.weights.push_back(second);
    } else {  // by the area that the output covers
        // Rounding can leave a sliver of one more sample, which would cost a tap and make the row
        // wait for another line. The first weight is kept however small, or the others would move
        // against span.first.
        const double negligible = std::min(1e-6 * (high - low), 0.5);
        for (unsigned x = span.first; x < source && x < high; ++x) {
            const double part = std::min(x + 1.0, high) - std::max<double>(x, low);
            if (part > negligible || span.weights.empty())
                span.weights.push_back(static_cast<float>(part / (high - low)));
        }
    }
    // The same weights in 256ths. The running sum is rounded, not each weight, so the parts still
    // add up to 256: three thirds give 85, 86 and 85, not 85 each.
    span.parts.clear();
    double sum = 0;
    for (const float weight : span.weights) {
        const long before = std::lround(sum * 256);
        sum += weight;
        span.parts.push_back(static_cast<std::int16_t>(std::lround(sum * 256) - before));
    }
}

RESAMPLER::COLUMNS::COLUMNS(const AXIS& axis) : first(axis.target)
{
    SPAN span;
    for (unsigned x = 0; x < axis.target; ++x) {
        axis.spanOf(x, span);
        most = std::max(most, static_cast<unsigned>(span.weights.size()));
    }
    // The table has one stride for all outputs, hence the first pass for the largest span. Nine
    // weights take 16 places, and the unused ones stay 0, so they add nothing.
    if (most > taps) taps = (most + 7) / 8 * 8;
    weights.resize(std::size_t{axis.target} * taps);
    parts.resize(weights.size());
    for (unsigned x = 0; x < axis.target; ++x) {
        axis.spanOf(x, span);
        first[x] = span.first;
        std::ranges::copy(span.weights, &weights[std::size_t{x} * taps]);
        std::ranges::copy(span.parts, &parts[std::size_t{x} * taps]);
    }
}

// `quick` picks single lines down the picture; across, pixels are still weighed.
RESAMPLER::RESAMPLER(const SETUP& setup)
    : setup_(setup),
      columns_({setup.source_width, setup.width, setup.blur, false}), rows_{setup.source_height, setup.height,
                                                                            setup.blur, setup.quick},
      whole_numbers_(setup.format.bits == 8 && !needsPremultiplying(setup.format))
{
}

std::unique_ptr<RESAMPLER> resampleInit(const RESAMPLER::SETUP& setup)
{
    // Each line of the source is held once for every line that is made from it.
    constexpr std::uint64_t most_held = 1 << 20;  // pixels
    // Zero sizes are caught before the division. A picture 10000 wide going from 10 lines to 2000
    // would hold 10000 * 200 pixels, and is refused.
    if (!setup.source_width || !setup.source_height || !setup.width || !setup.height || !setup.format.channels ||
        std::uint64_t{setup.source_width} * setup.height / setup.source_height > most_held) {
        KXLOG(LOG_LEVEL_ERROR,
              "Cannot scale a picture of %u x %u pixels to %u x %u: its resolutions across and down are too far apart",
              setup.source_width, setup.source_height, setup.width, setup.height);
        return nullptr;
    }
    return std::make_unique<RESAMPLER>(setup);
}

bool RESAMPLER::needs(unsigned line) const
{
    if (!setup_.quick) return line < setup_.source_height;
    return std::ranges::binary_search(std::views::iota(0u, setup_.height), line, {},
                                      [this](unsigned row) { return rows_.firstOf(row); });
}

int RESAMPLER::put(const SCANLINEBUF& line, unsigned number)
{
    // Gaps are allowed, since quick scaling skips lines, but going back is not.
    if (line.width != setup_.source_width || line.channels != setup_.format.channels || number < next_in_) return -1;
    next_in_ = number + 1;
    for (; begun_ < setup_.height && rows_.firstOf(begun_) <= number; ++begun_) {
        ROW row;
        if (!spare_.empty()) {
            row = std::move(spare_.back());
            spare_.pop_back();
        }
        rows_.spanOf(begun_, row.span);
        // The places after the last plane are for filters that read past its end with padded taps.
        const std::size_t sums = std::size_t{line.width} * line.channels + columns_.taps + KXWEIGHTS::spare;
        // Whole sums keep what a reused row left, as its first tap sets them instead of adding.
        // Floats are only added to, so they start at 0.
        if (whole_numbers_) row.whole_sums.resize(sums);
        else row.sums.assign(sums, 0);
        waiting_.push_back(std::move(row));
    }
    SCRATCH scratch;
    SCANLINEBUF source = line.line(0);
    if (line.bits == 1 || (line.bits == 16 && whole_numbers_)) {
        source.bits = 8;
        source.pixels = scratch.bytes(source.bytes_per_line());
        scanlinebufCopy(source, line, number);
    }
    for (ROW& row : waiting_) {
        // Not negative, because a row begins no earlier than its first line. Finished rows that
        // nobody has fetched are passed over.
        const unsigned tap = number - row.span.first;
        if (tap >= row.span.weights.size()) continue;
        if (whole_numbers_)
            (tap ? kxKernels.addWeighted : kxKernels.setWeighted)(source.pixels, row.span.parts[tap],
                                                                  row.whole_sums.data(), source.bytes_per_line());
        else
            (source.bits == 16 ? addLine<std::uint16_t> : addLine<std::uint8_t>)(source, needsPremultiplying(source),
                                                                                 row.sums.data(),
                                                                                 row.span.weights[tap]);
    }
    return 0;
}

void RESAMPLER::filter(const ROW& row, SCANLINEBUF& result) const
{
    SCRATCH scratch;
    const unsigned width = result.width, channels = result.channels;
    const std::size_t source_width = setup_.source_width;
    if (whole_numbers_) {
        for (unsigned channel = 0; channel < channels; ++channel)
            kxKernels.weigh(&row.whole_sums[channel * source_width],
                            {columns_.taps, columns_.first.data(), columns_.parts.data()}, result.plane(channel),
                            width);
        return;
    }
    // All planes are kept as floats until the end, because the colours need the alpha plane, which
    // comes last.
    float* const line = reinterpret_cast<float*>(scratch.bytes(std::size_t{width} * channels * sizeof(float)));
    for (std::size_t channel = 0; channel < channels; ++channel)
        (columns_.most == 2 ? weigh<2> : weigh<0>)(&row.sums[channel * source_width], columns_.first.data(),
                                                   columns_.weights.data(), columns_.most, columns_.taps,
                                                   line + channel * width, width);
    if (needsPremultiplying(result)) {
        const float* opaque = line + std::size_t{channels - 1} * width;
        const float fill = result.fill ? 1 : 0;
        for (unsigned channel = 0; channel + 1 < channels; ++channel)
            for (unsigned x = 0; x < width; ++x) {
                float& sample = line[std::size_t{channel} * width + x];
                // Undoes the multiplication. Almost transparent pixels get the fill instead of a
                // division by nearly 0; the limit lies below the smallest 16-bit alpha, 1 / 65535.
                sample = opaque[x] > 1e-5F ? std::min(sample / opaque[x], 1.0F) : fill;
            }
    }
    result.bits == 16 ? store(line, reinterpret_cast<std::uint16_t*>(result.pixels), width * channels)
                      : store(line, result.pixels, width * channels);
}

bool RESAMPLER::get(SCANLINEBUF& out)
{
    if (waiting_.empty()) return false;
    if (const SPAN& span = waiting_.front().span; next_in_ < span.first + span.weights.size()) return false;

    SCRATCH scratch;
    SCANLINEBUF result = setup_.format;
    result.width = setup_.width;
    result.lines = 1;
    const bool direct =
        out.bits == result.bits && out.width == result.width && out.channels == result.channels && out.bits != 1;
    // One-bit output is filtered in 8 bits, and scanlinebufCopy then brings it to the format of
    // `out`.
    if (result.bits == 1) result.bits = 8;
    result.pixels = direct ? out.pixels : scratch.bytes(result.bytes_per_line());
    filter(waiting_.front(), result);
    if (!direct) scanlinebufCopy(out, result, next_out_);

    // The row's buffers go back to put, which saves allocating them for each line.
    spare_.push_back(std::move(waiting_.front()));
    waiting_.erase(waiting_.begin());
    ++next_out_;
    return true;
}

// Tries get before reading, as one source line may serve several outputs. A reader's error is
// passed on; -1 also comes when the source has ended and no row is left.
int RESAMPLER::pull(SCANLINEBUF& out, const READLINE& read)
{
    SCRATCH scratch;
    SCANLINEBUF own = setup_.format;
    own.width = setup_.source_width;
    own.lines = 1;
    own.pixels = scratch.bytes(own.bytes_per_line());
    while (!get(out)) {
        while (next_in_ < setup_.source_height && !needs(next_in_)) ++next_in_;
        if (next_in_ >= setup_.source_height) return -1;
        // A fresh copy for each line, so that changes the reader makes to its fields don't last.
        SCANLINEBUF line = own;
        if (const int result = read(line, next_in_); result != 0) return result;
        if (put(line, next_in_) != 0) return -1;
    }
    return 0;
}

int resampleGetNextScanline(RESAMPLER& resampler, SCANLINEBUF& out, const READLINE& read)
{
    return resampler.pull(out, read);
}
