#pragma once

#include "programs/ovserver/cluster/node_calls.h"

// Puts what a node has made of a job into the queues, as if the step had run here. -1: the job is as it was and has
// failed.
int takeNodeResults(unsigned job_id, NODECALLS& calls);
