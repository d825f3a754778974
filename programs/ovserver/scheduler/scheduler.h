#pragma once
// Decides where the next job of the image, render or asset queue runs: on this machine or on a render node. A job is
// taken only when a slot for it is free somewhere.

#include "kxlib/items/job.h"
#include "programs/ovserver/cluster/cluster.h"

#include <functional>
#include <list>
#include <memory>
#include <mutex>

int KXInitialiseJobScheduler();        // always 0
int KXScheduleNextJob(KXQUEUE queue);  // 1: it took a job (placed, moved on or failed it); 0: no slot or no job

// For the cluster master. The slots of one kind, on every machine, belong to that kind's lock; the list to all locks,
// taken in the order image, render, asset. No call of the network under a lock.
extern CLUSTERNODE local_server;
extern std::list<std::shared_ptr<CLUSTERNODE>> slave_list;  // fastest first
std::mutex& jobschedulerLock(KXQUEUE queue);
class ALLSCHEDULERLOCKS {
    const std::lock_guard<std::mutex> image_{jobschedulerLock(QUEUE_IMAGE)};
    const std::lock_guard<std::mutex> render_{jobschedulerLock(QUEUE_RENDER)};
    const std::lock_guard<std::mutex> asset_{jobschedulerLock(QUEUE_ASSET)};
};
void setLocalLimits(const SYSTEMSETTINGS& settings);  // under all locks
// False: it waits until a node is back, or the settings allow it here. The node `other_than` doesn't count.
bool hasMachineFor(const KXJOB& job, const CLUSTERNODE* other_than = nullptr);
// A node has failed or lost a job, which another machine does next: this one, or another node when this machine takes
// no such jobs. Only when there is none does the job go to the same node again.
enum class OTHERS { CAN_TRY, ARE_NONE, HAVE_TRIED };
OTHERS tryJobElsewhere(const CLUSTERNODE& node, const KXJOB& job);
void forgetFirstTry(KXQUEUE queue, unsigned job_id);                        // it was done, or has ended otherwise
void removeJobFromNode(CLUSTERNODE& node, KXQUEUE queue, unsigned job_id);  // frees its slot and takes the next job

struct CLUSTERCALLS {  // set before the first node is listed
    // false: it doesn't take the job
    std::function<bool(const std::shared_ptr<CLUSTERNODE>& node, const KXJOB& job, ABORTFLAG& abort)> submit;
    std::function<std::string(const KXJOB& job)> code_of;  // digestOfCode() of what it needs
};
extern CLUSTERCALLS cluster_calls;
