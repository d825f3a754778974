#include "programs/ovserver/output/sheets.h"

#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/output_thread.h"
#include "programs/ovserver/queues/failed_job.h"
#include "shared/render/process.h"

#include <algorithm>
#include <ctime>
#include <filesystem>

namespace {

constexpr std::chrono::seconds longest_wait(180);

struct KIND {
    KXQUEUE queue;
    std::list<SHEETWORK> OUTPUTINFO::*work;
    std::unique_ptr<JOINEDJOB> (*next)(int printer_id, bool all);
};
constexpr KIND nesting{QUEUE_NEST, &OUTPUTINFO::nesting, nextSheet}, duplexing{QUEUE_DUPLEX, &OUTPUTINFO::duplexing, nextDuplexJob};
constexpr const KIND* kinds[] = {&nesting, &duplexing};

int ask(const KIND& kind, int printer_id, unsigned flags)
{
    if (printer_id <= 0) return 0;
    if (!KXPeekDBFile<TYPE_PRINTER>(printer_id)) return -1;
    {
        const std::lock_guard lock(outputinfo.lock);
        std::list<SHEETWORK>& list = outputinfo.*kind.work;
        auto work = std::ranges::find(list, printer_id, &SHEETWORK::printer_id);
        if (work == list.end()) work = list.insert(list.end(), SHEETWORK{.printer_id = printer_id});
        work->asked = true;
        work->all = work->all || flags & OUTPUT_WHAT_WAITS;
    }
    KXJOBNotifyQueueListeners(QUEUE_PRINT);
    return 0;
}

KXJOB joinedJob(const JOINEDJOB& joined)
{
    const KXJOB& first = *joined.sources.front();
    KXJOB job;
    job.ownership = first.ownership;
    job.name = first.name;
    if (joined.sources.size() > 1) job.name += " and " + std::to_string(joined.sources.size() - 1) + " more";
    job.id = AllocateJobNo();
    job.status = JOBSTATUS_WAITING;
    job.queue = QUEUE_PRINT;
    job.submit_time = std::time(nullptr);
    job.pagesetup_key = first.pagesetup_key;
    job.pagesetup = first.pagesetup;
    job.media_key = first.media_key;
    job.media = first.media;
    job.jobticket_key = first.jobticket_key;
    job.jobticket = first.jobticket;
    job.source = first.source;
    job.copies = 1;
    job.flags = first.flags & JOB_J4;
    return job;
}

void removeFiles(KXJOB& job)
{
    std::error_code ignored;
    for (RIPJOBPAGE& page : job.output_pages) KXJobPageRemoveFiles(page);
    if (!job.rendered_preview.empty()) std::filesystem::remove(job.rendered_preview, ignored);
}

int queueJoined(const JOINEDJOB& joined, KXJOB job)
{
    std::vector<unsigned> done;
    for (const auto& source : joined.sources) {
        done.push_back(source->id);
        KXJobSetPercentage(source->id, 100);
    }
    std::optional<KXJOB> rest;
    if (joined.copies_left_out) {
        rest = *joined.sources.back();
        rest->status = JOBSTATUS_WAITING;
        rest->percent = 0;
        rest->copies_printed = std::max(1u, rest->copies) - joined.copies_left_out;
        done.pop_back();
    }
    return KXJobJoin(done, std::move(job), std::move(rest));
}

void failSources(const JOINEDJOB& joined, unsigned joined_id, std::int64_t start)
{
    const std::vector<LOGMESSAGE> messages = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, std::time(nullptr) - start, joined_id);
    for (const auto& source : joined.sources) {
        KXJOB job = *source;
        job.status = JOBSTATUS_FAILED;
        job.percent = 0;
        job.log = messages;
        KXJobUpdate(job.id, std::move(job));
    }
}

// False: the thread was aborted.
bool join(JOINEDJOB& joined, SHEETWORK& self, ABORTFLAG& abort)
{
    {
        const std::lock_guard lock(outputinfo.lock);           // from here on a cancel of these jobs finds this thread
        for (const auto& source : joined.sources) self.job_ids.push_back(source->id);
    }
    std::vector<unsigned> taken;
    for (const auto& source : joined.sources)
        if (!abort && KXJobSetStatus(source->id, JOBSTATUS_ACTIVE) == 0) taken.push_back(source->id);
    bool again = true;                                         // the sources wait as they did
    if (taken.size() == joined.sources.size()) {
        KXJOB job = joinedJob(joined);
        const KXLOGJOB logging(job.id);
        const std::int64_t start = std::time(nullptr);
        int result = -1;
        guardStep([&] { result = joined.make(job, abort); });
        again = abort;
        if (!abort && result == 0) result = queueJoined(joined, job);
        if (abort || result != 0) removeFiles(job);
        if (!abort && result != 0) failSources(joined, job.id, start);
    }
    if (again)
        for (const unsigned id : taken) KXJobSetStatus(id, JOBSTATUS_WAITING);
    const std::lock_guard lock(outputinfo.lock);
    self.job_ids.clear();
    return !abort;
}

// Ends when nothing more is asked of it, so that no question is lost between its last look and its end.
void work(const KIND& kind, SHEETWORK& self, ABORTFLAG& abort)
{
    const int printer_id = self.printer_id;
    bool all = false;
    unsigned cancelled = 0;
    for (;;) {
        {
            const std::lock_guard lock(outputinfo.lock);
            if (abort || !self.asked) {
                cancelled = self.cancelled_id;
                (outputinfo.*kind.work).remove_if([&](const SHEETWORK& each) { return &each == &self; });
                break;
            }
            all = self.all;
            self.asked = self.all = false;
        }
        guardStep([&] {
            while (const auto joined = abort ? nullptr : kind.next(printer_id, all))
                if (!join(*joined, self, abort)) break;
        });
    }
    if (!cancelled || server_shutting_down) return;
    KXJobPushToDoneQueue(cancelled);
    ask(kind, printer_id, all ? unsigned(OUTPUT_WHAT_WAITS) : 0u);        // the others go on
}

}  // namespace

int KXOutputForceNestingJob(int printer_id, unsigned flags) { return ask(nesting, printer_id, flags); }
int KXOutputForceDuplexingJob(int printer_id, unsigned flags) { return ask(duplexing, printer_id, flags); }

void KXOutputJobRendered(unsigned job_id)
{
    const auto job = KXJobFindByJobIDReadonly(job_id);
    for (const KIND* const kind : kinds)
        if (job && job->queue == kind->queue) ask(*kind, KXJobPrinterId(*job), 0);
}

std::vector<std::shared_ptr<const KXJOB>> jobsWaitingFor(int printer_id, KXQUEUE queue, RIPJOBPAGETYPE type)
{
    if (!KXJobWaiting(queue, printer_id)) return {};
    auto jobs = KXJobGetGenericQueue(queue);
    std::erase_if(jobs, [&](const auto& job) {
        const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job->output_pages, type);
        return job->status != JOBSTATUS_WAITING || !page || page->files.empty() || KXJobPrinterId(*job) != printer_id;
    });
    return jobs;
}

void startSheets()
{
    const std::lock_guard lock(outputinfo.lock);
    if (server_shutting_down) return;          // the running threads have been told already
    for (const KIND* const kind : kinds)
        for (SHEETWORK& each : outputinfo.*kind->work)
            if (!each.task) each.task = threadpoolExecute([kind, &each](ABORTFLAG& abort) { work(*kind, each, abort); });
}

bool cancelSheetOf(unsigned job_id)
{
    for (const KIND* const kind : kinds)
        for (SHEETWORK& each : outputinfo.*kind->work)
            if (std::ranges::find(each.job_ids, job_id) != each.job_ids.end()) {
                each.cancelled_id = job_id;
                each.task->abort();
                return true;
            }
    return false;
}

void stopSheets()
{
    for (const KIND* const kind : kinds)
        for (SHEETWORK& each : outputinfo.*kind->work)
            if (each.task) each.task->abort();
}

void KXDuplexingAndNestingManager(ABORTFLAG& abort)
{
    while (!KX_sleepCancelAllowed(longest_wait, &abort)) {
        const std::int64_t latest = std::time(nullptr) - longest_wait.count();
        for (const KIND* const kind : kinds)
            for (const auto& job : KXJobGetGenericQueue(kind->queue)) {
                if (job->status != JOBSTATUS_WAITING || job->done_time > latest) continue;
                const int printer_id = KXJobPrinterId(*job);
                const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id);
                if (printer && printer->flags & PRINTER_ENABLED) ask(*kind, printer_id, OUTPUT_WHAT_WAITS);
            }
    }
}
