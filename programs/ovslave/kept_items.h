#pragma once
// The items and settings of masters. Steps find an item in the store by its master's key, so only one content of a key
// can be there at a time. A job that needs another one, since the item has been changed or its master is a copy of
// another, waits for the jobs before it. Items stay for the next job, and with them the colour tables that were made of
// them. Any thread may call.

#include "kxlib/items/server.h"
#include "programs/ovslave/master.h"

#include <chrono>
#include <map>
#include <optional>
#include <string>

// as it is there now; sent only when it is new
std::optional<MASTER::ITEM> fetchItem(MASTER& master, const ITEMNAME& name);

struct NAMEDITEM {
    std::string name;
    PACKETITEM content;  // holds nothing: there is no such item
    bool operator==(const NAMEDITEM&) const = default;
};
using JOBITEMS = std::map<ITEMNAME, NAMEDITEM>;

class KEPTITEMS {  // those that one job uses
public:
    KEPTITEMS() = default;
    KEPTITEMS(const KEPTITEMS&) = delete;
    ~KEPTITEMS();

    // Puts them into the store, where they stay as they are while this object lives. -1: aborted, or logged. Once.
    int use(const JOBITEMS& items, const SYSTEMSETTINGS& settings, const ABORTFLAG& abort);

private:
    std::vector<ITEMNAME> used_;
    bool running_ = false;
};

void wakeJobsThatWaitForItems();  // after an abort flag has been set
void dropKeptItems(std::chrono::seconds unused_for);
