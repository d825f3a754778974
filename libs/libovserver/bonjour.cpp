/*
 * Turns the callbacks of the DNS-SD library into plain calls that wait for their result. Each
 * query starts with a callback and a pointer to a variable of the caller; process() then lets the
 * callbacks run on the calling thread until that variable holds what is wanted or the time is up.
 * Browsing collects a sorted list of services, resolving adds host and port to one of them, and a
 * display name is taken apart to get back to its service. The variable must outlive the query,
 * which ends when its SERVICEREF is destroyed.
 */
#include "libs/libovserver/bonjour.h"

#include "kxlib/log/log.h"
#include "kxlib/system/text.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <arpa/inet.h>
#include <chrono>
#include <dns_sd.h>
#include <memory>

using namespace std::chrono_literals;

namespace {

constexpr struct {
    const char *type, *short_form;
} services[] = {
    {BONJOUR_RAW, "tcp"},
    {BONJOUR_LPR, "lpr"},
};

struct RELEASE {
    void operator()(DNSServiceRef ref) const { DNSServiceRefDeallocate(ref); }
};
using SERVICEREF = std::unique_ptr<std::remove_pointer_t<DNSServiceRef>, RELEASE>;

// Lets the answers in until `done` or nothing has come for the given time. False: the service can't be asked any more.
template <class Done> bool process(const SERVICEREF& ref, std::chrono::milliseconds atMost, Done done)
{
    // A fixed end: answers that don't satisfy `done` can't prolong the wait.
    const auto end = std::chrono::steady_clock::now() + atMost;
    while (!done()) {
        // Rounded up, so that a rest of 0.3 ms is still waited for as 1 ms instead of counting as
        // over.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        pollfd socket{DNSServiceRefSockFD(ref.get()), POLLIN, 0};
        // Time-out, abort and a failed poll all end in true, so callers must look at their own
        // variable to learn whether an answer came.
        if (left <= 0ms || KXPoll({&socket, 1}, left, threadpoolOwnAbortFlag()) <= 0) return true;
        if (DNSServiceProcessResult(ref.get()) != kDNSServiceErr_NoError) return false;
    }
    return true;
}

void resolved(DNSServiceRef, DNSServiceFlags, std::uint32_t, DNSServiceErrorType error, const char*, const char* host,
              std::uint16_t port, std::uint16_t size, const unsigned char* txt, void* context)
{
    // An error leaves the service as it is, and resolve() goes on waiting for a usable answer.
    if (error != kDNSServiceErr_NoError || !context) return;
    BONJOURINFO& service = *static_cast<BONJOURINFO*>(context);
    // DNS-SD delivers the port in network byte order.
    service.port = ntohs(port);
    // 515 is the standard port of LPR. Only the start of the type is compared, as browsing reports
    // it with a dot at the end.
    if (service.port == 0 && service.type.starts_with(BONJOUR_LPR)) service.port = 515;
    service.host = host;
    service.txt.assign(txt, txt + size);
}

bool resolve(BONJOURINFO& service, std::chrono::milliseconds atMost)
{
    const auto found = [&] { return !service.host.empty() && service.port != 0; };
    DNSServiceRef started = nullptr;
    if (DNSServiceResolve(&started, 0, 0, service.name.c_str(), service.type.c_str(), service.domain.c_str(), resolved,
                          &service) != kDNSServiceErr_NoError) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to start resolve process for %s", service.name.c_str());
        return false;
    }
    // The temporary SERVICEREF lives until process() returns; then the query ends, and no callback
    // can reach `service` any more.
    process(SERVICEREF(started), atMost, found);
    if (!found()) KXLOG(LOG_LEVEL_ERROR, "Failed to resolve %s", service.name.c_str());
    return found();
}

void answered(DNSServiceRef, DNSServiceFlags, std::uint32_t, DNSServiceErrorType error, const char*, std::uint16_t type,
              std::uint16_t, std::uint16_t size, const void* data, std::uint32_t, void* context)
{
    char text[INET_ADDRSTRLEN];
    // Anything but an IPv4 address of four bytes is passed over, and the wait in
    // resolveLocalHostName goes on.
    if (error == kDNSServiceErr_NoError && type == kDNSServiceType_A && size == 4 &&
        inet_ntop(AF_INET, data, text, sizeof text))
        *static_cast<std::string*>(context) = text;
}

struct BROWSE {
    std::vector<BONJOURINFO> found;
    bool answered = false;
};

void browsed(DNSServiceRef, DNSServiceFlags flags, std::uint32_t, DNSServiceErrorType error, const char* name,
             const char* type, const char* domain, void* context)
{
    BROWSE& browse = *static_cast<BROWSE*>(context);
    // Set for errors and removals as well: whatever comes in shows that the service is still
    // talking, and getAvailableBonjourServices listens on.
    browse.answered = true;
    if (error != kDNSServiceErr_NoError) {
        KXLOG(LOG_LEVEL_ERROR, "Bonjour error = %d", static_cast<int>(error));
        return;
    }
    auto& found = browse.found;
    const auto same = [&](const BONJOURINFO& s) { return s.name == name && s.type == type && s.domain == domain; };
    const auto known = std::find_if(found.begin(), found.end(), same);
    // Without the Add flag, the message says that a service has gone.
    if (!(flags & kDNSServiceFlagsAdd)) {
        if (known != found.end()) found.erase(known);
        return;
    }
    // A service is reported once for each network interface it is seen on, but listed once.
    if (known != found.end()) return;
    BONJOURINFO service{.name = name, .type = type, .domain = domain};
    service.display_name = bonjourDisplayName(service);
    // Inserting at the upper bound keeps the list sorted by name without regard to case. std::move
    // is only a cast, so the search still sees the whole service; it is moved from inside
    // insert().
    found.insert(std::upper_bound(found.begin(), found.end(), service,
                                  [](const auto& a, const auto& b) { return KXLessNoCase(a.name, b.name); }),
                 std::move(service));
}

}  // namespace

std::string bonjourDisplayName(const BONJOURINFO& service)
{
    std::string type = service.type;
    // Type "_pdl-datastream._tcp." becomes "tcp"; a type that isn't in the table stays as it is.
    for (const auto& known : services)
        if (type.starts_with(known.type)) type = known.short_form;
    return service.name + " [" + type + "]." + service.domain;
}

int resolveAddressAndPortFromBonjourName(const std::string& display_name, std::string& host, int& port)
{
    host.clear();
    port = 0;
    // The name itself may hold brackets, so the last ones count.
    const std::size_t close = display_name.rfind(']'), open = display_name.rfind('[');
    // An opening bracket at 0 is refused, too, since the name ends at open - 1, before the space.
    if (close == display_name.npos || open == display_name.npos || open == 0 || open > close) return -1;
    // In "Office [tcp].local." the brackets are at 7 and 11 and the domain starts at 13; the name
    // is the first 6 characters. If nothing follows the bracket, the size stands in for npos and
    // the domain is empty.
    const std::size_t domain = std::min(display_name.find_first_not_of("].", close), display_name.size());
    const std::size_t first = display_name.find_first_not_of(' ', open + 1);
    const std::string type = display_name.substr(first, close - first);
    for (const auto& known : services)
        if (type == known.short_form)
            return resolveBonjourService(display_name.substr(0, open - 1), known.type, display_name.substr(domain),
                                         host, port);
    return -1;
}

int resolveBonjourService(const std::string& name, const std::string& type, const std::string& domain,
                          std::string& host, int& port)
{
    BONJOURINFO service{.name = name, .type = type, .domain = domain};
    const bool found = resolve(service, 10s);
    // After a failure the caller gets an empty host and port 0, even if only one of the two was
    // missing.
    host = found ? service.host : "";
    port = found ? service.port : 0;
    return found ? 0 : -1;
}

std::string resolveLocalHostName(const std::string& host)
{
    std::string address;
    DNSServiceRef started = nullptr;
    if (DNSServiceQueryRecord(&started, 0, 0, host.c_str(), kDNSServiceType_A, kDNSServiceClass_IN, answered,
                              &address) == kDNSServiceErr_NoError)
        process(SERVICEREF(started), 3s, [&] { return !address.empty(); });
    return address;
}

std::vector<BONJOURINFO> getAvailableBonjourServices(std::span<const char* const> types, bool resolve_them)
{
    BROWSE browse;
    for (const char* type : types) {
        DNSServiceRef started = nullptr;
        const DNSServiceErrorType error = DNSServiceBrowse(&started, 0, 0, type, nullptr, browsed, &browse);
        if (error != kDNSServiceErr_NoError) {
            KXLOG(LOG_LEVEL_ERROR, "Bonjour error = %d", static_cast<int>(error));
            return {};
        }
        // Ends the browsing for this type before the next one starts; all types add to the same
        // list.
        const SERVICEREF ref(started);
        // The first answer may take a while; then the others follow closely.
        for (auto time = 3000ms;; time = 1000ms) {
            // Cleared before each wait, so that only a new answer keeps the loop going. With
            // answers after 0.4 and 0.9 seconds it ends at 1.9; with none, after 3.
            browse.answered = false;
            if (!process(ref, time, [&] { return browse.answered; }) || !browse.answered) break;
        }
    }
    // Resolves in place, one service after the other, so each silent one can cost 3 seconds.
    if (resolve_them) std::erase_if(browse.found, [](BONJOURINFO& service) { return !resolve(service, 3s); });
    return browse.found;
}
