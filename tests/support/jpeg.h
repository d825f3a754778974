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

// A white picture, whose one scan passes over 16,384 blocks with each code: a few kilobytes claim any size.
inline std::string emptyProgressiveJpeg(unsigned edge, unsigned density)
{
    using namespace std::string_literals;
    const auto twice = [](unsigned value) {
        const std::string word{char(value >> 8), char(value)};
        return word + word;
    };
    return "\xFF\xD8\xFF\xE0\0\x10JFIF\0\1\1\1"s + twice(density) + "\0\0"s +  //
           "\xFF\xDB\0\x43\0"s + std::string(64, '\1') +                       // quantisation
           "\xFF\xC2\0\x0B\x08"s + twice(edge) + "\1\1\x11\0"s +               // a progressive frame
           "\xFF\xC4\0\x14\x10\1"s + std::string(15, '\0') + "\xE0" +          // the one code
           "\xFF\xDA\0\x08\1\1\0\1\x3F\0"s + std::string(edge / 8 * edge / 8 / 8192 + 1, '\0') + "\xFF\xD9";
}
