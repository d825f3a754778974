#pragma once
// Colours, curves, profiles and measurements.

#include "kxlib/colour/colourspace.h"
#include "kxlib/items/fields.h"
#include "kxlib/items/keys.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

enum COLOURFLAGS : unsigned {  // flags of CMYKCOLOUR and KXCOMBOCOLOUR
    COLOUR_OVERPRINT = 0x1,    // paint mode; read in the order knockout, background, overprint, transparent
    COLOUR_KNOCKOUT = 0x2,
    COLOUR_BACKGROUND = 0x4,
    COLOUR_PEN = 0x8,   // with the two above: the pen of one-plane charts
    COLOUR_LAB = 0x20,  // model; read in the order L*a*b*, RGB, N-colour; none of the three: CMYK
    COLOUR_RGB = 0x8000,
    COLOUR_TRANSPARENT = 0x10000,
    COLOUR_TRANSPARENT2 = 0x20000,  // transparent, and opacity holds the opacity plus 101
    COLOUR_NCOLOUR = 0x1000000,
    COLOUR_DEVICE_SPOT = 0x4000000,  // the plate is a device spot colour; cleared on copies for previews and dumps
    COLOUR_16BIT = 0x8000000,        // device and N-colour values have 16 bits a channel, else 8
    COLOUR_NOT_PRESS = 0x10000000    // an ink that does not count among the press inks
};

struct CMYKCOLOUR {  // type 2: one plate of a page, in plate order; and device spot colours
    std::string name;
    unsigned channel = SEP_NONE;  // SEPTYPE
    unsigned flags = 0;           // COLOURFLAGS
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_key;
    BANDTYPE band_type = BAND_UNKNOWN;      // the ink; drivers find device spots by it
    std::array<std::uint16_t, 4> device{};  // CMYK: K, C, M, Y; RGB: unused, R, G, B
    double L = 0, a = 0, b = 0;
    unsigned tint = 0;                   // percent; 0 and 100 are solid
    std::vector<std::uint16_t> ncolour;  // values of an N-colour colour, one a channel
    double ink_usage = 0;                // grams; on pages of type 9 and 10
    KX_FIELDS(CMYKCOLOUR, name, channel, flags, dotgain_key, band_type, device, L, a, b, tint, ncolour, ink_usage)
};

enum : unsigned { SPECTRO_HAS_LAB = 0x1, SPECTRO_HAS_SPECTRUM = 0x2 };
struct SPECTROMEASUREMENT {  // type 101: one measurement of one patch or spot
    unsigned flags = 0;      // SPECTRO_HAS_
    double L = 0, a = 0, b = 0;
    double first_wavelength = 0, wavelength_step = 0;  // nanometres
    std::vector<double> values;                        // reflectance; fractions of 1 in colour lists
    KX_FIELDS(SPECTROMEASUREMENT, flags, L, a, b, first_wavelength, wavelength_step, values)
};

// type 17, stored (a list): colour sets, press inks, charts, swatches; also the entries of type 30
struct KXCOMBOCOLOUR {
    std::string name;          // UTF-8
    unsigned flags = 0;        // COLOURFLAGS
    std::uint64_t device = 0;  // packed, first channel on top: 8 bits C<<24|M<<16|Y<<8|K or R<<16|G<<8|B
                               // 16 bits C<<48|M<<32|Y<<16|K or R<<32|G<<16|B
    unsigned display_rgb = 0;  // R<<16|G<<8|B, filled by KXComboColourToRgb
    double L = 0, a = 0, b = 0;
    std::string source_name;  // its identifier in the source; in a replace-colour set the plate that it replaces
    unsigned opacity = 0;
    unsigned tint = 0;                             // percent; 0 and 100 are solid; the two tint lists ascend by it
    std::vector<std::uint16_t> ncolour;            // 0 to 65535 with COLOUR_16BIT, else 0 to 255
    std::vector<SPECTROMEASUREMENT> measurements;  // normally none or one
    std::vector<KXCOMBOCOLOUR> substrate_tints;    // spot-ink header: its tints on the bare substrate
    std::vector<KXCOMBOCOLOUR> black_tints;        // and over process black
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_key;
    KX_FIELDS(KXCOMBOCOLOUR, name, flags, device, display_rgb, L, a, b, source_name, opacity, tint, ncolour,
              measurements, substrate_tints, black_tints, dotgain_key)
};

struct KXDOTGAINCURVE {  // type 61, stored
    std::string name;
    BANDTYPE band_type = BAND_UNKNOWN;
    std::vector<std::uint8_t> table;     // 256 entries, or empty
    std::vector<std::uint16_t> table16;  // 65536 entries in host order, or empty
    KX_FIELDS(KXDOTGAINCURVE, name, band_type, table, table16)
};

struct SEPARATIONTABLE {  // type 33, stored: one curve an ink; the first one of a band type counts
    std::vector<KXDOTGAINCURVE> curves;
    KX_FIELDS(SEPARATIONTABLE, curves)
};

struct ICCTWEAK {  // one intent's correction, in L*a*b* units (contrast and chroma in percent); all 0 changes nothing
    double lightness = 0, contrast = 0, chroma = 0, a_shift = 0, b_shift = 0;
    KX_FIELDS(ICCTWEAK, lightness, contrast, chroma, a_shift, b_shift)
};
struct ICCTWEAKSET {                              // type 50, stored
    ICCFILE source_profile, destination_profile;  // the pair that it was made for
    std::array<ICCTWEAK, 3> tweaks;       // server intents 0, 1, 2; intent 3 uses the second and the white point
    std::array<double, 3> white_point{};  // counts when any value is above 0
    KX_FIELDS(ICCTWEAKSET, source_profile, destination_profile, tweaks, white_point)
};
struct ICCPROFILEINFO {  // type 23, from GetICCProfileInfoFromFile
    ICCFILE name;
    std::string description;
    unsigned device_class = 0;        // ICC signature, for example 'prtr', 'link'
    unsigned colourspace = 0;         // ICC signature of the data
    unsigned output_colourspace = 0;  // of the connection space; of a device link, of its output
    std::vector<KXCOMBOCOLOUR> colorants;
    KX_FIELDS(ICCPROFILEINFO, name, description, device_class, colourspace, output_colourspace, colorants)
};
struct ICCPROFILEDATA {  // type 48: a profile file for a client; 48 also marks a reference to such a file
    ICCFILE name;
    std::vector<std::uint8_t> data;
    KX_FIELDS(ICCPROFILEDATA, name, data)
};
