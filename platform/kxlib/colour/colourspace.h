#pragma once

enum SERVER_COLOURSPACE : unsigned {
    CS_BLACK = 0,
    CS_RGB = 1,
    CS_CMYK = 2,
    CS_LAB = 4,         // source only
    CS_SIX_COLOUR = 6,  // destination; the driver makes the planes
    CS_HEXACHROME = 7,
    CS_SEPARATIONS = 8,    // one plate a separation: process plates of the press profile, then spots
    CS_CMYK_AND_CMYK = 9,  // pipeline source only
    CS_NCOLOUR = 11,
    CS_CMYKRGB = 12,
    CS_CMYK_AND_HEXACHROME = 13,  // pipeline source only
    CS_GREY = 14,
    CS_CMYK_AND_CMYKRGB = 15,  // pipeline source only
    CS_CMYKNCOLOUR = 16,       // destination
    CS_CMYK_AND_NCOLOUR = 17,  // pipeline source only: four CMYK planes, then the N-colour planes
    CS_RGB_SEPARATIONS = 18,   // separated plates of an RGB document
    CS_FROM_MEDIA = 19,        // the media set-up decides
};

enum BANDTYPE : unsigned {  // which ink a plate is
    BAND_UNKNOWN = 0,
    BAND_CYAN = 1,
    BAND_MAGENTA = 2,
    BAND_YELLOW = 3,
    BAND_BLACK = 4,  // photo and matte alike
    BAND_ORANGE = 5,
    BAND_GREEN = 6,  // ink; hexachrome
    BAND_RED = 7,    // ink, and channel of RGB
    BAND_WHITE = 8,
    BAND_LIGHT_CYAN = 9,
    BAND_LIGHT_MAGENTA = 10,
    BAND_GREY = 12,         // ink; light black
    BAND_LIGHT_GREY = 16,   // light light black
    BAND_BLUE = 17,         // ink, and channel of RGB
    BAND_RGB_GREEN = 18,    // of RGB; also a green ink in status records
    BAND_CLEAR = 19,        // varnish, coat, chroma optimizer
    BAND_DEVICE_SPOT = 20,  // marks the curve of a device spot colour
    BAND_GREYSCALE = 21,    // the channel of CS_GREY
    BAND_L = 22,
    BAND_A = 23,
    BAND_B = 24,
    BAND_METALLIC = 25,
    BAND_VIOLET = 26,
    BAND_PALE_GREY = 27,  // third grey ink
    BAND_FLUORESCENT_PINK = 29,
    BAND_FLUORESCENT_YELLOW = 30,
    BAND_OPTIMISER = 34,  // textile printers
    BAND_MAINTENANCE_LIQUID = 35,
    BAND_NEON_PINK = 36,  // GP series
};

enum SEPTYPE : unsigned {  // what a plate, or a whole file of plates, is
    SEP_NONE = 0,
    SEP_CMYK = 1,
    SEP_RGB = 6,
    SEP_GREY = 7,
    SEP_HEXACHROME = 9,
    SEP_LAB = 15,
    SEP_CMYKRGB = 0x200001,  // whole files
    SEP_RED = 3,
    SEP_GREEN = 4,
    SEP_BLUE = 5,
    SEP_CYAN = 11,
    SEP_MAGENTA = 12,
    SEP_YELLOW = 13,
    SEP_BLACK = 14,
    SEP_EXTRA = 16  // the first further plate; the next ones count on
};
