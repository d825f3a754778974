#pragma once

#include "kxlib/items/job.h"
#include "kxlib/log/step.h"

#include <functional>

// Ends a step whose job has failed: it keeps its place and its files and gets the messages of the step. Nothing else of
// `job` is written. Its owner is told.
void failJob(KXJOB& job, const KXSTEPLOG& log);

// Runs the body of a step. False: it threw, which is logged; the job is still to be failed.
bool guardStep(const std::function<void()>& body);
