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
// A start has found its document without a job. Where that came from isn't known, so its source is the document itself.
inline bool isRescued(const KXJOB& job) { return !job.source.empty() && job.source == receivedFile(job).path; }

// Of all files, also those that it received.
void eachFile(const KXJOB& job, const std::function<void(const std::string& path)>& take);

bool syncToDisk(const std::string& path);  // a file, or what a directory lists; false after logging

// Puts a document that has arrived on the disk, so that it outlives a power cut. From then on until it is printed it
// can only be read, which tells it from one that was still arriving. False after logging: it can't be stored.
bool keepReceived(const KXJOB& job);
void markAsPrinted(const std::string& document);

// Removes half-written files, empty spool files and scratch directories. After a stop or kill in the middle of work
// also what the spool and the print directory hold under a scratch file's name: it had arrived or was made, and not yet
// entered in its job. `named`: a job names a file of that name, or one in a directory of that name. Gives the documents
// that no job names although they are still to be printed; they stay. So does all that others keep in such a directory
// outside the installation.
std::vector<std::string> removeLeftovers(bool of_work, const std::function<bool(const std::string& name)>& named);
void leaveWorkDirectories();  // from removeLeftovers until then, no other daemon removes any there
