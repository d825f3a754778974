/*
 * Turns a frame into pixels in two stages: draw copies and dims the colours and asks for a
 * repaint, and paintEvent later builds the whole widget in image_ from that copy. The frame may
 * therefore change or go away between the two. Before the first draw the widget is just black.
 */
#include "libs/libkxled/panel.h"

#include <QPainter>
#include <algorithm>

namespace led {
namespace {

struct AXIS {  // where the LEDs lie along one side of the widget, in pixels
    // For 32 LEDs on 800 pixels the gap is 3, the size (800 - 99) / 32 = 21, and the 29 pixels
    // left over are halved, so first is 14 + 3 = 17. The members must stay declared in this order,
    // as each is computed from those before it.
    AXIS(int count, int square, int side)
        : gap(int(square / count * 0.1 + 0.5)), size((square - gap * (count + 1)) / count),
          first((side - gap * (count + 1) - size * count) / 2 + gap)
    {
    }
    int start(int led) const { return first + led * (size + gap); }
    const int gap, size, first;
};

}  // namespace

LEDPanel::LEDPanel(QWidget* parent) : QWidget(parent)
{
    setObjectName("16x16 panel");
    setAttribute(Qt::WA_OpaquePaintEvent);
}

void LEDPanel::draw(const LEDFramebuffer& frame)
{
    columns_ = frame.width;
    rows_ = frame.height;
    colours_.resize(frame.pixels().size());
    std::ranges::transform(frame.pixels(), colours_.begin(),
                           [](CRGB led) { return qRgb(led.red * 3 / 4, led.green * 3 / 4, led.blue * 3 / 4); });
    update();
}

void LEDPanel::paintEvent(QPaintEvent*)
{
    if (image_.size() != size()) image_ = QImage(size(), QImage::Format_RGB32);
    image_.fill(Qt::black);
    if (!colours_.empty()) paintLEDs();
    QPainter(this).drawImage(0, 0, image_);
}

void LEDPanel::paintLEDs()
{
    const int square = std::min(width(), height());
    const AXIS across(columns_, square, width()), down(rows_, square, height());
    // 512 LEDs on 400 pixels get a size of 0, and the panel stays black.
    if (across.size <= 0 || down.size <= 0) return;
    const auto line = [&](int y) { return reinterpret_cast<QRgb*>(image_.scanLine(y)); };
    for (int row = 0; row < rows_; ++row) {
        QRgb* const top = line(down.start(row));
        for (int column = 0; column < columns_; ++column)
            std::fill_n(top + across.start(column), across.size, colours_[row * columns_ + column]);
        for (int y = 1; y < down.size; ++y) std::copy_n(top, width(), line(down.start(row) + y));
    }
}

}  // namespace led
