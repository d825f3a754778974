#pragma once

#include "kxlib/items/job.h"
#include "kxlib/log/step.h"

// Ends a step whose job has failed: it keeps its place and its files and gets the messages of the step. Nothing else of
// `job` is written. Its owner is told, unless another printer of its pool tries it.
void failJob(KXJOB& job, const KXSTEPLOG& log);

// For a page that has just been rendered: if it doesn't fit on its paper, and no earlier page of its document waits for
// that reason, its owner is told.
void tellIfItWaitsForMedia(unsigned job_id);
