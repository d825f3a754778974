#pragma once

#include "kxlib/raster/ovimg_format.h"
#include "kxlib/threads/parallel.h"

#include <memory>

// Writes the lines of one level. Full rows of tiles are packed on other threads, and each tile goes into the file as soon
// as it is ready.
class OVIMGLEVELWRITER {
public:
    OVIMGLEVELWRITER(OVIMGFILE& file, OVIMGLEVEL& level, const OVIMGHEADER& header);
    void write(const std::uint8_t* lines, unsigned count);      // copied
    void flush();                                               // afterwards all lines have their tiles

private:
    struct ROW {
        std::unique_ptr<std::uint8_t[]> pixels;
        unsigned lines = 0;
        std::atomic<unsigned> waiting = 0;                      // tiles
    };
    ROW* freeRow();
    void pack(ROW&, unsigned number);

    OVIMGFILE& file_;
    OVIMGLEVEL& level_;
    const unsigned bits_, planes_, compression_;
    const std::size_t plane_, line_;                            // bytes
    std::vector<std::unique_ptr<ROW>> rows_;
    ROW* row_ = nullptr;                                        // that is being filled
    KXTASKGROUP tasks_;
};
