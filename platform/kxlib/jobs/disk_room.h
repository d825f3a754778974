#pragma once
// Whether there is room on a disk: the one place that knows. Whoever writes pages asks here before each step, and says
// afterwards when it found none. Any thread may call.
//
// A disk is low while less than its reserve is free, although finished jobs have made room. Then nothing more is
// imaged, but what is imaged goes on, since it can be printed and then leaves. A page that found no room waits for more
// than it had. Pages behind it give way to it, the last one first, and are imaged again later. When there are none and
// nothing else is on its way to a printer, the page is too large and fails. Meanwhile sheets that wait for more pages
// are printed as they are. The next page of each printer stands in front, then come the others, and what is held or has
// failed comes last. A disk that jobs themselves make low isn't waited for when nothing can leave it.

#include "kxlib/items/job.h"

#include <cstdint>
#include <functional>
#include <string>

inline constexpr const char* room_on_the_disk = "no room on the disk";  // for KXJOB::waits_for

std::int64_t KXDiskReserve(const std::string& directory);  // bytes
bool KXHasDiskOfPages(const std::string& directory);       // so that pages can give way to what arrives there
// Empty: it is writable. Otherwise a sentence without its full stop: there may be room, but not for anybody to use.
std::string KXWhyNotWritable(const std::string& directory);

// Before a start writes anything: a full disk keeps no server from starting, since space was kept for that beside the
// queue.
void KXUseReserveToStart();

// For a file that arrives, or for its next piece when so much is still to come. While there is no room it waits for a
// moment. False: refuse it.
bool KXRoomToReceive(const std::string& directory, std::uint64_t bytes, std::uint64_t still_to_come = 0);
bool KXHasRoomToReceive(const std::string& directory, std::uint64_t bytes, std::uint64_t still_to_come = 0);  // at once

// Whether the next step of these jobs may begin, which wait in one queue. The disk is looked at once for all, so it is
// for one pass over the queue.
std::function<bool(const KXJOB&)> KXRoomForSteps(KXQUEUE queue);

// A waiting job that finds no room says so to whoever looks at it. Gives `has_room`.
bool KXTellWhetherItHasRoom(const KXJOB& job, bool has_room);

// For a job whose results came from elsewhere and found no room; the answer is that of KXPAGEWRITER::mayTryAgain.
bool KXRanOutOfRoom(const KXJOB& job);

// Whether sheets that wait for more pages are to be printed as they are.
bool KXPagesLackRoom();

struct KXLACKOFROOM {  // why a page waits that found no room
    enum WHAT {
        A_TRY_ALONE,  // others were writing beside it
        MORE          // it had all that was free to itself, or gave way to another page
    } what = A_TRY_ALONE;
    std::int64_t was_free = 0;  // bytes that were too little, with MORE
};

// A step that makes pages, from its beginning to its end.
class KXPAGEWRITER {
public:
    explicit KXPAGEWRITER(const KXJOB& job);
    ~KXPAGEWRITER();
    KXPAGEWRITER(const KXPAGEWRITER&) = delete;

    bool mayGoOn(const KXJOB& next_page);  // of a document. False: the page is to wait in its queue
    // After it ran out of room, in that directory or where the pages lie. True: the job is to wait until KXRoomForSteps
    // lets it begin again. False: it is too large for the disk.
    bool mayTryAgain(const KXJOB& job, const std::string& full_directory = {});

private:
    void begin(unsigned job_id);
    void end();

    bool alone_ = false;         // when it began
    std::int64_t was_free_ = 0;  // bytes, then
};
