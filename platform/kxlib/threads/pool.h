#pragma once

#include "kxlib/threads/abort.h"

#include <chrono>
#include <functional>
#include <memory>
#include <optional>

class KXTASK {                                         // handle of a task; copies name the same one
public:
    void abort();
    bool running() const;
    void join();                                       // returns when it has ended
};
std::optional<KXTASK> threadpoolExecute(std::function<void(ABORTFLAG& abort)> body);   // empty: no thread to be had
void threadpoolAbort();                                // every task; doesn't wait
bool threadpoolWait(std::chrono::milliseconds atMost); // true: no task runs any more
