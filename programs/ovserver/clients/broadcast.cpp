/*
 * Passes changes on to the server's own processing unless it is shutting down. The callbacks for
 * stored items differ only in the event they name and meet in itemChanged, which checks the id,
 * lets the server react and then has the change processed under the bit of the item's class.
 */
#include "programs/ovserver/clients/broadcast.h"

#include "programs/ovserver/reactions.h"
#include "shared/render/process.h"

void CmdBroadcastChange(std::uint64_t mask)
{
    if (!server_shutting_down) performServerSideBroadcastProcessing(mask);
}

void CmdBroadcastKXJobChanged(unsigned, const OWNERSHIP*, unsigned) {}
void CmdBroadcastQueueChanged(KXQUEUE, int) {}
void CmdBroadcastJobsChanged(const std::vector<unsigned>&) {}

static void itemChanged(int id, unsigned storage_class, ITEMEVENT event)
{
    if (id < 1 || server_shutting_down) return;
    // The reaction gets the id and the event; the step after it gets only a bit for the class, so
    // it can't tell which item changed.
    reactToItem(id, storage_class, event);
    performServerSideBroadcastProcessing(changeBit(storage_class));
}

void CmdBroadcastDBItemAdded(int id, unsigned storage_class) { itemChanged(id, storage_class, ITEM_ADDED); }
void CmdBroadcastDBItemChanged(int id, unsigned storage_class) { itemChanged(id, storage_class, ITEM_CHANGED); }
void CmdBroadcastDBItemRemoved(int id, unsigned storage_class) { itemChanged(id, storage_class, ITEM_REMOVED); }
void CmdBroadcastDBItemRenamed(int id, unsigned storage_class) { itemChanged(id, storage_class, ITEM_RENAMED); }

void CmdBroadcastPrinterStatusChanged(int) {}
void CmdPortSendMessage(int, const std::string&) {}

std::string CmdPortGetAndAllocateOriginatorString(int, const std::string& message)
{
    return message;
}
