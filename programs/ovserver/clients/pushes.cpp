#include "programs/ovserver/clients/pushes.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/net/commands.h"
#include "kxlib/net/packet.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"
#include "shared/render/process.h"

#include <algorithm>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

thread_local int quiet = 0;

constexpr std::size_t most_ids = 20000, most_messages = 500;   // of one push: it must fit into the socket's buffer

template <class Id> void addOnce(std::vector<Id>& ids, Id id)
{
    const auto place = std::lower_bound(ids.begin(), ids.end(), id);
    if (place == ids.end() || *place != id) ids.insert(place, id);
}

// Adds to what each client is still to be told; `change` says whether the client is concerned.
template <class Change> void tellClients(Change change)
{
    if (server_shutting_down || quiet) return;
    CMDPORTINFO& info = cmdportinfo();
    bool told = false;
    {
        const std::shared_lock lock(info.lock);
        for (const auto& connection : info.connections) {
            const std::lock_guard pending(connection->pending_mutex);
            told = change(*connection) || told;
        }
    }
    if (told) wakeBroadcasts();
}

void tellJob(unsigned id, const std::optional<OWNERSHIP>& owner, bool known, unsigned flags)
{
    tellClients([&](CMDCONNECTION& to) {
        if (((flags & JOB_J4) != 0) != to.client.j4 || (known && !isOperationPermitted(owner, to.uid, to.gid, PERMISSION_READ))) return false;
        to.changes.mask |= KXLP_CHANGE_JOBS;
        addOnce(to.changes.jobs, id);
        return true;
    });
}

void itemChanged(int id, unsigned storage_class, ITEMEVENT event, std::vector<int> CHANGERECORD::*list)
{
    if (id < 1 || server_shutting_down) return;
    const std::uint64_t bit = changeBit(storage_class);
    const std::optional<DBASEFILEINFO> info = event == ITEM_REMOVED ? std::nullopt : KXGetDBFINFO(id);
    tellClients([&](CMDCONNECTION& to) {
        if (info && !isOperationPermitted(info->ownership, to.uid, to.gid, PERMISSION_READ)) return false;
        to.changes.mask |= bit;
        addOnce(to.changes.*list, id);
        return true;
    });
    reactToItem(id, storage_class, event);
    performServerSideBroadcastProcessing(bit);
}

// Takes at most so many off the front.
template <class Value> std::vector<Value> takeSome(std::vector<Value>& from, std::size_t most)
{
    if (from.size() <= most) return std::exchange(from, {});
    std::vector<Value> taken(std::make_move_iterator(from.begin()), std::make_move_iterator(from.begin() + static_cast<std::ptrdiff_t>(most)));
    from.erase(from.begin(), from.begin() + static_cast<std::ptrdiff_t>(most));
    return taken;
}

// True: something is still to be told.
bool pushTo(CMDCONNECTION& connection, const ABORTFLAG& abort)
{
    KXPACKET changes{.header_word = 2, .command = KXLP_PUSH_CHANGES}, messages{.header_word = 2, .command = KXLP_PUSH_MESSAGES};
    const std::unique_lock sending(connection.send_mutex, std::try_to_lock);
    pollfd writable{connection.socket, POLLOUT, 0};
    {
        const std::lock_guard pending(connection.pending_mutex);
        CHANGERECORD& waiting = connection.changes;
        if (waiting == CHANGERECORD() && connection.messages.empty() && connection.log.empty()) return false;
        if (!sending.owns_lock() || ::poll(&writable, 1, 0) <= 0 || !(writable.revents & POLLOUT)) return true;
        if (!(waiting == CHANGERECORD())) {
            CHANGERECORD told{.mask = waiting.mask};
            told.jobs = takeSome(waiting.jobs, most_ids);
            for (const auto list : {&CHANGERECORD::print_queues, &CHANGERECORD::printer_status, &CHANGERECORD::items_added, &CHANGERECORD::items_changed,
                                    &CHANGERECORD::items_removed, &CHANGERECORD::items_renamed})
                told.*list = takeSome(waiting.*list, most_ids / 4);
            waiting.mask = 0;
            if (!(waiting == CHANGERECORD())) waiting.mask = told.mask;
            changes.items.push_back(PACKETITEM::make<TYPE_CHANGERECORD>(std::move(told)));
        }
        for (CLIENTMESSAGE& message : takeSome(connection.messages, most_messages)) messages.items.push_back(PACKETITEM::make<TYPE_CLIENTMESSAGE>(std::move(message)));
        for (LOGMESSAGE& message : takeSome(connection.log, most_messages)) messages.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>(std::move(message)));
    }
    for (KXPACKET* const packet : {&changes, &messages}) {
        if (packet->items.empty()) continue;
        packet->request_id = connection.next_push;
        connection.next_push += 2;
        if (KXWritePacket(connection.socket, *packet, abort) != 0) {
            ::shutdown(connection.socket, SHUT_RDWR);  // its own task sees that and ends
            return false;
        }
    }
    const std::lock_guard pending(connection.pending_mutex);
    return !(connection.changes == CHANGERECORD()) || !connection.messages.empty() || !connection.log.empty();
}

}  // namespace

QUIETCHANGES::QUIETCHANGES() { ++quiet; }
QUIETCHANGES::~QUIETCHANGES() { --quiet; }

void CmdPortBroadcastThread(ABORTFLAG& abort)
{
    CMDPORTINFO& info = cmdportinfo();
    bool left = false;                     // a client could not be told everything
    while (abort == 0) {
        {
            std::unique_lock lock(info.wake_mutex);
            const auto due = [&] { return info.wake || abort != 0; };
            if (left) info.wake_condition.wait_for(lock, 200ms, due);
            else info.wake_condition.wait(lock, due);
            info.wake = false;
        }
        // Changes come in swarms: wait for the rest of one.
        for (int waits = 0; waits < 3; ++waits) {
            if (KX_sleepCancelAllowed(50ms, &abort)) return;
            const std::lock_guard lock(info.wake_mutex);
            if (!std::exchange(info.wake, false)) break;
        }
        std::vector<std::shared_ptr<CMDCONNECTION>> connections;
        {
            const std::shared_lock lock(info.lock);
            connections.assign(info.connections.begin(), info.connections.end());
        }
        left = false;
        for (const auto& connection : connections) left = pushTo(*connection, abort) || left;
        if (KX_sleepCancelAllowed(std::chrono::seconds(std::max(0, cmdport_broadcast_pacing_secs.load())), &abort)) return;
    }
}

void CmdPortCleanup(const std::shared_ptr<CMDCONNECTION>& connection)
{
    {
        CMDPORTINFO& info = cmdportinfo();
        const std::unique_lock lock(info.lock);
        info.connections.remove(connection);
        info.detached.remove(connection);
    }
    const std::lock_guard sending(connection->send_mutex);
    KX_closesocket(connection->socket);
}

void CmdBroadcastChange(std::uint64_t mask)
{
    if (server_shutting_down) return;
    performServerSideBroadcastProcessing(mask);
    tellClients([mask](CMDCONNECTION& to) {
        const bool more = (to.changes.mask | mask) != to.changes.mask;
        to.changes.mask |= mask;
        return more;
    });
}

void CmdBroadcastKXJobChanged(unsigned job, const OWNERSHIP* owner, unsigned flags)
{
    if (job == 0 || server_shutting_down) return;
    if (owner) return tellJob(job, *owner, true, flags);
    const auto queued = KXJobFindByJobIDReadonly(job);
    tellJob(job, queued ? queued->ownership : std::nullopt, queued != nullptr, flags);
}

void CmdBroadcastJobsChanged(const std::vector<unsigned>& jobs)
{
    for (const unsigned id : jobs) {
        const auto job = KXJobFindByJobIDReadonly(id);
        tellJob(id, job ? job->ownership : std::nullopt, job != nullptr, job ? job->flags : 0);
    }
}

void CmdBroadcastQueueChanged(KXQUEUE, int printer_id)
{
    tellClients([&](CMDCONNECTION& to) {
        to.changes.mask |= KXLP_CHANGE_QUEUES;
        addOnce(to.changes.print_queues, printer_id);
        return true;
    });
}

void CmdBroadcastPrinterStatusChanged(int printer_id)
{
    tellClients([&](CMDCONNECTION& to) {
        to.changes.mask |= KXLP_CHANGE_PRINTER_STATUS;
        addOnce(to.changes.printer_status, printer_id);
        return true;
    });
}

void CmdBroadcastDBItemAdded(int id, unsigned storage_class) { itemChanged(id, storage_class, ITEM_ADDED, &CHANGERECORD::items_added); }
void CmdBroadcastDBItemChanged(int id, unsigned storage_class) { itemChanged(id, storage_class, ITEM_CHANGED, &CHANGERECORD::items_changed); }
void CmdBroadcastDBItemRemoved(int id, unsigned storage_class) { itemChanged(id, storage_class, ITEM_REMOVED, &CHANGERECORD::items_removed); }
void CmdBroadcastDBItemRenamed(int id, unsigned storage_class) { itemChanged(id, storage_class, ITEM_RENAMED, &CHANGERECORD::items_renamed); }

void CmdPortSendMessage(int connection, const std::string& text)
{
    if (server_shutting_down) return;
    const std::shared_ptr<CMDCONNECTION> to = findConnection(connection);
    if (!to) return;
    {
        const std::lock_guard pending(to->pending_mutex);
        to->messages.push_back({connection, text});
    }
    wakeBroadcasts();
}

std::string CmdPortGetAndAllocateOriginatorString(int connection, const std::string& message)
{
    const std::shared_ptr<CMDCONNECTION> from = findConnection(connection);
    if (!from) return message;
    const std::shared_lock lock(cmdportinfo().lock);
    const std::string &user = from->client.username, &host = from->client.hostname;
    const std::string origin = user + (!user.empty() && !host.empty() ? " on " : "") + host;
    return origin.empty() ? message : origin + ": " + message;
}
