#pragma once

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/threads/abort.h"

#include <array>
#include <vector>

struct DISPLAYITEM {
    enum { READER = 1, BLANK = 2, LOGO_PICTURE = 4 } kind = READER;
    KXJOB job; PAGESETUP pagesetup;  // own copies; the set-up gives scale, rotation, place and size
    decltype(&::InputFilterOpen) open = nullptr;  // and getNextPageInfo, readScanline, close
    std::array<double, 4> crop{};                          // left, top, right, bottom
    bool chart = false;
    RIPJOBPAGE page; int x = 0, y = 0; unsigned width = 0, height = 0, separation_type = SEP_NONE;  // answers of Init
};
struct DISPLAYLIST {
    bool keep_plates = false; double x_resolution = 0, y_resolution = 0; const ABORTFLAG* abort = nullptr;
    std::vector<DISPLAYITEM> items;
    SCANLINEBUF format; unsigned height = 0, plates = 0, device_spot_plates = 0; std::vector<unsigned> bits_per_plate;  // answers
};
int KXDisplayListInit(DISPLAYLIST&, const PAPERPROFILE* colourspace_profile);
int KXDisplayListReadScanline(DISPLAYLIST&, SCANLINEBUF& to, unsigned line);  // ordered; line or block

// Imaged-page files as pages.
void* ovsepsInput_InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER* filter, InputFilterObject& object,
                                  double x_resolution, double y_resolution);
int   ovsepsInput_InputFilterGetNextPageInfo(void* handle, KXJOB& job, PAGESETUP& pagesetup, InputFilterObject& object, RIPJOBPAGE& page);
int   ovsepsInput_InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number);
void  ovsepsInput_InputFilterClose(void* handle);
unsigned ovsepsInput_InputFilterGetScreenPrintingSepType(void* handle);   // the `channel` of a single plate's colour, else 0
