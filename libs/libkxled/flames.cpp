// A flame in each column: heat cools, rises, and is fed by sparks near the bottom.
#include "libs/libkxled/effect.h"

#include <algorithm>

namespace led {
namespace {

constexpr int COOLING = 55, SPARKING = 120;  // of 256

class FlameEffect final : public WledEffect {
public:
    explicit FlameEffect(LEDFramebuffer& frame) : WledEffect(frame, 25) {}

private:
    void start(TIME) override { flames_.assign(frame.width, std::vector<std::uint8_t>(frame.height)); }

    void step(TIME) override
    {
        for (std::vector<std::uint8_t>& heat : flames_) burn(heat);
        for (int y = 0; y < frame.height; ++y)
            for (int x = 0; x < frame.width; ++x) frame.at(x, y) = HeatColor(flames_[x][y]);
    }

    static void burn(std::vector<std::uint8_t>& heat)
    {
        const int length = int(heat.size());
        const auto most_cooling = std::uint8_t(COOLING * 10 / length + 2);
        for (std::uint8_t& cell : heat) cell = std::uint8_t(std::max(0, cell - random8(most_cooling)));
        for (int k = length - 1; k >= 2; --k) heat[k] = std::uint8_t((heat[k - 1] + 2 * heat[k - 2]) / 3);
        if (random8() >= SPARKING) return;
        std::uint8_t& cell = heat[random8(std::uint8_t(length / 4))];
        cell = std::uint8_t(std::min(255, cell + 160 + random8(95)));
    }

    std::vector<std::vector<std::uint8_t>> flames_;  // the heat of each, from the bottom up
};

}  // namespace

std::unique_ptr<WledEffect> makeFlames(LEDFramebuffer& frame) { return std::make_unique<FlameEffect>(frame); }

}  // namespace led
