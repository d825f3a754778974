/*
 * Opens the port for clients and runs the conversation with each of them. KXInitialiseCmdPorts
 * comes first and starts the thread for broadcasts; KXServeClients later begins to serve
 * connections. Each one stays in serveClient, which handles one request after the other until a
 * result other than 0 or an abort ends it, and then its session cleans up.
 */
#include "programs/ovserver/clients/cmdport.h"

#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/clients/log_sessions.h"
#include "programs/ovserver/clients/pushes.h"
#include "programs/ovserver/polling/polling.h"
#include "programs/ovserver/reactions.h"
#include "shared/daemon/discovery.h"
#include "shared/daemon/listening.h"

#include <cerrno>
#include <cstring>

namespace {

const auto listener = std::make_shared<KXLISTENER>();

// Bytes of a request without its document.
constexpr std::uint64_t largest_request = 64u << 20, largest_before_login = 64u << 10;

// Negative: the connection ends.
int serveRequest(const std::shared_ptr<CMDCONNECTION>& connection, KXCONNECTION& line, const ABORTFLAG& abort)
{
    line.letGo();
    REQUEST request{.connection = connection, .packet = {}, .abort = abort, .line = line};
    KXPACKET& packet = request.packet;
    // In secure mode a client without a login (uid below 0) may send 64 << 10 = 65536 bytes,
    // otherwise 64 << 20 = 67108864.
    const std::uint64_t limit =
        secure_mode_enabled && lockedLoginOf(*connection).uid < 0 ? largest_before_login : largest_request;
    const auto send = [&](REPLY reply) {
        // Frees the request's items before the reply goes out; the request id and header word
        // stay, as the reply repeats them.
        packet.items.clear();
        return CmdPortReply(*connection,
                            {packet.request_id, packet.header_word, reply.code, std::move(reply.items), {}},
                            std::move(reply.stored), abort);
    };
    if (const int result = KXReadPacket(line, packet, limit, abort)) {
        // Only this failure is answered; any other result ends the connection without a word.
        if (result == KX_FAILED) send(refused(KXLP_ERR_BAD_PACKET));
        return result;
    }
    REPLY reply =
        packet.request_id == 0 || packet.items.empty() ? refused(KXLP_ERR_BAD_PACKET) : answerRequest(request);
    if (request.broken) return -1;
    // nobody took it
    if (packet.file_size && KXReadPacketFile(line, *packet.file_size, nullptr, abort) != 0) return -1;
    // By now a document that no handler took has been read off the line, so the next request
    // starts at the beginning of a packet.
    return send(std::move(reply));
}

void serveClient(const std::shared_ptr<KXCONNECTION>& line, const ABORTFLAG& abort)
{
    const struct SESSION {
        const std::shared_ptr<CMDCONNECTION> connection;
        ~SESSION()
        {
            // Runs however serveClient is left. CmdPortCleanup comes last, because until then the
            // connection can still be found by its id.
            removeTriedItems(*connection);
            releasePollingLocks(connection->client.id);
            endLogSessions(connection->client.id);
            CmdPortCleanup(connection);
        }
    } session{addConnection(line)};
    while (abort == 0 && serveRequest(session.connection, *line, abort) == 0) {}
}

}  // namespace

int KXInitialiseCmdPorts()
{
    const unsigned port = KXGetVariables()->port;
    if (listener->open(port, listening_backlog) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot listen for clients on port %u: %s. The line \"port\" in etc/kx.conf changes it",
              port, std::strerror(errno));
        return -1;
    }
    if (listener->lacksIpv6()) KXLOG(LOG_LEVEL_WARNING, "warning: cannot allocate ipV6 socket");
    // Set before the thread starts, so the broadcasts never run with the port marked as closed.
    cmdportinfo().open = true;
    return threadpoolExecute(CmdPortBroadcastThread) ? 0 : -1;
}

int KXServeClients()
{
    drawBroadcastId();  // before the first login, which needs it
    const auto discovery = [](ABORTFLAG& abort) { BroadcastThread(KXGetVariables()->port, abort); };
    // Discovery starts only if serving has begun; a failure of either gives -1.
    return serveConnections(listener, KXPORTUSE::SERVICES, serveClient) && threadpoolExecute(discovery) ? 0 : -1;
}

void KXCloseClientPorts() { listener->close(); }
