/*
 * Keeps the list of connected clients and answers who is logged in on each. A connection enters
 * through addConnection and leaves through CmdPortCleanup; in between, others find it by its id
 * and hold it through a shared pointer, so it outlives its removal for as long as they use it.
 * Logins are read and renewed under the list's lock.
 */
#include "programs/ovserver/clients/client_list.h"

#include "kxlib/net/rpc.h"
#include "libs/libovserver/server_lock.h"
#include "programs/ovserver/security.h"
#include "shared/daemon/daemon.h"

#include <ctime>

CMDPORTINFO& cmdportinfo()
{
    // Never deleted, so threads that still run at the end of the process don't lose the list to a
    // static destructor.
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
    // Number and entry come under one lock, so ids are unique and the list stays in their order,
    // from 1 upwards.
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
    // Taken only after the list's lock is gone: a send in progress may hold this mutex, and
    // waiting for it must not block the whole list.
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

void renewLogin(CMDCONNECTION& connection)
{
    if (safemode && connection.client.username == owners_key_file) return;  // the installation's owner is no user
    // Users in a list that was written by hand may share a number, but not their groups.
    const std::optional<USERACCOUNT> by_name = GetUserWithName(connection.client.username),
                                     by_number = GetUserWithUID(connection.uid);
    // A number whose account still has the same group counts as a renamed user, who keeps his
    // login. With uid 5 and gid 2, a name that still has number 5 brings its present group;
    // failing that, account 5 in group 2 changes nothing, and otherwise both become -1.
    const bool was_renamed = by_number && by_number->gid == connection.gid;
    if (by_name && by_name->uid == connection.uid) connection.gid = by_name->gid;
    else if (!was_renamed) connection.uid = connection.gid = -1;
}

void renewLogins()
{
    CMDPORTINFO& info = cmdportinfo();
    const std::unique_lock lock(info.lock);
    for (const auto& connection : info.connections) renewLogin(*connection);
}

LOGIN loginOfConnection(int id)
{
    const std::shared_ptr<CMDCONNECTION> connection = findConnection(id);
    return connection ? lockedLoginOf(*connection) : LOGIN();
}

// Whoever holds the list's lock must call loginOf instead, since a thread may not lock a
// shared_mutex twice.
LOGIN lockedLoginOf(const CMDCONNECTION& connection)
{
    const std::shared_lock lock(cmdportinfo().lock);
    return loginOf(connection);
}

LOGIN loginOf(const CMDCONNECTION& connection) { return {true, connection.uid, connection.gid, connection.client.j4}; }
