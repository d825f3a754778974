#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// A drawing in inches, x right, y down, over a fixed number of byte planes. Later shapes cover earlier ones.
using PEN = std::span<const std::uint8_t>;                           // one byte a plane, copied
class KXPAINTER {
public:
    explicit KXPAINTER(std::vector<std::string> planes);   // one name a plane, may be empty
    void drawFilledRectangle(PEN, double x, double y, double width, double height);
    void drawRectangle(PEN, double x, double y, double width, double height, double line_width);  // outline
    void drawLine(PEN, double x1, double y1, double x2, double y2, double line_width);
    void drawArrowLeft(PEN, double x, double y, double length, double line_width);  // tip at (x, y), shaft to x + length
    void drawArrowUp(PEN, double x, double y, double length, double line_width);  // tip at (x, y), shaft to y + length
    void drawText(std::string_view, PEN, double x, double y, double points);  // (x, y): start of the base line
    double textWidth(std::string_view, double points) const;
    void calculatePageExtents(double& left, double& top, double& right, double& bottom) const;  // of all drawn
    void translateOriginToXY(double x, double y);  // moves all drawn so far: its top left corner comes to (x, y)
    void drawInnerCropmarks(PEN, double length, double offset, double margin_x, double margin_y, double line_width);
};
class PAINTERRASTER {                                      // the extents at a resolution; any line, pure
public:
    PAINTERRASTER(const KXPAINTER&, double xdpi, double ydpi, PEN background);
    unsigned width() const, height() const;
    void readLine(std::uint8_t* planes, unsigned line) const;
};
