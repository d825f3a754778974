#include "shared/daemon/daemon.h"

#include "kxapp/launch.h"
#include "kxapp/owner.h"
#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/system/idle_memory.h"
#include "kxlib/threads/parallel.h"
#include "kxlib/threads/pool.h"
#include "libs/libovserver/benchmark.h"
#include "libs/libovserver/server_lock.h"
#include "libs/libovserver/unfinished_restore.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <malloc.h>
#include <optional>
#include <string>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

bool safemode = false;
bool started_from_manager = false;

namespace {

std::string configuration_file;
SERVERLOCK& lock = *new SERVERLOCK;  // held to the very end
int stop_asked = -1;                 // descriptor that wakes the main loop

void ovserver_cleanup(int)
{
    const int error = errno;
    server_shutting_down = 1;
    const std::uint64_t one = 1;
    if (::write(stop_asked, &one, sizeof one) < 0) {}  // it is readable already
    errno = error;
}

void raiseFileLimit()
{
    constexpr rlim_t wanted = 8192;
    rlimit limit{};
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
    const rlim_t target = std::min(limit.rlim_max, wanted);
    if (target <= limit.rlim_cur) return;
    limit.rlim_cur = target;
    if (::setrlimit(RLIMIT_NOFILE, &limit) != 0)
        KXLOG(LOG_LEVEL_WARNING, "Cannot increase maximum number of file descriptors to %d leaving at default",
              static_cast<int>(target));
}

int refuseToStart(const DAEMON& daemon, const std::string& reason)
{
    outputErrorMessage(reason.c_str());
    std::fprintf(stderr, "%s doesn't start: %s\n", daemon.name, reason.c_str());
    return EXITCODE_FAILED;
}

int takeLock(const DAEMON& daemon)
{
    switch (lock.take()) {
    case SERVERLOCK::FAILED: {
        const char* const cause = std::strerror(errno);
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s: %s", SERVERLOCK::path, cause);
        return refuseToStart(daemon, std::string("Cannot open ").append(SERVERLOCK::path).append(": ").append(cause));
    }
    case SERVERLOCK::HELD:
        if (daemon.role == KXROLE_SERVER) outputErrorMessage("server already running, exiting");
        KXLOG(LOG_LEVEL_ERROR, "%s already running. exiting", daemon.name);
        std::fprintf(stderr,
                     "%s doesn't start: a server or render node of this installation is running. Stop it first.\n",
                     daemon.name);
        return EXITCODE_LOCKED;
    case SERVERLOCK::TAKEN: return 0;
    }
    return EXITCODE_FAILED;
}

// 0, or the exit code of a start that ends here.
int enterDaemon(const DAEMON& daemon, int argc, char** argv)
{
    if (argc > 1) {
        safemode = std::strcmp(argv[1], "-safe") == 0;
        started_from_manager = argv[argc - 1][0] != '-';
        if (started_from_manager) configuration_file = argv[argc - 1];
    }
    ::umask(2);
    // Each heap keeps what a page took from it. With one for every thread the daemon soon holds twice the memory that a
    // page needs.
    ::mallopt(M_ARENA_MAX, 2);
    ::mallopt(M_MMAP_THRESHOLD, 4 << 20);     // what large requests and answers took goes back to the system at once
    ::mallopt(M_TRIM_THRESHOLD, 32 << 20);    // blocks of the next lines get the memory of the last ones
    ::setenv("AVAHI_COMPAT_NOWARN", "1", 0);  // the DNS-SD library would warn of itself on standard error

    // Absolute: a restart with our own libraries begins in another directory.
    std::error_code error;
    static std::string program = std::filesystem::read_symlink("/proc/self/exe", error);
    argv[0] = program.data();
    const std::string installation = std::filesystem::path(program).parent_path().parent_path();
    std::filesystem::current_path(installation, error);
    if (error) {
        std::fprintf(stderr, "Failed to change to installation directory %s\n", installation.c_str());
        return EXITCODE_FAILED;
    }
    if (const std::string refusal = becomeOwner(); !refusal.empty()) return refuseToStart(daemon, refusal);
    appendToDYLDSearchPath("local/lib", argv);

    stop_asked = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    struct sigaction stop {};
    stop.sa_handler = ovserver_cleanup;
    stop.sa_flags = SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM}) ::sigaction(signal, &stop, nullptr);
    // "nohup" ignores it, so that the daemon outlives its terminal.
    if (std::signal(SIGHUP, SIG_IGN) != SIG_IGN) ::sigaction(SIGHUP, &stop, nullptr);

    KXStartLibrary(daemon.role);
    createEssentialServerDirectories();
    raiseFileLimit();
    if (const int exitcode = takeLock(daemon)) return exitcode;
    if (undoUnfinishedRestore() == 0) return 0;
    outputErrorMessage("cannot undo an unfinished restore");
    return EXITCODE_FAILED;
}

// Tells the server manager of the first error that the step has logged, also when the start goes on.
int runStartStep(const STARTSTEP& step)
{
    std::string reason;
    const std::thread::id here = std::this_thread::get_id();
    const int listener = LogErrorAddClient([&](const LOGMESSAGE& message) {
        if (message.level <= LOG_LEVEL_ERROR && std::this_thread::get_id() == here && reason.empty())
            reason = message.text;
    });
    const int result = step.run();
    LogErrorRemoveClient(listener);
    if (result < 0 && step.error) outputErrorMessage((step.error + (reason.empty() ? "" : ": " + reason)).c_str());
    if (result >= 0 && !reason.empty()) outputLine("warning", reason.c_str());
    return result;
}

int runStartSteps(std::span<const STARTSTEP> steps)
{
    for (const STARTSTEP& step : steps) {
        if (server_shutting_down) break;
        if (safemode && !step.in_safe_mode) continue;
        if (step.progress >= 0) outputProgress(step.progress, step.status);
        if (step.run && runStartStep(step) < 0) return -1;
    }
    return 0;
}

void runMainLoop(const DAEMON& daemon)
{
    using CLOCK = std::chrono::steady_clock;
    CLOCK::time_point last_trim = CLOCK::now(), last_flush = last_trim;
    while (!server_shutting_down) {
        while (::waitpid(0, nullptr, WNOHANG) > 0) {}  // those that KXCHILD started are in groups of their own
        const CLOCK::time_point now = CLOCK::now();
        const std::int64_t keep = daemon.log_keep_time();
        const auto since_trim = std::chrono::floor<std::chrono::seconds>(now - last_trim);
        if (since_trim >= std::chrono::hours(1) && since_trim.count() > keep) {
            KXLOG(LOG_LEVEL_SERVER, "Trimming log file");
            LogErrorTrimLogfile(keep);
            last_trim = now;
        }
        if (now - last_flush >= std::chrono::minutes(2)) {
            KXDBFlushCache();
            last_flush = now;
        }
        daemon.housekeeping();
        KXReleaseIdleScratch();
        KXReleaseIdleTables();
        ::malloc_trim(0);  // what large pages took goes back to the system
        pollfd stop{stop_asked, POLLIN, 0};
        ::poll(&stop, 1, 30'000);
    }
    KXAbort(server_shutting_down);  // the handler only set it: now every wait on it ends
}

// Ends the process when its ending takes longer than 30 seconds.
class SHUTDOWNTIMER {
public:
    explicit SHUTDOWNTIMER(int exitcode)
        : thread_([this, exitcode] {
              if (!stopped_.wait(std::chrono::seconds(30))) ::_exit(exitcode);
          })
    {
    }
    ~SHUTDOWNTIMER()
    {
        stopped_.post();
        thread_.join();
    }

private:
    KXEVENT stopped_;
    std::thread thread_;
};

}  // namespace

void outputLine(const char* name, const char* value)
{
    if (!started_from_manager || !value) return;
    std::printf("<%s = %s>\n", name, value);
    std::fflush(stdout);
}

void outputProgress(int step, const char* text)
{
    outputLine("progress", std::to_string(step).c_str());
    outputLine("status", text);
    if (text) KXLOG(LOG_LEVEL_SERVER, "%s", text);
}

void outputErrorMessage(const char* text) { outputLine("error", text); }

int readConfiguration()
{
    constexpr const char* usual = "etc/kx.conf";
    if (configuration_file.empty()) configuration_file = usual;
    std::error_code error;
    const bool is_usual =
        std::filesystem::weakly_canonical(configuration_file, error) == std::filesystem::weakly_canonical(usual, error);
    // Any other name was misspelt, and an installation made around it would lack all that this one has.
    if (is_usual && !std::filesystem::exists(configuration_file, error)) KXCreateDefaultConfigFile(configuration_file);
    return KXReadConfiguration(configuration_file);
}

int enterInstallation()
{
    const std::string& root = KXGetVariables()->root;
    std::error_code error;
    std::filesystem::current_path(root, error);
    if (!error) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot change directory to %s. Giving up", root.c_str());
    return -1;
}

int writeProcessId()
{
    KXUseReserveToStart();
    if (lock.writeProcessId() == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "error writing to lock file %s", SERVERLOCK::path);
    return -1;
}

int awaitWorkDirectories()
{
    std::string told;
    for (std::string missing; !server_shutting_down && !(missing = KXMakeWorkDirectories()).empty();) {
        if (missing != told) outputProgress(1, (missing + ". The start goes on when it is there").c_str());
        told = missing;
        pollfd stop{stop_asked, POLLIN, 0};
        ::poll(&stop, 1, 1000);
    }
    return 0;
}

int tellSafeMode()
{
    if (safemode) KXLOG(LOG_LEVEL_SERVER, "Starting up in safe mode");
    return 0;
}

int measureSpeed()
{
    if (safemode || !started_from_manager) {
        KXFakeOVmips();
        return 0;
    }
    outputProgress(3, "Calculating server speed");
    KXLOG(LOG_LEVEL_SERVER, "Done calculating %s KXmips = %.2f", runningAsSlave() ? "cluster speed" : "server speed,",
          KXOVmips());
    return 0;
}

int outputSpeed()
{
    char text[40];
    std::snprintf(text, sizeof text, "%.2f", KXOVmips());
    outputLine("speed", text);
    return 0;
}

void endAllTasks()
{
    do threadpoolAbort();  // again: a task may have started another one before it saw its flag
    while (!threadpoolWait(std::chrono::milliseconds(50)));
}

int runDaemon(const DAEMON& daemon, int argc, char** argv)
{
    if (argc > 1 && (std::strcmp(argv[1], "--help") == 0 || std::strcmp(argv[1], "-h") == 0)) {
        std::printf("Usage: bin/%s [-safe] etc/kx.conf\n", daemon.name);
        return 0;
    }
    if (const int exitcode = enterDaemon(daemon, argc, argv)) return exitcode;
    std::optional<KXWORKERS> workers(std::in_place);
    const bool started = runStartSteps(daemon.steps) == 0;
    if (started && !server_shutting_down) outputProgress(-1, nullptr);
    if (started) runMainLoop(daemon);
    const int exitcode = started ? EXITCODE_STOPPED : EXITCODE_FAILED;
    const SHUTDOWNTIMER timer(exitcode);
    daemon.shutdown();
    workers.reset();
    // one that the server leaves tells of a crash or a failed start
    if (started || runningAsSlave()) lock.removeFile();
    KXStopLibrary();
    return exitcode;
}
