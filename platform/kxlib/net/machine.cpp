/*
 * Tells by a socket's addresses who is at the other end: whether a peer is this machine, is in the
 * configured networks, or is reached through a port that this process serves. Address text is
 * turned into 16 bytes first, so IPv4 and IPv6 share one comparison. The served ports are kept for
 * the whole process under one mutex; KXSERVEDPORT objects add and remove them, and
 * KXLeadsBackHere() looks them up.
 */
#include "kxlib/net/machine.h"

#include "kxlib/system/start.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <charconv>
#include <mutex>
#include <netinet/in.h>
#include <optional>
#include <set>
#include <sstream>
#include <sys/socket.h>

namespace {

using ADDRESS = std::array<std::uint8_t, 16>;

// 16 bytes; an IPv4 address as "::ffff:a.b.c.d".
std::optional<ADDRESS> addressBytes(const std::string& text)
{
    ADDRESS bytes{};
    // A scope such as "%eth0" is cut off, since inet_pton() doesn't take it.
    if (::inet_pton(AF_INET6, text.substr(0, text.find('%')).c_str(), bytes.data()) == 1) return bytes;
    bytes[10] = bytes[11] = 0xff;
    if (::inet_pton(AF_INET, text.c_str(), bytes.data() + 12) == 1) return bytes;
    return std::nullopt;
}

bool isInside(const ADDRESS& address, const std::string& network)
{
    const std::size_t slash = network.find('/');
    const auto base = addressBytes(network.substr(0, slash));
    if (!base) return false;
    // A network without a slash is a single address, so all 128 bits count.
    unsigned bits = 128;
    if (slash != network.npos) {
        const char* const end = network.data() + network.size();
        const auto read = std::from_chars(network.data() + slash + 1, end, bits);
        if (read.ec != std::errc() || read.ptr != end) return false;
        // An IPv4 prefix is counted behind the 96 bits that such addresses have in common: a /8
        // compares 104 bits.
        if (network.find(':') == network.npos) bits += 96;
        if (bits > 128) return false;
    }
    // Goes from the highest bit of each byte down. With 0 bits nothing is compared, and any
    // address is inside.
    for (unsigned bit = 0; bit < bits; ++bit)
        if (((address[bit / 8] ^ (*base)[bit / 8]) >> (7 - bit % 8)) & 1) return false;
    return true;
}

bool isLoopback(const ADDRESS& address) { return isInside(address, "127.0.0.0/8") || isInside(address, "::1"); }

// One end of a connection.
KXPEER endOf(int socket, int (*name)(int, sockaddr*, socklen_t*))
{
    sockaddr_storage end{};
    socklen_t size = sizeof end;
    char text[INET6_ADDRSTRLEN] = "";
    // After a failure the address is empty, which addressBytes() can't read, so such a peer
    // doesn't count as this machine.
    if (name(socket, reinterpret_cast<sockaddr*>(&end), &size) != 0) return {};
    const auto& four = reinterpret_cast<const sockaddr_in&>(end);
    const auto& six = reinterpret_cast<const sockaddr_in6&>(end);
    if (end.ss_family == AF_INET) ::inet_ntop(AF_INET, &four.sin_addr, text, sizeof text);
    else if (end.ss_family == AF_INET6) ::inet_ntop(AF_INET6, &six.sin6_addr, text, sizeof text);
    else return {};
    return {socket, text, ntohs(end.ss_family == AF_INET ? four.sin_port : six.sin6_port)};
}

struct SERVEDPORTS {
    std::mutex mutex;
    // A port is in it once for each object that serves it, so the same number may occur more than
    // once.
    std::multiset<unsigned> ports;
};
SERVEDPORTS& served = *new SERVEDPORTS;  // never destroyed: its ports may close until the process is gone

}  // namespace

bool KXPeerAllowed(const KXPEER& peer)
{
    const std::string& allowed = KXGetVariables()->rpc_peers;
    // A list that is empty or only spaces lets everyone in, and this machine is let in whatever
    // the list says.
    if (allowed.find_first_not_of(' ') == allowed.npos || KXIsThisMachine(peer)) return true;
    const auto address = addressBytes(peer.address);
    std::istringstream networks(allowed);
    // A peer whose address can't be read matches no network.
    for (std::string network; address && networks >> network;)
        if (isInside(*address, network)) return true;
    return false;
}

std::string KXOwnAddress(int socket) { return endOf(socket, ::getsockname).address; }

bool KXIsThisMachine(const KXPEER& peer)
{
    const auto address = addressBytes(peer.address);
    if (!address) return false;
    if (isLoopback(*address)) return true;
    return addressBytes(KXOwnAddress(peer.socket)) == address;  // by one of its other addresses: both ends are the same
}

std::string KXSenderOf(const std::string& address)
{
    const std::optional<ADDRESS> bytes = addressBytes(address);
    return bytes && isLoopback(*bytes) ? "this machine" : address;
}

std::string KXNetworkOf(const std::string& address)
{
    const std::optional<ADDRESS> bytes = addressBytes(address);
    if (!bytes || isLoopback(*bytes) || isInside(*bytes, "::ffff:0:0/96")) return KXSenderOf(address);
    constexpr std::size_t network_size = 8;
    ADDRESS network{};
    // The last 8 bytes stay zero: 1:2:3:4:5:6:7:8 becomes "1:2:3:4::/64".
    std::copy_n(bytes->begin(), network_size, network.begin());
    char text[INET6_ADDRSTRLEN] = "";
    ::inet_ntop(AF_INET6, network.data(), text, sizeof text);
    return std::string(text) + "/64";
}

KXSERVEDPORT::KXSERVEDPORT(unsigned port) : port_(port)
{
    const std::lock_guard lock(served.mutex);
    served.ports.insert(port_);
}

KXSERVEDPORT::~KXSERVEDPORT()
{
    const std::lock_guard lock(served.mutex);
    // Goes through find(), since erasing by value would also remove the port for other objects
    // that still serve it.
    served.ports.erase(served.ports.find(port_));
}

bool KXLeadsBackHere(int socket)
{
    const KXPEER peer = endOf(socket, ::getpeername);
    const std::lock_guard lock(served.mutex);
    // Both conditions are needed: another machine may serve the same port number.
    return served.ports.contains(peer.port) && KXIsThisMachine(peer);
}
