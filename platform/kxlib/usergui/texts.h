#pragma once
// What users read of the settings of plug-ins.

#include "kxlib/usergui/usergui.h"

#include <string>
#include <vector>

// Each check box is a setting of its own.
struct USERSETTING {
    USERGUIGADGET& gadget;
    int box = -1;  // index of a check box; -1: it is none

    const std::string& label() const { return box < 0 ? gadget.label : gadget.choices[static_cast<std::size_t>(box)]; }
    std::string value() const;
};

// The settings refer to the options. Hidden data and separators are none.
std::vector<USERSETTING> settingsIn(USERGUI& options);

// A sentence for each setting that has another value than before, has appeared or has vanished.
std::vector<std::string> changedSettings(USERGUI before, USERGUI after);
