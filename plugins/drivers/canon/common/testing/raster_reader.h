#pragma once
// Reads the raster stream of a Canon print file back, for tests; they link TIFF::TIFF. It shares no code with the
// drivers, and what doesn't fit the format throws.

#include <charconv>
#include <memory>
#include <stdexcept>
#include <string>
#include <sys/mman.h>
#include <tiffio.h>
#include <unistd.h>
#include <vector>

// A row has the unpacked pixels of each plane; they are empty where the command has no data.
using RASTERROW = std::vector<std::string>;

// Takes bytes from the front of a stream.
struct STREAMREADER {
    std::string_view rest;

    void require(bool holds, const std::string& what) const
    {
        if (!holds)
            throw std::runtime_error("expected " + what + ", " + std::to_string(rest.size()) + " bytes from the end");
    }

    bool skip(std::string_view text)
    {
        if (!rest.starts_with(text)) return false;
        rest.remove_prefix(text.size());
        return true;
    }

    void expect(std::string_view text) { require(skip(text), std::string(text)); }

    std::string_view take(std::size_t length)
    {
        require(length <= rest.size(), std::to_string(length) + " bytes");
        const std::string_view taken = rest.substr(0, length);
        rest.remove_prefix(length);
        return taken;
    }

    // The number is decimal, without a sign or leading zeros.
    unsigned number()
    {
        unsigned value = 0;
        std::from_chars(rest.data(), rest.data() + rest.size(), value);
        expect(std::to_string(value));
        return value;
    }
};

// This is the number of bytes that PackBits data stands for. The data must end where a run ends.
inline std::size_t unpackedLength(std::string_view packed)
{
    std::size_t length = 0;
    for (STREAMREADER runs{packed}; !runs.rest.empty();) {
        const int count = static_cast<signed char>(runs.take(1)[0]);
        if (count >= 0) length += runs.take(std::size_t(count) + 1).size();
        else if (count != -128) length += runs.take(1).size() + std::size_t(-count);
    }
    return length;
}

// The planes become the strips of a TIFF file in memory, and libtiff unpacks them. All must be of one length.
inline void unpackWithLibtiff(const std::vector<std::string*>& planes)
{
    if (planes.empty()) return;
    using TIFFFILE = std::unique_ptr<TIFF, void (*)(TIFF*)>;
    const std::size_t length = unpackedLength(*planes[0]);
    const int memory = ::memfd_create("planes", MFD_CLOEXEC);
    TIFFFILE tiff(TIFFFdOpen(::dup(memory), "planes", "w"), TIFFClose);
    TIFFSetField(tiff.get(), TIFFTAG_IMAGEWIDTH, unsigned(length));
    TIFFSetField(tiff.get(), TIFFTAG_IMAGELENGTH, unsigned(planes.size()));
    TIFFSetField(tiff.get(), TIFFTAG_ROWSPERSTRIP, 1u);
    TIFFSetField(tiff.get(), TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(tiff.get(), TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    TIFFSetField(tiff.get(), TIFFTAG_COMPRESSION, COMPRESSION_PACKBITS);
    for (unsigned strip = 0; strip < planes.size(); ++strip)
        TIFFWriteRawStrip(tiff.get(), strip, planes[strip]->data(), std::ssize(*planes[strip]));
    tiff.reset();

    ::lseek(memory, 0, SEEK_SET);
    tiff.reset(TIFFFdOpen(memory, "planes", "r"));
    for (unsigned strip = 0; strip < planes.size(); ++strip) {
        std::string& plane = *planes[strip];
        if (unpackedLength(plane) != length) throw std::runtime_error("the planes differ in length");
        plane.resize(length);
        if (!tiff || TIFFReadEncodedStrip(tiff.get(), strip, plane.data(), -1) != std::ssize(plane))
            throw std::runtime_error("libtiff can't unpack a plane");
    }
}

// Reads from the command that selects PackBits to the end of the stream: the rows, and then the trailer.
inline std::vector<RASTERROW> readRows(STREAMREADER& stream)
{
    stream.expect("\033*b2M");
    std::vector<RASTERROW> rows;
    while (!stream.skip("\033*rC")) {
        RASTERROW& row = rows.emplace_back();
        for (bool last = false; !last;) {
            stream.expect("\033*b");
            const unsigned length = stream.number();
            last = stream.skip("W");
            if (!last) stream.expect("V");
            row.emplace_back(stream.take(length));
        }
        stream.require(row.size() == rows[0].size(), "as many planes as in the first row");
    }
    stream.expect("\033$E\033%-12345X");
    stream.require(stream.rest.empty(), "nothing behind the trailer");

    std::vector<std::string*> with_data;
    for (RASTERROW& row : rows)
        for (std::string& plane : row)
            if (!plane.empty()) with_data.push_back(&plane);
    unpackWithLibtiff(with_data);
    return rows;
}

// This passes over whatever stands before the rows.
inline std::vector<RASTERROW> rowsOfRaster(std::string_view raster)
{
    STREAMREADER stream{raster.substr(raster.find("\033*b2M"))};
    return readRows(stream);
}

// This is pixel x of a plane whose pixels follow each other without a gap, the highest bit first.
inline unsigned pixelOf(const std::string& plane, std::size_t x, unsigned bits)
{
    if (plane.empty()) return 0;
    unsigned pixel = 0;
    for (std::size_t bit = x * bits; bit < (x + 1) * bits; ++bit)
        pixel = pixel << 1 | (plane.at(bit / 8) >> (7 - bit % 8) & 1);
    return pixel;
}
