#pragma once

#include "kxlib/items/job.h"
#include "kxlib/raster/scanlinebuf.h"

#include <vector>

class INKUSAGE {                         // one object a worker, added up at the end of the page
public:
    INKUSAGE(std::vector<CMYKCOLOUR> plates, const PAPERPROFILE* screened);  // the profile for screened lines only
    int  add(const SCANLINEBUF&);
    void add(const INKUSAGE&);
};
int updateInkUsageOfPagetypeForKXJOB(KXJOB&, const INKUSAGE&, RIPJOBPAGETYPE, unsigned width, unsigned height, double xdpi, double ydpi);
