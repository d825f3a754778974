#pragma once
// The integrity check of the stored items. What is damaged or lost, and what an item names but is missing, comes back
// from the rolling backup. Every failure is logged and passed over, and nothing is deleted. Any thread may call.

#include "kxlib/items/packet.h"
#include "kxlib/threads/abort.h"

#include <span>

std::span<const unsigned> checkedClasses();  // in the order of the check

void database_fsck(const ABORTFLAG& abort);           // every item of those classes
void database_fsckDBItem(const DBASEFILEINFO& info);  // that one, and what is restored for it
bool needsRepair(const DBASEFILEINFO& info);          // the check would find something; nothing is changed
