#pragma once
// What stand-ins write in place of a printer's data: netpbm's PAM, one image for each page.

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

namespace standin {

// Each becomes a line "#name: value" of the header, cut to the length that netpbm reads.
using COMMENTS = std::vector<std::pair<std::string, std::string>>;

struct PAMPAGE {
    unsigned width = 0;
    unsigned height = 0;
    unsigned bits = 8;     // of a sample, 1 to 16
    std::string channels;  // a letter each
    COMMENTS comments;
    bool discard = false;  // only the header is written
};

// A row of pixels whose samples lie side by side, in bytes up to 8 bits and in the machine's 16-bit words above.
struct PIXELS {
    const void* data;
    unsigned samples;  // of a pixel
    unsigned taken;    // the first of them that go into the picture
};

// Writes one page. The header goes out with the first row and each row as it comes. A row's function answers false
// when the sink refused it or the page is full.
class PAMWRITER {
public:
    using SINK = std::function<bool(const std::uint8_t* data, std::size_t length)>;
    PAMWRITER(PAMPAGE page, SINK sink);

    // A row as HP's kits get it: packed planes one after another below 8 bits, with the leftmost pixel in the highest
    // bits of a byte, and whole pixels from 8 bits on.
    bool row(const void* data);
    // A row whose channels come from several bitmaps, one after the other.
    bool row(std::initializer_list<PIXELS> bitmaps);
    // A row in which every byte has that value.
    bool blankRow(std::uint8_t value);

    unsigned rows() const { return rows_; }
    bool full() const { return rows_ == page_.height; }

private:
    std::string header() const;
    bool send();

    const PAMPAGE page_;
    const SINK sink_;
    std::vector<std::uint8_t> row_;
    unsigned rows_ = 0;
};

}  // namespace standin
