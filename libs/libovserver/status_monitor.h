#pragma once
// Follows one network printer: a task asks it at once, and then every 60 seconds, every 30 while a job is delivered,
// and every 120 while it can't be reached. What is asked, and how, is the poller's matter.

#include "kxlib/threads/pool.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>

enum class POLLRESULT {
    ASKED,       // answered or not: the next poll comes in 30 or 60 seconds
    REFUSED,     // in 60 seconds, also during a job
    UNREACHABLE  // in 120 seconds
};

// A maker's way of asking. It keeps the status record and its connections, and calls the server's callback itself.
class PRINTERPOLLER {
public:
    virtual ~PRINTERPOLLER() = default;

    // This runs on the monitor's task. Every wait in it takes `stop`. What it throws is logged and ends only this poll.
    virtual POLLRESULT poll(const ABORTFLAG& stop) = 0;

    // While this answers false, the start and the end of a job are ignored. Any thread calls it.
    virtual bool followsJobs() const { return true; }
};

class STATUSMONITOR {
public:
    // The result is null, without a message, for a printer that isn't on the network.
    static std::unique_ptr<STATUSMONITOR> start(int printer_id, std::unique_ptr<PRINTERPOLLER> poller);
    ~STATUSMONITOR();  // ends any wait at once, and destroys the poller when the task has ended

    // Any thread may call these. The new period holds from the next poll on.
    void jobStart(unsigned job_id);
    void jobEnd(unsigned job_id);

private:
    explicit STATUSMONITOR(std::unique_ptr<PRINTERPOLLER> poller) : poller_(std::move(poller)) {}
    void run(const ABORTFLAG& stop);

    const std::unique_ptr<PRINTERPOLLER> poller_;
    std::atomic<int> job_id_ = 0;
    std::optional<KXTASK> task_;
};

// The real length of a pause between two questions to a printer. KX_PRINTER_SECOND in the environment gives a second
// another length, in milliseconds, so that tests needn't wait for minutes. Time limits for answers don't go through it.
std::chrono::milliseconds printerPause(std::chrono::seconds usual);
