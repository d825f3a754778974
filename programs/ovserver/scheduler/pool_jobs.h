#pragma once
#include "kxlib/items/job.h"

// What waits for a printer that has left its pool goes to the others. Each printer of a pool that can print and has
// nothing to print takes the next document that waits for another one: for one that can't print, or else for the one
// that has most. It may still be printing its last one, so that the next is rendered meanwhile.
void shareOutPools();

// The printer has begun with the job's document, so all of it stays there.
void keepDocumentTogether(const KXJOB& begun);

// For the worker of a job that fails before it is printed, and not for a fault of its document: its printer may lack
// the paper, or its set-up a profile. Another one of its pool gets it, and keeps it. The job never shows as failed
// then, or the next page would be printed before it. False: it stays.
bool goToOtherPrinter(unsigned job_id, const std::string& why);
