#pragma once
// Settings of an instrument plug-in in the settings store: a section a display name, a key a gadget id, a choice by its
// text.

#include "kxapp/registry.h"
#include "kxlib/usergui/usergui.h"

namespace USERGUI_CC {
int loadFromRegistry(const KXRegistry& store, const std::string& displayName, USERGUI& settings);
// This also writes the file that the store was opened from, since a plug-in's host may never do that.
int saveToRegistry(KXRegistry& store, const std::string& displayName, const USERGUI& settings);  // 0 or -1
}  // namespace USERGUI_CC
