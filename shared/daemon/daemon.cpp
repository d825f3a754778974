#include "shared/daemon/daemon.h"

#include "kxapp/launch.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "libs/libovserver/server_lock.h"
#include "shared/render/process.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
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
SERVERLOCK& lock = *new SERVERLOCK;    // held to the very end
int stop_asked = -1;                   // descriptor that wakes the main loop

void ovserver_cleanup(int)
{
    const int error = errno;
    server_shutting_down = 1;
    const std::uint64_t one = 1;
    if (::write(stop_asked, &one, sizeof one) < 0) {}   // it is readable already
    errno = error;
}

int takeLock(const DAEMON& daemon)
{
    const auto failed = [&](int exitcode) {
        if (daemon.lock_errors) outputErrorMessage("server already running, exiting");
        return exitcode;
    };
    switch (lock.take()) {
    case SERVERLOCK::FAILED:
        KXLOG(LOG_LEVEL_ERROR, "%s already running. exiting errno = %d", daemon.name, errno);
        return failed(EXITCODE_FAILED);
    case SERVERLOCK::HELD:
        KXLOG(LOG_LEVEL_ERROR, "%s already running. exiting", daemon.name);
        return failed(EXITCODE_LOCKED);
    case SERVERLOCK::TAKEN:
        break;
    }
    if (lock.writeProcessId() == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "error writing to lock file %s", SERVERLOCK::path);
    if (daemon.lock_errors) outputErrorMessage("error writing to lock file");
    return EXITCODE_FAILED;
}

}  // namespace

int enterDaemon(const DAEMON& daemon, int argc, char** argv)
{
    if (argc > 1) {
        safemode = std::strcmp(argv[1], "-safe") == 0;
        started_from_manager = argv[argc - 1][0] != '-';
        if (started_from_manager) configuration_file = argv[argc - 1];
    }
    ::umask(2);
    ::setenv("AVAHI_COMPAT_NOWARN", "1", 0);     // the DNS-SD library would warn of itself on standard error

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
    appendToDYLDSearchPath("local/lib", argv);

    stop_asked = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    ::setenv("AVAHI_COMPAT_NOWARN", "1", 0);
    struct sigaction stop{};
    stop.sa_handler = ovserver_cleanup;
    stop.sa_flags = SA_RESTART;
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) ::sigaction(signal, &stop, nullptr);

    KXStartLibrary(daemon.role);
    createEssentialServerDirectories();
    raiseFileLimit();
    return takeLock(daemon);
}

int raiseFileLimit()
{
    constexpr rlim_t wanted = 4096;
    rlimit limit{};
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= wanted) return 0;
    const rlim_t target = std::min(limit.rlim_max, wanted);
    if (target <= limit.rlim_cur) return 0;
    limit.rlim_cur = target;
    if (::setrlimit(RLIMIT_NOFILE, &limit) != 0)
        KXLOG(LOG_LEVEL_WARNING, "Cannot increase maximum number of file descriptors to %d leaving at default", static_cast<int>(target));
    return 0;
}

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

void outputErrorMessage(const char* text)
{
    outputLine("error", text);
}

int runStartSteps(std::span<const STARTSTEP> steps)
{
    for (const STARTSTEP& step : steps) {
        if (server_shutting_down) break;
        if (safemode && !step.in_safe_mode) continue;
        if (step.progress >= 0) outputProgress(step.progress, step.status);
        if (!step.run || step.run() >= 0) continue;
        outputErrorMessage(step.error);
        return -1;
    }
    return 0;
}

int readConfiguration()
{
    if (configuration_file.empty()) configuration_file = "etc/kx.conf";
    std::error_code error;
    if (!std::filesystem::exists(configuration_file, error)) KXCreateDefaultConfigFile(configuration_file);
    KXReadConfiguration(configuration_file);
    const std::string& root = KXGetVariables()->root;
    std::filesystem::current_path(root, error);
    if (!error) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot change directory to %s. Giving up", root.c_str());
    return -1;
}

void runMainLoop(const std::function<std::int64_t()>& log_keep_time, const std::function<void()>& housekeeping)
{
    std::time_t last_check = std::time(nullptr), last_trim = last_check, last_flush = last_check;
    while (!server_shutting_down) {
        while (::waitpid(0, nullptr, WNOHANG) > 0) {}   // those that KXCHILD started are in groups of their own
        const std::time_t now = std::time(nullptr);
        if (now - last_check >= 3600) {
            const std::int64_t keep = log_keep_time();
            if (now - last_trim > keep) {
                KXLOG(LOG_LEVEL_SERVER, "Trimming log file");
                LogErrorTrimLogfile(keep);
                last_trim = now;
            }
            last_check = now;
        }
        if (now - last_flush >= 120) {
            KXDBFlushCache();
            last_flush = now;
        }
        housekeeping();
        pollfd stop{stop_asked, POLLIN, 0};
        ::poll(&stop, 1, 30'000);
    }
    KXAbort(server_shutting_down);     // the handler only set it: now every wait on it ends
}

struct SHUTDOWNTIMER::STATE {
    KXEVENT stopped;
    std::thread thread;
};

SHUTDOWNTIMER::SHUTDOWNTIMER() : state_(new STATE)
{
    state_->thread = std::thread([state = state_] {
        if (!state->stopped.wait(std::chrono::seconds(30))) ::_exit(EXITCODE_STOPPED);
    });
}

SHUTDOWNTIMER::~SHUTDOWNTIMER()
{
    state_->stopped.post();
    state_->thread.join();
    delete state_;
}

void removeServerLock()
{
    lock.removeFile();
}
