#pragma once

#include "kxlib/files/unique_fd.h"

// A new file for a page that may be larger than memory. It lies in the print directory, where the room on the disk is
// watched, and has no name: it goes with its descriptor. None after logging.
UniqueFd KXNamelessFile();
