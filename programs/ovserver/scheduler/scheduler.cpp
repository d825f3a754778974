#include "programs/ovserver/scheduler/scheduler.h"

#include "kxlib/log/step.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/machine.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/system/machine.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/queues/failed_job.h"
#include "shared/render/steps/image_job.h"
#include "shared/render/job/job_step.h"
#include "shared/render/job/process.h"
#include "shared/render/steps/render_job.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <optional>
#include <string>
#include <unistd.h>

CLUSTERNODE local_server;
std::list<std::shared_ptr<CLUSTERNODE>> slave_list;
CLUSTERCALLS cluster_calls;

namespace {

struct JOBKIND {
    KXQUEUE queue;
    unsigned node_flag;
    SLAVESLOTS CLUSTERNODE::*slots;
    void (*cleanup)(KXJOB& job);  // what an earlier run left
    int (*run)(KXJOB& job, JOBSLOT& slot, KXSTEPLOG& log);
    const char* failure;
    std::mutex lock = {};
    std::map<unsigned, const CLUSTERNODE*> tried_on = {};  // jobs that a node has failed or lost
};
JOBKIND kinds[] = {
    {QUEUE_IMAGE, NODE_IMAGE, &CLUSTERNODE::image, cleanupImageJobPages, ImageJob, "Job %s failed to image"},
    {QUEUE_RENDER, NODE_RENDER, &CLUSTERNODE::render, cleanupRenderJobPages,
     [](KXJOB& job, JOBSLOT& slot, KXSTEPLOG& log) {
         const int result = RenderJob(job, slot.abort_flag, log);
         tellIfItWaitsForMedia(job.id);
         return result;
     },
     "Job %s failed to render"},
    {QUEUE_ASSET, NODE_ASSET, &CLUSTERNODE::asset, cleanupImageJobPages, ImageJob, "Job %s failed to generate asset"},
};

JOBKIND* kindOf(KXQUEUE queue)
{
    const auto kind =
        std::find_if(std::begin(kinds), std::end(kinds), [queue](const JOBKIND& k) { return k.queue == queue; });
    return kind == std::end(kinds) ? nullptr : kind;
}

// The machine that has sent the job, or the hot folder where its document was found.
std::string senderOf(const KXJOB& job) { return job.sender.empty() ? job.source : KXSenderOf(job.sender); }

bool machineHasMemoryFor(std::size_t drawings)
{
    constexpr std::size_t most_drawings_take = 1 << 20;  // kilobytes
    std::ifstream status("/proc/meminfo");
    for (std::string name, rest; status >> name; std::getline(status, rest))
        if (std::size_t available = 0; name == "MemAvailable:")
            return status >> available && available >= drawings * most_drawings_take;
    return false;
}

// Huge pages take much of it.
bool serverIsLarge()
{
    constexpr long large = 192 << 20;  // bytes
    long all = 0, resident = 0;        // pages of memory
    std::ifstream("/proc/self/statm") >> all >> resident;
    return resident * ::sysconf(_SC_PAGESIZE) > large;
}

// The next three: under the kind's lock.

// A page that has been in work for long on this machine lets one more begin: a few bad or huge ones must not hold up
// all. For a sender who has nothing in work here, a second is long, and half of the slots are for such senders alone,
// half of these for networks that have nothing either. No sender: the job may be anybody's.
bool mayBeginOneMore(const JOBKIND& kind, const CLUSTERNODE& node, const std::optional<std::string>& sender)
{
    using namespace std::chrono_literals;
    const SLAVESLOTS& table = node.*kind.slots;
    if (table.one_at_a_time) return table.running == 0;
    if (table.running < table.limit) return true;
    if (kind.queue == QUEUE_ASSET || &node != &local_server) return false;
    const auto jobsInWork = [&](const auto& such) {
        return std::size_t(
            std::ranges::count_if(table.slots, [&](const JOBSLOT& slot) { return slot.job_id != 0 && such(slot); }));
    };
    const auto now = std::chrono::steady_clock::now();
    const auto isAtWorkFor = [&](std::string (*group)(const std::string& address)) {
        return sender && jobsInWork([&](const JOBSLOT& slot) { return group(slot.sender) == group(*sender); }) > 0;
    };
    const bool is_first = !isAtWorkFor(KXSenderOf);
    const auto slow = jobsInWork([&](const JOBSLOT& slot) { return now - slot.begun > (is_first ? 1s : 60s); });
    const std::size_t all = table.slots.size(), most = !is_first                  ? all / 2
                                                       : isAtWorkFor(KXNetworkOf) ? all * 3 / 4
                                                                                  : all;
    // What a page takes of the memory shows after some seconds.
    const auto fresh = jobsInWork([&](const JOBSLOT& slot) { return now - slot.begun < 10s; });
    if (table.running >= std::min(most, table.limit + slow) || !machineHasMemoryFor(fresh + 1)) return false;
    return is_first || (fresh == 0 && !serverIsLarge());
}

// Whether it does such jobs at all, now or when it has less to do.
bool takesJobs(const JOBKIND& kind, const CLUSTERNODE& node)
{
    const unsigned wanted = NODE_ENABLED | kind.node_flag;
    return node.online && (node.product.node_flags & wanted) == wanted && (node.*kind.slots).limit > 0;
}

bool hasFreeSlot(const JOBKIND& kind, const CLUSTERNODE& node, const std::optional<std::string>& sender)
{
    return takesJobs(kind, node) && std::chrono::steady_clock::now() >= (node.*kind.slots).closed_until &&
           mayBeginOneMore(kind, node, sender);
}

JOBSLOT* appendJobToNode(const JOBKIND& kind, CLUSTERNODE& node, const KXJOB& job)
{
    SLAVESLOTS& table = node.*kind.slots;
    const auto slot =
        std::find_if(table.slots.begin(), table.slots.end(), [](const JOBSLOT& s) { return s.job_id == 0; });
    std::string sender = senderOf(job);
    if (!hasFreeSlot(kind, node, sender) || slot == table.slots.end()) return nullptr;
    slot->job_id = job.id;
    slot->sender = std::move(sender);
    slot->abort_flag = 0;
    slot->begun = std::chrono::steady_clock::now();
    ++table.running;
    return &*slot;
}

void freeSlotLocked(SLAVESLOTS& table, JOBSLOT& slot)
{
    slot.job_id = 0;
    slot.connection = nullptr;
    --table.running;
}

bool takesPagesetup(const CLUSTERNODE& node, KXKEY_ELEMENT pagesetup)
{
    if (!node.product.pool_key.isSet()) return true;
    return std::ranges::any_of(node.product.members,
                               [&](const PAGESETUPREF& member) { return member.key == pagesetup; });
}

void runJob(const JOBKIND& kind, JOBSLOT& slot, KXJOB job)
{
    KXSTEPLOG log(job.id);
    KXPAGEWRITER writer(job);
    slot.has_room_for = [&](const KXJOB& page) { return page.id == slot.job_id || writer.mayGoOn(page); };
    slot.page_failed = notifyJobFailed;
    const auto run = [&] {
        const auto step = [&] {
            job.node_name.clear();
            kind.cleanup(job);
            return kind.run(job, slot, log);
        };
        return guarded(-1, step) == 0;
    };
    bool done = run();
    if (!done && log.cause() == FAILURE_PROGRAM_KILLED) {
        log.goOnWith(job.id);
        KXLOG(LOG_LEVEL_WARNING, "Job %s is tried once more", job.name.c_str());
        done = run();
    }
    slot.has_room_for = nullptr;
    slot.page_failed = nullptr;
    if (done) return;

    if (log.cause() == FAILURE_NO_ROOM && writer.mayTryAgain(job, log.fullDirectory())) {
        KXLOG(LOG_LEVEL_WARNING, "Job %s waits for room on the disk", job.name.c_str());
        job.waits_for = room_on_the_disk;
        stopJobStep(job);
        return;
    }
    KXLOG(LOG_LEVEL_ERROR, kind.failure, job.name.c_str());
    failJob(job, log);
}

bool submitToLocal(JOBKIND& kind, JOBSLOT& slot, const std::shared_ptr<const KXJOB>& job)
{
    const auto task = threadpoolExecute([&kind, &slot, job](ABORTFLAG&) {
        runJob(kind, slot, *job);
        {
            const std::lock_guard lock(kind.lock);
            // not by the job's id: one that waits again may have a second slot by now
            freeSlotLocked(local_server.*kind.slots, slot);
        }
        KXJOBNotifyQueueListeners();
    });
    return task.has_value();
}

// What the job needs of the code on a node. It matters only when a node was found to lack some.
std::string codeThatMatters(JOBKIND& kind, const KXJOB& job)
{
    if (kind.queue == QUEUE_ASSET || !cluster_calls.code_of) return {};
    {
        const std::lock_guard lock(kind.lock);
        if (std::ranges::all_of(slave_list, [](const auto& node) { return node->lacks.empty(); })) return {};
    }
    return cluster_calls.code_of(job);
}

// Every machine that may work for the job, in the order in which they are asked. Under the kind's lock.
std::vector<std::shared_ptr<CLUSTERNODE>> placesFor(const JOBKIND& kind, const KXJOB& job, const std::string& code)
{
    std::vector<std::shared_ptr<CLUSTERNODE>> places;
    const auto first_try = kind.tried_on.find(job.id);
    const bool is_second_try = first_try != kind.tried_on.end();
    std::shared_ptr<CLUSTERNODE> tried;
    if (kind.queue != QUEUE_ASSET && !(is_second_try && takesJobs(kind, local_server)))
        for (const auto& node : slave_list) {
            if (!takesPagesetup(*node, job.pagesetup_key) || node->lacks.contains(code)) continue;
            if (is_second_try && node.get() == first_try->second) tried = node;
            else places.push_back(node);
        }
    const std::shared_ptr<CLUSTERNODE> local(std::shared_ptr<void>(), &local_server);
    const SLAVESLOTS& own = local_server.*kind.slots;
    // It goes beyond its limit only when no node has a free slot.
    const bool comes_last = local_server.product.node_flags & NODE_LOCAL_LAST || own.running >= own.limit;
    places.insert(comes_last ? places.end() : places.begin(), local);
    if (tried && std::ranges::none_of(places, [&](const auto& node) { return takesJobs(kind, *node); }))
        places.push_back(tried);
    return places;
}

bool hasFreePlace(JOBKIND& kind, const KXJOB& job)
{
    const std::string code = codeThatMatters(kind, job), sender = senderOf(job);
    const std::lock_guard lock(kind.lock);
    return std::ranges::any_of(placesFor(kind, job, code),
                               [&](const auto& node) { return hasFreeSlot(kind, *node, sender); });
}

// 1: a machine works on the job, which is active from here on, or nobody has to any more. 0: none takes it.
int place(JOBKIND& kind, const std::shared_ptr<const KXJOB>& job)
{
    const std::string code = codeThatMatters(kind, *job);
    std::unique_lock lock(kind.lock);
    for (const auto& node : placesFor(kind, *job, code)) {
        JOBSLOT* const slot = appendJobToNode(kind, *node, *job);
        if (!slot) continue;
        const bool local = node.get() == &local_server;
        if (local) kind.tried_on.erase(job->id);
        lock.unlock();  // the slot is ours, and the node may take its time
        const std::shared_ptr<const KXJOB> taken = KXJobTake(*job, slot->abort_flag);
        if (!taken) {
            removeJobFromNode(*node, kind.queue, job->id);
            return 1;  // cancelled or held a moment ago
        }
        if (local ? submitToLocal(kind, *slot, taken) : cluster_calls.submit(node, *taken, slot->abort_flag)) return 1;
        // the job calls for a machine again at once
        KX_sleepCancelAllowed(std::chrono::seconds(1), &server_shutting_down);
        KXJobSetStatus(job->id, JOBSTATUS_WAITING);
        removeJobFromNode(*node, kind.queue, job->id);
        lock.lock();
    }
    return 0;
}

// Some drivers take imaged pages as they are: the imaged page becomes the page to print.
bool printsImagedPages(const KXJOB& job)
{
    const std::optional<PAGESETUPREF> pagesetup = findPagesetupRef(job.pagesetup_key);
    const OUTPUTDRIVERINFO* const driver =
        pagesetup ? GetOutputDriverInfoByDllname(pagesetup->driver_file_name) : nullptr;
    if (!driver) KXLOG(LOG_LEVEL_ERROR, "Cannot find pagesetup");
    return driver && driver->flags & OUTPUTDRIVER_NO_RENDER;
}

void skipRendering(KXJOB job)
{
    const KXSTEPLOG log(job.id);
    const RIPJOBPAGE* const imaged = imagedPageOf(job);
    if (!imaged || imaged->files.front().path.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot find imaged page data");
        failJob(job, log);
        return;
    }
    RIPJOBPAGE page = *imaged;
    page.type = PAGE_PRINT;
    KXJobUpdate(job.id, [&](KXJOB& queued) {
        std::erase_if(queued.output_pages, [](const RIPJOBPAGE& old) { return old.type == PAGE_PRINT; });
        queued.output_pages.push_back(page);
    });
    KXJobPushNextQueue(job.id);
}

}  // namespace

std::mutex& jobschedulerLock(KXQUEUE queue) { return kindOf(queue)->lock; }

bool hasMachineFor(const KXJOB& job, const CLUSTERNODE* other_than)
{
    JOBKIND& kind = *kindOf(job.queue);
    {
        const std::lock_guard lock(kind.lock);
        if (takesJobs(kind, local_server)) return true;
    }
    const std::string code = codeThatMatters(kind, job);
    const std::lock_guard lock(kind.lock);
    return std::ranges::any_of(placesFor(kind, job, code),
                               [&](const auto& node) { return node.get() != other_than && takesJobs(kind, *node); });
}

OTHERS tryJobElsewhere(const CLUSTERNODE& node, const KXJOB& job)
{
    JOBKIND& kind = *kindOf(job.queue);
    {
        const std::lock_guard lock(kind.lock);
        if (kind.tried_on.try_emplace(job.id, &node).first->second != &node) return OTHERS::HAVE_TRIED;
    }
    return hasMachineFor(job, &node) ? OTHERS::CAN_TRY : OTHERS::ARE_NONE;
}

void forgetFirstTry(KXQUEUE queue, unsigned job_id)
{
    JOBKIND& kind = *kindOf(queue);
    const std::lock_guard lock(kind.lock);
    kind.tried_on.erase(job_id);
}

void removeJobFromNode(CLUSTERNODE& node, KXQUEUE queue, unsigned job_id)
{
    JOBKIND& kind = *kindOf(queue);
    {
        const std::lock_guard lock(kind.lock);
        SLAVESLOTS& table = node.*kind.slots;
        const auto slot = std::ranges::find(table.slots, job_id, &JOBSLOT::job_id);
        if (slot == table.slots.end()) return;
        freeSlotLocked(table, *slot);
    }
    KXJOBNotifyQueueListeners();
}

void setLocalLimits(const SYSTEMSETTINGS& settings)
{
    const unsigned most = 2 * KX_numberOfCPUS();
    local_server.image.limit = local_server.asset.limit = std::min(settings.image_slots, most);
    local_server.render.limit = std::min(settings.render_slots, most);
}

int KXInitialiseJobScheduler()
{
    local_server.online = true;
    local_server.product.node_name = local_server.product.host = "localhost";
    local_server.product.node_flags = NODE_ENABLED | NODE_IMAGE | NODE_RENDER | NODE_ASSET;
    for (const JOBKIND& kind : kinds) (local_server.*kind.slots).slots.resize(4 * KX_numberOfCPUS());
    setLocalLimits(KXGetSystemSettings().value_or(SYSTEMSETTINGS()));
    return 0;
}

int KXScheduleNextJob(KXQUEUE queue)
{
    JOBKIND* const kind = kindOf(queue);
    if (!kind || server_shutting_down) return 0;
    {
        const std::lock_guard lock(kind->lock);
        const auto free = [&](const auto& node) { return hasFreeSlot(*kind, *node, {}); };
        // Nodes make no assets.
        if (!hasFreeSlot(*kind, local_server, {}) && (queue == QUEUE_ASSET || std::ranges::none_of(slave_list, free)))
            return 0;
    }
    const auto hasRoom = KXRoomForSteps(queue);
    const auto wanted = [&](const KXJOB& waiting) {
        return hasFreePlace(*kind, waiting) && KXTellWhetherItHasRoom(waiting, hasRoom(waiting));
    };
    const std::shared_ptr<const KXJOB> job = KXJobGetNextWantedJob(queue, wanted);
    if (!job) return 0;
    if (queue != QUEUE_RENDER || !printsImagedPages(*job)) return place(*kind, job);
    ABORTFLAG unused = 0;  // it takes no time
    if (const auto taken = KXJobTake(*job, unused)) skipRendering(*taken);
    return 1;
}
