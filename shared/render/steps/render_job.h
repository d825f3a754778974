#pragma once
// The step of the render queue: an imaged page becomes print data, or a page for nesting or duplexing.

#include "shared/render/job/job_step.h"

#include <optional>

// `job` is the caller's working copy of an active job. With a page set-up the job is rendered by that one, not by the
// stored one. 0: rendered, split into other jobs, cancelled or stopped; the job stands in its next queue. The caller
// then wakes nesting or duplexing when that is one of theirs. -1: the job, which is still active, can't be rendered.
int RenderJob(KXJOB& job, ABORTFLAG& abort, const KXSTEPLOG& log, std::optional<PAGESETUP> pagesetup = {});
