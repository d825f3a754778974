#pragma once
// The image of an ESC/P2 stream: bands of 16 lines, in which each plane with ink is one command of PackBits rows.

#include "plugins/drivers/escp2/common/model.h"

#include <cstdint>
#include <cstdio>
#include <vector>

class BANDWRITER {                       // one page; lines come in order
public:
    // Planes of `bits` each, all `bytes_per_plane_line` a bit plane.
    BANDWRITER(const MODEL& model, const std::vector<std::uint8_t>& colour_ids, unsigned bits, unsigned bytes_per_plane_line, unsigned height,
               bool large_dots_only);
    std::size_t bytesPerLine() const { return line_bytes_; }
    int writeLine(const std::uint8_t* line, FILE* file);   // -1: not all could be written

private:
    static constexpr unsigned ROWS = 16;
    struct BAND {                        // of one plane
        std::uint8_t colour_id = 0;
        std::vector<std::uint8_t> row, command;
        std::size_t size = 0;            // of the command; 0: no ink
    };
    void pack(BAND& band, const std::uint8_t* lines) const;
    int  writeBand(FILE* file);

    const std::uint8_t compression_;
    const unsigned bits_, row_bytes_, height_;
    const bool large_dots_only_;
    std::size_t line_bytes_ = 0;
    unsigned lines_ = 0;                 // received so far
    std::vector<std::uint8_t> held_;     // the lines of the current band, as they came
    std::vector<BAND> bands_;
};
