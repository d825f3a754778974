#include "kxlib/raster/resample.h"

#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cmath>

namespace {

template <class Sample> constexpr float full = static_cast<Sample>(~Sample{0});

template <class Sample> void add(const Sample* __restrict from, float* __restrict sums, std::size_t count, float weight)
{
    for (std::size_t x = 0; x < count; ++x) sums[x] += weight * from[x];
}
template <class Sample> void addWithAlpha(const Sample* __restrict from, const Sample* __restrict alpha, float* __restrict sums, std::size_t count, float weight)
{
    for (std::size_t x = 0; x < count; ++x) sums[x] += weight * from[x] * alpha[x];
}

template <class Sample> void addLine(const SCANLINEBUF& line, bool with_alpha, float* sums, float weight)
{
    const std::size_t width = line.width, colours = scanlinebufColours(line);
    const Sample* samples = reinterpret_cast<const Sample*>(line.pixels);
    weight /= full<Sample>;
    if (!with_alpha) {
        add(samples, sums, width * line.channels, weight);
        return;
    }
    for (std::size_t i = 0; i < colours; ++i) addWithAlpha(samples + i * width, samples + colours * width, sums + i * width, width, weight / full<Sample>);
    add(samples + colours * width, sums + colours * width, width, weight);
}

template <class Sample> void store(const float* __restrict from, Sample* __restrict to, unsigned width)
{
    for (unsigned x = 0; x < width; ++x) to[x] = static_cast<Sample>(std::min(std::max(from[x], 0.0F) * full<Sample> + 0.5F, full<Sample>));
}

} // namespace

RESAMPLER::FILTER::FILTER(unsigned source, unsigned target, double blur, bool single) : outputs(target)
{
    const double scale = double(source) / target;
    const double width = std::max(scale, blur);
    for (unsigned i = 0; i < target; ++i) {
        const double centre = (i + 0.5) * scale;
        SHARE& share = outputs[i];
        if (single) {
            share = {std::min(source - 1, static_cast<unsigned>(centre)), {1}};
        } else if (width > 1) {                        // the area that the output covers
            const double low = std::max(0.0, centre - width / 2), high = std::min<double>(source, centre + width / 2);
            share.first = static_cast<unsigned>(low);
            for (unsigned x = share.first; x < source && x < high; ++x) {
                const double part = std::min(x + 1.0, high) - std::max<double>(x, low);
                if (part > 1e-6 * width || share.weights.empty()) share.weights.push_back(static_cast<float>(part / (high - low)));
            }
        } else {                                       // between the two nearest centres
            const double place = std::clamp(centre - 0.5, 0.0, source - 1.0);
            share.first = static_cast<unsigned>(place);
            const float second = static_cast<float>(place - share.first);
            share.weights = second > 0 ? std::vector<float>{1 - second, second} : std::vector<float>{1};
        }
        double sum = 0;
        for (const float weight : share.weights) {
            const long before = std::lround(sum * 256);
            share.parts.push_back(static_cast<std::int16_t>(std::lround(std::min(1.0, sum += weight) * 256) - before));
        }
    }
}

RESAMPLER::RESAMPLER(const SETUP& setup)
    : setup_(setup), columns_(setup.source_width, setup.width, setup.blur, false), rows_(setup.source_height, setup.height, setup.blur, setup.quick)
{
    if (setup.format.bits != 8 || (scanlinebufHaveAlpha(setup.format) && !(setup.format.flags & 0x100))) return;
    std::size_t most = 1;
    for (const FILTER::SHARE& share : columns_.outputs) most = std::max(most, share.parts.size());
    taps_ = most <= 4 ? 4 : static_cast<unsigned>((most + 7) / 8 * 8);
    weights_.resize(columns_.outputs.size() * taps_);
    for (std::size_t x = 0; x < columns_.outputs.size(); ++x) {
        firsts_.push_back(columns_.outputs[x].first);
        std::copy(columns_.outputs[x].parts.begin(), columns_.outputs[x].parts.end(), weights_.begin() + static_cast<std::ptrdiff_t>(x * taps_));
    }
}

std::unique_ptr<RESAMPLER> resampleInit(const RESAMPLER::SETUP& setup)
{
    if (!setup.source_width || !setup.source_height || !setup.width || !setup.height || !setup.format.channels) return nullptr;
    return std::make_unique<RESAMPLER>(setup);
}

bool RESAMPLER::needs(unsigned line) const
{
    if (!setup_.quick) return line < setup_.source_height;
    const auto found = std::lower_bound(rows_.outputs.begin(), rows_.outputs.end(), line, [](const FILTER::SHARE& share, unsigned wanted) { return share.first < wanted; });
    return found != rows_.outputs.end() && found->first == line;
}

int RESAMPLER::put(const SCANLINEBUF& line, unsigned number)
{
    if (line.width != setup_.source_width || line.channels != setup_.format.channels || number < next_in_) return -1;
    next_in_ = number + 1;
    for (; begun_ < rows_.outputs.size() && rows_.outputs[begun_].first <= number; ++begun_) {
        ROW row;
        if (!spare_.empty()) {
            row = std::move(spare_.back());
            spare_.pop_back();
        }
        row.number = begun_;
        const std::size_t samples = std::size_t{line.width} * line.channels;
        if (taps_) row.whole_sums.resize(samples + taps_ + KXWEIGHTS::spare);
        else row.sums.assign(samples, 0);
        waiting_.push_back(std::move(row));
    }
    SCRATCH scratch;
    SCANLINEBUF source = line.line(0);
    if (line.bits == 1 || (line.bits == 16 && taps_)) {
        source.bits = 8;
        source.pixels = scratch.bytes(source.bytes_per_line());
        scanlinebufCopy(source, line, number);
    }
    const bool with_alpha = scanlinebufHaveAlpha(source) && !(source.flags & 0x100);
    for (ROW& row : waiting_) {
        const FILTER::SHARE& share = rows_.outputs[row.number];
        if (number < share.first || number - share.first >= share.weights.size()) continue;
        if (taps_) {
            const auto part = static_cast<std::uint16_t>(share.parts[number - share.first]);
            (number == share.first ? kxKernels.setWeighted : kxKernels.addWeighted)(source.pixels, part, row.whole_sums.data(), source.bytes_per_line());
            continue;
        }
        const float weight = share.weights[number - share.first];
        source.bits == 16 ? addLine<std::uint16_t>(source, with_alpha, row.sums.data(), weight) : addLine<std::uint8_t>(source, with_alpha, row.sums.data(), weight);
    }
    return 0;
}

void RESAMPLER::filter(const ROW& row, SCANLINEBUF& result) const
{
    SCRATCH scratch;
    const unsigned width = result.width, channels = result.channels;
    if (taps_) {
        for (unsigned channel = 0; channel < channels; ++channel)
            kxKernels.weigh(row.whole_sums.data() + std::size_t{channel} * setup_.source_width, {taps_, firsts_.data(), weights_.data()}, result.plane(channel), width);
        return;
    }
    float* const line = reinterpret_cast<float*>(scratch.bytes(std::size_t{width} * channels * sizeof(float)));
    for (unsigned channel = 0; channel < channels; ++channel) {
        const float* from = row.sums.data() + std::size_t{channel} * setup_.source_width;
        float* to = line + std::size_t{channel} * width;
        for (unsigned x = 0; x < width; ++x) {
            const FILTER::SHARE& share = columns_.outputs[x];
            const float *sample = from + share.first, *weight = share.weights.data();
            float sum = 0;
            for (std::size_t i = 0; i < share.weights.size(); ++i) sum += sample[i] * weight[i];
            to[x] = sum;
        }
    }
    if (scanlinebufHaveAlpha(result) && !(result.flags & 0x100)) {
        const float* opaque = line + std::size_t{channels - 1} * width;
        const float fill = result.fill ? 1 : 0;
        for (unsigned channel = 0; channel + 1 < channels; ++channel)
            for (unsigned x = 0; x < width; ++x) {
                float& sample = line[std::size_t{channel} * width + x];
                sample = opaque[x] > 1e-5F ? sample / opaque[x] : fill;
            }
    }
    result.bits == 16 ? store(line, reinterpret_cast<std::uint16_t*>(result.pixels), width * channels) : store(line, result.pixels, width * channels);
}

bool RESAMPLER::get(SCANLINEBUF& out)
{
    if (waiting_.empty()) return false;
    const FILTER::SHARE& lines = rows_.outputs[next_out_];
    if (next_in_ < lines.first + lines.weights.size()) return false;

    SCRATCH scratch;
    SCANLINEBUF result = setup_.format;
    result.width = setup_.width;
    result.lines = 1;
    const bool direct = out.bits == result.bits && out.width == result.width && out.channels == result.channels && out.bits != 1;
    if (result.bits == 1) result.bits = 8;
    result.pixels = direct ? out.pixels : scratch.bytes(result.bytes_per_line());
    filter(waiting_.front(), result);
    if (!direct) scanlinebufCopy(out, result, next_out_);

    spare_.push_back(std::move(waiting_.front()));
    waiting_.erase(waiting_.begin());
    ++next_out_;
    return true;
}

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
        SCANLINEBUF line = own;
        if (const int result = read(line, next_in_); result != 0) return result;
        if (put(line, next_in_) != 0) return -1;
    }
    return 0;
}

int resampleGetNextScanline(RESAMPLER& resampler, SCANLINEBUF& out, const READLINE& read) { return resampler.pull(out, read); }
