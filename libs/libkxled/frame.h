#pragma once
// One frame of a matrix of LEDs, and the colours and random numbers that effects draw it with. For the GUI thread only.

#include <cstdint>
#include <span>
#include <vector>

namespace led {

struct CRGB {
    std::uint8_t red = 0, green = 0, blue = 0;
    bool operator==(const CRGB&) const = default;
    CRGB& operator+=(CRGB other);  // each channel stops at 255
    bool isLit() const { return red >= 15 || green >= 15 || blue >= 15; }
};
struct CHSV {
    std::uint8_t hue = 0, saturation = 0, value = 0;  // the colour wheel goes from 0 to 191
};

CRGB hsv2rgb(CHSV hsv);
CRGB HeatColor(std::uint8_t temperature);  // from black over red and yellow to white

// Rounding keeps low values from fading: with an amount of 4, those up to 31.
void fadeToBlackBy(std::span<CRGB> leds, std::uint8_t amount);

class LEDFramebuffer {  // row 0 is the bottom one
public:
    LEDFramebuffer(int width, int height) : width(width), height(height), pixels_(std::size_t(width * height)) {}
    const int width, height;

    std::span<CRGB> pixels() { return pixels_; }  // as they are shown: row by row from the top left
    std::span<const CRGB> pixels() const { return pixels_; }
    bool contains(int x, int y) const { return x >= 0 && x < width && y >= 0 && y < height; }

    // Beyond an edge lies the opposite one.
    CRGB& at(int x, int y)
    {
        if (!contains(x, y)) {
            x = (x % width + width) % width;
            y = (y % height + height) % height;
        }
        return pixels_[std::size_t((height - 1 - y) * width + x)];
    }

    void drawPixel(int x, int y, CRGB colour);               // nothing outside the frame
    void addRow(float x, int y, float length, CRGB colour);  // an LED that is partly covered gets its share
    void clear();

private:
    std::vector<CRGB> pixels_;
};

// A quick generator of 16 bits, which all effects share. A limit is the first number that doesn't occur.
std::uint16_t random16();
std::uint8_t random8();
inline int random16(int limit) { return int(std::int64_t(limit) * random16() >> 16); }
inline int random8(std::uint8_t limit) { return limit * random8() >> 8; }
void random16_set_seed(std::uint16_t seed);  // 0: one that the system draws
void random16_add_entropy(std::uint16_t entropy);

}  // namespace led
