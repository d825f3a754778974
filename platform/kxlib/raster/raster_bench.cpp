#include "benchmarks/bench.h"
#include "kxlib/raster/inkusage.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/resample.h"
#include "kxlib/raster/screening.h"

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
    std::vector<std::uint8_t> grain(1 << 20);
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, 2.5);
    for (auto& each : grain) each = static_cast<std::uint8_t>(static_cast<int>(std::lround(noise(random))));
    for (unsigned y = 0; y < height; ++y)
        for (unsigned channel = 0; channel < 4; ++channel) {
            std::uint8_t* line = page->line(y).plane(channel);
            const std::uint8_t* some = grain.data() + random() % (grain.size() - 65536);
            const double slow = 0.002 * (channel + 1), down = std::cos(y * slow);
            for (unsigned x = 0; x < width; x += 64) {
                const int tone = static_cast<int>(128 + 100 * std::sin(x * slow) * down);
                for (unsigned i = x; i < std::min(width, x + 64); ++i) line[i] = static_cast<std::uint8_t>(tone + static_cast<std::int8_t>(some[i]));
            }
        }
    return page;
}

// Only the size counts: what is written is forgotten.
struct NOWHERE { std::uint64_t at = 0, size = 0; };
tmsize_t readNothing(thandle_t, void*, tmsize_t) { return 0; }
tmsize_t forget(thandle_t handle, void*, tmsize_t size)
{
    auto* file = static_cast<NOWHERE*>(handle);
    file->at += static_cast<std::uint64_t>(size);
    file->size = std::max(file->size, file->at);
    return size;
}
toff_t seek(thandle_t handle, toff_t to, int from)
{
    auto* file = static_cast<NOWHERE*>(handle);
    return file->at = from == SEEK_SET ? to : from == SEEK_CUR ? file->at + to : file->size + to;
}
int closeNothing(thandle_t) { return 0; }
toff_t sizeOf(thandle_t handle) { return static_cast<NOWHERE*>(handle)->size; }

void writeTiff(const std::vector<std::uint8_t>& bits, unsigned width, unsigned lines)
{
    NOWHERE nowhere;
    TIFF* tiff = TIFFClientOpen("nowhere", "w", &nowhere, readNothing, forget, seek, closeNothing, sizeOf, nullptr, nullptr);
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, lines);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_PACKBITS);
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 64);
    for (unsigned y = 0; y < lines; ++y) TIFFWriteScanline(tiff, const_cast<std::uint8_t*>(bits.data()) + std::size_t{y} * width / 8, y);
    TIFFClose(tiff);
}

void screening(const BENCH& bench, const SCANLINEBUF& page)
{
    const double megapixels = double(page.width) * page.lines / 1e6;
    const struct { const char* name; int method; unsigned bits; } cases[] = {{"screen_threshold", 8, 1}, {"screen_threshold_2bit", 8, 2}, {"screen_diffusion", 3, 1}, {"screen_diffusion_2bit", 3, 2}};
    const unsigned lines = 16;                 // at a time
    const std::size_t row = page.width / 4;
    std::vector<std::uint8_t> out(row * lines);
    for (const auto& c : cases) {
        if (!bench.wanted(c.name)) continue;
        std::vector<std::unique_ptr<SCREENINGOBJECT>> plates;
        for (const double angle : {15, 75, 0, 45})
            plates.push_back(CreateScreeningObject({.method = c.method, .width = page.width, .band = {.bits = static_cast<std::uint16_t>(c.bits)}, .x_resolution = 720, .y_resolution = 720, .ruling = 90, .angle = angle}));
        const double seconds = BENCH::seconds([&] {
            for (unsigned y = 0; c.method != 3 && y < page.lines; ++y)         // as the pipeline does: line by line, but error diffusion in blocks
                for (unsigned channel = 0; channel < 4; ++channel) plates[channel]->screen(page.line(y).plane(channel), out.data(), y);
            for (unsigned y = 0; c.method == 3 && y < page.lines; y += lines)
                for (unsigned channel = 0; channel < 4; ++channel) plates[channel]->screenBlock(page.line(y).plane(channel), page.bytes_per_line(), out.data(), row, y, lines);
        });
        bench.figure(c.name, megapixels / seconds, "megapixels of CMYK a second, one thread");
    }
}

void bits(const BENCH& bench, const SCANLINEBUF& page)
{
    const unsigned width = page.width, lines = 4 * page.lines;
    const std::size_t row = width / 8;
    std::vector<std::uint8_t> screened(row * lines), to(screened.size() * 2);
    const auto screen = CreateScreeningObject({.method = 8, .width = width, .band = {.bits = 1}, .x_resolution = 720, .y_resolution = 720, .ruling = 90, .angle = 15});
    for (unsigned y = 0; y < lines; ++y) screen->screen(page.pixels + std::size_t{y} * width, screened.data() + y * row, y);
    const double gigabytes = static_cast<double>(screened.size()) / 1e9;

    if (bench.wanted("packbits")) {
        const double ours = BENCH::seconds([&] { for (unsigned y = 0; y < lines; ++y) KXPackbits_Compress(screened.data() + y * row, to.data(), row); });
        const double tiff = BENCH::seconds([&] { writeTiff(screened, width, lines); });
        bench.figure("packbits", gigabytes / ours, "GB a second, one thread");
        bench.figure("packbits_vs_libtiff", tiff / ours, "times as fast");
    }
    if (bench.wanted("bitshuffle")) {
        // A line at a time, as drivers do; the copy moves as many bytes.
        const auto lineByLine = [&](auto work) { return BENCH::seconds([&] { for (std::size_t at = 0; at + 4 * row <= screened.size(); at += 4 * row) work(screened.data() + at, to.data() + at); }); };
        const double copy = lineByLine([&](const std::uint8_t* from, std::uint8_t* target) { std::memcpy(target, from, 4 * row); });
        const double two = lineByLine([&](const std::uint8_t* from, std::uint8_t* target) { bitShuffleLineToPixel2bpp(from, target, 2 * row); });
        const double four = lineByLine([&](const std::uint8_t* from, std::uint8_t* target) { bitShuffleLineToPixel4bpp(from, target, row); });
        bench.figure("bitshuffle_2bpp", gigabytes / two, "GB a second, one thread");
        bench.figure("bitshuffle_4bpp", gigabytes / four, "GB a second, one thread");
        bench.figure("bitshuffle_memcpy", gigabytes / copy, "GB a second, one thread: the limit");
    }
}

void pageFiles(const BENCH& bench, const SCANLINEBUF& page)
{
    const std::string path = std::filesystem::temp_directory_path() / ("bench." + std::to_string(::getpid()) + ".ovg");
    const double gigabytes = static_cast<double>(page.bytes_per_line() * page.lines) / 1e9;
    const struct { const char* suffix; unsigned compression; } cases[] = {{"", OVIMG_COMPRESS_NORMAL}, {"_quick", OVIMG_COMPRESS_QUICK}};
    for (const auto& c : cases) {
        const std::string write = std::string("ovimg_write") + c.suffix, read = std::string("ovimg_read") + c.suffix;
        if (!bench.wanted(write) && !bench.wanted(read)) continue;
        const double writing = BENCH::seconds([&] {
            auto image = OVIMG_Create(path, {.width = page.width, .height = page.lines, .compression = c.compression, .image_type = OVIMG_TYPE_CMYK, .tiled = true});
            SCANLINEBUF block = page;
            for (block.lines = 8; image && block.pixels < page.pixels + page.bytes_per_line() * page.lines; block.pixels += 8 * page.bytes_per_line())
                OVIMG_WriteScanlineSB(*image, block, static_cast<unsigned>((block.pixels - page.pixels) / page.bytes_per_line()));
            if (OVIMG_Close(std::move(image)) != 0) std::puts("the page could not be written");
        }, 5);
        const auto lines = scanlinebufAlloc({.width = page.width, .channels = 4, .lines = 8});
        const double reading = BENCH::seconds([&] {
            const auto image = OVIMG_Open(path);
            for (unsigned y = 0; image && y < page.lines; y += 8) OVIMG_ReadScanlineSB(*image, *lines, y);
        }, 5);
        bench.figure(write, gigabytes / writing, "GB of samples a second, all cores");
        bench.figure(read, gigabytes / reading, "GB of samples a second, all cores");
        bench.figure("ovimg_size" + std::string(c.suffix), static_cast<double>(std::filesystem::file_size(path)) / 1e9 / gigabytes, "of the samples");
    }
    if (bench.wanted("ovimg_mipmaps")) {
        const double seconds = BENCH::seconds([&] { OVIMG_GenerateMipmapsForFile(path); }, 1);
        bench.figure("ovimg_mipmaps", gigabytes / seconds, "GB of samples a second, all cores");
    }
    std::filesystem::remove(path);
}

void lines(const BENCH& bench, const SCANLINEBUF& page)
{
    const double megapixels = double(page.width) * page.lines / 1e6;
    const struct { const char* name; unsigned width, height; } smaller[] = {
        {"resample_preview", 512, 384},
        {"resample_print_preview", page.width * 196 / 600, page.lines * 196 / 600},
    };
    for (const auto& each : smaller) {
        if (!bench.wanted(each.name)) continue;
        const double seconds = BENCH::seconds([&] {
            const auto resampler = resampleInit({.source_width = page.width, .source_height = page.lines, .width = each.width, .height = each.height, .format = {.channels = 4}});
            const auto out = scanlinebufAlloc({.width = each.width, .channels = 4});
            for (unsigned y = 0; y < page.lines; ++y) {
                resampler->put(page.line(y), y);
                resampler->get(*out);
            }
        });
        bench.figure(each.name, megapixels / seconds, "megapixels of CMYK a second, one thread");
    }
    if (bench.wanted("resample_third")) {
        const double seconds = BENCH::seconds([&] {
            const unsigned width = page.width * 3 / 10, height = page.lines * 3 / 10;
            const auto resampler = resampleInit({.source_width = page.width, .source_height = page.lines, .width = width, .height = height, .format = {.channels = 4}});
            const auto out = scanlinebufAlloc({.width = width, .channels = 4});
            for (unsigned y = 0; y < page.lines; ++y) {
                resampler->put(page.line(y), y);
                resampler->get(*out);
            }
        });
        bench.figure("resample_third", megapixels / seconds, "megapixels of CMYK a second, one thread");
    }
    if (bench.wanted("ink_usage")) {
        INKUSAGE usage(std::vector<CMYKCOLOUR>(4), nullptr);
        bench.figure("ink_usage", megapixels / BENCH::seconds([&] { usage.add(page); }), "megapixels of CMYK a second, one thread");
    }
}

} // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    {
        const auto page = photograph(8192, 2048);
        screening(bench, *page);
        bits(bench, *page);
        lines(bench, *page);
    }
    for (const char* figure : {"ovimg_write_quick", "ovimg_read_quick", "ovimg_mipmaps"})
        if (bench.wanted(figure)) return pageFiles(bench, *photograph(16384, 8192)), 0;
}
