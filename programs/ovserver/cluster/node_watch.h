#pragma once

#include "kxlib/threads/pool.h"

#include <functional>
#include <optional>
#include <string>

// While a node works on a job: a process may be frozen though its machine still answers for its connections. `silent`
// is called once, on another thread, when the node has left several calls unanswered.
class NODEWATCH {
public:
    NODEWATCH(std::string host, unsigned port, std::function<void()> silent);
    ~NODEWATCH();  // nothing is called after it
    NODEWATCH(const NODEWATCH&) = delete;

private:
    std::optional<KXTASK> task_;
};
