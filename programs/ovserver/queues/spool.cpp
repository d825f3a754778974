/*
 * Brings the files of the next job in the spool queue onto this machine and pushes the job to the
 * queue that follows. spoolNextJob() picks a job that room can be found for, works on a copy of it
 * and removes the scratch directory unless the job has taken it over. spool() chooses between
 * files that are here already, files used where they lie and files fetched through a remote
 * session. abort_transfer is shared by all of this, so only one job may be spooled at a time; an
 * aborted transfer puts the job back to waiting.
 */
#include "programs/ovserver/queues/spool.h"

#include "kxlib/files/allowed.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/remote.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/guarded.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/queues/failed_job.h"
#include "shared/render/job/job_step.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <limits>

namespace fs = std::filesystem;

namespace {

ABORTFLAG abort_transfer = 0;  // of the job that is being fetched

// Where a remote file goes below the job's directory. Empty: the path could leave it.
fs::path localPath(const std::string& remote)
{
    // Leading slashes go. In directories, spaces become underscores, as does a colon in the first
    // one; in the file name only wildcards do. With parts that pass the check, /out/My Jobs/a
    // b?.ps becomes out/My_Jobs/a b_.ps.
    fs::path local;
    for (std::size_t at = remote.find_first_not_of('/'), end; at != remote.npos;
         at = end == remote.npos ? end : end + 1) {
        end = remote.find('/', at);
        std::string part = remote.substr(at, end == remote.npos ? end : end - at);
        if (!isPlainFileName(part)) return {};
        for (char& c : part)
            if (end == remote.npos ? c == '*' || c == '?' : c == ' ' || (c == ':' && local.empty())) c = '_';
        local /= part;
    }
    return local;
}

struct PROGRESS {
    std::uint64_t bytes = 0;
    std::int64_t start = 0;
};

int KXTransferFiles(REMOTESESSION& session, const fs::path& directory, std::vector<PAGEFILE>& files, KXJOB& job,
                    PROGRESS& progress)
{
    constexpr int attempts = 3;
    constexpr auto before_last_attempt = std::chrono::seconds(2);  // a source that is restarting gets the time
    for (PAGEFILE& file : files) {
        const fs::path remote = file.path, below = localPath(file.path), local = directory / below;
        if (below.empty()) {
            KXLOG(LOG_LEVEL_ERROR, "%s is no path of a file", file.path.c_str());
            return -1;
        }
        std::error_code error;
        fs::create_directories(local.parent_path(), error);
        // The file's presence ends the loop, not the result of FtpGetFiles(). Attempts 0 and 1
        // follow at once, attempt 2 comes after a pause of two seconds, and at 3 it gives up. An
        // abort returns 0 as well, so callers must look at abort_transfer.
        for (int attempt = 0; !fs::exists(local, error); ++attempt) {
            if (abort_transfer) return 0;
            if (attempt == attempts) {
                KXLOG(LOG_LEVEL_ERROR, "Maximum retries for %s exceeded", file.path.c_str());
                return -1;
            }
            if (attempt > 1 && KX_sleepCancelAllowed(before_last_attempt, &abort_transfer)) return 0;
            FtpGetFiles(session, remote.parent_path().string(), local.parent_path().string(),
                        remote.filename().string(), local.filename().string(), &abort_transfer);
        }
        file.path = local.string();
        // Adds the size the job states for the file, not bytes as they arrive, so progress moves
        // on file by file: 30 of 120 Mb done is 25 percent.
        progress.bytes += file.size;
        job.receive_time = std::time(nullptr) - progress.start;
        KXJobSetPercentage(job.id,
                           job.size ? 100.0 * static_cast<double>(progress.bytes) / static_cast<double>(job.size) : 0);
    }
    return 0;
}

std::unique_ptr<REMOTESESSION> openSession(const INPUTFILTER& source)
{
    std::unique_ptr<REMOTESESSION> session;
    // A remotefs plug-in takes precedence over the agent flag; plain FTP is what remains.
    if (!source.remotefs_file_name.empty()) {
        session = FtpRemotefsOpen(source.address, source.remotefs_file_name);
        if (!session) KXLOG(LOG_LEVEL_ERROR, "Failed To Open remotefs connection to host %s", source.address.c_str());
    } else if (source.flags & INPUTFILTER_AGENT) {
        session = FtpAgentOpen(source.agent_host);
        if (!session) KXLOG(LOG_LEVEL_ERROR, "Failed To Open connection to agent on %s", source.agent_host.c_str());
    } else {
        session = FtpOpen(source.address, source.user_name, source.password);
        if (!session && source.user_name.empty())
            KXLOG(LOG_LEVEL_ERROR, "Failed To Open Ftp Connection IP: %s", source.address.c_str());
        else if (!session)
            KXLOG(LOG_LEVEL_ERROR, "Failed To Open Ftp Connection IP: %s username: %s", source.address.c_str(),
                  source.user_name.c_str());
    }
    if (session) session->setNice(source.nice);
    return session;
}

// `job` names its files in a new directory afterwards.
int fetch(const INPUTFILTER& source, KXJOB& job, std::int64_t start, std::string& directory)
{
    const std::unique_ptr<REMOTESESSION> session = openSession(source);
    if (!session) return -1;
    const std::string base = KXGetVariables()->spool_dir + "/ripjob";
    // Handed to the caller before anything is fetched, so that a failed transfer can be cleared
    // away.
    directory = GetScratchDirectory(base, ".job");
    if (directory.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to make directory %s", base.c_str());
        return -1;
    }
    RIPJOBPAGE& page = job.input_pages.front();
    PROGRESS progress{.start = start};
    for (auto* const files : {&page.received_files, &page.files, &page.further_files})
        if (KXTransferFiles(*session, directory, *files, job, progress) != 0) return -1;
    return 0;
}

bool isThisMachine(const INPUTFILTER& source)
{
    // With an agent the files lie on agent_host, whatever address says. Other names of this
    // machine count as remote.
    return !(source.flags & INPUTFILTER_AGENT) && (source.address == "127.0.0.1" || source.address == "localhost");
}

// A job that finds no room for its files holds up no other. `too_large` is the smallest size that has found none so
// far.
bool hasRoomFor(const KXJOB& job, std::uint64_t& too_large)
{
    const std::optional<INPUTFILTER> source = KXGetDBFileUsingKey(job.inputfilter_key);
    // A job without a source is let through, so that sourceOf() can fail it instead of leaving it
    // to wait for room.
    if (!source || isThisMachine(*source)) return true;
    const std::string& directory = KXGetVariables()->spool_dir;
    // If 500 Mb found no room, 700 Mb is refused without asking the disk, and 200 Mb is still
    // tried.
    const bool has_room = job.size < too_large && KXHasRoomToReceive(directory, job.size);
    if (!has_room) too_large = std::min(too_large, job.size);
    if (!has_room && job.waits_for.empty()) {
        // What is lacking beyond the reserve: a job of 300 Mb with 120 Mb left needs 180 Mb more.
        const double free = static_cast<double>(GetFreeDiskSpace(directory) - KXDiskReserve(directory));
        KXLOG(LOG_LEVEL_WARNING, "Job %s too big %.2f Mb more disk space needed. Will retry later", job.name.c_str(),
              (static_cast<double>(job.size) - std::max(0.0, free)) / (1 << 20));
    }
    return KXTellWhetherItHasRoom(job, has_room);
}

// Where the job's files come from. Empty: it can't be fetched.
std::optional<INPUTFILTER> sourceOf(const KXJOB& job)
{
    std::optional<INPUTFILTER> source = KXGetDBFileUsingKey(job.inputfilter_key);
    // Tested here because fetch() takes the first page without looking.
    if (job.input_pages.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Job %s has no input plates", job.name.c_str());
    } else if (!source) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot retrieve inputfilter for job %s", job.name.c_str());
    } else if ((source->flags & INPUTFILTER_AGENT ? source->agent_host : source->address).empty()) {
        KXLOG(LOG_LEVEL_ERROR, "NULL ipaddress specified");
    } else {
        return source;
    }
    return std::nullopt;
}

void moveOn(KXJOB& job, const KXSTEPLOG& log)
{
    const bool moved = KXJobPushNextQueue(job.id) == 0;
    if (!moved && KXJobFindByJobIDReadonly(job.id)) failJob(job, log);  // else it was cancelled
}

// A job that has nothing to fetch waits here only when it has failed on its way in and was released or moved. What its
// name asks for may exist by now; what is missing of its file never comes.
void takeInAgain(KXJOB& job, const PAGEFILE& file, const KXSTEPLOG& log)
{
    std::error_code error;
    // On an error file_size() returns the largest value, so a missing file counts as interrupted
    // too.
    if (fs::file_size(file.path, error) != file.size) {
        KXLOG(LOG_LEVEL_ERROR, "Receiving job %s was interrupted", job.name.c_str());
        return failJob(job, log);
    }
    // A move has taken its errors away. Whoever moves it has read them, and gets it without what can't be had.
    const bool was_moved = std::ranges::count(job.log, LOG_LEVEL_ERROR, &LOGMESSAGE::level) == 0;
    // Runs for a moved job too; was_moved only decides whether its failure counts.
    if (takeOptionsAndTicket(job) != 0 && !was_moved) return failJob(job, log);
    forgetErrors(job);
    if (writeJobBack(job) == 0) moveOn(job, log);
}

// Whoever may change the list of a source's jobs names files there, which the server prints and then deletes.
bool liesWhereAllowed(const KXJOB& job)
{
    for (const RIPJOBPAGE& page : job.input_pages)
        for (const auto* files : {&page.received_files, &page.files, &page.further_files})
            for (const PAGEFILE& file : *files)
                if (allowedPath(file.path).empty()) return false;
    return true;
}

void spool(KXJOB& job, const KXSTEPLOG& log, std::string& directory)
{
    const std::int64_t start = std::time(nullptr);
    job.waits_for.clear();
    if (const PAGEFILE& file = receivedFile(job); !file.path.empty() && !job.inputfilter_key.isSet())
        return takeInAgain(job, file, log);
    const std::optional<INPUTFILTER> source = sourceOf(job);
    if (!source) return failJob(job, log);

    constexpr unsigned in_place = INPUTFILTER_DELETE_SOURCE | INPUTFILTER_IN_PLACE;
    // Both source flags are needed, and the job's own as well; otherwise even local files are
    // fetched.
    if (isThisMachine(*source) && (source->flags & in_place) == in_place && job.flags & JOB_FILES_IN_PLACE) {
        if (!liesWhereAllowed(job)) return failJob(job, log);
        job.flags |= JOB_DELETE_INPUT_FILES;
    } else if (fetch(*source, job, start, directory) != 0 && !abort_transfer) {
        return failJob(job, log);  // the paths at the source stay, for another try
    }
    // The new paths are only in the copy, so the stored job still names its files at the source,
    // and the caller removes what was fetched.
    if (abort_transfer) {
        KXJobSetStatus(job.id, JOBSTATUS_WAITING);
        return;
    }
    job.receive_time = std::time(nullptr) - start;
    job.percent = 100;
    forgetErrors(job);
    if (writeJobBack(job) != 0) return;
    // Only once the job is written back do the files belong to it. Before that, leaving early must
    // remove them; after it, clearing the name keeps them even if moveOn() fails the job.
    directory.clear();  // the job's from here on
    moveOn(job, log);
}

}  // namespace

int spoolNextJob(KXQUEUE queue)
{
    // Starts at the maximum on each call, so room is judged afresh each time.
    std::uint64_t too_large = std::numeric_limits<std::uint64_t>::max();
    const std::shared_ptr<const KXJOB> next =
        KXJobGetNextWantedJob(queue, [&](const KXJOB& job) { return hasRoomFor(job, too_large); });
    if (!next) return 0;
    // Cleared before KXJobTake() gets it, so that an abort raised from then on isn't wiped out.
    abort_transfer = 0;
    if (const auto job = KXJobTake(*next, abort_transfer)) {
        const KXSTEPLOG log(job->id);
        std::string directory;
        KXJOB copy = *job;
        if (!guarded([&] { spool(copy, log, directory); })) failJob(copy, log);
        std::error_code ignored;
        if (!directory.empty()) fs::remove_all(directory, ignored);
    }
    // Also 1 when the job couldn't be taken, so the manager looks again at once.
    return 1;
}
