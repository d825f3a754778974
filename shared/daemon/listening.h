#pragma once
// How every port of a daemon is served: each connection by a task of its own.

#include "kxlib/net/connection.h"
#include "kxlib/threads/pool.h"

#include <functional>
#include <memory>

constexpr int listening_backlog = 1024;  // a crowd that connects at once waits its turn and needn't try again

// After so long a client that has nothing to say is dropped. Tests shorten it before anything listens.
inline std::chrono::milliseconds idle_client_time = std::chrono::seconds(60);

using CONNECTIONBODY = std::function<void(const std::shared_ptr<KXCONNECTION>& connection, const ABORTFLAG& abort)>;

// The task that accepts connections and keeps the port open. Aborting it leaves the connections alone, and those that
// have arrived by then are still served. Empty: no thread is to be had.
std::optional<KXTASK> serveConnections(std::shared_ptr<KXLISTENER> listener, KXPORTUSE use, CONNECTIONBODY serve);
