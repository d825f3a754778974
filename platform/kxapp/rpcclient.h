#pragma once
// A desktop program's connection to the daemon's RPC port. A failed call closes it.

#include "kxlib/items/client.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

class KXRPCclient {  // GUI thread only
public:
    bool connect(const std::string& host, std::uint16_t port);  // 2 s at most
    void disconnect();
    bool connected() const;
    std::optional<std::vector<CONNECTEDCLIENT>> clientlist();  // 5 s at most; nothing on failure
    void kxlogmessage(const std::string& module, const std::string& routine, int level, const std::string& text);
};
