#pragma once
// A measuring rod for the raster half of the road, as short as it can be: every thread takes a strip of the TIFF file,
// converts its colours, screens it to one bit and packs it; strips are written in order. No ink limits, no printer's
// format, one colour table.

#include <string>

// lcms2 for every line; or 33 x 33 x 33 of its answers, interpolated in tetrahedra
enum class RODCOLOURS { LCMS, OWN_TABLE };

// Seconds for one page. RGB of 8 bits in strips, a width that 32 divides.
double runRod(const std::string& tiff, const std::string& rgb_profile, const std::string& cmyk_profile,
              const std::string& output, unsigned threads, RODCOLOURS);
