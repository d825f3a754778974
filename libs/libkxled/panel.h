#pragma once

#include "libs/libkxled/frame.h"

#include <QImage>
#include <QWidget>

namespace led {

// Shows a frame at three quarters of its brightness: a square of LEDs with small gaps, in the middle of a black ground.
class LEDPanel : public QWidget {
public:
    explicit LEDPanel(QWidget* parent = nullptr);
    void draw(const LEDFramebuffer& frame);

protected:
    void paintEvent(QPaintEvent*) override;

private:
    void paintLEDs();

    int columns_ = 0, rows_ = 0;
    std::vector<QRgb> colours_;  // row by row from the top left
    QImage image_;               // of the whole widget
};

}  // namespace led
