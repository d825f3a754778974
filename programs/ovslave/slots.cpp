#include "programs/ovslave/slots.h"

#include "kxlib/net/rpc.h"
#include "kxlib/system/machine.h"
#include "programs/ovslave/kept_items.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>

namespace {

std::mutex slots_mutex;
std::map<KXQUEUE, std::deque<JOBSLOT>> local_server;
bool closed = false;
std::condition_variable slot_freed;

JOBSLOT* slotOfLocked(KXQUEUE queue, unsigned job_id)
{
    if (const auto table = local_server.find(queue); table != local_server.end())
        for (JOBSLOT& slot : table->second)
            if (slot.job_id != 0 && belongsTo(slot, job_id)) return &slot;
    return nullptr;
}

// In the table of that queue; 0 finds a free one.
JOBSLOT* slotWithIdLocked(KXQUEUE queue, unsigned job_id)
{
    const auto table = local_server.find(queue);
    if (table == local_server.end()) return nullptr;
    const auto slot = std::ranges::find(table->second, job_id, &JOBSLOT::job_id);
    return slot == table->second.end() ? nullptr : &*slot;
}

}  // namespace

void KXInitialiseSlots()
{
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER}) local_server[queue].resize(2 * KX_numberOfCPUS());
}

TAKENSLOT takeSlot(KXQUEUE queue, unsigned job_id, KXRPC& connection)
{
    const std::lock_guard lock(slots_mutex);
    JOBSLOT* const slot = slotWithIdLocked(queue, 0);
    if (!slot || closed || job_id == 0 || slotOfLocked(queue, job_id)) return nullptr;
    slot->job_id = job_id;
    slot->abort_flag = 0;
    slot->connection = &connection;
    return TAKENSLOT(slot);
}

void GIVEBACKSLOT::operator()(JOBSLOT* slot) const
{
    const std::lock_guard lock(slots_mutex);
    slot->job_id = 0;
    slot->connection = nullptr;
    slot->further_ids.clear();
    slot_freed.notify_all();
}

bool cancelJob(KXQUEUE queue, unsigned job_id, const std::string& master)
{
    const std::lock_guard lock(slots_mutex);
    JOBSLOT* const slot = job_id ? slotWithIdLocked(queue, job_id) : nullptr;
    if (!slot || slot->connection->peer().address != master) return false;
    KXAbort(slot->abort_flag);
    wakeJobsThatWaitForItems();
    return true;
}

void cancelAllJobs()
{
    const std::lock_guard lock(slots_mutex);
    closed = true;
    for (auto& [queue, table] : local_server)
        for (JOBSLOT& slot : table) KXAbort(slot.abort_flag);
    wakeJobsThatWaitForItems();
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
    JOBSLOT* const slot = slotOfLocked(queue, parent_id);
    if (slot) slot->further_ids.push_back(id);
    return slot ? 0 : -1;
}
