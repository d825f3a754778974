#pragma once
// The calls that a job makes on its master. Each holds the connection until its answer is there. What fails is logged
// here.

#include "shared/daemon/job_needs.h"
#include "shared/daemon/rpc_service.h"

#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <string>

class MASTER {
public:
    explicit MASTER(KXRPC& connection) : connection_(connection) {}
    bool reachable() const { return connection_.alive(); }

    using COPIES = std::map<std::string, std::shared_ptr<const PACKETITEM>>;  // of one item, by digest
    struct ITEM {
        std::string name, digest;
        std::shared_ptr<const PACKETITEM> content;
    };
    std::optional<ITEM> item(const ITEMNAME& wanted, const COPIES& here);  // one that is here isn't sent

    std::optional<std::string> path(unsigned selector);              // RPCPATH_
    std::optional<std::string> fileDigest(const std::string& path);  // empty also when it has no such file
    std::vector<std::string> dataFiles(const std::string& path);     // that a page reads there
    int getFile(const std::string& path, const std::string& to);
    std::string putFile(const std::string& path);  // its path there; empty: it didn't arrive

    // 0; above 0: the master refuses; -1: the connection has ended.
    int tell(unsigned procedure, std::initializer_list<unsigned> words = {});
    int tell(unsigned procedure, const KXJOB& job);

private:
    template <class Write, class Read> int call(unsigned procedure, Write write, Read read);
    KXRPC& connection_;
};
