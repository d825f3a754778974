#pragma once

#include "kxlib/items/server.h"

#include <optional>

std::optional<SYSTEMSETTINGS> KXGetSystemSettings();  // defaults while none is stored; empty only without a store
int KXPutSystemSettings(const SYSTEMSETTINGS& settings);
std::optional<OEMINFO> KXGetOEMInfo();
OWNERSHIP createOwnershipUsingSystemSettings();
OWNERSHIP createOwnershipUsingDBId(int id);  // of the stored item, or the default
