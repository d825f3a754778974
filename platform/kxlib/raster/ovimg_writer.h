#pragma once

#include "kxlib/raster/ovimg_format.h"
#include "kxlib/raster/ovimg_memory.h"
#include "kxlib/threads/parallel.h"

#include <deque>
#include <memory>

// Writes the lines of one level, and makes the smaller ones from its tiles while those are in a core's cache. For one
// thread; full rows of tiles are packed on others. Who packs a row's last tile writes them all: single tiles would keep
// the cores waiting for the file.
class OVIMGWRITER {
public:
    // The first level gets the lines. File and levels are borrowed; the levels' tiles are set when a flush has
    // returned.
    OVIMGWRITER(OVIMGFILE&, std::span<OVIMGLEVEL> levels, const OVIMGHEADER&);
    ~OVIMGWRITER();
    void write(const std::uint8_t* lines, unsigned count);  // copied
    void flush();  // all lines so far have their tiles; after the last line those of the smaller levels too

private:
    struct ROW;
    struct LEVEL {
        OVIMGLEVEL* tiles = nullptr;
        std::size_t most_packing = 0;
        std::deque<std::unique_ptr<ROW>> filling, packing;  // from the top down
        std::vector<std::unique_ptr<ROW>> spare;
    };
    ROW& beginRow(std::size_t level, unsigned number);
    void take(ROW&, const std::uint8_t* lines, unsigned count);
    void startFullRow(std::size_t level);
    void endOldestRow(std::size_t level);
    void start(ROW&);

    // On any thread.
    void packTiles(ROW&);
    void halveTile(const ROW&, unsigned tile) const;
    void store(ROW&);

    OVIMGFILE& file_;
    const unsigned bits_, planes_, compression_;
    const OVIMGMEMORY memory_;  // of the first level; the others together take as much as one more row
    std::vector<LEVEL> levels_;
};
