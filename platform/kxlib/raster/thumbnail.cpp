/*
 * Turns a stored preview into a small JPEG or bitmap in memory. `fitted` does the shared part: it
 * scales the picture into the box, lays it on white paper and returns packed RGB rows from the top
 * down. The two public functions then encode these rows, one through libjpeg and the other by
 * writing the bitmap's header and rows by hand. A picture without pixels is the sign of failure,
 * and both answer it with an empty vector.
 */
#include "kxlib/raster/thumbnail.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/resample.h"

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <jpeglib.h>

namespace {

// Rows lie without padding between them. Test `pixels` for failure, not the size: `width` and
// `height` can be set already when `fitted` gives up.
struct PICTURE {
    unsigned width = 0, height = 0;
    double x_resolution = 0, y_resolution = 0;
    std::vector<std::uint8_t> pixels;  // RGB, 3 bytes each
};

// The preview in the size that fits the box; a line that can't be read is white. No pixels: it is not to be opened.
PICTURE fitted(const std::string& path, unsigned box_width, unsigned box_height)
{
    PICTURE picture;
    unsigned width = 0, height = 0;
    // This first opening serves to learn the full size; the width wanted, which selects the level,
    // follows from it.
    if (const auto image = OVIMG_Open(path)) {
        width = OVIMG_Header(*image).width;
        height = OVIMG_Header(*image).height;
    }
    if (!width || !height) return picture;
    // The smaller ratio keeps the proportions: 300 by 150 in a box of 54 by 54 gives 0.18, so 54
    // by 27. A strip of 1000 by 1 in a box of 100 would round to height 0, hence the minimum of 1.
    const double scale = std::min(double(box_width) / width, double(box_height) / height);
    picture.width = std::max(1U, static_cast<unsigned>(std::lround(width * scale)));
    picture.height = std::max(1U, static_cast<unsigned>(std::lround(height * scale)));

    const auto image = OVIMG_Open(path, picture.width);  // the smallest level that has enough
    if (!image) return picture;
    const OVIMGHEADER& header = OVIMG_Header(*image);
    // Measured against the level that was opened, as its size and resolution come from the same
    // header: 96 dpi at 54 of 300 pixels becomes 17.28.
    picture.x_resolution = header.x_resolution * picture.width / header.width;
    picture.y_resolution = header.y_resolution * picture.height / header.height;
    SCANLINEBUF format = OVIMG_Format(header);
    if (scanlinebufColours(format) != 3) {
        KXLOG(LOG_LEVEL_ERROR, "%s is no preview: it has %u planes", path.c_str(), format.channels);
        return picture;
    }
    format.bits = 8;
    const auto resampler = resampleInit({.source_width = header.width,
                                         .source_height = header.height,
                                         .width = picture.width,
                                         .height = picture.height,
                                         .format = format});
    // Up to here `format` had the width of the source, which the resampler needs; the output line
    // has that of the picture.
    format.width = picture.width;
    const auto line = scanlinebufAlloc(format);
    const auto white = scanlinebufAlloc({.width = picture.width, .channels = 3, .fill = 255});
    picture.pixels.resize(std::size_t{picture.width} * picture.height * 3);
    for (unsigned y = 0; y < picture.height; ++y) {
        // Cleared for each row, or the row before would show through where the picture is
        // transparent.
        SCANLINEBUF paper = white->line(0);
        scanlinebufClear(paper);
        // A line that fails is filled with 0xFF and reported as read, so the resampler carries on.
        // With an alpha channel that also makes it opaque white.
        const int result = resampleGetNextScanline(*resampler, *line, [&](SCANLINEBUF& source, unsigned number) {
            if (OVIMG_ReadScanlineSB(*image, source, number) != 0)
                std::memset(source.pixels, 0xFF, source.bytes_per_line());
            return 0;
        });
        if (result == 0 &&
            (scanlinebufHaveAlpha(*line) ? scanlinebufCompose(paper, *line) : scanlinebufCopy(paper, *line)) != 0)
            scanlinebufClear(paper);
        KX_interleavedLineToPixel(paper.pixels, picture.pixels.data() + std::size_t{y} * picture.width * 3,
                                  picture.width, 1, 3, 8);
    }
    return picture;
}

struct JPEGERROR {
    jpeg_error_mgr manager;  // first: the library hands out its address
    std::jmp_buf back;
    char text[JMSG_LENGTH_MAX];
};
// Takes the place of libjpeg's own handler, which would end the process. The message is formatted
// before the jump, while the compressor still exists.
[[noreturn]] void giveUp(j_common_ptr info)
{
    auto* error = reinterpret_cast<JPEGERROR*>(info->err);
    error->manager.format_message(info, error->text);
    std::longjmp(error->back, 1);
}

// Nothing here has a destructor, since an error leaves through longjmp. The caller frees `memory`.
bool compress(const PICTURE& picture, JPEGERROR& error, unsigned char** memory, unsigned long* size)
{
    jpeg_compress_struct info;
    // jpeg_std_error fills the whole manager, so `error_exit` is replaced after it, and both
    // precede the first call that can report an error.
    info.err = jpeg_std_error(&error.manager);
    error.manager.error_exit = giveUp;
    jpeg_create_compress(&info);
    if (setjmp(error.back)) {
        jpeg_destroy_compress(&info);
        return false;
    }
    jpeg_mem_dest(&info, memory, size);
    info.image_width = picture.width;
    info.image_height = picture.height;
    info.input_components = 3;
    info.in_color_space = JCS_RGB;
    // The defaults depend on the colour space set above, and they overwrite quality and density,
    // which therefore follow.
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, 70, TRUE);
    info.density_unit = 1;  // dots per inch
    info.X_density = static_cast<UINT16>(picture.x_resolution + 0.5);
    info.Y_density = static_cast<UINT16>(picture.y_resolution + 0.5);
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        JSAMPROW row = const_cast<JSAMPROW>(picture.pixels.data()) +
                       static_cast<std::size_t>(info.next_scanline) * picture.width * 3;
        jpeg_write_scanlines(&info, &row, 1);
    }
    // Writes the end of the stream and hands the final address and length to `memory` and `size`.
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    return true;
}

}  // namespace

std::vector<std::uint8_t> previewToJpeg(const std::string& path, unsigned box_width, unsigned box_height)
{
    const PICTURE picture = fitted(path, box_width, box_height);
    if (picture.pixels.empty()) return {};
    JPEGERROR error;
    // Null and 0 tell jpeg_mem_dest to allocate the buffer itself. It does so with malloc, hence
    // std::free below.
    unsigned char* memory = nullptr;
    unsigned long size = 0;
    const bool done = compress(picture, error, &memory, &size);
    std::vector<std::uint8_t> jpeg;
    if (done) jpeg.assign(memory, memory + size);
    else KXLOG(LOG_LEVEL_ERROR, "Cannot compress preview %s: %s", path.c_str(), error.text);
    std::free(memory);
    return jpeg;
}

std::vector<std::uint8_t> previewToBMP(const std::string& path, unsigned box_width, unsigned box_height)
{
    const PICTURE picture = fitted(path, box_width, box_height);
    if (picture.pixels.empty()) return {};
    // Rows of a bitmap are padded to multiples of 4 bytes: 10 pixels are 30 bytes and take 32. The
    // pixels start after 14 bytes of file header and 40 of picture header.
    const std::size_t row = (std::size_t{picture.width} * 3 + 3) / 4 * 4, start = 54;
    std::vector<std::uint8_t> file(start + row * picture.height);
    // Four bytes, lowest first. Fields that are not written stay 0 from the vector, among them the
    // one for compression, where 0 means none.
    const auto number = [&](std::size_t at, std::size_t value) {
        for (unsigned i = 0; i < 4; ++i) file[at + i] = static_cast<std::uint8_t>(value >> 8 * i);
    };
    const auto perMetre = [](double resolution) { return static_cast<std::size_t>(std::lround(resolution / 0.0254)); };
    file[0] = 'B';
    file[1] = 'M';
    number(2, file.size());
    number(10, start);
    number(14, 40);  // size of the rest of the header
    number(18, picture.width);
    number(22, picture.height);
    // Two fields of 16 bits written as one number: the bytes are 1, 0, 24, 0.
    number(26, 1 | 24 << 16);  // one plane, 24 bits
    number(34, row * picture.height);
    number(38, perMetre(picture.x_resolution));
    number(42, perMetre(picture.y_resolution));
    for (unsigned y = 0; y < picture.height; ++y)  // from the lowest row up; blue first
        for (std::size_t x = 0; x < picture.width; ++x)
            for (unsigned i = 0; i < 3; ++i)
                file[start + (picture.height - 1 - y) * row + 3 * x + i] =
                    picture.pixels[(std::size_t{y} * picture.width + x) * 3 + 2 - i];
    return file;
}
