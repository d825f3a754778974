/*
 * Runs an Avahi responder inside the process, with a pool task as its event loop. KX_mDNSInit
 * builds the poll object, the server on top of it, the host's records and the background browsers,
 * and launches the loop last. The loop holds the platform lock except while it sleeps, which is
 * when other threads get at the core, and wakes those in waitUntil after each round. KX_mDNSDeinit
 * ends the loop before it deletes the context.
 */
#include "libs/libkx_mDNS/responder.h"

#include "kxlib/log/log.h"
#include "libs/libovserver/bonjour.h"

#include <avahi-common/error.h>
#include <avahi-core/log.h>

namespace {

int startServer(KXMDNS& context)
{
    context.poll.reset(avahi_simple_poll_new());
    if (!context.poll) return AVAHI_ERR_NO_MEMORY;
    AvahiServerConfig configuration;
    avahi_server_config_init(&configuration);
    configuration.disallow_other_stacks = 0;
    configuration.publish_addresses = configuration.publish_hinfo = configuration.publish_workstation =
        configuration.publish_domain = 0;
    configuration.enable_wide_area = 0;
    int error = AVAHI_OK;
    context.server.reset(
        avahi_server_new(avahi_simple_poll_get(context.poll.get()), &configuration, nullptr, nullptr, &error));
    avahi_server_config_free(&configuration);
    if (!context.server) return error;
    return publishHost(context) == 0 ? AVAHI_OK : AVAHI_ERR_OS;
}

// The event loop's sleep, which the core ends itself when another thread gives it work.
int sleepWithoutLock(pollfd* descriptors, unsigned count, int milliseconds, void* abort)
{
    const auto atMost = milliseconds < 0 ? std::chrono::milliseconds::max() : std::chrono::milliseconds(milliseconds);
    // This gives back one level only, so the loop must hold the lock exactly once, as runEventLoop
    // does; at a depth of 2 it would sleep with the lock held.
    mDNSPlatformUnlock(nullptr);
    const int ready = KXPoll({descriptors, count}, atMost, static_cast<const ABORTFLAG*>(abort));
    mDNSPlatformLock(nullptr);
    if (ready > 0) return ready;
    // the core would read where it read last, and block
    for (pollfd& each : std::span(descriptors, count)) each.revents = 0;
    // A wait that failed or was aborted counts as a timeout, so the round ends normally and
    // runEventLoop comes to test `abort`.
    return 0;
}

void runEventLoop(AvahiSimplePoll* poll, ABORTFLAG& abort)
{
    const PLATFORMLOCK lock;
    avahi_simple_poll_set_func(poll, sleepWithoutLock, &abort);
    while (!abort && avahi_simple_poll_iterate(poll, -1) == 0) lock.wakeWaiters();
}

int start_mDNSEventLoopThread(KXMDNS& context)
{
    context.event_loop =
        threadpoolExecute([poll = context.poll.get()](ABORTFLAG& abort) { runEventLoop(poll, abort); });
    if (context.event_loop) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot launch mDNS event loop thread");
    return -1;
}

void startBackgroundBrowsers(KXMDNS& context)
{
    for (const char* const type : {BONJOUR_RAW, BONJOUR_LPR}) {
        BROWSER browser(avahi_s_service_browser_new(
            context.server.get(), AVAHI_IF_UNSPEC, AVAHI_PROTO_UNSPEC, type, "local", AVAHI_LOOKUP_USE_MULTICAST,
            [](auto...) {}, nullptr));
        if (browser) context.background.push_back(std::move(browser));
        else KXLOG(LOG_LEVEL_ERROR, "Could not launch background browser task");
    }
}

}  // namespace

bool isInitialised(const KXMDNS* context)
{
    if (!context) KXLOG(LOG_LEVEL_ERROR, "Library has not been initialised yet");
    return context != nullptr;
}

KXMDNS* KX_mDNSInit()
{
    // Held until the return, so the new loop can't begin its first round before the context is
    // complete. On failure the unique_ptr deletes what was built, still under the lock.
    const PLATFORMLOCK lock;
    avahi_set_log_function([](AvahiLogLevel, const char* text) { KXLOG(LOG_LEVEL_DETAIL, "%s", text); });
    auto context = std::make_unique<KXMDNS>();
    if (const int error = startServer(*context)) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot start the responder: %s", avahi_strerror(error));
        return nullptr;
    }
    startBackgroundBrowsers(*context);
    return start_mDNSEventLoopThread(*context) == 0 ? context.release() : nullptr;
}

void KX_mDNSDeinit(KXMDNS* context)
{
    if (!isInitialised(context)) return;
    context->event_loop->abort();
    context->event_loop->join();
    // Taken only after the join: the loop needs the lock to come back from its sleep, and joining
    // with it held would wait forever.
    const PLATFORMLOCK lock;
    delete context;  // the server's last act is to send what is queued, the services' goodbyes among it
}
