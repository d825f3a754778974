#include "programs/ovserver/clients/client_list.h"

CMDPORTINFO& cmdportinfo()
{
    static CMDPORTINFO* const info = new CMDPORTINFO;
    return *info;
}

std::shared_ptr<CMDCONNECTION> findConnection(int id)
{
    CMDPORTINFO& info = cmdportinfo();
    const std::shared_lock lock(info.lock);
    for (const auto* const list : {&info.connections, &info.detached})
        for (const auto& connection : *list)
            if (connection->client.id == id) return connection;
    return nullptr;
}

void wakeBroadcasts()
{
    CMDPORTINFO& info = cmdportinfo();
    {
        const std::lock_guard lock(info.wake_mutex);
        info.wake = true;
    }
    info.wake_condition.notify_one();
}

LOGIN loginOfConnection(int id)
{
    const std::shared_ptr<CMDCONNECTION> connection = findConnection(id);
    if (!connection) return {};
    const std::shared_lock lock(cmdportinfo().lock);
    return loginOf(*connection);
}

LOGIN loginOf(const CMDCONNECTION& connection)
{
    return {true, connection.uid, connection.gid, connection.client.j4};
}
