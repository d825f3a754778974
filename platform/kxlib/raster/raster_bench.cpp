/*
 * Measures the speed of screening, bit packing, resampling, turning, ink counting and picture
 * files on a made-up CMYK photograph, and hands the figures to BENCH. main makes one page for the
 * work in memory and frees it before pageFiles, which makes a larger one for itself once a figure
 * of its own is wanted. The line loops step in fixed blocks without a shorter last one, so the
 * sizes of both pages must stay multiples of those blocks.
 */
#include "benchmarks/bench.h"
#include "kxlib/draw/line_source.h"
#include "kxlib/raster/inkusage.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/resample.h"
#include "kxlib/raster/screening.h"
#include "kxlib/threads/parallel.h"

#include <cmath>
#include <filesystem>
#include <random>
#include <tiffio.h>
#include <unistd.h>

namespace {

// CMYK with soft shapes and the grain of a photograph.
std::unique_ptr<SCANLINEBUF> photograph(unsigned width, unsigned height)
{
    auto page = scanlinebufAlloc({.width = width, .channels = 4, .colourspace = CS_CMYK, .lines = height});
    // Noise is drawn once into this table and reused from random places, since a draw for each
    // sample would be slow.
    std::vector<std::uint8_t> grain(1 << 20);
    // The fixed seed gives the same picture in each run, so figures can be compared.
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 2.5);
    // Negative noise wraps here, -3 to 253, and the cast to int8_t below turns it back.
    for (auto& each : grain) each = static_cast<std::uint8_t>(static_cast<int>(std::lround(noise(random))));
    for (unsigned y = 0; y < height; ++y)
        for (unsigned channel = 0; channel < 4; ++channel) {
            std::uint8_t* line = page->line(y).plane(channel);
            // The start stays at least 65536 bytes before the end of the table, so a page may be
            // that wide and no wider.
            const std::uint8_t* some = grain.data() + random() % (grain.size() - 65536);
            // The inks get different waves: the first repeats after about 3142 pixels, the fourth
            // after about 785.
            const double slow = 0.002 * (channel + 1), down = std::cos(y * slow);
            for (unsigned x = 0; x < width; x += 64) {
                // One sine serves 64 pixels. The tone stays within 28 to 228, which leaves the
                // grain room before a byte would wrap.
                const int tone = static_cast<int>(128 + 100 * std::sin(x * slow) * down);
                for (unsigned i = x; i < std::min(width, x + 64); ++i)
                    line[i] = static_cast<std::uint8_t>(tone + static_cast<std::int8_t>(some[i]));
            }
        }
    return page;
}

// Only the size counts: what is written is forgotten.
struct NOWHERE {
    // `size` is the furthest end reached, so going back to write over earlier bytes doesn't make
    // the file longer.
    std::uint64_t at = 0, size = 0;
};
tmsize_t readNothing(thandle_t, void*, tmsize_t) { return 0; }
tmsize_t forget(thandle_t handle, void*, tmsize_t size)
{
    auto* file = static_cast<NOWHERE*>(handle);
    file->at += static_cast<std::uint64_t>(size);
    file->size = std::max(file->size, file->at);
    return size;
}
// A negative step arrives as a huge unsigned number; the sum wraps round to the right place.
toff_t seek(thandle_t handle, toff_t to, int from)
{
    auto* file = static_cast<NOWHERE*>(handle);
    return file->at = from == SEEK_SET ? to : from == SEEK_CUR ? file->at + to : file->size + to;
}
// The NOWHERE is on the caller's stack, so there is nothing to free.
int closeNothing(thandle_t) { return 0; }
toff_t sizeOf(thandle_t handle) { return static_cast<NOWHERE*>(handle)->size; }

// Lines lie width / 8 bytes apart without padding, so the width must be a multiple of 8.
void writeTiff(const std::vector<std::uint8_t>& bits, unsigned width, unsigned lines)
{
    NOWHERE nowhere;
    TIFF* tiff =
        TIFFClientOpen("nowhere", "w", &nowhere, readNothing, forget, seek, closeNothing, sizeOf, nullptr, nullptr);
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, lines);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_PACKBITS);
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 64);
    for (unsigned y = 0; y < lines; ++y)
        TIFFWriteScanline(tiff, const_cast<std::uint8_t*>(bits.data()) + std::size_t{y} * width / 8, y);
    // Closing still writes the last strip and the directory through the callbacks, so `nowhere`
    // has to live until here.
    TIFFClose(tiff);
}

// As the pipeline does it: a matrix line by line, error diffusion in blocks with its plates side by side.
void screening(const BENCH& bench, const SCANLINEBUF& page)
{
    // Values left out are zero: no coverage limit is given, and the plates share one thread.
    const struct {
        const char* name;
        int method;
        std::uint16_t bits;
        double coverage;
        bool all_cores;
    } cases[] = {{"screen_threshold", 8, 1},
                 {"screen_threshold_2bit", 8, 2},
                 {"screen_diffusion", 3, 1},
                 {"screen_diffusion_2bit", 3, 2},
                 {"screen_diffusion_2bit_limited", 3, 2, 83},
                 {"screen_diffusion_plates", 3, 1, 0, true}};
    constexpr unsigned block = 16;
    // Bytes of a line at 2 bits a pixel, 2048 for 8192 pixels. Lines of 1 bit fill half of that.
    const std::size_t row = page.width / 4;
    std::vector<std::uint8_t> out(row * block * 4);
    for (const auto& c : cases) {
        if (!bench.wanted(c.name)) continue;
        std::vector<std::unique_ptr<SCREENINGOBJECT>> plates;
        // One object for each ink, so that threads working on different plates don't share one.
        for (const double angle : {15, 75, 0, 45})
            plates.push_back(CreateScreeningObject({.method = c.method,
                                                    .width = page.width,
                                                    .band = {.bits = c.bits, .maximum_coverage = c.coverage},
                                                    .x_resolution = 720,
                                                    .y_resolution = 720,
                                                    .ruling = 90,
                                                    .angle = angle}));
        // Error diffusion gets 16 lines a call, the matrix one. The page's 2048 lines divide
        // evenly into either.
        const unsigned lines = c.method == 3 ? block : 1;
        const double seconds = BENCH::seconds([&] {
            // With a grain of 4 the inks stay together in one range; with 1 they can go to four
            // threads. Each writes its own row * block bytes of `out`, so they don't meet.
            for (unsigned y = 0; y < page.lines; y += lines)
                KXParallelFor(4, c.all_cores ? 1 : 4, [&](std::size_t ink, std::size_t end) {
                    for (; ink < end; ++ink)
                        plates[ink]->screenBlock(page.line(y).plane(static_cast<unsigned>(ink)), page.bytes_per_line(),
                                                 &out[ink * row * block], row, y, lines);
                });
        });
        bench.figure(c.name, double(page.width) * page.lines / 1e6 / seconds,
                     std::string("megapixels of CMYK a second, ") + (c.all_cores ? "a core a plate" : "one thread"));
    }
}

// Measures the packing of one-bit lines against libtiff, and the bit shuffling against a plain
// copy.
void bits(const BENCH& bench, const SCANLINEBUF& page)
{
    // The planes of a line follow each other in memory, so the page serves as one grey picture
    // with four times the lines: 8192 of them, 1024 bytes each once screened.
    const unsigned width = page.width, lines = 4 * page.lines;
    const std::size_t row = width / 8;
    // Twice the size, because PackBits makes lines without repeats slightly longer than they were.
    std::vector<std::uint8_t> screened(row * lines), to(screened.size() * 2);
    const auto screen = CreateScreeningObject({.method = 8,
                                               .width = width,
                                               .band = {.bits = 1},
                                               .x_resolution = 720,
                                               .y_resolution = 720,
                                               .ruling = 90,
                                               .angle = 15});
    for (unsigned y = 0; y < lines; ++y)
        screen->screen(page.pixels + std::size_t{y} * width, screened.data() + y * row, y);
    const double gigabytes = static_cast<double>(screened.size()) / 1e9;

    if (bench.wanted("packbits")) {
        const double ours = BENCH::seconds([&] {
            for (unsigned y = 0; y < lines; ++y) KXPackbits_Compress(screened.data() + y * row, to.data(), row);
        });
        // libtiff packs the same lines with the same method, but its time also includes gathering
        // strips and calling the callbacks that forget them.
        const double tiff = BENCH::seconds([&] { writeTiff(screened, width, lines); });
        bench.figure("packbits", gigabytes / ours, "GB a second, one thread");
        // Above 1 our packing is the faster one: 3 ms against 1 ms gives 3.
        bench.figure("packbits_vs_libtiff", tiff / ours, "times as fast");
    }
    if (bench.wanted("bitshuffle")) {
        // A line at a time, as drivers do; the copy moves as many bytes.
        const auto lineByLine = [&](auto work) {
            return BENCH::seconds(
                [&] {
                    // A rest shorter than 4 * row would be left out. There is none here, as
                    // `lines` is a multiple of 4.
                    for (std::size_t at = 0; at + 4 * row <= screened.size(); at += 4 * row)
                        work(screened.data() + at, to.data() + at);
                },
                201);  // a run is shorter than a millisecond
        };
        const double copy =
            lineByLine([&](const std::uint8_t* from, std::uint8_t* target) { std::memcpy(target, from, 4 * row); });
        // The last argument is the bytes of one plane: two of 2 * row here and four of row below
        // both come to the 4 * row that the copy moves.
        const double two = lineByLine(
            [&](const std::uint8_t* from, std::uint8_t* target) { bitShuffleLineToPixel2bpp(from, target, 2 * row); });
        const double four = lineByLine(
            [&](const std::uint8_t* from, std::uint8_t* target) { bitShuffleLineToPixel4bpp(from, target, row); });
        bench.figure("bitshuffle_2bpp", gigabytes / two, "GB a second, one thread");
        bench.figure("bitshuffle_4bpp", gigabytes / four, "GB a second, one thread");
        bench.figure("bitshuffle_memcpy", gigabytes / copy, "GB a second, one thread: the limit");
    }
}

// Seconds; the old file goes before the clock starts.
double writePage(const std::string& path, const SCANLINEBUF& page, unsigned compression, bool mipmaps)
{
    std::filesystem::remove(path);
    // A single run, because the old file must go before each one and that mustn't be timed.
    // pageFiles repeats the call and takes the median.
    return BENCH::seconds(
        [&] {
            auto image = OVIMG_Create(path, {.width = page.width,
                                             .height = page.lines,
                                             .compression = compression,
                                             .image_type = OVIMG_TYPE_CMYK,
                                             .tiled = true,
                                             .mipmaps = mipmaps});
            for (unsigned y = 0; image && y < page.lines; y += 8) {
                // The block borrows the page's pixels; raising its line count makes it a view of
                // eight lines without a copy.
                SCANLINEBUF block = page.line(y);
                block.lines = 8;
                OVIMG_WriteScanlineSB(*image, block, y);
            }
            // Closing belongs to the measured time, as work may still be outstanding then. A
            // failure ends the program rather than give a figure for a broken file.
            if (OVIMG_Close(std::move(image)) != 0) std::exit(1);
        },
        1);
}

void pageFiles(const BENCH& bench)
{
    const struct {
        std::string suffix;
        unsigned compression;
        bool mipmaps;
    } cases[] = {{"", OVIMG_COMPRESS_NORMAL, false},
                 {"_mipmaps", OVIMG_COMPRESS_NORMAL, true},
                 {"_quick", OVIMG_COMPRESS_QUICK, false}};
    // The process number keeps two benchmarks running at once from writing to the same file.
    const std::string path = std::filesystem::temp_directory_path() / ("bench." + std::to_string(::getpid()) + ".ovg");
    std::unique_ptr<SCANLINEBUF> page;
    for (const auto& c : cases) {
        if (!bench.wanted("ovimg_write" + c.suffix) && !bench.wanted("ovimg_read" + c.suffix) &&
            !bench.wanted("ovimg_size" + c.suffix))
            continue;
        // Made for the first case that is wanted and kept for the others. It holds 16384 x 8192 x
        // 4 samples, about 0.54 GB.
        if (!page) page = photograph(16384, 8192);
        const double gigabytes = static_cast<double>(page->bytes_per_line() * page->lines) / 1e9;
        std::vector<double> writing;
        for (int i = 0; i < 5; ++i) writing.push_back(writePage(path, *page, c.compression, c.mipmaps));
        bench.figure("ovimg_write" + c.suffix, gigabytes / BENCH::median(writing), "GB of samples a second, all cores");
        // With mipmaps just the writing is measured; the other cases also read the file back and
        // give its size.
        if (c.mipmaps) continue;
        const auto lines = scanlinebufAlloc({.width = page->width, .channels = 4, .lines = 8});
        const double reading = BENCH::seconds(
            [&] {
                // Opened inside the clock, so each run begins with a new image and pays for
                // opening it.
                const auto image = OVIMG_Open(path);
                for (unsigned y = 0; y < page->lines; y += 8)
                    if (!image || OVIMG_ReadScanlineSB(*image, *lines, y) != 0) std::exit(1);
            },
            5);
        bench.figure("ovimg_read" + c.suffix, gigabytes / reading, "GB of samples a second, all cores");
        // The file's share of the raw samples: 0.25 means that it takes a quarter of their bytes.
        bench.figure("ovimg_size" + c.suffix, static_cast<double>(std::filesystem::file_size(path)) / 1e9 / gigabytes,
                     "of the samples");
    }
    std::filesystem::remove(path);
}

// Measures what works on whole lines of pixels: scaling, turning and counting ink.
void lines(const BENCH& bench, const SCANLINEBUF& page)
{
    const double megapixels = double(page.width) * page.lines / 1e6;
    const struct {
        const char* name;
        double scale;
        unsigned bits;
    } sizes[] = {{"resample_preview", 1 / 16., 8},
                 {"resample_print_preview", 196 / 600., 8},
                 {"resample_enlarge", 2.4, 8},
                 {"resample_enlarge_16", 2.4, 16}};
    for (const auto& size : sizes) {
        if (!bench.wanted(size.name)) continue;
        // Fractions are cut off: 8192 x 2048 becomes 512 x 128 at 1/16 and 19660 x 4915 at 2.4.
        const auto width = static_cast<unsigned>(page.width * size.scale),
                   height = static_cast<unsigned>(page.lines * size.scale);
        const auto out = scanlinebufAlloc({.width = width, .bits = size.bits, .channels = 4});
        const double seconds = BENCH::seconds(
            [&] {
                // A resampler takes lines in ascending order and can't go back to the first, so
                // each run needs a new one.
                const auto resampler = resampleInit({.source_width = page.width,
                                                     .source_height = page.lines,
                                                     .width = width,
                                                     .height = height,
                                                     .format = *out});
                for (unsigned y = 0; y < page.lines; ++y) {
                    resampler->put(page.line(y), y);
                    // One line may complete several when enlarging, two or three at 2.4, or none
                    // when reducing. They are taken at once, or finished rows would pile up in the
                    // resampler.
                    while (resampler->get(*out)) {}
                }
            },
            3);
        // Counts the larger side, so reducing is judged by the pixels read and enlarging by those
        // made.
        bench.figure(size.name, std::max(megapixels, double(width) * height / 1e6) / seconds,
                     "megapixels of the larger CMYK picture a second, one thread");
    }
    const struct {
        const char* name;
        double degrees;
    } turns[] = {{"turn_90", 90}, {"turn_180", 180}, {"turn_30", 30}};
    for (const auto& turn : turns) {
        if (!bench.wanted(turn.name)) continue;
        const double seconds = BENCH::seconds(
            [&] {
                const auto turned =
                    turnLines(readLines(page.line(0), page.lines,
                                        [&](SCANLINEBUF& to, unsigned y) { return scanlinebufCopy(to, page.line(y)); }),
                              turn.degrees);
                // The buffer follows the turned picture, whose lines differ in length from the
                // page's: a quarter turn swaps width and height.
                const auto out = scanlinebufAlloc(turned->format);
                for (unsigned y = 0; y < turned->height; ++y) turned->read(*out, y);
            },
            3);
        // Counted by the pixels of the page, whatever size the turned picture has.
        bench.figure(turn.name, megapixels / seconds, "megapixels of CMYK a second, all cores");
    }
    if (bench.wanted("ink_usage")) {
        // Made outside the clock, so the figure holds the counting alone; repeated runs add to the
        // same usage.
        INKUSAGE usage(std::vector<CMYKCOLOUR>(4), nullptr);
        bench.figure("ink_usage", megapixels / BENCH::seconds([&] { usage.add(page); }),
                     "megapixels of CMYK a second, one thread");
    }
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    {
        const auto page = photograph(8192, 2048);
        screening(bench, *page);
        bits(bench, *page);
        lines(bench, *page);
    }
    pageFiles(bench);
}
