#pragma once

#include "kxlib/log/log.h"

#include <exception>
#include <new>

// The body of an entry point: no exception leaves a plug-in.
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
