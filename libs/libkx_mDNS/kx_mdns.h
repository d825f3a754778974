#pragma once
// Service discovery on the local network (multicast DNS) with a responder of its own: the machine needs no name
// service, and one that it has goes on beside it. Any thread may call. Failures are logged, a null context too.

#include "kxlib/items/output.h"

#include <span>
#include <string>
#include <vector>

struct KXMDNS;
struct KXMDNSSERVICE;

extern "C" {

KXMDNS* KX_mDNSInit();                // null: no responder can run
void KX_mDNSDeinit(KXMDNS* context);  // withdraws and frees the services that are left. No other call may be under way

// The services of these types ("_printer._tcp"), by name. It returns when 250 ms have brought no further one, and after
// 6 seconds without any. `resolve`: with IPv4 address, port and TXT record, which takes up to 5 seconds more; who
// doesn't answer is left out.
std::vector<BONJOURINFO> kxmDNSGetAvailableServices(KXMDNS* context, std::span<const char* const> types, bool resolve);

// 0 with the IPv4 address as text, or -1 after 5 seconds at most. A null domain is "local.".
int kxmDNSResolveService(KXMDNS* context, const char* name, const char* type, const char* domain, std::string& host,
                         int& port);

// Announces a service of this machine. `txt`: strings, each after its length byte. Null: the name is taken or bad, or
// the network hasn't been asked within 10 seconds.
KXMDNSSERVICE* kxmDNSRegisterService(KXMDNS* context, const char* name, const char* type, int port, const void* txt,
                                     std::size_t txt_length);

// A service is withdrawn once, and its handle lives until it is freed.
int kxmDNSDeregisterService(KXMDNS* context, KXMDNSSERVICE* service);       // 0 when the network has been told
int kxmDNSQueueDeregisterService(KXMDNS* context, KXMDNSSERVICE* service);  // doesn't wait; -1: it was queued before
int kxmDNSDeregisterServiceDone(KXMDNS* context, KXMDNSSERVICE* service);   // 1 also when nothing was queued
int kxmDNSDeregisterQueued(KXMDNS* context, KXMDNSSERVICE* service);
int kxmDNSFreeService(KXMDNS* context, KXMDNSSERVICE* service);  // withdraws it first

// The one lock of all responders of the process; its holder may take it again. The calls above take it themselves, and
// give it up while they wait. It must not be held around KX_mDNSDeinit.
void mDNSPlatformLock(const KXMDNS* context);
void mDNSPlatformUnlock(const KXMDNS* context);
}
