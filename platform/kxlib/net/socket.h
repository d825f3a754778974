#pragma once
// Sockets. Host names and addresses of both families work; an empty name never does. All sockets are close-on-exec and,
// for streams, without Nagle delay and with keep-alive. No call raises SIGPIPE.

#include "kxlib/threads/abort.h"

#include <chrono>
#include <optional>
#include <string>

enum : int { KX_CLOSED = -1, KX_FAILED = -2, KX_ABORTED = -3 };

// 1 stream, 2 datagram; descriptor or negative
int KX_connect(const std::string& host, unsigned port, int kind, std::chrono::seconds atMost,
               const ABORTFLAG* abort = nullptr);
// bytes of one read; 0: nothing came in the time; or a reason
int KX_recv(int socket, void* buffer, std::size_t size, std::chrono::milliseconds atMost,
            const ABORTFLAG* abort = nullptr);
// exactly so many: 0, or a reason
int KX_recvAll(int socket, void* buffer, std::size_t size, std::chrono::milliseconds atMost,
               const ABORTFLAG* abort = nullptr);
// all of it: 0, or a reason
int KX_send(int socket, const void* data, std::size_t size, std::chrono::milliseconds atMost,
            const ABORTFLAG* abort = nullptr);
void KX_closesocket(int& socket);                              // makes it -1
std::string KX_ResolveTCPIPHostName(const std::string& host);  // numeric address text; empty: doesn't resolve. Blocks

// address: numeric; an IPv4 peer without "::ffff:"
struct KXPEER {
    int socket = -1;
    std::string address;
    unsigned port = 0;
};
std::string KXPeerHostName(const KXPEER& peer);  // by look-up, else the address; a second at most

class KXLISTENER {  // raw ports, client port, RPC port, IPP, web server
public:
    KXLISTENER() = default;
    KXLISTENER(const KXLISTENER&) = delete;
    ~KXLISTENER() { close(); }
    int open(unsigned port, int backlog);  // 0 = any free port; IPv6 on the same port where there is one
    unsigned port() const { return port_; }
    bool lacksIpv6() const { return lacks_ipv6_; }  // though the machine has it: callers log their warning
    std::optional<KXPEER> accept(std::chrono::milliseconds atMost, const ABORTFLAG& abort);
    void close();

private:
    int socket4_ = -1, socket6_ = -1;
    bool lacks_ipv6_ = false;
    unsigned port_ = 0;
};
