/*
 * Connects, listens, reads and writes on sockets and looks up names, with a time limit and an
 * abort flag on the waits. The sockets opened here don't block: an operation is tried first, and
 * when it can't go on, KXPoll() waits for the socket, the time or the flag. Results below zero
 * tell a closed connection, an abort and a failure apart, with errno giving the reason of a
 * failure. Names are looked up in threads that may outlive their caller, so what such a thread
 * uses is copied or shared.
 */
#include "kxlib/net/socket.h"

#include "kxlib/log/log.h"
#include "kxlib/system/random.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <future>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using ADDRESSES = std::shared_ptr<addrinfo>;

// A look-up can't be ended, and without a name server it takes long. So it has a thread of its own, which is left to
// itself when the time is over or the flag is set; then the answer is empty.
template <class Look>
auto lookUp(std::chrono::milliseconds atMost, const ABORTFLAG* abort, Look look) -> decltype(look())
{
    // Owned by the caller and the thread together. Whichever lets go last closes the descriptor,
    // so a thread that was given up never writes to a number that has since been reused.
    struct LOOKUP {
        std::promise<decltype(look())> answer;
        const int answered = ::eventfd(0, EFD_CLOEXEC);
        ~LOOKUP() { ::close(answered); }
    };
    const auto lookup = std::make_shared<LOOKUP>();
    if (lookup->answered < 0) return {};
    auto answer = lookup->answer.get_future();
    try {
        std::thread([lookup, look = std::move(look)] {
            // The answer is set before the event is signalled, so get() doesn't block once the
            // poll has succeeded.
            lookup->answer.set_value(look());
            ::eventfd_write(lookup->answered, 1);
        }).detach();
    } catch (const std::system_error&) {
        // No thread could be started. That looks to the caller like a name that wasn't found.
        return {};
    }
    pollfd answered{lookup->answered, POLLIN, 0};
    return KXPoll({&answered, 1}, atMost, abort) > 0 ? answer.get() : decltype(look()){};
}

ADDRESSES addressesOf(const std::string& host, unsigned port, int kind, int flags)  // or null
{
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_socktype = kind;
    wanted.ai_flags = flags;
    if (host.empty() || ::getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &found) != 0) return nullptr;
    // Frees the whole chain with the last owner, so a pointer to one entry is good only while the
    // list is held.
    return {found, ::freeaddrinfo};
}

ADDRESSES resolve(const std::string& host, unsigned port, int kind, std::chrono::milliseconds atMost,
                  const ABORTFLAG* abort)
{
    // A numeric address needs no name server and is answered here, without a thread.
    if (ADDRESSES numeric = addressesOf(host, port, kind, AI_NUMERICHOST)) return numeric;
    // Copies the arguments, because the caller's may be gone before the look-up ends.
    // AI_ADDRCONFIG leaves out families for which this machine has no address.
    return lookUp(atMost, abort, [=] { return addressesOf(host, port, kind, AI_ADDRCONFIG); });
}

std::string numericAddress(const sockaddr* address, socklen_t size, unsigned* port = nullptr)
{
    char host[NI_MAXHOST], service[NI_MAXSERV];
    if (::getnameinfo(address, size, host, sizeof host, service, sizeof service, NI_NUMERICHOST | NI_NUMERICSERV) != 0)
        return {};
    if (port) *port = static_cast<unsigned>(std::strtoul(service, nullptr, 10));
    const std::string text = host;
    return text.rfind("::ffff:", 0) == 0 && text.find('.') != std::string::npos ? text.substr(7) : text;
}

void setStreamOptions(int socket)
{
    // The results are ignored, as a connection works without these options. The 90 seconds are 45
    // of silence and then three probes 15 apart.
    const auto set = [socket](int level, int option, int value) {
        ::setsockopt(socket, level, option, &value, sizeof value);
    };
    set(IPPROTO_TCP, TCP_NODELAY, 1);
    set(SOL_SOCKET, SO_KEEPALIVE, 1);  // a dead machine is noticed within 90 seconds
    set(IPPROTO_TCP, TCP_KEEPIDLE, 45);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 15);
    set(IPPROTO_TCP, TCP_KEEPCNT, 3);
}

int reasonOf(int error) { return error == EPIPE || error == ECONNRESET ? KX_CLOSED : KX_FAILED; }

// A poll that runs out of time sets no errno, so it is set here for callers that report the
// reason.
int timedOut()
{
    errno = ETIMEDOUT;
    return KX_FAILED;
}

int connectTo(const addrinfo& address, std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    const int socket =
        ::socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, address.ai_protocol);
    if (socket < 0) return KX_FAILED;
    int error = ::connect(socket, address.ai_addr, address.ai_addrlen) == 0 ? 0 : errno;
    // Stays 1 when connect() settles at once, so that only a wait that was aborted gives
    // KX_ABORTED below.
    int ready = 1;
    if (error == EINPROGRESS) {
        pollfd writable{socket, POLLOUT, 0};
        ready = KXPoll({&writable, 1}, atMost, abort);
        socklen_t size = sizeof error;
        // Writable means just that the attempt is over. SO_ERROR tells how it went, with 0 for
        // connected.
        if (ready > 0) ::getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size);
        else error = ETIMEDOUT;
    }
    if (error == 0) {
        if (address.ai_socktype == SOCK_STREAM) setStreamOptions(socket);
        return socket;
    }
    ::close(socket);
    // Set after close(), which may change errno.
    errno = error;
    return ready < 0 ? KX_ABORTED : KX_FAILED;
}

}  // namespace

int KX_connect(const std::string& host, unsigned port, int kind, std::chrono::seconds atMost, const ABORTFLAG* abort)
{
    // One deadline for the look-up and the attempts together.
    const Clock::time_point end = Clock::now() + atMost;
    const ADDRESSES addresses = resolve(host, port, kind, atMost, abort);
    // An aborted look-up also comes back empty and would otherwise pass for an unknown host.
    if (abort && abort->load() != 0) return KX_ABORTED;
    errno = EHOSTUNREACH;  // unless an address tells better
    for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
        // An address that doesn't answer leaves time for the next, which may be of the other family.
        const auto left = std::max(std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()), 0ms);
        // With 5 seconds and three silent addresses, the first gets 2.5 and the others 1.25 each,
        // as the last may use all that is left.
        const int socket = connectTo(*address, address->ai_next ? left / 2 : left, abort);
        // A socket or KX_ABORTED ends the loop; after a failure the next address is tried.
        if (socket != KX_FAILED) return socket;
    }
    return KX_FAILED;
}

// Gives the number of bytes, which may be fewer than asked for, or 0 when the time is over; an end
// of the stream is KX_CLOSED. `size` must not be 0, since recv() then answers 0 on a stream, which
// would be taken for the end.
int KX_recv(int socket, void* buffer, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    for (;;) {
        if (abort && abort->load() != 0) return KX_ABORTED;
        // The limit of 1 GB keeps the count within an int. MSG_DONTWAIT makes this work on a
        // blocking socket too.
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

// The time limit holds for each piece and not for the whole: a sender who keeps delivering a
// little may take much longer. After a failure the buffer may be partly filled.
int KX_recvAll(int socket, void* buffer, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    auto* to = static_cast<char*>(buffer);
    while (size > 0) {
        const int got = KX_recv(socket, to, size, atMost, abort);
        // 0 means success here, so a wait that ran out has to become a failure.
        if (got <= 0) return got < 0 ? got : timedOut();
        to += got;
        size -= static_cast<std::size_t>(got);
    }
    return 0;
}

// After a failure an unknown part may have gone out, so the same data can't simply be sent again
// on this stream. As in KX_recvAll(), the time starts anew with each wait.
int KX_send(int socket, const void* data, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    const auto* from = static_cast<const char*>(data);
    while (size > 0) {
        if (abort && abort->load() != 0) return KX_ABORTED;
        // Without MSG_NOSIGNAL, writing to a closed connection would raise SIGPIPE, which by
        // default ends the process. So it comes back as EPIPE, and then as KX_CLOSED.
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
        if (answer <= 0) return answer < 0 ? KX_ABORTED : timedOut();
    }
    return 0;
}

// Sets the caller's variable to -1, so a second call does nothing and can't close a number that
// has been given out again.
void KX_closesocket(int& socket)
{
    if (socket >= 0) ::close(socket);
    socket = -1;
}

std::string KX_ResolveTCPIPHostName(const std::string& host)
{
    const ADDRESSES addresses =
        resolve(host, 0, SOCK_STREAM, std::chrono::milliseconds::max(), threadpoolOwnAbortFlag());
    return addresses ? numericAddress(addresses->ai_addr, addresses->ai_addrlen) : std::string();
}

std::string KXPeerHostName(const KXPEER& peer)
{
    // A look-up holds a thread and two descriptors, also after its connection has ended. While the name server is
    // silent, a crowd of peers would use up both.
    constexpr int most_lookups = 64;
    static std::atomic<int> lookups = 0;
    struct COUNTED {
        const int before = lookups++;
        ~COUNTED() { --lookups; }
    };
    // Held by the caller and by the look-up's thread, so a look-up that was given up counts until
    // its thread ends. With 64 running, the next one sees `before` as 64 and gets the plain
    // address.
    const auto counted = std::make_shared<COUNTED>();
    if (counted->before >= most_lookups) return peer.address;
    const ADDRESSES address = addressesOf(peer.address, 0, SOCK_STREAM, AI_NUMERICHOST);
    const std::string name = lookUp(1s, threadpoolOwnAbortFlag(), [counted, address] {
        char found[NI_MAXHOST];
        // NI_NAMEREQD makes a missing name an error. Otherwise the address would come back as text
        // and pass for a name.
        const bool named = address && ::getnameinfo(address->ai_addr, address->ai_addrlen, found, sizeof found, nullptr,
                                                    0, NI_NAMEREQD) == 0;
        return std::string(named ? found : "");
    });
    return name.empty() ? peer.address : name;
}

static int listenOn(int family, unsigned port, int backlog)
{
    const int socket = ::socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0) return -1;
    // SO_REUSEADDR lets a restarted daemon take its port again while old connections are still in
    // TIME_WAIT.
    const int on = 1;
    ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    // Otherwise the IPv6 socket would claim the port for IPv4 as well and collide with the IPv4
    // socket already bound there.
    if (family == AF_INET6) ::setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    sockaddr_in address4{};
    address4.sin_family = AF_INET;
    address4.sin_port = htons(static_cast<std::uint16_t>(port));
    sockaddr_in6 address6{};
    address6.sin6_family = AF_INET6;
    address6.sin6_port = htons(static_cast<std::uint16_t>(port));
    const bool four = family == AF_INET;
    const auto* const address =
        four ? reinterpret_cast<const sockaddr*>(&address4) : reinterpret_cast<const sockaddr*>(&address6);
    if (::bind(socket, address, four ? sizeof address4 : sizeof address6) == 0 && ::listen(socket, backlog) == 0)
        return socket;
    // Kept across close(), as open() decides by it.
    const int error = errno;
    ::close(socket);
    errno = error;
    return -1;
}

int KXLISTENER::open(unsigned port, int backlog)
{
    close();
    // The cast to 16 bits would turn 65536 into 0, which asks for any free port.
    if (port > 65535) return -1;
    // A free port of the one family may be taken in the other: then the next free one is tried.
    for (int tries = 0; tries < 20; ++tries) {
        socket4_ = listenOn(AF_INET, port, backlog);
        if (socket4_ < 0) return -1;
        sockaddr_in address{};
        socklen_t size = sizeof address;
        ::getsockname(socket4_, reinterpret_cast<sockaddr*>(&address), &size);
        // For port 0 the system has chosen one; the IPv6 socket must get the same.
        port_ = ntohs(address.sin_port);
        socket6_ = listenOn(AF_INET6, port_, backlog);
        // A system without IPv6 lacks nothing. Any other failure is noted, but IPv4 alone is still
        // a success, except where a chosen port is taken and another can be tried.
        lacks_ipv6_ = socket6_ < 0 && errno != EAFNOSUPPORT;
        if (socket6_ >= 0 || port != 0 || errno != EADDRINUSE) return 0;
        close();
    }
    return -1;
}

// Gives nothing on a timeout, an abort or a failed accept alike, so a caller has to look at the
// flag to tell a stop from a quiet moment.
std::optional<KXPEER> KXLISTENER::accept(std::chrono::milliseconds atMost, const ABORTFLAG& abort)
{
    std::array<pollfd, 2> listening{{{socket4_, POLLIN, 0}, {socket6_, POLLIN, 0}}};  // poll passes over a closed one
    if (KXPoll(listening, atMost, &abort) <= 0) return std::nullopt;
    // no family starves
    if (listening[0].revents && listening[1].revents && KX_random32() & 1) std::swap(listening[0], listening[1]);
    for (const pollfd& one : listening) {
        if (!one.revents) continue;
        sockaddr_storage address{};
        socklen_t size = sizeof address;
        KXPEER peer;
        // The peer may have gone since the poll. The listening socket doesn't block, so this then
        // fails instead of waiting for the next one.
        peer.socket = ::accept4(one.fd, reinterpret_cast<sockaddr*>(&address), &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
        if (peer.socket < 0) {
            if (errno == EMFILE || errno == ENFILE) {
                KXLOG(LOG_LEVEL_ERROR, "Cannot accept a connection on port %u: %s", port_, std::strerror(errno));
                // The waiting connection keeps the socket readable, so without a pause a caller's
                // loop would spin and fill the log.
                KX_sleepCancelAllowed(100ms, &abort);  // until others have closed theirs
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
