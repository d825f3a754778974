#pragma once
// Changes of one item by several writers.

#include "kxlib/items/packet.h"

#include <cstdint>

// Stores the item unless it has been changed since that version (see DBASEFILEINFO): whoever read it then would undo
// the change. 0, or -1 when it isn't stored.
int KXPutDBFileIfUnchanged(int id, const PACKETITEM& item, std::uint64_t version);
