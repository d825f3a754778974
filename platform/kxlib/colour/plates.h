#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/items/attached.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct PLATESREQUEST {
    std::vector<CMYKCOLOUR> colours = {};  // of the plates that will be given
    std::vector<KXDOTGAINCURVE> dotgain = {};  // one a colour, or none
    std::vector<KXCOMBOCOLOUR> press_inks = {};
    std::string rgb_profile = {}, press_profile = {}, output_profile = {}; unsigned intent = 1, bits = 8;
    bool retain_black = false, black_point = false;
    bool rgb_plates = false;  // red, green and blue go through rgb_profile
    bool paint_over = false;  // `to` holds the converted line, each spot is painted over it; else the line starts as paper
    std::array<double, 3> white_point = {};
};
KX_OPAQUE(PLATESRENDERER);
std::unique_ptr<PLATESRENDERER> KX_PlatesRendererInitCMYKCOLOUR(const PLATESREQUEST&);
int KX_PlatesRendererPaint(const PLATESRENDERER&, SERVER_COLOURSPACE, void* to, std::size_t to_plane,
                           const void* from, std::size_t from_plane, unsigned pixels);  // pure

// 255 where any plane has ink, else 0.
void KXCalculateAlphaChannel(const void* planes, std::uint8_t* mask, unsigned channels, unsigned pixels, unsigned bits);

// 1 - (1 - a)(1 - b); with masks, where only the second set has ink, the first set's simulated paper tint goes.
// Null masks: none.
void mergeSubtractiveBuffersUsingMasks(void* to, const void* second, const std::uint8_t* mask1, const std::uint8_t* mask2, unsigned pixels, unsigned bits, unsigned channels, std::size_t plane);
