#pragma once
// Some jobs are rendered as several: each part becomes a waiting job of the render queue.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/threads/abort.h"

// 0: the job stays whole; 1: its parts stand in the queue; negative: failed or aborted.
int splitJob(KXJOB& job, const PAGESETUP& pagesetup, const ABORTFLAG& abort);
