#pragma once

#include "kxlib/raster/ovimg_format.h"
#include "kxlib/threads/parallel.h"

#include <memory>

// Writes the lines of one level. Full rows of tiles are packed on other threads. Who packs a row's last tile writes them
// all: single tiles would keep the cores waiting for the file.
class OVIMGLEVELWRITER {
public:
    OVIMGLEVELWRITER(OVIMGFILE& file, OVIMGLEVEL& level, const OVIMGHEADER& header);
    void write(const std::uint8_t* lines, unsigned count);      // copied
    void flush();                                               // afterwards all lines have their tiles

private:
    struct ROW {
        std::unique_ptr<std::uint8_t[]> pixels, packed;
        unsigned lines = 0;
        std::atomic<unsigned> waiting = 0;                      // tiles
        std::atomic<std::size_t> size = 0;                      // of what is packed
        std::atomic<bool> busy = false;
    };
    ROW* freeRow();
    void pack(ROW&, unsigned number);
    void packTile(ROW&, unsigned number, unsigned plane, unsigned column);

    OVIMGFILE& file_;
    OVIMGLEVEL& level_;
    const unsigned bits_, planes_, compression_;
    const std::size_t plane_, line_;                            // bytes
    std::vector<std::unique_ptr<ROW>> rows_;
    ROW* row_ = nullptr;                                        // that is being filled
    KXTASKGROUP tasks_;
};
