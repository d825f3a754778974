/*
 * Lowers the process's data limit once, at loading, and arms a countdown of processor time that
 * each restartTimeLimit() begins anew.
 */
#include "resources.h"

#include <algorithm>
#include <cstdlib>
#include <sys/resource.h>
#include <sys/time.h>

namespace {

long limitNamed(const char* name)
{
    const char* const value = std::getenv(name);
    return value ? std::atol(value) : 0;
}

[[gnu::constructor]] void setLimits()
{
    restartTimeLimit();
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // their own tables are beyond any limit
    const rlim_t bytes = rlim_t(limitNamed("KX_MEMORY_LIMIT")) << 20;
    rlimit limit{};
    if (bytes == 0 || ::getrlimit(RLIMIT_DATA, &limit) != 0) return;
    // A stricter limit already in force stays; RLIM_INFINITY, as the largest value, gives way.
    limit.rlim_cur = std::min(limit.rlim_cur, bytes);
    ::setrlimit(RLIMIT_DATA, &limit);
#endif
}

}  // namespace

void restartTimeLimit()
{
    // The environment is read at the first call only; zero seconds disarm the timer.
    static const itimerval timer{.it_interval = {}, .it_value = {.tv_sec = limitNamed("KX_TIME_LIMIT"), .tv_usec = 0}};
    ::setitimer(ITIMER_PROF, &timer, nullptr);
}
