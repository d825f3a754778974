#pragma once
// The frame that all measuring charts share. Lengths are millimetres.
// The first colour decides for all what the planes are: one of tints, L*a*b* as high and low bytes, RGB, N-colour, else
// CMYK.

#include "kxlib/colour/colours.h"
#include "kxlib/draw/painter.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

class CHARTFRAME {
public:
    static std::unique_ptr<CHARTFRAME> create(const std::vector<KXCOMBOCOLOUR>&, bool one_plane);  // null: no colours
    void patch(const KXCOMBOCOLOUR&, double x, double y, double width, double height);
    void bar(double x, double y, double width, double height);  // black
    void paper(double x, double y, double width, double height);
    void text(std::string_view, double x, double y, double points = 10);
    // instrument, product, date; 2 x points below all drawn
    void footer(std::string_view instrument, double x, double points = 10);
    KXPAINTER& painter() { return *painter_; }  // lines, arrows, outlines, crop marks, moves (inches)
    PEN black() const { return black_; }
    std::unique_ptr<KXPAINTER> finish() { return std::move(painter_); }

private:
    enum KIND { TINTS, LAB, RGB, NCOLOUR, CMYK } kind_ = CMYK;
    std::vector<std::uint8_t> bytesOf(const KXCOMBOCOLOUR&) const;

    std::unique_ptr<KXPAINTER> painter_;
    std::vector<std::uint8_t> black_, paper_;
};
// 0: not possible
unsigned chartPatchesPerRow(std::size_t colours, unsigned wanted, unsigned maximum, bool two_in_last_row);
std::string getSpectrophotometerLabelForRow(unsigned row);  // A ... Z, AA, AB ...
