/*
 * Answers discovery requests on one UDP port, over IPv4 and IPv6, with a packet that describes
 * this machine. BroadcastThread draws the id of this run, opens both sockets and waits; for a
 * datagram recognised as a request it calls describe afresh, so the answer carries the present
 * state. KXGetProductInfo is the usual describe and gathers system, product name, host name,
 * speed, port and id. The id must be drawn before a description is made, or it goes out as 0. The
 * host name is kept between calls behind a mutex, because looking it up can be slow.
 */
#include "shared/daemon/discovery.h"

#include "kxlib/log/log.h"
#include "kxlib/net/commands.h"
#include "kxlib/net/packet.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/machine.h"
#include "kxlib/system/random.h"
#include "kxlib/system/start.h"
#include "libs/libovserver/benchmark.h"
#include "shared/daemon/daemon.h"

#include <array>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/utsname.h>

std::atomic<std::uint64_t> broadcastid = 0;

// 0 stands for "not drawn yet", so a random 0 is drawn again and an id that is there already stays
// as it is.
void drawBroadcastId()
{
    while (broadcastid == 0) broadcastid = KX_random64();
}

// A name that resolves to an IPv4 address is returned unchanged. Otherwise the multicast DNS
// ending is added once: "press" becomes "press.local", and "press.local" stays.
static std::string reachableName(const std::string& node_name)
{
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_family = AF_INET;
    if (::getaddrinfo(node_name.c_str(), nullptr, &wanted, &found) != 0)
        return node_name.ends_with(".local") ? node_name : node_name + ".local";
    ::freeaddrinfo(found);
    return node_name;
}

// The name service can take seconds, and every login asks: it is asked again only when the machine has got another
// name.
std::string getHostname()
{
    utsname system{};
    if (::uname(&system) != 0) return "Unknown";
    static std::mutex mutex;
    static std::string node_name, host_name;
    {
        const std::lock_guard lock(mutex);
        if (node_name == system.nodename) return host_name;
    }
    // Looked up without the lock, so that a slow name service doesn't hold up callers for whom the
    // kept name is still good. Two threads may both look it up; the later one stores its result.
    const std::string found = reachableName(system.nodename);
    const std::lock_guard lock(mutex);
    node_name = system.nodename;
    return host_name = found;
}

static const std::string version = "9.1 (Build 38569) Intel 64 bit";

std::string exactVersion() { return version + ", built from " + built_from; }

PRODUCTINFO KXGetProductInfo()
{
    PRODUCTINFO info = KXGetOSInfo();
    const OEMINFO product = KXGetOEMInfo().value_or(OEMINFO());
    info.product = info.node_name = product.product.empty() ? "Unknown Kelvaro Product" : product.product;
    info.version = version;
    info.host = getHostname();
    if (info.os.empty()) info.os = "Unknown";
    info.cpus = KX_numberOfCPUS();
    // Safe mode has no measured speed, so it reports 0.
    info.speed = safemode ? 0 : KXOVmips();
    info.port = KXGetVariables()->port;
    info.broadcast_id = broadcastid;
    return info;
}

static int datagramSocket(int family, unsigned port)
{
    const int socket = ::socket(family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0) return -1;
    const int on = 1;
    ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    // Zeroed, the address means any local one; just family and port are filled in. IPV6_V6ONLY
    // below lets the IPv6 socket share the port with the IPv4 one.
    sockaddr_storage address{};
    socklen_t size = sizeof(sockaddr_in);
    address.ss_family = static_cast<sa_family_t>(family);
    if (family == AF_INET6) {
        ::setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
        reinterpret_cast<sockaddr_in6&>(address).sin6_port = htons(static_cast<std::uint16_t>(port));
        size = sizeof(sockaddr_in6);
    } else {
        ::setsockopt(socket, IPPROTO_IP, IP_PKTINFO, &on, sizeof on);
        reinterpret_cast<sockaddr_in&>(address).sin_port = htons(static_cast<std::uint16_t>(port));
    }
    if (::bind(socket, reinterpret_cast<const sockaddr*>(&address), size) == 0) return socket;
    ::close(socket);
    return -1;
}

void BroadcastThread(unsigned port, ABORTFLAG& abort, PRODUCTINFO (*describe)())
{
    drawBroadcastId();
    // The IPv6 socket is opened second, so that errno in the next line is about it. A system
    // without IPv6 gives EAFNOSUPPORT and no warning.
    int socket4 = datagramSocket(AF_INET, port), socket6 = datagramSocket(AF_INET6, port);
    if (socket6 < 0 && errno != EAFNOSUPPORT) KXLOG(LOG_LEVEL_WARNING, "warning: cannot allocate ipV6 socket");
    const int on = 1;
    if (socket4 < 0) KXLOG(LOG_LEVEL_ERROR, "Cannot allocate socket");
    else if (::setsockopt(socket4, SOL_SOCKET, SO_BROADCAST, &on, sizeof on) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot set broadcast option on socket");
        KX_closesocket(socket4);
    }
    while (socket4 >= 0 && abort == 0) {
        std::array<pollfd, 2> ready{{{socket4, POLLIN, 0}, {socket6, POLLIN, 0}}};
        // The wait has no time limit and ends early through the abort flag; a result of 0 or less
        // leads back to the loop condition, which tests that flag.
        if (KXPoll(ready, std::chrono::milliseconds::max(), &abort) <= 0) continue;
        for (const pollfd& one : ready) {
            unsigned char datagram[2048];
            sockaddr_storage sender{};
            alignas(cmsghdr) unsigned char asked[CMSG_SPACE(sizeof(in_pktinfo))];
            iovec bytes{datagram, sizeof datagram};
            msghdr message{.msg_name = &sender,
                           .msg_namelen = sizeof sender,
                           .msg_iov = &bytes,
                           .msg_iovlen = 1,
                           .msg_control = asked,
                           .msg_controllen = sizeof asked,
                           .msg_flags = 0};
            if (!one.revents) continue;
            const ssize_t got = ::recvmsg(one.fd, &message, 0);
            if (got <= 0 || !KXIsDiscoveryRequest({datagram, static_cast<std::size_t>(got)})) continue;
            auto answer = KXPacketBytes({.request_id = 1,
                                         .header_word = 2,
                                         .command = KXLP_GET_PRODUCT_INFO,
                                         .items = {PACKETITEM::make<TYPE_PRODUCTINFO>({describe()})}});
            // The message is used again for the answer: its name still holds the sender, and its
            // control data the address that was asked.
            bytes = {answer.data(), answer.size()};
            // From the address that was asked, since no other is heard, but by any network card that leads there.
            if (cmsghdr* const address = CMSG_FIRSTHDR(&message))
                reinterpret_cast<in_pktinfo*>(CMSG_DATA(address))->ipi_ifindex = 0;
            ::sendmsg(one.fd, &message, 0);
        }
    }
    KX_closesocket(socket4);
    KX_closesocket(socket6);
}
