#pragma once

#include "programs/ovserver/cluster/node_calls.h"

// Puts what a node has made of a job into the queues, as if the step had run here. -1: the job is as it was and has
// failed.
int takeNodeResults(unsigned job_id, NODECALLS& calls);

// The job of the page behind this one, on which the node works already.
KXJOB jobOfNextPage(const KXJOB& document, const KXJOB& page);
// The page moves on, and that job comes in with the same step, so a kill in between loses and doubles nothing. -1: the
// job is gone, or the page can't be taken.
int takeImagedPage(unsigned job_id, const KXJOB& page, const KXJOB& next, NODECALLS& calls);
