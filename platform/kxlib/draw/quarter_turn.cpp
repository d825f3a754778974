/*
 * Turns a page that comes line by line and hands it out again line by line. `turnByQuarters`
 * chooses one of two line sources, whose `fill` reads the whole of `from` into a nameless file;
 * from then on `read` needs the file alone. A half turn gets by with one line of memory. A quarter
 * turn makes columns of lines, so it stores strips of the page and reads bands of the result. In
 * both, `read` works through a buffer of the object, so one object serves one reader at a time.
 */
#include "kxlib/draw/quarter_turn.h"

#include "kxlib/files/nameless_file.h"
#include "kxlib/log/step.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <unistd.h>

namespace {

// Any thread may read and write. -1 after logging.
class NAMELESSFILE {
public:
    explicit operator bool() const { return bool(file_); }
    int write(const std::uint8_t* bytes, std::size_t count, std::uint64_t place) const
    {
        return transfer(::pwrite, bytes, count, place);
    }
    int read(std::uint8_t* bytes, std::size_t count, std::uint64_t place) const
    {
        return transfer(::pread, bytes, count, place);
    }

private:
    // Every call names its place in the file, so threads share no file position. A call may move
    // fewer bytes than asked, and the loop goes on with the rest. A result of 0 sets no errno and
    // could repeat for ever, so it ends as EIO.
    template <class Call, class Byte> int transfer(Call call, Byte* bytes, std::size_t count, std::uint64_t place) const
    {
        for (std::size_t done = 0; done < count;) {
            const ssize_t now = call(file_.get(), bytes + done, count - done, static_cast<off_t>(place + done));
            if (now > 0) done += static_cast<std::size_t>(now);
            else if (now == 0 || errno != EINTR) return failed(now ? errno : EIO);
        }
        return 0;
    }
    static int failed(int error)
    {
        KXNoteWriteError(error);
        KXLOG(LOG_LEVEL_ERROR, "Cannot keep a turned page in %s: %s", KXGetVariables()->print_dir.c_str(),
              std::strerror(error));
        return -1;
    }
    const UniqueFd file_ = KXNamelessFile();
};

class HALFTURN final : public LINESOURCE {
public:
    int fill(LINESOURCE& from)
    {
        format = from.format;
        height = from.height;
        line_ = scanlinebufAlloc(format);
        for (unsigned y = 0; y < height; ++y)
            if (!file_ || from.read(*line_, y) || file_.write(line_->pixels, format.bytes_per_line(), place(y)))
                return -1;
        return 0;
    }
    int read(SCANLINEBUF& to, unsigned line) override
    {
        if (file_.read(line_->pixels, format.bytes_per_line(), place(height - 1 - line))) return -1;
        scanlinebufMirrorTo(to, *line_);
        return 0;
    }

private:
    std::uint64_t place(unsigned line) const { return std::uint64_t{line} * format.bytes_per_line(); }

    NAMELESSFILE file_;
    std::unique_ptr<SCANLINEBUF> line_;
};

// A strip of the page's lines becomes some columns of the turned page. The file holds strip after strip, each as a
// narrow page of its own, so it is written from start to end, and a band of turned lines is one piece of every strip.
class QUARTERTURN final : public LINESOURCE {
public:
    explicit QUARTERTURN(bool clockwise) : clockwise_(clockwise) {}

    int fill(LINESOURCE& from)
    {
        if (!file_) return -1;
        format = from.format;
        // Width and height change places. `place` reckons with `height`, the channels and
        // `piece_`, so these are set before its first use.
        format.width = from.height;
        height = from.format.width;
        piece_ = std::size_t{strip_lines} * format.bytes_per_sample();

        SCANLINEBUF shape = from.format;
        shape.lines = strip_lines;
        const auto strip = scanlinebufAlloc(shape);
        std::vector<std::uint8_t> turned(place(1, 0));
        for (unsigned number = 0; number < strips(); ++number) {
            for (unsigned i = 0; i < linesOfStrip(number); ++i) {
                // Clockwise, the page's first line becomes the last column, so a strip is filled
                // from its last line upwards, while `from` is still read in order.
                SCANLINEBUF line = strip->line(clockwise_ ? linesOfStrip(number) - 1 - i : i);
                if (from.read(line, number * strip_lines + i)) return -1;
            }
            // Each x fills a turned line of its own, so the ranges need no lock.
            KXParallelFor(height, 1024, [&](std::size_t x, std::size_t end) {
                format.bits == 16 ? turn<std::uint16_t>(*strip, turned.data(), x, end)
                                  : turn<std::uint8_t>(*strip, turned.data(), x, end);
            });
            if (file_.write(turned.data(), turned.size(), place(number, 0))) return -1;
        }
        shape = format;
        // Lines of 100000 bytes give a band of 167; lines of 10000 bytes would give 1677 and get
        // 256.
        band_lines_ = shape.lines =
            static_cast<unsigned>(std::clamp<std::size_t>(band_bytes / format.bytes_per_line(), 16, 256));
        band_ = scanlinebufAlloc(shape);
        band_->lines = 0;
        return 0;
    }

    int read(SCANLINEBUF& to, unsigned line) override
    {
        // For a line before the band the subtraction wraps to a huge number, so one comparison
        // finds lines on either side. An empty band, as `fill` leaves it, holds none.
        if (line - band_first_ >= band_->lines && readBand(line)) return -1;
        std::memcpy(to.pixels, band_->line(line - band_first_).pixels, format.bytes_per_line());
        return 0;
    }

private:
    static constexpr unsigned strip_lines = 64;
    static constexpr std::size_t band_bytes = 16 << 20;

    unsigned strips() const { return (format.width + strip_lines - 1) / strip_lines; }
    unsigned linesOfStrip(unsigned number) const { return std::min(strip_lines, format.width - number * strip_lines); }
    std::uint64_t place(unsigned strip, unsigned line) const
    {
        return (std::uint64_t{strip} * height + line) * format.channels * piece_;
    }

    // The strip's columns from `first` to `end`.
    template <class Sample>
    void turn(const SCANLINEBUF& strip, std::uint8_t* turned, std::size_t first, std::size_t end) const
    {
        const std::size_t down = strip.bytes_per_line() / sizeof(Sample);
        for (unsigned plane = 0; plane < strip.channels; ++plane)
            for (std::size_t x = first; x < end; ++x) {
                const Sample* __restrict from = reinterpret_cast<const Sample*>(strip.plane(plane)) + x;
                Sample* __restrict to = reinterpret_cast<Sample*>(
                    turned + place(0, unsigned(clockwise_ ? x : height - 1 - x)) + plane * piece_);
                // A short last strip is copied at full length too, which keeps all pieces the same
                // size; `readStrip` leaves out what lies beyond its columns.
                for (unsigned i = 0; i < strip_lines; ++i) to[i] = from[i * down];
            }
    }

    int readBand(unsigned first)
    {
        band_first_ = first;
        band_->lines = std::min(band_lines_, height - first);
        std::atomic<int> result = 0;
        // Strips fill different columns of the band. After a failure the others stop before their
        // next strip.
        KXParallelFor(strips(), 8, [&](std::size_t number, std::size_t end) {
            for (; number < end && !result; ++number)
                if (readStrip(unsigned(number))) result = -1;
        });
        return result;
    }

    int readStrip(unsigned number) const
    {
        SCRATCH scratch;
        const std::size_t bytes = place(0, band_->lines), sample = format.bytes_per_sample();
        std::uint8_t* from = scratch.bytes(bytes);
        if (file_.read(from, bytes, place(number, band_first_))) return -1;
        // Clockwise, the strips run from right to left: a width of 150 has strips of 64, 64 and 22
        // columns, at x 86, 22 and 0.
        const std::size_t columns = linesOfStrip(number),
                          x = clockwise_ ? format.width - number * strip_lines - columns : number * strip_lines;
        const std::size_t plane = format.bytes_per_plane_line(), planes = std::size_t{band_->lines} * format.channels;
        for (std::size_t i = 0; i < planes; ++i, from += piece_)
            std::memcpy(band_->pixels + i * plane + x * sample, from, columns * sample);
        return 0;
    }

    const bool clockwise_;
    NAMELESSFILE file_;
    std::size_t piece_ = 0;  // bytes that a strip has of one plane of a turned line
    std::unique_ptr<SCANLINEBUF> band_;
    unsigned band_first_ = 0, band_lines_ = 0;
};

}  // namespace

LINESOURCEPTR turnByQuarters(LINESOURCE& from, unsigned quarters)
{
    const auto filled = [&from](auto turned) -> LINESOURCEPTR {
        return turned->fill(from) == 0 ? std::move(turned) : nullptr;
    };
    // Three quarters clockwise are one counterclockwise.
    return quarters == 2 ? filled(std::make_unique<HALFTURN>()) : filled(std::make_unique<QUARTERTURN>(quarters == 1));
}
