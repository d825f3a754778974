#include "kxlib/jobs/disk_room.h"

#include "kxlib/files/files.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/jobs/documents.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/finished_jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>

using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

struct {
    std::mutex mutex;
    unsigned running = 0;
    bool one_runs_alone = false;
    unsigned next_alone = 0;                   // the job that is to run alone when the others have ended
    CLOCK::time_point one_waits{};             // when it last said so
    std::map<unsigned, KXLACKOFROOM> lacking;  // by job
} steps;

// What a quota leaves may show only when it is taken. Gives the error number, or 0.
int takeReserve(const std::string& directory)
{
    const UniqueFd file(::open(directory.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    return !file || ::fallocate(file.get(), 0, 0, KXDiskReserve(directory)) == 0 || errno == EOPNOTSUPP ? 0 : errno;
}

// On a disk with little room nothing is taken to find out: what writes there at that moment would find none.
bool isQuotaUsedUp(const std::string& directory)
{
    const std::int64_t reserve = KXDiskReserve(directory);
    return KXLeftOfQuota(directory) < reserve ||
           (GetFreeDiskSpace(directory) > 2 * reserve && takeReserve(directory) == EDQUOT);
}

void warnThatJobsWait(const std::string& directory)
{
    constexpr auto pause = 10min;
    static std::mutex mutex;
    static std::map<std::string, CLOCK::time_point> warned;  // by what was said
    const std::string why = KXWhyNotWritable(directory);
    const std::string warning =
        !why.empty() ? why + ". Jobs wait until that is possible"
        : isQuotaUsedUp(directory)
            ? "The disk quota of the server's user is used up, jobs wait for room in " + directory
            : "The disk of " + directory + " is full, jobs wait for room";
    const std::lock_guard lock(mutex);
    const auto [last, is_first] = warned.try_emplace(warning, CLOCK::now());
    if (!is_first && CLOCK::now() - last->second < pause) return;
    last->second = CLOCK::now();
    KXLOG(LOG_LEVEL_WARNING, "%s", warning.c_str());
}

// Finished jobs go for it, as makeRoomIn says.
bool hasRoom(const std::string& directory, std::uint64_t bytes, std::uint64_t in_all)
{
    return KXWhyNotWritable(directory).empty() &&
           (static_cast<std::uint64_t>(GetFreeDiskSpace(directory)) >= in_all || makeRoomIn(directory, bytes, in_all));
}

// Where pages are written, and where Ghostscript keeps what it has read of them.
bool isLow()
{
    const SERVERVARIABLES& server = *KXGetVariables();
    for (const std::string& directory : {server.print_dir, server.temp_dir}) {
        const auto reserve = static_cast<std::uint64_t>(KXDiskReserve(directory));
        if (hasRoom(directory, reserve, reserve)) continue;
        warnThatJobsWait(directory);
        return true;
    }
    return false;
}

// Whether jobs make the disk low, and not what others have there. Waiting changes nothing then.
bool isLowByJobs(const std::string& directory)
{
    if (GetFreeDiskSpace(directory) >= KXDiskReserve(directory)) return false;
    std::map<std::string, std::uint64_t> documents;  // which their pages share
    std::uint64_t bytes = 0;
    for (const KXQUEUE queue :
         {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT, QUEUE_ASSET})
        for (const auto& job : KXJobGetGenericQueue(queue)) {
            if (!job->output_pages.empty()) bytes += job->size;
            documents[receivedFile(*job).path] = receivedFile(*job).size;
        }
    if (KXHasDiskOfPages(KXGetVariables()->spool_dir))
        for (const auto& [path, size] : documents) bytes += size;
    return bytes > static_cast<std::uint64_t>(GetTotalDiskSpace(directory)) / 2;
}

// For a page beside which nothing else can leave.
bool mayHaveLastTry(const std::string& directory)
{
    if (isLowByJobs(directory)) return true;
    if (isLow()) return false;
    const bool has_room = takeReserve(directory) == 0;
    if (!has_room) warnThatJobsWait(directory);
    return has_room;
}

bool isSheet(KXQUEUE queue) { return queue == QUEUE_NEST || queue == QUEUE_DUPLEX; }
bool isImaged(KXQUEUE queue) { return queue == QUEUE_IMAGE || queue == QUEUE_ASSET; }
bool hasStepsToGo(KXQUEUE queue) { return isImaged(queue) || isSheet(queue) || queue == QUEUE_RENDER; }

// Whether the other one waits for this page, or is printed with it.
bool sharesSheet(const KXJOB& other, const KXJOB& page)
{
    if (!isSheet(other.queue)) return false;
    if (other.queue == page.queue && other.status == JOBSTATUS_ACTIVE)
        return KXJobPrinterId(other) == KXJobPrinterId(page);
    if (other.draxel_frame) return other.origin_id == page.origin_id;
    return other.queue == QUEUE_DUPLEX && other.document == page.document &&
           firstPageOfSheet(other) == firstPageOfSheet(page);
}

struct OTHERS {                                        // what lies on the disk beside a page
    std::vector<std::shared_ptr<const KXJOB>> behind;  // those that can give way to it, the last one last
    bool leave = false;                                // there are more, on their way to a printer
};

OTHERS othersBeside(const KXJOB& page)
{
    std::vector<std::shared_ptr<const KXJOB>> all;
    const auto age = [](const KXJOB& job) { return std::pair(job.document, job.document_page); };
    std::map<int, std::pair<unsigned, unsigned>> next{{KXJobPrinterId(page), age(page)}};  // each printer's next page
    for (const KXQUEUE queue : {QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT})
        for (auto& other : KXJobGetGenericQueue(queue)) {
            if (other->id == page.id || sharesSheet(*other, page)) continue;
            if (other->status == JOBSTATUS_WAITING) {
                auto& first = next.try_emplace(KXJobPrinterId(*other), age(*other)).first->second;
                first = std::min(first, age(*other));
            }
            all.push_back(std::move(other));
        }
    const auto place = [&](const KXJOB& job) {
        return std::tuple(job.status > JOBSTATUS_WAITING, next[KXJobPrinterId(job)] != age(job), job.document,
                          job.document_page, job.id);
    };
    OTHERS others;
    for (const auto& other : all)
        if (other->status != JOBSTATUS_ACTIVE && place(*other) > place(page) && canBeImagedAgain(*other))
            others.behind.push_back(other);
        else if (other->status <= JOBSTATUS_WAITING) others.leave = true;
    std::ranges::sort(others.behind, {}, [&](const auto& other) { return place(*other); });
    return others;
}

// Little more than a page had would waste a try for each small one that leaves.
std::uint64_t notablyMoreThan(std::int64_t had) { return static_cast<std::uint64_t>(had + had / 8); }

// What becomes free when the page gives way. Its size leaves out the previews, which are most of a small page.
std::uint64_t bytesOnDisk(const KXJOB& page)
{
    std::uint64_t bytes = page.size;
    for (const std::string& preview : {page.imaged_preview, page.rendered_preview}) {
        std::error_code missing;
        const std::uintmax_t size = std::filesystem::file_size(preview, missing);
        if (!missing) bytes += size;
    }
    return bytes;
}

// The bytes that become free. None: somebody works on the page by now.
std::optional<std::uint64_t> letGiveWay(const KXJOB& page, const std::string& to_whom)
{
    const std::uint64_t bytes = bytesOnDisk(page);
    if (KXJobGiveWay(page.id) != 0) return std::nullopt;
    noteRemovedBytes(KXGetVariables()->print_dir, bytes);
    KXLOG(LOG_LEVEL_JOB, "Job %s gives way to %s on the full disk and is imaged again", page.name.c_str(),
          to_whom.c_str());
    return bytes;
}

// Pages may wait for a printer that is off. So that documents for the others still come in, all but the next page of
// each printer give way to them, if that is enough.
bool makesRoomForDocument(const std::string& directory, std::uint64_t bytes)
{
    if (!KXHasDiskOfPages(directory) || !KXWhyNotWritable(directory).empty()) return false;
    KXJOB arriving;
    arriving.id = arriving.document = std::numeric_limits<unsigned>::max();
    std::vector<std::shared_ptr<const KXJOB>> behind = othersBeside(arriving).behind;
    const auto free = [&] { return static_cast<std::uint64_t>(KXFreeAfterRemovals(directory, bytes)); };
    std::uint64_t most = free();
    for (const auto& page : behind) most += bytesOnDisk(*page);
    if (most < bytes) return false;
    do {  // some file systems take a while to show what is free now
        for (std::uint64_t soon = free(); soon < bytes && !behind.empty(); behind.pop_back())
            soon += letGiveWay(*behind.back(), "a document that arrives").value_or(0);
        if (makeRoomIn(directory, bytes)) return true;
    } while (!behind.empty() && free() < bytes);
    return false;
}

// More than was too little for the page, or 0, and at least the reserve.
bool makesRoomFor(const KXJOB& page, std::int64_t too_little)
{
    const std::string& directory = KXGetVariables()->print_dir;
    const auto reserve = static_cast<std::uint64_t>(KXDiskReserve(directory));
    const std::uint64_t wanted = std::max(reserve, notablyMoreThan(too_little));
    for (;;) {
        if (makeRoomIn(directory, wanted)) return !isLow();
        if (!KXWhyNotWritable(directory).empty()) {
            warnThatJobsWait(directory);
            return false;
        }
        const OTHERS others = othersBeside(page);
        if (others.behind.empty()) return !others.leave && mayHaveLastTry(directory);
        std::uint64_t most = freeBesideFinishedJobs(directory, wanted);
        for (const auto& other : others.behind) most += bytesOnDisk(*other);
        if (others.leave && most < wanted) return false;  // first those in front must leave
        const KXJOB& last = *others.behind.back();
        const std::int64_t had = GetFreeDiskSpace(directory) + static_cast<std::int64_t>(last.size);
        std::unique_lock lock(steps.mutex);
        steps.lacking[last.id] = {KXLACKOFROOM::MORE, had};  // or both would take the room from each other
        lock.unlock();
        if (letGiveWay(last, "job " + page.name)) continue;
        lock.lock();
        steps.lacking.erase(last.id);
        return false;
    }
}

// Nothing can ever give the page more than it had.
bool isTooLarge(const KXJOB& page, std::int64_t was_free)
{
    const std::string& directory = KXGetVariables()->print_dir;
    const OTHERS others = othersBeside(page);  // looked at first: one that finishes now is room to be made
    if (makeRoomIn(directory, notablyMoreThan(was_free))) return false;
    if (!others.behind.empty() || others.leave || !mayHaveLastTry(directory)) return false;
    KXLOG(LOG_LEVEL_ERROR, "Job %s needs more room than the disk of %s can give it, which is %.0f MB",
          page.name.c_str(), directory.c_str(), static_cast<double>(was_free) / 1e6);
    return true;
}

// After a try that found no room. False: the page is too large.
bool mayWait(const KXJOB& page, KXLACKOFROOM lack)
{
    if (lack.what == KXLACKOFROOM::MORE && isTooLarge(page, lack.was_free)) return false;
    const std::lock_guard lock(steps.mutex);
    steps.lacking[page.id] = lack;
    return true;
}

void keepOthersWaitingLocked(unsigned job_id)
{
    steps.next_alone = job_id;
    steps.one_waits = CLOCK::now();
}

// Steps run side by side until a page needs the disk to itself. `lack` is why this one has waited.
bool mayRunBesideOthers(unsigned job_id, const std::optional<KXLACKOFROOM>& lack)
{
    constexpr auto between_looks = 3s;
    const std::lock_guard lock(steps.mutex);
    const bool another_is_next = steps.next_alone != job_id && CLOCK::now() - steps.one_waits < between_looks;
    if (steps.one_runs_alone || another_is_next) return false;
    if (!lack || lack->what == KXLACKOFROOM::MORE || steps.running == 0) return true;
    keepOthersWaitingLocked(job_id);
    return false;
}

// It begins in a moment, on another thread.
void letIn(unsigned job_id, const KXLACKOFROOM& lack)
{
    const std::lock_guard lock(steps.mutex);
    if (lack.what == KXLACKOFROOM::A_TRY_ALONE) keepOthersWaitingLocked(job_id);
}

// As mayWait, where the full disk isn't that of the pages and only scratch files lie on it. Pages and finished jobs
// stay.
bool mayWaitForOtherDisk(const KXJOB& page, KXLACKOFROOM lack, const std::string& directory)
{
    const auto reserve = static_cast<std::uint64_t>(KXDiskReserve(directory));
    if (lack.what != KXLACKOFROOM::MORE || !hasRoom(directory, reserve, reserve)) return mayWait(page, {});
    KXLOG(LOG_LEVEL_ERROR, "Job %s needs more room for scratch files than there is in %s", page.name.c_str(),
          directory.c_str());
    return false;
}

std::optional<KXLACKOFROOM> lackOf(unsigned job_id)
{
    const std::lock_guard lock(steps.mutex);
    const auto found = steps.lacking.find(job_id);
    return found == steps.lacking.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace

std::int64_t KXDiskReserve(const std::string& directory)
{
    constexpr std::int64_t usual = 150 << 20;
    return std::min(usual, GetTotalDiskSpace(directory) / 8);
}

bool KXHasDiskOfPages(const std::string& directory)
{
    struct stat own, pages;
    return ::stat(directory.c_str(), &own) == 0 && ::stat(KXGetVariables()->print_dir.c_str(), &pages) == 0 &&
           own.st_dev == pages.st_dev;
}

std::string KXWhyNotWritable(const std::string& directory)
{
    // After an error the kernel may refuse all writes without calling the file system read-only.
    const auto refusesFiles = [&] {
        const UniqueFd file(::open(directory.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
        return !file && (errno == EROFS || errno == EIO);
    };
    if (::access(directory.c_str(), W_OK) == 0 && !refusesFiles()) return {};
    return "Cannot write to " + directory + ": " + std::strerror(errno);
}

bool KXHasRoomToReceive(const std::string& directory, std::uint64_t bytes, std::uint64_t still_to_come)
{
    // A disk full of documents that can't be imaged would never empty. What nodes have made can be printed.
    const bool documents = directory == KXGetVariables()->spool_dir;
    const auto stays_free = static_cast<std::uint64_t>(documents ? 2 * KXDiskReserve(directory) : 0);
    const std::uint64_t in_all = std::max(bytes, still_to_come) + stays_free;
    if (hasRoom(directory, bytes + stays_free, in_all) || (documents && makesRoomForDocument(directory, in_all)))
        return true;
    warnThatJobsWait(directory);
    return false;
}

bool KXRoomToReceive(const std::string& directory, std::uint64_t bytes, std::uint64_t still_to_come)
{
    constexpr std::chrono::milliseconds patience = 10s, between_looks = 500ms;
    if (std::max(bytes, still_to_come) > static_cast<std::uint64_t>(GetTotalDiskSpace(directory))) return false;
    const auto end = CLOCK::now() + patience;
    while (!KXHasRoomToReceive(directory, bytes, still_to_come))
        if (CLOCK::now() >= end || KX_sleepCancelAllowed(between_looks, threadpoolOwnAbortFlag())) return false;
    return true;
}

std::function<bool(const KXJOB&)> KXRoomForSteps(KXQUEUE queue)
{
    return [=, low = std::optional<bool>(), on_low_disk = std::map<int, bool>()](const KXJOB& job) mutable {
        const std::optional<KXLACKOFROOM> lack = lackOf(job.id);
        if (!mayRunBesideOthers(job.id, lack)) return false;
        if (lack) {
            const bool has_room = makesRoomFor(job, lack->was_free);
            if (has_room) letIn(job.id, *lack);
            return has_room;
        }
        // Imaged pages go on while it is low, but not while it is away.
        if (!low) low = isImaged(queue) ? isLow() : !KXWhyNotWritable(KXGetVariables()->print_dir).empty();
        if (!*low) return true;
        const auto [answer, is_first] = on_low_disk.try_emplace(KXJobPrinterId(job));  // of its printer
        if (is_first) answer->second = makesRoomFor(job, 0);
        return answer->second;
    };
}

bool KXTellWhetherItHasRoom(const KXJOB& job, bool has_room)
{
    if (has_room != job.waits_for.empty())
        KXJobUpdate(job.id, [has_room](KXJOB& queued) { queued.waits_for = has_room ? "" : room_on_the_disk; });
    return has_room;
}

bool KXPagesLackRoom()
{
    const auto waits = [](unsigned id) {
        const auto job = KXJobFindByJobIDReadonly(id);
        return job && job->status <= JOBSTATUS_WAITING && hasStepsToGo(job->queue);
    };
    {
        const std::lock_guard lock(steps.mutex);
        std::erase_if(steps.lacking, [&](const auto& page) { return !waits(page.first); });
        if (!steps.lacking.empty()) return true;
    }
    return isLow();
}

bool KXRanOutOfRoom(const KXJOB& job)
{
    const std::int64_t free = GetFreeDiskSpace(KXGetVariables()->print_dir);
    std::unique_lock lock(steps.mutex);
    const bool alone = steps.running == 0;
    lock.unlock();
    return mayWait(job, alone ? KXLACKOFROOM{KXLACKOFROOM::MORE, free} : KXLACKOFROOM{});
}

KXPAGEWRITER::KXPAGEWRITER(const KXJOB& job) { begin(job.id); }
KXPAGEWRITER::~KXPAGEWRITER() { end(); }

void KXPAGEWRITER::begin(unsigned job_id)
{
    was_free_ = GetFreeDiskSpace(KXGetVariables()->print_dir);
    const std::lock_guard lock(steps.mutex);
    const auto lacking = steps.lacking.extract(job_id);
    // Another step that was let in at the same moment may have begun, or begins now and ends that.
    alone_ = lacking && lacking.mapped().what == KXLACKOFROOM::A_TRY_ALONE && steps.running == 0;
    steps.one_runs_alone = alone_;
    if (alone_) steps.one_waits = {};
    ++steps.running;
}

void KXPAGEWRITER::end()
{
    const std::lock_guard lock(steps.mutex);
    if (alone_) steps.one_runs_alone = false;
    --steps.running;
}

bool KXPAGEWRITER::mayGoOn(const KXJOB& next_page)
{
    end();
    const bool room = KXRoomForSteps(next_page.queue)(next_page);
    begin(next_page.id);
    return room;
}

bool KXPAGEWRITER::mayTryAgain(const KXJOB& job, const std::string& full_directory)
{
    std::unique_lock lock(steps.mutex);
    const bool was_alone = alone_ && steps.one_runs_alone;
    lock.unlock();
    const KXLACKOFROOM lack = was_alone ? KXLACKOFROOM{KXLACKOFROOM::MORE, was_free_} : KXLACKOFROOM{};
    const bool on_disk_of_pages = full_directory.empty() || KXHasDiskOfPages(full_directory);
    return on_disk_of_pages ? mayWait(job, lack) : mayWaitForOtherDisk(job, lack, full_directory);
}
