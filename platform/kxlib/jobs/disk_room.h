#pragma once
// Whether there is room on a disk: the one place that knows. Whoever writes much asks here before, and a step that ran
// out of room says so afterwards. These rules hold, in this order:
// 1. Finished jobs make room.
// 2. Imaging begins, and goes on to the next page, while the reserve is free. Rendering and sheets may use the reserve,
//    since what they make can be printed, and then leaves.
// 3. A page that ran out of room is late. It is tried again by itself, the oldest first, when notably more is free than
//    it had. Nobody else begins until then, unless it can't begin yet.
// 4. Pages behind a late one, and those that are held or have failed, give way to it if that is enough. They are imaged
//    again later.
// 5. A document for both sides whose next page finds no room prints the sheets that it has. A nested sheet that
//    waits for more pages is then printed as it is.
// 6. When nobody will leave more room, a late page is tried a last time with all that there is, and then fails.
// Whoever waits says so in his job. What arrives is refused, so that its sender knows. Any thread may call.

#include "kxlib/items/job.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

inline constexpr const char* room_on_the_disk = "room on the disk";  // for KXJOB::waits_for

std::int64_t KXDiskReserve(const std::string& directory);  // bytes; a disk with less free counts as full

// Before the stores are opened: a full disk keeps no server from starting, since space was kept for that beside the
// queue.
void KXUseReserveToStart();

// For a file that arrives, or for its next piece. While there is no room it waits for a moment. False: refuse it.
bool KXRoomToReceive(const std::string& directory, std::uint64_t bytes);

// Whether the next step of these jobs may begin, which wait in one queue. The disk is looked at once for all, so it is
// for one pass over the queue.
std::function<bool(const KXJOB&)> KXRoomForSteps(KXQUEUE queue);

// For a job whose results came from elsewhere and found no room; the answer is that of KXPAGEWRITER::mayTryAgain.
bool KXRanOutOfRoom(const KXJOB& job);

// For a document that is printed on both sides, and its first page that is still to come: whether the sheets before
// that are to be printed first.
bool KXPrintsInParts(const KXJOB& missing);

// For the pages of a nested sheet that could take more: whether it is to be printed as it is.
bool KXPrintsUnfilledSheet(const std::vector<std::shared_ptr<const KXJOB>>& pages);

std::string KXWhyNoRoom(const KXJOB& job);  // for people; the job waits for room

// A step that makes pages, from its beginning to its end.
class KXPAGEWRITER {
public:
    KXPAGEWRITER();
    ~KXPAGEWRITER();
    KXPAGEWRITER(const KXPAGEWRITER&) = delete;

    bool mayGoOn(const KXJOB& next_page);  // of a document. False: the page is to wait in its queue
    // After it ran out of room. True: the job is to wait until KXRoomForSteps lets it begin again. False: it is too
    // large for the disk.
    bool mayTryAgain(const KXJOB& job);

private:
    void begin();
    void end();

    bool began_alone_ = false;
    unsigned number_ = 0;    // among all steps
    std::int64_t free_ = 0;  // bytes, when it began
};
