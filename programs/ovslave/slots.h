#pragma once
// The slots in which jobs of masters run: twice as many as there are processors for imaging, and as many for rendering.
// Any thread may call.

#include "kxlib/items/job.h"
#include "shared/render/job/slots.h"

#include <chrono>
#include <memory>
#include <string>

void KXInitialiseSlots();

// A slot stands for its job's number, too. That is the master's, unless a job of another master has it here.
struct GIVEBACKSLOT {
    void operator()(JOBSLOT* slot) const;
};
using TAKENSLOT = std::unique_ptr<JOBSLOT, GIVEBACKSLOT>;
// Null: all are taken, or no job of that queue runs here. The connection must outlive the slot's use.
TAKENSLOT takeSlot(KXQUEUE queue, unsigned master_id, KXRPC& connection);
unsigned masterIdOf(const JOBSLOT& slot);  // by which the master knows the slot's job

bool cancelJob(KXQUEUE queue, unsigned master_id,
               const std::string& master);  // false: no slot works on it for that address
// The processor time that the jobs here have taken, with the programs that draw for them. While it stays the same, none
// of them gets on. A job may well wait for another one, but that works meanwhile.
unsigned workOnJobs();
void cancelAllJobs();                            // and no more are taken
void waitForJobs(std::chrono::seconds at_most);  // until all slots are free
unsigned usualJobLimit();  // how many jobs of a kind a master gives to this machine, unless its list says otherwise

// the slot's job has made a further one. -1: no slot works on the parent
int appendJobIdToSlave(KXQUEUE queue, unsigned parent_id, unsigned id);
// that works on the job or made it, or null. For the thread of that job
JOBSLOT* slotOf(KXQUEUE queue, unsigned job_id);
bool belongsTo(const JOBSLOT& slot, unsigned job_id);  // for the thread of that slot's job
