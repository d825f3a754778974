#pragma once
// What printing asks of the job queue. A job has one printer: it is chosen when rendering begins and stored with the
// job, and KXJobPrinterId tells it to everybody.

#include "kxlib/items/job.h"

#include <vector>

// The job's printer was deleted; before rendering that of its page set-up counts. Such a job waits and is passed over
// until the printer is restored or the job gets another.
bool KXJobLacksPrinter(const KXJOB& job);

// The printer has all of a copy: from here on a kill doesn't repeat it, though its delivery may still go on.
void KXJobCopyPrinted(KXJOB& job);

// Jobs go back to the end of the render queue, waiting, as they are given. A sheet that held their pages goes in the
// same step, with its files. -1: one of them is gone or being worked on; nothing has changed.
int KXJobRenderAgain(std::vector<KXJOB> jobs, unsigned sheet_id = 0);
