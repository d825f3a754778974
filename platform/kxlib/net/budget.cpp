#include "kxlib/net/budget.h"

#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <sys/resource.h>
#include <sys/socket.h>
#include <utility>
#include <vector>

namespace {

using CLOCK = std::chrono::steady_clock;

struct PLACES {
    std::mutex mutex;
    std::vector<const ADMISSION*> taken;
    CLOCK::time_point next_message;
};
PLACES& places = *new PLACES;  // never destroyed, as all here: connections may end until the process is gone

constexpr std::size_t most_request_memory = 200 << 20;  // bytes
constexpr std::size_t most_of_address = most_request_memory / 4 * 3;
constexpr std::size_t free_memory = 128 << 10;  // of each connection
constexpr std::size_t memory_step = 256 << 10;  // in which the budget is asked for more

struct MEMORY {
    std::mutex mutex;
    std::size_t taken = 0;
    std::map<std::string, std::size_t> of_address;
};
MEMORY& memory = *new MEMORY;

bool takeMemory(const std::string& address, std::size_t bytes)
{
    const std::lock_guard lock(memory.mutex);
    const auto of_address = memory.of_address.try_emplace(address).first;
    if (memory.taken + bytes > most_request_memory || of_address->second + bytes > most_of_address) {
        if (of_address->second == 0) memory.of_address.erase(of_address);
        return false;
    }
    memory.taken += bytes;
    of_address->second += bytes;
    return true;
}

struct PASSWORDS {
    std::mutex mutex;
    std::map<std::pair<std::string, std::string>, PACE> wrong;  // by address and account
};
PASSWORDS& passwords = *new PASSWORDS;
constexpr double wrong_passwords_at_once = 20, wrong_passwords_an_hour = 360;

// A connection takes up to three descriptors: its socket, one that wakes its thread, and a spool file.
std::ptrdiff_t ceiling()
{
    constexpr rlim_t most_descriptors = 8192;  // each connection has a thread too
    rlimit limit{most_descriptors, most_descriptors};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    return static_cast<std::ptrdiff_t>(std::min(limit.rlim_cur, most_descriptors) / 4);
}

}  // namespace

double PACE::now() const
{
    const std::chrono::duration<double, std::ratio<3600>> hours = CLOCK::now() - counted_;
    return std::min(at_once_, left_ + hours.count() * an_hour_);
}

bool PACE::take()
{
    left_ = now();
    counted_ = CLOCK::now();
    if (left_ < 1) return false;
    left_ -= 1;
    return true;
}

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

bool REQUESTMEMORY::take(std::size_t bytes)
{
    held_ += bytes;
    if (held_ <= free_memory + counted_) return true;
    const std::size_t wanted = std::max(memory_step, held_ - free_memory - counted_);
    constexpr int most_tries = 50;
    for (int tries = 0; !takeMemory(address_, wanted); ++tries) {
        if (tries < most_tries && !KX_sleepCancelAllowed(std::chrono::milliseconds(100), threadpoolOwnAbortFlag()))
            continue;
        KXLOG(LOG_LEVEL_WARNING, "Too many large requests at once: one of %s is refused", address_.c_str());
        return false;
    }
    counted_ += wanted;
    return true;
}

void REQUESTMEMORY::release()
{
    held_ = 0;
    if (counted_ == 0) return;
    const std::lock_guard lock(memory.mutex);
    memory.taken -= counted_;
    const auto of_address = memory.of_address.find(address_);
    of_address->second -= std::exchange(counted_, 0);
    if (of_address->second == 0) memory.of_address.erase(of_address);
}

bool mayTryPassword(const std::string& address, const std::string& account)
{
    const std::lock_guard lock(passwords.mutex);
    std::erase_if(passwords.wrong, [](const auto& one) { return one.second.full(); });
    const auto wrong = passwords.wrong.find({address, account});
    return wrong == passwords.wrong.end() || !wrong->second.empty();
}

void countWrongPassword(const std::string& address, const std::string& account)
{
    const std::lock_guard lock(passwords.mutex);
    passwords.wrong.try_emplace({address, account}, wrong_passwords_at_once, wrong_passwords_an_hour)
        .first->second.take();
}

bool mayMailOfStrangersJob()
{
    static std::mutex mutex;
    static PACE mails(300, 300);
    const std::lock_guard lock(mutex);
    return mails.take();
}
