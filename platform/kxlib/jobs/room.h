#pragma once
// Between the queues (queue.cpp) and those that make room on the disks (room.cpp, disk_room.cpp).

#include "kxlib/jobs/jobfile.h"

#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <vector>

inline constexpr std::int64_t before_all_jobs = std::numeric_limits<std::int64_t>::min();

struct FINISHEDJOB {
    unsigned id;
    std::int64_t position;  // grows with each job that finishes
};
std::optional<FINISHEDJOB> nextFinishedJob(std::int64_t after);  // the oldest one beyond that position
std::vector<unsigned> jobsFinishedBefore(std::int64_t time);
bool removeFinishedJob(unsigned id);  // with its files; false: it is gone, or no longer finished
void catchUpAfterFullDisk();          // writes the changes that found no room, then makes the reserve again

// Whether the queue has a job that `wanted` takes. It is asked with the queues' lock held, in queue order.
bool anyJob(KXQUEUE queue, const std::function<bool(const JOBROW& job)>& wanted);

void forgetSearchForRoom();  // other jobs were loaded
