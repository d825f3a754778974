#pragma once
// The settings of plug-ins, by the labels that users read.

#include "kxlib/colour/colourspace.h"
#include "kxlib/items/setup.h"
#include "kxlib/usergui/usergui.h"
#include "programs/kxclient/commands.h"

#include <optional>

struct SETTINGWISH {  // what a user wants a setting to be
    unsigned gadget = 0;
    int box = -1;  // of a row of check boxes; -1: it is none
    std::string label, value;
};
SETTINGWISH assignSetting(USERGUI& gui, const std::string& assignment);  // "LABEL=VALUE"

// The driver of the item brings its options in line with each other and with the colour space of the pages.
void updateDriverOptions(SERVERCONNECTION& server, int id, SERVER_COLOURSPACE colourspace, USERGUI& options);

// A sentence for each wish that the options don't hold: plug-ins change a choice that doesn't go with others.
std::vector<std::string> unfulfilled(const std::vector<SETTINGWISH>& wishes, USERGUI options);

// The stored item with the settings of an item's plug-in; empty when there is none.
std::optional<DBASEFILEINFO> settingsItem(SERVERCONNECTION& server, const DBASEFILEINFO& item);

bool hasSetting(USERGUI settings, const std::string& label);

// Fields of items and settings of plug-ins are easily taken for each other. The command for a "FIELD=VALUE" that was
// given elsewhere: for the item, if it has the field, else for another class. Empty: there is no such field.
std::string commandForField(const DBASEFILEINFO& item, const std::string& assignment);

// Hands the stored settings to the plug-in once more, which brings the item in line with them.
void renewSettings(SERVERCONNECTION& server, const DBASEFILEINFO& item);

// The settings of an item's plug-in as it offers them now. Nothing comes back if it has none, or misses a file.
std::optional<USERGUI> offeredSettings(SERVERCONNECTION& server, const DBASEFILEINFO& item);

// Runs a change of a media set-up, and tells which of its driver's options have changed with it.
void changeMedia(SERVERCONNECTION& server, const DBASEFILEINFO& media, const std::function<void()>& change);

// Many a page set-up has its paper's name. On a terminal the user reads when it prints on another one by now, so that
// he doesn't change the wrong one.
void tellOfOtherMedia(SERVERCONNECTION& server, const DBASEFILEINFO& media);

int settings(SERVERCONNECTION& server, ARGUMENTS arguments);  // the command
