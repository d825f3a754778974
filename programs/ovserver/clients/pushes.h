#pragma once
// What clients are told without asking: changes, messages and log lines. They gather until the client takes them,
// changed ids once each. Pushes never wait for a socket, so a client that doesn't read holds up nobody.

#include "kxlib/net/packet.h"
#include "kxlib/threads/abort.h"
#include "programs/ovserver/clients/client_list.h"

void CmdPortBroadcastThread(ABORTFLAG& abort);  // a shutdown wakes it with wakeBroadcasts
// negative: the client is gone or doesn't read
int CmdPortReply(CMDCONNECTION& connection, KXPACKET reply, std::shared_ptr<const PACKETITEM> first,
                 const ABORTFLAG& abort);

// While it lives, item changes made by this thread are not told to clients. The server itself still reacts to them.
class QUIETCHANGES {
public:
    QUIETCHANGES();
    ~QUIETCHANGES();
    QUIETCHANGES(const QUIETCHANGES&) = delete;
};
void tellOfAddedItem(int id, unsigned storage_class);  // afterwards, when it is complete
