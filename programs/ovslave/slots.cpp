#include "programs/ovslave/slots.h"

#include "kxlib/system/machine.h"

#include <algorithm>
#include <mutex>

namespace {

struct JOBTABLE {
    KXQUEUE queue;
    SLAVESLOTS slots = {};
    std::mutex lock = {};
};
JOBTABLE tables[] = {{QUEUE_IMAGE}, {QUEUE_RENDER}};

JOBTABLE* tableOf(KXQUEUE queue)
{
    const auto table = std::ranges::find(tables, queue, &JOBTABLE::queue);
    return table == std::end(tables) ? nullptr : table;
}

}  // namespace

void KXInitialiseSlots()
{
    for (JOBTABLE& table : tables) {
        table.slots.slots.resize(2 * KX_numberOfCPUS());
        table.slots.limit = 2 * KX_numberOfCPUS();
    }
}

JOBSLOT* takeSlot(KXQUEUE queue, unsigned job_id, KXRPC& connection)
{
    JOBTABLE* const table = tableOf(queue);
    if (!table || job_id == 0) return nullptr;
    const std::lock_guard lock(table->lock);
    SLAVESLOTS& slots = table->slots;
    const auto slot = std::ranges::find(slots.slots, 0u, &JOBSLOT::job_id);
    if (slots.running >= slots.limit || slot == slots.slots.end()) return nullptr;
    slot->job_id = job_id;
    slot->abort_flag = 0;
    slot->connection = &connection;
    ++slots.running;
    return &*slot;
}

void freeSlot(KXQUEUE queue, JOBSLOT& slot)
{
    JOBTABLE& table = *tableOf(queue);
    const std::lock_guard lock(table.lock);
    slot.job_id = 0;
    slot.current_id = 0;
    slot.connection = nullptr;
    slot.further_ids.clear();
    --table.slots.running;
}

bool cancelJob(KXQUEUE queue, unsigned job_id)
{
    JOBTABLE* const table = tableOf(queue);
    if (!table || job_id == 0) return false;
    const std::lock_guard lock(table->lock);
    const auto slot = std::ranges::find(table->slots.slots, job_id, &JOBSLOT::job_id);
    if (slot == table->slots.slots.end()) return false;
    KXAbort(slot->abort_flag);
    return true;
}

void cancelAllJobs()
{
    for (JOBTABLE& table : tables) {
        const std::lock_guard lock(table.lock);
        for (JOBSLOT& slot : table.slots.slots)
            if (slot.job_id != 0) KXAbort(slot.abort_flag);
    }
}

bool belongsTo(const JOBSLOT& slot, unsigned job_id)
{
    return slot.job_id == job_id || std::ranges::find(slot.further_ids, job_id) != slot.further_ids.end();
}

JOBSLOT* slotOf(unsigned job_id)
{
    for (JOBTABLE& table : tables) {
        const std::lock_guard lock(table.lock);
        for (JOBSLOT& slot : table.slots.slots)
            if (slot.job_id != 0 && belongsTo(slot, job_id)) return &slot;
    }
    return nullptr;
}

int appendJobIdToSlave(unsigned parent_id, unsigned id)
{
    for (JOBTABLE& table : tables) {
        const std::lock_guard lock(table.lock);
        for (JOBSLOT& slot : table.slots.slots) {
            if (slot.job_id == 0 || !belongsTo(slot, parent_id)) continue;
            slot.further_ids.push_back(id);
            return 0;
        }
    }
    return -1;
}
