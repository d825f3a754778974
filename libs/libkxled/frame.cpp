/*
 * Does the arithmetic behind the LED frames: colours that add up, fade or come from a hue or a
 * heat, rows that cover LEDs in part, and random numbers from one shared state. A fixed seed makes
 * these numbers repeatable until the state reaches 0, which stands for unseeded and draws a new
 * seed from the system.
 */
#include "libs/libkxled/frame.h"

#include "kxlib/system/random.h"

#include <algorithm>
#include <cmath>

namespace led {
namespace {

std::uint16_t rand16seed = 0;

CRGB faded(CRGB colour, std::uint8_t amount)
{
    const float scale = 1 - amount / 255.0F;
    const auto fade = [scale](std::uint8_t channel) { return std::uint8_t(channel * scale + 0.5F); };
    return {fade(colour.red), fade(colour.green), fade(colour.blue)};
}

}  // namespace

CRGB& CRGB::operator+=(CRGB other)
{
    const auto sum = [](int a, int b) { return std::uint8_t(std::min(a + b, 255)); };
    return *this = {sum(red, other.red), sum(green, other.green), sum(blue, other.blue)};
}

CRGB hsv2rgb(CHSV hsv)
{
    // The wheel has three sections of 64 hues; in each, one channel falls, one rises and one stays
    // at the floor. Hue 32 at full saturation and value gives {123, 127, 0}.
    const auto floor = std::uint8_t((255 - hsv.saturation) * hsv.value >> 8);
    const int amplitude = hsv.value - floor, offset = hsv.hue & 63;
    const auto rise = std::uint8_t((offset * amplitude >> 6) + floor);
    const auto fall = std::uint8_t(((63 - offset) * amplitude >> 6) + floor);
    if (hsv.hue < 64) return {fall, rise, floor};
    return hsv.hue < 128 ? CRGB{floor, fall, rise} : CRGB{rise, floor, fall};
}

CRGB HeatColor(std::uint8_t temperature)
{
    const int step = (temperature * 191 + 127) / 255;
    // The byte wraps at steps 64 and 128, which starts the ramp of the next channel at 0:
    // temperature 128 gives step 96 and {255, 128, 0}.
    const auto ramp = std::uint8_t(step * 4);
    if (step < 64) return {ramp, 0, 0};
    return step < 128 ? CRGB{255, ramp, 0} : CRGB{255, 255, ramp};
}

void fadeToBlackBy(std::span<CRGB> leds, std::uint8_t amount)
{
    for (CRGB& led : leds) led = faded(led, amount);
}

void LEDFramebuffer::drawPixel(int x, int y, CRGB colour)
{
    if (contains(x, y)) at(x, y) = colour;
}

void LEDFramebuffer::addRow(float x, int y, float length, CRGB colour)
{
    const float before = x - std::floor(x), last = x + length - std::floor(x + length);
    int column = int(x);
    // A row that ends within its first LED, say 0.3 long from 2.2, gets its length as the share, 1
    // - 0.7; one that goes on gets 1 - before. In the first case length then falls below 0, which
    // keeps the end from being added too.
    if (before > 0) {
        at(column++, y) += faded(colour, std::uint8_t(std::max(1 - length, before) * 255));
        length -= 1 - before;
    }
    for (; length >= 1; length -= 1) at(column++, y) += colour;
    if (last > 0 && length > 0) at(column, y) += faded(colour, std::uint8_t((1.0 - last) * 255));
}

void LEDFramebuffer::clear() { std::ranges::fill(pixels_, CRGB{}); }

std::uint16_t random16()
{
    if (rand16seed == 0) rand16seed = std::uint16_t(KX_random32());
    return rand16seed = std::uint16_t(rand16seed * 2053 + 13849);
}

std::uint8_t random8()
{
    const std::uint16_t both = random16();
    // Adds the high byte to the low one: 15902 is 62 * 256 + 30 and gives 92.
    return std::uint8_t(both + (both >> 8));
}

void random16_set_seed(std::uint16_t seed) { rand16seed = seed; }
void random16_add_entropy(std::uint16_t entropy) { rand16seed += entropy; }

}  // namespace led
