#pragma once

#include "kxlib/threads/pool.h"

#include <functional>
#include <optional>
#include <string>

// While a node works on a job: a process may be frozen though its machine still answers for its connections, and one
// that answers may stand still, as with a disk that doesn't.
class NODEWATCH {
public:
    enum STATE {
        AT_WORK,
        SILENT,       // it has left several calls unanswered
        STANDS_STILL  // none of its jobs has taken any processor time for so long that they aren't just slow
    };
    // `ended` is called once, on another thread, when the node is no longer at work.
    NODEWATCH(std::string host, unsigned port, std::function<void(STATE)> ended);
    ~NODEWATCH();  // nothing is called after it
    NODEWATCH(const NODEWATCH&) = delete;

private:
    std::optional<KXTASK> task_;
};
