#pragma once
// Frames of a template on which jobs are laid out.

#include "kxlib/items/fields.h"

#include <vector>

enum DRAXELFLAGS : unsigned {
    DRAXEL_INVALID = 0xC0000,   // mask: spoils the template
    DRAXEL_SKIPPED = 0x200000C  // mask: holds no job
};
enum DRAXELROTATION : unsigned {
    DRAXEL_0 = 0,
    DRAXEL_90 = 1,
    DRAXEL_180 = 2,
    DRAXEL_270 = 3,
    DRAXEL_FIT = 5,  // turned by 90 degrees when that fits better
    DRAXEL_FREE = 6  // by angle
};
// type 65, stored: a template is the stored list of its frames; a job carries the frame it was made for
struct DRAXELFRAME {
    unsigned flags = 0;                          // DRAXELFLAGS
    double x = 0, y = 0, width = 0, height = 0;  // on the sheet
    DRAXELROTATION rotation = DRAXEL_0;
    double angle = 0;  // degrees
    double x_scale = 1, y_scale = 1;
    bool swap = false;                 // exchange the two scales at 90 and 270 degrees
    std::vector<DRAXELFRAME> content;  // none, or the one item that fills the frame, with flags of the same meaning
    KX_FIELDS(DRAXELFRAME, flags, x, y, width, height, rotation, angle, x_scale, y_scale, swap, content)
};
