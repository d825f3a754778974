#include "programs/ovslave/start_job.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "programs/ovslave/fetched.h"
#include "programs/ovslave/master.h"
#include "programs/ovslave/slots.h"
#include "shared/daemon/daemon.h"
#include "shared/daemon/job_results.h"
#include "shared/render/steps/image_job.h"
#include "shared/render/job/job_step.h"
#include "shared/render/job/process.h"
#include "shared/render/steps/render_job.h"

#include <algorithm>
#include <ctime>

namespace {

template <unsigned Type> std::optional<ItemOf<Type>> readArgument(KXRPC& connection, const char* what)
{
    PACKETITEM item;
    if (connection.ReadPacketable(item) || item.type() == 0)
        KXLOG(LOG_LEVEL_ERROR, "Could not read %s from master", what);
    else if (item.type() != Type) KXLOG(LOG_LEVEL_ERROR, "Expected type %u got %u instead", Type, item.type());
    else return std::move(*item.get<Type>());
    return std::nullopt;
}

// Empty: there is room for the job.
std::string lackOfRoom(const KXJOB& job)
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
    const auto lack = [&](const std::string& directory, std::uint64_t size, const char* kind) -> std::string {
        if (static_cast<std::uint64_t>(GetFreeDiskSpace(directory)) >= size) return {};
        return "Not enough free " + std::string(kind) + " disk space for job " + job.name + " to process";
    };
    const std::string lack_of_spool = lack(KXGetVariables()->spool_dir, spool, "spool");
    return lack_of_spool.empty() ? lack(KXGetVariables()->print_dir, print, "raster") : lack_of_spool;
}

// The first library, module or driver that isn't the master's; empty: this machine can do the job.
std::string lackOfCode(const PAGENEEDS& needs)
{
    for (const auto& [path, digest] : needs.code)
        if (digestOfNeed(path) != digest) return path;
    return {};
}

// The server manager can fetch the modules of printer makers that are missing here.
void reportMissingModules(const PAGENEEDS& needs)
{
    const std::string modules = "lib/epson/plugins/";
    for (const auto& [path, digest] : needs.code)
        if (path.starts_with(modules) && isPlainFileName(path.substr(modules.size())) && digestOfNeed(path).empty())
            outputLine("installDownloadExtras", path.c_str());
}

// The record without the master's files: their names may be those of files here.
KXJOB withoutFiles(KXJOB job)
{
    job.imaged_preview.clear();
    job.rendered_preview.clear();
    job.flags &= ~JOB_DELETE_INPUT_FILES;
    job.log.clear();
    std::erase_if(job.output_pages, [&](const RIPJOBPAGE& page) {
        return job.queue != QUEUE_RENDER || (page.type != PAGE_IMAGED && !page.files.empty());
    });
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
    else copy.imaged_preview = job.imaged_preview;  // for the thumbnail inside a print file
    const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (RIPJOBPAGE* const page = KXFindRipJobPageOfType(copy.output_pages, PAGE_IMAGED)) page->files = imaged->files;
    return copy;
}

// A job that a master has given away, from its acceptance to the last of its files.
class NODEJOB {
public:
    NODEJOB(KXRPC& connection, TAKENSLOT slot, const KXJOB& received, PAGENEEDS needs)
        : slot_(std::move(slot)), needs_(std::move(needs)), master_(connection), job_(workingCopy(received))
    {
        of_this_thread = this;
    }
    ~NODEJOB()
    {
        of_this_thread = nullptr;
        KXSetPageData(page_id_, nullptr);
        for (const auto& job : jobsOfSlot()) KXJobRemove(job->id, false);
    }

    // -1: the master is told nothing more, and by that it knows that the job is still to be done.
    int run(SYSTEMSETTINGS settings)
    {
        KXSTEPLOG log(id_);
        const int result = runStep(settings, log);
        if (!master_.reachable()) {
            KXLOG(LOG_LEVEL_JOB, "Job %s ends: its server has gone", job_.name.c_str());
            return -1;
        }
        if (server_shutting_down) {
            master_.tell(SLAVEPROC_NODE_STOPS);
            return -1;
        }
        if (result && log.cause() == FAILURE_OTHER_FONTS) {
            master_.tell(SLAVEPROC_OTHER_FONTS);
            return -1;
        }
        if (slot_->abort_flag) {
            KXLOG(LOG_LEVEL_JOB, "Job %s cancelled at user's request", job_.name.c_str());
            return master_.tell(SLAVEPROC_CANCEL_JOB, {masterIdOf(*slot_), job_.queue});
        }
        return result ? reportFailure(log) : SlaveUpdateJobOnMaster();
    }

    static thread_local NODEJOB* of_this_thread;

    // A page of a document is complete: the master has it while the next one is imaged, and its number may come back at
    // once to be rendered here.
    int sendPage(const KXJOB& page, unsigned next_id)
    {
        KXSharePageData(page.id, next_id);
        KXSetPageData(std::exchange(page_id_, next_id), nullptr);
        const std::optional<KXJOB> sent = sendFiles(page);
        KXJobRemove(page.id, false);
        if (sent && master_.tell(SLAVEPROC_JOB_FINALISE, *sent) == 0) return 0;
        if (!slot_->abort_flag && master_.reachable()) KXLOG(LOG_LEVEL_ERROR, "Failed to send job updates to master");
        return -1;
    }

private:
    int runStep(SYSTEMSETTINGS& settings, KXSTEPLOG& log)
    {
        job_.submit_time = std::time(nullptr);
        job_.status = JOBSTATUS_ACTIVE;
        if (fetched_.SlaveFetchAllReferences(job_, settings, slot_->abort_flag)) return -1;
        const auto page_data = fetched_.fetchPageData(needs_, settings, slot_->abort_flag);
        if (!page_data) return -1;
        KXSetPageData(id_, page_data);
        writeJobBack(job_);
        return job_.queue == QUEUE_IMAGE ? ImageJob(job_, *slot_, log) : RenderJob(job_, slot_->abort_flag, log);
    }

    std::vector<std::shared_ptr<const KXJOB>> jobsOfSlot() const
    {
        auto jobs = KXJobGetGenericQueue(job_.queue);
        std::erase_if(jobs, [&](const auto& job) { return !belongsTo(*slot_, job->id); });
        return jobs;
    }

    // Sends what the step made and gives the record with the paths that the files have there.
    std::optional<KXJOB> sendFiles(const KXJOB& job)
    {
        KXJOB results = resultsOf(job);
        fetched_.nameAsOnMaster(results);
        if (results.id == id_) results.id = masterIdOf(*slot_);
        for (std::string* const path : pathsOf(results)) {
            const std::string known = fetched_.masterPath(*path);
            *path = known.empty() ? master_.putFile(*path) : known;
            if (path->empty()) return std::nullopt;
        }
        return results;
    }

    int SlaveUpdateJobOnMaster()
    {
        for (const auto& job : jobsOfSlot()) {
            const std::optional<KXJOB> sent = sendFiles(*job);
            if (sent && master_.tell(SLAVEPROC_JOB_FINALISE, *sent) == 0) continue;
            KXLOG(LOG_LEVEL_ERROR, "Failed to send job updates to master");
            return -1;
        }
        return 0;
    }

    int reportFailure(const KXSTEPLOG& log)
    {
        KXLOG(LOG_LEVEL_ERROR, job_.queue == QUEUE_RENDER ? "Job %s failed to render" : "Job %s failed to image",
              job_.name.c_str());
        const unsigned master_id = masterIdOf(*slot_);
        const KXJOB report{
            .name = job_.name, .id = master_id, .status = JOBSTATUS_FAILED, .queue = job_.queue, .log = log.messages()};
        master_.tell(SLAVEPROC_JOB_UPDATE, report);
        return master_.tell(SLAVEPROC_JOB_FAILED, {master_id, unsigned(log.cause())});
    }

    const TAKENSLOT slot_;  // given back last
    const unsigned id_ = slot_->job_id;
    unsigned page_id_ = id_;  // of the page in work
    const PAGENEEDS needs_;
    MASTER master_;
    FETCHED fetched_{master_};
    KXJOB job_;  // that the step works on: in the end a document's last page
};

thread_local NODEJOB* NODEJOB::of_this_thread = nullptr;

int jobAdded(const KXJOB& job, unsigned further_id)
{
    if (appendJobIdToSlave(job.queue, job.id, further_id)) return -1;
    return job.queue == QUEUE_IMAGE ? NODEJOB::of_this_thread->sendPage(job, further_id) : 0;
}

// The master hears how far the job is; its record there stays what it was until the job has ended.
void KXSlaveJobUpdate(const KXJOB& job)
{
    JOBSLOT* const slot = slotOf(job.queue, job.id);
    if (!slot || slot->abort_flag) return;
    const KXJOB progress{.name = job.name,
                         .id = masterIdOf(*slot),
                         .status = job.status,
                         .queue = job.queue,
                         .percent = job.percent,
                         .process_time = job.process_time,
                         .flags = job.flags};
    // nobody waits for it any more
    if (MASTER(*slot->connection).tell(SLAVEPROC_JOB_UPDATE, progress) < 0) KXAbort(slot->abort_flag);
}

}  // namespace

void KXInitialiseJobReports() { render_slave = {.job_updated = KXSlaveJobUpdate, .job_added = jobAdded}; }

int processStartJob(KXRPC& connection)
{
    const auto refused = [&](int result) {
        connection.WriteRPC(RPC_ERROR);
        return result;
    };
    const auto unfit = [&](unsigned answer, const std::string& reason) {
        connection.WriteRPC(answer);
        connection.WriteString(reason);
        return 0;
    };
    unsigned reserved = 0;
    if (connection.ReadULong(reserved)) return refused(-1);
    const std::optional<SYSTEMSETTINGS> settings = readArgument<TYPE_SYSTEMSETTINGS>(connection, "systemsettings");
    if (!settings) return refused(-1);
    std::optional<KXJOB> job = readArgument<TYPE_KXJOB>(connection, "job");
    PAGENEEDS needs;
    if (!job || readPageNeeds(connection, needs)) return refused(-1);
    TAKENSLOT slot = takeSlot(job->queue, job->id, connection);
    if (!slot) return refused(0);
    job->id = slot->job_id;
    if (const std::string lack = lackOfCode(needs); !lack.empty()) {
        KXLOG(LOG_LEVEL_WARNING, "Job %s is refused: this machine lacks %s, or differs in it from the server",
              job->name.c_str(), lack.c_str());
        reportMissingModules(needs);
        return unfit(RPC_LACKS_CODE, lack);
    }
    if (const std::string lack = lackOfRoom(*job); !lack.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "%s", lack.c_str());
        return unfit(RPC_LACKS_ROOM, lack);
    }
    if (KXJobAddToQueue(withoutFiles(*job))) {
        KXLOG(LOG_LEVEL_ERROR, "Could not add job %s to queue", job->name.c_str());
        return refused(-1);
    }
    connection.watchPeer();
    connection.WriteRPC(RPC_OK);
    connection.WriteFlush();
    // The job has left before the master hears that it is done: the same number comes back at once to be rendered.
    if (NODEJOB(connection, std::move(slot), *job, std::move(needs)).run(*settings) < 0) return -1;
    return MASTER(connection).tell(SLAVEPROC_JOB_DONE) ? -1 : 0;
}
