#pragma once
// Which machine a peer is.

#include "kxlib/net/socket.h"

bool KXPeerAllowed(const KXPEER& peer);  // by `rpc_peers`
bool KXIsThisMachine(const KXPEER& peer);
std::string KXOwnAddress(int socket);  // this machine's end of a connection; empty: it has none

// The same text for all connections of one machine, whatever addresses it uses, as far as that can be known: its
// network card where it is on a network of ours. Elsewhere all addresses of a small IPv6 network count as one machine.
std::string KXMachineOf(const KXPEER& peer);

// As long as one lives, this process serves that port.
class KXSERVEDPORT {
public:
    explicit KXSERVEDPORT(unsigned port);
    KXSERVEDPORT(const KXSERVEDPORT&) = delete;
    ~KXSERVEDPORT();

private:
    const unsigned port_;
};
bool KXLeadsBackHere(int socket);  // a connection that this process has made to a port that it serves itself
