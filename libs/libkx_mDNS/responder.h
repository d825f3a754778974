#pragma once
// What the files of this library share. All of it is used under the platform lock.

#include "kxlib/threads/pool.h"
#include "libs/libkx_mDNS/kx_mdns.h"
#include "libs/libkx_mDNS/platform_lock.h"

#include <avahi-common/simple-watch.h>
#include <avahi-core/core.h>
#include <avahi-core/lookup.h>
#include <avahi-core/publish.h>
#include <list>
#include <memory>
#include <optional>
#include <set>

template <auto Free> struct FREEWITH {
    template <class Object> void operator()(Object* object) const { Free(object); }
};
template <class Object, auto Free> using OWNED = std::unique_ptr<Object, FREEWITH<Free>>;
using BROWSER = OWNED<AvahiSServiceBrowser, avahi_s_service_browser_free>;

enum : int { MDNS_NOT_REPORTED = -1, MDNS_REGISTERED = 0, MDNS_NAME_CONFLICT = -65548 };

struct KXMDNSSERVICE {
    std::string name, type;
    std::uint16_t port = 0;
    OWNED<AvahiStringList, avahi_string_list_free> txt;
    OWNED<AvahiSEntryGroup, avahi_s_entry_group_free> group;  // null once it is withdrawn
    int status = MDNS_NOT_REPORTED;                           // or an error of the core
    // set when it is withdrawn: when the network will have heard
    std::optional<std::chrono::steady_clock::time_point> gone_at;
};

using ADDRESSES = std::set<std::pair<AvahiIfIndex, std::uint32_t>>;  // IPv4, in network byte order

struct KXMDNS {
    ~KXMDNS();
    OWNED<AvahiSimplePoll, avahi_simple_poll_free> poll;
    OWNED<AvahiServer, avahi_server_free> server;
    std::vector<BROWSER> background;     // keep printers in the cache
    std::string host_name;               // without ".local"
    bool host_settled = false;           // nobody else on the network has it
    AvahiTimeout* host_check = nullptr;  // whether its announcement has come to an end
    unsigned host_patience = 0;          // until then, in milliseconds
    ADDRESSES addresses;
    int address_news = -1;  // readable when they may have changed
    OWNED<AvahiSEntryGroup, avahi_s_entry_group_free> host_group;
    std::list<KXMDNSSERVICE> services;
    std::optional<KXTASK> event_loop;
};

bool isInitialised(const KXMDNS* context);  // logs when it isn't
int publishHost(KXMDNS& context);
void publishService(KXMDNS& context, KXMDNSSERVICE& service);  // once the host is settled
