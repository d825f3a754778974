#include "kxlib/raster/screen_matrix.h"
#include "kxlib/raster/screening.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

using BYTES = std::vector<std::uint8_t>;

PAPERPROFILEBAND band(unsigned bits, std::vector<double> tones = {}, std::vector<std::uint16_t> codes = {})
{
    return {.bits = static_cast<std::uint16_t>(bits), .levels = static_cast<std::uint16_t>(tones.size()), .tone_values = std::move(tones), .dot_values = std::move(codes)};
}

// Codes of the pixels of an even tone.
std::vector<unsigned> printed(const SCREENREQUEST& request, unsigned tone, unsigned lines)
{
    const auto screen = CreateScreeningObject(request);
    EXPECT_TRUE(screen);
    const BYTES narrow(request.width, static_cast<std::uint8_t>(tone));
    const std::vector<std::uint16_t> wide(request.width, static_cast<std::uint16_t>(tone * 257));
    const std::size_t bytes = (request.width + 7) / 8;
    BYTES out(bytes * screen->outputPlanes());
    std::vector<unsigned> codes;
    for (unsigned y = 0; y < lines; ++y) {
        screen->screen(request.bits == 16 ? static_cast<const void*>(wide.data()) : narrow.data(), out.data(), y);
        for (unsigned x = 0; x < request.width; ++x) {
            unsigned code = 0;
            for (unsigned plane = 0; plane < screen->outputPlanes(); ++plane) code |= (out[plane * bytes + x / 8] >> (7 - x % 8) & 1U) << plane;
            codes.push_back(code);
        }
    }
    return codes;
}

} // namespace

TEST(Screening, everyToneIsPrintedInFull)
{
    const struct { const char* what; PAPERPROFILEBAND band; std::vector<double> ink; } dots[] = {
        {"on or off", band(1), {0, 1}},
        {"three equal steps", band(2), {0, 1 / 3., 2 / 3., 1}},
        {"three levels of two bits", band(2, {0, 0.4, 1.3}, {0, 1, 3}), {0, 0.4, 0, 1}},
        {"four bits", band(4), {0, 1 / 15., 2 / 15., 3 / 15., 4 / 15., 5 / 15., 6 / 15., 7 / 15., 8 / 15., 9 / 15., 10 / 15., 11 / 15., 12 / 15., 13 / 15., 14 / 15., 1}},
    };
    for (const int method : {1, 3})
        for (const unsigned bits : {8, 16})
            for (const auto& dot : dots)
                for (const unsigned tone : {0, 1, 9, 40, 85, 127, 128, 170, 200, 254, 255}) {
                    const SCREENREQUEST request{.method = method, .width = 601, .bits = bits, .band = dot.band, .x_resolution = 720, .y_resolution = 720, .ruling = 60, .angle = 45};
                    double ink = 0;
                    const auto codes = printed(request, tone, 300);
                    for (const unsigned code : codes) {
                        ASSERT_LT(code, dot.ink.size());
                        ink += dot.ink[code];
                    }
                    const double share = ink / static_cast<double>(codes.size());
                    const std::string what = std::string(dot.what) + ", method " + std::to_string(method) + ", tone " + std::to_string(tone);
                    if (tone == 0 || tone == 255) EXPECT_DOUBLE_EQ(share, tone / 255) << what;
                    else EXPECT_NEAR(share, tone / 255., 0.004) << what;
                }
}
