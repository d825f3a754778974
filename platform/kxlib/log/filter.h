#pragma once
// Work that is repeated for ever, such as asking a printer for its status, would log the same failure each time.
// Whoever repeats it decides with a filter what is worth a line.

#include "kxlib/items/job.h"

#include <functional>

// Until it goes, each message of this thread passes the function first, which may change it, and keeps it from the log
// by answering false. What the function itself logs isn't filtered.
class KXLOGFILTER {
public:
    explicit KXLOGFILTER(std::function<bool(LOGMESSAGE&)> passes);
    ~KXLOGFILTER();
    KXLOGFILTER(const KXLOGFILTER&) = delete;
    static bool passes(LOGMESSAGE& message);  // for the log

private:
    const std::function<bool(LOGMESSAGE&)> passes_;
    KXLOGFILTER* const before_;
};
