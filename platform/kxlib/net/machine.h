#pragma once
// Which machine a peer is.

#include "kxlib/net/socket.h"

bool KXPeerAllowed(const KXPEER& peer);  // by `rpc_peers`
bool KXIsThisMachine(const KXPEER& peer);
std::string KXOwnAddress(int socket);  // this machine's end of a connection; empty: it has none

// Who sends, as budgets know him: all addresses that one machine can have for nothing are one sender. So an IPv6
// network of 64 bits is one, and so is this machine. A second network card or a name isn't asked for, since both are
// free too.
std::string KXSenderOf(const std::string& address);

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
