#pragma once
// What the server and the render slave do alike, from the command line to the exit code.
// All of it runs on the main thread.

#include "kxlib/system/start.h"

#include <cstdint>
#include <span>
#include <string>

enum : int { EXITCODE_STOPPED = 0, EXITCODE_LOCKED = 1, EXITCODE_FAILED = 10 };

extern bool safemode;  // "-safe" is the first argument
// the last argument names a configuration file; the server manager reads our standard output
extern bool started_from_manager;
extern std::uint64_t serverid;  // of this installation, never 0 once it is known
// The digest of the sources that the running programs and plug-ins were built from, wherever that was. Machines with
// the same one print alike.
extern std::string built_from;

// Lines for the server manager; nothing is written without one. A null text leaves its line out.
void outputProgress(int step, const char* text);  // the text is logged in every case
void outputErrorMessage(const char* text);
void outputLine(const char* name, const char* value);  // "<name = value>"

struct STARTSTEP {
    int progress = -1;  // -1: belongs to the step before
    const char* status = nullptr;
    int (*run)() = nullptr;  // negative: the start fails
    const char* error = nullptr;
    bool in_safe_mode = true;
};

struct DAEMON {
    const char* name;  // in messages and of the log file
    KXROLE role;
    std::span<const STARTSTEP> steps;
    std::int64_t (*log_keep_time)();  // seconds
    void (*housekeeping)();           // every 30 seconds
    void (*shutdown)();               // ends what the steps began; what never began is passed over
};
// The whole life of a daemon, to its exit code: reads the arguments, enters the installation, starts the core library,
// takes the installation's lock, runs the steps in order until one fails, works until a stop is asked for, and ends in
// 30 seconds at most.
int runDaemon(const DAEMON& daemon, int argc, char** argv);

// Steps that both have.
int tellSafeMode();
int readConfiguration();     // it must be readable: with the defaults a server would begin another item store
int enterInstallation();     // makes the configured one the working directory
int writeProcessId();        // into the lock file: the first thing that is written, so the reserve is freed for it
int awaitWorkDirectories();  // whose drives may come later than the daemon
int measureSpeed();
int outputSpeed();
int KXInitialiseGetServerID();
int KXInitialisePrinters();
int KXInitialiseInputFilters();
int KXInitialiseRenderEffects();

void endAllTasks();  // of a shutdown: aborts them and waits; afterwards what they used may be destroyed
