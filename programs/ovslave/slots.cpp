/*
 * Keeps a table of job slots for each queue; a slot is free while its job_id is 0. A job's thread
 * claims one with takeSlot, and GIVEBACKSLOT empties it and wakes waitForJobs. Cancelling only
 * raises a slot's abort flag: the job's thread must notice it and end by itself. One mutex guards
 * the table. It isn't recursive, so slotOfLocked and findSlotLocked expect it to be held already.
 */
#include "programs/ovslave/slots.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/net/rpc.h"
#include "kxlib/system/machine.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <unistd.h>

namespace {

std::mutex slots_mutex;
struct NODESLOT : JOBSLOT {
    unsigned master_id = 0;
    pid_t thread = 0;  // of the job
};
std::map<KXQUEUE, std::deque<NODESLOT>> local_server;
bool closed = false;
std::condition_variable slot_freed;

JOBSLOT* slotOfLocked(KXQUEUE queue, unsigned job_id)
{
    if (const auto table = local_server.find(queue); table != local_server.end())
        for (JOBSLOT& slot : table->second)
            if (slot.job_id != 0 && belongsTo(slot, job_id)) return &slot;
    return nullptr;
}

NODESLOT* findSlotLocked(KXQUEUE queue, const std::function<bool(const NODESLOT& slot)>& wanted)
{
    const auto table = local_server.find(queue);
    if (table == local_server.end()) return nullptr;
    const auto slot = std::ranges::find_if(table->second, wanted);
    return slot == table->second.end() ? nullptr : &*slot;
}

struct THREADTIME {
    pid_t parent = 0;         // of its process
    unsigned long ticks = 0;  // of processor time
};
// Stays all zero when there is no such stat file, as for entries of /proc that aren't processes.
THREADTIME timeOfThread(const std::filesystem::path& process, const std::string& thread)
{
    std::ifstream file(process / "task" / thread / "stat");
    std::string line;
    std::getline(file, line);
    THREADTIME time;
    unsigned long user = 0, system = 0;
    // The name stands in parentheses and may hold some itself: in "12 (a) b) S 7" the last one
    // ends it, and 7 is the parent.
    if (const std::size_t name_end = line.rfind(')'); name_end != line.npos)  // a program may have any name
        std::sscanf(line.c_str() + name_end, ") %*c %d %*d %*d %*d %*d %*u %*u %*u %*u %*u %lu %lu", &time.parent,
                    &user, &system);
    time.ticks = user + system;
    return time;
}

}  // namespace

void KXInitialiseSlots()
{
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER}) local_server[queue].resize(2 * KX_numberOfCPUS());
}

TAKENSLOT takeSlot(KXQUEUE queue, unsigned master_id, KXRPC& connection)
{
    const std::lock_guard lock(slots_mutex);
    NODESLOT* const slot = findSlotLocked(queue, [](const NODESLOT& each) { return each.job_id == 0; });
    if (!slot || closed || master_id == 0) return nullptr;
    // Two masters may both send a job 40. The second gets a new number here, while master_id stays
    // 40 for messages to its master.
    const bool is_taken = slotOfLocked(queue, master_id) || KXJobFindByJobIDReadonly(master_id);
    slot->job_id = is_taken ? newJobId() : master_id;
    slot->master_id = master_id;
    // Left raised by an earlier job, it would end this one at once.
    slot->abort_flag = 0;
    slot->connection = &connection;
    // workOnJobs looks this thread up under /proc, so the slot must be taken by the thread that
    // does the work.
    slot->thread = ::gettid();
    return TAKENSLOT(slot);
}

void GIVEBACKSLOT::operator()(JOBSLOT* slot) const
{
    const std::lock_guard lock(slots_mutex);
    slot->job_id = 0;
    slot->connection = nullptr;
    // Otherwise belongsTo would still find the old job's further numbers in the next job's slot.
    slot->further_ids.clear();
    slot_freed.notify_all();
}

unsigned masterIdOf(const JOBSLOT& slot) { return static_cast<const NODESLOT&>(slot).master_id; }

bool cancelJob(KXQUEUE queue, unsigned master_id, const std::string& master)
{
    const std::lock_guard lock(slots_mutex);
    // A free slot has no connection, so job_id is checked first. The address tells masters apart
    // that use the same number.
    JOBSLOT* const slot = findSlotLocked(queue, [&](const NODESLOT& each) {
        return each.job_id != 0 && each.master_id == master_id && each.connection->peer().address == master;
    });
    if (!slot) return false;
    KXAbort(slot->abort_flag);
    return true;
}

unsigned workOnJobs()
{
    unsigned long ticks = 0;
    {
        const std::lock_guard lock(slots_mutex);
        for (const auto& [queue, table] : local_server)
            for (const NODESLOT& slot : table)
                if (slot.job_id) ticks += timeOfThread("/proc/self", std::to_string(slot.thread)).ticks;
    }
    std::error_code error;
    for (const auto& process : std::filesystem::directory_iterator("/proc", error)) {
        // Of a program only the first thread counts: others may just watch over it.
        const THREADTIME time = timeOfThread(process, process.path().filename());
        if (time.parent == ::getpid()) ticks += time.ticks;
    }
    // Ended jobs and programs drop out, so the sum can also fall: only a change in it means
    // something, not its size.
    return static_cast<unsigned>(ticks);
}

void cancelAllJobs()
{
    const std::lock_guard lock(slots_mutex);
    // Set under the same lock as the flags, so that no job slips in between: takeSlot would clear
    // its flag.
    closed = true;
    for (auto& [queue, table] : local_server)
        for (JOBSLOT& slot : table) KXAbort(slot.abort_flag);
}

void waitForJobs(std::chrono::seconds at_most)
{
    std::unique_lock lock(slots_mutex);
    slot_freed.wait_for(lock, at_most, [] {
        return std::ranges::all_of(local_server, [](const auto& table) {
            return std::ranges::all_of(table.second, [](const JOBSLOT& slot) { return slot.job_id == 0; });
        });
    });
}

// Some wait for files while others compute; a step also uses several processors.
unsigned usualJobLimit() { return std::max(2u, KX_numberOfCPUS() / 2); }

bool belongsTo(const JOBSLOT& slot, unsigned job_id)
{
    return slot.job_id == job_id || std::ranges::count(slot.further_ids, job_id) > 0;
}

JOBSLOT* slotOf(KXQUEUE queue, unsigned job_id)
{
    const std::lock_guard lock(slots_mutex);
    return slotOfLocked(queue, job_id);
}

int appendJobIdToSlave(KXQUEUE queue, unsigned parent_id, unsigned id)
{
    const std::lock_guard lock(slots_mutex);
    // The parent may be a further job itself: 40 makes 41 and 41 makes 42, all in one slot.
    JOBSLOT* const slot = slotOfLocked(queue, parent_id);
    if (slot) slot->further_ids.push_back(id);
    return slot ? 0 : -1;
}
