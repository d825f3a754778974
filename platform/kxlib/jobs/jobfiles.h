#pragma once
// The files that jobs name, and those that a crash left.

#include "kxlib/items/job.h"

#include <functional>
#include <string>
#include <vector>

// What a removal of the job deletes: output files and previews, with `input` also what it received.
std::vector<std::string> deletableFiles(const KXJOB& job, bool input);
void deleteFiles(const std::vector<std::string>& paths);
const PAGEFILE& receivedFile(const KXJOB& job);  // the first one; without a path when the job has none
unsigned firstPageNumber(const KXJOB& job);      // of its document; the job may be for a range of pages

// Of all files, also those that it received.
void eachFile(const KXJOB& job, const std::function<void(const std::string& path)>& take);

// Removes half-written files, empty spool files and scratch directories. After a stop or kill in the middle of work
// also what the spool and the print directory hold under a scratch file's name: it had arrived or was made, and not yet
// entered in its job. `named`: a job names a file of that name, or one in a directory of that name.
void removeLeftovers(bool of_work, const std::function<bool(const std::string& name)>& named);
void leaveWorkDirectories();  // from removeLeftovers until then, no other daemon removes any there
