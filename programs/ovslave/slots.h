#pragma once
// The slots in which jobs of masters run: two tables, one for imaging and one for rendering. Any thread may call.

#include "kxlib/items/job.h"
#include "shared/render/slots.h"

void KXInitialiseSlots();                    // 2 x processors of each kind

// Null: all are taken, or no job of that queue runs here. The connection must outlive the slot's use.
JOBSLOT* takeSlot(KXQUEUE queue, unsigned job_id, KXRPC& connection);
void freeSlot(KXQUEUE queue, JOBSLOT& slot);

bool cancelJob(KXQUEUE queue, unsigned job_id);        // false: no slot works on it
void cancelAllJobs();

int  appendJobIdToSlave(unsigned parent_id, unsigned id);      // the slot's job has made a further one. -1: no slot works on the parent
JOBSLOT* slotOf(unsigned job_id);                      // that works on the job or made it, or null. For the thread of that job
bool belongsTo(const JOBSLOT& slot, unsigned job_id);  // for the thread of that slot's job
