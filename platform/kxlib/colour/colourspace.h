#pragma once

enum SERVER_COLOURSPACE : unsigned {
    CS_BLACK = 0,               // Black
    CS_RGB = 1,                 // RGB
    CS_CMYK = 2,                // CMYK
    CS_LAB = 4,                 // L*a*b*; source only
    CS_SIX_COLOUR = 6,          // Six colour; destination; the driver makes the planes
    CS_HEXACHROME = 7,          // Hexachrome
    CS_SEPARATIONS = 8,         // Separations; one plate a separation: process plates of the press profile, then spots
    CS_CMYK_AND_CMYK = 9,       // CMYK + CMYK; pipeline source only
    CS_NCOLOUR = 11,            // N-colour
    CS_CMYKRGB = 12,            // CMYKRGB
    CS_CMYK_AND_HEXACHROME = 13, // CMYK + Hexachrome; pipeline source only
    CS_GREY = 14,               // Grey
    CS_CMYK_AND_CMYKRGB = 15,   // CMYK + CMYKRGB; pipeline source only
    CS_CMYKNCOLOUR = 16,        // CMYK + N-colour; destination
    CS_CMYK_AND_NCOLOUR = 17,   // CMYK + N-colour set; pipeline source only: four CMYK planes, then the N-colour planes
    CS_RGB_SEPARATIONS = 18,    // RGB separations; separated plates of an RGB document
    CS_FROM_MEDIA = 19,         // From media; the media set-up decides
};

enum BANDTYPE : unsigned {            // which ink a plate is
    BAND_UNKNOWN = 0,              // Unknown
    BAND_CYAN = 1,                 // Cyan
    BAND_MAGENTA = 2,              // Magenta
    BAND_YELLOW = 3,               // Yellow
    BAND_BLACK = 4,                // Black (photo and matte alike)
    BAND_ORANGE = 5,               // Orange
    BAND_GREEN = 6,                // Green (ink; hexachrome)
    BAND_RED = 7,                  // Red (ink, and channel of RGB)
    BAND_WHITE = 8,                // White
    BAND_LIGHT_CYAN = 9,           // Light Cyan
    BAND_LIGHT_MAGENTA = 10,       // Light Magenta
    BAND_GREY = 12,                // Grey (ink; light black)
    BAND_LIGHT_GREY = 16,          // Light Grey (light light black)
    BAND_BLUE = 17,                // Blue (ink, and channel of RGB)
    BAND_RGB_GREEN = 18,           // Green (of RGB; also a green ink in status records)
    BAND_CLEAR = 19,               // Clear (varnish, coat, chroma optimizer)
    BAND_DEVICE_SPOT = 20,         // (marks the curve of a device spot colour)
    BAND_GREYSCALE = 21,           // Grey (the channel of `CS_GREY`)
    BAND_L = 22,                   // L
    BAND_A = 23,                   // a
    BAND_B = 24,                   // b
    BAND_METALLIC = 25,            // Metallic
    BAND_VIOLET = 26,              // Violet
    BAND_PALE_GREY = 27,           // Pale Grey (third grey ink)
    BAND_FLUORESCENT_PINK = 29,    // Fluorescent Pink
    BAND_FLUORESCENT_YELLOW = 30,  // Fluorescent Yellow
    BAND_OPTIMISER = 34,           // Optimiser (textile printers)
    BAND_MAINTENANCE_LIQUID = 35,  // Maintenance Liquid
    BAND_NEON_PINK = 36,           // Fluorescent Pink (GP series)
};

enum SEPTYPE : unsigned {             // what a plate, or a whole file of plates, is
    SEP_NONE = 0,
    SEP_CMYK = 1, SEP_RGB = 6, SEP_GREY = 7, SEP_HEXACHROME = 9, SEP_LAB = 15, SEP_CMYKRGB = 0x200001,   // whole files
    SEP_RED = 3, SEP_GREEN = 4, SEP_BLUE = 5,
    SEP_CYAN = 11, SEP_MAGENTA = 12, SEP_YELLOW = 13, SEP_BLACK = 14,
    SEP_EXTRA = 16                    // the first further plate; the next ones count on
};
