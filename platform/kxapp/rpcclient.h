#pragma once
// A desktop program's connection to the daemon's RPC port. A failed call closes it.

#include "kxlib/items/client.h"
#include "kxlib/net/rpc.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class KXRPCclient {
public:
    // Takes 2 seconds at most, and does nothing while it is connected to the same place.
    bool connect(const std::string& host, std::uint16_t port);
    void disconnect() { channel_.reset(); }
    bool connected() const { return channel_ != nullptr; }
    // These two wait for 5 seconds at most. The result is empty on failure.
    std::optional<std::vector<CONNECTEDCLIENT>> clientlist();
    std::optional<double> speed();  // the daemon's speed figure
    // The line goes to the daemon's log, or to this program's when the daemon doesn't take it.
    void kxlogmessage(const std::string& module, const std::string& routine, int level, const std::string& text);

private:
    bool finishCall();

    std::string host_;
    std::uint16_t port_ = 0;
    std::unique_ptr<KXRPC> channel_;
};
