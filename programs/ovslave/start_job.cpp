#include "programs/ovslave/start_job.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/start.h"
#include "programs/ovslave/fetched.h"
#include "programs/ovslave/master.h"
#include "programs/ovslave/slots.h"
#include "shared/render/image_job.h"
#include "shared/render/process.h"
#include "shared/render/render_job.h"

#include <algorithm>
#include <ctime>

namespace {

std::optional<SYSTEMSETTINGS> readSettings(KXRPC& connection)
{
    PACKETITEM item;
    if (connection.ReadPacketable(item) || item.type() == 0) KXLOG(LOG_LEVEL_ERROR, "Could not read systemsettings from master");
    else if (item.type() != TYPE_SYSTEMSETTINGS) KXLOG(LOG_LEVEL_ERROR, "Expected type %u got %u instead", TYPE_SYSTEMSETTINGS, item.type());
    else return std::move(*item.get<TYPE_SYSTEMSETTINGS>());
    return std::nullopt;
}

std::optional<KXJOB> readJob(KXRPC& connection)
{
    PACKETITEM item;
    if (connection.ReadPacketable(item) || item.type() == 0) KXLOG(LOG_LEVEL_ERROR, "Could not read job from master");
    else if (item.type() != TYPE_KXJOB) KXLOG(LOG_LEVEL_ERROR, "Expected type %u got %u instead", TYPE_KXJOB, item.type());
    else return std::move(*item.get<TYPE_KXJOB>());
    return std::nullopt;
}

bool hasRoom(const KXJOB& job)
{
    constexpr std::uint64_t least = 200 << 20;
    std::uint64_t spool = 0, print = 0;
    if (job.queue == QUEUE_RENDER) {
        const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
        spool = imaged ? imaged->size : 0;
        print = 2 * spool;
    } else {
        for (const RIPJOBPAGE& page : job.input_pages)
            for (const auto* const files : {&page.received_files, &page.files, &page.further_files})
                for (const PAGEFILE& file : *files) spool += file.size;
        print = std::max(spool / 2, least);
    }
    const auto lacks = [&](const std::string& directory, std::uint64_t size, const char* kind) {
        if (static_cast<std::uint64_t>(GetFreeDiskSpace(directory)) >= size) return false;
        KXLOG(LOG_LEVEL_ERROR, "Not enough free %s disk space for job %s to process", kind, job.name.c_str());
        return true;
    };
    return !lacks(KXGetVariables()->spool_dir, spool, "spool") && !lacks(KXGetVariables()->print_dir, print, "raster");
}

// The record without the master's files: their names may be those of files here.
KXJOB withoutFiles(KXJOB job)
{
    job.imaged_preview.clear();
    job.rendered_preview.clear();
    job.flags &= ~JOB_DELETE_INPUT_FILES;
    std::erase_if(job.output_pages, [&](const RIPJOBPAGE& page) { return job.queue != QUEUE_RENDER || (page.type != PAGE_IMAGED && !page.files.empty()); });
    for (auto* const pages : {&job.input_pages, &job.output_pages})
        for (RIPJOBPAGE& page : *pages)
            for (auto* const files : {&page.received_files, &page.files, &page.further_files}) files->clear();
    return job;
}

// The same, with the files that the step works on; their paths are still the master's.
KXJOB workingCopy(const KXJOB& job)
{
    KXJOB copy = withoutFiles(job);
    if (job.queue == QUEUE_IMAGE) copy.input_pages = job.input_pages;
    const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (RIPJOBPAGE* const page = KXFindRipJobPageOfType(copy.output_pages, PAGE_IMAGED)) page->files = imaged->files;
    return copy;
}

std::vector<std::shared_ptr<const KXJOB>> jobsOf(const JOBSLOT& slot, KXQUEUE queue)
{
    auto jobs = KXJobGetGenericQueue(queue);
    std::erase_if(jobs, [&](const auto& job) { return !belongsTo(slot, job->id); });
    return jobs;
}

// Sends what the step made and gives the record with the paths that the files have there.
std::optional<KXJOB> sendFiles(MASTER& master, const FETCHED& fetched, const KXJOB& job)
{
    KXJOB sent = job;
    const auto send = [&](std::string& path) {
        if (path.empty()) return true;
        const std::string known = fetched.masterPath(path);
        path = known.empty() ? master.putFile(path) : known;
        return !path.empty();
    };
    bool good = send(sent.imaged_preview) && send(sent.rendered_preview);
    for (RIPJOBPAGE& page : sent.output_pages)
        for (PAGEFILE& file : page.files) good = good && send(file.path);
    if (!good) return std::nullopt;
    sent.input_pages.clear();                          // the master has them
    sent.jobticket.reset();
    sent.pagesetup.reset();
    sent.media.reset();
    return sent;
}

int reportResults(MASTER& master, const FETCHED& fetched, const std::vector<std::shared_ptr<const KXJOB>>& jobs)
{
    for (const auto& job : jobs) {
        const auto sent = sendFiles(master, fetched, *job);
        if (!sent) return -1;
        KXJobRemove(job->id, false);
        if (master.tell(SLAVEPROC_JOB_FINALISE, *sent)) return -1;
    }
    return 0;
}

int reportFailure(MASTER& master, const KXJOB& job, std::int64_t start)
{
    KXLOG(LOG_LEVEL_ERROR, job.queue == QUEUE_RENDER ? "Job %s failed to render" : "Job %s failed to image", job.name.c_str());
    master.tell(SLAVEPROC_JOB_UPDATE, {.name = job.name, .id = job.id, .status = JOBSTATUS_FAILED, .queue = job.queue,
                                       .log = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, std::time(nullptr) - start + 1, job.id)});
    return master.tell(SLAVEPROC_JOB_FAILED, {job.id});
}

// Works on a job that the master has given away, to the last call on its connection.
int runJob(KXRPC& connection, JOBSLOT& slot, const KXJOB& received)
{
    const KXLOGJOB logging(received.id);
    const std::int64_t start = std::time(nullptr);
    MASTER master(connection);
    FETCHED fetched(master);
    KXJOB job = workingCopy(received);
    job.submit_time = start;
    job.status = JOBSTATUS_ACTIVE;
    int result = fetched.fetchAll(job);
    if (!result && !slot.abort_flag) {
        KXJobUpdate(job.id, job);
        result = job.queue == QUEUE_IMAGE ? ImageJob(job, slot) : RenderJob(job, slot.abort_flag);
    }
    const bool aborted = slot.abort_flag != 0;
    const std::vector<std::shared_ptr<const KXJOB>> jobs = jobsOf(slot, received.queue);
    freeSlot(received.queue, slot);

    // Without a word to the master it knows that the job is still to be done.
    if (server_shutting_down || !master.reachable()) result = -1;
    else if (aborted) result = master.tell(SLAVEPROC_CANCEL_JOB, {received.id, received.queue});
    else if (result) result = reportFailure(master, received, start);
    else if ((result = reportResults(master, fetched, jobs))) KXLOG(LOG_LEVEL_ERROR, "Failed to send job updates to master");
    for (const auto& left : jobs) KXJobRemove(left->id, false);
    return result < 0 || master.tell(SLAVEPROC_JOB_DONE) ? -1 : 0;
}

}  // namespace

void KXInitialiseJobReports()
{
    // The master hears how far the job is; its record there stays what it was until the job has ended.
    render_slave.job_updated = [](const KXJOB& job) {
        JOBSLOT* const slot = slotOf(job.id);
        if (!slot || slot->abort_flag) return;
        const int result = MASTER(*slot->connection).tell(SLAVEPROC_JOB_UPDATE, {.name = job.name, .id = slot->job_id, .status = job.status,
            .queue = job.queue, .percent = job.percent, .process_time = job.process_time, .flags = job.flags});
        if (result < 0) KXAbort(slot->abort_flag);     // nobody waits for the job any more
    };
    render_slave.job_added = [](unsigned parent_id, unsigned id) { return appendJobIdToSlave(parent_id, id); };
}

int processStartJob(KXRPC& connection)
{
    const auto refused = [&](int result) {
        connection.WriteRPC(RPC_ERROR);
        return result;
    };
    unsigned reserved = 0;
    if (connection.ReadULong(reserved)) return refused(-1);
    const std::optional<SYSTEMSETTINGS> settings = readSettings(connection);
    if (!settings) return refused(-1);
    if (settings != KXGetSystemSettings() && KXPutSystemSettings(*settings)) {
        KXLOG(LOG_LEVEL_ERROR, "Could not save systemsettings from master");
        return refused(-1);
    }
    const std::optional<KXJOB> job = readJob(connection);
    if (!job || KXJobFindByJobIDReadonly(job->id)) return refused(-1);
    JOBSLOT* const slot = takeSlot(job->queue, job->id, connection);
    if (!slot) return refused(0);
    if (!hasRoom(*job)) {
        freeSlot(job->queue, *slot);
        return refused(0);
    }
    if (KXJobAddToQueue(withoutFiles(*job))) {
        KXLOG(LOG_LEVEL_ERROR, "Could not add job %s to queue", job->name.c_str());
        freeSlot(job->queue, *slot);
        return refused(-1);
    }
    connection.WriteRPC(RPC_OK);
    connection.WriteFlush();
    return runJob(connection, *slot, *job);
}
