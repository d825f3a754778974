#pragma once
// The rows of a page as raster transfer commands: ESC * b <length> V for each plane of the printer, W in place of V
// for the last one, each followed by its pixels in PackBits. An int is 0 or, after logging why, -1.

#include "plugins/drivers/canon/common/framed_stream.h"
#include "plugins/drivers/canon/common/plane_format.h"

#include "kxlib/plugins/output_driver.h"

namespace canon {

inline constexpr int NO_PLANE = -1;

struct ROWLAYOUT {
    // For each plane of the printer, this is the plane of the line that it prints, or NO_PLANE. The caller has checked
    // that the line has these planes, and that all its planes are of one depth.
    std::vector<int> planes;
    unsigned printer_bits = 8;  // see PLANEFORMAT
    bool zero_is_blank = true;  // a plane of zeros is sent as a command without data; not so in RGB, where it is black
};

// Lines are held until there are enough to pack them side by side. Nothing allocates after the constructor.
class RASTERROWS {
public:
    RASTERROWS(const OutputDriverObject& object, ROWLAYOUT layout);

    // Each row goes to the stream in one piece. A null line is a row of commands without data.
    int add(const std::uint8_t* line, FRAMEDSTREAM& stream);

    // Writes the rows that are still held; the page's end calls it.
    int flush(FRAMEDSTREAM& stream);

private:
    struct ROW {
        std::vector<std::uint8_t> line, pixels, packed;
        bool has_line = false;
        std::string commands;
    };
    std::size_t packPlane(ROW& row, int plane) const;
    void makeCommands(ROW& row) const;

    const ROWLAYOUT layout_;
    const PLANEFORMAT format_;
    std::vector<ROW> rows_;
    std::size_t held_ = 0;
};

}  // namespace canon
