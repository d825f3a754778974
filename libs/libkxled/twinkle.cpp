// Dark LEDs light up at random and fade away.
#include "libs/libkxled/effect.h"

#include <algorithm>
#include <string>

namespace led {
namespace {

class TwinkleEffect final : public WledEffect {
public:
    explicit TwinkleEffect(LEDFramebuffer& frame) : WledEffect(frame, 20) {}

private:
    static constexpr char DARK = 0, LIT = 1;

    void start(TIME) override { lit_.resize(frame.pixels().size()); }

    void step(TIME) override
    {
        const std::span<CRGB> leds = frame.pixels();
        std::ranges::transform(leds, lit_.begin(), [](CRGB led) { return led.isLit() ? LIT : DARK; });
        for (int count = random16(int(std::ranges::count(lit_, DARK))); count > 0; --count) {
            const auto value = std::uint8_t(192 + random8(63)), saturation = std::uint8_t(192 + random8(63));
            const CRGB colour = hsv2rgb({random8(), saturation, value});
            std::size_t place = lit_.find(DARK, std::size_t(random16(int(leds.size()))));
            if (place == lit_.npos) place = lit_.find(DARK);
            leds[place] = colour;
            lit_[place] = LIT;
        }
        fadeToBlackBy(leds, 32);
    }

    std::string lit_;  // a byte for each LED, in which the next dark one is found quickly
};

}  // namespace

std::unique_ptr<WledEffect> makeTwinkle(LEDFramebuffer& frame) { return std::make_unique<TwinkleEffect>(frame); }

}  // namespace led
