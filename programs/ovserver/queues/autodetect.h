#pragma once

#include "kxlib/items/job.h"

// Finds the input filter that reads the next job's file and moves the job on. 1: it took a job; 0: none waits.
// One thread at a time.
int autodetectNextJob(KXQUEUE queue);
