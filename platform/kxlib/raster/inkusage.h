#pragma once

#include "kxlib/items/job.h"
#include "kxlib/raster/scanlinebuf.h"

#include <vector>

// The ink on the lines of a page; one object a worker, added up at the end of the page.
class INKUSAGE {
public:
    // The profile for screened lines only: its bands tell the plates' bits and what their dots count.
    INKUSAGE(std::vector<CMYKCOLOUR> plates, const PAPERPROFILE* screened);
    int add(const SCANLINEBUF&);  // as they look on paper; -1: the line has other plates
    void add(const INKUSAGE&);

    // The plates with the grams of ink on so many lines of that size, at 10 g a square metre of full coverage.
    std::vector<CMYKCOLOUR> colours(double x_resolution, double y_resolution) const;

private:
    struct PLATE {  // dots of a screened plate
        unsigned bits = 1;
        std::vector<unsigned> codes;
        std::vector<double> tones;
        // in pixels of full coverage; `bytes` of each bit plane
        double inkOf(const std::uint8_t* planes, std::size_t bytes) const;
    };
    std::vector<CMYKCOLOUR> colours_;
    std::vector<PLATE> plates_;  // empty for contone lines
    std::vector<double> full_;   // pixels of full coverage, of each plate
};

// Puts the result into the job as a page without files, in place of an older one of that type (imaged or rendered ink).
// On the chain's own thread alone.
int updateInkUsageOfPagetypeForKXJOB(KXJOB&, const INKUSAGE&, RIPJOBPAGETYPE, unsigned width, unsigned height,
                                     double x_resolution, double y_resolution);
// imaged in the image queue, else rendered
int updateInkUsagePageForKXJOB(KXJOB&, const INKUSAGE&, unsigned width, unsigned height, double x_resolution,
                               double y_resolution);
