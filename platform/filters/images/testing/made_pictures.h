#pragma once
// Small pictures of every kind, made by the libraries that define them.

#include "kxlib/colour/colourspace.h"

#include <cstdint>
#include <cstdio>
#include <functional>
#include <jpeglib.h>
#include <png.h>
#include <string>
#include <tiffio.h>
#include <vector>

constexpr unsigned NO_PHOTOMETRIC = 0xFFFF;

struct KIND {  // of a TIFF file
    const char* what;
    unsigned photometric, samples, bits;
    const char* mode = "w";
    unsigned compression = COMPRESSION_NONE;
    bool tiles = false, planes = false;
    unsigned width = 21, height = 70;  // beyond the first tiles and strips
    std::string inks = {};
    unsigned extra = 0xFFFF;  // meaning of a last sample
    SERVER_COLOURSPACE colourspace = CS_RGB;
    // What comes out of a sample with that value; the value itself where there is none.
    unsigned (*expected)(unsigned value, unsigned sample) = nullptr;
    unsigned orientation = ORIENTATION_TOPLEFT, sample_format = SAMPLEFORMAT_UINT;
    unsigned purpose = 0;  // FILETYPE_
};

// What image editors note of further channels: a name each, then the space of its colour, four numbers and its kind.
struct CHANNEL {
    std::string name;
    unsigned space;
    std::vector<unsigned> numbers;
    unsigned kind = 2;
    std::vector<unsigned> look = {};  // of a maker's colour, in L*a*b*
};

std::string contentOf(const std::string& path);
unsigned sampleOf(const KIND& kind, unsigned x, unsigned y, unsigned sample);
std::string tiffFile(const KIND& kind);
std::string tiffOfSeveral(const std::vector<KIND>& kinds);
// A picture of 64 x 64 pixels of one colour. A camera or an editor may have noted its density, too.
std::string jpegFile(unsigned components, J_COLOR_SPACE space, unsigned density, unsigned value, unsigned noted = 0);
// With fewer than 8 bits, all samples are 0.
std::string pngFile(int type, int bits, int interlace, unsigned samples, const std::vector<png_color>& colours = {},
                    const std::vector<png_byte>& opacities = {});
// A TIFF of 16 x 8 pixels in one strip, which holds the same bytes again and again.
std::string evenTiff(unsigned photometric, unsigned samples, const std::string& pixel,
                     const std::function<void(TIFF*)>& more = {});
// One strip of JPEG data, which are of other sizes than the head says.
std::string tiffOfJpeg(unsigned width, unsigned height, const std::string& jpeg);
void noteChannels(TIFF* file, const std::vector<CHANNEL>& channels, bool newer);
// Little-endian, as written here.
void changeTag(std::string& file, unsigned tag, std::uint32_t value);
void putBigEndian(std::string& file, std::size_t at, std::uint32_t value, unsigned bytes);
// The head names another picture than the file holds.
std::string pngClaiming(unsigned width, unsigned height, unsigned x_resolution, unsigned y_resolution, int interlace);
// With the orientation 6 in a camera's notes.
std::string turnedPng();
std::string faxOf(unsigned value);
// A table of two greys, and pixels of the first.
std::string tiffWithTable(std::uint16_t first, std::uint16_t second);
