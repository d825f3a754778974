// Balls fall, bounce at floor and ceiling without loss, and exchange their speeds when they meet.
#include "libs/libkxled/effect.h"

#include <algorithm>

namespace led {
namespace {

constexpr float GRAVITY = 9.81F;  // LEDs a second, each second

// A ball's place follows from its arc, not from adding up frames, so uneven frames cost no
// accuracy. Dropped from rest at 10, it is after one second at 10 - 4.905 = 5.095 with a speed of
// -9.81. A bounce or a meeting just gives it a new arc.
struct BouncingBall {
    struct ARC {
        TIME start;
        float height, velocity;  // at the start; upwards
    };
    int column;
    float height;  // in the last frame
    CRGB colour;
    ARC arc;

    float time(TIME now) const { return std::chrono::duration<float>(now - arc.start).count(); }
    float speed(TIME now) const { return arc.velocity - GRAVITY * time(now); }
    float distance(TIME now) const { return (arc.velocity - GRAVITY / 2 * time(now)) * time(now) + arc.height; }
    // Rounds to the nearest LED; a height just below 0 still gives row 0.
    int row() const { return int(height + 0.5F); }
};

class BouncingBallEffect final : public WledEffect {
public:
    explicit BouncingBallEffect(LEDFramebuffer& frame) : WledEffect(frame, 50) {}

private:
    void start(TIME now) override
    {
        balls_.clear();
        // There are as many balls as columns, but placed at random: a column may get several or
        // none. They start at rest, in row 1 or higher.
        for (int i = 0; i < frame.width; ++i) {
            const int column = random16(frame.width);
            const auto height = float(1 + random16(frame.height - 1));
            balls_.push_back({column, height, brightColours[random8(std::size(brightColours))], {now, height, 0}});
        }
    }

    void step(TIME now) override
    {
        for (BouncingBall& ball : balls_) {
            frame.drawPixel(ball.column, ball.row(), {});
            const float height = ball.distance(now), speed = ball.speed(now);
            // The test of the speed keeps a ball that is still outside after a bounce from being
            // turned round again on its way back.
            if ((height < 0 && speed < 0) || (height > float(frame.height - 1) && speed > 0)) {
                ball.arc = {now, height, -speed};
                ball.height = height;
                continue;
            }
            collide(ball, now);
            ball.height = ball.distance(now);
            frame.drawPixel(ball.column, ball.row(), ball.colour);
        }
    }

    // With the first ball that it passes. Both start a frame ago, so that they part.
    void collide(BouncingBall& ball, TIME now)
    {
        // The braces matter: this form of minmax returns copies, where the one with two arguments
        // would return references, here to a temporary that is gone.
        const auto [low, high] = std::minmax({ball.height, ball.distance(now)});
        for (BouncingBall& other : balls_) {
            if (&other == &ball || other.column != ball.column || other.height < low || other.height > high) continue;
            const TIME start = now - std::chrono::milliseconds(20);
            const float mine = ball.speed(now), theirs = other.speed(now);
            ball.arc = {start, ball.height, theirs};
            other.arc = {start, other.height, mine};
            return;
        }
    }

    std::vector<BouncingBall> balls_;
};

}  // namespace

std::unique_ptr<WledEffect> makeBouncingBalls(LEDFramebuffer& frame)
{
    return std::make_unique<BouncingBallEffect>(frame);
}

}  // namespace led
