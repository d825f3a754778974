#pragma once
// The connected clients. No send runs under the list's lock; a client's own lock is taken inside it.

#include "kxlib/items/client.h"
#include "kxlib/items/job.h"
#include "kxlib/threads/abort.h"

#include <chrono>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <vector>

class KXCONNECTION;
class KXRPC;

struct LOGIN {  // who asks, as far as the server knows
    bool connected = false;
    int uid = -1, gid = -1;  // -1 while nobody is logged in
    bool j4 = false;
};

struct CMDCONNECTION {
    CONNECTEDCLIENT client;  // this and the next three: under the list's lock
    int uid = -1, gid = -1;
    std::vector<KXRPC*> rpc_connections;
    int attach_number = 0;  // what a tool must know to act for this client; 0: the client has asked for none

    std::mutex send_mutex;               // one packet at a time on the line; the next four too
    std::shared_ptr<KXCONNECTION> line;  // null: it has ended
    unsigned next_push = 1;
    std::string unsent;                           // the rest of a push that the socket hasn't taken yet
    std::chrono::steady_clock::time_point taken;  // when it last took something

    std::atomic<bool> push_due = false;  // who lets the send mutex go sees to it

    std::vector<LOGMESSAGE> last_reasons;         // of a refusal; this and the next: the connection's own thread
    std::optional<std::vector<int>> tried_items;  // those that go with the connection; none: no trial has begun

    std::mutex pending_mutex;  // what the client is still to be told
    CHANGERECORD changes;
    std::vector<CLIENTMESSAGE> messages;
    struct LOGLINE {
        std::shared_ptr<const LOGMESSAGE> message;  // one for all clients
        int session;
    };
    std::deque<LOGLINE> log;
};

struct CMDPORTINFO {
    std::shared_mutex lock;  // over the next two
    std::list<std::shared_ptr<CMDCONNECTION>> connections;
    int next_id = 1;
    std::atomic<bool> open = false;  // until then the start changes items, and nobody reacts or is told
    KXEVENT wake;                    // there is something to push
};
CMDPORTINFO& cmdportinfo();  // lives as long as the process

std::shared_ptr<CMDCONNECTION> addConnection(std::shared_ptr<KXCONNECTION> line);
// takes it off the list, ends its RPC connections, lets its line go
void CmdPortCleanup(const std::shared_ptr<CMDCONNECTION>& connection);
std::shared_ptr<CMDCONNECTION> findConnection(int id);  // or null
void wakeBroadcasts();

// Who is no user any more is logged out; the others get the rights that they have now.
void renewLogin(CMDCONNECTION& connection);  // the caller holds the list's lock
void renewLogins();                          // of all connections: the users have changed

LOGIN loginOfConnection(int id);
LOGIN lockedLoginOf(const CMDCONNECTION& connection);  // takes the list's lock
LOGIN loginOf(const CMDCONNECTION& connection);        // the caller holds the list's lock
