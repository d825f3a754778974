#pragma once

#include "programs/ovserver/output/sheets.h"

#include <list>
#include <memory>
#include <set>
#include <shared_mutex>

struct OUTPUTMONITOR;

// The lock is taken before any call of the job queue. It is never held over a plug-in call, a wait or the network.
struct OUTPUTINFO {
    std::shared_mutex lock;
    std::set<int> printing;  // printers with a running thread
    std::list<SHEETWORK> nesting, duplexing;
    std::list<std::shared_ptr<OUTPUTMONITOR>> monitors;
};
extern OUTPUTINFO outputinfo;

// At the start, before anything is printed: lists the copies that came out just before the server was killed.
void noteCopiesBeforeKill();

// Prints the jobs of one printer until none waits, the printer is gone or disabled, or it is aborted.
void KXOutputThread(int printer_id, const ABORTFLAG& abort);
