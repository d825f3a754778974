#pragma once
// What the tests of servers with render nodes share.

#include "tests/support/documents.h"
#include "tests/support/installation.h"
#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "programs/kxclient/connection.h"

struct NODEENTRY {
    unsigned port;  // the first of its installation
    std::string host = "127.0.0.1";
    unsigned slots = 2;  // of each kind
};
// Default items with the ready-made printer. The server itself works last, and without slots of its own it leaves all
// work to its nodes.
std::string itemsWith(const std::vector<NODEENTRY>& nodes, int own_slots = 0);

std::string longDocument(int pages);  // enough work to be interrupted, and no two pages alike
inline const std::string magenta_bar = "0 1 0 0 k 10 10 100 50 re f", cyan_bar = "1 0 0 0 k 10 10 50 100 re f";
inline const std::string lost_text = "Slave either crashed or was stopped by user";

using PRINTS = std::vector<std::string>;                                 // contents of print files, sorted
unsigned print(const INSTALLATION& server, const std::string& content);  // the number of its job
PRINTS takePrints(const INSTALLATION& server);    // when no job is on its way any more; a failed one fails the test
PRINTS printedAlone(const std::string& content);  // by a server without nodes

std::vector<KXJOB> jobsIn(const INSTALLATION& server, KXQUEUE queue);
bool logs(const INSTALLATION& daemon, const std::string& text);  // waits for it
bool hasLogged(const INSTALLATION& daemon, const std::string& text);
std::filesystem::path workDirectory(const INSTALLATION& daemon, const std::string& name);  // "spool", "raster"
bool holdsNoFiles(const INSTALLATION& daemon);                                             // of jobs

DBASEFILEINFO firstItem(SERVERCONNECTION& server, unsigned storage_class);

// Changes the first item of a class.
template <unsigned Class> void change(const INSTALLATION& server, const std::function<void(ItemOf<Class>&)>& how)
{
    SERVERCONNECTION connection("127.0.0.1", server.port);
    const PACKETITEM which = PACKETITEM::make<TYPE_DBREQUEST>({.id = firstItem(connection, Class).id});
    ItemOf<Class> item = connection.askFor<Class>(KXLP_GET_ITEM, {which});
    how(item);
    connection.ask(KXLP_PUT_ITEM, {which, PACKETITEM::make<Class>(item)});
}

template <unsigned Class>
KXKEY_ELEMENT add(const INSTALLATION& server, const std::string& name, const ItemOf<Class>& item)
{
    const PACKETITEM request = PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = Class, .name = name});
    return SERVERCONNECTION("127.0.0.1", server.port)
        .askFor<TYPE_DBASEFILEINFO>(KXLP_ADD_ITEM, {request, PACKETITEM::make<Class>(item)})
        .key;
}

void switchOn(INSTALLATION& node);  // returns when it answers those who look for it
// Nodes are asked every half minute, and whenever their list is stored.
void askNodes(const INSTALLATION& server);
