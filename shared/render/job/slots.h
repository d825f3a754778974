#pragma once
// Slots are made once and never move. The step that works for a slot polls its abort flag.

#include "kxlib/threads/abort.h"

#include <chrono>
#include <deque>
#include <functional>
#include <string>
#include <vector>

class KXRPC;
struct KXJOB;
struct JOBSLOT {
    unsigned job_id = 0;                                  // 0 = free
    ABORTFLAG abort_flag = 0;                             // std::atomic<int>
    std::function<bool(const KXJOB& page)> has_room_for;  // false: the document stops before that page, and waits
    std::function<void(const KXJOB& page)> page_failed;   // and the document goes on
    KXRPC* connection = nullptr;                    // RPC connection of the slot's job, borrowed; null for local jobs
    std::vector<unsigned> further_ids;              // render slave: jobs that the slot's job made
    std::chrono::steady_clock::time_point begun{};  // when the job got the slot
    std::string sender;                             // whose job it is
    unsigned most_pages = 10'000;                   // that a document may have: some never end
};
struct SLAVESLOTS {                   // one job kind of one machine; guarded by that kind's scheduler lock
    unsigned running = 0, limit = 1;  // running <= limit <= slots.size(), but for slow documents
    // 2 x processors. The server has 4 x, and keeps the second half for senders who have nothing in work.
    std::deque<JOBSLOT> slots;
    // a render node that refused or lost a job isn't asked before
    std::chrono::steady_clock::time_point closed_until{};
    bool one_at_a_time = false;  // jobs have filled its disk, until one is done
};
