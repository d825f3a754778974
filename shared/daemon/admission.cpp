#include "shared/daemon/admission.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <mutex>
#include <sys/resource.h>
#include <sys/socket.h>
#include <vector>

namespace {

using CLOCK = std::chrono::steady_clock;

struct PLACES {
    std::mutex mutex;
    std::vector<const ADMISSION*> taken;
    CLOCK::time_point next_message;
};
PLACES& places = *new PLACES;  // never destroyed: connections may end until the process is gone

// A connection takes up to three descriptors: its socket, one that wakes its thread, and a spool file.
std::ptrdiff_t ceiling()
{
    constexpr rlim_t most_descriptors = 8192;  // each connection has a thread too
    rlimit limit{most_descriptors, most_descriptors};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    return static_cast<std::ptrdiff_t>(std::min(limit.rlim_cur, most_descriptors) / 4);
}

}  // namespace

class ADMISSION {
public:
    ADMISSION(std::string address, unsigned port) : address(std::move(address)), port(port) {}
    ADMISSION(const ADMISSION&) = delete;
    ~ADMISSION()
    {
        const std::lock_guard lock(places.mutex);
        std::erase(places.taken, this);
    }

    const std::string address;
    const unsigned port;
};

std::shared_ptr<ADMISSION> admitConnection(KXPEER& peer, unsigned port)
{
    auto admission = std::make_shared<ADMISSION>(peer.address, port);
    const std::ptrdiff_t all = ceiling();
    bool tell = false;
    {
        const std::lock_guard lock(places.mutex);
        std::ptrdiff_t of_address = 0, on_port = 0;
        for (const ADMISSION* const other : places.taken) {
            if (other->address != peer.address) continue;
            ++of_address;
            on_port += other->port == port;
        }
        if (std::ssize(places.taken) < all && of_address < all * 3 / 4 && on_port < all / 2) {
            places.taken.push_back(admission.get());
            return admission;
        }
        tell = CLOCK::now() >= places.next_message;
        if (tell) places.next_message = CLOCK::now() + std::chrono::minutes(1);
    }
    if (tell)
        KXLOG(LOG_LEVEL_WARNING, "Too many connections: those of %s to port %u are refused", peer.address.c_str(),
              port);
    const linger reset{.l_onoff = 1, .l_linger = 0};  // a sender must not take its document for delivered
    ::setsockopt(peer.socket, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    KX_closesocket(peer.socket);
    return nullptr;
}
