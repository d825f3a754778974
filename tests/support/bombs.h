#pragma once
// Small picture files that are gigabytes once they are unpacked.

#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>
#include <tiffio.h>
#include <unistd.h>
#include <vector>
#include <zlib.h>

inline std::string bigEndianBytes(std::uint32_t value)
{
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

inline std::string pngChunk(const std::string& type_and_data)
{
    const auto sum = crc32(0, reinterpret_cast<const Bytef*>(type_and_data.data()), uInt(type_and_data.size()));
    return bigEndianBytes(std::uint32_t(type_and_data.size() - 4)) + type_and_data + bigEndianBytes(std::uint32_t(sum));
}

inline std::string deflated(Bytef byte, std::uint64_t count)
{
    std::vector<Bytef> bytes(1 << 20, byte), packed(1 << 16);
    std::string all;
    z_stream stream{};
    deflateInit(&stream, 1);
    for (int result = Z_OK; result != Z_STREAM_END;) {
        if (!stream.avail_in) {
            stream.next_in = bytes.data();
            stream.avail_in = uInt(std::min<std::uint64_t>(count, bytes.size()));
            count -= stream.avail_in;
        }
        stream.next_out = packed.data();
        stream.avail_out = uInt(packed.size());
        result = deflate(&stream, count ? Z_NO_FLUSH : Z_FINISH);
        all.append(reinterpret_cast<char*>(packed.data()), packed.size() - stream.avail_out);
    }
    deflateEnd(&stream);
    return all;
}

// A grey picture in black. `chunks` stand before its pixels.
inline std::string blackPng(unsigned edge, const std::string& chunks = {})
{
    const std::string head = "IHDR" + bigEndianBytes(edge) + bigEndianBytes(edge) + std::string("\x08\0\0\0\0", 5);
    return "\x89PNG\r\n\x1A\n" + pngChunk(head) + chunks +
           pngChunk("IDAT" + deflated(0, std::uint64_t{edge} * (edge + 1))) + pngChunk("IEND");
}

// Each of the texts has that many bytes.
inline std::string pngWithTexts(unsigned count, std::size_t size)
{
    const std::string text = pngChunk("zTXtname" + std::string(2, '\0') + deflated('x', size));
    std::string texts;
    while (count--) texts += text;
    return blackPng(16, texts);
}

// Eight tiles of that height, which is a multiple of 16.
inline std::string tiffOfTiles(unsigned width, unsigned height, unsigned compression)
{
    const std::string path = "tiles." + std::to_string(getpid()) + ".tif";
    constexpr unsigned tiles = 8;
    TIFF* const file = TIFFOpen(path.c_str(), "w");
    for (const auto& [tag, value] :
         std::initializer_list<std::pair<unsigned, unsigned>>{{TIFFTAG_IMAGEWIDTH, width},
                                                              {TIFFTAG_IMAGELENGTH, tiles * height},
                                                              {TIFFTAG_SAMPLESPERPIXEL, 1},
                                                              {TIFFTAG_BITSPERSAMPLE, 8},
                                                              {TIFFTAG_COMPRESSION, compression},
                                                              {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK},
                                                              {TIFFTAG_TILEWIDTH, width},
                                                              {TIFFTAG_TILELENGTH, height}})
        TIFFSetField(file, tag, value);
    std::vector<std::uint8_t> tile(std::size_t{width} * height, 255);
    for (unsigned i = 0; i < tiles; ++i) TIFFWriteEncodedTile(file, i, tile.data(), tmsize_t(tile.size()));
    TIFFClose(file);
    std::ifstream stream(path, std::ios::binary);
    const std::string content{std::istreambuf_iterator<char>(stream), {}};
    std::filesystem::remove(path);
    return content;
}

// A sound square picture in colours, without a resolution. All of its strips are the same bytes of the file.
inline std::string hugeTiff(std::uint32_t edge)
{
    constexpr std::uint32_t lines = 16, channels = 3;
    std::vector<Bytef> strip(std::size_t{edge} * channels * lines);
    for (std::size_t i = 0; i < strip.size(); ++i) strip[i] = Bytef(i % 291 * 7 + i / 100'000);
    uLongf size = compressBound(uLong(strip.size()));
    std::vector<Bytef> packed(size);
    compress2(packed.data(), &size, strip.data(), uLong(strip.size()), 1);
    packed.resize((size + 1) / 2 * 2);

    const auto bytes = [](auto... numbers) {
        std::string all;
        (all.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
        return all;
    };
    constexpr std::uint32_t start = 8;
    const std::uint32_t strips = edge / lines, offsets = start + std::uint32_t(packed.size()),
                        sizes = offsets + 4 * strips, depths = sizes + 4 * strips, directory = depths + 8;
    std::string file = "II*" + bytes('\0', directory) + std::string(packed.begin(), packed.end());
    for (const std::uint32_t value : {start, std::uint32_t(size)})
        for (std::uint32_t i = 0; i < strips; ++i) file += bytes(value);
    for (int i = 0; i < 4; ++i) file += bytes(std::uint16_t{8});
    const struct {
        std::uint16_t tag, type;
        std::uint32_t count, value;
    } entries[] = {{TIFFTAG_IMAGEWIDTH, TIFF_LONG, 1, edge},
                   {TIFFTAG_IMAGELENGTH, TIFF_LONG, 1, strips * lines},
                   {TIFFTAG_BITSPERSAMPLE, TIFF_SHORT, channels, depths},
                   {TIFFTAG_COMPRESSION, TIFF_SHORT, 1, COMPRESSION_ADOBE_DEFLATE},
                   {TIFFTAG_PHOTOMETRIC, TIFF_SHORT, 1, PHOTOMETRIC_RGB},
                   {TIFFTAG_STRIPOFFSETS, TIFF_LONG, strips, offsets},
                   {TIFFTAG_SAMPLESPERPIXEL, TIFF_SHORT, 1, channels},
                   {TIFFTAG_ROWSPERSTRIP, TIFF_LONG, 1, lines},
                   {TIFFTAG_STRIPBYTECOUNTS, TIFF_LONG, strips, sizes}};
    file += bytes(std::uint16_t(std::size(entries)));
    for (const auto& entry : entries) file += bytes(entry);
    return file + bytes(std::uint32_t{0});
}

// The heads of its data ask for a dictionary of 4 GB.
inline std::string tiffWithLargeDictionary()
{
    std::string file = tiffOfTiles(64, 16, COMPRESSION_LZMA);
    constexpr std::string_view start("\xFD\x37zXZ\0", 6), filter("\x21\x01", 2);
    for (std::size_t at = file.find(start); at != file.npos; at = file.find(start, at + 1)) {
        const std::size_t block = at + 12, size = 4 * std::size_t(file[block]);
        file[file.find(filter, block) + 2] = 40;
        const auto sum = std::uint32_t(crc32(0, reinterpret_cast<Bytef*>(&file[block]), uInt(size)));
        std::memcpy(&file[block + size], &sum, 4);
    }
    return file;
}
