#include "kxlib/raster/screening.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/kernels.h"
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
    std::vector<double> tones;                 // ascending from 0
    std::vector<unsigned> codes;
    unsigned planes = 1;

    DOTS(const PAPERPROFILEBAND& band, bool on_or_off)
    {
        planes = on_or_off || band.bits >= 8 || band.bits == 0 ? 1U : band.bits;
        const unsigned levels = planes == 1 ? 2U : std::clamp<unsigned>(band.levels ? band.levels : 1U << planes, 2, 1U << planes);
        const bool given = !on_or_off && band.tone_values.size() == levels && band.dot_values.size() == levels &&
                           std::all_of(band.dot_values.begin(), band.dot_values.end(), [&](unsigned code) { return code >> planes == 0; });
        for (unsigned i = 0; i < levels; ++i) {
            const double tone = given ? std::clamp(band.tone_values[i], 0.0, 1.0) : double(i) / (levels - 1);
            tones.push_back(i ? std::max(tone, tones.back()) : 0);
            codes.push_back(given ? band.dot_values[i] : i);
        }
    }
    // The largest dot that counts no more than the tone; of equal ones the smallest.
    unsigned below(double tone) const
    {
        const auto above = std::upper_bound(tones.begin(), tones.end(), tone);
        return static_cast<unsigned>(std::lower_bound(tones.begin(), above, *(above - 1)) - tones.begin());
    }
    unsigned next(unsigned level) const        // the one that a tone above it mixes in
    {
        const auto above = std::upper_bound(tones.begin(), tones.end(), tones[level]);
        return above == tones.end() ? level : static_cast<unsigned>(above - tones.begin());
    }
};

// Tone of each sample after the plate's curve and the band's coverage, 0 to 1.
std::array<double, 256> tonesOf(const SCREENREQUEST& request)
{
    const double most = request.band.maximum_coverage;
    const double coverage = most > 0 && most < 100 ? most / 100 : 1;
    std::array<double, 256> tones{};
    for (unsigned i = 0; i < 256; ++i) {
        double tone = i / 255.0;
        if (request.curve && request.bits == 16 && request.curve->table16.size() == 65536) tone = request.curve->table16[i * 257] / 65535.0;
        else if (request.curve && request.curve->table.size() == 256) tone = request.curve->table[i] / 255.0;
        tones[i] = tone * coverage;
    }
    return tones;
}

// Brings the input to 8 bits and the dots to the caller's form.
class SCREEN : public SCREENINGOBJECT {
public:
    SCREEN(const SCREENREQUEST& request) : dots_(request.band, request.contone_output), width_(request.width), bits_(request.bits), contone_(request.contone_output) {}
    unsigned outputPlanes() const final { return contone_ ? 1 : dots_.planes; }

    void screen(const void* in, void* out, unsigned line) final
    {
        SCRATCH scratch;
        const u8* samples = static_cast<const u8*>(in);
        if (bits_ == 16) {
            const u16* __restrict wide = static_cast<const u16*>(in);
            u8* __restrict narrow = scratch.bytes(width_);
            for (unsigned x = 0; x < width_; ++x) narrow[x] = to8bit(wide[x]);
            samples = narrow;
        }
        if (!contone_) {
            dots(samples, static_cast<u8*>(out), line);
            return;
        }
        u8* const bits = scratch.bytes(bytes());
        dots(samples, bits, line);
        bits_ == 16 ? widen(bits, static_cast<u16*>(out)) : widen(bits, static_cast<u8*>(out));
    }

protected:
    virtual void dots(const u8* in, u8* out, unsigned line) = 0;
    std::size_t bytes() const { return (std::size_t{width_} + 7) / 8; }

    const DOTS dots_;
    const unsigned width_;

private:
    template <class Sample> void widen(const u8* __restrict bits, Sample* __restrict to) const
    {
        for (unsigned x = 0; x < width_; ++x) to[x] = static_cast<Sample>(-((bits[x / 8] >> (7 - x % 8)) & 1));
    }
    const unsigned bits_;
    const bool contone_;
};

// For each level above paper a matrix of the samples that reach it: curve, coverage and dots are folded into the cells.
class THRESHOLDSCREEN final : public SCREEN {
public:
    THRESHOLDSCREEN(const SCREENREQUEST& request, SCREENMATRIX matrix) : SCREEN(request), matrix_(std::move(matrix))
    {
        std::array<double, 256> tones = tonesOf(request);
        if (!std::is_sorted(tones.begin(), tones.end())) {     // such a curve can't be folded in
            curve_.emplace();
            for (unsigned i = 0; i < 256; ++i) {
                (*curve_)[i] = static_cast<u8>(std::lround(tones[i] * 255));
                tones[i] = i / 255.0;
            }
        }
        // above[level][threshold]: the last sample that does not reach the level there.
        const std::size_t levels = dots_.tones.size();
        std::vector<std::array<u8, 256>> above(levels);
        for (auto& row : above) row.fill(255);
        for (unsigned sample = 255; sample > 0; --sample) {
            const unsigned low = dots_.below(tones[sample]), high = dots_.next(low);
            const double share = high == low ? 0 : (tones[sample] - dots_.tones[low]) / (dots_.tones[high] - dots_.tones[low]);
            for (unsigned threshold = 1; threshold < 256; ++threshold) {
                const unsigned level = share * 255 + 0.5 >= threshold ? high : low;
                for (unsigned reached = 1; reached <= level; ++reached) above[reached][threshold] = static_cast<u8>(sample - 1);
            }
        }
        // Short rows are repeated, so that a line is made of long pieces.
        const unsigned repeat = std::max(1U, 1024 / matrix_.width) * (matrix_.width % 8 ? 8 / std::gcd(matrix_.width, 8U) : 1);
        row_ = matrix_.width * repeat;
        for (std::size_t level = 1; level < levels; ++level) {
            std::vector<u8>& cells = cells_.emplace_back(std::size_t{row_} * matrix_.height);
            for (std::size_t y = 0; y < matrix_.height; ++y)
                for (unsigned x = 0; x < row_; ++x) cells[y * row_ + x] = above[level][matrix_.cells[y * matrix_.width + x % matrix_.width]];
        }
        matrix_.cells = {};
    }
    bool pure() const override { return true; }

private:
    void dots(const u8* in, u8* out, unsigned line) override
    {
        SCRATCH scratch;
        if (curve_) {
            u8* const changed = scratch.bytes(width_);
            for (unsigned x = 0; x < width_; ++x) changed[x] = (*curve_)[in[x]];
            in = changed;
        }
        const unsigned start = matrix_.start(line);
        const std::size_t row = std::size_t{line % matrix_.height} * row_;
        if (cells_.size() == 1 && dots_.codes[0] == 0 && dots_.codes[1] == 1) {
            kxAboveLine(in, out, width_, cells_[0].data() + row, row_, start);
            return;
        }
        // A pixel that reaches a level exchanges the code of the level below for its own.
        u8* const reached = scratch.bytes(bytes());
        for (unsigned plane = 0; plane < dots_.planes; ++plane) std::memset(out + plane * bytes(), dots_.codes[0] >> plane & 1 ? 0xFF : 0, bytes());
        for (std::size_t level = 1; level <= cells_.size(); ++level) {
            kxAboveLine(in, reached, width_, cells_[level - 1].data() + row, row_, start);
            const unsigned exchanged = dots_.codes[level] ^ dots_.codes[level - 1];
            for (unsigned plane = 0; plane < dots_.planes; ++plane) {
                if (!(exchanged >> plane & 1)) continue;
                u8* __restrict to = out + plane * bytes();
                for (std::size_t i = 0; i < bytes(); ++i) to[i] ^= reached[i];
            }
        }
    }

    SCREENMATRIX matrix_;                      // without its cells
    unsigned row_ = 0;                         // cells
    std::vector<std::vector<u8>> cells_;       // of each level above paper
    std::optional<std::array<u8, 256>> curve_;
};

// Error diffusion, each second line from right to left, with noise on the threshold against patterns.
class DIFFUSIONSCREEN final : public SCREEN {
public:
    explicit DIFFUSIONSCREEN(const SCREENREQUEST& request) : SCREEN(request), noise_(static_cast<int>(std::clamp(request.parameter, 0.0, 50.0) / 100 * one)), errors_(request.width + 2)
    {
        const std::array<double, 256> tones = tonesOf(request);
        for (unsigned sample = 0; sample < 256; ++sample) {
            const unsigned low = dots_.below(tones[sample]), high = dots_.next(low);
            const auto fixed = [](double tone) { return static_cast<int>(std::lround(tone * one)); };
            const int tone = fixed(tones[sample]), middle = (fixed(dots_.tones[low]) + fixed(dots_.tones[high])) / 2;
            // Near the middle the threshold would let a light tone begin with empty lines, and a dark one with full ones.
            choices_[sample] = {tone, fixed(dots_.tones[low]), fixed(dots_.tones[high]), middle + (tone - middle) * 3 / 4,
                                low == high ? 0 : -1, static_cast<u8>(dots_.codes[low]), static_cast<u8>(dots_.codes[high])};
        }
        choices_[0] = {.low_code = static_cast<u8>(dots_.codes[0]), .high_code = static_cast<u8>(dots_.codes[0])};
    }
    bool pure() const override { return false; }

private:
    static constexpr int one = 1 << 16;        // a full dot
    struct CHOICE {
        int tone = 0, low = 0, high = 0, threshold = 0;
        int keep = 0;                          // all ones; 0: nothing to choose, so errors end here
        u8 low_code = 0, high_code = 0;
    };

    void dots(const u8* in, u8* out, unsigned line) override
    {
        SCRATCH scratch;
        u8* const codes = scratch.bytes(bytes() * 8);
        if (line == 0) std::fill(errors_.begin(), errors_.end(), 0);
        line % 2 ? diffuse<-1>(in, codes) : diffuse<1>(in, codes);
        std::memset(codes + width_, 0, bytes() * 8 - width_);
        for (unsigned plane = 0; plane < dots_.planes; ++plane, out += bytes())
            for (std::size_t i = 0; i < bytes(); ++i) {
                unsigned byte = 0;
                for (unsigned bit = 0; bit < 8; ++bit) byte |= (codes[i * 8 + bit] >> plane & 1U) << (7 - bit);
                out[i] = static_cast<u8>(byte);
            }
    }
    std::uint32_t random() { return seed_ = seed_ * 1664525 + 1013904223, seed_ >> 8; }

    template <int Direction> void diffuse(const u8* in, u8* codes)
    {
        int* const errors = errors_.data() + 1;        // of this line; behind the pixel already those of the next one
        int x = Direction > 0 ? 0 : static_cast<int>(width_) - 1;
        int ahead = 0, behind = 0, below = 0;          // what the last pixels give to the next, and to the next line
        for (unsigned count = 0; count < width_; ++count, x += Direction) {
            const CHOICE& choice = choices_[in[x]];
            const int wanted = choice.tone + errors[x] + ahead;
            const int chance = static_cast<int>(random() & 0xFFFF) - 0x8000;
            const bool full = wanted > choice.threshold + (chance * noise_ >> 15);
            codes[x] = full ? choice.high_code : choice.low_code;
            const int error = (wanted - (full ? choice.high : choice.low)) & choice.keep;
            // 7, 3, 5 and 1 parts of 16, the 7 and the 5 at the other's cost: fixed shares draw patterns into even tones.
            const int share = static_cast<int>(std::int64_t{error} * (0x7000 + chance * 5 / 16) >> 16);
            ahead = share;
            errors[x - Direction] = behind + error * 3 / 16;
            behind = below + error * 12 / 16 - share;
            below = error - error * 12 / 16 - error * 3 / 16;
        }
        errors[x - Direction] = behind;
    }

    const int noise_;                          // of one; twice the amplitude
    std::array<CHOICE, 256> choices_;
    std::vector<int> errors_;
    std::uint32_t seed_ = 1;
};

} // namespace

std::unique_ptr<SCREENINGOBJECT> CreateScreeningObject(const SCREENREQUEST& request)
{
    if (request.method == 0 || request.method == 13 || !request.width || (request.bits != 8 && request.bits != 16)) {
        KXLOG(LOG_LEVEL_ERROR, "No screen for method %d, %u pixels of %u bits", request.method, request.width, request.bits);
        return nullptr;
    }
    if (request.method == 3) return std::make_unique<DIFFUSIONSCREEN>(request);
    if (request.method == 7 && request.matrix) {
        THRESHOLDMATRIX matrix = request.matrix(request.angle);
        if (!matrix.width || !matrix.height || matrix.cells.size() != std::size_t{matrix.width} * matrix.height) {
            KXLOG(LOG_LEVEL_ERROR, "No threshold matrix for %g degrees", request.angle);
            return nullptr;
        }
        return std::make_unique<THRESHOLDSCREEN>(request, SCREENMATRIX{matrix.width, matrix.height, 0, std::move(matrix.cells)});
    }
    const double x_resolution = request.x_resolution > 0 ? request.x_resolution : request.y_resolution > 0 ? request.y_resolution : 360;
    const double y_resolution = request.y_resolution > 0 ? request.y_resolution : x_resolution;
    const double ruling = request.ruling > 0 ? request.ruling : std::max(2.0, std::min(x_resolution, y_resolution) / 8);
    return std::make_unique<THRESHOLDSCREEN>(request, clusteredDots(x_resolution, y_resolution, ruling, request.angle, request.dot_shape));
}

std::optional<DOTTABLES> GeneratePixelThresholdsAndDensities(const PAPERPROFILEBAND& band)
{
    if (band.bits == 0 || band.bits >= 8) return std::nullopt;
    const DOTS dots(band, false);
    DOTTABLES tables{dots.tones, {}, dots.codes};
    for (unsigned sample = 0; sample < 256; ++sample) tables.thresholds[sample] = static_cast<u8>(dots.below(sample / 255.0));
    return tables;
}
