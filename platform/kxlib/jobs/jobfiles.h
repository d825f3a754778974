#pragma once
// The files that jobs name, and those that a crash left.

#include "kxlib/items/job.h"

#include <functional>
#include <string>
#include <unordered_set>
#include <vector>

// What a removal of the job deletes: output files and previews, with `input` also what it received.
std::vector<std::string> deletableFiles(const KXJOB& job, bool input);
void deleteFiles(const std::vector<std::string>& paths);
const PAGEFILE& receivedFile(const KXJOB& job);  // the first one; without a path when the job has none
unsigned firstPageNumber(const KXJOB& job);      // of its document; the job may be for a range of pages

// Removes half-written files, empty spool files and scratch directories. `named`: a job names a file of that name, or
// one in a directory of that name.
void removeLeftovers(const std::function<bool(const std::string& name)>& named);
// Removes what the spool and the print directory hold under a scratch file's name and no job names: what had arrived or
// was made, and not yet entered in its job, when the server was killed. `named` holds the names that stay, as
// addFileNames gives them.
void removeUnnamedFiles(const std::unordered_set<std::string>& named);
void addFileNames(const KXJOB& job, std::unordered_set<std::string>& names);  // of all its files, without directories
void leaveWorkDirectories();  // from removeLeftovers until then, no other daemon removes any there
