#pragma once
// The integrity check of the stored items. What is damaged or lost, and what an item names but is missing, comes back
// from the rolling backup; what somebody has removed isn't missing. Every failure is logged and passed over, and
// nothing is deleted. Any thread may call.

#include "kxlib/items/packet.h"
#include "kxlib/threads/abort.h"

#include <span>
#include <vector>

std::span<const unsigned> checkedClasses();  // in the order of the check

void database_fsck(const ABORTFLAG& abort);   // every item of those classes
bool needsRepair(const DBASEFILEINFO& info);  // the check would find something; nothing is changed
// That one with all that it names, also what was removed. Gives what came back.
std::vector<DBASEFILEINFO> database_fsckDBItem(const DBASEFILEINFO& info);

// Takes what somebody has removed out of the items that name it. Those that can't print without it still name it, but
// for a pool.
struct FORMERUSER {
    DBASEFILEINFO info;
    bool needs_it;
};
std::vector<FORMERUSER> takeOutRemovedItem(const DBASEFILEINFO& removed);

// A removed item that was restored goes back to where it was taken out, unless that has changed otherwise since.
void putBackRestoredItem(const DBASEFILEINFO& restored);
