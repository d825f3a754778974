#pragma once
// All that a busy shop does to its server at once: documents and images from clients and a raw port, nesting,
// cancelling, changing set-ups and settings, following the log, status pages, discovery, clients that come and go, and
// some that stop half-way. It needs the items that the system comes with, and ends by itself when the server is gone.

#include "kxlib/items/keys.h"

#include <atomic>
#include <filesystem>
#include <functional>
#include <thread>
#include <vector>

class SERVERCONNECTION;

class CLIENTLOAD {
public:
    // port: the first of the server's ten; its web server has the sixth. The documents are written into `folder`.
    CLIENTLOAD(unsigned port, const std::filesystem::path& folder);
    ~CLIENTLOAD();

    unsigned printed() const { return printed_; }  // jobs that were seen delivered since the load began

private:
    void prepare();
    void repeat(int pause, std::function<void(SERVERCONNECTION&, unsigned turn)> step);  // pause: milliseconds
    void submit(SERVERCONNECTION& client, unsigned turn);
    void steer(SERVERCONNECTION& client, unsigned turn);
    void edit(SERVERCONNECTION& client, unsigned turn);
    void visit(unsigned turn);
    void stall();

    const unsigned port_;
    const std::filesystem::path folder_;
    std::vector<DBASEFILEINFO> pagesetups_;
    std::vector<int> stalled_;  // sockets
    std::atomic<bool> ending_ = false;
    std::atomic<unsigned> printed_ = 0;
    std::vector<std::thread> threads_;
};
