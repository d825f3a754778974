#pragma once
// Finished jobs stay as long as there is room, and go when others need it. A page that was put on sheets finishes with
// the last of them. Until then only what was made of its document goes, and that only if it can be made again, should
// somebody take the page off its sheet.

#include "kxlib/items/job.h"

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

inline constexpr std::int64_t before_all_jobs = std::numeric_limits<std::int64_t>::min();

struct FINISHEDJOB {
    unsigned id;
    std::int64_t position;  // grows with each job that finishes
};
// The oldest one beyond that position. A page on a sheet comes once more behind the others when the sheet has finished.
std::optional<FINISHEDJOB> nextFinishedJob(std::int64_t after);
bool isOnSheet(unsigned id);                            // that is still to be printed
std::size_t jobsThatName(const std::string& received);  // a file, of which it is the path
std::vector<unsigned> jobsFinishedBefore(std::int64_t time);
bool removeFinishedJob(unsigned id);  // with its files; false: it is gone, no longer finished, or on a sheet
// The jobs of a document that are gone, and the sheets with its pages, each as it was when it went: finished, or
// removed by somebody. The queue remembers the last ten thousand since its start.
std::vector<std::shared_ptr<const KXJOB>> goneJobsOf(unsigned document);
// For those of the jobs that are gone: another one of the same document that is still to be printed. All in one look,
// since clients may ask for a million numbers.
std::map<unsigned, unsigned> jobsLeftOf(const std::set<unsigned>& ids);
void catchUpAfterFullDisk();  // writes the changes that found no room, then makes the reserve again

// Whether the directory's disk has so much room. Finished jobs go for it, the oldest first, but none when all of them
// wouldn't leave `in_all`, which is what is needed sooner or later.
bool makeRoomIn(const std::string& directory, std::uint64_t bytes, std::uint64_t in_all = 0);
// What would be free there without finished jobs. They are looked for until it is enough.
std::uint64_t freeBesideFinishedJobs(const std::string& directory, std::uint64_t enough);
// Other files that went for room, which the disk may show only later. makeRoomIn waits for it.
void noteRemovedBytes(const std::string& directory, std::uint64_t bytes);
void forgetSearchForRoom();  // other jobs were loaded
