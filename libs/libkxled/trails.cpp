// Comets and snakes: points that move over a frame that fades, and so drag a tail.
#include "libs/libkxled/effect.h"

#include "kxlib/system/random.h"

namespace led {
namespace {

// The shift leaves 0 to 63 of the 16 random bits, so a fade lies between 32 and 95: never so small
// that tails stay for long, and still within a byte.
std::uint8_t randomFade() { return std::uint8_t(32 + (random16() >> 10)); }
bool tossCoin() { return random8() >= 128; }

struct Comet {  // runs along a row; at its end it bounces back or comes in at the other
    float position;
    int row;
    bool reverse, bounce;
    CRGB colour;
    // Left out of the initialiser in CometEffect::start, so that this default runs for each comet
    // and draws it a speed of its own.
    float speed = float(KX_randomDoubleInRange(0.25, 3.0));  // LEDs a frame

    // Draws first and moves afterwards, so the starting position is shown, too.
    void draw(LEDFramebuffer& frame)
    {
        frame.addRow(position, row, speed, colour);
        const float next = reverse ? position - speed : position + speed;
        // With 32 LEDs, position 30 and speed 2.5, next is 32.5 and lies beyond 31. A bouncing
        // comet only turns round here: it is drawn at 30 once more and then at 27.5. Another one
        // comes in at 2.5, or at 29.5 when it runs in reverse.
        const bool at_the_end = reverse ? next < 0 : next > float(frame.width - 1);
        if (!at_the_end) position = next;
        else if (bounce) reverse = !reverse;
        else position = reverse ? float(frame.width) - speed : speed;
    }
};

class CometEffect final : public WledEffect {
public:
    explicit CometEffect(LEDFramebuffer& frame) : WledEffect(frame, 25) {}

private:
    void start(TIME) override
    {
        // A frame 32 high gets 8 plus 0 to 15 comets.
        const int count = frame.height / 4 + random16(frame.height / 2);
        fade_ = randomFade();
        comets_.clear();
        for (int i = 0; i < count; ++i)
            comets_.push_back({.position = float(random16(frame.width)),
                               .row = random16(frame.height),
                               .reverse = tossCoin(),
                               .bounce = tossCoin(),
                               .colour = brightColours[i % std::size(brightColours)]});
    }

    void step(TIME) override
    {
        // Fading comes before drawing, so the new heads keep their full colour and what earlier
        // frames left gets darker with each step.
        fadeToBlackBy(frame.pixels(), fade_);
        for (Comet& comet : comets_) comet.draw(frame);
    }

    std::vector<Comet> comets_;
    std::uint8_t fade_ = 0;
};

struct Snake {  // crawls one LED a frame, turns at random, and turns away from the edges
    // The order counts: alongX() needs both X directions last, and SnakeEffect::start casts a
    // number from 0 to 3 to this type.
    enum DIRECTION { DIR_Y_MINUS, DIR_Y_PLUS, DIR_X_MINUS, DIR_X_PLUS };
    int x, y;
    DIRECTION direction;
    CRGB colour;
    unsigned steps = 0;

    bool alongX() const { return direction >= DIR_X_MINUS; }
    // Goes over to the other axis, so a snake never reverses into its own tail; `plus` picks the
    // sign there.
    void turn(bool plus)
    {
        if (alongX()) direction = plus ? DIR_Y_PLUS : DIR_Y_MINUS;
        else direction = plus ? DIR_X_PLUS : DIR_X_MINUS;
    }

    void draw(LEDFramebuffer& frame)
    {
        frame.at(x, y) += colour;
        // The coin is tossed on every fourth call only, so a random turn comes about once in eight
        // frames.
        if (steps++ % 4 == 0 && tossCoin()) turn(random8() % 2 == 0);
        const int next_x = x + (direction == DIR_X_PLUS) - (direction == DIR_X_MINUS);
        const int next_y = y + (direction == DIR_Y_PLUS) - (direction == DIR_Y_MINUS);
        // At an edge the snake stays where it is for this frame and turns along the edge. In the
        // corner x = 31, y = 0, heading for X plus, it gets Y plus, the only way that is free.
        if (!frame.contains(next_x, next_y)) return turn(alongX() ? y == 0 : x == 0);
        x = next_x;
        y = next_y;
    }
};

constexpr CRGB snakeColours[] = {{255, 0, 0},    {0, 255, 0},   {0, 0, 255},   {255, 165, 0},
                                 {255, 20, 147}, {34, 139, 34}, {0, 255, 255}, {124, 252, 0}};

class SnakeEffect final : public WledEffect {
public:
    explicit SnakeEffect(LEDFramebuffer& frame) : WledEffect(frame, 25) {}

private:
    void start(TIME) override
    {
        // Three random bits make 2 to 9 snakes; a ninth has the colour of the first.
        const int count = 2 + (random8() >> 5);
        fade_ = randomFade();
        snakes_.clear();
        for (int i = 0; i < count; ++i)
            snakes_.push_back({.x = random16(frame.width),
                               .y = random16(frame.height),
                               .direction = Snake::DIRECTION(random8() >> 6),
                               .colour = snakeColours[i % std::size(snakeColours)]});
    }

    void step(TIME) override
    {
        fadeToBlackBy(frame.pixels(), fade_);
        for (Snake& snake : snakes_) snake.draw(frame);
    }

    std::vector<Snake> snakes_;
    std::uint8_t fade_ = 0;
};

}  // namespace

std::unique_ptr<WledEffect> makeComets(LEDFramebuffer& frame) { return std::make_unique<CometEffect>(frame); }
std::unique_ptr<WledEffect> makeSnakes(LEDFramebuffer& frame) { return std::make_unique<SnakeEffect>(frame); }

}  // namespace led
