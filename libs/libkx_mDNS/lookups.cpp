// Services of others.
#include "kxlib/log/log.h"
#include "kxlib/system/text.h"
#include "libs/libkx_mDNS/responder.h"
#include "libs/libovserver/bonjour.h"

#include <algorithm>
#include <arpa/inet.h>
#include <avahi-common/domain.h>
#include <cstdio>
#include <map>
#include <set>
#include <tuple>

using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

constexpr auto browse_round = 250ms;
// 24 rounds of 250 ms make 6 seconds. That is also the limit when new services keep coming in.
constexpr int browse_rounds = 24;
constexpr auto longest_resolve = 5s;

// A name of the core as DNS-SD writes it: a dot after each label, and only dots, backslashes and blanks escaped.
std::string domainText(const char* name)
{
    // avahi_unescape_label moves `name` on by one label for each turn. When it fails, the loop
    // ends and the labels read so far are kept.
    std::string text;
    for (char label[AVAHI_LABEL_MAX]; name && *name && avahi_unescape_label(&name, label, sizeof label); text += '.')
        for (const unsigned char c : std::string_view(label)) {
            // The longest form is a backslash with three digits, so 5 bytes with the final zero.
            // `c` has to be unsigned: as a negative char, a UTF-8 byte such as 0xC3 would pass for
            // a blank. "Office 2.1" as one label becomes "Office\0322\.1" and a dot.
            char written[8];
            std::snprintf(written, sizeof written, c <= ' ' ? "\\%03d" : c == '.' || c == '\\' ? "\\%c" : "%c", c);
            text += written;
        }
    return text.empty() ? "." : text;
}

// A service is seen once for each interface and protocol, and has gone when it has gone from all.
struct SIGHTINGS {
    // The key is name, type and domain. An empty set is left behind when a service has gone.
    std::map<std::tuple<std::string, std::string, std::string>, std::set<std::pair<AvahiIfIndex, AvahiProtocol>>>
        places;
    // Counts services that turn up, not sightings: the same one on a second interface adds
    // nothing, but one that went and came back counts again.
    unsigned answers = 0;

    std::vector<BONJOURINFO> services() const
    {
        std::vector<BONJOURINFO> list;
        for (const auto& [service, where] : places) {
            if (where.empty()) continue;
            const auto& [name, type, domain] = service;
            list.push_back({.name = name, .type = type, .domain = domain});
            // Made from the entry itself, so the other fields must be set first.
            list.back().display_name = bonjourDisplayName(list.back());
        }
        // The map yields names in byte order. The stable sort keeps that order among names that
        // differ only in case.
        std::ranges::stable_sort(list, KXLessNoCase, &BONJOURINFO::name);
        return list;
    }
};

void browsed(AvahiSServiceBrowser*, AvahiIfIndex interface, AvahiProtocol protocol, AvahiBrowserEvent event,
             const char* name, const char* type, const char* domain, AvahiLookupResultFlags, void* data)
{
    // The other events tell of the browser's progress or failure and carry no service, so their
    // name must not be made into a string.
    if (event != AVAHI_BROWSER_NEW && event != AVAHI_BROWSER_REMOVE) return;
    SIGHTINGS& seen = *static_cast<SIGHTINGS*>(data);
    auto& where = seen.places[{name, domainText(type), domainText(domain)}];
    // Has to come before the insertion, since an empty set is what marks the service as new.
    if (event == AVAHI_BROWSER_NEW && where.empty()) ++seen.answers;
    if (event == AVAHI_BROWSER_NEW) where.emplace(interface, protocol);
    else where.erase({interface, protocol});
}

std::vector<BONJOURINFO> browse(const PLATFORMLOCK& lock, AvahiServer* server, std::span<const char* const> types)
{
    // Declared before the browsers, and so destroyed after them: their callbacks write into it
    // through the pointer they were given.
    SIGHTINGS seen;
    std::vector<BROWSER> browsers;
    for (const char* const type : types) {
        if (type)
            browsers.emplace_back(avahi_s_service_browser_new(server, AVAHI_IF_UNSPEC, AVAHI_PROTO_UNSPEC, type,
                                                              "local", AVAHI_LOOKUP_USE_MULTICAST, browsed, &seen));
        if (type && browsers.back()) continue;
        // A null type ends up here too. One type that can't be browsed gives up the whole search,
        // even if browsers for others have started.
        KXLOG(LOG_LEVEL_ERROR, "Zeroconf error = %d", avahi_server_errno(server));
        return {};
    }
    for (int round = 0; round < browse_rounds; ++round) {
        const unsigned before = seen.answers;
        lock.sleepUntil(CLOCK::now() + browse_round);
        // With services arriving after 100 and 300 ms, the first two rounds each see the count
        // grow and the third doesn't, so the search ends after about 750 ms. Without any service
        // the rounds run out.
        if (seen.answers > 0 && seen.answers == before) break;
    }
    return seen.services();
}

bool isResolved(const BONJOURINFO& service) { return !service.host.empty() && service.port != 0; }

void resolved(AvahiSServiceResolver*, AvahiIfIndex, AvahiProtocol, AvahiResolverEvent event, const char*, const char*,
              const char*, const char*, const AvahiAddress* address, std::uint16_t port, AvahiStringList* txt,
              AvahiLookupResultFlags, void* data)
{
    constexpr unsigned highest_network = 253;
    if (event != AVAHI_RESOLVER_FOUND || !address || address->proto != AVAHI_PROTO_INET) return;
    if (ntohl(address->data.ipv4.address) >> 24 > highest_network) return;
    BONJOURINFO& service = *static_cast<BONJOURINFO*>(data);
    char text[AVAHI_ADDRESS_STR_MAX];
    service.host = avahi_address_snprint(text, sizeof text, address);
    // 515 is the standard port of LPR. A port of 0 for another type stays, and the service then
    // counts as unresolved.
    service.port = port == 0 && service.type.starts_with(BONJOUR_LPR) ? 515 : port;
    // The first call, without a buffer, only tells the size.
    service.txt.resize(avahi_string_list_serialize(txt, nullptr, 0));
    avahi_string_list_serialize(txt, service.txt.data(), service.txt.size());
}

// All at the same time. Those that don't answer stay without a host. They are asked over IPv4: a resolver stays with
// the protocol of its first answer, and over IPv6 most hosts don't tell their IPv4 address.
void resolveAll(const PLATFORMLOCK& lock, AvahiServer* server, std::span<BONJOURINFO> services)
{
    // The callbacks hold pointers into `services`, so its elements must not move until these are
    // destroyed on return.
    std::vector<OWNED<AvahiSServiceResolver, avahi_s_service_resolver_free>> resolvers;
    // Only those whose resolver has started. One that failed would never get a host and would
    // stretch the wait to the full 5 seconds.
    std::vector<const BONJOURINFO*> asked;
    for (BONJOURINFO& service : services) {
        resolvers.emplace_back(avahi_s_service_resolver_new(
            server, AVAHI_IF_UNSPEC, AVAHI_PROTO_INET, service.name.c_str(), service.type.c_str(),
            service.domain.c_str(), AVAHI_PROTO_INET, AVAHI_LOOKUP_USE_MULTICAST, resolved, &service));
        if (resolvers.back()) asked.push_back(&service);
        else KXLOG(LOG_LEVEL_ERROR, "Failed to start resolve process for %s", service.name.c_str());
    }
    lock.waitUntil(CLOCK::now() + longest_resolve, [&] {
        return std::ranges::none_of(asked, [](const BONJOURINFO* each) { return each->host.empty(); });
    });
}

}  // namespace

std::vector<BONJOURINFO> kxmDNSGetAvailableServices(KXMDNS* context, std::span<const char* const> types, bool resolve)
{
    if (!isInitialised(context) || types.empty()) return {};
    const PLATFORMLOCK lock;
    std::vector<BONJOURINFO> services = browse(lock, context->server.get(), types);
    if (!resolve) return services;
    resolveAll(lock, context->server.get(), services);
    for (const BONJOURINFO& service : services)
        if (!isResolved(service))
            KXLOG(LOG_LEVEL_ERROR, "Failed to resolve %s, %s, %s", service.name.c_str(), service.type.c_str(),
                  service.domain.c_str());
    // After the loop above, which needs the failed ones for the log.
    std::erase_if(services, std::not_fn(isResolved));
    return services;
}

int kxmDNSResolveService(KXMDNS* context, const char* name, const char* type, const char* domain, std::string& host,
                         int& port)
{
    // Cleared before the first return, so that a failure doesn't leave an older result with the
    // caller.
    host.clear();
    port = 0;
    if (!isInitialised(context) || !name || !type) return -1;
    BONJOURINFO service{.name = name, .type = type, .domain = domain ? domain : "local."};
    const PLATFORMLOCK lock;
    // The single service is passed as a span of length one, and the resolver fills it in place.
    resolveAll(lock, context->server.get(), {&service, 1});
    if (!isResolved(service)) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to resolve %s", name);
        return -1;
    }
    host = service.host;
    port = service.port;
    return 0;
}
