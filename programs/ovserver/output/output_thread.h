#pragma once

#include "programs/ovserver/output/sheets.h"

#include <list>
#include <memory>
#include <optional>
#include <shared_mutex>

struct OUTPUTMONITOR;

struct OUTPUTTHREAD {  // a running thread; it takes its entry off the list itself
    int printer_id = 0;
    unsigned job_id = 0;  // that it prints, 0 = none
    std::optional<KXTASK> task;
};
// The lock is taken before any call of the job queue. It is never held over a plug-in call, a wait or the network.
struct OUTPUTINFO {
    std::shared_mutex lock;
    std::list<OUTPUTTHREAD> printing;         // at most one for each printer
    std::list<SHEETWORK> nesting, duplexing;  // the same
    std::list<std::shared_ptr<OUTPUTMONITOR>> monitors;
};
extern OUTPUTINFO outputinfo;

// Prints the jobs of one printer until none waits, the printer is gone or disabled, or it is aborted.
void KXOutputThread(OUTPUTTHREAD& self, ABORTFLAG& abort);
