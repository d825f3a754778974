#pragma once
// The modules take a page in bands of 64 lines, with the samples of each pixel side by side.

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace epson_modules {

// The band in work. The driver converts each line straight into the row that it lends:
//
//     if (band.pageIsComplete()) fail;
//     convert(line, band.row());
//     if (band.addRow()) hand data(), top() and bottom() to the module;
class BAND {
public:
    static constexpr unsigned HEIGHT = 64;

    BAND(std::size_t bytes_per_line, unsigned page_height)
        : bytes_per_line_(bytes_per_line), page_height_(page_height), bytes_(HEIGHT * bytes_per_line)
    {
    }

    unsigned linesTaken() const { return lines_; }  // of the page
    bool pageIsComplete() const { return lines_ >= page_height_; }

    // The place of the next line. It still holds a line of the band before.
    std::uint8_t* row() { return bytes_.data() + lines_ % HEIGHT * bytes_per_line_; }

    // Takes the row as written. The answer is true when the band is due: it is full, or the page ends with this line.
    bool addRow()
    {
        ++lines_;
        return lines_ % HEIGHT == 0 || pageIsComplete();
    }

    // These describe the band that holds the last line taken. Its bottom is the page's line behind that one.
    const std::uint8_t* data() const { return bytes_.data(); }
    std::uint32_t bytesPerLine() const { return std::uint32_t(bytes_per_line_); }
    unsigned top() const { return (lines_ - 1) / HEIGHT * HEIGHT; }
    unsigned bottom() const { return lines_; }

    // Fills the rows below the bottom with zeros, for a module that takes a whole last band.
    void clearRest()
    {
        std::fill(bytes_.begin() + std::ptrdiff_t((bottom() - top()) * bytes_per_line_), bytes_.end(), 0);
    }

private:
    std::size_t bytes_per_line_;
    unsigned page_height_, lines_ = 0;
    std::vector<std::uint8_t> bytes_;
};

// Lines of black pages, of 8 or 16 bits, as pixels. Those of other pages go through kxlib's KX_interleavedLineToRGBA
// and KX_interleavedLineToPixel.

// Each pixel is the inverted sample three times, then 0.
void blackLineToRGBA(const std::uint8_t* line, std::uint8_t* pixels, unsigned width, unsigned bits);

// Each pixel is 0 for cyan, magenta and yellow, then a sample of each of the planes, of which black is the first.
void blackLineToInks(const std::uint8_t* line, std::uint8_t* pixels, unsigned width, unsigned planes, unsigned bits);

}  // namespace epson_modules
