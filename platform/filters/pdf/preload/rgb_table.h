#pragma once
// RGB to CMYK through a grid with a node at every fifth 8-bit value. Areas and pictures of any depth go through the
// same nodes, so no seam shows where they meet in one colour. Any thread may convert.

#include <array>
#include <cstdint>
#include <lcms2.h>
#include <vector>

struct SAMPLES;

class RGBTABLE {
public:
    // exact: from TYPE_RGB_16 to TYPE_CMYK_16. blank_white: white gets no ink, whatever the profiles' rounding says.
    // full_black: black gets all inks.
    RGBTABLE(cmsHTRANSFORM exact, bool blank_white, bool full_black);

    // As cmsDoTransform between these two formats. False: one of them isn't known here.
    bool convert(cmsUInt32Number in, cmsUInt32Number out, const void* from, void* to, unsigned pixels) const;

private:
    static constexpr unsigned STEP = 5, POINTS = 255 / STEP + 1, STRIDES[3] = {POINTS * POINTS, POINTS, 1};
    // of the tetrahedron around a pixel, from its cell's first node
    struct CORNERS {
        std::uint16_t nodes[4], weights[4];
    };

    static CORNERS corners(std::array<unsigned, 3> way, unsigned cell_width);
    void convertBytes(const SAMPLES& rgb, const SAMPLES& cmyk, unsigned pixels) const;
    void convertAny(const SAMPLES& rgb, const SAMPLES& cmyk, unsigned pixels) const;

    std::vector<std::array<std::uint16_t, 4>> nodes_;
    // For 8 bits, where a pixel has one of 125 places in its cell. A node's inks lie in one number, so one
    // multiplication weighs all.
    std::vector<std::uint64_t> packed_;
    std::uint32_t ways_[3][256];  // of each value: its node x 256 + its share of the place's number
    std::array<CORNERS, STEP * STEP * STEP> places_;
};
