#pragma once

#include "programs/ovserver/cluster/node_calls.h"

// Puts what a node has made of a job into the queues, as if the step had run here. -1: the job is as it was and has
// failed.
int takeNodeResults(unsigned job_id, NODECALLS& calls);

// The page moves on, and `next`, the job of the page behind it, comes in with the same step, so a kill in between loses
// and doubles nothing. -1: the job is gone, or the page can't be taken.
int takeImagedPage(unsigned job_id, const KXJOB& page, const KXJOB& next, NODECALLS& calls);
