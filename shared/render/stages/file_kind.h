#pragma once

#include "kxlib/raster/ovimg.h"

struct FILEKIND {  // what a file of a page says of its colours, and the page set-up's colour space afterwards
    SERVER_COLOURSPACE colourspace;
    OVIMGTYPE image_type;
    unsigned plate_type;
    SERVER_COLOURSPACE pagesetup;
};
FILEKIND kindOf(SERVER_COLOURSPACE colourspace);
