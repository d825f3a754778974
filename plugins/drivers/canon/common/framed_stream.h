#pragma once
// The raster stream of a page on its way into the print file, where it stands in frames: a header that tells their
// length, then the bytes. An int is 0 or, after logging why, -1.

#include "plugins/drivers/common/print_file.h"

#include <cstdint>
#include <functional>

namespace canon {

struct FRAMING {
    std::size_t shortest = 1;        // of all frames but the last
    std::size_t longest = SIZE_MAX;  // more than this is cut into several frames
    // This makes the header of a frame. `more` is false for the last frame of the stream.
    std::function<std::string(std::size_t length, bool more)> header = {};
};

// One thread uses it. The file must outlive it, and nobody else writes to the file until `finish` has returned.
class FRAMEDSTREAM {
public:
    // `opening` goes to the file as it is, before the first frame.
    FRAMEDSTREAM(FILE* file, FRAMING framing, std::string_view opening);

    // Adds to the stream, and writes the frames that are due.
    int write(std::string_view bytes);

    // Ends the stream with `tail`, writes `closing` behind the last frame and checks the file.
    int finish(std::string_view tail, std::string_view closing);

private:
    void makeFrames(bool more_to_come);

    FILE* const file_;
    const FRAMING framing_;
    std::string waiting_;
    WRITEBEHIND output_;
};

}  // namespace canon
