#pragma once
// The ways in which page set-ups and page set-up pools receive jobs: drop folders and the like. An input is published
// when its item asks for it; a change restarts only the inputs that it concerns. Any thread may call any function here.

#include "kxlib/items/job.h"
#include "kxlib/items/packet.h"
#include "kxlib/items/setup.h"
#include "kxlib/threads/pool.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

constexpr KXKEY_ELEMENT ASSETDROP_KEY{11, 0};  // stands for a page set-up's key in the asset drop

struct DESTINATION;
struct USERGUI;

struct KXINPUT {        // one published input; its task keeps it alive
    std::string name;   // the page set-up's, or "asset drop"
    unsigned kind = 0;  // INPUT_ mask: how it takes jobs
    int item_id = 0;
    unsigned port = 0;           // 0 = any free port
    KXKEY_ELEMENT key;           // page set-up or pool, or ASSETDROP_KEY
    std::string drop_folder;     // empty = the default folder
    std::string folder_owner;    // whose files that folder would take; empty: nobody's
    std::string place;           // of that folder, behind all links, when it was published
    std::optional<KXTASK> task;  // serves it, where the kind needs one
};

int KXStartInputs();  // before it nothing is published; always 0
// Brings the inputs in line with what the item store asks for. Returns at once; the work is a task's.
void KXRestartInputs();
void KXInputsReleased();  // a client's lock on polling has ended: the restart that it held back begins
void KXStopInputs();      // returns when no input takes anything any more

struct INPUTSTATE {
    unsigned published = 0;           // INPUT_ bits of the kinds that take jobs for the item
    std::vector<LOGMESSAGE> reasons;  // why another one that the item asks for doesn't, and other warnings
    std::string hot_folder;           // empty: none is served
};
INPUTSTATE KXInputStateOf(int item_id);  // brings the inputs in line first

// The published input whose name fits a queue name: "%20" and "_" count as blanks, ".ppd" at the end is left out. Null:
// none. While the server starts, one that is yet to be published will do.
std::shared_ptr<const KXINPUT> getInputFromName(const std::string& name);

// The input whose hot folder would take what is delivered there, and print it again. Empty: there is none.
std::string hotFolderTakingFrom(const DESTINATION& destination);
// The same for a destination that is about to get these options, or the input that would lose its hot folder to it.
std::string hotFolderInWayOf(const USERGUI& destination_options);
// The same for an item that is about to get this hot folder.
std::string hotFolderInWayOf(const std::string& hot_folder, int item_id);

// The hot folder that an item has when it asks for one. Empty: it is neither a page set-up nor a pool.
std::string hotFolderOf(const PACKETITEM& item, const std::string& name);
