#include "limits.h"

#include "kxlib/system/decoder.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <poll.h>
#include <sys/resource.h>
#include <sys/statvfs.h>
#include <sys/time.h>
#include <thread>
#include <unistd.h>

namespace {

long limitNamed(const char* name)
{
    const char* const value = std::getenv(name);
    return value ? std::atol(value) : 0;
}

// A server that is killed can stop nobody, and a document may compute for ever: the process ends when its pipe has lost
// its reader. Nor may a document fill the disk, on which the server must go on working.
void watchServerAndDisk()
{
    std::thread([] {
        constexpr int between_looks = 50;  // ms
        const char* const scratch = std::getenv("KX_SCRATCH");
        const auto reserve = static_cast<unsigned long long>(limitNamed("KX_DISK_RESERVE")) << 20;
        const bool watches_disk = scratch && reserve > 0;
        for (;;) {
            pollfd pipe{STDOUT_FILENO, 0, 0};
            if (::poll(&pipe, 1, watches_disk ? between_looks : -1) > 0) ::_exit(1);
            struct statvfs disk;
            if (watches_disk && ::statvfs(scratch, &disk) == 0 && disk.f_bavail * disk.f_frsize < reserve)
                ::_exit(EXIT_DISK_IS_FULL);
        }
    }).detach();
}

void limitMemory()
{
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // their own tables are beyond any limit
    const rlim_t bytes = rlim_t(limitNamed("KX_MEMORY_LIMIT")) << 20;
    rlimit limit{};
    if (bytes == 0 || ::getrlimit(RLIMIT_DATA, &limit) != 0) return;
    limit.rlim_cur = std::min(limit.rlim_cur, bytes);
    ::setrlimit(RLIMIT_DATA, &limit);
#endif
}

// When the machine's memory is full, the system ends this process rather than the server or a process that has been
// there before.
void giveWayToOthers() { std::ofstream("/proc/self/oom_score_adj") << 500; }

}  // namespace

void keepToLimits()
{
    giveWayToOthers();
    watchServerAndDisk();
    restartTimeLimit();
    limitMemory();
}

void restartTimeLimit()
{
    static const itimerval timer{.it_interval = {}, .it_value = {.tv_sec = limitNamed("KX_TIME_LIMIT"), .tv_usec = 0}};
    ::setitimer(ITIMER_PROF, &timer, nullptr);
}
