/*
 * Makes small TIFF, PNG and JPEG pictures with predictable samples and returns them as strings of
 * bytes. The TIFF and PNG makers write a file into the working directory, close it and hand its
 * path to contentOf(), which reads and deletes it. The path depends on the process number alone,
 * so pictures can be made by several processes at once, but not by several threads of one.
 * Variants come from callbacks that set further tags before the samples are written, or from bytes
 * patched in the finished string, where PNG checksums have to be renewed.
 */
#include "filters/images/testing/made_pictures.h"

#include "tests/support/jpeg.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <unistd.h>
#include <zlib.h>

namespace fs = std::filesystem;

// A file that doesn't exist gives an empty string, as removing nothing is no error for fs::remove.
std::string contentOf(const std::string& path)
{
    std::ifstream stream(path, std::ios::binary);
    const std::string content{std::istreambuf_iterator<char>(stream), {}};
    fs::remove(path);
    return content;
}

unsigned sampleOf(const KIND& kind, unsigned x, unsigned y, unsigned sample)
{
    // The product is formed before the mask cuts it to the depth. For x = 1, y = 2 and sample 1
    // the sum is 62: 62 with 8 bits, 14 with 4 bits, and 62 * 257 = 0x3E3E with 16 bits, so a sum
    // below 256 has the same lightness at both greater depths.
    return (37 * sample + 11 * y + 3 * x) * (kind.bits == 16 ? 257 : 1) & ((1u << kind.bits) - 1);
}

namespace {

// Appends one picture to an open file. The tags come before the samples, because the library
// derives the sizes of strips and tiles from them.
void addDirectory(TIFF* file, const KIND& kind)
{
    TIFFSetField(file, TIFFTAG_SUBFILETYPE, kind.purpose);
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, kind.width);
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, kind.height);
    TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, kind.samples);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, kind.bits);
    // Leaving the tag out makes a file whose reader has to find the colour model by itself.
    if (kind.photometric != NO_PHOTOMETRIC) TIFFSetField(file, TIFFTAG_PHOTOMETRIC, kind.photometric);
    TIFFSetField(file, TIFFTAG_COMPRESSION, kind.compression);
    // This tag belongs to the JPEG codec, so it can be set only after the compression. It lets the
    // library take RGB samples and turn them into YCbCr itself.
    if (kind.photometric == PHOTOMETRIC_YCBCR) TIFFSetField(file, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
    TIFFSetField(file, TIFFTAG_PLANARCONFIG, kind.planes ? PLANARCONFIG_SEPARATE : PLANARCONFIG_CONTIG);
    TIFFSetField(file, TIFFTAG_ORIENTATION, kind.orientation);
    TIFFSetField(file, TIFFTAG_SAMPLEFORMAT, kind.sample_format);
    TIFFSetField(file, TIFFTAG_XRESOLUTION, 72.);
    TIFFSetField(file, TIFFTAG_YRESOLUTION, 72.);
    if (!kind.inks.empty()) {
        TIFFSetField(file, TIFFTAG_INKSET, INKSET_MULTIINK);
        // The length goes along because zero bytes separate the names, so the first zero isn't the
        // end of the list.
        TIFFSetField(file, TIFFTAG_INKNAMES, int(kind.inks.size()), kind.inks.data());
    }
    if (kind.extra != 0xFFFF) {
        const std::uint16_t extra = std::uint16_t(kind.extra);
        TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &extra);
    }
    // The library takes 1 << bits entries from each of the three pointers, so 16 a colour are
    // enough for up to 4 bits. The last entry is 47 * 1285 = 60395, which still fits 16 bits.
    std::vector<std::uint16_t> map(3 * 16);
    for (unsigned i = 0; i < map.size(); ++i) map[i] = std::uint16_t(i * 1285);
    if (kind.photometric == PHOTOMETRIC_PALETTE) TIFFSetField(file, TIFFTAG_COLORMAP, &map[0], &map[16], &map[32]);

    // With the usual 21 x 70 pixels there are two columns and five rows of tiles, the outer ones
    // partly filled, or ten strips of 7 lines. A picture higher than 1000 lines goes into a single
    // strip.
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
    // Rows end on a whole byte: 21 samples of 1 bit take (21 + 7) / 8 = 3 bytes.
    const std::size_t row = (std::size_t{block_width} * in_block * kind.bits + 7) / 8;
    // Separate planes are written one behind the other. Strips are as wide as the picture, so the
    // loop over x runs once for them.
    for (unsigned plane = 0; plane < (kind.planes ? kind.samples : 1); ++plane)
        for (unsigned y = 0; y < kind.height; y += block_height)
            for (unsigned x = 0; x < kind.width; x += block_width) {
                // It has to start with zeros, since samples below 16 bits are put in with |=.
                std::vector<std::uint8_t> block(row * block_height);
                for (unsigned j = 0; j < block_height; ++j)
                    for (unsigned i = 0; i < block_width * in_block; ++i) {
                        // For three interleaved samples i = 7 is sample 1 of pixel 2. With
                        // separate planes in_block is 1, and the plane itself is the sample. Tiles
                        // are filled beyond the edge of the picture by the same formula.
                        const unsigned value = sampleOf(kind, x + i / in_block, y + j, plane + i % in_block);
                        // Samples of 16 bits are stored in the byte order of this machine, as the
                        // library expects them. Smaller ones are packed from the highest bit down:
                        // with 1 bit, i = 10 goes to byte 1, shifted by 8 - 1 - 2 = 5.
                        if (kind.bits == 16)
                            reinterpret_cast<std::uint16_t*>(block.data() + j * row)[i] = std::uint16_t(value);
                        else
                            block[j * row + i * kind.bits / 8] |=
                                std::uint8_t(value << (8 - kind.bits - i * kind.bits % 8));
                    }
                // A tile is written whole even at the edge, whereas the last strip has only the
                // lines that are left: with 50 lines, the strip at y = 49 has one.
                if (kind.tiles)
                    TIFFWriteEncodedTile(file, TIFFComputeTile(file, x, y, 0, std::uint16_t(plane)), block.data(),
                                         tmsize_t(block.size()));
                else
                    TIFFWriteEncodedStrip(file, TIFFComputeStrip(file, y, std::uint16_t(plane)), block.data(),
                                          tmsize_t(row * std::min(block_height, kind.height - y)));
            }
    // This also starts an empty directory, so the next picture inherits no tags.
    TIFFWriteDirectory(file);
}

}  // namespace

// The list must not be empty. The first entry's mode opens the file and so holds for the pictures
// behind it, whatever they name themselves.
std::string tiffOfSeveral(const std::vector<KIND>& kinds)
{
    const std::string path = "made." + std::to_string(getpid());
    TIFF* const file = TIFFOpen(path.c_str(), kinds[0].mode);
    for (const KIND& kind : kinds) addDirectory(file, kind);
    TIFFClose(file);
    return contentOf(path);
}
std::string tiffFile(const KIND& kind) { return tiffOfSeveral({kind}); }

std::string jpegFile(unsigned components, J_COLOR_SPACE space, unsigned density, unsigned value, unsigned noted)
{
    JPEGKIND kind{.components = components, .space = space, .quality = 100, .density = density};
    // This overrides what the caller passed.
    if (components == 4) noted = density;  // these have no other
    if (noted) {
        constexpr char notes[] =
            "Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x1A\0\x05\0\0\0\x01\0\0\0\x16\0\0\0\0\0\0\0\0\0\0\0\x01";
        // The length is given because the notes are full of zero bytes; the - 1 drops the one that
        // ends the literal. Only one byte is patched below, so `noted` has to stay below 256.
        kind.exif.assign(notes, sizeof notes - 1);
        kind.exif[6 + 25] = char(noted);
    }
    return makeJpeg(kind, [value](unsigned, unsigned) { return value; });
}

// The picture has 16 x 16 pixels. The head is set first, because the library checks the colour
// table against its type and depth.
std::string pngFile(int type, int bits, int interlace, unsigned samples, const std::vector<png_color>& colours,
                    const std::vector<png_byte>& opacities)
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
    // With 1 bit, two zero bytes are a row of 16 pixels, and the loop below adds nothing, since
    // bits / 8 is 0.
    std::vector<std::vector<png_byte>> rows(16, std::vector<png_byte>(bits < 8 ? 2 : 0));
    std::vector<png_bytep> pointers;
    for (unsigned y = 0; y < 16; ++y) {
        for (unsigned i = 0; i < 16 * samples; ++i)
            for (int byte = 0; byte < bits / 8; ++byte) rows[y].push_back(png_byte(byte + 10 * y + i));
        // The pointer is taken after the row is full, since growing may move its bytes.
        pointers.push_back(rows[y].data());
    }
    // This call goes through the passes of an interlaced picture by itself.
    png_write_image(png, pointers.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    std::fclose(file);
    return contentOf(path);
}

std::string evenTiff(unsigned photometric, unsigned samples, const std::string& pixel,
                     const std::function<void(TIFF*)>& more)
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
    // The callback can still replace tags set above, such as the depth, because the strip is
    // measured and written after it.
    if (more) more(file);
    // `pixel` must not be empty, or the loop would never end. Whole repetitions may overshoot, so
    // the size of the strip, not that of the string, is written: 384 bytes for three samples of 8
    // bits.
    std::string strip;
    while (strip.size() < std::size_t(TIFFStripSize(file))) strip += pixel;
    TIFFWriteEncodedStrip(file, 0, strip.data(), TIFFStripSize(file));
    TIFFClose(file);
    return contentOf(path);
}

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
    // Raw writing bypasses the encoder, so the size inside the JPEG data may differ from the tags.
    TIFFWriteRawStrip(file, 0, strip.data(), tmsize_t(strip.size()));
    TIFFClose(file);
    return contentOf(path);
}

// Call it after the number of samples is set, because the library refuses more extra samples than
// there are samples.
void noteChannels(TIFF* file, const std::vector<CHANNEL>& channels, bool newer)
{
    // The highest byte comes first: 0x1234 in two bytes gives 0x12, then 0x34.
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
        // An entry has 2 + 8 + 2 + 1 = 13 bytes, and the older form adds a spare one to make 14.
        values += big(100, 2) + big(channel.kind, 1) + (newer ? "" : big(0, 1));
        // The names have grown by at least their length byte, so the numbers differ. "Gold" and
        // then "Red" get 7 + 5 = 12 and 7 + 9 = 16.
        ids += big(unsigned(7 + names.size()), 4);
        // The same number leads the entry for the look. Its reader steps by 14 bytes, 4 + 2 + 8,
        // so a look needs four numbers.
        if (!channel.look.empty()) looks += ids.substr(ids.size() - 4) + big(7, 2);
        for (const unsigned value : channel.look) looks += big(value, 2);
        // In the newer form an ink is declared as transparency, which a reader can tell apart only
        // by the editor's own notes.
        kinds.push_back(newer && channel.kind == 2 ? EXTRASAMPLE_UNASSALPHA : EXTRASAMPLE_UNSPECIFIED);
    }
    std::string blocks;
    // Each block has its number, an empty name and the size of its data. A zero byte evens out an
    // odd size without being counted in it.
    for (const auto& [id, data] :
         {std::pair(1006, names), std::pair(newer ? 1077 : 1007, values), std::pair(1053, ids), std::pair(1067, looks)})
        blocks +=
            "8BIM" + big(id, 2) + big(0, 2) + big(unsigned(data.size()), 4) + data + std::string(data.size() % 2, '\0');
    TIFFSetField(file, TIFFTAG_PHOTOSHOP, unsigned(blocks.size()), blocks.data());
    TIFFSetField(file, TIFFTAG_EXTRASAMPLES, unsigned(kinds.size()), kinds.data());
}

// Patches the first directory alone, and changes nothing if the tag isn't there. All four bytes of
// the value field are replaced while type and count stay, so the tag must keep its value in the
// entry, not at an offset.
void changeTag(std::string& file, unsigned tag, std::uint32_t value)
{
    const auto number = [&file](std::size_t at, unsigned bytes) {
        std::uint32_t read = 0;
        std::memcpy(&read, &file[at], bytes);
        return read;
    };
    const std::size_t directory = number(4, 4);
    // The entries of 12 bytes follow a count of two bytes; an entry's value is its last four
    // bytes.
    for (unsigned i = 0; i < number(directory, 2); ++i)
        if (const std::size_t entry = directory + 2 + 12 * i; number(entry, 2) == tag)
            std::memcpy(&file[entry + 8], &value, 4);
}

void putBigEndian(std::string& file, std::size_t at, std::uint32_t value, unsigned bytes)
{
    for (unsigned i = 0; i < bytes; ++i) file[at + i] = char(value >> 8 * (bytes - 1 - i));
}

std::string pngClaiming(unsigned width, unsigned height, unsigned x_resolution, unsigned y_resolution, int interlace)
{
    std::string file = pngFile(PNG_COLOR_TYPE_RGB, 8, interlace, 3);
    // `at` is where the chunk's name stands, with the data 4 bytes behind it. The checksum covers
    // name and data, so it is computed after both numbers are replaced; otherwise a reader would
    // reject the chunk.
    const auto change = [&](const char* chunk, unsigned size, std::uint32_t first, std::uint32_t second) {
        const std::size_t at = file.find(chunk);
        putBigEndian(file, at + 4, first, 4);
        putBigEndian(file, at + 8, second, 4);
        putBigEndian(file, at + 4 + size, std::uint32_t(crc32(0, reinterpret_cast<Bytef*>(&file[at]), 4 + size)), 4);
    };
    change("IHDR", 13, width, height);
    // PNG counts pixels per metre. The + 1 rounds up, so 72 dpi becomes 2835, not 2834, and
    // doesn't fall below what was asked.
    change("pHYs", 9, unsigned(x_resolution / 0.0254 + 1), unsigned(y_resolution / 0.0254 + 1));
    return file;
}

std::string turnedPng()
{
    std::string file = pngFile(PNG_COLOR_TYPE_RGB, 8, PNG_INTERLACE_NONE, 3);
    // The 38 bytes are a length, a name, 26 bytes of data and room for the checksum, which covers
    // the 30 bytes of name and data.
    std::string notes("\0\0\0\x1A"
                      "eXIfMM\0*\0\0\0\x08\0\1\1\x12\0\3\0\0\0\1\0\6\0\0\0\0\0\0\0\0\0\0",
                      38);
    putBigEndian(notes, 34, std::uint32_t(crc32(0, reinterpret_cast<Bytef*>(&notes[4]), 30)), 4);
    // The head chunk takes 4 + 4 + 13 + 4 = 25 bytes.
    return file.insert(8 + 25, notes);  // behind the signature and the head
}

// Other values than 0 set all bits, which are black here because 0 is white. With 1 bit a pixel
// the strip shrinks to 16 bytes before it is compressed.
std::string faxOf(unsigned value)
{
    return evenTiff(PHOTOMETRIC_MINISWHITE, 1, value ? std::string(1, '\xFF') : std::string(1, '\0'), [](TIFF* file) {
        TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 1);
        TIFFSetField(file, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
    });
}

std::string tiffWithTable(std::uint16_t first, std::uint16_t second)
{
    return evenTiff(PHOTOMETRIC_PALETTE, 1, std::string(1, '\0'), [=](TIFF* file) {
        const std::uint16_t table[] = {first, second};
        // The depth must be set before the table: the library then takes two entries a colour,
        // which is what the array has. With the 8 bits set before, it would read 256.
        TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 1);
        TIFFSetField(file, TIFFTAG_COLORMAP, table, table, table);
    });
}
