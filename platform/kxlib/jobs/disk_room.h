#pragma once
// Whether there is room on a disk: the one place that knows. Whoever writes much asks here before, and a step that ran
// out of room says so afterwards. Finished jobs give way first. A page that still finds no room waits for it, and pages
// that wait behind it give way in their turn: they are imaged again later. So each page that fits by itself is printed,
// and a document for both sides in as many parts as it needs. Whoever waits says so in his job.
// What arrives is refused, so that its sender knows. Any thread may call.

#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

inline constexpr const char* room_on_the_disk = "room on the disk";  // for KXJOB::waits_for

std::int64_t KXDiskReserve(const std::string& directory);  // bytes; a disk with less free counts as full

// Before the stores are opened: a full disk keeps no server from starting, since space was kept for that beside the
// queue.
void KXUseReserveToStart();

// For a file that arrives, or for its next piece. While there is no room it waits for a moment. False: refuse it.
bool KXRoomToReceive(const std::string& directory, std::uint64_t bytes);

// Whether the next step of these jobs may begin, which wait in one queue. The disk is looked at once for all that have
// no turn of their own, so it is for one pass over the queue.
std::function<bool(const KXJOB&)> KXRoomForSteps(KXQUEUE queue);
bool KXRoomForStep(const KXJOB& job);  // one job

// Whether a document that is being imaged waits for room for its next page, which this job is.
bool KXWaitsBetweenPages(unsigned job_id);

// For a job whose results came from elsewhere and found no room; the answer is that of KXPAGEWRITER::mayTryAgain.
bool KXRanOutOfRoom(const KXJOB& job);

// For a document that is printed on both sides, and its first page that is still to come: whether that finds no room
// beside the others, so that these are to be printed first.
bool KXPrintsInParts(const KXJOB& missing);

std::string KXWhyNoRoom(const KXJOB& job);  // for people; the job waits for room

// A step that makes pages, from its beginning to its end.
class KXPAGEWRITER {
public:
    KXPAGEWRITER();
    ~KXPAGEWRITER();
    KXPAGEWRITER(const KXPAGEWRITER&) = delete;

    void waitForNextPage(unsigned job_id, const ABORTFLAG& abort);  // of a document, which is active meanwhile
    // After it ran out of room. True: the job is to wait until KXRoomForStep lets it begin again. False: the page is
    // too large, since several tries had the disk to themselves.
    bool mayTryAgain(const KXJOB& job);

private:
    void begin();
    void end();

    bool began_alone_ = false;
    unsigned number_ = 0;    // among all steps
    std::int64_t free_ = 0;  // bytes, when it began
};
