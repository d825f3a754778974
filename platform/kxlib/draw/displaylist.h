#pragma once
// What a rendered page is put together from: the imaged page, or a chart that stands alone, and a logo. Each item is
// cropped, scaled, turned and placed as its own set-up says; the page is the box around them all, as far as its sheet
// reaches.
// One item at its own size is read straight into the output line.

#include "kxlib/draw/page_planes.h"
#include "kxlib/draw/picture_size.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/output/cut_sheet.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/threads/abort.h"

#include <array>
#include <memory>
#include <vector>

struct DISPLAYSOURCE;  // an item's opened reader, and what turns its lines into those of the page

struct DISPLAYITEM {
    enum { READER = 1, BLANK = 2, LOGO_PICTURE = 4 } kind = READER;
    KXJOB job;
    PAGESETUP pagesetup;                          // own copies; the set-up gives scale, rotation, place and size
    decltype(&::InputFilterOpen) open = nullptr;  // of a READER, all four
    decltype(&::InputFilterGetNextPageInfo) getNextPageInfo = nullptr;
    decltype(&::InputFilterReadScanline) readScanline = nullptr;
    decltype(&::InputFilterClose) close = nullptr;
    bool mirrored = false, negative = false;  // what its reader or its logo's file gives is changed so, before all else
    std::array<double, 4> crop{};             // left, top, right, bottom; inches of the scaled item before it is turned
    double paper_stretch = 1;  // y_scale by x_scale, if they make up for the paper: that doesn't turn with the page

    // Answers of Init. `page` describes the planes that the list delivers. Place and size are pixels of the page, which
    // an item on a sheet can reach beyond.
    RIPJOBPAGE page;
    int x = 0, y = 0;
    unsigned width = 0, height = 0, separation_type = SEP_NONE;
    bool turned_by_sheet = false;  // or by the roll: anticlockwise by a quarter, without being told to
    std::shared_ptr<DISPLAYSOURCE> source;
};

struct DISPLAYLIST {
    SPOTHANDLING spots = SPOTS_PAINTED;
    double x_resolution = 0, y_resolution = 0;  // 0: those of the first item
    const ABORTFLAG* abort = nullptr;
    CUTSHEET sheet;  // that the page ends with, and whose margins stay free; or the roll, for a page as wide as that
    std::vector<DISPLAYITEM> items;

    // Answers of Init: one line, alpha included, and what its planes are. The page begins at its corner or where an
    // item lies beyond it, at `left` and `top`. A page without alpha can be given a plane for it before the first line:
    // it is clear where nothing lies.
    SCANLINEBUF format;
    bool filled = false;  // one item covers all of the page
    PAGECOLOURS colours;
    unsigned height = 0;
    int left = 0, top = 0;
};
// the profile: inks of CS_CMYKNCOLOUR, else null
int KXDisplayListInit(DISPLAYLIST&, const PAPERPROFILE* colourspace_profile);
int KXDisplayListReadScanline(DISPLAYLIST&, SCANLINEBUF& to, unsigned line);  // ordered; line or block
// After the last line: the item reaches beyond the sheet or the roll, and not just with blank edges.
bool KXDisplayListIsCutOff(const DISPLAYLIST&, const DISPLAYITEM&);
PICTURESIZE KXDisplayListPrintedSize(const DISPLAYLIST&, const DISPLAYITEM&);  // of what lies on the sheet or the roll

// Imaged-page files as pages: the job's imaged, nested or duplex page, else the file that it was received with.
void* ovsepsInput_InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER* filter, InputFilterObject& object,
                                  double x_resolution, double y_resolution);
int ovsepsInput_InputFilterGetNextPageInfo(void* handle, KXJOB& job, PAGESETUP& pagesetup, InputFilterObject& object,
                                           RIPJOBPAGE& page);
int ovsepsInput_InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number);
void ovsepsInput_InputFilterClose(void* handle);
