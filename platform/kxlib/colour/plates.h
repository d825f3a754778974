#pragma once
// Plates of named colours, seen together: for previews, for proofs in light, and for spots over a converted line.
//
// A plate of coverage t with solid s changes an ink c to 1 - (1 - c)(1 - t s), and a light c to c (1 - t (1 - s)). The
// solid is the colour's L*a*b* through the output profile, else its device values, less the press's paper where the
// line shows that; a colour whose L*a*b* is all 0 is unknown: it counts as black, with a warning. The system settings'
// older merging adds inks up.

#include "kxlib/colour/colours.h"
#include "kxlib/items/attached.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct PLATESREQUEST {
    std::vector<CMYKCOLOUR> colours = {};      // of the plates that will be given, in order
    std::vector<KXDOTGAINCURVE> dotgain = {};  // one a colour, or none
    // names of the press profile's channels; empty: cyan, magenta, yellow, black
    std::vector<KXCOMBOCOLOUR> press_inks = {};
    std::string rgb_profile = {}, press_profile = {}, output_profile = {};
    std::string cmyk_profile = {};  // that spots given in CMYK belong to; empty: the press profile
    unsigned intent = 1, bits = 8;
    bool retain_black = false, black_point = false;
    // an RGB document: red, green and blue go through rgb_profile, and an empty plate is all ones
    bool rgb_plates = false;
    bool paint_over = false;  // `to` holds the converted line, and every colour is painted over it
    std::array<double, 3> white_point = {};
};

// Unless it paints over a line, it starts with paper: the plates of the press profile's inks (or of red, green and
// blue) go through that profile together, then the others are painted.
KX_OPAQUE(PLATESRENDERER);
std::unique_ptr<PLATESRENDERER> KX_PlatesRendererInitCMYKCOLOUR(const PLATESREQUEST&);  // null after logging

// For CS_BLACK a grey output profile gives ink. Distances between planes are bytes. Any thread.
int KX_PlatesRendererPaint(const PLATESRENDERER&, SERVER_COLOURSPACE, void* to, std::size_t to_plane, const void* from,
                           std::size_t from_plane, unsigned pixels);

// 255 where any plane has ink, else 0.
void KXCalculateAlphaChannel(const void* planes, std::uint8_t* mask, unsigned channels, unsigned pixels, unsigned bits);

// Lays the second set of inks over the first. With both masks the first set's simulated paper goes where only the
// second has ink; null: it stays.
void mergeSubtractiveBuffersUsingMasks(void* to, const void* second, const std::uint8_t* mask1,
                                       const std::uint8_t* mask2, unsigned pixels, unsigned bits, unsigned channels,
                                       std::size_t plane);
