/*
 * Feeds the server's log to the clients that follow it. startLogSession registers a listener for
 * each session; it puts messages into the client's pending log, under pending_mutex, and wakes the
 * sender when that log was empty. Sessions are kept in one list under sessions_mutex and end
 * singly or with their connection, which takes their listeners away.
 */
#include "programs/ovserver/clients/log_sessions.h"

#include "kxlib/log/log.h"
#include "programs/ovserver/clients/client_list.h"
#include "shared/render/job/process.h"

#include <algorithm>

namespace {

// The listener is 0 from the moment the number is taken until the log has given out its own.
struct LOGSESSION {
    int connection, session, listener;
};
std::mutex sessions_mutex;  // never held while a listener is added or removed: both may wait for one that runs
std::vector<LOGSESSION> sessions;

constexpr std::size_t most_lines = 4000;      // for a client that reads too slowly: the oldest go
constexpr std::ptrdiff_t most_sessions = 16;  // of one client

// The listeners hear of a message one after the other and share its copy.
std::shared_ptr<const LOGMESSAGE> sharedCopyOf(const LOGMESSAGE& message)
{
    static std::mutex mutex;
    // Allocated and never freed, so messages logged while the program ends still find it.
    static std::shared_ptr<const LOGMESSAGE>& last = *new std::shared_ptr<const LOGMESSAGE>;
    const std::lock_guard lock(mutex);
    // Compared by content, as each listener may be handed the message at another address. Equal
    // messages in a row share one copy as well.
    if (!last || !(*last == message)) last = std::make_shared<const LOGMESSAGE>(message);
    return last;
}

void ServerPushLogMessage(CMDCONNECTION& to, const LOGMESSAGE& message, int session)
{
    if (server_shutting_down) return;
    bool first = false;
    {
        const std::lock_guard pending(to.pending_mutex);
        first = to.log.empty();
        // Drops a tenth at once, so that a full log isn't shifted for each new line: at 4000 lines
        // the oldest 400 go and 3601 remain after the push.
        if (to.log.size() >= most_lines) to.log.erase(to.log.begin(), to.log.begin() + most_lines / 10);
        to.log.push_back({sharedCopyOf(message), session});
    }
    if (first) wakeBroadcasts();  // one wake-up does for all lines until they are sent
}

// Takes the matching sessions out of the list under the lock and removes their listeners after
// letting go of it. Partitioning may change the order of the list, which nothing here relies on.
// Gives -1 when none matched.
template <class Ended> int endSessions(Ended ended)
{
    std::vector<LOGSESSION> gone;
    {
        const std::lock_guard lock(sessions_mutex);
        const auto rest =
            std::partition(sessions.begin(), sessions.end(), [&](const LOGSESSION& s) { return !ended(s); });
        gone.assign(rest, sessions.end());
        sessions.erase(rest, sessions.end());
    }
    for (const LOGSESSION& session : gone) LogErrorRemoveClient(session.listener);
    return gone.empty() ? -1 : 0;
}

}  // namespace

int startLogSession(int connection, int session)
{
    const std::shared_ptr<CMDCONNECTION> client = findConnection(connection);
    if (!client) return -1;
    {
        const std::lock_guard lock(sessions_mutex);
        // The number is looked for among the sessions of all clients, so two of them can't use the
        // same one at a time.
        if (std::ranges::find(sessions, session, &LOGSESSION::session) != sessions.end() ||
            std::ranges::count(sessions, connection, &LOGSESSION::connection) >= most_sessions)
            return -1;
        // Entered before the listener exists, so the number is taken and counted while the lock is
        // released for adding it.
        sessions.push_back({connection, session, 0});
    }
    const int listener = LogErrorAddClient(
        [client, session](const LOGMESSAGE& message) { ServerPushLogMessage(*client, message, session); });
    const std::lock_guard lock(sessions_mutex);
    std::ranges::find(sessions, session, &LOGSESSION::session)->listener = listener;
    return 0;
}

int endLogSession(int connection, int session)
{
    // Both numbers have to match, which keeps a client from ending the session of another.
    return endSessions([=](const LOGSESSION& s) { return s.connection == connection && s.session == session; });
}

void endLogSessions(int connection)
{
    endSessions([=](const LOGSESSION& s) { return s.connection == connection; });
}
