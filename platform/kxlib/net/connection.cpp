/*
 * Gives accepted connections a place, lets slow ones give way when places run out, and budgets the
 * memory held for peers. admit asks PLACES for a place; the connection keeps it until it gives way
 * or is destroyed. Receiving marks the connection as waiting and counts its bytes, and from both
 * PLACES picks the one to end. hold and keep move bytes between a connection and the process-wide
 * MEMORY. Places and memory have a mutex each, and the two are not held together here.
 */
#include "kxlib/net/connection.h"

#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/net/machine.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <mutex>
#include <sys/resource.h>
#include <sys/socket.h>
#include <utility>
#include <vector>

using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

// The connections that were accepted. The ceiling for all listeners lies well below the limit of descriptors, so that
// jobs can still open their files.
struct PLACES {
    std::mutex mutex;
    std::vector<KXCONNECTION*> taken;
    CLOCK::time_point next_message;

    // A connection takes up to three descriptors: its socket, one that wakes its thread, and a spool file.
    static std::ptrdiff_t ceiling(KXPORTUSE use)
    {
        constexpr rlim_t most_descriptors = 8192;  // each connection has a thread too
        // These values stand if getrlimit fails. With 8192 descriptors there are 2048 connections,
        // 1280 for documents and 768 for services.
        rlimit limit{most_descriptors, most_descriptors};
        ::getrlimit(RLIMIT_NOFILE, &limit);
        const auto all = static_cast<std::ptrdiff_t>(std::min(limit.rlim_cur, most_descriptors) / 4);
        return use == KXPORTUSE::DOCUMENTS ? all * 5 / 8 : all * 3 / 8;
    }

    using CROWD = std::vector<KXCONNECTION*>;

    // The one that has brought the least for its age. One that has just come had no time to. Null: none waits.
    static KXCONNECTION* slowest(const CROWD& connections)
    {
        const CLOCK::time_point now = CLOCK::now();
        const auto speed = [&](const KXCONNECTION* connection) {
            const std::chrono::duration<double> age = now - connection->accepted_;
            // The added 1 ranks those that have sent nothing by age: after 10 seconds one has 0.1,
            // after 2 seconds 0.5, so the older one goes first. The lower bound on the age avoids
            // a division by zero.
            return (static_cast<double>(connection->heard_) + 1) / std::max(age.count(), 1e-9);
        };
        CROWD waiting;
        std::ranges::copy_if(connections, std::back_inserter(waiting), [](auto* one) { return one->silences_ > 0; });
        const auto found = std::ranges::min_element(waiting, {}, speed);
        return found == waiting.end() ? nullptr : *found;
    }

    // With the lock held. False: there is no place.
    bool take(KXCONNECTION& connection)
    {
        // The keys are views of strings inside the connections. Those stay alive meanwhile, since
        // a destructor needs the lock to take its connection off the list.
        std::map<std::string_view, std::ptrdiff_t> of_sender, of_network;
        CROWD all;
        for (KXCONNECTION* const other : taken) {
            if (other->use_ != connection.use_) continue;
            all.push_back(other);
            ++of_sender[other->sender_];
            ++of_network[other->network_];
        }
        const std::ptrdiff_t most = ceiling(connection.use_), own = of_sender[connection.sender_],
                             network = of_network[connection.network_];
        // A network is stopped before all places are gone: of 15 places it gets 13. The new
        // connection is not yet in these counts.
        if (std::ssize(all) >= most || network >= most * 7 / 8) {
            // What remains are connections whose sender and network each have at least as many
            // places as the new one's. For a newcomer with none, that is everybody of the same
            // use.
            std::erase_if(all, [&](const KXCONNECTION* other) {
                return of_sender[other->sender_] < own || of_network[other->network_] < network;
            });
            KXCONNECTION* const last = slowest(all);
            if (!last) return false;
            // This is set before the shutdown wakes the other thread, so that its receive reports
            // a failure and not an orderly end.
            last->gave_way_ = true;
            last->end();
            // The place is free at once, without waiting for the other thread to drop its
            // connection.
            leave(*last);
        }
        taken.push_back(&connection);
        connection.has_place_ = true;
        return true;
    }

    // With the lock held. The cleared flag keeps the destructor from leaving a second time.
    void leave(KXCONNECTION& connection)
    {
        std::erase(taken, &connection);
        connection.has_place_ = false;
    }
};

namespace {

PLACES& places = *new PLACES;  // never destroyed, as all here: connections may end until the process is gone

constexpr std::size_t most_memory = 200 << 20;  // bytes
// A sender may reach 150 of the 200 MB, as 50 are then free. A network may have seven times what
// is free, so 175 MB.
constexpr unsigned part_of_sender = 3;          // times what is still free: one alone gets three quarters
constexpr std::size_t free_memory = 64 << 10;   // of each connection
constexpr std::size_t memory_step = 256 << 10;  // in which the budget is asked for more

struct MEMORY {
    std::mutex mutex;
    std::size_t taken = 0;
    std::map<std::string, std::size_t> of_sender, of_network;  // who has none isn't in them
};
MEMORY& memory = *new MEMORY;

std::size_t bytesOf(const std::map<std::string, std::size_t>& taken, const std::string& whose)
{
    const auto found = taken.find(whose);
    return found == taken.end() ? 0 : found->second;
}

// `whose` must have an entry of at least `bytes`: it isn't looked for in vain here, and a smaller
// one would wrap around.
void giveBack(std::map<std::string, std::size_t>& taken, const std::string& whose, std::size_t bytes)
{
    const auto found = taken.find(whose);
    if ((found->second -= bytes) == 0) taken.erase(found);
}

// Asks and books under one lock, so that two threads can't both get the last room. False changes
// nothing.
bool takeMemory(const std::string& sender, const std::string& network, std::size_t bytes)
{
    const std::lock_guard lock(memory.mutex);
    const KXSHARE share{bytesOf(memory.of_sender, sender), bytesOf(memory.of_network, network), memory.taken};
    if (!share.mayGrowBy(bytes, most_memory, part_of_sender)) return false;
    memory.taken += bytes;
    memory.of_sender[sender] += bytes;
    memory.of_network[network] += bytes;
    return true;
}

}  // namespace

KXCONNECTION::KXCONNECTION(KXPEER peer)
    : peer_(std::move(peer)), sender_(KXSenderOf(peer_.address)), network_(KXNetworkOf(peer_.address))
{
}

std::shared_ptr<KXCONNECTION> KXCONNECTION::admit(KXPEER peer, unsigned port, KXPORTUSE use)
{
    // It is declared outside the locked block because its destructor takes the same mutex: a
    // refused one must die after the lock is released.
    auto connection = std::make_shared<KXCONNECTION>(std::move(peer));
    connection->use_ = use;
    bool tell = false;
    {
        const std::lock_guard lock(places.mutex);
        if (places.take(*connection)) return connection;
        tell = CLOCK::now() >= places.next_message;
        if (tell) places.next_message = CLOCK::now() + 1min;
    }
    if (tell)
        KXLOG(LOG_LEVEL_WARNING, "Too many connections: those of %s to port %u are refused",
              connection->peer_.address.c_str(), port);
    connection->resetAtClose();
    return nullptr;
}

// The place goes before the socket is closed. Otherwise another thread could still find this
// connection in the list and shut down a descriptor number that already belongs to something else.
// The flag is read under the lock, since giving way clears it from another thread.
KXCONNECTION::~KXCONNECTION()
{
    letGo();
    {
        const std::lock_guard lock(places.mutex);
        if (has_place_) places.leave(*this);
    }
    KX_closesocket(peer_.socket);
}

std::string KXCONNECTION::ownAddress() const { return KXOwnAddress(peer_.socket); }

KXCONNECTION::SILENCE::SILENCE(KXCONNECTION& connection) : connection_(connection) { ++connection_.silences_; }
KXCONNECTION::SILENCE::~SILENCE() { --connection_.silences_; }

KXCONNECTION::ARRIVINGREQUEST::ARRIVINGREQUEST(KXCONNECTION& connection) : connection_(connection)
{
    connection_.is_request_ = true;
    connection_.request_end_.reset();
}
KXCONNECTION::ARRIVINGREQUEST::~ARRIVINGREQUEST() { connection_.is_request_ = false; }

// The ten minutes start with the first bytes and are checked when more arrive; a silent peer is
// left to the time limit of receive.
bool KXCONNECTION::heard(std::size_t bytes)
{
    constexpr auto longest_request = 10min;
    heard_ += bytes;
    if (!is_request_) return true;
    if (!request_end_) request_end_ = CLOCK::now() + longest_request;
    return CLOCK::now() < *request_end_;
}

int KXCONNECTION::receive(void* to, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG& abort)
{
    const SILENCE silence(*this);
    const int got = KX_recv(peer_.socket, to, size, atMost, &abort);
    const bool in_time = got <= 0 || heard(static_cast<std::size_t>(got));
    // Bytes that came are dropped if the connection gave way meanwhile or its request is late.
    return gave_way_ || !in_time ? KX_FAILED : got;
}

// Returns 0 once all has come. An end before that would also be 0, so it becomes KX_FAILED.
// `atMost` applies to each receive, not to the whole.
int KXCONNECTION::receiveAll(void* to, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG& abort)
{
    for (auto* at = static_cast<char*>(to); size > 0;) {
        const int got = receive(at, size, atMost, abort);
        if (got <= 0) return got < 0 ? got : KX_FAILED;
        at += got;
        size -= static_cast<std::size_t>(got);
    }
    return 0;
}

int KXCONNECTION::send(const void* data, std::size_t size, const ABORTFLAG& abort) const
{
    return KX_send(peer_.socket, data, size, 90s, &abort);
}

// `counted_` is what the budget has booked, `held_` what is really held. Holding 100000 bytes
// exceeds the free 65536 by 34464 and books a step of 262144, so later small calls needn't ask.
// After a refusal `held_` stays raised until keep lowers it.
bool KXCONNECTION::hold(std::size_t bytes)
{
    held_ += bytes;
    if (held_ <= free_memory + counted_) return true;
    const std::size_t wanted = std::max(memory_step, held_ - free_memory - counted_);
    constexpr int most_tries = 50;
    const SILENCE silence(*this);  // it may give way meanwhile
    for (int tries = 0; !takeMemory(sender_, network_, wanted); ++tries) {
        if (tries < most_tries && !gave_way_ && !KX_sleepCancelAllowed(100ms, threadpoolOwnAbortFlag())) continue;
        KXLOG(LOG_LEVEL_WARNING, "Too many large requests at once: one of %s is refused", peer_.address.c_str());
        return false;
    }
    counted_ += wanted;
    return true;
}

// Can lower `held_` but not raise it. With 262144 booked, keep(100000) leaves 34464 booked and
// returns 227680.
void KXCONNECTION::keep(std::size_t bytes)
{
    held_ = std::min(held_, bytes);
    const std::size_t needed = held_ > free_memory ? held_ - free_memory : 0;
    if (counted_ <= needed) return;
    const std::size_t surplus = counted_ - needed;
    counted_ = needed;
    const std::lock_guard lock(memory.mutex);
    memory.taken -= surplus;
    giveBack(memory.of_sender, sender_, surplus);
    giveBack(memory.of_network, network_, surplus);
}

void KXCONNECTION::resetAtClose() const
{
    // Lingering for zero seconds makes the close drop unsent data and send a reset.
    const linger reset{.l_onoff = 1, .l_linger = 0};
    ::setsockopt(peer_.socket, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
}

void KXCONNECTION::discardRest(const ABORTFLAG& abort)
{
    ::shutdown(peer_.socket, SHUT_WR);
    // The sending side is shut first, so the peer sees the end of the answer and can close in
    // turn. Short waits let the loop notice the deadline.
    const auto end = CLOCK::now() + 2s;
    char rest[16384];
    while (CLOCK::now() < end && receive(rest, sizeof rest, 100ms, abort) >= 0) {}
}

// A shutdown, not a close: the descriptor stays reserved until the destructor, while other threads
// may still use it.
void KXCONNECTION::end() const { ::shutdown(peer_.socket, SHUT_RDWR); }
