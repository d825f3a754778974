#pragma once
// Render nodes and the jobs that they work on. Any thread may call.

#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "shared/render/job/slots.h"

#include <map>
#include <memory>
#include <optional>
#include <vector>

struct CLUSTERNODE {  // this server, or a render node
    PRODUCTINFO product;
    std::optional<PRODUCTINFO> answer;  // what the node last said of itself
    std::chrono::steady_clock::time_point last_answer{};
    SLAVESLOTS image, render, asset;
    bool online = false;
    // What the node lacks, by digestOfCode() of the jobs that need it. It gets no such job until it was offline or has
    // been started again.
    std::map<std::string, std::string> lacks;
    std::map<KXQUEUE, unsigned> failures;  // in a row
    std::string trouble;                   // why it gets no jobs, or refused or lost its last one, for people to read
};

unsigned clusterPortOf(const PRODUCTINFO& node);
const std::string& nodeNameOf(const PRODUCTINFO& node);  // its host when it has no name

std::vector<PRODUCTINFO> clusterNodes();  // as they are listed, each with its state

int KXStartCluster();  // a step of the start: the list of nodes, and the port that nodes and tools call

// Makes the list anew from the stored configuration, and asks all nodes. Jobs on nodes keep their slots. A node gets
// its first job when it has answered, and `force` has every node begin like that.
void KXFetchAndUpdateSlaveList(bool force);
void watchClusterNodes(const ABORTFLAG& abort);  // asks them now and then whether they are there

// Gives a job, whose slot on the node is taken, to that node. False: no thread can be had. All else happens in a task:
// the job is done there and moves on, or it is waiting again. `abort` is the flag with which it was taken.
bool SubmitJobToSlave(const std::shared_ptr<CLUSTERNODE>& node, const KXJOB& job, ABORTFLAG& abort);
