#pragma once
// Why something was refused: only the code that logs it knows.

#include "kxlib/items/job.h"
#include "kxlib/log/log.h"

#include <vector>

// The errors that the thread logs as long as the object lives, or its warnings too; equal ones once.
class COMPLAINTS {
public:
    explicit COMPLAINTS(int highest_level = LOG_LEVEL_ERROR);
    ~COMPLAINTS();
    COMPLAINTS(const COMPLAINTS&) = delete;

    std::vector<LOGMESSAGE> messages;

private:
    const int listener_;
};
