#pragma once
// A full disk loses and fails no job: steps begin only while there is room, and one that runs out of it waits and is
// done again. Finished jobs give way first. Any thread may call.

#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <cstdint>

bool hasRoomForStep(KXQUEUE queue);               // of the image, render or asset queue
void waitForRoomToImage(const ABORTFLAG& abort);  // between two pages of a document

// After each step on this machine that began at `start`. True: it failed for want of room, and is worth another try
// when there is some.
bool ranOutOfRoom(const KXJOB& job, bool failed, std::int64_t start);
