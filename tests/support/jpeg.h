#pragma once
// Small JPEG files, as the tests of readers need them.

#include <cstdio>  // before the library's header, which needs it
#include <cstdlib>
#include <jpeglib.h>
#include <string>
#include <vector>

struct JPEGKIND {
    unsigned edge = 64;  // pixels; the picture is square
    unsigned components = 1;
    J_COLOR_SPACE space = JCS_GRAYSCALE;
    int quality = 75;
    unsigned density = 0;  // dots per inch; 0: the file says nothing of it
    std::string exif;      // the content of that marker; empty: there is none
};

// `sample` gives the value at a place of a line; the components of a pixel follow each other.
template <class Sample> std::string makeJpeg(const JPEGKIND& kind, const Sample& sample)
{
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&info, &bytes, &size);
    info.image_width = info.image_height = kind.edge;
    info.input_components = int(kind.components);
    info.in_color_space = kind.space;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, kind.quality, TRUE);
    if (kind.density) {
        info.density_unit = 1;
        info.X_density = info.Y_density = UINT16(kind.density);
    }
    jpeg_start_compress(&info, TRUE);
    if (!kind.exif.empty())
        jpeg_write_marker(&info, JPEG_APP0 + 1, reinterpret_cast<const JOCTET*>(kind.exif.data()),
                          unsigned(kind.exif.size()));
    std::vector<JSAMPLE> row(std::size_t{kind.edge} * kind.components);
    for (JSAMPROW one = row.data(); info.next_scanline < kind.edge;) {
        for (unsigned x = 0; x < row.size(); ++x) row[x] = JSAMPLE(sample(x, info.next_scanline));
        jpeg_write_scanlines(&info, &one, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    const std::string file(reinterpret_cast<char*>(bytes), size);
    std::free(bytes);
    return file;
}

// A grey picture most of whose bytes are data.
inline std::string texturedJpeg(unsigned edge)
{
    return makeJpeg({.edge = edge}, [](unsigned x, unsigned y) { return x * (x ^ y) / 7; });
}
