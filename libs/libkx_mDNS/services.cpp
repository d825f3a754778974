// Services of this machine.
#include "kxlib/log/log.h"
#include "libs/libkx_mDNS/responder.h"

#include <avahi-common/domain.h>
#include <avahi-common/error.h>

using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

constexpr auto longest_registration = 10s;
constexpr auto goodbye_time = 200ms;  // the core sends what it has to say within 120 ms, and doesn't tell when

// The core calls this from the event loop or from within a call made to it, with the lock held
// either way. The status it leaves is what kxmDNSRegisterService waits for; other states change
// nothing.
void groupChanged(AvahiServer* server, AvahiSEntryGroup*, AvahiEntryGroupState state, void* data)
{
    int& status = static_cast<KXMDNSSERVICE*>(data)->status;
    if (state == AVAHI_ENTRY_GROUP_ESTABLISHED) status = MDNS_REGISTERED;
    if (state == AVAHI_ENTRY_GROUP_COLLISION) status = MDNS_NAME_CONFLICT;
    if (state == AVAHI_ENTRY_GROUP_FAILURE) status = avahi_server_errno(server);
}

bool hasUsableName(const char* name, const char* type)
{
    // The joined name itself isn't used; joining shows whether the whole fits into a domain name.
    char whole[AVAHI_DOMAIN_NAME_MAX];
    if (!avahi_is_valid_service_name(name)) KXLOG(LOG_LEVEL_ERROR, "Bad name %s", name);
    else if (!avahi_is_valid_service_type_strict(type)) KXLOG(LOG_LEVEL_ERROR, "Bad reg type %s", type);
    else if (avahi_service_name_join(whole, sizeof whole, name, type, "local") != 0)
        KXLOG(LOG_LEVEL_ERROR, "Could not construct service name");
    else return true;
    return false;
}

// 0, or the error of the core.
int beginRegistration(KXMDNS& context, KXMDNSSERVICE& service, const void* txt, std::size_t txt_length)
{
    AvahiServer* const server = context.server.get();
    AvahiStringList* strings = nullptr;
    if (txt && txt_length > 0 && avahi_string_list_parse(txt, txt_length, &strings) != 0)
        return AVAHI_ERR_INVALID_RDATA;
    service.txt.reset(strings);
    // The core keeps the address of the service for groupChanged, so the service must not move
    // while the group lives. A std::list leaves its elements where they are.
    service.group.reset(avahi_s_entry_group_new(server, groupChanged, &service));
    if (!service.group) return avahi_server_errno(server);
    // Before the host is settled the group stays empty and the status unreported; the caller's
    // wait covers the time until publishService is called for it.
    if (context.host_settled) publishService(context, service);
    return 0;
}

// Freeing the group makes the core say goodbye, and the deadline is 200 ms from now. A second call
// keeps the first deadline.
void withdraw(KXMDNSSERVICE& service)
{
    if (service.gone_at) return;
    service.group.reset();
    service.gone_at = CLOCK::now() + goodbye_time;
}

void forget(KXMDNS& context, const KXMDNSSERVICE& service)
{
    // Compared by address, since two entries may have the same name and type. Erasing the entry
    // also frees its group if it still has one.
    context.services.remove_if([&](const KXMDNSSERVICE& each) { return &each == &service; });
}

}  // namespace

void publishService(KXMDNS& context, KXMDNSSERVICE& service)
{
    const std::string host = context.host_name + ".local";
    int error = avahi_server_add_service_strlst(
        context.server.get(), service.group.get(), AVAHI_IF_UNSPEC, AVAHI_PROTO_UNSPEC, AvahiPublishFlags(),
        service.name.c_str(), service.type.c_str(), "local", host.c_str(), service.port, service.txt.get());
    if (!error) error = avahi_s_entry_group_commit(service.group.get());
    // An error goes into the status, where the wait in kxmDNSRegisterService finds it. Success is
    // left for groupChanged to report.
    if (error) service.status = error == AVAHI_ERR_COLLISION ? MDNS_NAME_CONFLICT : error;
}

KXMDNSSERVICE* kxmDNSRegisterService(KXMDNS* context, const char* name, const char* type, int port, const void* txt,
                                     std::size_t txt_length)
{
    // The null tests must come before hasUsableName, which reads both strings. Ports 1 to 65535
    // pass, so the cast to 16 bits below loses nothing.
    if (!isInitialised(context) || port < 1 || port > 65535 || !name || !type || !hasUsableName(name, type))
        return nullptr;
    const PLATFORMLOCK lock;
    KXMDNSSERVICE& service = context->services.emplace_back(
        KXMDNSSERVICE{.name = name, .type = type, .port = static_cast<std::uint16_t>(port)});
    if (const int error = beginRegistration(*context, service, txt, txt_length)) {
        KXLOG(LOG_LEVEL_ERROR, "Could not register service %s,%s, error = %d", name, type, error);
    } else {
        // The wait frees the lock, without which the event loop couldn't report anything. The
        // condition is also tested before sleeping, so an error that is already in the status ends
        // the wait at once. After ten seconds without news the status is still -1, and that is the
        // error logged.
        lock.waitUntil(CLOCK::now() + longest_registration, [&] { return service.status != MDNS_NOT_REPORTED; });
        if (service.status == MDNS_REGISTERED) return &service;
        if (service.status == MDNS_NAME_CONFLICT)
            KXLOG(LOG_LEVEL_ERROR, "Name already exists while trying to register service %s,%s", name, type);
        else KXLOG(LOG_LEVEL_ERROR, "Error %d while trying to register service %s,%s", service.status, name, type);
    }
    forget(*context, service);
    return nullptr;
}

int kxmDNSDeregisterService(KXMDNS* context, KXMDNSSERVICE* service)
{
    if (!isInitialised(context)) return -1;
    if (!service) return 0;
    const PLATFORMLOCK lock;
    withdraw(*service);
    // For a service that was queued earlier only the rest of its time is waited: 50 ms if it was
    // withdrawn 150 ms ago, nothing after 200 ms.
    lock.sleepUntil(*service->gone_at);
    return 0;
}

int kxmDNSQueueDeregisterService(KXMDNS* context, KXMDNSSERVICE* service)
{
    if (!isInitialised(context)) return -1;
    if (!service) return 0;
    const PLATFORMLOCK lock;
    // Unlike kxmDNSDeregisterService, which accepts a withdrawn service, a second request is an
    // error here.
    if (service->gone_at) {
        KXLOG(LOG_LEVEL_ERROR, "DeregisterService has already been queued for this item");
        return -1;
    }
    withdraw(*service);
    return 0;
}

int kxmDNSDeregisterServiceDone(KXMDNS* context, KXMDNSSERVICE* service)
{
    const PLATFORMLOCK lock;
    // A service that was never withdrawn counts as done too. A withdrawn one gives 0 for its 200
    // ms and 1 from then on.
    return isInitialised(context) && service && (!service->gone_at || CLOCK::now() >= *service->gone_at);
}

int kxmDNSDeregisterQueued(KXMDNS* context, KXMDNSSERVICE* service)
{
    const PLATFORMLOCK lock;
    // This stays 1 after the goodbye time is over, until the service is freed.
    return isInitialised(context) && service && service->gone_at;
}

int kxmDNSFreeService(KXMDNS* context, KXMDNSSERVICE* service)
{
    // The goodbye is waited out first, so this may block for 200 ms. Afterwards the caller's
    // pointer is dangling. A null service gives 0 and changes nothing.
    if (kxmDNSDeregisterService(context, service) != 0) return -1;
    const PLATFORMLOCK lock;
    if (service) forget(*context, *service);
    return 0;
}
