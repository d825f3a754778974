// Jobs on render nodes. One task gives a job to a node, answers what the node asks for it, and at the end moves it on as if it had
// run here. Until then the job's record and files stay as they were, so a node may go at any moment.
#include "kxlib/colour/colours.h"
#include "kxlib/files/files.h"
#include "kxlib/items/input.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/cluster.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/queues/failed_job.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "shared/daemon/rpc_service.h"
#include "shared/render/job_step.h"
#include "shared/render/process.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <set>

using namespace std::chrono_literals;

namespace {

constexpr auto refused_for = 2s;
constexpr const char* lost_text = "Slave either crashed or was stopped by user";
constexpr unsigned given_classes[] = {        // what steps read; nothing of users
    TYPE_PAGESETUP, TYPE_PRINTER, TYPE_KXCOMBOCOLOUR, TYPE_INPUTFILTER, TYPE_USERGUI, TYPE_REPLACECOLOURS, TYPE_SEPARATIONTABLE,
    TYPE_COLOURADJUSTMENT, TYPE_ICCTWEAKSET, TYPE_PAPERPROFILE, TYPE_KXDOTGAINCURVE, TYPE_CALCHECKCHART, TYPE_MEDIASETUP, TYPE_JOBTICKET};

template <class Take> void eachPath(KXJOB& job, Take take)
{
    take(job.imaged_preview);
    take(job.rendered_preview);
    for (auto* const pages : {&job.input_pages, &job.output_pages})
        for (RIPJOBPAGE& page : *pages)
            for (auto* const files : {&page.files, &page.received_files, &page.further_files})
                for (PAGEFILE& file : *files) take(file.path);
}

// The words by which a node is asked to end a job.
int askToCancel(const PRODUCTINFO& node, unsigned job_id, KXQUEUE queue)
{
    const std::unique_ptr<KXRPC> connection = KXRPC::connect(node.host, clusterPortOf(node));
    unsigned word = 0;
    if (!connection) return -1;
    connection->setTimeout(5s);
    connection->WriteCall(SLAVEPROC_CANCEL_JOB);
    connection->WriteULong(job_id);
    connection->WriteULong(queue);
    return connection->WriteFlush() || connection->ReadULong(word) || word != RPC_OK ? -1 : 0;
}

class NODEJOB {
public:
    NODEJOB(std::shared_ptr<CLUSTERNODE> node, const KXJOB& job) : node_(std::move(node)), job_(job)
    {
        const std::lock_guard lock(jobschedulerLock(job.queue));
        product_ = node_->product;
    }

    void run(ABORTFLAG& abort)
    {
        const KXLOGJOB logging(job_.id);
        const int socket = KX_connect(product_.host, clusterPortOf(product_), 1, 5s, &abort);
        if (socket < 0) return notTaken(GONE);
        KXRPC connection({socket, product_.host, clusterPortOf(product_)}, abort);
        const OFFER answer = offer(connection);
        if (answer != TAKEN) {
            notTaken(answer);
            KX_sleepCancelAllowed(refused_for, &abort);
            return KXJOBNotifyQueueListeners(job_.queue);      // it may be asked again
        }

        KXLOG(LOG_LEVEL_SERVER, isRender() ? "Rendering job %s sent to node %s" : "Imaging job %s sent to node %s", job_.name.c_str(), product_.node_name.c_str());
        if (attach(&connection)) askToCancel(product_, job_.id, job_.queue);       // the user was faster
        serveCalls(connection, procedures(), abort);
        const bool cancelled = attach(nullptr) || cancelled_;
        end(cancelled);
        for (const std::string& path : received_) {    // of a job that didn't end here
            std::error_code ignored;
            std::filesystem::remove(path, ignored);
        }
    }

private:
    enum OFFER { TAKEN, REFUSED, GONE };

    bool isRender() const { return job_.queue == QUEUE_RENDER; }

    OFFER offer(KXRPC& connection)
    {
        isRender() ? cleanupRenderJobPages(job_) : cleanupImageJobPages(job_);     // what an earlier run left
        job_.status = JOBSTATUS_ACTIVE;
        job_.node_name = product_.node_name.empty() ? product_.host : product_.node_name;
        KXJOB sent = job_;
        sent.pagesetup.reset();                        // the node fetches the stored ones
        sent.media.reset();
        sent.log.clear();
        connection.setTimeout(30s);
        connection.WriteCall(SLAVEPROC_START_JOB);
        connection.WriteULong(0);
        connection.WritePacketable(PACKETITEM::make<TYPE_SYSTEMSETTINGS>(KXGetSystemSettings().value_or(SYSTEMSETTINGS())));
        connection.WritePacketable(PACKETITEM::make<TYPE_KXJOB>(std::move(sent)));
        unsigned word = 0;
        if (connection.WriteFlush() || connection.ReadULong(word)) return GONE;
        connection.setTimeout(120s);
        if (word == RPC_OK) return KXJobUpdate(job_.id, job_) ? REFUSED : TAKEN;
        connection.WriteCall(SLAVEPROC_JOB_DONE);
        if (connection.WriteFlush() == 0) connection.ReadULong(word);
        return REFUSED;
    }

    // The job is waiting again, and the node is passed over for a while.
    void notTaken(OFFER why)
    {
        if (why == GONE && !server_shutting_down) KXLOG(LOG_LEVEL_SERVER, "Cluster Node %s has gone offline", product_.node_name.c_str());
        passOver(why == GONE, refused_for);
        job_.node_name.clear();
        KXJobUpdate(job_.id, job_);
        const bool cancelled = attach(nullptr);
        cancelled ? endCancelled() : waitAgain();
    }

    void passOver(bool offline, std::chrono::seconds time)
    {
        const std::lock_guard lock(jobschedulerLock(job_.queue));
        (isRender() ? node_->render : node_->image).closed_until = std::chrono::steady_clock::now() + time;
        if (offline) node_->online = false;
    }

    // Where a cancel finds the connection. True: one has come already.
    bool attach(KXRPC* connection)
    {
        const std::lock_guard lock(jobschedulerLock(job_.queue));
        std::deque<JOBSLOT>& slots = (isRender() ? node_->render : node_->image).slots;
        const auto slot = std::ranges::find(slots, job_.id, &JOBSLOT::job_id);
        if (slot == slots.end()) return false;
        slot->connection = connection;
        return slot->abort_flag != 0;
    }

    RPCPROCEDURES procedures()
    {
        const auto call = [this](int (NODEJOB::*run)(KXRPC&)) { return [this, run](KXRPC& peer, const ABORTFLAG&) { return (this->*run)(peer); }; };
        return {
            {SLAVEPROC_JOB_UPDATE, call(&NODEJOB::jobUpdate)},
            {SLAVEPROC_GET_DBITEM, call(&NODEJOB::getItem)},
            {SLAVEPROC_JOB_FAILED, call(&NODEJOB::jobFailed)},
            {SLAVEPROC_CANCEL_JOB, call(&NODEJOB::jobCancelled)},
            {SLAVEPROC_GET_FILE, call(&NODEJOB::getFile)},
            {SLAVEPROC_PUT_FILE, call(&NODEJOB::putFile)},
            {SLAVEPROC_BROADCAST_CHANGE, call(&NODEJOB::broadcastChange)},
            {SLAVEPROC_JOB_DONE, call(&NODEJOB::jobDone)},
            {SLAVEPROC_JOB_FINALISE, call(&NODEJOB::finalise)},
            {SLAVEPROC_GET_PATH, call(&NODEJOB::getPath)},
            {SLAVEPROC_NOOP, call(&NODEJOB::noop)},
        };
    }

    static int answer(KXRPC& peer, bool good, int result = 0)
    {
        peer.WriteRPC(good ? RPC_OK : RPC_ERROR);
        return result;
    }

    static std::optional<KXJOB> readJob(KXRPC& peer)
    {
        PACKETITEM item;
        if (peer.ReadPacketable(item) || item.type() != TYPE_KXJOB) return std::nullopt;
        return std::move(*item.get<TYPE_KXJOB>());
    }

    // How far the job is, and what the node has logged for it.
    int jobUpdate(KXRPC& peer)
    {
        const std::optional<KXJOB> job = readJob(peer);
        if (!job) return answer(peer, false, -1);
        if (job->id != job_.id) return answer(peer, true);
        for (const LOGMESSAGE& message : job->log) LogError(message.module, message.routine, message.level, message.text);
        const unsigned flags = (job_.flags & ~JOB_SECOND_PHASE) | (job->flags & JOB_SECOND_PHASE);
        KXJobSetPercentageProcessTimeAndFlags(job_.id, std::min(job->percent, 100u), job->process_time, flags);
        return answer(peer, true);
    }

    int getItem(KXRPC& peer)
    {
        unsigned type = 0, flags = 0;
        KXKEY_ELEMENT key;
        if (peer.ReadULong(type) || peer.ReadULong(flags) || peer.ReadKXKEY(key)) return -1;
        std::string name;
        const bool given = std::ranges::find(given_classes, type) != std::end(given_classes);
        const auto item = given && KXDBFindIdFromKey(key, type, &name) ? KXPeekDBItemUsingKey(key, type) : nullptr;
        if (!item) return answer(peer, false);
        answer(peer, true);
        peer.WritePacketable(*item);
        return peer.WriteString(name);
    }

    int getFile(KXRPC& peer)
    {
        std::vector<std::string> named;
        eachPath(job_, [&](const std::string& path) { named.push_back(path); });
        PAGESETUP pagesetup = KXGetDBFileUsingKey<TYPE_PAGESETUP>(job_.pagesetup_key).value_or(PAGESETUP());
        if (pagesetup.logo) named.push_back(pagesetup.logo->path);
        pagesetup.options3 &= ~OPTION3_JOBTICKET_MERGED;
        if (loadJobticketIntoPagesetupUsingKXJOB(pagesetup, job_) == 0 && pagesetup.logo) named.push_back(pagesetup.logo->path);
        std::erase(named, "");
        return SlaveProcGetFile(peer, named);
    }

    int putFile(KXRPC& peer)
    {
        std::string target;
        const int result = SlaveProcPutFile(peer, target);
        if (!target.empty() && result == 0) received_.insert(target);
        return result;
    }

    int getPath(KXRPC& peer) { return SlaveProcGetPath(peer); }
    int noop(KXRPC&) { return 0; }

    int broadcastChange(KXRPC& peer)
    {
        unsigned mask = 0;
        if (peer.ReadULong(mask)) return -1;
        if (mask) CmdBroadcastChange(mask);
        return answer(peer, true);
    }

    int jobFailed(KXRPC& peer)
    {
        unsigned id = 0;
        if (peer.ReadULong(id)) return -1;
        failed_ = failed_ || id == job_.id;
        return answer(peer, true);
    }

    int jobCancelled(KXRPC& peer)
    {
        unsigned id = 0, queue = 0;
        if (peer.ReadULong(id) || peer.ReadULong(queue)) return answer(peer, false, -1);
        if (queue != job_.queue) return answer(peer, false);
        cancelled_ = cancelled_ || id == job_.id;
        return answer(peer, true);
    }

    // A page or print job that the node has made. All of them count together, when the node is done.
    int finalise(KXRPC& peer)
    {
        std::optional<KXJOB> job = readJob(peer);
        if (!job) return answer(peer, false, -1);
        std::set<std::string> named;
        eachPath(job_, [&](const std::string& path) { named.insert(path); });
        bool known = true;
        eachPath(*job, [&](const std::string& path) { known = known && (path.empty() || received_.contains(path) || named.contains(path)); });
        if (!known) KXLOG(LOG_LEVEL_ERROR, "Node %s names files that it hasn't sent", product_.node_name.c_str());
        if (!known) return answer(peer, false, -1);
        made_.push_back(std::move(*job));
        return answer(peer, true);
    }

    int jobDone(KXRPC& peer)
    {
        done_ = true;
        return answer(peer, true, -1);
    }

    void end(bool cancelled)
    {
        if (done_ && !cancelled && !failed_ && moveOn() == 0) return freeSlot();
        if (cancelled) return endCancelled();
        if (done_) return fail();
        if (server_shutting_down) return waitAgain();
        lost();
    }

    void freeSlot() { removeJobFromNode(*node_, job_.queue, job_.id); }

    void waitAgain()
    {
        KXJobSetStatus(job_.id, JOBSTATUS_WAITING);
        freeSlot();
    }

    void endCancelled()
    {
        KXLOG(LOG_LEVEL_JOB, "Job %s cancelled at user's request", job_.name.c_str());
        if (!isRender()) KXJobRemove(job_.id);
        else if (job_.flags & JOB_J4) KXJobRemove(job_.id, false);
        else KXJobPushToDoneQueue(job_.id);
        freeSlot();
    }

    void fail()
    {
        KXLOG(LOG_LEVEL_ERROR, isRender() ? "Job %s failed to render on node %s" : "Job %s failed to image on node %s", job_.name.c_str(), product_.node_name.c_str());
        job_.node_name.clear();
        failJob(job_, start_);
        freeSlot();
    }

    // The node has gone in the middle. Another machine does the job; one that takes a second node with it has failed.
    void lost()
    {
        const bool again = std::ranges::none_of(job_.log, [](const LOGMESSAGE& message) { return message.text == lost_text; });
        KXLogMessageWithLine("slavesupport", __LINE__, "SlaveJobThread", LOG_LEVEL_ERROR, "%s", lost_text);
        passOver(false, 10s);                          // so that another has the first chance
        if (!again) return fail();
        job_.node_name.clear();
        AddErrorMessagesToKXJOBAndUpdate(job_, start_);
        waitAgain();
    }

    // The node's record, with all that the node has no say in.
    KXJOB resultOf(KXJOB made, unsigned id, const KXJOB& queued, const PAGESETUP& pagesetup) const
    {
        made.id = id;
        made.status = JOBSTATUS_ACTIVE;
        made.queue = queued.queue;
        made.ownership = queued.ownership;
        made.source = queued.source;
        made.input_pages = queued.input_pages;
        made.pagesetup_key = queued.pagesetup_key;
        made.inputfilter_key = queued.inputfilter_key;
        made.media_key = queued.media_key;
        made.jobticket_key = queued.jobticket_key;
        made.jobticket = queued.jobticket;
        made.flags = (made.flags & ~JOB_DELETE_INPUT_FILES) | (queued.flags & JOB_DELETE_INPUT_FILES);
        made.node_name.clear();
        made.log.clear();
        attachPagesetupAndMediaToKXJOB(made, pagesetup);
        return made;
    }

    std::optional<PAGESETUP> mergedPagesetup(const KXJOB& job) const
    {
        const auto failed = [&](const char* what) {
            KXLOG(LOG_LEVEL_ERROR, "Could not load %s for job %s", what, job.name.c_str());
            return std::nullopt;
        };
        std::optional<PAGESETUP> pagesetup = KXGetDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key);
        if (!pagesetup) return failed("pagetup");
        pagesetup->key = job.pagesetup_key;
        pagesetup->options3 &= ~(OPTION3_JOBTICKET_MERGED | OPTION3_MEDIA_MERGED);
        if (loadJobticketIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("jobticket setup");
        if (loadMediaIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("media");
        return pagesetup;
    }

    int moveOn()
    {
        const std::shared_ptr<const KXJOB> queued = KXJobFindByJobIDReadonly(job_.id);
        if (!queued) return 0;                         // removed meanwhile; its files go
        const std::optional<PAGESETUP> pagesetup = mergedPagesetup(*queued);
        if (!pagesetup) return -1;
        return isRender() ? moveRendered(*queued, *pagesetup) : movePages(*queued, *pagesetup);
    }

    void keepFilesOf(KXJOB& job)
    {
        eachPath(job, [&](const std::string& path) { received_.erase(path); });
    }

    // Page by page, as imaging here does it: the job for the page after it comes in with the same step by which a page leaves, so a
    // kill in between loses and doubles nothing.
    int movePages(const KXJOB& queued, const PAGESETUP& pagesetup)
    {
        if (made_.empty()) {
            if (queued.document_page < 2) return -1;
            KXJobRemove(job_.id);                      // it was made for a page that did not come
            return 0;
        }
        unsigned id = job_.id;
        for (std::size_t i = 0; i < made_.size(); ++i) {
            KXJOB page = resultOf(std::move(made_[i]), id, queued, pagesetup);
            std::optional<KXJOB> next;
            if (i + 1 < made_.size()) {
                next = queued;
                next->id = AllocateJobNo();
                next->status = JOBSTATUS_ACTIVE;
                next->name = made_[i + 1].name;
                next->document_name = made_[i + 1].document_name;
                next->document_page = made_[i + 1].document_page;
            }
            const std::string elapsed = ElapsedTime(page.image_time), name = page.name;
            keepFilesOf(page);
            if (KXJobUpdate(id, std::move(page)) || KXJobPushNextQueue(id, next)) return -1;
            KXLOG(LOG_LEVEL_JOB, "Imaging time: %s for job %s on node %s", elapsed.c_str(), name.c_str(), product_.node_name.c_str());
            if (next) id = next->id;
        }
        if (queued.inputfilter_key.isSet() && queued.flags & JOB_DELETE_INPUT_FILES) {
            std::vector<RIPJOBPAGE> pages = queued.input_pages;
            KXJobPageRemoveFilesForDeleteJob(pages);
        }
        return 0;
    }

    // Jobs into which the node has split this one are rendered next, and this one is done.
    int moveRendered(const KXJOB& queued, const PAGESETUP& pagesetup)
    {
        if (made_.empty()) return -1;
        bool reported = false;
        for (KXJOB& made : made_) {
            const bool own = made.id == job_.id;
            KXJOB job = resultOf(std::move(made), own ? job_.id : AllocateJobNo(), queued, pagesetup);
            keepFilesOf(job);
            if (!own) {
                job.status = JOBSTATUS_WAITING;
                if (KXJobAddToQueue(std::move(job))) return -1;
                continue;
            }
            reported = true;
            job.imaged_preview = queued.imaged_preview;
            const bool prints = std::ranges::any_of(job.output_pages, [](const RIPJOBPAGE& page) {
                return page.type == PAGE_PRINT || page.type == PAGE_NEST || page.type == PAGE_DUPLEX;
            });
            KXLOG(LOG_LEVEL_JOB, "Rendering time: %s for job %s on node %s", ElapsedTime(job.render_time).c_str(), job.name.c_str(), product_.node_name.c_str());
            if (KXJobUpdate(job_.id, std::move(job))) return 0;
            prints ? KXJobPushNextQueue(job_.id) : KXJobPushToDoneQueue(job_.id);
            KXOutputJobRendered(job_.id);
        }
        if (!reported) KXJobRemove(job_.id);
        return 0;
    }

    const std::shared_ptr<CLUSTERNODE> node_;
    PRODUCTINFO product_;
    KXJOB job_;                                        // as it was given away
    const std::int64_t start_ = std::time(nullptr);
    std::set<std::string> received_;                   // files of the node that no job names yet
    std::vector<KXJOB> made_;
    bool done_ = false, failed_ = false, cancelled_ = false;
};

}  // namespace

unsigned clusterPortOf(const PRODUCTINFO& node) { return node.port ? node.port : clusterPort(); }

bool SubmitJobToSlave(const std::shared_ptr<CLUSTERNODE>& node, const KXJOB& job)
{
    const auto work = std::make_shared<NODEJOB>(node, job);
    return threadpoolExecute([work](ABORTFLAG& abort) { work->run(abort); }).has_value();
}

int CancelJobOnSlave(unsigned job_id, KXQUEUE queue)
{
    if (queue != QUEUE_IMAGE && queue != QUEUE_RENDER) return -1;
    const auto slotOn = [&](const std::shared_ptr<CLUSTERNODE>& node) -> JOBSLOT* {
        std::deque<JOBSLOT>& slots = (queue == QUEUE_RENDER ? node->render : node->image).slots;
        const auto slot = std::ranges::find(slots, job_id, &JOBSLOT::job_id);
        return slot == slots.end() ? nullptr : &*slot;
    };
    std::shared_ptr<CLUSTERNODE> found;
    PRODUCTINFO product;
    {
        const std::lock_guard lock(jobschedulerLock(queue));
        for (const auto& node : slave_list) {
            JOBSLOT* const slot = slotOn(node);
            if (!slot) continue;
            slot->abort_flag = 1;                      // counts also when the node has gone or hasn't begun
            if (!slot->connection) return 0;
            found = node;
            product = node->product;
        }
    }
    if (!found) return -1;
    if (askToCancel(product, job_id, queue) == 0) return 0;
    const std::lock_guard lock(jobschedulerLock(queue));
    if (JOBSLOT* const slot = slotOn(found); slot && slot->connection) slot->connection->Abort();
    return 0;
}
