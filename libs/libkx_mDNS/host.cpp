// The name and the addresses of this machine. The core would announce them itself, but with records from address to
// name: beside a name service that calls the machine otherwise, those collide whatever name is tried.
#include "libs/libkx_mDNS/responder.h"

#include <avahi-common/alternative.h>
#include <avahi-common/malloc.h>
#include <ifaddrs.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <netinet/in.h>
#include <unistd.h>
#include <utility>

namespace {

constexpr unsigned first_patience = 3000, longest_patience = 60'000;  // milliseconds

ADDRESSES ownAddresses()
{
    ADDRESSES addresses;
    ifaddrs* first = nullptr;
    if (::getifaddrs(&first) != 0) return addresses;
    const OWNED<ifaddrs, freeifaddrs> list(first);
    for (const ifaddrs* each = first; each; each = each->ifa_next) {
        const unsigned interface =
            each->ifa_addr && each->ifa_addr->sa_family == AF_INET ? ::if_nametoindex(each->ifa_name) : 0;
        if (interface)
            addresses.emplace(interface, reinterpret_cast<const sockaddr_in*>(each->ifa_addr)->sin_addr.s_addr);
    }
    return addresses;
}

void publishAddresses(KXMDNS& context)
{
    avahi_s_entry_group_reset(context.host_group.get());
    for (const auto& [interface, number] : context.addresses) {
        AvahiAddress address{.proto = AVAHI_PROTO_INET, .data = {.ipv4 = {number}}};
        avahi_server_add_address(context.server.get(), context.host_group.get(), interface, AVAHI_PROTO_UNSPEC,
                                 AVAHI_PUBLISH_NO_REVERSE, (context.host_name + ".local").c_str(), &address);
    }
    avahi_s_entry_group_commit(context.host_group.get());
    timeval then;
    avahi_simple_poll_get(context.poll.get())
        ->timeout_update(context.host_check, avahi_elapse_time(&then, context.host_patience, 0));
}

// When an interface goes while the core asks there for the name, as it does with a new address, the core waits for it
// for ever.
void checkHost(AvahiTimeout*, void* data)
{
    KXMDNS& context = *static_cast<KXMDNS*>(data);
    const bool stuck = avahi_s_entry_group_get_state(context.host_group.get()) == AVAHI_ENTRY_GROUP_REGISTERING;
    context.host_patience = stuck ? std::min(2 * context.host_patience, longest_patience) : first_patience;
    if (stuck) publishAddresses(context);
}

// Services name their host, so they are announced when its name is settled, and anew when it had to take another.
void hostChanged(AvahiServer*, AvahiSEntryGroup*, AvahiEntryGroupState state, void* data)
{
    KXMDNS& context = *static_cast<KXMDNS*>(data);
    if (state == AVAHI_ENTRY_GROUP_ESTABLISHED && !std::exchange(context.host_settled, true)) {
        for (KXMDNSSERVICE& service : context.services)
            if (service.group) publishService(context, service);
    } else if (state == AVAHI_ENTRY_GROUP_COLLISION) {
        context.host_settled = false;
        for (KXMDNSSERVICE& service : context.services)
            if (service.group) avahi_s_entry_group_reset(service.group.get());
        const OWNED<char, avahi_free> other(avahi_alternative_host_name(context.host_name.c_str()));
        if (other) context.host_name = other.get();
        publishAddresses(context);
    }
}

void addressesChanged(AvahiWatch*, int socket, AvahiWatchEvent, void* data)
{
    KXMDNS& context = *static_cast<KXMDNS*>(data);
    char news[4096];
    while (::read(socket, news, sizeof news) > 0) {}
    const ADDRESSES now = ownAddresses();
    if (std::exchange(context.addresses, now) != now) publishAddresses(context);
}

}  // namespace

int publishHost(KXMDNS& context)
{
    const sockaddr_nl wanted{.nl_family = AF_NETLINK, .nl_groups = RTMGRP_IPV4_IFADDR};
    context.address_news = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
    if (::bind(context.address_news, reinterpret_cast<const sockaddr*>(&wanted), sizeof wanted) != 0) return -1;
    const AvahiPoll* const poll = avahi_simple_poll_get(context.poll.get());  // which frees the timer and the watch
    context.host_check = poll->timeout_new(poll, nullptr, checkHost, &context);
    context.host_patience = first_patience;
    context.host_group.reset(avahi_s_entry_group_new(context.server.get(), hostChanged, &context));
    if (!context.host_check || !context.host_group) return -1;
    if (!poll->watch_new(poll, context.address_news, AVAHI_WATCH_IN, addressesChanged, &context)) return -1;
    context.host_name = avahi_server_get_host_name(context.server.get());
    context.addresses = ownAddresses();
    publishAddresses(context);
    return 0;
}

KXMDNS::~KXMDNS()
{
    if (address_news >= 0) ::close(address_news);
}
