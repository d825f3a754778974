#pragma once
// What the steps share with the program that they run in. The program sets it; the steps only read.

#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <functional>

extern ABORTFLAG server_shutting_down;  // a step that is aborted while it is set leaves its job waiting, with its files

// A render slave reports to its master, which moves the jobs on. It fills this before its first job; in the server it
// stays empty.
struct RENDERSLAVEHOOKS {
    std::function<void(const KXJOB& job)> job_updated;  // the record as it was just written back
    // the step made a further job; of a document, that of the next page, and this one is complete. Negative fails the
    // step
    std::function<int(const KXJOB& job, unsigned further_id)> job_added;
    explicit operator bool() const { return static_cast<bool>(job_updated); }
};
extern RENDERSLAVEHOOKS render_slave;
