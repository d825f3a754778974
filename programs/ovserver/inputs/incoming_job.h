#pragma once
// The one way into the spool queue, for whatever brings a document.

#include "kxlib/items/job.h"

#include <cstdint>
#include <string>

// A job as it enters the spool queue: active, with a new id and one received file. The caller adds copies, keys and flags,
// calls KXJobAddToQueue, takes the data in and calls KXJobPushNextQueue.
// size: of the whole file. Where it isn't known before the data: 0, and the caller sets it (job and PAGEFILE) when all has arrived.
KXJOB makeIncomingJob(const std::string& name, const std::string& source, const std::string& spool_path, std::uint64_t size,
                      KXKEY_ELEMENT pagesetup, const OWNERSHIP& owner);
