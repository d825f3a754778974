#pragma once

#include "kxlib/items/job.h"

// Fetches the files of the next job that a poll has found, and moves the job on. 1: it took a job; 0: none waits.
// One thread at a time.
int spoolNextJob(KXQUEUE queue);
