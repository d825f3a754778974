#pragma once
// The connected clients. No send runs under the list's lock; a client's own lock is taken inside it.

#include "kxlib/items/client.h"
#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

class KXRPC;

struct CMDCONNECTION {
    CONNECTEDCLIENT client;            // this and the next two: under the list's lock
    int uid = -1, gid = -1;            // -1 while nobody is logged in
    std::vector<KXRPC*> rpc_connections;
    int socket = -1;
    ABORTFLAG* abort = nullptr;        // of the task that serves it
    std::mutex send_mutex;             // one packet at a time on the socket
    unsigned next_push = 1;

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

struct LOGIN { bool connected = false; int uid = -1, gid = -1; };
LOGIN loginOfConnection(int id);
