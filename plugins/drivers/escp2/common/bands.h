#pragma once
// The image of an ESC/P2 stream: bands of 16 lines, in which each plane with ink is one command of PackBits rows.

#include "plugins/drivers/common/bands.h"
#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/escp2/common/model.h"

#include <cstdio>

namespace escp2 {

class BANDWRITER {  // one page; lines come in order
public:
    static constexpr std::size_t LONGEST_ROW = 0xFFFF;  // bytes: the command has 16 bits for it

    // A plane for each colour id, all with the bits of the mode.
    BANDWRITER(const MODEL& model, const PRINTMODE& mode, std::vector<std::uint8_t> colour_ids,
               unsigned bytes_per_bit_plane, unsigned height);
    std::size_t bytesPerLine() const { return bands_.bytesPerLine(); }
    int writeLine(const std::uint8_t* line, FILE* file);  // -1: not all could be written
    int finish(FILE* file) { return out_.finish(file); }  // before anything else goes into the file

private:
    void writePlane(std::size_t plane);

    const COMPRESSION compression_;
    const unsigned bits_;
    const std::vector<std::uint8_t> colour_ids_;
    PACKEDBANDS bands_;
    WRITEBEHIND out_;
};

}  // namespace escp2
