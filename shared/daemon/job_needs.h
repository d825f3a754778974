#pragma once
// What a job takes along to a render node. The node fetches by these rules, and by the same ones the master gives
// nothing else.

#include "kxlib/items/job.h"
#include "kxlib/items/packet.h"
#include "kxlib/items/server.h"
#include "kxlib/net/rpc.h"
#include "kxlib/output/page_data.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

struct ITEMNAME {
    unsigned type = 0;
    KXKEY_ELEMENT key;
    auto operator<=>(const ITEMNAME&) const = default;
};
// The stored items that an item names, of the classes that steps read: none of users, and no destinations with their
// passwords.
std::vector<ITEMNAME> itemsNamedBy(const PACKETITEM& item);

// The fields of an item that name a file which steps read. Empty ones are left out.
std::vector<ICCFILE*> profilesOf(PACKETITEM& item);
std::string* logoOf(PACKETITEM& item);

// Calls `change` with the job's own copies of job ticket, page set-up and media set-up.
void eachAttachedItem(KXJOB& job, const std::function<void(PACKETITEM& item)>& change);
// The same for the keys by which the job and these copies name stored items; `change` may replace them.
void changeKeys(KXJOB& job, const std::function<void(unsigned storage_class, KXKEY_ELEMENT& key)>& change);
std::vector<std::string*> pathsOf(KXJOB& job);  // of previews and of the files of all pages

inline constexpr const char* system_fonts = "the system's fonts";
// What a page reads of the machine beside our own programs and plug-ins, as its driver and its input filter name it.
struct PAGENEEDS {
    struct ENTRY {
        // Of a file or directory, from the installation's root; or a program's name; or `system_fonts`.
        std::string path;
        std::string digest;  // empty: the master has no such data
    };
    std::vector<ENTRY> code;  // makers' libraries and modules, programs, fonts: never sent, a node must have the same
    std::vector<ENTRY> data;
    // The digest of the system's fonts, for a document that may use some. Whether it does shows only when it is drawn:
    // a node with other fonts gives it back then, and from there on it has them among its `code`.
    std::string fonts;
    std::string printer_address;
    MAKERVALUES makers;
};
PAGENEEDS pageNeedsOf(const KXJOB& job);
void noteUseOfSystemFonts(const KXJOB& job);  // the job's document was given back for that
std::string digestOfCode(const PAGENEEDS& needs);
std::string digestOfNeed(const std::string& path);  // empty: it is missing. Of a program any release will do
int writePageNeeds(KXRPC& peer, const PAGENEEDS& needs);
int readPageNeeds(KXRPC& peer, PAGENEEDS& needs);           // -1: damaged. An older master sends none
std::vector<std::string> filesIn(const std::string& path);  // of a directory, with those below it, or the file itself

// By these a node knows that what it has is what the master has. Those of files are remembered until a file changes.
std::string digestOf(const PACKETITEM& item);
std::string digestOfTree(const std::string& path);                 // of a file or directory; empty: there is none
std::optional<std::string> digestOfFile(const std::string& path);  // empty: it can't be read

// Where a set-up leaves a profile to the installation, the item gets the name of the usual one, so that a node takes
// its master's and not its own. The settings are the master's.
void nameUsualProfile(PACKETITEM& item, const SYSTEMSETTINGS& settings);
