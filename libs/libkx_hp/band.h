#pragma once
// What the two libraries for HP printers share.

// a channel of a raster format, in bytes; -1: the input lacks it
struct HPBAND {
    int inputOffset = -1, outputOffset = 0, bits = 0;
};
