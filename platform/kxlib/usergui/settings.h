#pragma once

#include "kxlib/items/keys.h"
#include "kxlib/usergui/usergui.h"

#include <optional>

// Null when absent, also for a null record.
USERGUIGADGET* KXUserGuiFindGadget(unsigned id, USERGUI*);
const USERGUIGADGET* KXUserGuiFindGadget(unsigned id, const USERGUI*);

// 0-based place behind it; -1 when missing.
int KXUserGuiPositionAfterGadget(unsigned id, const USERGUI&);

// Values of gadgets with equal id and kind: a choice by its text, else by its index when in range; numbers kept within
// the fresh limits.
void KXUserGuiCopySettings(USERGUI& fresh, const USERGUI& stored);

// The options that a page set-up, printer or media set-up names by key, or the settings that a destination, input
// filter or book filter does; empty for id 0 and where none are stored. Put makes that item under the item's name when
// there is none and enters its key; -1 for id 0, and for options whose paper is gone from the printer's list.
std::optional<USERGUI> KXOutputDriverGetCustomData(int item_id);
int KXOutputDriverPutCustomData(int item_id, const USERGUI&);
