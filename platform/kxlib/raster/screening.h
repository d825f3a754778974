#pragma once
// Turns the lines of one contone plate into dots.

#include "kxlib/colour/colours.h"
#include "kxlib/colour/paper_profile.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

// by rows, 1 to 255
struct THRESHOLDMATRIX {
    unsigned width = 0, height = 0;
    std::vector<std::uint8_t> cells;
};
using MATRIXMAKER = std::function<THRESHOLDMATRIX(double angle)>;

// Methods: 3 error diffusion, 7 the caller's matrix for the angle (without a maker as 8), 1, 8 and any other number
// clustered dots at ruling and angle. 0 (contone) and 13 (not decided) give no object.
// Dot shapes: 0 round, 1 ellipse, 2 square, 3 and any other number round with squares at half tone, 4 diamond, 5 line.
struct SCREENREQUEST {
    int method = 3;
    unsigned width = 0, bits = 8, dot_shape = 3;  // bits of the contone input: 8, 16
    PAPERPROFILEBAND band = {};
    std::optional<KXDOTGAINCURVE> curve = {};
    double x_resolution = 0, y_resolution = 0, ruling = 0, angle = 0;
    double parameter = 2;  // the profile's screening_parameter: noise on the thresholds of error diffusion, percent
    MATRIXMAKER matrix = {};
    bool contone_output = false;
};

// The plate's curve comes first, then the band's maximum coverage, then the screen. 0 prints nothing; full scale,
// unless these two lower it, every pixel. Variable dots belong to the band: a tone between two levels mixes their dots.
class SCREENINGOBJECT {
public:
    virtual ~SCREENINGOBJECT() = default;
    // true: any line on any thread; false: the plate's lines in order, on one thread at a time
    virtual bool pure() const = 0;
    virtual unsigned outputPlanes() const = 0;  // bit planes of the plate; 1 with contone_output
    // `out`: the bit planes one after the other; with contone_output a plane of empty and full samples of the input's
    // depth.
    virtual void screen(const void* in, void* out, unsigned line) = 0;
    // The same for lines that lie `from` and `to` bytes apart. Error diffusion is fastest with 16 of them.
    virtual void screenBlock(const void* in, std::size_t from, void* out, std::size_t to, unsigned first,
                             unsigned lines) = 0;
};
std::unique_ptr<SCREENINGOBJECT> CreateScreeningObject(const SCREENREQUEST&);  // one plate; copies what it needs

struct DOTTABLES {
    std::vector<double> densities;             // of each level
    std::array<std::uint8_t, 256> thresholds;  // the lower level of a tone
    std::vector<unsigned> patterns;            // of each level; bit j stands for plane j
};
std::optional<DOTTABLES> GeneratePixelThresholdsAndDensities(const PAPERPROFILEBAND&);  // empty for contone bands
