#pragma once
// Values that would make every job fail, open a user's jobs to all by mistake, or lock everybody out are refused when
// they are stored, whichever client brings them.

#include "kxlib/items/packet.h"
#include "programs/ovserver/clients/plugin_settings.h"

// False after logging what jobs would fail on. Only what the change brings counts: an item that has gone bad since it
// was stored, as when its profile was deleted, can still be changed. A new item has no id yet.
bool areJobsPossible(const PACKETITEM& item, int stored_id = 0);

// The same for the driver's options of a media set-up, which its driver is asked about.
bool areOptionsPossible(int media_id, const PLUGINSETTINGS& driver, USERGUI options);
