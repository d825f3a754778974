#pragma once
// Drawings of charts and labels. No window system and no application object: any daemon thread may draw.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

using PEN = std::span<const std::uint8_t>;  // one byte a plane, copied

// A drawing in inches, x right, y down, over a fixed number of byte planes. Later shapes cover earlier ones; negative
// coordinates are drawn and count.
class KXPAINTER {
public:
    explicit KXPAINTER(std::vector<std::string> planes);  // one name a plane, may be empty
    void drawFilledRectangle(PEN, double x, double y, double width, double height);
    void drawRectangle(PEN, double x, double y, double width, double height, double line_width);  // outline
    void drawLine(PEN, double x1, double y1, double x2, double y2, double line_width);
    // tip at (x, y), shaft to x + length
    void drawArrowLeft(PEN, double x, double y, double length, double line_width);
    void drawArrowUp(PEN, double x, double y, double length, double line_width);  // tip at (x, y), shaft to y + length
    void drawText(std::string_view, PEN, double x, double y, double points);  // UTF-8; (x, y): start of the base line
    double textWidth(std::string_view, double points) const;
    // of all drawn; zeros for nothing
    void calculatePageExtents(double& left, double& top, double& right, double& bottom) const;
    void translateOriginToXY(double x, double y);  // moves all drawn so far: its top left corner comes to (x, y)

    // Inside the corners of a frame that surrounds the extents at the two margins: two strokes a corner, `offset` from
    // it.
    void drawInnerCropmarks(PEN, double length, double offset, double margin_x, double margin_y, double line_width);

    const std::vector<std::string>& planes() const { return planes_; }

private:
    friend class PAINTERRASTER;
    struct POINT {
        double x = 0, y = 0;
    };
    struct SHAPE {  // what lies inside the outlines, which may have holes
        std::vector<std::uint8_t> pen;
        std::vector<std::vector<POINT>> outlines;
    };
    void fill(PEN, std::vector<std::vector<POINT>> outlines);

    std::vector<std::string> planes_;
    std::vector<SHAPE> shapes_;
};

// The extents of a drawing at a resolution; any line, pure. A pixel belongs to a shape when its middle does, so edges
// fall on the nearest pixel and text isn't smoothed.
class PAINTERRASTER {
public:
    PAINTERRASTER(const KXPAINTER&, double xdpi, double ydpi, PEN background);
    unsigned width() const { return width_; }
    unsigned height() const { return height_; }
    void readLine(std::uint8_t* planes, unsigned line) const;  // each plane `width` bytes

private:
    // of an outline; x at its top
    struct EDGE {
        double top, bottom, x, slope;
        int turn;
    };
    // lines that it touches
    struct SHAPE {
        std::vector<std::uint8_t> pen;
        unsigned first, end;
        std::vector<EDGE> edges;
    };

    std::vector<std::uint8_t> background_;
    std::vector<SHAPE> shapes_;
    unsigned width_ = 0, height_ = 0;
};
