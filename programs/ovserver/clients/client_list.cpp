#include "programs/ovserver/clients/client_list.h"

#include "kxlib/items/user.h"
#include "kxlib/net/rpc.h"
#include "kxlib/store/store.h"
#include "shared/daemon/daemon.h"

#include <algorithm>
#include <ctime>

CMDPORTINFO& cmdportinfo()
{
    static CMDPORTINFO* const info = new CMDPORTINFO;
    return *info;
}

std::shared_ptr<CMDCONNECTION> addConnection(std::shared_ptr<KXCONNECTION> line)
{
    const auto connection = std::make_shared<CMDCONNECTION>();
    const KXPEER& peer = line->peer();
    connection->client = {.address = peer.address,
                          .hostname = KXPeerHostName(peer),
                          .port = static_cast<std::uint16_t>(peer.port),
                          .connected = std::time(nullptr)};
    connection->line = std::move(line);
    CMDPORTINFO& info = cmdportinfo();
    const std::unique_lock lock(info.lock);
    connection->client.id = info.next_id++;
    info.connections.push_back(connection);
    return connection;
}

void CmdPortCleanup(const std::shared_ptr<CMDCONNECTION>& connection)
{
    {
        CMDPORTINFO& info = cmdportinfo();
        const std::unique_lock lock(info.lock);
        info.connections.remove(connection);
        for (KXRPC* const rpc : connection->rpc_connections) rpc->Abort();
    }
    const std::lock_guard sending(connection->send_mutex);
    connection->line.reset();
}

std::shared_ptr<CMDCONNECTION> findConnection(int id)
{
    CMDPORTINFO& info = cmdportinfo();
    const std::shared_lock lock(info.lock);
    for (const auto& connection : info.connections)
        if (connection->client.id == id) return connection;
    return nullptr;
}

void wakeBroadcasts() { cmdportinfo().wake.post(); }

void renewLogins()
{
    if (safemode) return;  // the installation's owner, who is no user, may be logged in
    const int id = KXGetFirstDBFileId(TYPE_USERACCOUNT);
    const auto users = KXGetDBFileUsingId<TYPE_USERACCOUNT>(id).value_or(std::vector<USERACCOUNT>());
    CMDPORTINFO& info = cmdportinfo();
    const std::unique_lock lock(info.lock);
    for (const auto& connection : info.connections) {
        const auto user = std::ranges::find(users, connection->uid, &USERACCOUNT::uid);
        if (user != users.end()) connection->gid = user->gid;
        else connection->uid = connection->gid = -1;
    }
}

LOGIN loginOfConnection(int id)
{
    const std::shared_ptr<CMDCONNECTION> connection = findConnection(id);
    return connection ? lockedLoginOf(*connection) : LOGIN();
}

LOGIN lockedLoginOf(const CMDCONNECTION& connection)
{
    const std::shared_lock lock(cmdportinfo().lock);
    return loginOf(connection);
}

LOGIN loginOf(const CMDCONNECTION& connection) { return {true, connection.uid, connection.gid, connection.client.j4}; }
