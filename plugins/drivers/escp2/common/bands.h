#pragma once
// The image of an ESC/P2 stream: bands of 16 lines, in which each plane with ink is one command of PackBits rows.

#include "plugins/drivers/common/bands.h"
#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/escp2/common/model.h"

#include <cstdio>

namespace escp2 {

// A plane of the lines that come in. One with fewer bits than the print mode prints large dots.
struct BANDPLANE {
    std::uint8_t colour_id = 0;
    unsigned bits = 1;
};

class BANDWRITER {  // one page; lines come in order
public:
    static constexpr std::size_t LONGEST_ROW = 0xFFFF;  // bytes: the command has 16 bits for it

    BANDWRITER(const MODEL& model, const PRINTMODE& mode, std::vector<BANDPLANE> planes, unsigned bytes_per_bit_plane,
               unsigned height);
    std::size_t bytesPerLine() const;
    void begin(std::string_view header) { out_.bytes() += header; }
    int writeLine(const std::uint8_t* line, FILE* file);  // -1: not all could be written
    int finish(std::string_view trailer, FILE* file);     // likewise

private:
    const std::uint8_t* withBitsOfMode(const std::uint8_t* line);
    void writeBand();
    void writePlane(std::size_t plane, PACKEDBANDS::BYTES packed, unsigned rows);
    void moveDown(unsigned rows);

    const MODEL& model_;
    const unsigned bits_, bytes_per_bit_plane_;
    const std::vector<BANDPLANE> planes_;
    std::vector<std::size_t> order_;       // of the planes in a band
    std::vector<std::uint8_t> blank_row_;  // packed
    std::vector<std::uint8_t> widened_;    // a line; empty when all planes have the bits of the mode
    unsigned rows_held_ = 0;
    PACKEDBANDS bands_;
    WRITEBEHIND out_;
};

}  // namespace escp2
