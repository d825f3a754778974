// Small pictures of every kind, made by the libraries that define them.

#include "filters/common/filter_test.h"

#include "kxlib/colour/lists.h"
#include "kxlib/log/step.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/system/start.h"
#include "tests/support/bombs.h"
#include "tests/support/jpeg.h"
#include "tests/support/sanitizer.h"

#include <cstring>
#include <functional>
#include <lcms2.h>
#include <png.h>
#include <thread>
#include <tiffio.h>
#include <zlib.h>

namespace {

class ImageFilter : public FILTERTEST {
protected:
    ImageFilter() : FILTERTEST("images.so") {}
    ~ImageFilter() override { limitMemory(usual.ghostscript_memory_limit); }
    static void limitMemory(unsigned megabytes)
    {
        const_cast<SERVERVARIABLES&>(*KXGetVariables()).ghostscript_memory_limit = megabytes;
    }
    const SERVERVARIABLES usual{};
};

class ImagedPageFilter : public FILTERTEST {
protected:
    ImagedPageFilter() : FILTERTEST("ovimg.so") {}
};

constexpr unsigned NO_PHOTOMETRIC = 0xFFFF;

std::string contentOf(const std::string& path)
{
    std::ifstream stream(path, std::ios::binary);
    const std::string content{std::istreambuf_iterator<char>(stream), {}};
    fs::remove(path);
    return content;
}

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

unsigned sampleOf(const KIND& kind, unsigned x, unsigned y, unsigned sample)
{
    return (37 * sample + 11 * y + 3 * x) * (kind.bits == 16 ? 257 : 1) & ((1u << kind.bits) - 1);
}

void addDirectory(TIFF* file, const KIND& kind)
{
    TIFFSetField(file, TIFFTAG_SUBFILETYPE, kind.purpose);
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, kind.width);
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, kind.height);
    TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, kind.samples);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, kind.bits);
    if (kind.photometric != NO_PHOTOMETRIC) TIFFSetField(file, TIFFTAG_PHOTOMETRIC, kind.photometric);
    TIFFSetField(file, TIFFTAG_COMPRESSION, kind.compression);
    if (kind.photometric == PHOTOMETRIC_YCBCR) TIFFSetField(file, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
    TIFFSetField(file, TIFFTAG_PLANARCONFIG, kind.planes ? PLANARCONFIG_SEPARATE : PLANARCONFIG_CONTIG);
    TIFFSetField(file, TIFFTAG_ORIENTATION, kind.orientation);
    TIFFSetField(file, TIFFTAG_SAMPLEFORMAT, kind.sample_format);
    TIFFSetField(file, TIFFTAG_XRESOLUTION, 72.);
    TIFFSetField(file, TIFFTAG_YRESOLUTION, 72.);
    if (!kind.inks.empty()) {
        TIFFSetField(file, TIFFTAG_INKSET, INKSET_MULTIINK);
        TIFFSetField(file, TIFFTAG_INKNAMES, int(kind.inks.size()), kind.inks.data());
    }
    if (kind.extra != 0xFFFF) {
        const std::uint16_t extra = std::uint16_t(kind.extra);
        TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &extra);
    }
    std::vector<std::uint16_t> map(3 * 16);
    for (unsigned i = 0; i < map.size(); ++i) map[i] = std::uint16_t(i * 1285);
    if (kind.photometric == PHOTOMETRIC_PALETTE) TIFFSetField(file, TIFFTAG_COLORMAP, &map[0], &map[16], &map[32]);

    const unsigned block_width = kind.tiles ? 16 : kind.width, block_height = kind.tiles           ? 16
                                                                              : kind.height > 1000 ? kind.height
                                                                                                   : 7;
    if (kind.tiles) {
        TIFFSetField(file, TIFFTAG_TILEWIDTH, block_width);
        TIFFSetField(file, TIFFTAG_TILELENGTH, block_height);
    } else {
        TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, block_height);
    }
    const unsigned in_block = kind.planes ? 1 : kind.samples;
    const std::size_t row = (std::size_t{block_width} * in_block * kind.bits + 7) / 8;
    for (unsigned plane = 0; plane < (kind.planes ? kind.samples : 1); ++plane)
        for (unsigned y = 0; y < kind.height; y += block_height)
            for (unsigned x = 0; x < kind.width; x += block_width) {
                std::vector<std::uint8_t> block(row * block_height);
                for (unsigned j = 0; j < block_height; ++j)
                    for (unsigned i = 0; i < block_width * in_block; ++i) {
                        const unsigned value = sampleOf(kind, x + i / in_block, y + j, plane + i % in_block);
                        if (kind.bits == 16)
                            reinterpret_cast<std::uint16_t*>(block.data() + j * row)[i] = std::uint16_t(value);
                        else
                            block[j * row + i * kind.bits / 8] |=
                                std::uint8_t(value << (8 - kind.bits - i * kind.bits % 8));
                    }
                if (kind.tiles)
                    TIFFWriteEncodedTile(file, TIFFComputeTile(file, x, y, 0, std::uint16_t(plane)), block.data(),
                                         tmsize_t(block.size()));
                else
                    TIFFWriteEncodedStrip(file, TIFFComputeStrip(file, y, std::uint16_t(plane)), block.data(),
                                          tmsize_t(row * std::min(block_height, kind.height - y)));
            }
    TIFFWriteDirectory(file);
}

std::string tiffOfSeveral(const std::vector<KIND>& kinds)
{
    const std::string path = "made." + std::to_string(getpid());
    TIFF* const file = TIFFOpen(path.c_str(), kinds[0].mode);
    for (const KIND& kind : kinds) addDirectory(file, kind);
    TIFFClose(file);
    return contentOf(path);
}
std::string tiffFile(const KIND& kind) { return tiffOfSeveral({kind}); }

// A picture of 64 x 64 pixels of one colour. A camera or an editor may have noted its density, too.
std::string jpegFile(unsigned components, J_COLOR_SPACE space, unsigned density, unsigned value, unsigned noted = 0)
{
    JPEGKIND kind{.components = components, .space = space, .quality = 100, .density = density};
    if (components == 4) noted = density;  // these have no other
    if (noted) {
        constexpr char notes[] =
            "Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x1A\0\x05\0\0\0\x01\0\0\0\x16\0\0\0\0\0\0\0\0\0\0\0\x01";
        kind.exif.assign(notes, sizeof notes - 1);
        kind.exif[6 + 25] = char(noted);
    }
    return makeJpeg(kind, [value](unsigned, unsigned) { return value; });
}

// With fewer than 8 bits, all samples are 0.
std::string pngFile(int type, int bits, int interlace, unsigned samples, const std::vector<png_color>& colours = {},
                    const std::vector<png_byte>& opacities = {})
{
    const std::string path = "made." + std::to_string(getpid());
    FILE* const file = std::fopen(path.c_str(), "wb");
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file);
    png_set_IHDR(png, info, 16, 16, bits, type, interlace, PNG_COMPRESSION_TYPE_BASE, PNG_FILTER_TYPE_BASE);
    if (!colours.empty()) png_set_PLTE(png, info, colours.data(), int(colours.size()));
    if (!opacities.empty()) png_set_tRNS(png, info, opacities.data(), int(opacities.size()), nullptr);
    png_set_pHYs(png, info, 2835, 2835, PNG_RESOLUTION_METER);  // 72 dpi
    png_write_info(png, info);
    std::vector<std::vector<png_byte>> rows(16, std::vector<png_byte>(bits < 8 ? 2 : 0));
    std::vector<png_bytep> pointers;
    for (unsigned y = 0; y < 16; ++y) {
        for (unsigned i = 0; i < 16 * samples; ++i)
            for (int byte = 0; byte < bits / 8; ++byte) rows[y].push_back(png_byte(byte + 10 * y + i));
        pointers.push_back(rows[y].data());
    }
    png_write_image(png, pointers.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    std::fclose(file);
    return contentOf(path);
}

// A TIFF of 16 x 8 pixels in one strip, which holds the same bytes again and again.
std::string evenTiff(unsigned photometric, unsigned samples, const std::string& pixel,
                     const std::function<void(TIFF*)>& more = {})
{
    const std::string path = "made." + std::to_string(getpid());
    TIFF* const file = TIFFOpen(path.c_str(), "w");
    for (const auto& [tag, value] :
         std::initializer_list<std::pair<unsigned, unsigned>>{{TIFFTAG_IMAGEWIDTH, 16},
                                                              {TIFFTAG_IMAGELENGTH, 8},
                                                              {TIFFTAG_SAMPLESPERPIXEL, samples},
                                                              {TIFFTAG_BITSPERSAMPLE, 8},
                                                              {TIFFTAG_ROWSPERSTRIP, 8}})
        TIFFSetField(file, tag, value);
    if (photometric != NO_PHOTOMETRIC) TIFFSetField(file, TIFFTAG_PHOTOMETRIC, photometric);
    TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    if (more) more(file);
    std::string strip;
    while (strip.size() < std::size_t(TIFFStripSize(file))) strip += pixel;
    TIFFWriteEncodedStrip(file, 0, strip.data(), TIFFStripSize(file));
    TIFFClose(file);
    return contentOf(path);
}

// One strip of JPEG data, which are of other sizes than the head says.
std::string tiffOfJpeg(unsigned width, unsigned height, const std::string& jpeg)
{
    const std::string path = "made." + std::to_string(getpid());
    TIFF* const file = TIFFOpen(path.c_str(), "w");
    for (const auto& [tag, value] :
         std::initializer_list<std::pair<unsigned, unsigned>>{{TIFFTAG_IMAGEWIDTH, width},
                                                              {TIFFTAG_IMAGELENGTH, height},
                                                              {TIFFTAG_SAMPLESPERPIXEL, 1},
                                                              {TIFFTAG_BITSPERSAMPLE, 8},
                                                              {TIFFTAG_COMPRESSION, COMPRESSION_JPEG},
                                                              {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK},
                                                              {TIFFTAG_ROWSPERSTRIP, height}})
        TIFFSetField(file, tag, value);
    std::string strip = jpeg;
    TIFFWriteRawStrip(file, 0, strip.data(), tmsize_t(strip.size()));
    TIFFClose(file);
    return contentOf(path);
}

// What image editors note of further channels: a name each, then the space of its colour, four numbers and its kind.
struct CHANNEL {
    std::string name;
    unsigned space;
    std::vector<unsigned> numbers;
    unsigned kind = 2;
    std::vector<unsigned> look = {};  // of a maker's colour, in L*a*b*
};
void noteChannels(TIFF* file, const std::vector<CHANNEL>& channels, bool newer)
{
    const auto big = [](unsigned value, unsigned bytes) {
        std::string text;
        while (bytes--) text += char(value >> 8 * bytes);
        return text;
    };
    std::string names, values = newer ? big(1, 4) : "", ids, looks = big(1, 4);
    std::vector<std::uint16_t> kinds;
    for (const CHANNEL& channel : channels) {
        names += char(channel.name.size()) + channel.name;
        values += big(channel.space, 2);
        for (unsigned i = 0; i < 4; ++i) values += big(i < channel.numbers.size() ? channel.numbers[i] : 0, 2);
        values += big(100, 2) + big(channel.kind, 1) + (newer ? "" : big(0, 1));
        ids += big(unsigned(7 + names.size()), 4);
        if (!channel.look.empty()) looks += ids.substr(ids.size() - 4) + big(7, 2);
        for (const unsigned value : channel.look) looks += big(value, 2);
        kinds.push_back(newer && channel.kind == 2 ? EXTRASAMPLE_UNASSALPHA : EXTRASAMPLE_UNSPECIFIED);
    }
    std::string blocks;
    for (const auto& [id, data] :
         {std::pair(1006, names), std::pair(newer ? 1077 : 1007, values), std::pair(1053, ids), std::pair(1067, looks)})
        blocks +=
            "8BIM" + big(id, 2) + big(0, 2) + big(unsigned(data.size()), 4) + data + std::string(data.size() % 2, '\0');
    TIFFSetField(file, TIFFTAG_PHOTOSHOP, unsigned(blocks.size()), blocks.data());
    TIFFSetField(file, TIFFTAG_EXTRASAMPLES, unsigned(kinds.size()), kinds.data());
}

// Little-endian, as written here.
void changeTag(std::string& file, unsigned tag, std::uint32_t value)
{
    const auto number = [&file](std::size_t at, unsigned bytes) {
        std::uint32_t read = 0;
        std::memcpy(&read, &file[at], bytes);
        return read;
    };
    const std::size_t directory = number(4, 4);
    for (unsigned i = 0; i < number(directory, 2); ++i)
        if (const std::size_t entry = directory + 2 + 12 * i; number(entry, 2) == tag)
            std::memcpy(&file[entry + 8], &value, 4);
}

void putBigEndian(std::string& file, std::size_t at, std::uint32_t value, unsigned bytes)
{
    for (unsigned i = 0; i < bytes; ++i) file[at + i] = char(value >> 8 * (bytes - 1 - i));
}

// The head names another picture than the file holds.
std::string pngClaiming(unsigned width, unsigned height, unsigned x_resolution, unsigned y_resolution, int interlace)
{
    std::string file = pngFile(PNG_COLOR_TYPE_RGB, 8, interlace, 3);
    const auto change = [&](const char* chunk, unsigned size, std::uint32_t first, std::uint32_t second) {
        const std::size_t at = file.find(chunk);
        putBigEndian(file, at + 4, first, 4);
        putBigEndian(file, at + 8, second, 4);
        putBigEndian(file, at + 4 + size, std::uint32_t(crc32(0, reinterpret_cast<Bytef*>(&file[at]), 4 + size)), 4);
    };
    change("IHDR", 13, width, height);
    change("pHYs", 9, unsigned(x_resolution / 0.0254 + 1), unsigned(y_resolution / 0.0254 + 1));
    return file;
}

// With the orientation 6 in a camera's notes.
std::string turnedPng()
{
    std::string file = pngFile(PNG_COLOR_TYPE_RGB, 8, PNG_INTERLACE_NONE, 3);
    std::string notes("\0\0\0\x1A"
                      "eXIfMM\0*\0\0\0\x08\0\1\1\x12\0\3\0\0\0\1\0\6\0\0\0\0\0\0\0\0\0\0",
                      38);
    putBigEndian(notes, 34, std::uint32_t(crc32(0, reinterpret_cast<Bytef*>(&notes[4]), 30)), 4);
    return file.insert(8 + 25, notes);  // behind the signature and the head
}

std::string faxOf(unsigned value)
{
    return evenTiff(PHOTOMETRIC_MINISWHITE, 1, value ? std::string(1, '\xFF') : std::string(1, '\0'), [](TIFF* file) {
        TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 1);
        TIFFSetField(file, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
    });
}

// A table of two greys, and pixels of the first.
std::string tiffWithTable(std::uint16_t first, std::uint16_t second)
{
    return evenTiff(PHOTOMETRIC_PALETTE, 1, std::string(1, '\0'), [=](TIFF* file) {
        const std::uint16_t table[] = {first, second};
        TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 1);
        TIFFSetField(file, TIFFTAG_COLORMAP, table, table, table);
    });
}

// By how many megabytes the process grows at most while it does the work.
long growthDuring(const std::function<void()>& work)
{
    const auto peak = [] {
        std::ifstream status("/proc/self/status");
        long kilobytes = 0;
        for (std::string word; status >> word && word != "VmHWM:";) {}
        status >> kilobytes;
        return kilobytes / 1024;
    };
    std::ofstream("/proc/self/clear_refs") << 5;  // forgets the peak so far
    const long before = peak();
    work();
    return peak() - before;
}

}  // namespace

TEST_F(ImageFilter, readsEveryKindOfTiff)
{
    const auto half = [](unsigned value, unsigned sample) { return sample ? value ^ 0x80 : value; };
    const KIND kinds[] = {
        {"plain", PHOTOMETRIC_RGB, 3, 8},
        {"planes apart, deflated", PHOTOMETRIC_RGB, 3, 8, "w", COMPRESSION_ADOBE_DEFLATE, false, true},
        {"large form, other byte order, 16 bits, LZW", PHOTOMETRIC_RGB, 3, 16, "w8b", COMPRESSION_LZW},
        {.what = "CMYK in tiles",
         .photometric = PHOTOMETRIC_SEPARATED,
         .samples = 4,
         .bits = 8,
         .tiles = true,
         .colourspace = CS_CMYK},
        {.what = "planes of tiles",
         .photometric = PHOTOMETRIC_SEPARATED,
         .samples = 4,
         .bits = 16,
         .compression = COMPRESSION_PACKBITS,
         .tiles = true,
         .planes = true,
         .colourspace = CS_CMYK},
        {.what = "named inks",
         .photometric = PHOTOMETRIC_SEPARATED,
         .samples = 5,
         .bits = 8,
         .inks = std::string("Cyan\0Magenta\0Yellow\0Black\0Orange\0", 33),
         .colourspace = CS_SEPARATIONS},
        {.what = "line art",
         .photometric = PHOTOMETRIC_MINISWHITE,
         .samples = 1,
         .bits = 1,
         .compression = COMPRESSION_CCITTFAX4,
         .colourspace = CS_GREY,
         .expected = [](unsigned value, unsigned) { return value ? 0u : 255u; }},
        {.what = "a fax that names no colour model",
         .photometric = NO_PHOTOMETRIC,
         .samples = 1,
         .bits = 1,
         .compression = COMPRESSION_CCITTFAX3,
         .colourspace = CS_GREY,
         .expected = [](unsigned value, unsigned) { return value ? 0u : 255u; }},
        {.what = "palette",
         .photometric = PHOTOMETRIC_PALETTE,
         .samples = 1,
         .bits = 4,
         .expected = [](unsigned value, unsigned sample) { return (16 * sample + value) * 1285 >> 8; }},
        {.what = "L*a*b*",
         .photometric = PHOTOMETRIC_CIELAB,
         .samples = 3,
         .bits = 8,
         .colourspace = CS_LAB,
         .expected = half},
        {.what = "alpha",
         .photometric = PHOTOMETRIC_SEPARATED,
         .samples = 5,
         .bits = 8,
         .extra = EXTRASAMPLE_UNASSALPHA,
         .colourspace = CS_CMYK},
        {.what = "a sample without a meaning",
         .photometric = PHOTOMETRIC_RGB,
         .samples = 4,
         .bits = 8,
         .extra = EXTRASAMPLE_UNSPECIFIED},
        {.what = "one large strip",
         .photometric = PHOTOMETRIC_RGB,
         .samples = 3,
         .bits = 8,
         .width = 1500,
         .height = 1600},
    };
    for (const KIND& kind : kinds) {
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(tiffFile(kind), pages), 1) << kind.what;
        ASSERT_EQ(pages.size(), 1u) << kind.what;
        EXPECT_EQ(canonicalServerColourspace(pages[0].page.files[0]), kind.colourspace) << kind.what;
        ASSERT_EQ(pages[0].page.width, kind.width) << kind.what;
        ASSERT_EQ(pages[0].page.height, kind.height) << kind.what;
        const unsigned planes = pages[0].lines[0]->channels;
        EXPECT_EQ(planes,
                  kind.photometric == PHOTOMETRIC_PALETTE || kind.extra == EXTRASAMPLE_UNSPECIFIED ? 3 : kind.samples)
            << kind.what;
        unsigned wrong = 0;
        for (unsigned y = 0; y < kind.height; y += kind.height / 35)
            for (unsigned x = 0; x < kind.width; ++x)
                for (unsigned plane = 0; plane < planes; ++plane) {
                    const unsigned value = sampleOf(kind, x, y, kind.photometric == PHOTOMETRIC_PALETTE ? 0 : plane);
                    wrong += pages[0].at(x, y).values[plane] != (kind.expected ? kind.expected(value, plane) : value);
                }
        EXPECT_EQ(wrong, 0u) << kind.what;
        if (!kind.inks.empty()) {
            EXPECT_EQ(pages[0].page.colours.at(4).band_type, BAND_ORANGE);
        }
    }
}

TEST_F(ImageFilter, readsJpegAndPng)
{
    const struct {
        const char* what;
        std::string file;
        SERVER_COLOURSPACE colourspace;
        unsigned width;
        PIXEL pixel;
    } cases[] = {
        {"grey at twice the page's resolution", jpegFile(1, JCS_GRAYSCALE, 144, 77), CS_GREY, 32, {{77}}},
        {"colours", jpegFile(3, JCS_RGB, 72, 200), CS_RGB, 64, {{200, 200, 200}}},
        {"inks, which are stored inverted", jpegFile(4, JCS_CMYK, 36, 155), CS_CMYK, 128, {{100, 100, 100, 100}}},
        {"a resolution that no camera notes", jpegFile(4, JCS_CMYK, 2, 155), CS_CMYK, 64, {{100, 100, 100, 100}}},
        {"1 dpi, from a program that knows none", jpegFile(3, JCS_RGB, 1, 200), CS_RGB, 64, {{200, 200, 200}}},
        {"72 dpi, cut off to 71", jpegFile(1, JCS_GRAYSCALE, 71, 77, 72), CS_GREY, 64, {{77}}},
        {"an old note", jpegFile(1, JCS_GRAYSCALE, 144, 77, 72), CS_GREY, 32, {{77}}},
        {"png", pngFile(PNG_COLOR_TYPE_RGB, 8, PNG_INTERLACE_NONE, 3), CS_RGB, 16, {{53, 54, 55}}},
        {"interlaced, with alpha",
         pngFile(PNG_COLOR_TYPE_RGB_ALPHA, 8, PNG_INTERLACE_ADAM7, 4),
         CS_RGB,
         16,
         {{210, 210, 211, 255}}},  // 54, 55, 56 at an opacity of 57, on white
        {"16 bits", pngFile(PNG_COLOR_TYPE_GRAY, 16, PNG_INTERLACE_NONE, 1), CS_GREY, 16, {{51 * 256 + 52}}},
    };
    for (const auto& c : cases) {
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(canonicalServerColourspace(pages[0].page.files[0]), c.colourspace) << c.what;
        EXPECT_EQ(pages[0].page.width, c.width) << c.what;
        EXPECT_EQ(pages[0].at(1, 5), c.pixel) << c.what;
        EXPECT_NE(draw(c.file.substr(0, c.file.size() * 2 / 3), pages), 1) << c.what << ", cut";
    }
}

TEST_F(ImageFilter, fitsPicturesThatNameNoSizeOntoCommonSheets)
{
    using namespace std::string_literals;
    // 72 dpi behind the maker's name
    const std::string camera = "Exif\0\0MM\0*\0\0\0\x08\0\2"
                               "\1\x0F\0\2\0\0\0\4Any\0"
                               "\1\x1A\0\5\0\0\0\1\0\0\0\x22\0\0\0\x48\0\0\0\1"s;
    const std::string unnamed = std::string(camera).replace(17, 1, "\x0E");  // a description in place of the maker
    const std::string editor = "\xFF\xED\0\x2CPhotoshop 3.0\0"
                               "8BIM\3\xED\0\0\0\0\0\x10\0\x48\0\0\0\1\0\1\0\x48\0\0\0\1\0\1"s;
    const auto jpeg = [](unsigned density, const std::string& notes = {}) {
        return makeJpeg({.edge = 1134, .density = density, .exif = notes}, [](unsigned, unsigned) { return 99; });
    };
    const std::string lying = evenTiff(PHOTOMETRIC_MINISBLACK, 1, "c", [](TIFF* file) {
        TIFFSetField(file, TIFFTAG_IMAGEWIDTH, 1600);
        for (const unsigned tag : {TIFFTAG_IMAGELENGTH, TIFFTAG_ROWSPERSTRIP}) TIFFSetField(file, tag, 800);
    });
    const struct {
        const char* what;
        std::string file;
        unsigned width;  // at 72 dpi
        const char* size = "";
        KXQUEUE queue = QUEUE_IMAGE;
        double sheet_width = 0, scale = 1;
    } cases[] = {
        {"without a resolution", jpeg(0), 567, "200 x 200 mm"},
        {"72 dpi in notes alone", jpeg(0, unnamed), 567, "200 x 200 mm"},
        {"a camera's 72 dpi, repeated by a program", jpeg(72, camera), 567, "200 x 200 mm"},
        {"a lying TIFF", lying, 751, "265 x 132 mm"},
        {"drawn at 72 dpi", jpeg(72, unnamed), 1134},
        {"edited at 72 dpi", jpeg(72, camera).insert(20, editor), 1134},
        {"for a layout", jpeg(0), 1134, "", QUEUE_ASSET},
        {"scaled on a sheet", jpeg(0), 567, "200 x 200 mm", QUEUE_IMAGE, 8.27, 0.5},
        {"a little smaller", jpeg(0), 567, "", QUEUE_IMAGE, 8.27, 0.97},
    };
    unsigned number = 6000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        job.queue = c.queue;
        job.media = MEDIASETUP{.cut_sheet_width = c.sheet_width};
        pagesetup.x_scale = pagesetup.y_scale = c.scale;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(pages[0].page.width, c.width) << c.what;
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text + '\n';
        EXPECT_EQ(warnings.empty(), !*c.size) << c.what << ": " << warnings;
        EXPECT_NE(warnings.find(c.size), std::string::npos) << c.what << ": " << warnings;
    }
}

TEST_F(ImageFilter, saysWhichPicturesAreNotProofed)
{
    const KIND page{.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8};
    const struct {
        const char* what;
        std::string file;
        SERVER_COLOURSPACE printer;
        unsigned intent;
        bool says_so;
    } cases[] = {
        {"RGB", jpegFile(3, JCS_RGB, 72, 200), CS_CMYK, 3, true},
        {"two pages, once", tiffOfSeveral({page, page}), CS_CMYK, 3, true},
        {"for daily work", jpegFile(3, JCS_RGB, 72, 200), CS_CMYK, 1, false},
        {"CMYK, which is proofed", jpegFile(4, JCS_CMYK, 72, 155), CS_CMYK, 3, false},
        {"a printer that proofs no RGB at all", jpegFile(3, JCS_RGB, 72, 200), CS_RGB, 3, false},
    };
    unsigned number = 7000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        pagesetup.colourspace = c.printer;
        pagesetup.intent = c.intent;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number).size(), c.says_so) << c.what;
    }
}

TEST_F(ImageFilter, turnsPicturesAsTheirOrientationSays)
{
    // The places in the stored picture of 21 x 70 pixels, of the upright one's first pixel and of the next to it.
    const struct {
        unsigned orientation, width, first[2], right[2], below[2];
    } cases[] = {
        {2, 21, {20, 0}, {19, 0}, {20, 1}}, {3, 21, {20, 69}, {19, 69}, {20, 68}},
        {4, 21, {0, 69}, {1, 69}, {0, 68}}, {5, 70, {0, 0}, {0, 1}, {1, 0}},
        {6, 70, {0, 69}, {0, 68}, {1, 69}}, {7, 70, {20, 69}, {20, 68}, {19, 69}},
        {8, 70, {20, 0}, {20, 1}, {19, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.orientation);
        const KIND kind{.photometric = PHOTOMETRIC_RGB,
                        .samples = 3,
                        .bits = c.orientation % 2 ? 8u : 16u,
                        .orientation = c.orientation};
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(tiffFile(kind), pages), 1);
        EXPECT_EQ(pages[0].page.width, c.width);
        EXPECT_EQ(pages[0].at(0, 0).values[2], sampleOf(kind, c.first[0], c.first[1], 2));
        EXPECT_EQ(pages[0].at(1, 0).values[2], sampleOf(kind, c.right[0], c.right[1], 2));
        EXPECT_EQ(pages[0].at(0, 1).values[2], sampleOf(kind, c.below[0], c.below[1], 2));
    }

    // A photograph of 64 x 64 pixels that is stored at 72 x 144 dpi, with the orientation 6 in a camera's notes.
    std::string photo = jpegFile(3, JCS_RGB, 72, 0);
    photo[17] = char(144);
    photo.insert(20, std::string("\xFF\xE1\0\x1E"
                                 "Exif\0\0MM\0*\0\0\0\x08\0\1\1\x12\0\3\0\0\0\1\0\6\0\0",
                                 32));
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(photo, pages), 1);
    EXPECT_EQ(std::pair(pages[0].page.width, pages[0].page.height), std::pair(32u, 64u));

    std::vector<DRAWN> upright, turned;
    ASSERT_EQ(draw(pngFile(PNG_COLOR_TYPE_RGB, 8, PNG_INTERLACE_NONE, 3), upright), 1);
    ASSERT_EQ(draw(turnedPng(), turned), 1);
    EXPECT_EQ(turned[0].at(15, 2), upright[0].at(2, 0));
}

TEST_F(ImageFilter, showsOnlyWhatAMaskShows)
{
    const KIND rgb{.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8};
    const KIND palette{.photometric = PHOTOMETRIC_PALETTE, .samples = 1, .bits = 4};
    const KIND line_art{.photometric = PHOTOMETRIC_MINISWHITE, .samples = 1, .bits = 1};
    const KIND cmyk{.photometric = PHOTOMETRIC_SEPARATED, .samples = 5, .bits = 8, .extra = EXTRASAMPLE_ASSOCALPHA};
    const KIND photo{
        .photometric = PHOTOMETRIC_YCBCR, .samples = 3, .bits = 8, .compression = COMPRESSION_JPEG, .tiles = true};
    const KIND turned{
        .photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 16, .planes = true, .orientation = ORIENTATION_BOTRIGHT};
    // Pixel by pixel, it shows one and leaves out the next.
    const KIND mask{.photometric = PHOTOMETRIC_MASK,
                    .samples = 1,
                    .bits = 1,
                    .compression = COMPRESSION_ADOBE_DEFLATE,
                    .purpose = FILETYPE_MASK};
    const auto with = [](KIND kind, auto field, auto value) {
        kind.*field = value;
        return kind;
    };
    const KIND tiled = with(with(mask, &KIND::tiles, true), &KIND::compression, COMPRESSION_CCITTFAX4);
    const KIND small = with(mask, &KIND::width, 10), of_bytes = with(mask, &KIND::bits, 8);
    const KIND copy = with(rgb, &KIND::purpose, FILETYPE_REDUCEDIMAGE);
    const KIND mask_of_copy = with(small, &KIND::purpose, FILETYPE_REDUCEDIMAGE | FILETYPE_MASK);
    std::string damaged = tiffOfSeveral({rgb, mask});
    damaged.replace(damaged.rfind("\x78\x9C"), 2, "--");  // begins a strip

    const struct {
        const char* what;
        std::string file;
        KIND picture;
        std::vector<bool> masked;  // each page
        const char* warning = nullptr;
    } cases[] = {
        {"JPEG tiles", tiffOfSeveral({photo, mask}), photo, {true}},
        {"turned, the mask in tiles", tiffOfSeveral({turned, tiled}), turned, {true}},
        {"a palette", tiffOfSeveral({palette, mask}), palette, {true}},
        {"line art", tiffOfSeveral({line_art, mask}), line_art, {true}},
        {"transparent itself", tiffOfSeveral({cmyk, mask}), cmyk, {true}},
        {"smaller copies", tiffOfSeveral({rgb, copy, mask_of_copy, mask}), rgb, {true}},
        {"of the second page", tiffOfSeveral({rgb, rgb, mask}), rgb, {false, true}},
        {"of the first page", tiffOfSeveral({rgb, mask, rgb}), rgb, {true, false}},
        {"of another size", tiffOfSeveral({rgb, small}), rgb, {false}, "has another size"},
        {"of bytes", tiffOfSeveral({rgb, of_bytes}), rgb, {false}, "has more than one bit a pixel"},
        {"damaged", damaged, rgb, {false}, "is damaged"},
    };
    unsigned number = 5000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> whole, pages;
        ASSERT_EQ(draw(tiffFile(c.picture), whole), 1) << c.what;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        ASSERT_EQ(pages.size(), c.masked.size()) << c.what;
        const unsigned turn = c.picture.orientation != ORIENTATION_TOPLEFT;  // the first pixel is another one
        const unsigned opaque = c.picture.bits == 16 ? 65535 : 255;
        unsigned wrong = 0;
        for (unsigned page = 0; page < pages.size(); ++page)
            for (unsigned y = 0; y < c.picture.height; ++y)
                for (unsigned x = 0; x < c.picture.width; ++x) {
                    const PIXEL pixel = pages[page].at(x, y);
                    PIXEL expected = whole[0].at(x, y);
                    if (pixel.values.size() > expected.values.size()) expected.values.push_back(opaque);
                    const bool shown = !c.masked[page] || sampleOf(mask, x, y + turn, 0);
                    wrong += shown ? pixel != expected : pixel.values.back() != 0;
                    // colours that are multiplied by their opacity
                    wrong += !shown && c.picture.extra == EXTRASAMPLE_ASSOCALPHA && pixel.values[0] != 0;
                }
        EXPECT_EQ(wrong, 0u) << c.what;
        std::string warnings;
        for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number))
            warnings += message.text + '\n';
        EXPECT_EQ(warnings.find(c.warning ? c.warning : "mask") != std::string::npos, c.warning != nullptr) << warnings;
    }
}

// A decoder that has become too large for a further picture has finished all the same.
TEST_F(ImageFilter, saysNothingOfHugePicturesThatAreSound)
{
    const KXLOGJOB log(900);
    for (const unsigned width : {150'000, 250'000, 190'000, 250'000}) {
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(tiffFile({.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8, .width = width}), pages), 1);
        EXPECT_EQ(errorsOfJob(900), "") << width;
    }
}

// The process that decodes them has the memory that they claim, as far as its limit goes.
TEST_F(ImageFilter, takesLittleMemoryForWhatASmallFileClaims)
{
    if (has_sanitizer) GTEST_SKIP() << "there is no limit of memory";
    std::string large_tiles =
        tiffFile({.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8, .tiles = true, .width = 16, .height = 16});
    for (const unsigned tag : {TIFFTAG_IMAGEWIDTH, TIFFTAG_TILEWIDTH}) changeTag(large_tiles, tag, 65'000);
    for (const unsigned tag : {TIFFTAG_IMAGELENGTH, TIFFTAG_TILELENGTH}) changeTag(large_tiles, tag, 4096);
    const char* const too_much = "needs more than 300 MB of memory (ghostscript_memory_limit in etc/kx.conf)";
    const struct {
        const char* what;
        std::string file;
        const char* message;
    } cases[] = {
        {"interlaced", pngClaiming(16000, 16000, 72, 72, PNG_INTERLACE_ADAM7), "too short"},
        {"progressive", emptyProgressiveJpeg(16000, 72), too_much},
        {"progressive in a TIFF", tiffOfJpeg(16000, 16000, emptyProgressiveJpeg(16000, 72)), too_much},
        {"with more lines than the TIFF", tiffOfJpeg(60000, 8, emptyProgressiveJpeg(60000, 72)), too_much},
        {"large tiles", large_tiles, too_much},
        {"thousands of texts", pngWithTexts(1000, 2 << 20), too_much},
        {"packed by LZMA", tiffWithLargeDictionary(), too_much},
        {"packed by Zstandard", tiffOfTiles(65'536, 4096, COMPRESSION_ZSTD), too_much},
        {"too large for a page", pngClaiming(1'000'000, 1'000'000, 9, 9, PNG_INTERLACE_NONE), "too large"},
        {"very long", pngClaiming(1, 2'000'000, 9, 9, PNG_INTERLACE_NONE), "damaged"},
        {"stretched", pngClaiming(1'000'000, 1, 1'000'000, 3, PNG_INTERLACE_NONE), "too far apart"},
    };
    limitMemory(300);
    unsigned number = 1000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_LT(growthDuring([&] { EXPECT_EQ(draw(c.file, pages), -1) << c.what; }), 50) << c.what;
        EXPECT_NE(errorsOfJob(number).find(c.message), std::string::npos) << c.what << ": " << errorsOfJob(number);
    }
}

TEST_F(ImageFilter, printsLineArtInBlackInkAlone)
{
    constexpr png_color black{0, 0, 0}, white{255, 255, 255}, red{255, 0, 0};
    const struct {
        const char* what;
        std::string file;
        PIXEL on_inks, on_light;
    } cases[] = {
        {"a fax", faxOf(1), {{0, 0, 0, 255}}, {{0}}},
        {"a TIFF with a colour table", tiffWithTable(0, 65535), {{0, 0, 0, 255}}, {{0}}},
        {"a TIFF with white first", tiffWithTable(65535, 0), {{0, 0, 0, 0}}, {{255}}},
        {"a PNG", pngFile(PNG_COLOR_TYPE_GRAY, 1, PNG_INTERLACE_NONE, 1), {{0, 0, 0, 255}}, {{0}}},
        {"with a colour table",
         pngFile(PNG_COLOR_TYPE_PALETTE, 1, PNG_INTERLACE_NONE, 1, {white, black}),
         {{0, 0, 0, 0}},
         {{255}}},
        {"on clear ground",
         pngFile(PNG_COLOR_TYPE_PALETTE, 1, PNG_INTERLACE_NONE, 1, {black, white}, {255, 0}),
         {{0, 0, 0, 255, 255}},
         {{0, 255}}},
        {"in red",
         pngFile(PNG_COLOR_TYPE_PALETTE, 1, PNG_INTERLACE_NONE, 1, {red, white}),
         {{255, 0, 0}},
         {{255, 0, 0}}},
    };
    for (const auto& c : cases)
        for (const bool inks : {true, false}) {
            pagesetup.colourspace = inks ? CS_CMYK : CS_RGB;
            std::vector<DRAWN> pages;
            ASSERT_EQ(draw(c.file, pages), 1) << c.what;
            EXPECT_EQ(pages[0].at(1, 1), inks ? c.on_inks : c.on_light) << c.what;
        }
}

// Whoever cancels a job doesn't wait for its decoder.
TEST_F(ImageFilter, stopsInTheMiddleOfAPicture)
{
    std::chrono::steady_clock::time_point cancelled;
    std::jthread canceller;
    when_open = [&] {
        canceller = std::jthread([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            cancelled = std::chrono::steady_clock::now();
            KXAbort(abort);
        });
    };
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(emptyProgressiveJpeg(60000, 72), pages), -1);
    EXPECT_LT(std::chrono::steady_clock::now() - cancelled, std::chrono::seconds(2));
}

// The process that decoded it waits for the next one. What the server deletes meanwhile gives its room back at once.
TEST_F(ImageFilter, holdsNoPictureThatIsDone)
{
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(jpegFile(3, JCS_RGB, 72, 0), pages), 1);
    std::error_code ended;
    for (const fs::directory_entry& process : fs::directory_iterator("/proc"))
        for (fs::directory_iterator open(process.path() / "fd", ended), end; open != end; open.increment(ended))
            EXPECT_FALSE(fs::equivalent(open->path(), file, ended)) << open->path();
}

// A damaged decoder could end the server if it cut off memory that the server reads.
TEST_F(ImageFilter, keepsAllOfTheMemoryThatADecoderShares)
{
    std::vector<DRAWN> pages;
    ASSERT_EQ(draw(jpegFile(3, JCS_RGB, 72, 0), pages), 1);
    int shared = 0;
    for (const fs::directory_entry& open : fs::directory_iterator("/proc/self/fd")) {
        std::error_code closed;
        if (!fs::read_symlink(open, closed).string().starts_with("/memfd:pictures")) continue;
        ++shared;
        EXPECT_NE(::ftruncate(std::stoi(open.path().filename()), 0), 0);
    }
    EXPECT_GT(shared, 0);
}

TEST_F(ImageFilter, readsWhatOrdinaryProgramsWrite)
{
    const auto palette = [](unsigned white) {
        return [white](TIFF* file) {
            std::vector<std::uint16_t> red(256), green(256), blue(256);
            red[7] = std::uint16_t(white);
            green[7] = std::uint16_t(white / 2);
            TIFFSetField(file, TIFFTAG_COLORMAP, red.data(), green.data(), blue.data());
        };
    };
    const auto subsampled = [](unsigned factor) {
        return [factor](TIFF* file) { TIFFSetField(file, TIFFTAG_YCBCRSUBSAMPLING, factor, factor); };
    };
    const struct {
        const char* what;
        std::string file;
        PIXEL pixel;
    } cases[] = {
        {"a colour table of 16 bits", evenTiff(PHOTOMETRIC_PALETTE, 1, "\7", palette(65535)), {{255, 127, 0}}},
        {"a colour table of 8 bits", evenTiff(PHOTOMETRIC_PALETTE, 1, "\7", palette(255)), {{255, 127, 0}}},
        {"a colour table and a further sample",
         evenTiff(PHOTOMETRIC_PALETTE, 2, "\7\x40",
                  [&](TIFF* file) {
                      palette(65535)(file);
                      const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
                      TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &alpha);
                  }),
         {{255, 223, 191, 255}}},
        {"YCbCr", evenTiff(PHOTOMETRIC_YCBCR, 3, "\x4C\x55\xFF", subsampled(1)), {{254, 0, 0}}},
        {"YCbCr with few colours",
         evenTiff(PHOTOMETRIC_YCBCR, 3, "\x4C\x4C\x4C\x4C\x55\xFF", subsampled(2)),
         {{254, 0, 0}}},
        {"three channels of no model", evenTiff(NO_PHOTOMETRIC, 3, "\1\2\3"), {{1, 2, 3}}},
        {"four channels of no model", evenTiff(NO_PHOTOMETRIC, 4, "\1\2\3\4"), {{1, 2, 3, 4}}},
    };
    for (const auto& c : cases) {
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(c.file, pages), 1) << c.what;
        EXPECT_EQ(pages.at(0).at(15, 7), c.pixel) << c.what;
        EXPECT_EQ(canonicalServerColourspace(pages[0].page.files[0]),
                  c.pixel.values[3 % c.pixel.values.size()] == 4 ? CS_CMYK : CS_RGB)
            << c.what;
    }
}

TEST_F(ImageFilter, givesInksOfImageEditorsTheirPlatesAndColours)
{
    enum { RGB = 0, HSB = 1, CMYK = 2, BOOK = 3, LAB = 7 };
    const struct {
        const char* what;
        unsigned photometric;
        std::string pixel;
        std::vector<CHANNEL> channels;
        SERVER_COLOURSPACE colourspace;
        PIXEL expected;
        CMYKCOLOUR spot;  // the first
    } cases[] = {
        {"a saved selection",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\xFF",
         {{"Alpha 1", RGB, {65535}, 0}},
         CS_CMYK,
         {{1, 2, 3, 4}},
         {}},
        {"in RGB",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5",
         {{"Gold", RGB, {65535, 32896, 0}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 5}},
         {.name = "Gold", .flags = COLOUR_RGB, .device = {0, 255, 128, 0}}},
        {"in HSB, behind a selection",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5\6",
         {{"Alpha 1", RGB, {65535}, 1}, {"Leaf", HSB, {21845, 65535, 65535}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 6}},
         {.name = "Leaf", .flags = COLOUR_RGB, .device = {0, 0, 255, 0}}},
        {"in L*a*b*",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5",
         {{"Sky", LAB, {6000, 65536 - 1000, 65536 - 3000}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 5}},
         {.name = "Sky", .flags = COLOUR_LAB, .L = 60, .a = -10, .b = -30}},
        {"in CMYK",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5",
         {{"Rose", CMYK, {65535, 0, 32896, 65535}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 5}},
         {.name = "Rose", .device = {0, 0, 255, 127}}},
        {"of a maker's book",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5",
         {{"185 C", BOOK, {4711}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 5}},
         {.name = "185 C", .flags = COLOUR_LAB}},
        {"of a maker's book, beside its look",
         PHOTOMETRIC_SEPARATED,
         "\1\2\3\4\5\6",
         {{"Alpha 1", RGB, {65535}, 1}, {"186 C", BOOK, {4712}, 2, {4800, 6800, 65536 - 4800, 0}}},
         CS_SEPARATIONS,
         {{1, 2, 3, 4, 6}},
         {.name = "186 C", .flags = COLOUR_LAB, .L = 48, .a = 68, .b = -48}},
        {"beside RGB",
         PHOTOMETRIC_RGB,
         "\1\2\3\4",
         {{"White", CMYK, {65535, 65535, 65535, 65535}}},
         CS_RGB_SEPARATIONS,
         {{1, 2, 3, 4}},
         {.name = "White"}},
    };
    for (const auto& c : cases)
        for (const bool newer : {false, true}) {
            SCOPED_TRACE(c.what + std::string(newer ? ", by a newer editor" : ""));
            std::vector<DRAWN> pages;
            ASSERT_EQ(draw(evenTiff(c.photometric, unsigned(c.pixel.size()), c.pixel,
                                    [&](TIFF* file) { noteChannels(file, c.channels, newer); }),
                           pages),
                      1);
            const RIPJOBPAGE& page = pages.at(0).page;
            EXPECT_EQ(pages[0].at(0, 0), c.expected);
            EXPECT_EQ(canonicalServerColourspace(page.files[0]), c.colourspace);
            if (c.spot.name.empty()) continue;
            CMYKCOLOUR spot = page.colours.at(page.colours.size() - 1);
            EXPECT_EQ(spot.channel, unsigned(SEP_EXTRA));
            spot.channel = SEP_NONE;
            EXPECT_TRUE(spot == c.spot);
        }
}

// Pictures in one strip, whose head names twice the lines that they have.
TEST_F(ImageFilter, printsNoMemoryInPlaceOfMissingLines)
{
    const struct {
        unsigned compression, width;
    } cases[] = {{COMPRESSION_CCITTFAX3, 40},
                 {COMPRESSION_CCITTFAX4, 40},
                 {COMPRESSION_CCITTFAX4, 48'100},
                 {COMPRESSION_JBIG, 40}};
    for (const auto& c : cases) {
        std::string fax = tiffFile({.photometric = PHOTOMETRIC_MINISWHITE,
                                    .samples = 1,
                                    .bits = 1,
                                    .compression = c.compression,
                                    .width = c.width,
                                    .height = 1100});
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(fax, pages), 1) << c.compression << ' ' << c.width;
        changeTag(fax, TIFFTAG_IMAGELENGTH, 2200);
        changeTag(fax, TIFFTAG_ROWSPERSTRIP, 2200);
        EXPECT_EQ(draw(fax, pages), -1) << c.compression << ' ' << c.width;
    }

    const std::string jpeg = jpegFile(1, JCS_GRAYSCALE, 72, 50);  // 64 x 64 pixels
    for (const auto& [width, height, result] : {std::tuple(64, 64, 1), {64, 80, -1}, {80, 64, -1}, {64, 200'000, -1}}) {
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(tiffOfJpeg(unsigned(width), unsigned(height), jpeg), pages), result) << width << " x " << height;
    }

    for (const bool tiles : {false, true}) {  // left out
        std::string map = tiffFile(
            {.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8, .tiles = tiles, .width = 16, .height = 16});
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(map, pages), 1) << tiles;
        changeTag(map, tiles ? TIFFTAG_TILEOFFSETS : TIFFTAG_STRIPOFFSETS, 0);
        EXPECT_EQ(draw(map, pages), -1) << tiles;
    }
}

// That is the first error, which lists of jobs show.
TEST_F(ImageFilter, saysInPlainWordsThatATiffIsCutShort)
{
    const std::string whole = tiffFile({.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8, .width = 300});
    const KXLOGJOB log(950);
    std::vector<DRAWN> pages;
    EXPECT_LT(draw(whole.substr(0, whole.size() / 2), pages), 0);
    EXPECT_TRUE(errorsOfJob(950).starts_with("The picture is damaged")) << errorsOfJob(950);
}

TEST_F(ImageFilter, printsNoDamagedJpeg)
{
    const std::string whole = texturedJpeg(256);
    unsigned noticed = 0;
    for (unsigned i = 1; i <= 20; ++i) {
        std::string damaged = whole;
        for (unsigned byte = 0; byte < 8; ++byte) damaged[whole.size() * i / 22 + 600 + byte] ^= char(0x35 + i);
        std::vector<DRAWN> pages;
        noticed += draw(damaged, pages) == -1;
    }
    EXPECT_GE(noticed, 15u);
    const struct {
        const char* what;
        std::string rest;
        int result;
    } cases[] = {
        {"a camera's rest", "12345678", 1},
        {"a scanner's filling", std::string(125, '\0'), 1},
        {"data", whole.substr(2000, 125), -1},
    };
    for (const auto& c : cases) {
        const std::string file = whole.substr(0, whole.size() - 2) + c.rest + "\xFF\xD9";
        std::vector<DRAWN> pages;
        EXPECT_EQ(draw(file, pages), c.result) << c.what;
        EXPECT_EQ(draw(tiffOfJpeg(256, 256, file), pages), c.result) << c.what << ", in a TIFF";
    }
    std::vector<DRAWN> pages;
    EXPECT_EQ(draw(whole.substr(0, whole.size() - 2), pages), 1) << "only the last mark is missing";
    EXPECT_EQ(draw(whole.substr(0, whole.size() - 20), pages), -1) << "the last dots are missing";
}

std::string srgbProfile()
{
    const cmsHPROFILE srgb = cmsCreate_sRGBProfile();
    cmsUInt32Number size = 0;
    cmsSaveProfileToMem(srgb, nullptr, &size);
    std::string profile(size, '\0');
    cmsSaveProfileToMem(srgb, profile.data(), &size);
    cmsCloseProfile(srgb);
    return profile;
}

std::string damagedProfile()
{
    std::string profile = srgbProfile();
    return profile.replace(profile.find("rTRC"), 4, "junk");
}

TEST_F(ImagedPageFilter, givesNoDamagedProfileToTheServer)
{
    for (const bool damaged : {false, true}) {
        const std::string profile = damaged ? damagedProfile() : srgbProfile();
        auto written = OVIMG_Create(file, {.width = 8,
                                           .height = 1,
                                           .image_type = OVIMG_TYPE_RGB,
                                           .x_resolution = 72,
                                           .y_resolution = 72,
                                           .colour_count = 3,
                                           .icc_profile = KXSHAREDBYTES({profile.begin(), profile.end()})});
        const std::vector<std::uint8_t> line(24);
        OVIMG_WriteScanline(*written, line.data(), 0);
        OVIMG_Close(std::move(written));
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(contentOf(file), pages), 1);
        EXPECT_EQ(bool(pages.at(0).page.icc_profile), !damaged);
    }
}

TEST_F(ImageFilter, printsAPictureWithADamagedProfileWithoutIt)
{
    const std::string profile = srgbProfile(), damaged = damagedProfile();
    unsigned number = 3000;
    for (const std::string& one : {profile, damaged}) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        std::string file = jpegFile(3, JCS_RGB, 72, 200);
        std::string marker = "\xFF\xE2" + std::string(2, '\0') + "ICC_PROFILE" + std::string("\0\1\1", 3) + one;
        putBigEndian(marker, 2, std::uint32_t(marker.size() - 2), 2);
        ASSERT_EQ(draw(file.insert(20, marker), pages), 1);
        EXPECT_EQ(bool(pages.at(0).page.icc_profile), one == profile);
        EXPECT_EQ(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 600, number).empty(), one == profile);
    }
}

TEST_F(ImageFilter, saysWhatToDoAboutPicturesThatItCannotRead)
{
    KIND with_sign{.photometric = PHOTOMETRIC_MINISBLACK, .samples = 1, .bits = 16}, with_fractions = with_sign;
    with_sign.sample_format = SAMPLEFORMAT_INT;
    with_fractions.sample_format = SAMPLEFORMAT_IEEEFP;
    std::string jpeg_2000 = tiffFile({.photometric = PHOTOMETRIC_RGB, .samples = 3, .bits = 8});
    changeTag(jpeg_2000, TIFFTAG_COMPRESSION, COMPRESSION_JP2000);
    std::string lossless_jpeg = jpegFile(1, JCS_GRAYSCALE, 72, 0);
    lossless_jpeg[lossless_jpeg.find("\xFF\xC0") + 1] = '\xC3';
    const struct {
        std::string file;
        const char* message;
    } cases[] = {
        {tiffFile(with_sign), "has numbers with a sign"},
        {tiffFile(with_fractions), "has floating-point channels. Save it as RGB or CMYK with 8 or 16 bits"},
        {jpeg_2000, "method 34712, which can't be read. Save it with LZW"},
        {jpeg_2000.substr(0, jpeg_2000.size() / 2), "its end is missing. Send it again"},
        {lossless_jpeg, "Save it again in an image editor"},
        {pngClaiming(2'000'000, 1, 72, 72, PNG_INTERLACE_NONE), "Save it again in an image editor"},
    };
    unsigned number = 4000;
    for (const auto& c : cases) {
        const KXLOGJOB log(++number);
        std::vector<DRAWN> pages;
        EXPECT_LT(draw(c.file, pages), 0) << c.message;
        EXPECT_NE(errorsOfJob(number).find(c.message), std::string::npos) << errorsOfJob(number);
    }
}

TEST_F(ImageFilter, goesOnBehindAPictureThatItCannotRead)
{
    const std::string path = "two." + std::to_string(getpid());
    std::ofstream(path, std::ios::binary) << tiffFile(
        {.photometric = PHOTOMETRIC_MINISBLACK, .samples = 1, .bits = 16, .sample_format = SAMPLEFORMAT_INT});
    TIFF* const file = TIFFOpen(path.c_str(), "a");
    for (const unsigned tag : {TIFFTAG_IMAGEWIDTH, TIFFTAG_IMAGELENGTH, TIFFTAG_PHOTOMETRIC})
        TIFFSetField(file, tag, 1);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8);
    char grey = 77;
    TIFFWriteEncodedStrip(file, 0, &grey, 1);
    TIFFClose(file);

    job.flags2 = JOB2_PAGE_RANGE;
    job.input_pages = {RIPJOBPAGE{.page_number = 2 << 16 | 0xFFFF}};
    std::vector<DRAWN> pages;
    std::string torn = contentOf(path);
    ASSERT_EQ(draw(torn, pages), 1);
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_EQ(pages[0].at(0, 0), (PIXEL{{77}}));

    // When it names a place where there is none, the document ends: asked for further ones, it would fail for ever.
    TIFF* const whole = TIFFOpen(this->file.c_str(), "r");
    TIFFReadDirectory(whole);
    const auto place = static_cast<std::uint32_t>(TIFFCurrentDirOffset(whole)), nowhere = 0x7FFFFFF0u;
    TIFFClose(whole);
    const std::string_view named(reinterpret_cast<const char*>(&place), sizeof place);
    torn.replace(torn.find(named), sizeof place, reinterpret_cast<const char*>(&nowhere), sizeof nowhere);
    const std::string cut = tiffFile({}).substr(0, 100);  // its directory lies at the end
    for (const std::string& file : {torn, cut}) {
        const KXSTEPLOG log(4100);
        EXPECT_LT(draw(file, pages), 0);
        EXPECT_EQ(log.cause(), FAILURE_OF_DOCUMENT) << errorsOfJob(4100);
    }
}

TEST_F(ImageFilter, drawsAPageThatIsTurnedLaterAtTheOtherResolution)
{
    std::vector<DRAWN> pages;
    pagesetup.options1 = ROTATION_90 << 6;
    pagesetup.options2 = OPTION2_SWAP_RESOLUTION;
    ASSERT_EQ(draw(jpegFile(3, JCS_RGB, 72, 0), pages, 144, 72), 1);
    EXPECT_EQ(pages[0].page.width, 64u);
    EXPECT_EQ(pages[0].page.height, 128u);
    EXPECT_EQ(pages[0].page.x_resolution, 144);
}

TEST_F(ImageFilter, keepsTheDetailOfWhatIsToFillAPlace)
{
    const struct {
        const char* what;
        unsigned density;    // of 64 dots; the page has 72 an inch
        double width, crop;  // inches
        unsigned drawn;
    } cases[] = {
        {"its own size", 288, 0, 0, 16},          {"twice as large", 288, 4 / 9., 0, 32},
        {"as large as a house", 288, 100, 0, 64}, {"a quarter of it", 288, 2 / 9., 1 / 6., 64},
        {"a coarse one, smaller", 36, 1, 0, 64},  {"a part of a coarse one", 36, 10, 0.1, 128},
    };
    for (const auto& c : cases) {
        pagesetup.image_width = c.width;
        pagesetup.crop_left = c.crop;
        std::vector<DRAWN> pages;
        ASSERT_EQ(draw(jpegFile(3, JCS_RGB, c.density, 0), pages), 1) << c.what;
        EXPECT_EQ(pages[0].page.width, c.drawn) << c.what;
        EXPECT_NEAR(pages[0].page.width / pages[0].page.x_resolution, 64. / c.density, 1e-6) << c.what;
    }
}
