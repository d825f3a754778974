#pragma once
// Why something was refused: only the code that logs it knows.

#include "kxlib/items/job.h"
#include "kxlib/log/filter.h"
#include "kxlib/log/log.h"

#include <vector>

// The errors that the thread logs as long as the object lives, or its warnings too; equal ones once.
class COMPLAINTS {
public:
    // What is `known` is collected all the same, but not logged once more.
    explicit COMPLAINTS(int highest_level = LOG_LEVEL_ERROR, std::vector<LOGMESSAGE> known = {});
    COMPLAINTS(const COMPLAINTS&) = delete;

    std::vector<LOGMESSAGE> messages;

private:
    const KXLOGFILTER collector_;
};
