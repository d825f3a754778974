#pragma once

#include "kxlib/items/job.h"

#include <cstdint>
#include <vector>

// What the server has logged since then, oldest first. It comes from the log file, so the end of an earlier run is
// there, too; without one it is what this run still knows.
std::vector<LOGMESSAGE> loggedSince(std::int64_t time);
