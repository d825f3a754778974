#pragma once

#include "kxlib/raster/ovimg_format.h"
#include "kxlib/raster/ovimg_memory.h"
#include "kxlib/threads/parallel.h"

#include <memory>

// Reads the lines of one level. Rows of tiles are unpacked on all cores, and those that come next ahead of time.
// For one thread.
class OVIMGREADER {
public:
    OVIMGREADER(const std::string& path, unsigned smallest_width);
    bool good() const { return level_ != nullptr; }
    const OVIMGHEADER& header() const { return header_; }

    // `to` has the format of the file's lines (of one of its planes). -1: the tiles are damaged.
    int readLine(unsigned line, std::uint8_t* to);
    int readPlane(unsigned plane, unsigned line, std::uint8_t* to);
    bool planeIsBlank(unsigned plane, unsigned line, bool negative);

private:
    struct ROW {
        static constexpr unsigned none = ~0U;
        unsigned number = none;
        std::uint64_t used = 0;
        std::unique_ptr<std::uint8_t[]> pixels;              // tile after tile; a constant one leaves its part unused
        std::vector<bool> planes;                            // that were asked for
        std::unique_ptr<std::atomic<bool>[]> damaged;        // planes
        std::vector<std::pair<unsigned, unsigned>> waiting;  // planes and columns that no task has yet
        bool ready = false;                                  // no task is left
        KXTASKGROUP tasks;
    };
    void lookForMore(unsigned line);
    ROW& begin(unsigned number, unsigned first_plane, unsigned planes);
    void start(ROW&, std::size_t tiles);
    const ROW& row(unsigned line, unsigned first_plane, unsigned planes);
    void unpack(ROW&, unsigned plane, unsigned column);
    void copy(const ROW&, unsigned plane, unsigned line, std::uint8_t* to) const;
    void copyBytes(const ROW&, unsigned plane, unsigned line, std::size_t first, std::size_t count,
                   std::uint8_t* to) const;
    const OVIMGTILE& tile(unsigned row, unsigned plane, unsigned column) const
    {
        return level_->tiles[level_->index(row, plane, column, planes_)];
    }
    std::uint8_t* samples(const ROW& row, unsigned plane, unsigned column) const
    {
        return row.pixels.get() + (plane * columns_ + column) * tile_bytes_;
    }
    std::uint8_t empty(unsigned plane) const;
    unsigned emptySample(unsigned plane) const { return empty(plane) ? (1U << header_.bits) - 1 : 0; }

    OVIMGFILE file_;
    OVIMGHEADER header_;
    OVIMGDIRECTORY directory_;
    OVIMGLEVEL* level_ = nullptr;
    bool finished_ = false;
    unsigned planes_ = 0, columns_ = 0, ahead_ = 0, last_row_ = 0;
    std::size_t plane_ = 0, tile_bytes_ = 0;  // bytes: of a plane of a line handed out; of a tile
    std::uint64_t clock_ = 0;
    std::optional<OVIMGMEMORY> memory_;
    std::atomic<bool> logged_ = false;
    std::vector<std::unique_ptr<ROW>> rows_;  // last: its tasks use the others
};
