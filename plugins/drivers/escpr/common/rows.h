#pragma once
// The image of one side: a command for each row, with its RGB or grey pixels run-length coded.

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace escpr {

struct SIDEFORMAT {
    unsigned width = 0, height = 0;
    unsigned planes = 3;          // 1: grey
    unsigned bits = 8;            // of the samples that come in, 8 or 16; the printer takes 8
    bool turned = false;          // by 180 degrees
    unsigned left = 0, top = 0;   // where the side begins in the printable area, in pixels
    unsigned incoming_width = 0;  // of the planes that come in; what is beyond `width` and `height` is left out
};

// Lines come in order and are packed in batches, side by side. A turned side is held, packed, until it is finished.
// The commands are appended to `stream`. An int is 0 or, after logging why, -1.
class ROWWRITER {
public:
    static constexpr unsigned MOST_ROWS = 0x10000;  // a command has 16 bits for its row

    explicit ROWWRITER(const SIDEFORMAT& format);
    int add(const std::uint8_t* line, std::string& stream);
    int flush(std::string& stream);  // after the last line
    unsigned lines() const { return lines_; }

    // The commands of a turned side, in pieces that go into the file from the last to the first.
    std::span<const std::string> held() const { return held_; }

private:
    struct ROW {
        std::vector<std::uint8_t> planes, pixels, same_as_next, packed;
        std::size_t length = 0;  // in `packed`
    };
    void pack(ROW& row) const;

    const SIDEFORMAT format_;
    std::vector<ROW> batch_;
    unsigned waiting_ = 0;  // rows of the batch
    unsigned lines_ = 0;    // received so far
    std::vector<std::string> held_;
};

}  // namespace escpr
