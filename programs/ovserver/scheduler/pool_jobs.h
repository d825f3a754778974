#pragma once
#include "kxlib/items/job.h"

// A waiting job that came through a pool, and whose printer is silent, has an error or is switched off, goes to a
// member of the pool that can print it, the same one as the document's other pages. False: there is none, or no need of
// it, or the job's document is printed on both sides and goes when all of its pages are together.
bool goToOtherMember(const KXJOB& job);

// The same for all that is rendered.
void leavePrintersThatCannotPrint();
