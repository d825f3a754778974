#pragma once
// What the raw ports, the IPP service and the web server share: each connection is served by a task of its own.

#include "kxlib/net/socket.h"
#include "kxlib/threads/pool.h"

#include <functional>
#include <memory>

constexpr int listening_backlog = 1024;  // a crowd that connects at once waits its turn and needn't try again

// After so long a client that has nothing to say is dropped. Tests shorten it before anything listens.
inline std::chrono::milliseconds idle_client_time = std::chrono::seconds(60);

// the socket is closed after it
using CONNECTIONBODY = std::function<void(const KXPEER& peer, const ABORTFLAG& abort)>;

// The task that accepts connections and keeps the port open. Aborting it leaves the connections alone, and those that
// have arrived by then are still served. Empty: no thread is to be had.
std::optional<KXTASK> serveConnections(std::shared_ptr<KXLISTENER> listener, CONNECTIONBODY serve);

// The connection ends with a reset, so that a sender doesn't take its document for delivered.
void resetAtClose(const KXPEER& peer);

// After a last answer. A socket that is closed with bytes unread is reset, and the client may lose that answer; so what
// it still sends is read and thrown away, for two seconds at most.
void discardRest(const KXPEER& peer, const ABORTFLAG& abort);
