#pragma once
// The lines of a picture in a TIFF file, or of its mask.

#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/threads/parallel.h"

#include <atomic>
#include <memory>
#include <string>
#include <tiffio.h>
#include <vector>

using TIFFPTR = std::unique_ptr<TIFF, void (*)(TIFF*)>;

template <class Value> Value field(TIFF* file, unsigned tag, Value missing)
{
    Value value = missing;
    return TIFFGetFieldDefaulted(file, tag, &value) ? value : missing;
}

inline std::uint16_t compressionOf(TIFF* file)
{
    return field<std::uint16_t>(file, TIFFTAG_COMPRESSION, COMPRESSION_NONE);
}
// Their decoders say nothing when rows are missing.
inline bool isFax(unsigned compression)
{
    return compression == COMPRESSION_CCITTRLE || compression == COMPRESSION_CCITTRLEW ||
           compression == COMPRESSION_CCITTFAX3 || compression == COMPRESSION_CCITTFAX4;
}

// How the samples of a directory lie in the file.
struct LAYOUT {
    unsigned width = 0, height = 0, samples = 1, bits = 8;
    unsigned photometric = PHOTOMETRIC_MINISBLACK;
    bool planes = false, tiles = false;  // one plane after the other; in tiles
    unsigned tile_width = 0, rows = 1;   // of a strip or tile
    std::vector<unsigned> taken;         // samples that are delivered, in order
    bool alpha = false;                  // the last of them is no colour
    unsigned negative = 0;               // leading planes that are delivered the other way round
    std::vector<std::uint8_t> palette;   // red, green, blue of each value
    std::uint16_t compression = COMPRESSION_NONE;
    bool converted = false;  // by the library, to 8 bits of RGB
    std::size_t rowSize() const { return (std::size_t{width} * bits * (planes ? 1 : samples) + 7) / 8; }
    bool hasPossibleWidth() const { return width && width <= OVIMG_WIDEST && tile_width && tile_width <= OVIMG_WIDEST; }
    bool hasPossibleHeight() const { return height && height <= OVIMG_HIGHEST && (!tiles || rows <= 4096); }
};
LAYOUT layoutOf(TIFF* file);  // of its directory, but for the colours

// A TIFF file that stands at one of its directories, whose lines are decoded ahead on several threads.
class TIFFLINES {
public:
    explicit TIFFLINES(const std::string& path);
    TIFF* file() const { return readers_[0].get(); }       // null: it can't be opened
    void begin(LAYOUT layout, const SCANLINEBUF& format);  // of its directory's lines; 1 bit: as they lie in the file
    void end();                                            // before the file moves to another directory
    int read(std::uint8_t* to);                            // the next line; non-zero: it is missing or damaged
    unsigned lineInWork() const { return in_blocks_ ? current_->first : line_; }  // or the first of several

private:
    struct LINES {  // decoded ahead
        unsigned first = 0, lines = 0;
        std::unique_ptr<std::uint8_t[]> pixels;
        std::atomic<bool> damaged = false;
    };

    void start();
    void fetch(LINES& lines, unsigned first);  // decodes the lines from `first` on, beside the caller's work
    template <class Decode>
    bool decodeRows(std::uint8_t* to, std::size_t size, std::size_t row_size, const Decode& decode) const;
    int convert(TIFF* file, std::uint32_t* pixels, const LINES& lines, unsigned start, unsigned row,
                unsigned rows) const;
    int decode(std::size_t reader, LINES& lines, unsigned start) const;
    int readRow(std::uint8_t* to);

    std::string path_;
    std::atomic<bool> warned_ = false;  // of missing content
    std::vector<TIFFPTR> readers_;
    std::size_t block_size_ = 0, tile_size_ = 0;  // bytes that a reader needs: a row of strips or tiles, and one tile
    std::vector<std::unique_ptr<std::uint8_t[]>> blocks_;  // of each reader, where they are large
    LAYOUT layout_;
    SCANLINEBUF format_;
    bool reading_ = false, in_blocks_ = false;
    unsigned line_ = 0, group_lines_ = 0;
    LINES lines_[2];
    LINES *current_ = &lines_[0], *other_ = &lines_[1];
    KXTASKGROUP ahead_;  // last: it ends before what it uses
};
