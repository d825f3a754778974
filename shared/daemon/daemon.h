#pragma once
// What the server and the render slave do alike, from the command line to the exit code.
// All of it runs on the main thread.

#include "kxlib/system/start.h"

#include <cstdint>
#include <functional>
#include <span>

enum : int { EXITCODE_STOPPED = 0, EXITCODE_LOCKED = 1, EXITCODE_FAILED = 10 };

extern bool safemode;                // "-safe" is the first argument
extern bool started_from_manager;    // the last argument names a configuration file; the server manager reads our standard output
extern std::uint64_t serverid;       // of this installation, never 0 once it is known

struct DAEMON {
    const char* name;                // in messages and of the log file
    KXROLE role;
    bool lock_errors;                // tells the server manager, too, why it can't have the lock
};

// Reads the arguments, enters the installation, starts the core library and takes the installation's lock.
// 0, or the exit code of a start that ends here.
int enterDaemon(const DAEMON& daemon, int argc, char** argv);

// Lines for the server manager; nothing is written without one. A null text leaves its line out.
void outputProgress(int step, const char* text);       // the text is logged in every case
void outputErrorMessage(const char* text);
void outputLine(const char* name, const char* value);  // "<name = value>"

struct STARTSTEP {
    int progress = -1;               // -1: belongs to the step before
    const char* status = nullptr;
    int (*run)() = nullptr;          // negative: the start fails
    const char* error = nullptr;
    bool in_safe_mode = true;
};
// Runs the steps in order until one fails or a stop is asked for. 0, or -1 after telling the server manager the error.
int runStartSteps(std::span<const STARTSTEP> steps);

// Steps that both have.
int readConfiguration();             // and makes the configured installation the working directory
int KXInitialiseGetServerID();
int KXInitialisePrinters();
int KXInitialiseInputFilters();
int KXInitialiseRenderEffects();
int raiseFileLimit();

// Until a stop is asked for: trims the log once it is older than `log_keep_time()` seconds, writes the store's cache back and calls
// `housekeeping` every 30 seconds.
void runMainLoop(const std::function<std::int64_t()>& log_keep_time, const std::function<void()>& housekeeping);

// Ends the process with exit code 0 when a stop takes longer than 30 seconds.
class SHUTDOWNTIMER {
public:
    SHUTDOWNTIMER();
    ~SHUTDOWNTIMER();

private:
    struct STATE;
    STATE* state_;
};

void removeServerLock();             // the last step of a stop
