/*
 * Stages of a chain that hands out a page line by line. A stage owns or has copied the one it was
 * built on, states its own format and height, and its read pulls what it needs from below, so
 * cropping, watching and scaling do their work when the last stage is read. Turning by a slant
 * instead reads the whole page into memory before the new stage is handed on. A read returns 0 or
 * the error that came from below, and the functions that can refuse a page log why or return null.
 * Scaling needs its lines asked for in rising order, which binds the stages above it too.
 */
#include "kxlib/draw/line_source.h"

#include "kxlib/draw/quarter_turn.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imagebuf.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/resample.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <span>

namespace {

class READ final : public LINESOURCE {
public:
    READ(const SCANLINEBUF& line, unsigned lines, std::function<int(SCANLINEBUF&, unsigned)> read)
        : read_(std::move(read))
    {
        format = line;
        height = lines;
    }
    int read(SCANLINEBUF& to, unsigned line) override { return read_(to, line); }

private:
    std::function<int(SCANLINEBUF&, unsigned)> read_;
};

class CROP final : public LINESOURCE {
public:
    CROP(LINESOURCEPTR from, unsigned left, unsigned top, unsigned width, unsigned lines)
        : from_(std::move(from)), left_(left), top_(top)
    {
        format = from_->format;
        format.width = width;
        height = lines;
    }
    int read(SCANLINEBUF& to, unsigned line) override
    {
        // The stage below fills lines of its own full width, so the line goes through a scratch
        // buffer and the wanted columns are copied out of it.
        SCRATCH scratch;
        SCANLINEBUF whole = from_->format;
        whole.pixels = scratch.bytes(whole.bytes_per_line());
        if (const int result = from_->read(whole, line + top_)) return result;
        copyColumns(whole, left_, to, 0);
        return 0;
    }

private:
    LINESOURCEPTR from_;
    unsigned left_, top_;
};

// Scans have the paper's or the scanner's shade where nothing is.
bool isBlank(SCANLINEBUF line, bool shade_counts)
{
    // With a fill of 255, a sample of 240 is 15 away: blank at the limit of 20, ink at the limit
    // of 8.
    const int paler = shade_counts ? 8 : 20;  // of 255
    // The struct is passed by value but its pixels are not, so these two calls change the caller's
    // samples. Hand in a scratch copy, as both lookAt methods do.
    scanlinebufPremultiplyAlpha(line);
    scanlinebufUnpremultiplyAlpha(line);  // what is clear is blank, whatever colour lies there
    if (line.bits != 8) return scanlinebufIsBlank(line);
    const std::span samples(line.pixels, line.bytes_per_plane_line() * scanlinebufColours(line));
    return std::ranges::all_of(samples,
                               [=, fill = int(line.fill)](int sample) { return std::abs(sample - fill) < paler; });
}

// Passes lines through unchanged while checking what lies outside a window of the page. Once
// loses_ink_ is true it stays true and no more looking is done, so the caller's flag must start as
// false and outlive this object.
class WATCH final : public LINESOURCE {
public:
    WATCH(LINESOURCEPTR from, unsigned left, unsigned top, unsigned width, unsigned lines, bool& loses_ink,
          bool shade_counts)
        : from_(std::move(from)), left_(left), right_(left + width), top_(top), bottom_(top + lines),
          loses_ink_(loses_ink), shade_counts_(shade_counts)
    {
        format = from_->format;
        height = from_->height;
    }
    int read(SCANLINEBUF& to, unsigned line) override
    {
        // The lines above the window are read just before its first one, so a reader that starts
        // at top_ still makes the source's line numbers rise. The lines below follow after the
        // window's last line, for the same reason.
        if (line == top_) lookAtLines(0, top_);
        if (const int result = from_->read(to, line)) return result;
        lookAtColumns(to, 0, left_);
        lookAtColumns(to, right_, format.width);
        if (line + 1 == bottom_) lookAtLines(bottom_, height);
        return 0;
    }

private:
    void lookAtColumns(const SCANLINEBUF& line, unsigned first, unsigned end)
    {
        if (loses_ink_ || first >= end) return;
        SCRATCH scratch;
        SCANLINEBUF columns = format;
        columns.width = end - first;
        columns.pixels = scratch.bytes(columns.bytes_per_line());
        copyColumns(line, first, columns, 0);
        loses_ink_ = !isBlank(columns, shade_counts_);
    }
    void lookAtLines(unsigned first, unsigned end)
    {
        SCRATCH scratch;
        SCANLINEBUF line = format;
        line.pixels = scratch.bytes(line.bytes_per_line());
        // A line that can't be read ends the look and leaves the flag as it was; the error isn't
        // passed on.
        for (; first < end && !loses_ink_ && from_->read(line, first) == 0; ++first)
            loses_ink_ = !isBlank(line, shade_counts_);
    }

    LINESOURCEPTR from_;
    unsigned left_, right_, top_, bottom_;
    bool& loses_ink_;
    bool shade_counts_;
};

class SCALE final : public LINESOURCE {
public:
    SCALE(LINESOURCEPTR from, std::unique_ptr<RESAMPLER> scaler, unsigned width, unsigned lines)
        : from_(std::move(from)), scaler_(std::move(scaler))
    {
        format = from_->format;
        format.width = width;
        height = lines;
    }
    int read(SCANLINEBUF& to, unsigned line) override
    {
        const auto read = [this](SCANLINEBUF& from, unsigned number) { return from_->read(from, number); };
        for (; next_ <= line; ++next_)  // lines that are cut off are passed over
            if (const int result = resampleGetNextScanline(*scaler_, to, read)) return result;
        return 0;
    }

private:
    LINESOURCEPTR from_;
    std::unique_ptr<RESAMPLER> scaler_;
    unsigned next_ = 0;
};

// Any angle: each pixel looks up where it was, between the four nearest ones.
class SLANT final : public LINESOURCE {
public:
    // Works out just the size, so that turnLines can refuse a page that is too large before fill
    // takes memory for it. Call fill before the first read.
    SLANT(const LINESOURCE& from, double degrees) : width_(from.format.width), height_(from.height)
    {
        const double angle = degrees * std::numbers::pi / 180;
        cos_ = std::cos(angle);
        sin_ = std::sin(angle);
        format = from.format;
        // The box around the turned page: 1000 x 2000 at 30 degrees gives 866.03 + 1000, so 1867
        // wide. Taking off 1e-6 keeps a rounding error just above a whole number from adding an
        // empty column.
        format.width = unsigned(std::ceil(std::abs(width_ * cos_) + std::abs(height_ * sin_) - 1e-6));
        height = unsigned(std::ceil(std::abs(width_ * sin_) + std::abs(height_ * cos_) - 1e-6));
    }
    int fill(LINESOURCE& from)
    {
        page_ = KX_ImageBufInit(from.format, from.height);
        if (!page_) return -1;
        for (unsigned y = 0; y < from.height; ++y) {
            // The line points into the page, so the source writes straight to its place there.
            SCANLINEBUF line = page_->all().line(y);
            if (const int result = from.read(line, y)) return result;
        }
        return 0;
    }
    int read(SCANLINEBUF& to, unsigned line) override
    {
        // Must come before look, which skips pixels from outside the page and blends the cleared
        // value in along its edges.
        scanlinebufClear(to);
        KXParallelFor(format.width, 1024, [&](std::size_t x, std::size_t end) {
            format.bits == 16 ? look<std::uint16_t>(to, line, unsigned(x), unsigned(end))
                              : look<std::uint8_t>(to, line, unsigned(x), unsigned(end));
        });
        return 0;
    }

private:
    template <class Sample> void look(SCANLINEBUF& to, unsigned line, unsigned x, unsigned end) const
    {
        const auto* const page = reinterpret_cast<const Sample*>(page_->all().pixels);
        const int width = int(width_), lines = int(height_);
        const unsigned planes = format.channels;
        // Samples from one row of the page to the next: a row holds its planes one after another,
        // without padding. The wide type keeps the product with a row number from overflowing int
        // on large pages.
        const std::ptrdiff_t next_line = std::ptrdiff_t{width} * planes;
        const double down = line + 0.5 - height / 2.;
        for (; x < end; ++x) {
            // Counted from one pixel outside the page, so that cutting off a fraction rounds down.
            const double across = x + 0.5 - format.width / 2.;
            // Turns the pixel's centre back around the middle of the page. Position 10.75 on the
            // page becomes 11.25: the right neighbour is column 11 with a share of 0.25, the left
            // one column 10 with 0.75.
            const double from_x = across * cos_ + down * sin_ + width / 2. + 0.5,
                         from_y = down * cos_ - across * sin_ + lines / 2. + 0.5;
            // Tested before the cast, because int(-0.3) is 0 and would pass for a position at the
            // edge. What remains has at least one neighbour column and row on the page.
            if (from_x < 0 || from_y < 0 || from_x >= width + 1 || from_y >= lines + 1) continue;
            const int right = int(from_x), lower = int(from_y);
            const float right_share = float(from_x - right), lower_share = float(from_y - lower);
            // When all four neighbours are on the page, at can skip its own bounds test.
            const bool inside = right > 0 && lower > 0 && right < width && lower < lines;
            Sample* sample = reinterpret_cast<Sample*>(to.pixels) + x;
            for (std::ptrdiff_t plane = 0; plane < planes; ++plane, sample += format.width) {
                // A neighbour off the page counts as the sample's present value, still the cleared
                // one, so a slanted edge fades into the background instead of showing steps.
                const auto at = [&](int column, int row) -> float {
                    return inside || (column >= 0 && row >= 0 && column < width && row < lines)
                               ? page[row * next_line + plane * width + column]
                               : *sample;
                };
                const auto along = [&](int row) {
                    return at(right - 1, row) * (1 - right_share) + at(right, row) * right_share;
                };
                *sample = Sample(along(lower - 1) * (1 - lower_share) + along(lower) * lower_share + 0.5F);
            }
        }
    }

    unsigned width_, height_;
    double cos_, sin_;
    std::unique_ptr<KX_IMAGEBUF> page_;
};

}  // namespace

// Copies as many columns as both lines have room for; planes that one of them lacks are left
// alone. Both need the same bits, first and x must not exceed their line's width or the
// subtraction wraps, and below 8 bits both must fall on whole bytes.
void copyColumns(const SCANLINEBUF& from, unsigned first, SCANLINEBUF& to, unsigned x)
{
    const SCANLINEBUF columns{.width = std::min(from.width - first, to.width - x), .bits = to.bits};
    const std::size_t bytes = columns.bytes_per_plane_line();
    for (unsigned plane = 0; plane < std::min(from.channels, to.channels); ++plane) {
        std::uint8_t* const start = to.plane(plane) + std::size_t{x} * to.bits / 8;
        std::memcpy(start, from.plane(plane) + std::size_t{first} * to.bits / 8, bytes);
        // With 13 columns, 13 % 8 is 5 and 0xFF00 >> 5 ends in 0xF8, which keeps the last byte's
        // five leading dots. With no columns the remainder is 0, so start[-1] isn't touched.
        if (to.bits == 1 && columns.width % 8)  // dots that are cut off must not stay in the spare bits
            start[bytes - 1] &= std::uint8_t(0xFF00 >> columns.width % 8);
    }
}

bool isPageSize(std::int64_t width, std::int64_t height)
{
    if (width <= OVIMG_WIDEST && height <= OVIMG_HIGHEST) return true;
    KXLOG(LOG_LEVEL_ERROR,
          "The page would have %lld x %lld pixels, and the largest one has %u x %u. Check its size, its scale and its "
          "resolution, and where its logo lies",
          static_cast<long long>(width), static_cast<long long>(height), OVIMG_WIDEST, OVIMG_HIGHEST);
    return false;
}

LINESOURCEPTR readLines(const SCANLINEBUF& format, unsigned height, std::function<int(SCANLINEBUF&, unsigned)> read)
{
    return std::make_unique<READ>(format, height, std::move(read));
}

bool leavesSomething(unsigned first, unsigned last, unsigned size, const char* side)
{
    // Added in 64 bits so that two huge margins can't wrap round to a small sum. Passing this test
    // is what keeps cropLines' subtractions above zero.
    if (std::uint64_t{first} + last < size) return true;
    KXLOG(LOG_LEVEL_ERROR, "The page set-up's crop leaves nothing of the page's %s", side);
    return false;
}

LINESOURCEPTR cropLines(LINESOURCEPTR from, unsigned left, unsigned top, unsigned right, unsigned bottom)
{
    // A left of 13 becomes 8, so the page keeps five dots more than asked, and a left below 8
    // crops nothing there. copyColumns can't start inside a byte.
    if (from->format.bits < 8) left = left / 8 * 8;  // whole bytes of dots
    if (!leavesSomething(left, right, from->format.width, "width") ||
        !leavesSomething(top, bottom, from->height, "height"))
        return nullptr;
    if (!left && !top && !right && !bottom) return from;
    const unsigned width = from->format.width - left - right, height = from->height - top - bottom;
    return std::make_unique<CROP>(std::move(from), left, top, width, height);
}

// The window is given in the source's own pixels. The verdict is complete once the window's lines,
// from first to last, have been read.
LINESOURCEPTR watchEdges(LINESOURCEPTR from, unsigned left, unsigned top, unsigned width, unsigned lines,
                         bool& loses_ink, bool shade_counts)
{
    return std::make_unique<WATCH>(std::move(from), left, top, width, lines, loses_ink, shade_counts);
}

LINESOURCEPTR turnLines(LINESOURCEPTR from, double degrees)
{
    // Brings any angle into 0 up to 360: -90 becomes 270 and 450 becomes 90.
    degrees = std::fmod(std::fmod(degrees, 360) + 360, 360);
    if (degrees == 0) return from;
    if (from->format.bits < 8 && degrees != 180) {
        KXLOG(LOG_LEVEL_ERROR, "A screened page can't be turned by %g degrees", degrees);
        return nullptr;
    }
    if (std::fmod(degrees, 90) == 0) return turnByQuarters(*from, unsigned(degrees / 90));
    // The source is destroyed when this function returns, so the slanted page must hold its own
    // copy by then. The size test comes first and keeps fill from running on a page that is too
    // large.
    auto slanted = std::make_unique<SLANT>(*from, degrees);
    return isPageSize(slanted->format.width, slanted->height) && slanted->fill(*from) == 0 ? std::move(slanted)
                                                                                           : nullptr;
}

LINESOURCEPTR scaleLines(LINESOURCEPTR from, unsigned width, unsigned height)
{
    // Comes before the test for screened pages, so those pass as long as their size doesn't
    // change.
    if (width == from->format.width && height == from->height) return from;
    if (from->format.bits < 8) {
        KXLOG(LOG_LEVEL_ERROR, "A screened page can't be scaled from %u x %u to %u x %u pixels", from->format.width,
              from->height, width, height);
        return nullptr;
    }
    if (!isPageSize(width, height)) return nullptr;
    auto scaler = resampleInit({.source_width = from->format.width,
                                .source_height = from->height,
                                .width = width,
                                .height = height,
                                .format = from->format});
    return scaler ? std::make_unique<SCALE>(std::move(from), std::move(scaler), width, height) : nullptr;
}
