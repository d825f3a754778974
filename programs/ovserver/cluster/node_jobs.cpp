// Jobs on render nodes. One task gives a job to a node, answers what the node asks for it, and at the end moves it on
// as if it had run here. Until then the job's record and files stay as they were, so a node may go at any moment.
#include "kxlib/log/step.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/documents.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/threads/pool.h"
#include "libs/libovserver/users.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/cluster/node_results.h"
#include "programs/ovserver/cluster/node_watch.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/queues/failed_job.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "shared/render/job/job_step.h"
#include "shared/render/job/process.h"
#include "shared/render/steps/image_job.h"

#include <algorithm>
#include <atomic>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

constexpr auto passed_over_for = 2s;  // a node that refused or lost a job: others have the first chance
constexpr const char *lost_text = "Slave either crashed or was stopped by user",
                     *idle_text = "The node answered, but didn't work on the job";

// A node that loses its master ends the job by itself, but only when it next has something to tell.
void CancelJobOnSlave(const PRODUCTINFO& node, unsigned job_id, KXQUEUE queue)
{
    const std::unique_ptr<KXRPC> connection = KXRPC::connect(node.host, clusterPortOf(node), 2s);
    if (!connection) return;
    connection->setTimeout(2s);
    connection->WriteCall(SLAVEPROC_CANCEL_JOB);
    connection->WriteULong(job_id);
    connection->WriteULong(queue);
    unsigned word = 0;
    if (connection->WriteFlush() == 0) connection->ReadULong(word);
}

PRODUCTINFO productOf(const CLUSTERNODE& node, KXQUEUE queue)
{
    const std::lock_guard lock(jobschedulerLock(queue));
    return node.product;
}

class SLAVEJOB {
public:
    SLAVEJOB(std::shared_ptr<CLUSTERNODE> node, const KXJOB& job, ABORTFLAG& abort)
        : node_(std::move(node)), product_(productOf(*node_, job.queue)), job_(job), started_id_(job.id), abort_(abort)
    {
    }
    SLAVEJOB(const SLAVEJOB&) = delete;

    void run(const ABORTFLAG& task_abort)
    {
        log_.emplace(job_.id);
        {
            const ALLSCHEDULERLOCKS locks;
            is_alone_ = slots().one_at_a_time;
        }
        OUTCOME outcome = guarded(FAILED, [&] { return work(); });
        if (outcome != DONE && log_->cause() == FAILURE_NO_ROOM) outcome = NO_ROOM;
        if (outcome == DONE && !takeResults()) outcome = FAILED;
        const bool given_up = abort_ && outcome != DONE;
        if ((given_up || outcome == IDLE) && connection_ && !server_shutting_down)
            CancelJobOnSlave(product_, started_id_, job_.queue);
        calls_.reset();
        connection_.reset();

        const bool gone = outcome == UNREACHABLE || outcome == STOPPED;
        const bool node_to_blame = !given_up && (gone || outcome == REFUSED || outcome == LOST || outcome == IDLE);
        if (node_to_blame) passOverNode(gone);
        if (given_up || outcome == DONE) forgetFirstTry(job_.queue, started_id_);
        if (given_up) waitAgain();
        else if (outcome == FAILED || outcome == NODE_FULL) failOnNode(outcome == NODE_FULL);
        else if (outcome == LOST) lose(lost_text);
        else if (outcome == IDLE) loseToIdleNode();
        else if (outcome == NO_ROOM) waitForRoom();
        else if (outcome == DONE) forgetTrouble();
        else waitAgain();
        log_.reset();
        removeJobFromNode(*node_, job_.queue, started_id_);

        if (node_to_blame && !KX_sleepCancelAllowed(passed_over_for, &task_abort)) KXJOBNotifyQueueListeners();
    }

private:
    // UNFIT: the node lacks what this job needs, and is as good as any for others. STOPPED: it was switched off.
    // IDLE: it answers, but doesn't work. NO_ROOM: the disk here didn't take what the node had made. NODE_FULL: the
    // node's own disk didn't.
    enum OUTCOME { UNREACHABLE, REFUSED, UNFIT, STOPPED, LOST, IDLE, NO_ROOM, NODE_FULL, FAILED, DONE };

    bool isRender() const { return job_.queue == QUEUE_RENDER; }
    const char* nodeName() const { return nodeNameOf(product_).c_str(); }
    std::string roomOnNode() const { return "no room on the disk of node " + nodeNameOf(product_); }

    OUTCOME work()
    {
        isRender() ? cleanupRenderJobPages(job_) : cleanupImageJobPages(job_);  // what an earlier run left
        if (const auto pagesetup = KXPeekDBItemUsingKey(job_.pagesetup_key, TYPE_PAGESETUP); isRender() && pagesetup)
            choosePrinter(job_, pagesetup->get<TYPE_PAGESETUP>()->printer_key);
        job_.node_name.clear();
        const int socket = KX_connect(product_.host, clusterPortOf(product_), SOCK_STREAM, 5s, &abort_);
        if (socket < 0) return UNREACHABLE;
        connection_.emplace(KXPEER{socket, product_.host, clusterPortOf(product_)}, abort_);
        connection_->watchPeer();

        KXJOB sent = job_;
        sent.node_name = nodeName();
        const SYSTEMSETTINGS settings = KXGetSystemSettings().value_or(SYSTEMSETTINGS());
        const PAGENEEDS needs = pageNeedsOf(job_);
        unsigned answer = 0;
        if (offer(settings, sent, needs, answer)) return UNREACHABLE;
        if (answer != RPC_OK) return refused(answer, needs);
        if (writeJobBack(sent)) return DONE;  // it is gone; the node sees us go, too
        KXLOG(LOG_LEVEL_SERVER, isRender() ? "Rendering job %s sent to node %s" : "Imaging job %s sent to node %s",
              job_.name.c_str(), nodeName());

        connection_->setTimeout(120s);
        const NODEWATCH watch(product_.host, clusterPortOf(product_), [this](NODEWATCH::STATE state) {
            state_ = state;
            connection_->Abort();
        });
        calls_.emplace(std::move(sent), settings, needs, [this](const KXJOB& page) { return goOnBehind(page); });
        calls_->serve(*connection_, abort_);
        const NODECALLS::REPORT& report = calls_->report();
        // A cancel that didn't come from here, as from another master whose job had the same number, must not cost the
        // job.
        if (report.node_stops) return STOPPED;
        if (report.other_fonts) {
            noteUseOfSystemFonts(job_);
            return lacks(pageNeedsOf(job_), system_fonts);
        }
        if (report.done && !report.cancelled) return !report.failed ? DONE : report.lacks_room ? NODE_FULL : FAILED;
        return state_ == NODEWATCH::SILENT ? UNREACHABLE : state_ == NODEWATCH::STANDS_STILL ? IDLE : LOST;
    }

    int offer(const SYSTEMSETTINGS& settings, KXJOB job, const PAGENEEDS& needs, unsigned& answer)
    {
        // A node has no accounts, and some printers account for the owner by name. Where nobody logs in, all jobs are
        // the superuser's, and the job names the user who has sent it.
        const int uid = job.ownership.value_or(OWNERSHIP()).uid;
        if (const std::string owner = userName(uid); uid != 0 && !owner.empty()) job.user = owner;
        connection_->setTimeout(30s);
        connection_->WriteCall(SLAVEPROC_START_JOB);
        connection_->WriteULong(0);
        connection_->WritePacketable(PACKETITEM::make<TYPE_SYSTEMSETTINGS>(settings));
        connection_->WritePacketable(PACKETITEM::make<TYPE_KXJOB>(job));
        writePageNeeds(*connection_, needs);
        return connection_->WriteFlush() ? -1 : connection_->ReadULong(answer);
    }

    OUTCOME refused(unsigned answer, const PAGENEEDS& needs)
    {
        std::string reason;
        if (answer == RPC_LACKS_CODE || answer == RPC_LACKS_ROOM) connection_->ReadString(reason);
        connection_->WriteCall(SLAVEPROC_JOB_DONE);
        unsigned word = 0;
        if (connection_->WriteFlush() == 0) connection_->ReadULong(word);

        if (answer == RPC_LACKS_CODE) return lacks(needs, reason);
        if (answer == RPC_LACKS_ROOM && !hasMachineFor(job_, node_.get())) job_.waits_for = roomOnNode();
        const ALLSCHEDULERLOCKS locks;
        slots().one_at_a_time = false;  // it may be refused for long, and others fit
        node_->trouble = reason;
        return REFUSED;
    }

    // From here on it gets no job with these needs.
    OUTCOME lacks(const PAGENEEDS& needs, const std::string& reason)
    {
        const ALLSCHEDULERLOCKS locks;
        const bool is_news =
            std::ranges::none_of(node_->lacks, [&](const auto& known) { return known.second == reason; });
        node_->lacks[digestOfCode(needs)] = reason;
        if (is_news)
            KXLOG(LOG_LEVEL_WARNING,
                  "Cluster Node %s gets no jobs that need %s: it lacks that, or differs in it from this server",
                  nodeName(), reason.c_str());
        return UNFIT;
    }

    // A page of the document is imaged, and the node works on the next one. Empty: the document was cancelled, or the
    // page can't be taken.
    std::optional<KXJOB> goOnBehind(const KXJOB& page)
    {
        const auto queued = KXJobFindByJobIDReadonly(job_.id);
        if (!queued) return {};
        KXJOB document = *queued;
        document.document_name = page.document_name;
        document.publication_name = page.publication_name;
        document.publication_hash = page.publication_hash;
        const KXJOB next = jobOfNextPage(document, newJobId());
        if (takeImagedPage(job_.id, page, next, *calls_)) return {};
        job_ = next;
        job_.node_name.clear();
        log_->goOnWith(job_.id);
        return next;
    }

    bool takeResults()
    {
        return guarded(-1, [&] { return calls_ ? takeNodeResults(job_.id, *calls_) : 0; }) == 0;
    }

    void passOverNode(bool offline)
    {
        bool was_online = false;
        {
            const ALLSCHEDULERLOCKS locks;
            node_->image.closed_until = node_->render.closed_until = std::chrono::steady_clock::now() + passed_over_for;
            if (offline) {
                was_online = std::exchange(node_->online, false);
                node_->trouble.clear();
            }
        }
        if (was_online && !server_shutting_down)
            KXLOG(LOG_LEVEL_SERVER, "Cluster Node %s has gone offline", nodeName());
    }

    // A node that fails all jobs of a kind, as without Ghostscript, gets one of them less and less often.
    void restNode(const std::string& trouble)
    {
        constexpr unsigned most_doublings = 7;
        const ALLSCHEDULERLOCKS locks;
        const unsigned doublings = std::min(node_->failures[job_.queue]++, most_doublings);
        slots().closed_until = std::chrono::steady_clock::now() + passed_over_for * (1 << doublings);
        node_->trouble = trouble;
    }

    SLAVESLOTS& slots() const { return isRender() ? node_->render : node_->image; }

    void forgetTrouble()
    {
        const ALLSCHEDULERLOCKS locks;
        slots().one_at_a_time = false;
        node_->failures.erase(job_.queue);
        if (node_->failures.empty()) node_->trouble.clear();
    }

    void waitAgain()
    {
        job_.status = JOBSTATUS_WAITING;
        writeJobBack(job_);
    }

    void waitForRoom()
    {
        if (!KXRanOutOfRoom(job_)) return failJob(job_, *log_);
        job_.waits_for = room_on_the_disk;
        waitAgain();
    }

    // The node may lack what the step needs, so the job has failed only when another machine fails it, too. Without one
    // it waits for room on the node, which then gets one job at a time. One that fills the disk alone is too large.
    void failOnNode(bool node_is_full)
    {
        KXLOG(LOG_LEVEL_ERROR, isRender() ? "Job %s failed to render on node %s" : "Job %s failed to image on node %s",
              job_.name.c_str(), nodeName());
        const bool others_can_try = tryJobElsewhere(*node_, job_) == OTHERS::CAN_TRY;
        if (!others_can_try && !node_is_full) return failPage();
        if (!others_can_try && is_alone_) {
            KXLOG(LOG_LEVEL_ERROR, "Job %s needs more room than the disk of node %s can give it", job_.name.c_str(),
                  nodeName());
            forgetTrouble();
            return fail();
        }
        restNode("job " + job_.name +
                 (node_is_full ? " filled its disk"
                  : isRender() ? " failed to render"
                               : " failed to image"));
        if (others_can_try) {
            KXLOG(LOG_LEVEL_JOB, "Job %s is tried once more on another machine", job_.name.c_str());
        } else {
            job_.waits_for = roomOnNode();
            const ALLSCHEDULERLOCKS locks;
            slots().one_at_a_time = true;
        }
        waitAgain();
    }

    // No other machine can draw it either, but its document may go on.
    void failPage()
    {
        forgetFirstTry(job_.queue, job_.id);
        if (!passOver(job_, *log_, notifyJobFailed)) return failJob(job_, *log_);
        forgetTrouble();  // the page is to blame
        // The node begins anew behind each of them, and so never sees that they are too many.
        if (const unsigned last_page = job_.document_page - 1; last_page % JOBSLOT().most_pages == 0) {
            refuseFurtherPages(job_, last_page);
            return failJob(job_, *log_);
        }
        waitAgain();
    }

    // The node has gone in the middle. Only a job that takes two different machines with it is to blame for that.
    void lose(const char* how)
    {
        const bool lost_before = std::ranges::any_of(
            job_.log, [](const LOGMESSAGE& message) { return message.text == lost_text || message.text == idle_text; });
        KXLogMessageWithLine("slavesupport", __LINE__, "SlaveJobThread", LOG_LEVEL_ERROR, "%s", how);
        const OTHERS others = tryJobElsewhere(*node_, job_);
        if (others == OTHERS::HAVE_TRIED) return fail();
        takeErrors(job_, *log_);
        if (others == OTHERS::CAN_TRY || !lost_before) return waitAgain();
        job_.status = JOBSTATUS_HELD;
        job_.waits_for = "node " + std::string(nodeName()) +
                         " was lost twice while it worked on the job, and there is no other machine for it";
        writeJobBack(job_);
        notifyJobFailed(job_);
    }

    void loseToIdleNode()
    {
        restNode("it answered, but didn't work on job " + job_.name);
        lose(idle_text);
    }

    void fail()
    {
        KXNoteFailureCause(FAILURE_OF_PAGE);  // not of its printer: for another one it would take more nodes
        forgetFirstTry(job_.queue, job_.id);
        failJob(job_, *log_);
    }

    const std::shared_ptr<CLUSTERNODE> node_;
    const PRODUCTINFO product_;
    KXJOB job_;                  // as it is without the node; of a document, the job of the page in work
    const unsigned started_id_;  // by which the node knows the job
    ABORTFLAG& abort_;
    bool is_alone_ = false;         // on the node, among jobs of its kind
    std::optional<KXSTEPLOG> log_;  // from the beginning of run() to its end
    std::atomic<NODEWATCH::STATE> state_ = NODEWATCH::AT_WORK;
    std::optional<KXRPC> connection_;
    std::optional<NODECALLS> calls_;  // once the node has taken the job
};

}  // namespace

bool SubmitJobToSlave(const std::shared_ptr<CLUSTERNODE>& node, const KXJOB& job, ABORTFLAG& abort)
{
    const auto work = std::make_shared<SLAVEJOB>(node, job, abort);
    return threadpoolExecute([work](ABORTFLAG& abort) { work->run(abort); }).has_value();
}
