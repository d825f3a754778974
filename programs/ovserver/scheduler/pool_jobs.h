#pragma once
#include "kxlib/items/job.h"

// Each printer of a pool that can print and has nothing to print takes the next document that waits for another one:
// for one that can't print or has left the pool, or else for the one that has most. It may still be printing its last
// one, so that the next is rendered meanwhile.
void shareOutPools();

// The printer has begun with the job's document, so all of it stays there.
void keepDocumentTogether(const KXJOB& begun);
