/*
 * Accepts connections in one pool task and hands each admitted one to a task of its own. The
 * accepting task holds the listener, so the port stays open until that task ends.
 */
#include "shared/daemon/listening.h"

#include "kxlib/net/machine.h"
#include "shared/render/job/process.h"

// False: none came in the time.
static bool serveNext(KXLISTENER& listener, KXPORTUSE use, const CONNECTIONBODY& serve,
                      std::chrono::milliseconds atMost, const ABORTFLAG& abort)
{
    std::optional<KXPEER> peer = listener.accept(atMost, abort);
    if (!peer) return false;
    const std::shared_ptr<KXCONNECTION> connection = KXCONNECTION::admit(std::move(*peer), listener.port(), use);
    // Without a thread nobody will answer this client, so its connection is reset when it closes.
    if (connection && !threadpoolExecute([serve, connection](ABORTFLAG& stop) { serve(connection, stop); }))
        connection->resetAtClose();
    // True even if the client was turned away, so the closing loop in serveConnections goes on to
    // the next one waiting.
    return true;
}

std::optional<KXTASK> serveConnections(std::shared_ptr<KXLISTENER> listener, KXPORTUSE use, CONNECTIONBODY serve)
{
    return threadpoolExecute([listener = std::move(listener), use, serve = std::move(serve)](ABORTFLAG& abort) {
        const KXSERVEDPORT port(listener->port());
        while (abort == 0) serveNext(*listener, use, serve, std::chrono::milliseconds::max(), abort);
        // A client that waits to be accepted may have sent its whole document already.
        for (int left = listening_backlog; left > 0 && serveNext(*listener, use, serve, {}, server_shutting_down);
             --left) {}
    });
}
