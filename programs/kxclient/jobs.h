#pragma once
// Jobs as the client names them: their way through the queues, and how they stand.

#include "kxlib/items/job.h"
#include "programs/kxclient/connection.h"

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

// In the order of a job's way: who reads the queues in this order misses no job that moves on meanwhile.
inline constexpr struct {
    KXQUEUE queue;
    const char* name;
} queues[] = {
    {QUEUE_SPOOL, "spool"},   {QUEUE_AUTODETECT, "autodetect"},
    {QUEUE_IMAGE, "image"},   {QUEUE_ASSET, "asset"},
    {QUEUE_RENDER, "render"}, {QUEUE_NEST, "nest"},
    {QUEUE_DUPLEX, "duplex"}, {QUEUE_PRINT, "print"},
    {QUEUE_NESTED, "nested"}, {QUEUE_DUPLEXED, "duplexed"},
    {QUEUE_DONE, "done"},
};

const char* nameOf(KXQUEUE queue);
int queueNamed(const std::string& name);  // 0: there is none

KXKEY_ELEMENT paperOf(const KXJOB& job);  // its media set-up, or its page set-up's
bool isJoined(const KXJOB& job);
bool ended(const KXJOB& job);
bool goesOn(const KXJOB& job);
bool isOnSheet(const KXJOB& job);  // the page waits for a sheet that is still to be printed
bool cancelled(const KXJOB& job);
const char* statusOf(const KXJOB& job);
// The server says what a waiting job lacks, and why a failed one has failed; empty for one that waits for its turn.
std::string reasonOf(const KXJOB& job);

std::optional<KXJOB> getJob(SERVERCONNECTION& server, unsigned id);  // empty: it is gone, or not to be seen
std::vector<unsigned> jobsOf(SERVERCONNECTION& server, int queue);
// Those for which `counts` holds, in the order of their way, so that none is missed that moves on meanwhile.
std::vector<unsigned> unfinishedJobs(SERVERCONNECTION& server, const std::function<bool(const KXJOB&)>& counts);
std::string jobLine(const KXJOB& job, const std::vector<DBASEFILEINFO>& printers);
// What was chosen for this print alone, as " image_width=600mm".
std::string chosenFor(SERVERCONNECTION& server, const KXJOB& job);
std::string optionsOf(SERVERCONNECTION& server, const KXJOB& job);  // " --to NAME" and the like, for `print`
// The page doesn't fit on its paper, and somebody has to decide what becomes of it. If it has given way to others on a
// full disk, it is held.
bool waitsForMedia(const KXJOB& job);
bool waitsForOthersOnSheet(const KXJOB& job);
// On a terminal: how pages that wait so are printed at once.
void tellOfFlush(const std::set<int>& with_pages, const std::vector<DBASEFILEINFO>& printers);
// As bash takes them: {12..40} for those that follow each other, since a document may have hundreds of pages.
std::string numbersToType(std::vector<unsigned> ids);
