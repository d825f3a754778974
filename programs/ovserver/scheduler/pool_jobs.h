#pragma once
#include "kxlib/items/job.h"

// A waiting job that came through a pool, and whose printer is silent, has an error or is switched off, goes to a
// member of the pool that can print it. False: there is none, or no need of it.
bool goToOtherMember(const KXJOB& job);
