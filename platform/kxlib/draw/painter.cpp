/*
 * Records a drawing as closed polygons in inches and later turns them into lines of bytes, one run
 * per plane. Strokes, arrows and letters all become outlines that pass through fill, so the raster
 * knows just one kind of shape. PAINTERRASTER measures the drawing, copies its shapes as sloped
 * edges in pixels, and from then on reads lines without the painter. Calls that measure, move or
 * frame the drawing act on what has been drawn up to then, so their order matters. Text shares one
 * font face in the process, used under its lock.
 */
#include "kxlib/draw/painter.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ft2build.h>
#include <mutex>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

namespace {

// One face for the process. It is only used with its lock held.
struct FONT {
    // Held from loading a glyph until its outline or advance is read, because each load overwrites
    // the face's single glyph slot.
    std::mutex lock;
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    FONT()
    {
        // On failure the face stays null, which drawText and layOut take to mean that there is no
        // text.
        if (FT_Init_FreeType(&library) != 0) return;
        for (const char* file : {"lib/fonts/DejaVuSans.ttf", "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"})
            if (FT_New_Face(library, file, 0, &face) == 0) return;
        KXLOG(LOG_LEVEL_ERROR, "Cannot open the font lib/fonts/DejaVuSans.ttf, charts have no text");
    }
};

FONT& font()
{
    static FONT* const one = new FONT;  // never destroyed: threads may outlive main
    return *one;
}

// The next character of a UTF-8 text; what is none counts as a byte.
unsigned nextCharacter(std::string_view& text)
{
    const auto byte = [&](std::size_t i) { return std::uint8_t(text[i]); };
    const unsigned first = byte(0);
    // The lead byte gives the length. A stray continuation byte, below 0xC0, counts as a character
    // of its own.
    const std::size_t length = first < 0xC0 ? 1 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
    // Keeps the payload bits of the lead byte. For C3 A9 the mask is 0x1F, which leaves 3, and the
    // loop below makes 3 << 6 | 0x29 = 0xE9.
    unsigned character = length == 1 ? first : first & (0x7Fu >> length);
    // A sequence cut off by the end of the text gives its lead byte and uses up the rest, so the
    // caller's loop ends.
    if (length > text.size()) {
        text = {};
        return first;
    }
    for (std::size_t i = 1; i < length; ++i) character = character << 6 | (byte(i) & 0x3F);
    text.remove_prefix(length);
    return character;
}

// Calls `each` for the glyphs of a text with their places, in units of the font; answers the width in inches.
template <class Each> double layOut(FT_Face face, std::string_view text, double points, const Each& each)
{
    double place = 0;
    while (face && !text.empty()) {
        // nextCharacter has already shortened the text, so skipping a glyph that fails to load
        // can't loop forever. Unscaled loading keeps outlines and advances in font units, whatever
        // the point size.
        if (FT_Load_Char(face, nextCharacter(text), FT_LOAD_NO_SCALE | FT_LOAD_NO_BITMAP) != 0) continue;
        each(place);
        place += double(face->glyph->advance.x);
    }
    // With 2048 units to the em, an advance of 1024 at 12 points is 1024 * 12 / 72 / 2048 = 0.083
    // inches.
    return face ? place * points / 72 / face->units_per_EM : 0;
}

// As eight straight pieces: finer than any printed dot of a text.
template <class Outline, class Curve> void addCurve(Outline& outline, const Curve& curve)
{
    // Starts at 1/8 because the curve's first point already ends the outline; the last step, at 1,
    // lands on its end point.
    for (int i = 1; i <= 8; ++i) outline.push_back(curve(i / 8.));
}

}  // namespace

KXPAINTER::KXPAINTER(std::vector<std::string> planes) : planes_(std::move(planes)) {}

void KXPAINTER::fill(PEN pen, std::vector<std::vector<POINT>> outlines)
{
    SHAPE& shape = shapes_.emplace_back();
    shape.pen.assign(pen.begin(), pen.end());
    // Missing plane values become 0 and surplus ones are dropped. readLine relies on this: it
    // writes one plane for each byte of the pen.
    shape.pen.resize(planes_.size());
    shape.outlines = std::move(outlines);
}

void KXPAINTER::drawFilledRectangle(PEN pen, double x, double y, double width, double height)
{
    fill(pen, {{{x, y}, {x + width, y}, {x + width, y + height}, {x, y + height}}});
}

// The stroke is centred on the rectangle's sides. The inner outline runs the opposite way round,
// so the turns cancel in readLine and the middle stays open.
void KXPAINTER::drawRectangle(PEN pen, double x, double y, double width, double height, double line_width)
{
    const double half = line_width / 2, right = x + width, bottom = y + height;
    fill(pen,
         {{{x - half, y - half}, {right + half, y - half}, {right + half, bottom + half}, {x - half, bottom + half}},
          {{x + half, y + half}, {x + half, bottom - half}, {right - half, bottom - half}, {right - half, y + half}}});
}

void KXPAINTER::drawLine(PEN pen, double x1, double y1, double x2, double y2, double line_width)
{
    const double length = std::hypot(x2 - x1, y2 - y1);
    // A line without length has no direction to divide by, so it draws nothing.
    if (length == 0) return;
    // Half the line width at right angles to the line. From (0, 0) to (2, 0) at width 0.1 this is
    // (0, 0.05), giving corners at y 0.05 and -0.05. The ends are cut flat at the end points.
    const double across_x = (y1 - y2) / length * line_width / 2, across_y = (x2 - x1) / length * line_width / 2;
    fill(pen, {{{x1 + across_x, y1 + across_y},
                {x2 + across_x, y2 + across_y},
                {x2 - across_x, y2 - across_y},
                {x1 - across_x, y1 - across_y}}});
}

void KXPAINTER::drawArrowLeft(PEN pen, double x, double y, double length, double line_width)
{
    const double head = length / 4;
    // The shaft starts halfway into the head, so that its blunt end stays hidden. The head is head
    // / 3 high there, which covers line widths up to length / 12.
    drawLine(pen, x + head / 2, y, x + length, y, line_width);
    fill(pen, {{{x, y}, {x + head, y - head / 3}, {x + head, y + head / 3}}});
}

void KXPAINTER::drawArrowUp(PEN pen, double x, double y, double length, double line_width)
{
    const double head = length / 4;
    drawLine(pen, x, y + head / 2, x, y + length, line_width);
    fill(pen, {{{x, y}, {x - head / 3, y + head}, {x + head / 3, y + head}}});
}

void KXPAINTER::drawText(std::string_view text, PEN pen, double x, double y, double points)
{
    FONT& fonts = font();
    // The lock isn't recursive, so nothing below may call textWidth. fill is fine, as it takes no
    // lock.
    const std::lock_guard lock(fonts.lock);
    if (!fonts.face) return;
    struct OUTLINES {
        std::vector<std::vector<POINT>> all;
        double x, y, scale;
        // Font coordinates run upwards from the base line and the drawing's run downwards, hence
        // the minus.
        POINT at(const FT_Vector& point) const { return {x + point.x * scale, y - point.y * scale}; }
        POINT last() const { return all.back().back(); }
    } outlines{{}, x, y, points / 72 / fonts.face->units_per_EM};
    // FreeType calls these for move, line, quadratic and cubic pieces; returning 0 lets it go on.
    // Each contour begins with a move, so the other three find an outline to extend.
    const FT_Outline_Funcs calls{
        [](const FT_Vector* to, void* user) {
            auto& o = *static_cast<OUTLINES*>(user);
            o.all.push_back({o.at(*to)});
            return 0;
        },
        [](const FT_Vector* to, void* user) {
            auto& o = *static_cast<OUTLINES*>(user);
            o.all.back().push_back(o.at(*to));
            return 0;
        },
        [](const FT_Vector* control, const FT_Vector* to, void* user) {
            auto& o = *static_cast<OUTLINES*>(user);
            // Copies, not references: addCurve appends to the same outline, which may move its
            // points in memory.
            const POINT a = o.last(), b = o.at(*control), c = o.at(*to);
            addCurve(o.all.back(), [=](double t) {
                const double s = 1 - t;
                return POINT{s * s * a.x + 2 * s * t * b.x + t * t * c.x, s * s * a.y + 2 * s * t * b.y + t * t * c.y};
            });
            return 0;
        },
        [](const FT_Vector* first, const FT_Vector* second, const FT_Vector* to, void* user) {
            auto& o = *static_cast<OUTLINES*>(user);
            const POINT a = o.last(), b = o.at(*first), c = o.at(*second), d = o.at(*to);
            addCurve(o.all.back(), [=](double t) {
                const double s = 1 - t, p = s * s * s, q = 3 * s * s * t, r = 3 * s * t * t, u = t * t * t;
                return POINT{p * a.x + q * b.x + r * c.x + u * d.x, p * a.y + q * b.y + r * c.y + u * d.y};
            });
            return 0;
        },
        0,
        0};
    // Each glyph becomes a shape of its own, its contours together so that holes stay open. A
    // space has no contours: it adds no shape, but its advance still moves the next glyph.
    layOut(fonts.face, text, points, [&](double place) {
        outlines.all.clear();
        outlines.x = x + place * outlines.scale;
        FT_Outline_Decompose(&fonts.face->glyph->outline, &calls, &outlines);
        if (!outlines.all.empty()) fill(pen, std::move(outlines.all));
    });
}

// The sum of the advances, not the extent of the ink, so it includes trailing spaces. Gives 0 when
// no font could be opened.
double KXPAINTER::textWidth(std::string_view text, double points) const
{
    FONT& fonts = font();
    const std::lock_guard lock(fonts.lock);
    return layOut(fonts.face, text, points, [](double) {});
}

void KXPAINTER::calculatePageExtents(double& left, double& top, double& right, double& bottom) const
{
    left = top = INFINITY;
    right = bottom = -INFINITY;
    for (const SHAPE& shape : shapes_)
        for (const auto& outline : shape.outlines)
            for (const POINT& point : outline) {
                left = std::min(left, point.x);
                right = std::max(right, point.x);
                top = std::min(top, point.y);
                bottom = std::max(bottom, point.y);
            }
    // With no points the limits are still infinite and crossed, which would spoil any arithmetic
    // on them.
    if (left > right) left = top = right = bottom = 0;
}

void KXPAINTER::translateOriginToXY(double x, double y)
{
    double left, top, right, bottom;
    // Measured once before anything moves, so every point gets the same shift.
    calculatePageExtents(left, top, right, bottom);
    for (SHAPE& shape : shapes_)
        for (auto& outline : shape.outlines)
            for (POINT& point : outline) {
                point.x += x - left;
                point.y += y - top;
            }
}

void KXPAINTER::drawInnerCropmarks(PEN pen, double length, double offset, double margin_x, double margin_y,
                                   double line_width)
{
    double left, top, right, bottom;
    // Taken before the first stroke, as the strokes themselves widen the extents. A second call
    // would therefore set its frame around these marks.
    calculatePageExtents(left, top, right, bottom);
    for (const bool at_right : {false, true})
        for (const bool at_bottom : {false, true}) {
            const double x = at_right ? right + margin_x : left - margin_x,
                         y = at_bottom ? bottom + margin_y : top - margin_y;
            // Strokes run from the corner back towards the drawing. With left 0, margin 0.25,
            // offset 0.1 and length 0.2, the corner is at -0.25 and the level stroke goes from
            // -0.15 to 0.05.
            const double inwards_x = at_right ? -1 : 1, inwards_y = at_bottom ? -1 : 1;
            drawLine(pen, x + inwards_x * offset, y, x + inwards_x * (offset + length), y, line_width);
            drawLine(pen, x, y + inwards_y * offset, x, y + inwards_y * (offset + length), line_width);
        }
}

PAINTERRASTER::PAINTERRASTER(const KXPAINTER& painter, double xdpi, double ydpi, PEN background)
    : background_(background.begin(), background.end())
{
    background_.resize(painter.planes_.size());
    double left, top, right, bottom;
    painter.calculatePageExtents(left, top, right, bottom);
    width_ = unsigned(std::lround((right - left) * xdpi));
    height_ = unsigned(std::lround((bottom - top) * ydpi));
    for (const KXPAINTER::SHAPE& drawn : painter.shapes_) {
        // Starts with an empty range of lines, so a shape that gains no edges is dropped below.
        SHAPE shape{drawn.pen, ~0u, 0, {}};
        for (const auto& outline : drawn.outlines)
            for (std::size_t i = 0; i < outline.size(); ++i) {
                // The last point joins the first, so outlines needn't repeat their starting point.
                const KXPAINTER::POINT &from = outline[i], &to = outline[(i + 1) % outline.size()];
                const double x1 = (from.x - left) * xdpi, y1 = (from.y - top) * ydpi, x2 = (to.x - left) * xdpi,
                             y2 = (to.y - top) * ydpi;
                // Lines whose middle lies between the two ends. From y 1.2 to 3.7 gives first 1
                // and end 4: the middles 1.5, 2.5 and 3.5.
                const unsigned first = unsigned(std::ceil(std::min(y1, y2) - 0.5)),
                               end = unsigned(std::ceil(std::max(y1, y2) - 0.5));
                // This also drops level edges, which would divide by zero in the slope.
                if (first == end) continue;  // between the middles of two lines
                const double slope = (x2 - x1) / (y2 - y1);
                // Edges are stored from top to bottom; the turn keeps the direction in which the
                // outline ran.
                shape.edges.push_back(y1 < y2 ? EDGE{y1, y2, x1, slope, 1} : EDGE{y2, y1, x2, slope, -1});
                shape.first = std::min(shape.first, first);
                shape.end = std::max(shape.end, end);
            }
        if (shape.first < shape.end) shapes_.push_back(std::move(shape));
    }
}

void PAINTERRASTER::readLine(std::uint8_t* planes, unsigned line) const
{
    for (std::size_t plane = 0; plane < background_.size(); ++plane)
        std::memset(planes + plane * width_, background_[plane], width_);
    struct CROSSING {
        double x;
        int turn;
    };
    // Keeps its memory from line to line, and one for each thread lets several threads read the
    // same raster at once.
    static thread_local std::vector<CROSSING> crossings;
    const double middle = line + 0.5;
    for (const SHAPE& shape : shapes_) {
        if (line < shape.first || line >= shape.end) continue;
        crossings.clear();
        for (const EDGE& edge : shape.edges)
            if (edge.top <= middle && middle < edge.bottom)
                crossings.push_back({edge.x + (middle - edge.top) * edge.slope, edge.turn});
        std::sort(crossings.begin(), crossings.end(), [](const CROSSING& a, const CROSSING& b) { return a.x < b.x; });
        int inside = 0;
        for (std::size_t i = 0; i + 1 < crossings.size(); ++i) {
            // Inside is wherever the turns don't sum to zero. Across a drawn rectangle they are
            // -1, 1, -1, 1, so the sums -1, 0, -1 paint both sides and leave the middle.
            inside += crossings[i].turn;
            const auto pixel = [this](double x) {
                // The same rule of middles as for lines: 2.3 to 5.6 gives pixels 2 to 5. The clamp
                // keeps memset inside the plane, since width_ is rounded and crossings are
                // computed in floating point.
                return unsigned(std::clamp(std::ceil(x - 0.5), 0., double(width_)));
            };
            const unsigned first = pixel(crossings[i].x), end = pixel(crossings[i + 1].x);
            if (inside && first < end)
                for (std::size_t plane = 0; plane < shape.pen.size(); ++plane)
                    std::memset(planes + plane * width_ + first, shape.pen[plane], end - first);
        }
    }
}
