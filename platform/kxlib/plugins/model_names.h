#pragma once
// Finds printers' drivers by the names that stand on the machines.

#include "kxlib/plugins/plugin_info.h"
#include "kxlib/usergui/usergui.h"

#include <string>
#include <vector>

struct DRIVEROFMODEL {
    const OUTPUTDRIVERINFO* driver = nullptr;
    const DRIVERMODEL* model = nullptr;
};

// Case, blanks and hyphens don't count. The words of the maker's series, the width in inches and words such as
// "Printer" may be there or not.
bool isNameOf(const std::string& typed, const DRIVERMODEL& model, const OUTPUTDRIVERINFO& driver);

// All that have this name. Where models differ in their width alone, a name without it stands for each of them.
std::vector<DRIVEROFMODEL> modelsNamed(const std::vector<OUTPUTDRIVERINFO>& drivers, const std::string& typed);

// Whether they name one model, but for its width.
bool isSameButForWidth(const std::string& a, const std::string& b);

// The width in inches that a name tells, such as "DesignJet Z6 24in"; 0 if it tells none.
int widthIn(const std::string& name);

// The model that the options of a set-up choose; null if that can't be told.
const DRIVERMODEL* findChosenModel(const OUTPUTDRIVERINFO& driver, const USERGUI& options);
std::string chosenModel(const OUTPUTDRIVERINFO& driver, const USERGUI& options);  // its name

// The model that a printer says it is, if a driver knows it and it differs from the set-up's by more than its width;
// else null, as printers don't always call themselves by the name that stands on them.
const DRIVERMODEL* otherModelThanChosen(const std::string& told, const OUTPUTDRIVERINFO& driver, const USERGUI& options,
                                        const std::vector<OUTPUTDRIVERINFO>& drivers);

// The names that are most like one that no model has; none if it is like nothing.
std::vector<std::string> namesLike(const std::vector<OUTPUTDRIVERINFO>& drivers, const std::string& typed);
