#include "programs/ovserver/clients/cmdport.h"

#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/clients/pushes.h"
#include "programs/ovserver/reactions.h"
#include "shared/daemon/discovery.h"
#include "shared/render/process.h"

#include <ctime>

namespace {

KXLISTENER listener;
std::optional<KXTASK> listening, broadcasting;

int answer(REQUEST& request)
{
    const bool wrong = request.packet.request_id == 0 || request.packet.items.empty();
    REPLY reply = wrong ? refused(KXLP_ERR_BAD_PACKET) : answerRequest(request);
    if (request.packet.file_size && KXReadPacketFile(request.connection->socket, *request.packet.file_size, nullptr, request.abort) != 0) return -1;
    return CmdPortReply(*request.connection, {request.packet.request_id, request.packet.header_word, reply.code, std::move(reply.items), {}}, request.abort);
}

void serveClient(KXPEER peer, ABORTFLAG& abort)
{
    const auto connection = std::make_shared<CMDCONNECTION>();
    connection->socket = peer.socket;
    connection->abort = &abort;
    connection->client = {.address = peer.address, .hostname = KXPeerHostName(peer), .port = static_cast<std::uint16_t>(peer.port), .connected = std::time(nullptr)};
    CMDPORTINFO& info = cmdportinfo();
    {
        const std::unique_lock lock(info.lock);
        connection->client.id = info.next_id++;
        info.connections.push_back(connection);
    }
    int result = 0;
    while (result == 0) {
        REQUEST request{.connection = connection, .packet = {}, .abort = abort};
        const bool unknown = secure_mode_enabled && loginOfConnection(connection->client.id).uid < 0;
        result = KXReadPacket(peer.socket, request.packet, unknown ? 64u << 10 : 64u << 20, abort);
        if (result == KX_FAILED) CmdPortReply(*connection, {.command = KXLP_REPLY_ERROR, .items = refused(KXLP_ERR_BAD_PACKET).items}, abort);
        if (result == 0) result = answer(request);
    }
    CmdPortCleanup(connection);
}

void CmdPortThread(ABORTFLAG& abort)
{
    while (abort == 0) {
        std::optional<KXPEER> peer = listener.accept(std::chrono::milliseconds::max(), abort);
        if (!peer) continue;
        if (!threadpoolExecute([peer = *peer](ABORTFLAG& ending) { serveClient(peer, ending); })) KX_closesocket(peer->socket);
    }
}

}  // namespace

int KXInitialiseCmdPorts()
{
    const unsigned port = KXGetVariables()->port;
    drawBroadcastId();                     // before the first login, which needs it
    if (listener.open(port, 1024) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot listen for clients on port %u", port);
        return -1;
    }
    if (!listener.ipv6()) KXLOG(LOG_LEVEL_WARNING, "warning: cannot allocate ipV6 socket");
    listening = threadpoolExecute(CmdPortThread);
    broadcasting = threadpoolExecute(CmdPortBroadcastThread);
    return listening && broadcasting ? 0 : -1;
}

int KXStartDiscovery()
{
    threadpoolExecute([](ABORTFLAG& abort) { BroadcastThread(KXGetVariables()->port, abort); });
    return 0;
}

void KXCloseClientPorts()
{
    for (std::optional<KXTASK>* const task : {&listening, &broadcasting})
        if (*task) {
            (*task)->abort();
            wakeBroadcasts();
            (*task)->join();
            task->reset();
        }
    listener.close();
    CMDPORTINFO& info = cmdportinfo();
    for (;;) {                             // a client's task takes itself off the list
        {
            const std::shared_lock lock(info.lock);
            if (info.connections.empty()) return;
            for (const auto& connection : info.connections) KXAbort(*connection->abort, -1);
        }
        KX_sleepCancelAllowed(std::chrono::milliseconds(2), nullptr);
    }
}
