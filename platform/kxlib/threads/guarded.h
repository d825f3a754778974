#pragma once
// No exception leaves an entry point of a plug-in, a thread or the step of a job.

#include "kxlib/log/log.h"

#include <exception>
#include <new>

// What the body answers; `failed` after logging what it threw.
template <class Result, class Body> Result guarded(Result failed, const Body& body) noexcept
{
    try {
        return body();
    } catch (const std::bad_alloc&) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot allocate memory");
    } catch (const std::exception& error) {
        KXLOG(LOG_LEVEL_ERROR, "%s", error.what());
    }
    return failed;
}

// For a body without an answer. False: it threw.
template <class Body> bool guarded(const Body& body) noexcept
{
    return guarded(false, [&] {
        body();
        return true;
    });
}
