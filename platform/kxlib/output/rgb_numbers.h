#pragma once

struct KXJOB;
struct PAGESETUP;

// Whose colours a page's RGB numbers are. A printer that converts colours itself has to be told.
enum class RGBNUMBERS {
    SRGB,
    DEVICE  // an output profile has converted them for this printer, or they are a chart for making one
};
RGBNUMBERS rgbNumbersOf(const PAGESETUP& pagesetup, const KXJOB& job);
