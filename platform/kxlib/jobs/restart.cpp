#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/queue.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <optional>
#include <ranges>

using namespace jobqueue;

namespace {

// How often in a row a start has found a job active. A job that crashes a decoder or a driver would otherwise end the
// daemon again after every start. The file is there from a start to the next orderly stop.
std::string interruptionsFile() { return KXGetVariables()->database_path + ".jobs.interrupted"; }

struct ACTIVEJOB {  // it is another one once it has moved on or delivered a copy
    unsigned id = 0;
    std::int64_t position = 0;
    unsigned copies_printed = 0;
    auto operator<=>(const ACTIVEJOB&) const = default;
};

// Counts this start for these jobs and forgets all others.
std::map<ACTIVEJOB, unsigned> countInterruptions(const std::vector<ACTIVEJOB>& jobs)
{
    std::map<ACTIVEJOB, unsigned> before, now;
    std::ifstream lines(interruptionsFile());
    for (ACTIVEJOB job; lines >> job.id >> job.position >> job.copies_printed;) lines >> before[job];
    for (const ACTIVEJOB& job : jobs) now[job] = before[job] + 1;
    KXREPLACEFILE file(interruptionsFile());
    if (!file.stream()) return now;
    for (const auto& [job, starts] : now)
        std::fprintf(file.stream(), "%u %" PRId64 " %u %u\n", job.id, job.position, job.copies_printed, starts);
    file.commit();
    return now;
}

void fail(const KXJOB& job, const std::string& why)
{
    const KXSTEPLOG log(job.id);
    KXLOG(LOG_LEVEL_ERROR, "%s", why.c_str());
    const auto failed = [messages = log.messages()](KXJOB& queued) {
        queued.status = JOBSTATUS_FAILED;
        queued.log = messages;
    };
    commit({{job.id, changeOf(job, {}, failed)}});
}

// That takes hours at times, so a stop of any kind often finds such a job.
bool onlySendsData(const KXJOB& job)
{
    const OUTPUTDRIVERINFO* const driver = GetOutputDriverInfoByDllname(job.driver_file_name);
    return job.queue == QUEUE_PRINT && !(driver && driver->flags & OUTPUTDRIVER_DELIVERS_PRINT);
}

// After three crashes in a row an active job may be what ends the daemon. It fails and is taken out. When there are
// several, they are first tried one at a time.
void failSuspects(CHANGES& active)
{
    constexpr unsigned most_starts = 3;
    std::vector<ACTIVEJOB> jobs;
    for (const auto& [id, change] : active)
        if (const auto job = recordOf(id); !onlySendsData(*job))
            jobs.push_back({id, change.row->position, job->copies_printed});
    std::map<ACTIVEJOB, unsigned> suspects = countInterruptions(jobs);
    std::erase_if(suspects, [](const auto& entry) { return entry.second < most_starts; });
    for (const auto& [found, starts] : suspects) {
        if (starts == most_starts && suspects.size() > 1) {
            const std::lock_guard lock(q.mutex);
            q.suspects[found.id] = found.position;
            continue;
        }
        const std::shared_ptr<const KXJOB> job = recordOf(found.id);
        fail(*job, "The server ended " + std::to_string(starts) + " times in a row while it worked on job " +
                       job->name + " (" + std::to_string(job->id) +
                       "), which may be the cause. Release the job to try again");
        active.erase(found.id);
    }
}

// A file that was being received. One that is complete moves on, and whoever has sent nothing of it yet still has it.
void resumeReceiving(const KXJOB& job)
{
    const PAGEFILE& file = receivedFile(job);
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(file.path, error);
    if (error || size == 0) remove(job.id, true);
    if (error || size == 0 || job.status != JOBSTATUS_ACTIVE) return;
    KXJOB received = job;
    if (!job.sender.empty()) received.sent_size = size;
    const bool is_refused = std::ranges::count(job.log, LOG_LEVEL_ERROR, &LOGMESSAGE::level) > 0;
    const auto arrive = [&](KXJOB& queued) {
        queued.sent_size = received.sent_size;
        if (is_refused) queued.status = JOBSTATUS_FAILED;
    };
    if (size == file.size) commit({{job.id, changeOf(job, is_refused ? KXQUEUE() : along_its_route, arrive)}});
    else fail(received, "Receiving job " + job.name + " was interrupted");
}

// What a stop or a crash interrupted goes on where it was. True: a step was under way.
bool resume(const std::vector<JOBROW>& rows)
{
    CHANGES again;
    for (const JOBROW& row : rows) {
        const std::shared_ptr<const KXJOB> arriving = row.queue == QUEUE_SPOOL ? recordOf(row.id) : nullptr;
        // what a source has is fetched again
        if (arriving && !arriving->inputfilter_key.isSet()) resumeReceiving(*arriving);
        else if (row.status == JOBSTATUS_ACTIVE) again[row.id].row = row;
        if (row.cancelled) q.ending.insert(row.id);
    }
    const bool interrupted = !again.empty();
    failSuspects(again);
    for (auto& [id, change] : again) change.row->status = JOBSTATUS_WAITING;
    if (!again.empty()) commit(std::move(again));
    endCancelledJobs();
    return interrupted;
}

// Each printer goes on with the document of which it has printed last. The rows are in queue order.
void finishBegunDocuments(const std::vector<JOBROW>& rows)
{
    std::map<int, unsigned> last;   // by printer
    for (const JOBROW& row : rows)  // pages that were laid out on a template haven't been printed themselves
        if (row.queue == QUEUE_DONE && !(row.flags & JOB_ASSET)) last[row.printer] = row.id;
    for (const auto& [printer, id] : last)
        if (const auto job = recordOf(id)) KXJobFinishFirst(*job);
    for (const JOBROW& row : rows)  // a page may have come out in the moment of a crash
        if (row.queue == QUEUE_PRINT && row.status == JOBSTATUS_ACTIVE)
            if (const auto job = recordOf(row.id)) KXJobFinishFirst(*job);
}

// Names of files, and of the directories that these lie in. There may be a million, so only their hashes are kept: if
// two were ever the same, a file would stay that nobody needs.
class FILENAMES {
public:
    static FILENAMES ofAllFiles()
    {
        FILENAMES names;
        names.complete_ =
            q.file.readAll([&](const KXJOB& job) { eachFile(job, [&](const std::string& path) { names.add(path); }); });
        std::ranges::sort(names.hashes_);
        return names;
    }
    static FILENAMES ofReceivedFiles()  // no record is read for them
    {
        FILENAMES names;
        const std::lock_guard lock(q.mutex);
        for (const auto& [path, jobs] : q.received) names.add(path);
        std::ranges::sort(names.hashes_);
        return names;
    }
    bool contains(std::string_view name) const
    {
        return !complete_ || std::ranges::binary_search(hashes_, hashOf(name));
    }

private:
    static std::size_t hashOf(std::string_view name) { return std::hash<std::string_view>()(name); }
    void add(const std::string& path)
    {
        for (const auto& part : std::views::split(path, '/')) hashes_.push_back(hashOf({part.begin(), part.end()}));
    }

    std::vector<std::size_t> hashes_;
    bool complete_ = true;  // else any file may have a job
};

// These were accepted, but the queue has lost their jobs.
void queueLostDocuments(const std::vector<std::string>& documents)
{
    OWNERSHIP owner = createOwnershipUsingSystemSettings();
    owner.mask &= 0770;  // nobody knows any more who might read them
    CHANGES lost;
    for (const std::string& path : documents) {
        std::error_code error;
        const std::uintmax_t size = std::filesystem::file_size(path, error);
        KXJOB job{.ownership = owner,
                  .name = std::filesystem::path(path).stem(),
                  .id = AllocateJobNo(),
                  .queue = QUEUE_AUTODETECT,
                  .size = size,
                  .source = path,
                  .input_pages = {{.received_files = {{.path = path, .size = size}}}}};
        KXLOG(LOG_LEVEL_WARNING, "No job was left for the document %s, which hasn't been printed. Job %u holds it",
              path.c_str(), job.id);
        const unsigned id = job.id;
        lost[id] = entering(std::move(job), false);
    }
    if (!lost.empty()) commit(std::move(lost));
}

}  // namespace

int KXInitialiseJobQueue(KXJOBCALLBACKS callbacks)
{
    forgetSearchForRoom();
    const std::lock_guard lock(q.changing);
    std::vector<JOBROW> rows;
    const std::string path = KXGetVariables()->database_path + ".jobs";
    std::error_code error;
    const bool is_new = !std::filesystem::exists(path, error);
    if (q.open || q.file.open(path, rows) != 0) return -1;
    {
        const std::lock_guard inner(q.mutex);
        q.jobs.reserve(rows.size());
        for (JOBROW& row : rows) {
            const bool is_sheet = row.queue == QUEUE_PRINT && row.received.empty();
            if (const auto sheet = is_sheet ? q.file.read(row.id) : nullptr) row.pages = pagesOf(*sheet);
            ENTRY& entry = q.jobs[row.id];
            entry.row = row;
            // The record tells the progress of the step before.
            if (!isFinished(row.queue) && row.status != JOBSTATUS_AVAILABLE) entry.percent = 0;
        }
        for (JOBROW& row : rows) {
            // Earlier versions printed what was ready first.
            if (row.queue == QUEUE_PRINT && row.position >= 0) row.position = placeToPrint(row);
            q.jobs.at(row.id).row.position = row.position;
            list(row);
            q.last = std::max(q.last, row.position);
        }
    }
    // The item store may have come back from a backup that lacks printers of these jobs. A new printer with the id of
    // such a one would print them.
    if (!rows.empty()) KXSkipDBIds(std::ranges::max(rows, {}, &JOBROW::printer).printer);
    q.open = true;
    q.is_restored = is_new && !KXGetDBListNonPacket(TYPE_PRINTER).empty();
    const bool was_killed = std::filesystem::exists(interruptionsFile(), error);
    const bool in_work = resume(rows) || was_killed;
    finishBegunDocuments(rows);
    // What is ready waits for earlier documents of its sender, whom only a record names that was read.
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_RENDER, QUEUE_DUPLEX}) KXJobGetGenericQueue(queue);
    std::optional<FILENAMES> names;
    queueLostDocuments(removeLeftovers(in_work, [&](const std::string& name) {
        if (!names) names = in_work ? FILENAMES::ofAllFiles() : FILENAMES::ofReceivedFiles();
        return names->contains(name);
    }));
    for (const std::string& document : std::exchange(q.news, {}).printed) markAsPrinted(document);
    const std::lock_guard inner(q.mutex);
    q.callbacks = std::make_shared<const KXJOBCALLBACKS>(std::move(callbacks));
    return 0;
}

void KXShutdownJobQueue()
{
    const std::lock_guard lock(q.changing);
    if (!q.open) return;
    if (!q.unwritten.empty()) q.file.write(q.unwritten, true);
    q.open = false;
    // Backups lack jobs, whose files may lie on another disk all the same. They go at the next start, as after a kill:
    // until then somebody may return to the installation that he had before.
    if (!q.is_restored) std::remove(interruptionsFile().c_str());
    leaveWorkDirectories();
    const std::lock_guard inner(q.mutex);
    q.file.close();
    static_cast<LISTS&>(q) = {};
}
