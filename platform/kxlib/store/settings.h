#pragma once

#include "kxlib/items/server.h"

#include <optional>

// On a render node a job's threads get those of its server. Defaults while none is stored; empty only without a store.
std::optional<SYSTEMSETTINGS> KXGetSystemSettings();
int KXPutSystemSettings(const SYSTEMSETTINGS& settings);
std::optional<OEMINFO> KXGetOEMInfo();
OWNERSHIP createOwnershipUsingSystemSettings();
OWNERSHIP createOwnershipUsingDBId(int id);  // of the stored item, or the default
