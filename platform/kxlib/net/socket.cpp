#include "kxlib/net/socket.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <future>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace {

using ADDRESSES = std::unique_ptr<addrinfo, void (*)(addrinfo*)>;

ADDRESSES resolve(const std::string& host, unsigned port, int kind)
{
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_socktype = kind;
    wanted.ai_flags = AI_ADDRCONFIG;
    const std::string service = std::to_string(port);
    if (host.empty()) return {nullptr, freeaddrinfo};
    // A numeric address of a family that this machine has no interface for is asked again without that condition.
    if (::getaddrinfo(host.c_str(), service.c_str(), &wanted, &found) != 0) {
        wanted.ai_flags = AI_NUMERICHOST;
        if (::getaddrinfo(host.c_str(), service.c_str(), &wanted, &found) != 0) found = nullptr;
    }
    return {found, freeaddrinfo};
}

std::string numericAddress(const sockaddr* address, socklen_t size, unsigned* port = nullptr)
{
    char host[NI_MAXHOST], service[NI_MAXSERV];
    if (::getnameinfo(address, size, host, sizeof host, service, sizeof service, NI_NUMERICHOST | NI_NUMERICSERV) != 0) return {};
    if (port) *port = static_cast<unsigned>(std::strtoul(service, nullptr, 10));
    const std::string text = host;
    return text.rfind("::ffff:", 0) == 0 && text.find('.') != std::string::npos ? text.substr(7) : text;
}

void setStreamOptions(int socket)
{
    const auto set = [socket](int level, int option, int value) { ::setsockopt(socket, level, option, &value, sizeof value); };
    set(IPPROTO_TCP, TCP_NODELAY, 1);
    set(SOL_SOCKET, SO_KEEPALIVE, 1);      // a dead machine is noticed within 90 seconds
    set(IPPROTO_TCP, TCP_KEEPIDLE, 45);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 15);
    set(IPPROTO_TCP, TCP_KEEPCNT, 3);
}

int reasonOf(int error)
{
    return error == EPIPE || error == ECONNRESET ? KX_CLOSED : KX_FAILED;
}

}  // namespace

int KX_connect(const std::string& host, unsigned port, int kind, std::chrono::seconds atMost, const ABORTFLAG* abort)
{
    const auto end = std::chrono::steady_clock::now() + atMost;
    const ADDRESSES addresses = resolve(host, port, kind);
    for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
        int socket = ::socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, address->ai_protocol);
        if (socket < 0) continue;
        int error = ::connect(socket, address->ai_addr, address->ai_addrlen) == 0 ? 0 : errno;
        if (error == EINPROGRESS) {
            pollfd ready{socket, POLLOUT, 0};
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
            const int answer = KXPoll({&ready, 1}, std::max(left, std::chrono::milliseconds(0)), abort);
            socklen_t size = sizeof error;
            if (answer > 0) ::getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size);
            else error = ETIMEDOUT;
            if (answer < 0) {
                ::close(socket);
                return KX_ABORTED;
            }
        }
        if (error == 0) {
            if (kind == SOCK_STREAM) setStreamOptions(socket);
            return socket;
        }
        ::close(socket);
        errno = error;
    }
    return KX_FAILED;
}

int KX_recv(int socket, void* buffer, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    for (;;) {
        if (abort && abort->load() != 0) return KX_ABORTED;
        const ssize_t got = ::recv(socket, buffer, std::min<std::size_t>(size, 1 << 30), MSG_DONTWAIT);
        if (got > 0) return static_cast<int>(got);
        if (got == 0) return KX_CLOSED;
        if (errno == EINTR) continue;
        if (errno != EAGAIN) return reasonOf(errno);
        pollfd ready{socket, POLLIN, 0};
        const int answer = KXPoll({&ready, 1}, atMost, abort);
        if (answer <= 0) return answer < 0 ? KX_ABORTED : 0;
    }
}

int KX_recvAll(int socket, void* buffer, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    auto* to = static_cast<char*>(buffer);
    while (size > 0) {
        const int got = KX_recv(socket, to, size, atMost, abort);
        if (got <= 0) return got < 0 ? got : KX_FAILED;
        to += got;
        size -= static_cast<std::size_t>(got);
    }
    return 0;
}

int KX_send(int socket, const void* data, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    const auto* from = static_cast<const char*>(data);
    while (size > 0) {
        if (abort && abort->load() != 0) return KX_ABORTED;
        const ssize_t sent = ::send(socket, from, size, MSG_DONTWAIT | MSG_NOSIGNAL);
        if (sent >= 0) {
            from += sent;
            size -= static_cast<std::size_t>(sent);
            continue;
        }
        if (errno == EINTR) continue;
        if (errno != EAGAIN) return reasonOf(errno);
        pollfd ready{socket, POLLOUT, 0};
        const int answer = KXPoll({&ready, 1}, atMost, abort);
        if (answer <= 0) return answer < 0 ? KX_ABORTED : KX_FAILED;
    }
    return 0;
}

void KX_closesocket(int& socket)
{
    if (socket >= 0) ::close(socket);
    socket = -1;
}

std::string KX_ResolveTCPIPHostName(const std::string& host)
{
    const ADDRESSES addresses = resolve(host, 0, SOCK_STREAM);
    return addresses ? numericAddress(addresses->ai_addr, addresses->ai_addrlen) : std::string();
}

static std::string hostNameOf(const std::string& address)
{
    char name[NI_MAXHOST];
    const ADDRESSES addresses = resolve(address, 0, SOCK_STREAM);
    if (addresses && ::getnameinfo(addresses->ai_addr, addresses->ai_addrlen, name, sizeof name, nullptr, 0, NI_NAMEREQD) == 0) return name;
    return address;
}

std::string KXPeerHostName(const KXPEER& peer)
{
    // A look-up can't be ended, and without a name server it takes long: then its thread is left to itself.
    const auto answer = std::make_shared<std::promise<std::string>>();
    std::future<std::string> name = answer->get_future();
    try {
        std::thread([answer, address = peer.address] { answer->set_value(hostNameOf(address)); }).detach();
    } catch (const std::system_error&) {
        return peer.address;
    }
    return name.wait_for(std::chrono::seconds(1)) == std::future_status::ready ? name.get() : peer.address;
}

static int listenOn(int family, unsigned port, int backlog)
{
    const int socket = ::socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0) return -1;
    const int on = 1;
    ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (family == AF_INET6) ::setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    sockaddr_in address4{};
    address4.sin_family = AF_INET;
    address4.sin_port = htons(static_cast<std::uint16_t>(port));
    sockaddr_in6 address6{};
    address6.sin6_family = AF_INET6;
    address6.sin6_port = htons(static_cast<std::uint16_t>(port));
    const bool four = family == AF_INET;
    const auto* const address = four ? reinterpret_cast<const sockaddr*>(&address4) : reinterpret_cast<const sockaddr*>(&address6);
    if (::bind(socket, address, four ? sizeof address4 : sizeof address6) == 0 && ::listen(socket, backlog) == 0) return socket;
    const int error = errno;
    ::close(socket);
    errno = error;
    return -1;
}

int KXLISTENER::open(unsigned port, int backlog)
{
    close();
    if (port > 65535) return -1;
    // A free port of the one family may be taken in the other: then the next free one is tried.
    for (int tries = 0; tries < 20; ++tries) {
        socket4_ = listenOn(AF_INET, port, backlog);
        if (socket4_ < 0) return -1;
        sockaddr_in address{};
        socklen_t size = sizeof address;
        ::getsockname(socket4_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        socket6_ = listenOn(AF_INET6, port_, backlog);
        if (socket6_ >= 0 || port != 0 || errno != EADDRINUSE) return 0;
        close();
    }
    return -1;
}

std::optional<KXPEER> KXLISTENER::accept(std::chrono::milliseconds atMost, const ABORTFLAG& abort)
{
    std::array<pollfd, 2> listening{{{socket4_, POLLIN, 0}, {socket6_, POLLIN, 0}}};    // poll passes over a closed one
    if (KXPoll(listening, atMost, &abort) <= 0) return std::nullopt;
    for (const pollfd& one : listening) {
        if (!one.revents) continue;
        sockaddr_storage address{};
        socklen_t size = sizeof address;
        KXPEER peer;
        peer.socket = ::accept4(one.fd, reinterpret_cast<sockaddr*>(&address), &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
        if (peer.socket < 0) {
            if (errno == EMFILE || errno == ENFILE) {
                KXLOG(LOG_LEVEL_ERROR, "Cannot accept a connection on port %u: %s", port_, std::strerror(errno));
                KX_sleepCancelAllowed(std::chrono::milliseconds(100), &abort);   // until others have closed theirs
            }
            continue;
        }
        setStreamOptions(peer.socket);
        peer.address = numericAddress(reinterpret_cast<const sockaddr*>(&address), size, &peer.port);
        return peer;
    }
    return std::nullopt;
}

void KXLISTENER::close()
{
    KX_closesocket(socket4_);
    KX_closesocket(socket6_);
}
