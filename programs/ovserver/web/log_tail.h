#pragma once

#include "kxlib/items/job.h"

#include <cstdint>
#include <vector>

// The newest messages that the server has logged since then, oldest first. They come from the log file, so the end of
// an earlier run is there, too; without one they are what this run still knows.
std::vector<LOGMESSAGE> newestLogged(std::int64_t since, std::size_t most);
