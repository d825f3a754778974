#pragma once
// The settings of plug-ins, whatever their kind. They are stored as items of their own, and the item that uses the
// plug-in names them by key. Every call loads the plug-in; failures are logged here.

#include "kxlib/items/input.h"
#include "kxlib/items/setup.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

struct PLUGINSETTINGS {  // a loaded plug-in; what it doesn't offer is empty
    std::shared_ptr<void> module;
    std::function<std::optional<USERGUI>()> fresh, stored;
    bool has_stored = false;  // there are some, which the plug-in may be unable to read
    std::function<int(USERGUI&)> put;
    std::function<int(USERGUI&)> update;                        // brings options that depend on each other in line
    std::function<int(PAGESETUP&, const USERGUI&)> resolution;  // that pages have with these options of a driver
};
// kind: type of the plug-in's description. An item of a class that has no plug-in of that kind gives nothing to call.
PLUGINSETTINGS settingsOfItem(unsigned kind, int item_id);
PLUGINSETTINGS settingsOfItem(unsigned kind, int item_id, int colourspace);  // of the media set-up while it is edited
PLUGINSETTINGS settingsOfPlugin(unsigned kind, const std::string& file_name);
PLUGINSETTINGS settingsOfEffect(const std::string& file_name, KXKEYTO<TYPE_USERGUI> key);

// What is stored; in the plug-in's present layout, when that has changed. Without stored settings, the plug-in's own.
// Nothing comes back for stored settings that the plug-in can't read.
std::optional<USERGUI> currentSettings(const PLUGINSETTINGS& plugin);

// Chooses the first of the driver's print modes that come nearest to the resolution of the media set-up. If that is 0,
// the driver's own mode stays, unless it is a draft. Options without print modes stay as they are.
void choosePrintMode(const PLUGINSETTINGS& driver, const MEDIASETUP& media, USERGUI& options);

// The key by which an item names its settings, unset when it has none. Empty: there is no such item.
std::optional<KXKEYTO<TYPE_USERGUI>> getCustomDataKXKEYForItem(int item_id);

// Delete the settings, unless another item has them too, and clear the key in the caller's copy.
void MediasetupInvalidateCustomData(MEDIASETUP& media);
void InputfilterInvalidateCustomData(INPUTFILTER& filter);
void BookfilterInvalidateCustomData(BOOKFILTER& filter);

// Another driver would misread the options that the former one has left. What both name alike stays chosen. Other media
// set-ups that use the same options keep them.
void storeOptionsOfNewDriver(int media_id);
// A colour space can rule out choices of the driver's options. Clients are told so, and the print files must agree.
void storeOptionsOfNewColourspace(int media_id);
void storeHardwareMargins(int media_id);  // asks the driver, and stores the media set-up when they have changed
// With another model chosen, the roll is as wide as that one's widest, unless a narrower one was named that it takes.
void storeRollOfNewModel(int media_id, const USERGUI& before, const USERGUI& now);
