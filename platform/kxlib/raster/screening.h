#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/colour/paper_profile.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

struct THRESHOLDMATRIX { unsigned width = 0, height = 0; std::vector<std::uint8_t> cells; };  // by rows, 1 to 255
class SCREENINGOBJECT;
using MATRIXMAKER = std::function<THRESHOLDMATRIX(double angle)>;
struct SCREENREQUEST {
    int method = 3; unsigned width = 0, bits = 8, dot_shape = 3;  // bits of the contone input
    PAPERPROFILEBAND band = {}; std::optional<KXDOTGAINCURVE> curve = {};
    double x_resolution = 0, y_resolution = 0, ruling = 0, angle = 0;
    double parameter = 2;  // the profile's screening_parameter: noise of the stochastic screen, percent
    MATRIXMAKER matrix = {}; bool contone_output = false;
};
std::unique_ptr<SCREENINGOBJECT> CreateScreeningObject(const SCREENREQUEST&);  // one plate; copies what it needs
class SCREENINGOBJECT {                      // one class for each kind of screen
public:
    virtual ~SCREENINGOBJECT() = default;
    virtual bool pure() const = 0;           // true: any line on any thread; false: the plate's lines in order, on one thread at a time
    virtual unsigned outputPlanes() const = 0;  // bit planes of the plate; 1 with contone_output
    virtual void screen(const void* in, void* out, unsigned line) = 0;
};
struct DOTTABLES {
    std::vector<double> densities;           // of each level
    std::array<std::uint8_t, 256> thresholds;  // the lower level of a tone
    std::vector<unsigned> patterns;          // of each level; bit j stands for plane j
};
std::optional<DOTTABLES> GeneratePixelThresholdsAndDensities(const PAPERPROFILEBAND&);
