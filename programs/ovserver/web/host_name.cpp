/*
 * Decides whether the host that a request names can mean this machine. isAddressedToUs tries
 * isOwnName with one known name after another until one fits: first the configured ones, then
 * none, then what the name service gives for two addresses. Both sides go through withoutPort, so
 * they are compared in lower case, without port and final dot.
 */
#include "programs/ovserver/web/host_name.h"

#include "kxlib/log/log.h"
#include "kxlib/net/connection.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cctype>
#include <sstream>

namespace {

// "[::1]:631", "rip.local.:631"
std::string withoutPort(std::string host)
{
    // An IPv6 address has colons of its own, so the brackets must be dealt with before the cut at
    // ':'.
    if (host.starts_with('[')) return host.substr(1, host.find(']') - 1);
    host.resize(std::min(host.size(), host.find_last_not_of(" \t") + 1));
    host.resize(std::min(host.size(), host.find(':')));
    if (host.ends_with('.')) host.pop_back();
    std::ranges::transform(host, host.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    return host;
}

bool isAddress(const std::string& host)
{
    in6_addr address;
    return ::inet_pton(AF_INET, host.c_str(), &address) == 1 ||
           ::inet_pton(AF_INET6, host.substr(0, host.find('%')).c_str(), &address) == 1;
}

}  // namespace

bool isOwnName(const std::string& host, const std::string& listed_name)
{
    const std::string name = withoutPort(host), own = withoutPort(listed_name);
    if (isAddress(name) || name.find('.') == name.npos || name.ends_with(".local") || name == own) return true;
    // "rip.shop.example" gives ".shop.example". The dot in front keeps "evilshop.example" out; a
    // domain with one dot, such as ".example", doesn't count, as strangers have names there too.
    const std::string domain = own.substr(std::min(own.size(), own.find('.')));
    return !isAddress(own) && std::ranges::count(domain, '.') > 1 && name.ends_with(domain);
}

bool isAddressedToUs(const std::string& host, const KXCONNECTION& connection)
{
    std::istringstream listed(KXGetVariables()->host_names);
    for (std::string name; listed >> name;)
        if (isOwnName(host, name)) return true;
    // With no names configured the loop above tests nothing. Addresses and short names pass here
    // without asking the name service.
    if (isOwnName(host, "")) return true;
    // Debian's installer notes the full name at the first of them. The name service may know none, or be away.
    for (const std::string& address : {std::string("127.0.1.1"), connection.ownAddress()})
        if (isOwnName(host, KXPeerHostName({.address = address}))) return true;
    KXLOG(LOG_LEVEL_WARNING,
          "A request of %s is refused: it was meant for %s, which isn't known as a name of this machine. If it is one, "
          "add it to \"host_names =\" of etc/kx.conf and restart the server",
          connection.peer().address.c_str(), host.c_str());
    return false;
}
