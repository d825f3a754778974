#pragma once
// The items of masters. Each content of an item has a key of its own here, so jobs of several masters, and from before
// and after a change, run side by side. Items stay for the next job, and with them the colour tables that were made of
// them. Any thread may call.

#include "programs/ovslave/master.h"

#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <vector>

// as it is there now; sent only when it is new
std::optional<MASTER::ITEM> fetchItem(MASTER& master, const ITEMNAME& name);

struct NAMEDITEM {
    std::string name;
    PACKETITEM content;  // holds nothing: there is no such item
};
using JOBITEMS = std::map<ITEMNAME, NAMEDITEM>;  // with all that they name

class KEPTITEMS {  // those that one job uses
public:
    KEPTITEMS() = default;
    KEPTITEMS(const KEPTITEMS&) = delete;
    ~KEPTITEMS();

    // Puts them into the store, where they stay while this object lives. The job and the items then name each other by
    // their keys here. -1 after logging. Once.
    int use(JOBITEMS items, KXJOB& job);
    void nameAsOnMaster(KXJOB& results) const;

private:
    int store(KXKEY_ELEMENT key, const NAMEDITEM& item);
    std::map<KXKEY_ELEMENT, KXKEY_ELEMENT> master_keys_;  // by key here
    std::vector<KXKEY_ELEMENT> used_;
};

void dropKeptItems(std::chrono::seconds unused_for);
