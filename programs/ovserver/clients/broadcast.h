#pragma once
// How the server tells its clients what has changed. Before a change goes to them the server itself reacts to it.
// Any thread; no call blocks on the network or on a plug-in. While the server shuts down nothing happens.

#include "kxlib/items/client.h"
#include "kxlib/items/job.h"

#include <cstdint>
#include <string>
#include <vector>

void CmdBroadcastChange(std::uint64_t mask);  // KXLP_CHANGE_

// Callbacks of the job queue. Null ownership: read from the queue.
void CmdBroadcastKXJobChanged(unsigned job, const OWNERSHIP* owner, unsigned flags);
void CmdBroadcastQueueChanged(KXQUEUE queue, int printer_id);
void CmdBroadcastJobsChanged(const std::vector<unsigned>& jobs);

// Callbacks of the item store.
void CmdBroadcastDBItemAdded(int id, unsigned storage_class);
void CmdBroadcastDBItemChanged(int id, unsigned storage_class);
void CmdBroadcastDBItemRemoved(int id, unsigned storage_class);
void CmdBroadcastDBItemRenamed(int id, unsigned storage_class);

void CmdBroadcastPrinterStatusChanged(int printer_id);
void CmdPortSendMessage(int connection, const std::string& text);
// "user on host: message", as far as the connection knows them; without a message no colon.
std::string CmdPortGetAndAllocateOriginatorString(int connection, const std::string& message);
std::string userOfConnection(int id);  // by his login; empty: there was none
