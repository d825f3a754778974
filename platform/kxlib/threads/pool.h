#pragma once
// Long-lived work. Each task has a thread of its own from the start, since tasks may last for days and may block.
// The body owns what it captures. What it throws is logged and ends the task. It logs for the job of the thread that
// started it. Aborting sets its flag to -1.

#include "kxlib/threads/abort.h"

#include <chrono>
#include <functional>
#include <memory>
#include <optional>

class KXTASK {  // handle of a task; copies name the same one
public:
    void abort();
    bool running() const;
    void join();  // returns when it has ended, and what it captured is gone

private:
    friend std::optional<KXTASK> threadpoolExecute(std::function<void(ABORTFLAG& abort)> body);
    struct STATE;
    friend struct KXTASKLIST;
    std::shared_ptr<STATE> state_;
};
std::optional<KXTASK> threadpoolExecute(std::function<void(ABORTFLAG& abort)> body);  // empty: no thread to be had
// The flag of the task that the calling thread runs, or null: for a wait behind an interface that hands no flag down.
const ABORTFLAG* threadpoolOwnAbortFlag();
void threadpoolAbort();                                 // every task; doesn't wait
bool threadpoolWait(std::chrono::milliseconds atMost);  // true: no task runs any more
