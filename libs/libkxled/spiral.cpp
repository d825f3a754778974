// A cursor paints one LED a frame and turns left before what it has painted. Boxed in, it erases; boxed in again, it
// paints in a new hue.
#include "libs/libkxled/effect.h"

#include <utility>

namespace led {
namespace {

class SpiralEffect final : public WledEffect {
public:
    explicit SpiralEffect(LEDFramebuffer& frame) : WledEffect(frame, 50) {}

private:
    void start(TIME) override
    {
        x_ = random16(frame.width);
        y_ = random16(frame.height);
        dx_ = 1;
        dy_ = 0;
    }

    void step(TIME) override
    {
        if (random8() == 0) rotate90();
        if (pixelDrawn() || !frame.contains(x_, y_)) rotate90();
        if (pixelDrawn()) changeColour();
        fadeToBlackBy(frame.pixels(), 4);
        frame.drawPixel(x_, y_, erasing_ ? CRGB{} : hsv2rgb({hue_, 240, 255}));
        x_ += dx_;
        y_ += dy_;
    }

    bool pixelDrawn() { return (frame.at(x_, y_) == CRGB{}) == erasing_; }

    // The cursor goes back to the last LED, and from there in the new direction.
    void rotate90()
    {
        x_ -= dx_;
        y_ -= dy_;
        dx_ = -std::exchange(dy_, dx_);
        x_ += dx_;
        y_ += dy_;
    }

    void changeColour()
    {
        if (erasing_) hue_ += 23;
        erasing_ = !erasing_;
    }

    int x_ = 0, y_ = 0, dx_ = 1, dy_ = 0;  // the LED to paint next, and the step
    std::uint8_t hue_ = random8();
    bool erasing_ = false;
};

}  // namespace

std::unique_ptr<WledEffect> makeSpiral(LEDFramebuffer& frame) { return std::make_unique<SpiralEffect>(frame); }

}  // namespace led
