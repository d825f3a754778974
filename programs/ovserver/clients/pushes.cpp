/*
 * Collects what each connected client must be told and sends it from a single thread. Callers on
 * other threads only add to a connection's records, under its pending mutex, and wake that thread.
 * It turns the records into packets in `unsent`, under the send mutex, and offers them to the
 * socket without waiting. Replies take the same send mutex, so packets don't mix, and a push that
 * finds it taken is made up after the reply. Item changes also set off the server's own reactions
 * here.
 */
#include "programs/ovserver/clients/pushes.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/net/commands.h"
#include "kxlib/net/connection.h"
#include "kxlib/net/packet.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <cerrno>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

// A count for each thread, not a flag, so that QUIETCHANGES objects can nest: when the inner one
// ends, 2 becomes 1 and the thread stays quiet.
thread_local int quiet = 0;

// Measured from `taken`, which moves on whenever the socket accepts bytes, so a slow client that
// still reads a little is kept.
constexpr auto longest_stall = 90s;

bool broadcasting() { return cmdportinfo().open && !server_shutting_down; }

// Keeps `ids` sorted, which the binary search relies on. Adding 5 to {3, 7} gives {3, 5, 7};
// adding 7 again changes nothing.
template <class Id> void addOnce(std::vector<Id>& ids, Id id)
{
    const auto place = std::lower_bound(ids.begin(), ids.end(), id);
    if (place == ids.end() || *place != id) ids.insert(place, id);
}

// Adds to what each client is still to be told that `concerns` says is concerned.
template <class Concerns, class Add> void tellClients(Concerns concerns, Add add)
{
    // Quiet is tested here and not in itemChanged, so that the server's reactions still run for a
    // quiet thread.
    if (!broadcasting() || quiet) return;
    CMDPORTINFO& info = cmdportinfo();
    bool told = false;
    {
        // Shared is enough: the list is only read, and each record has its own mutex. The order is
        // list lock first, then pending mutex.
        const std::shared_lock lock(info.lock);
        for (const auto& connection : info.connections) {
            if (!concerns(loginOf(*connection))) continue;
            const std::lock_guard pending(connection->pending_mutex);
            add(connection->changes);
            told = true;
        }
    }
    if (told) wakeBroadcasts();
}

template <class Concerns> void tellJob(unsigned id, Concerns concerns)
{
    tellClients(concerns, [id](CHANGERECORD& changes) {
        changes.mask |= KXLP_CHANGE_JOBS;
        addOnce(changes.jobs, id);
    });
}

// Of a job that is gone only the number is left to tell.
void tellQueuedJob(unsigned id)
{
    // Looked up once for all clients. When the job isn't found there is no owner to compare, so
    // admitted clients are told.
    const auto job = KXJobFindByJobIDReadonly(id);
    tellJob(id, [&](const LOGIN& client) {
        return job ? mayReadJob(client, job->ownership, job->flags) : isAdmitted(client);
    });
}

void tellItem(int id, unsigned storage_class, ITEMEVENT event, std::vector<int> CHANGERECORD::*list)
{
    // A removed item has no entry worth looking up. Without one, its class decides: admitted
    // clients are told, and the others only if the class is open.
    const std::optional<DBASEFILEINFO> info = event == ITEM_REMOVED ? std::nullopt : KXGetDBFINFO(id);
    const auto concerns = [&](const LOGIN& client) {
        return info ? mayReadItem(client, *info) : isAdmitted(client) || isOpenClass(storage_class);
    };
    tellClients(concerns, [&](CHANGERECORD& changes) {
        changes.mask |= changeBit(storage_class);
        addOnce(changes.*list, id);
    });
}

// The three steps belong together for a change that the server must act on. `list` picks the
// record's vector that matches the event.
void itemChanged(int id, unsigned storage_class, ITEMEVENT event, std::vector<int> CHANGERECORD::*list)
{
    if (id < 1 || !broadcasting()) return;
    tellItem(id, storage_class, event, list);
    reactToItem(id, storage_class, event);
    performServerSideBroadcastProcessing(changeBit(storage_class));
}

void tellPrinter(std::uint64_t bit, std::vector<int> CHANGERECORD::*list, int printer_id)
{
    tellClients(isAdmitted, [&](CHANGERECORD& changes) {
        changes.mask |= bit;
        addOnce(changes.*list, printer_id);
    });
}

// Gives the socket what it takes at once. False: the client is gone, or has taken nothing for too long. Under the send
// mutex.
bool flush(CMDCONNECTION& connection)
{
    std::string& unsent = connection.unsent;
    while (!unsent.empty()) {
        // MSG_DONTWAIT returns at once when the socket's buffer is full, and MSG_NOSIGNAL turns a
        // closed connection into an error instead of a signal that would end the process.
        const ssize_t size =
            ::send(connection.line->peer().socket, unsent.data(), unsent.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        const auto now = std::chrono::steady_clock::now();
        if (size >= 0) {
            // The socket may take a part: of 1000 bytes it accepts 600, the other 400 stay in
            // front, and the loop offers them again.
            unsent.erase(0, static_cast<std::size_t>(size));
            connection.taken = now;
        } else if (errno != EINTR) {
            // A full buffer is no failure until the time is up: 30 seconds after the last accepted
            // byte this gives true, after 90 false. Other errors give false at once; an
            // interrupted call is repeated.
            return errno == EAGAIN && now - connection.taken < longest_stall;
        }
    }
    return true;
}

// Needs the send mutex, for the numbering and for `unsent`. Numbers go up by two, so they stay odd
// or even as they began.
void addPush(CMDCONNECTION& connection, unsigned command, std::vector<PACKETITEM> items)
{
    const std::vector<unsigned char> bytes = KXPacketBytes({.request_id = connection.next_push,
                                                            .header_word = 2,
                                                            .command = command,
                                                            .items = std::move(items),
                                                            .file_size = {}});
    connection.next_push += 2;
    connection.unsent.append(bytes.begin(), bytes.end());
}

// Makes packets of what has gathered: of the log a part, so that a client that doesn't read holds no more than that.
// Under the send mutex.
void addPendingPushes(CMDCONNECTION& connection, const LOGIN& login)
{
    constexpr std::ptrdiff_t lines_at_once = 32;
    CHANGERECORD changes;
    std::vector<CLIENTMESSAGE> messages;
    std::vector<CMDCONNECTION::LOGLINE> log;
    {
        const std::lock_guard pending(connection.pending_mutex);
        // Swapping keeps the pending mutex only briefly; packets are built after it is released,
        // so threads that report changes hardly wait.
        std::swap(changes, connection.changes);
        messages.swap(connection.messages);
        if (!isAdmitted(login)) connection.log.clear();  // secure mode began during its session
        const auto end = connection.log.begin() + std::min(std::ssize(connection.log), lines_at_once);
        log.assign(connection.log.begin(), end);
        connection.log.erase(connection.log.begin(), end);
    }
    if (!(changes == CHANGERECORD()))
        addPush(connection, KXLP_PUSH_CHANGES, {PACKETITEM::make<TYPE_CHANGERECORD>(std::move(changes))});
    std::vector<PACKETITEM> items;
    for (CLIENTMESSAGE& message : messages) items.push_back(PACKETITEM::make<TYPE_CLIENTMESSAGE>(std::move(message)));
    for (const auto& [line, session] : log) {
        // A copy, because the session is set for this client alone and the line itself must stay
        // as it is.
        LOGMESSAGE message = *line;
        message.session = session;
        items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>(std::move(message)));
    }
    if (!items.empty()) addPush(connection, KXLP_PUSH_MESSAGES, std::move(items));
}

// TOLD makes the thread pause before its next round, STALLED makes it try again soon, and NOTHING
// asks for neither.
enum PUSHED { NOTHING, TOLD, STALLED };

PUSHED pushTo(CMDCONNECTION& connection)
{
    const LOGIN login = lockedLoginOf(connection);
    // Set before trying the mutex. If it were set after a failed try, a reply could end in
    // between, find no push due, and leave this one undone.
    connection.push_due = true;
    const std::unique_lock sending(connection.send_mutex, std::try_to_lock);
    if (!sending.owns_lock()) return STALLED;  // a reply is on its way, and the push follows it
    connection.push_due = false;
    if (!connection.line) return NOTHING;
    // Bytes left from an earlier round count as stalled even if they go out now, so a slow client
    // alone never causes the pause.
    PUSHED pushed = connection.unsent.empty() ? NOTHING : STALLED;
    for (;;) {
        // New packets are made only once the old ones have left. With 70 log lines waiting, a
        // reading client gets 32, 32 and 6 in one call.
        if (connection.unsent.empty()) {
            addPendingPushes(connection, login);
            if (connection.unsent.empty()) return pushed;
            // The stall clock starts with the new packets. Otherwise a client that had nothing to
            // receive for ten minutes would be dropped at its first full buffer.
            connection.taken = std::chrono::steady_clock::now();
            if (pushed == NOTHING) pushed = TOLD;
        }
        if (!flush(connection)) {
            connection.line->end();  // its own task sees that
            connection.unsent.clear();
            return NOTHING;
        }
        if (!connection.unsent.empty()) return STALLED;
    }
}

int sendReply(CMDCONNECTION& connection, KXPACKET reply, std::shared_ptr<const PACKETITEM> first,
              const ABORTFLAG& abort)
{
    const std::lock_guard sending(connection.send_mutex);
    std::string& unsent = connection.unsent;
    // A push may have been sent halfway. Its rest must go first, or the reply would land in the
    // middle of that packet.
    if (!unsent.empty()) {
        if (const int result = connection.line->send(unsent.data(), unsent.size(), abort)) return result;
        unsent.clear();
    }
    return KXWritePacket(*connection.line, std::move(reply), std::move(first), abort);
}

}  // namespace

// Only tells: going through itemChanged would set off the server's reactions again. It must be
// called after the thread's QUIETCHANGES has ended, or nobody hears of it.
void tellOfAddedItem(int id, unsigned storage_class)
{
    tellItem(id, storage_class, ITEM_ADDED, &CHANGERECORD::items_added);
}

QUIETCHANGES::QUIETCHANGES() { ++quiet; }
QUIETCHANGES::~QUIETCHANGES() { --quiet; }

void CmdPortBroadcastThread(ABORTFLAG& abort)
{
    CMDPORTINFO& info = cmdportinfo();
    bool stalled = false;  // a client could not be told everything
    while (!server_shutting_down) {
        // Nothing signals that a full socket has room again, so stalled clients are tried every
        // 200 ms. Otherwise the thread sleeps until it is woken.
        info.wake.wait(stalled ? 200ms : std::chrono::milliseconds::max());
        // Changes come in swarms: wait for the rest of one.
        for (int waits = 0; waits < 3; ++waits) {
            // A lone change waits 50 ms. While further wake-ups keep coming the wait is repeated,
            // up to 150 ms, so a steady stream can't hold back the push.
            if (KX_sleepCancelAllowed(50ms, &abort)) return;
            if (!info.wake.wait(0ms)) break;
        }
        std::vector<std::shared_ptr<CMDCONNECTION>> connections;
        {
            const std::shared_lock lock(info.lock);
            // The copied pointers keep the connections alive, so the list lock isn't held while
            // sending and clients can come and go.
            connections.assign(info.connections.begin(), info.connections.end());
        }
        bool told = false;
        stalled = false;
        for (const auto& connection : connections) {
            const PUSHED pushed = pushTo(*connection);
            told = told || pushed == TOLD;
            stalled = stalled || pushed == STALLED;
        }
        // Who waits for a slow client alone must not keep the others' first change.
        const std::chrono::seconds pacing(told ? std::max(0, cmdport_broadcast_pacing_secs.load()) : 0);
        // What changes during the pause gathers in the records and goes out together in the next
        // round. A setting of zero or less means no pause.
        if (KX_sleepCancelAllowed(pacing, &abort)) return;
    }
}

int CmdPortReply(CMDCONNECTION& connection, KXPACKET reply, std::shared_ptr<const PACKETITEM> first,
                 const ABORTFLAG& abort)
{
    const int result = sendReply(connection, std::move(reply), std::move(first), abort);
    // Makes up the push that found the send mutex taken by this reply. If the client can't take
    // all of it, the thread is woken to go on trying.
    if (result == 0 && connection.push_due && pushTo(connection) == STALLED) wakeBroadcasts();
    return result;
}

void CmdBroadcastChange(std::uint64_t mask)
{
    if (!broadcasting()) return;
    performServerSideBroadcastProcessing(mask);
    // Goes to every client without a check of rights, since the mask names no job or item.
    tellClients([](const LOGIN&) { return true; }, [mask](CHANGERECORD& changes) { changes.mask |= mask; });
}

void CmdBroadcastKXJobChanged(unsigned job, const OWNERSHIP* owner, unsigned flags)
{
    if (job == 0) return;
    if (!owner) return tellQueuedJob(job);
    // The owner comes from the caller, so the job isn't looked up and its reader rights can be
    // judged even when it is no longer there.
    const std::optional<OWNERSHIP> of(*owner);
    tellJob(job, [&](const LOGIN& client) { return mayReadJob(client, of, flags); });
}

void CmdBroadcastJobsChanged(const std::vector<unsigned>& jobs)
{
    for (const unsigned id : jobs) tellQueuedJob(id);
}

// The queue is left out of what clients are told; they learn only which printer has a changed one.
void CmdBroadcastQueueChanged(KXQUEUE, int printer_id)
{
    tellPrinter(KXLP_CHANGE_QUEUES, &CHANGERECORD::print_queues, printer_id);
}
void CmdBroadcastPrinterStatusChanged(int printer_id)
{
    tellPrinter(KXLP_CHANGE_PRINTER_STATUS, &CHANGERECORD::printer_status, printer_id);
}

// Each kind of event has its own list: an item that is added and then changed before the client is
// served appears in both.
void CmdBroadcastDBItemAdded(int id, unsigned storage_class)
{
    itemChanged(id, storage_class, ITEM_ADDED, &CHANGERECORD::items_added);
}
void CmdBroadcastDBItemChanged(int id, unsigned storage_class)
{
    itemChanged(id, storage_class, ITEM_CHANGED, &CHANGERECORD::items_changed);
}
void CmdBroadcastDBItemRemoved(int id, unsigned storage_class)
{
    itemChanged(id, storage_class, ITEM_REMOVED, &CHANGERECORD::items_removed);
}
void CmdBroadcastDBItemRenamed(int id, unsigned storage_class)
{
    itemChanged(id, storage_class, ITEM_RENAMED, &CHANGERECORD::items_renamed);
}

void CmdPortSendMessage(int connection, const std::string& text)
{
    if (!broadcasting()) return;
    const std::shared_ptr<CMDCONNECTION> to = findConnection(connection);
    if (!to) return;
    {
        const std::lock_guard pending(to->pending_mutex);
        // Unlike ids, messages aren't merged: the same text sent twice arrives twice. Quiet
        // threads can send them too.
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
    // User "anna" on host "desk" with the message "hello" gives "anna on desk: hello". If one name
    // is missing, " on " goes too; without both, the message stands alone.
    const std::string origin = user + (!user.empty() && !host.empty() ? " on " : "") + host;
    return origin + (!origin.empty() && !message.empty() ? ": " : "") + message;
}

// An empty result can mean an unknown connection or one without a user name.
std::string userOfConnection(int id)
{
    const std::shared_ptr<CMDCONNECTION> connection = findConnection(id);
    if (!connection) return {};
    const std::shared_lock lock(cmdportinfo().lock);
    return connection->client.username;
}
