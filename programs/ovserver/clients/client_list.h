#pragma once
// The connected clients. No send runs under the list's lock; a client's own lock is taken inside it.

#include "kxlib/items/client.h"
#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <chrono>
#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

class KXRPC;

struct LOGIN {                         // who asks, as far as the server knows
    bool connected = false;
    int uid = -1, gid = -1;            // -1 while nobody is logged in
    bool j4 = false;
};

struct CMDCONNECTION {
    CONNECTEDCLIENT client;            // this and the next two: under the list's lock
    int uid = -1, gid = -1;
    std::vector<KXRPC*> rpc_connections;
    int socket = -1;
    ABORTFLAG* abort = nullptr;        // of the task that serves it

    std::mutex send_mutex;             // one packet at a time on the socket; the next three too
    unsigned next_push = 1;
    std::string unsent;                // the rest of a push that the socket hasn't taken yet
    std::chrono::steady_clock::time_point taken;       // when it last took something

    std::mutex pending_mutex;          // what the client is still to be told
    CHANGERECORD changes;
    std::vector<CLIENTMESSAGE> messages;
    std::vector<LOGMESSAGE> log;
};

struct CMDPORTINFO {
    std::shared_mutex lock;            // over the two lists
    std::list<std::shared_ptr<CMDCONNECTION>> connections, detached;
    int next_id = 1;
    std::mutex wake_mutex;
    std::condition_variable wake_condition;
    bool wake = false;
};
CMDPORTINFO& cmdportinfo();            // lives as long as the process

std::shared_ptr<CMDCONNECTION> findConnection(int id);   // or null
void wakeBroadcasts();

LOGIN loginOfConnection(int id);
LOGIN loginOf(const CMDCONNECTION& connection);          // the caller holds the list's lock
