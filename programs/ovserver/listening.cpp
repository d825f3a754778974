/*
 * An accept loop hands each admitted connection to a pool task of its own, and two helpers decide
 * how a connection ends. The accept task owns the listener, so the port stays open for as long as
 * that task lives. A serving task holds the socket and its admitted place together, and both go
 * when its closure does, also where no thread could be had for it.
 */
#include "programs/ovserver/listening.h"

#include "kxlib/net/budget.h"
#include "shared/render/job/process.h"

#include <sys/socket.h>

namespace {

struct CONNECTION {
    explicit CONNECTION(KXPEER accepted) : peer(std::move(accepted)) {}
    CONNECTION(const CONNECTION&) = delete;
    ~CONNECTION() { KX_closesocket(peer.socket); }
    KXPEER peer;
};

// False: none came in the time.
bool serveNext(KXLISTENER& listener, const CONNECTIONBODY& serve, std::chrono::milliseconds atMost,
               const ABORTFLAG& abort)
{
    std::optional<KXPEER> peer = listener.accept(atMost, abort);
    if (!peer) return false;
    const auto place = admitConnection(*peer, listener.port());
    // True though nothing is served: one did arrive, so the loop over the backlog must go on to
    // the next.
    if (!place) return true;
    threadpoolExecute([serve, place, connection = std::make_shared<CONNECTION>(std::move(*peer))](ABORTFLAG& stop) {
        serve(connection->peer, stop);
    });
    return true;
}

}  // namespace

std::optional<KXTASK> serveConnections(std::shared_ptr<KXLISTENER> listener, CONNECTIONBODY serve)
{
    return threadpoolExecute([listener = std::move(listener), serve = std::move(serve)](ABORTFLAG& abort) {
        while (abort == 0) serveNext(*listener, serve, std::chrono::milliseconds::max(), abort);
        // A client that waits to be accepted may have sent its whole document already.
        for (int left = listening_backlog; left > 0 && serveNext(*listener, serve, {}, server_shutting_down); --left) {}
    });
}

void resetAtClose(const KXPEER& peer)
{
    // With a linger time of zero, close throws unsent bytes away and sends a reset.
    const linger reset{.l_onoff = 1, .l_linger = 0};
    ::setsockopt(peer.socket, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
}

void discardRest(const KXPEER& peer, const ABORTFLAG& abort)
{
    ::shutdown(peer.socket, SHUT_WR);
    // The deadline is what stops a client that never ceases to send.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    char rest[16384];
    while (std::chrono::steady_clock::now() < end &&
           KX_recv(peer.socket, rest, sizeof rest, std::chrono::milliseconds(100), &abort) >= 0) {}
}
