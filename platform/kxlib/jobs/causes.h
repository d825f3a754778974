#pragma once
// Why a step has failed, where that isn't the fault of its job. Drivers and input filters answer with plain numbers, so
// the cause is kept beside their answer, for the job that the thread works for (KXLOGJOB), until the step's host asks.
// Any thread may call.

enum KXFAILURECAUSE { FAILURE_OF_ITS_OWN, FAILURE_NO_ROOM, FAILURE_PROGRAM_KILLED };

void KXNoteFailureCause(KXFAILURECAUSE cause);
void KXNoteWriteError(int error);  // where a write has failed: its error number, which tells a full disk from the rest
KXFAILURECAUSE KXTakeFailureCause(unsigned job_id);  // forgets it
