#pragma once
// Between the queues (queue.cpp) and those that make room on the disks (room.cpp, disk_room.cpp).

#include <cstdint>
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

void forgetSearchForRoom();  // other jobs were loaded
