#pragma once
// Imaged-page files, version 1. Little-endian; data is only appended. 64 bytes at the start point to the newest
// directory, so a reader always finds a whole one, and a writer that was killed leaves what it flushed last.
//
// Start: "OVIMG" 0D 0A 1A; u16 version, u16 size 64, u32 state (1 finished, 2 tiled); u64 place, u32 length, u32 CRC-32
// of the directory; zeros; from byte 60 the CRC-32 of the bytes before it.
//
// Directory: u16 number of fields; for each u16 id, u16 kind, u32 length, data. Then u16 number of levels; for each u32
// width, height, tile width, tile height, first x, first y, lines present, and 16 bytes for each tile, ordered by tile
// row, plane, tile column: u64 place, u32 length, u8 coding, three zeros. A field at its default is left out; an id
// that is not known is skipped. What old readers may skip becomes a new field; anything else a new version.

#include "kxlib/files/unique_fd.h"
#include "kxlib/raster/ovimg.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct OVIMGTILE {
    enum CODING : std::uint8_t {
        MISSING = 0,   // not written yet: empty
        CONSTANT = 1,  // `place` is the sample; no data
        RAW = 2,
        PACKED = 3,             // Zstandard
        PACKED_DIFFERENCES = 4  // of the differences to the sample on the left; 8 and 16 bits
    };
    std::uint64_t place = 0;
    std::uint32_t length = 0;
    std::uint8_t coding = MISSING;
};

// Level 0 is the page; each further one has half the size of the one before. A tile holds one plane and is stored at
// full size, padded with its last column and line.
struct OVIMGLEVEL {
    unsigned width = 0, height = 0, tile_width = 0, tile_height = 0;
    unsigned first_x = 0, first_y = 0;  // of the picture inside the first tile
    unsigned lines = 0;                 // present, from the top
    std::vector<OVIMGTILE> tiles = {};

    unsigned columns() const { return (first_x + width + tile_width - 1) / tile_width; }
    unsigned rows() const { return (first_y + height + tile_height - 1) / tile_height; }
    std::size_t index(unsigned row, unsigned plane, unsigned column, unsigned planes) const
    {
        return (std::size_t{row} * planes + plane) * columns() + column;
    }
    std::size_t lineBytes(unsigned bits) const { return (std::size_t{tile_width} * bits + 7) / 8; }  // of a tile
    std::size_t tileBytes(unsigned bits) const { return lineBytes(bits) * tile_height; }
};
// A level of that page, with missing tiles; empty when it exceeds the limits.
std::optional<OVIMGLEVEL> ovimgLevel(unsigned width, unsigned height, const OVIMGHEADER& page);
// The same for levels 1 and on; none for a small page or one of 1 bit.
std::vector<OVIMGLEVEL> ovimgSmallerLevels(const OVIMGHEADER&);

struct OVIMGDIRECTORY {
    struct FIELD {
        std::uint16_t id = 0, kind = 0;
        std::vector<std::uint8_t> data;
    };
    OVIMGHEADER header;          // `tiled` from the start of the file
    std::vector<FIELD> unknown;  // of newer writers; a crop keeps them
    std::vector<OVIMGLEVEL> levels;
};

// Why the header contradicts itself or exceeds a limit; null when it is sound.
const char* ovimgFault(const OVIMGHEADER&);

// An open file. Any thread may append and read; the first error is logged and stays.
class OVIMGFILE {
public:
    enum MODE { READ, CREATE, EXTEND };
    OVIMGFILE(std::string path, MODE);

    bool good() const { return descriptor_ && !failed_; }
    const std::string& path() const { return path_; }
    // one behind the other; the first one's place
    std::uint64_t append(std::span<const std::span<const std::uint8_t>> parts);
    int read(std::uint64_t place, void* to, std::size_t size) const;  // whole or -1; not logged
    std::uint64_t appendFrom(const OVIMGFILE& from, std::uint64_t place, std::uint64_t size);
    int writeDirectory(const OVIMGDIRECTORY&, bool finished);  // leaves out smaller levels that lack lines
    int close();                                               // -1 after any error since the start

    // Empty after logging when the file is damaged or exceeds a limit. `finished`: its writer has closed it.
    std::optional<OVIMGDIRECTORY> readDirectory(bool& finished) const;
    bool hasNewDirectory() const;  // since the last readDirectory

private:
    void fail(const char* what);
    bool writeAt(std::uint64_t place, std::span<const std::span<const std::uint8_t>> parts);
    const char* parse(OVIMGDIRECTORY&, bool& finished) const;

    std::string path_;
    UniqueFd descriptor_;
    std::mutex appending_;   // the kernel would let the second writer spin
    std::uint64_t end_ = 0;  // under that lock
    std::atomic<bool> failed_ = false;
    mutable std::uint64_t directory_ = 0;  // place of the last one read
};
