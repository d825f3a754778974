#pragma once
// What clients are told without asking: changes, messages and log lines. Changes gather until the client takes them, each id
// once; a client that doesn't read is passed over and holds up nobody.

#include "kxlib/threads/abort.h"
#include "programs/ovserver/clients/client_list.h"

void CmdPortBroadcastThread(ABORTFLAG& abort);
void CmdPortCleanup(const std::shared_ptr<CMDCONNECTION>& connection);   // takes it off the list and closes it

// While it lives, item changes made by this thread are not told to clients. The server itself still reacts to them.
class QUIETCHANGES {
public:
    QUIETCHANGES();
    ~QUIETCHANGES();
};
