#pragma once
// The calls that a job makes on its master. Each holds the connection until its answer is there. What fails is logged here.

#include "kxlib/items/job.h"
#include "shared/daemon/rpc_service.h"

#include <initializer_list>
#include <optional>
#include <string>

class MASTER {
public:
    explicit MASTER(KXRPC& connection) : connection_(connection) {}
    bool reachable() const { return connection_.alive(); }
    const std::string& address() const { return connection_.peer().address; }

    std::optional<std::string> path(unsigned selector);                    // RPCPATH_
    std::optional<PACKETITEM> item(unsigned type, KXKEY_ELEMENT key, std::string& name);
    int getFile(const std::string& path, const std::string& to);
    std::string putFile(const std::string& path);      // its path there; empty: it didn't arrive
    int tell(unsigned procedure, std::initializer_list<unsigned> words = {});
    int tell(unsigned procedure, const KXJOB& job);

private:
    template <class Write, class Read> int call(unsigned procedure, Write write, Read read);
    KXRPC& connection_;
};
