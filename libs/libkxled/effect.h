#pragma once
// The animations of the LED window.

#include "libs/libkxled/frame.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>

namespace led {

using TIME = std::chrono::steady_clock::time_point;

class WledEffect {  // draws into a frame that outlives it
public:
    WledEffect(LEDFramebuffer& frame, int frames_per_second) : frame(frame), interval_(1000 / frames_per_second) {}
    virtual ~WledEffect() = default;

    // Starts from scratch; before the first `draw` too.
    void setup(TIME now)
    {
        frame.clear();
        last_frame_.reset();
        time_ = now;
        start(now);
    }

    // Draws the next frame when one is due.
    void draw(TIME now)
    {
        // A timer's ticks come a little early or late, and waiting for the next one would halve the rate.
        constexpr std::chrono::milliseconds jitter(8);
        if (last_frame_ && now - *last_frame_ < interval_ - jitter) return;
        // During a pause the animation stands still, too.
        if (last_frame_) time_ += std::min<TIME::duration>(now - *last_frame_, 4 * interval_);
        last_frame_ = now;
        step(time_);
    }

protected:
    virtual void start(TIME now) = 0;
    virtual void step(TIME now) = 0;
    LEDFramebuffer& frame;

private:
    const std::chrono::milliseconds interval_;
    std::optional<TIME> last_frame_;
    TIME time_;  // of the animation
};

std::unique_ptr<WledEffect> makeFlames(LEDFramebuffer& frame);
std::unique_ptr<WledEffect> makeLife(LEDFramebuffer& frame);
std::unique_ptr<WledEffect> makeSnakes(LEDFramebuffer& frame);
std::unique_ptr<WledEffect> makeSpiral(LEDFramebuffer& frame);
std::unique_ptr<WledEffect> makeComets(LEDFramebuffer& frame);
std::unique_ptr<WledEffect> makeTwinkle(LEDFramebuffer& frame);
std::unique_ptr<WledEffect> makeBouncingBalls(LEDFramebuffer& frame);

struct EFFECTKIND {
    const char* name;
    std::unique_ptr<WledEffect> (*make)(LEDFramebuffer&);
};
// clang-format off
inline constexpr EFFECTKIND effects[] = {  // in the order in which they are shown
    {"Flames",         makeFlames},
    {"Life",           makeLife},
    {"Snake",          makeSnakes},
    {"Spiral",         makeSpiral},
    {"Comet",          makeComets},
    {"Twinkle",        makeTwinkle},
    {"Bouncing Balls", makeBouncingBalls},
};

inline constexpr CRGB brightColours[] = {  // of comets and balls
    {0, 255, 0},   {255, 0, 0},    {0, 0, 255},   {255, 165, 0}, {75, 0, 130},  {0, 255, 255},
    {220, 20, 60}, {255, 20, 147}, {178, 34, 34}, {34, 139, 34}, {124, 252, 0}, {152, 251, 152},
};
// clang-format on

}  // namespace led
