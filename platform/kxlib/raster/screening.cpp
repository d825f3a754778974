#include "kxlib/raster/screening.h"

#include "kxlib/colour/lut.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/raster/screen_matrix.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

// The dots of a plate: what each counts and its code, smallest first.
struct DOTS {
    std::vector<double> tones;  // ascending from 0
    std::vector<unsigned> codes;
    unsigned planes = 1;

    DOTS(const PAPERPROFILEBAND& band, bool on_or_off)
    {
        planes = on_or_off || band.bits >= 8 || band.bits == 0 ? 1U : band.bits;
        const unsigned levels =
            planes == 1 ? 2U : std::clamp<unsigned>(band.levels ? band.levels : 1U << planes, 2, 1U << planes);
        const bool given = !on_or_off && band.tone_values.size() == levels && band.dot_values.size() == levels &&
                           std::all_of(band.dot_values.begin(), band.dot_values.end(),
                                       [&](unsigned code) { return code >> planes == 0; });
        for (unsigned i = 0; i < levels; ++i) {
            const double tone = given ? std::clamp(band.tone_values[i], 0.0, 1.0) : double(i) / (levels - 1);
            tones.push_back(i ? std::max(tone, tones.back()) : 0);
            codes.push_back(given && i ? band.dot_values[i] : i);
        }
    }
    // The largest dot that counts no more than the tone; of equal ones the smallest.
    unsigned below(double tone) const
    {
        const auto above = std::upper_bound(tones.begin(), tones.end(), tone);
        return static_cast<unsigned>(std::lower_bound(tones.begin(), above, *(above - 1)) - tones.begin());
    }
    unsigned next(unsigned level) const  // the one that a tone above it mixes in
    {
        const auto above = std::upper_bound(tones.begin(), tones.end(), tones[level]);
        return above == tones.end() ? level : static_cast<unsigned>(above - tones.begin());
    }
};

double coverageOf(const PAPERPROFILEBAND& band)
{
    return band.maximum_coverage > 0 && band.maximum_coverage < 100 ? band.maximum_coverage / 100 : 1;
}

// Tone of each sample after the plate's curve and the band's coverage, 0 to 1.
std::array<double, 256> tonesOf(const SCREENREQUEST& request)
{
    const double coverage = coverageOf(request.band);
    KXDOTGAINCURVE curve = request.curve.value_or(KXDOTGAINCURVE{});
    const void* const table = curveTable(curve, request.bits);
    std::array<double, 256> tones{};
    for (unsigned i = 0; i < 256; ++i) {
        if (!table) tones[i] = i / 255.0;
        else if (request.bits == 16) tones[i] = static_cast<const u16*>(table)[i * 257] / 65535.0;
        else tones[i] = static_cast<const u8*>(table)[i] / 255.0;
        tones[i] *= coverage;
    }
    return tones;
}

// Brings the input to 8 bits and the dots to the caller's form.
class SCREEN : public SCREENINGOBJECT {
public:
    SCREEN(const SCREENREQUEST& request)
        : dots_(request.band, request.contone_output), width_(request.width), bits_(request.bits),
          contone_(request.contone_output)
    {
    }
    unsigned outputPlanes() const final { return contone_ ? 1 : dots_.planes; }
    void screen(const void* in, void* out, unsigned line) final { screenBlock(in, 0, out, 0, line, 1); }

    void screenBlock(const void* in, std::size_t from, void* out, std::size_t to, unsigned first, unsigned lines) final
    {
        constexpr unsigned most = KXDIFFUSION::most_lines;
        const u8* source = static_cast<const u8*>(in);
        u8* target = static_cast<u8*>(out);
        for (unsigned done = 0; done < lines; done += most) {
            SCRATCH scratch;
            const unsigned count = std::min(most, lines - done);
            const u8* samples[most];
            u8* bits[most];
            for (unsigned i = 0; i < count; ++i) {
                samples[i] = source + (done + i) * from;
                bits[i] = contone_ ? scratch.bytes(bytes()) : target + (done + i) * to;
                if (bits_ == 16)
                    samples[i] =
                        narrow(reinterpret_cast<const u16*>(samples[i]), scratch.bytes(width_), first + done + i);
            }
            dots(samples, bits, first + done, count);
            for (unsigned i = 0; i < count && contone_; ++i) {
                SCANLINEBUF line{.width = width_, .bits = bits_, .pixels = target + (done + i) * to};
                scanlinebufCopy(line, {.width = width_, .bits = 1, .pixels = bits[i]});
            }
        }
    }

protected:
    virtual void dots(const u8* const* in, u8* const* out, unsigned first, unsigned lines) = 0;  // at most 16 lines
    std::size_t bytes() const { return (std::size_t{width_} + 7) / 8; }

    const DOTS dots_;
    const unsigned width_;

private:
    // A tone between two of 8 bits becomes a mixture of both, so that gradients keep their fine steps. The factors are
    // parts of 65536 that spread any share evenly over the plane and fit no screen's period.
    const u8* narrow(const u16* __restrict wide, u8* __restrict to, unsigned line) const
    {
        const unsigned width = width_;
        u16 place = static_cast<u16>(line * 37345);
        for (unsigned x = 0; x < width; ++x, place = static_cast<u16>(place + 49471)) {
            const unsigned raised = wide[x] + (place * 257U >> 16);
            to[x] = static_cast<u8>((raised - (raised >> 8)) >> 8);  // by 257
        }
        return to;
    }
    const unsigned bits_;
    const bool contone_;
};

// For each threshold, how far a tone must be on its way from one level to the next before such a cell gets the larger
// dot. Between several sizes of dots the cells only give the order. With one size they decide how many dots a tone has,
// and may hold back for dots that grow on bare paper; the coverage then is the share of those dots that is printed.
std::array<double, 256> sharesOf(const SCREENMATRIX& matrix, std::size_t levels, double coverage)
{
    std::array<double, 256> dots{}, shares{};  // dots: cells up to a threshold
    for (const u8 threshold : matrix.cells) ++dots[threshold];
    std::partial_sum(dots.begin(), dots.end(), dots.begin());
    for (unsigned threshold = 1; threshold < 256; ++threshold) {
        const double middle = std::max(0.5, (dots[threshold - 1] + dots[threshold]) / 2);
        const auto tone = std::ranges::find_if(dots, [&](double count) { return count * coverage >= middle; });
        shares[threshold] =
            levels == 2 ? coverage * (double(tone - dots.begin()) - 0.5) / 255 : middle / double(matrix.cells.size());
    }
    return shares;
}

// For each level above paper a matrix of the samples that reach it: curve, coverage and dots are folded into the cells.
class THRESHOLDSCREEN final : public SCREEN {
public:
    THRESHOLDSCREEN(const SCREENREQUEST& request, const SCREENMATRIX& matrix)
        : SCREEN(request), place_{matrix.width, matrix.height, matrix.shift, {}}
    {
        std::array<double, 256> tones = tonesOf(request);
        if (!std::is_sorted(tones.begin(), tones.end())) {  // such a curve can't be folded in
            curve_.emplace();
            for (unsigned i = 0; i < 256; ++i) {
                (*curve_)[i] = static_cast<u8>(std::lround(tones[i] * 255));
                tones[i] = i / 255.0;
            }
        }
        // above[level][threshold]: the last sample that does not reach the level there.
        const std::size_t levels = dots_.tones.size();
        const std::array<double, 256> shares = sharesOf(matrix, levels, coverageOf(request.band));
        std::vector<std::array<u8, 256>> above(levels);
        for (auto& row : above) row.fill(255);
        for (unsigned sample = 255; sample > 0; --sample) {
            const unsigned low = dots_.below(tones[sample]), high = dots_.next(low);
            const double share =
                high == low ? 0 : (tones[sample] - dots_.tones[low]) / (dots_.tones[high] - dots_.tones[low]);
            for (unsigned threshold = 1; threshold < 256; ++threshold) {
                const unsigned level = share >= shares[threshold] ? high : low;
                for (unsigned reached = 1; reached <= level; ++reached)
                    above[reached][threshold] = static_cast<u8>(sample - 1);
            }
        }
        job_.levels = static_cast<unsigned>(levels) - 1;
        job_.planes = dots_.planes;
        job_.period = (KXTHRESHOLDS::overlap + matrix.width - 1) / matrix.width * matrix.width;
        std::copy(dots_.codes.begin() + 1, dots_.codes.end(), job_.codes);
        const std::size_t row = job_.period + KXTHRESHOLDS::overlap;
        cells_.resize(row * job_.levels * matrix.height);
        u8* to = cells_.data();
        for (auto from = matrix.cells.begin(); from != matrix.cells.end(); from += matrix.width)
            for (std::size_t level = 1; level < levels; ++level, to += row) {
                std::transform(from, from + matrix.width, to,
                               [&](u8 cell) { return above[level][std::max<u8>(cell, 1)]; });
                for (std::size_t x = matrix.width; x < row; ++x) to[x] = to[x - matrix.width];
            }
    }
    bool pure() const override { return true; }

private:
    void dots(const u8* const* in, u8* const* out, unsigned first, unsigned lines) override
    {
        for (unsigned i = 0; i < lines; ++i) dotsOf(in[i], out[i], first + i);
    }
    void dotsOf(const u8* in, u8* out, unsigned line) const
    {
        SCRATCH scratch;
        if (curve_) {
            u8* const changed = scratch.bytes(width_);
            applyLUT(in, changed, width_, curve_->data(), 8);
            in = changed;
        }
        KXTHRESHOLDS job = job_;
        job.cells =
            cells_.data() + std::size_t{line % place_.height} * job.levels * (job.period + KXTHRESHOLDS::overlap);
        job.start = place_.start(line);
        kxKernels.threshold(job, in, out, width_);
    }

    const SCREENMATRIX place_;  // of the cells, without them
    KXTHRESHOLDS job_;
    std::vector<u8> cells_;  // by rows, then levels above paper
    std::optional<std::array<u8, 256>> curve_;
};

// Error diffusion. Sixteen lines run to the right, the next sixteen to the left, so that light tones get no slanting
// rows.
class DIFFUSIONSCREEN final : public SCREEN {
public:
    explicit DIFFUSIONSCREEN(const SCREENREQUEST& request)
        : SCREEN(request), ink_(request.band.band_type), errors_(request.width + KXDIFFUSION::spare)
    {
        const auto fixed = [](double tone) {
            return static_cast<std::int16_t>(std::lround(tone * KXDIFFUSION::full_dot));
        };
        job_.width = width_;
        job_.planes = dots_.planes;
        job_.plane = bytes();
        job_.noise = static_cast<std::int16_t>(std::clamp(request.parameter, 0.0, 50.0) / 100 * 32767);
        for (std::size_t i = 0; i < dots_.tones.size(); ++i)
            if (!i || fixed(dots_.tones[i]) > job_.level_tones[job_.levels - 1]) {
                job_.level_tones[job_.levels] = fixed(dots_.tones[i]);
                job_.codes[job_.levels++] = static_cast<u8>(dots_.codes[i]);
            }
        const std::array<double, 256> tones = tonesOf(request);
        for (unsigned sample = 1; sample < 256; ++sample)
            tones_[sample] = std::min(fixed(tones[sample]), job_.level_tones[job_.levels - 1]);
    }
    bool pure() const override { return false; }

private:
    void dots(const u8* const* in, u8* const* out, unsigned first, unsigned lines) override
    {
        constexpr unsigned run = KXDIFFUSION::most_lines;
        SCRATCH scratch;
        KXDIFFUSION job = job_;
        job.tones = tones_.data();
        job.errors = errors_.data();
        job.work = reinterpret_cast<u16*>(
            scratch.bytes((std::size_t{width_} + KXDIFFUSION::spare) * job.planes * sizeof(u16)));
        if (first == 0) std::fill(errors_.begin(), errors_.end(), std::int16_t{0});
        for (unsigned done = 0; done < lines; done += job.lines) {
            const unsigned line = first + done;
            if (line % run == 0 && line) std::reverse(errors_.begin(), errors_.begin() + width_);
            job.backwards = line / run % 2;
            job.lines = std::min(lines - done, run - line % run);
            for (unsigned i = 0; i < job.lines; ++i) {
                job.in[i] = in[done + i];
                job.out[i] = out[done + i];
                const std::uint32_t mixed = (line + i + 1) * 0x9E3779B1U + ink_ * 0x85EBCA6BU;
                job.seeds[i] = static_cast<u16>(mixed >> 16 ^ mixed >> 3);
            }
            if (std::all_of(job.in, job.in + job.lines, [&](const u8* samples) { return isBlank(samples); }))
                leaveBlank(job);
            else kxKernels.diffuse(job);
        }
    }

    bool isBlank(const u8* samples) const
    {
        return scanlinebufIsBlank({.width = width_, .pixels = const_cast<u8*>(samples)});
    }
    void leaveBlank(const KXDIFFUSION& job)  // as the kernel would: errors end on bare paper
    {
        for (unsigned i = 0; i < job.lines; ++i) std::memset(job.out[i], 0, job.planes * job.plane);
        std::fill(errors_.begin(), errors_.end(), std::int16_t{0});
    }

    const unsigned ink_;  // each has its own noise, or equal tones would print dot on dot
    KXDIFFUSION job_;     // what all lines share
    std::array<std::int16_t, 256> tones_{};
    std::vector<std::int16_t> errors_;
};

}  // namespace

std::unique_ptr<SCREENINGOBJECT> CreateScreeningObject(const SCREENREQUEST& request)
{
    if (request.method == 0 || request.method == 13 || !request.width || (request.bits != 8 && request.bits != 16)) {
        KXLOG(LOG_LEVEL_ERROR, "No screen for method %d, %u pixels of %u bits", request.method, request.width,
              request.bits);
        return nullptr;
    }
    if (request.method == 3) return std::make_unique<DIFFUSIONSCREEN>(request);
    if (request.method == 7 && request.matrix) {
        THRESHOLDMATRIX matrix = request.matrix(request.angle);
        if (!matrix.width || !matrix.height || matrix.cells.size() != std::size_t{matrix.width} * matrix.height) {
            KXLOG(LOG_LEVEL_ERROR, "No threshold matrix for %g degrees", request.angle);
            return nullptr;
        }
        return std::make_unique<THRESHOLDSCREEN>(request,
                                                 SCREENMATRIX{matrix.width, matrix.height, 0, std::move(matrix.cells)});
    }
    const double x_resolution = request.x_resolution > 0   ? request.x_resolution
                                : request.y_resolution > 0 ? request.y_resolution
                                                           : 360;
    const double y_resolution = request.y_resolution > 0 ? request.y_resolution : x_resolution;
    const double ruling = request.ruling > 0 ? request.ruling : std::max(2.0, std::min(x_resolution, y_resolution) / 8);
    return std::make_unique<THRESHOLDSCREEN>(
        request, *clusteredDots(x_resolution, y_resolution, ruling, request.angle, request.dot_shape));
}

std::optional<DOTTABLES> GeneratePixelThresholdsAndDensities(const PAPERPROFILEBAND& band)
{
    if (band.bits == 0 || band.bits >= 8) return std::nullopt;
    const DOTS dots(band, false);
    DOTTABLES tables{dots.tones, {}, dots.codes};
    for (unsigned sample = 0; sample < 256; ++sample)
        tables.thresholds[sample] = static_cast<u8>(dots.below(sample / 255.0));
    return tables;
}
