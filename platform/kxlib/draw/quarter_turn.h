#pragma once

#include "kxlib/draw/line_source.h"

// The page clockwise by 1 to 3 quarters. It is read whole and waits in a file without a name; memory is taken for some
// lines only. Dots can only be turned by two. Null after logging: `from` failed, or there is no room.
LINESOURCEPTR turnByQuarters(LINESOURCE& from, unsigned quarters);
