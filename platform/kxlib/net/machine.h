#pragma once
// Which machine a peer is.

#include "kxlib/net/socket.h"

bool KXPeerAllowed(const KXPEER& peer);  // by `rpc_peers`
bool KXIsThisMachine(const KXPEER& peer);
std::string KXOwnAddress(int socket);  // this machine's end of a connection; empty: it has none

// Who sends, as budgets know him: the computer by its address, and all addresses of this machine as one. A second
// network card or a name isn't asked for, since both are free.
std::string KXSenderOf(const std::string& address);
// His IPv6 network of 64 bits, of which one computer can have as many addresses as it likes; so budgets have a limit
// for all senders of a network together. Others are a network by themselves.
std::string KXNetworkOf(const std::string& address);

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
