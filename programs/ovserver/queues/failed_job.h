#pragma once

#include "kxlib/items/job.h"

#include <cstdint>
#include <functional>

// Ends a step as failed: the job keeps its place and its files and gets the messages that its step logged since
// `start`. Nothing else of `job` is written.
void failJob(KXJOB& job, std::int64_t start);
// For a step that has marked the job as failed itself.
void reportFailedJob(KXJOB& job, std::int64_t start);
// For one whose record says all: a mail goes out, and of too many that came in without a login the oldest are removed.
// Both functions above see to it.
void tellOfFailedJob(const KXJOB& job);

// Runs the body of a step. False: it threw, which is logged; the job is still to be failed.
bool guardStep(const std::function<void()>& body);
