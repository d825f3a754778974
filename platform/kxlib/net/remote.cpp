/*
 * Fetches files over FTP with libcurl and turns what an input filter's plug-in reports into jobs
 * of the spool queue. A session has one easy handle, whose options last from call to call, and a
 * DRIVER, whose multi handle keeps the connection between transfers. Each operation sets the path,
 * then its options, then runs the transfer to its end. The caller's abort flag and a stop flag for
 * all sessions are looked at between waits. KXPollInputFilter needs no session: it polls, notes
 * new job numbers, queues the jobs and notes them again.
 */
#include "kxlib/net/remote.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/transfer.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/store/sync.h"

#include <algorithm>
#include <ctime>
#include <sys/stat.h>

namespace {

// Atomic because the thread that stops the sessions is not the one that runs a transfer. Nothing
// here clears it again.
std::atomic<bool> sessions_stopped = false;

bool isAborted(const ABORTFLAG* abort) { return sessions_stopped || (abort && *abort != 0); }

// Drives one transfer of a connection at a time.
class DRIVER {
public:
    DRIVER() : multi_(curl_multi_init()) {}
    DRIVER(const DRIVER&) = delete;
    ~DRIVER() { curl_multi_cleanup(multi_); }

    CURLcode run(CURL* transfer, const ABORTFLAG* abort)
    {
        // A data connection that is ready before curl waits for it tells nobody, so no wait is longer than this.
        constexpr int at_most = 100;
        // Stands for a transfer that left the loop without a result, through an abort or an error
        // of the multi handle, so that run() reports a failure then.
        CURLcode result = CURLE_ABORTED_BY_CALLBACK;
        int running = 1;
        curl_multi_add_handle(multi_, transfer);
        // Both flags are looked at after each round, so with waits of at most 100 ms an abort is
        // noticed after about a tenth of a second.
        while (curl_multi_perform(multi_, &running) == CURLM_OK && running > 0 && !isAborted(abort))
            if (curl_multi_poll(multi_, nullptr, 0, at_most, nullptr) != CURLM_OK) break;
        int left;
        while (const CURLMsg* const message = curl_multi_info_read(multi_, &left))
            if (message->msg == CURLMSG_DONE) result = message->data.result;
        // Removing the handle also ends a transfer that is still under way. It has to happen
        // before the handle is used or replaced by the next call.
        curl_multi_remove_handle(multi_, transfer);
        return result;
    }

private:
    CURLM* multi_;  // keeps the connection
};

// "Dec 26 08:00", "Dec 26 2025" or "12-26-25 08:00AM", as lists give it. 0: unknown.
std::int64_t timeOf(const std::string& text)
{
    const std::time_t now = std::time(nullptr);
    std::tm today{}, time{};
    gmtime_r(&now, &today);
    char half = 0;
    // The form with dashes: "12-26-25 08:00AM" gives month 12, day 26, year 25 and 'A'. The two
    // other forms begin with a letter and fail at the first number.
    if (std::sscanf(text.c_str(), "%d-%d-%d %d:%d%c", &time.tm_mon, &time.tm_mday, &time.tm_year, &time.tm_hour,
                    &time.tm_min, &half) == 6) {
        time.tm_mon -= 1;
        // tm_year counts from 1900: 25 becomes 125, which is 2025, while 99 stays 1999.
        time.tm_year += time.tm_year < 70 ? 100 : 0;
        // 12 AM is hour 0 and 12 PM is hour 12, hence the remainder before the half day is added.
        time.tm_hour = time.tm_hour % 12 + (half == 'P' ? 12 : 0);
        return ::timegm(&time);
    }
    const auto inYear = [&text](int year) {
        return std::max<std::int64_t>(0, curl_getdate((text + " " + std::to_string(year)).c_str(), nullptr));
    };
    // Without a time of day the text has its year already. curl_getdate answers -1 for what it
    // can't read, which becomes 0.
    if (text.find(':') == text.npos) return std::max<std::int64_t>(0, curl_getdate(text.c_str(), nullptr));
    const std::int64_t this_year = inYear(1900 + today.tm_year);  // without a year: within the last twelve months
    // On 3 January 2026, "Dec 26 08:00" is first read as December 2026, which lies ahead, and so
    // becomes 2025. The day of slack is for servers whose clock or zone is ahead of UTC.
    return this_year > now + 86400 ? inYear(1899 + today.tm_year) : this_year;
}

// libcurl calls this for each entry that matches the pattern. Skipping each one yields the list
// without fetching a file. Links, devices and names that are not plain are left out; unknown
// permissions leave only the type bits in the mode.
long takeEntry(const void* information, void* entries, int)
{
    const auto& file = *static_cast<const curl_fileinfo*>(information);
    const bool directory = file.filetype == CURLFILETYPE_DIRECTORY;
    if (isPlainFileName(file.filename) && (directory || file.filetype == CURLFILETYPE_FILE))
        static_cast<std::vector<DIRENTRY>*>(entries)->push_back(
            {.name = file.filename,
             .mode = (directory ? S_IFDIR : S_IFREG) | (file.flags & CURLFINFOFLAG_KNOWN_PERM ? file.perm : 0u),
             .size = static_cast<std::uint64_t>(std::max<curl_off_t>(0, file.size)),
             .modified_time = file.strings.time ? timeOf(file.strings.time) : 0});
    return CURL_CHUNK_BGN_FUNC_SKIP;
}

// libcurl passes a size of 1, so the items written are bytes; a smaller number than it handed
// over, as on a full disk, makes it end the transfer with an error.
std::size_t writeFile(const char* data, std::size_t size, std::size_t count, void* file)
{
    return std::fwrite(data, size, count, static_cast<FILE*>(file));
}

}  // namespace

struct REMOTESESSION::STATE {
    std::string url, host;
    CURLHANDLE handle = newTransfer("ftp");
    // Apart from the easy handle, so that list() can replace that one without a new login.
    DRIVER driver;

    // "/a b" becomes "%2Fa%20b".
    void setPath(const std::string& path, const char* pattern = "")
    {
        std::string coded = url + '/';
        // Codes the path part by part, so that "#", "%" or a blank in a name can't change the URL,
        // while the slashes go on separating directories. The bound is inclusive for the sake of
        // an empty part at the end.
        for (std::size_t from = 0; from <= path.size();) {
            const std::size_t slash = std::min(path.find('/', from), path.size());
            if (char* const part = curl_easy_escape(handle.get(), path.substr(from, slash - from).c_str(), 0)) {
                coded += part;
                curl_free(part);
            }
            // Only a slash at the very start becomes "%2F", which makes the server begin at its
            // root; without it, the path counts from the login's directory.
            if (slash < path.size()) coded += slash == 0 ? "%2F" : "/";
            from = slash + 1;
        }
        if (*pattern && !path.empty() && path.back() != '/') coded += '/';
        curl_easy_setopt(handle.get(), CURLOPT_URL, (coded + pattern).c_str());
    }
    int run(const char* what, const std::string& path, const ABORTFLAG* abort, CURLcode also_good = CURLE_OK)
    {
        const CURLcode result = driver.run(handle.get(), abort);
        if (result == CURLE_OK || result == also_good) return 0;
        // An abort is the caller's wish and is not logged, though it returns -1 like other
        // failures.
        if (!isAborted(abort))
            KXLOG(LOG_LEVEL_ERROR, "Cannot %s %s on %s: %s", what, path.c_str(), host.c_str(),
                  curl_easy_strerror(result));
        return -1;
    }
};

REMOTESESSION::REMOTESESSION() : state_(std::make_unique<STATE>()) {}
REMOTESESSION::~REMOTESESSION() = default;

std::unique_ptr<REMOTESESSION> FtpOpen(const std::string& host, const std::string& user, const std::string& password)
{
    std::unique_ptr<REMOTESESSION> session(new REMOTESESSION);
    REMOTESESSION::STATE& s = *session->state_;
    if (!s.handle || host.empty()) return nullptr;
    s.host = host;
    s.url = urlOf("ftp", host);
    if (!user.empty()) {
        curl_easy_setopt(s.handle.get(), CURLOPT_USERNAME, user.c_str());
        curl_easy_setopt(s.handle.get(), CURLOPT_PASSWORD, password.c_str());
    }
    s.setPath("");
    // Without a body this only connects and logs in. The connection then waits in the driver for
    // the first real transfer.
    curl_easy_setopt(s.handle.get(), CURLOPT_NOBODY, 1L);
    const int result = s.run("log in", "", nullptr);
    // Has to be taken back, or later transfers would bring no content.
    curl_easy_setopt(s.handle.get(), CURLOPT_NOBODY, 0L);
    return result == 0 ? std::move(session) : nullptr;
}

std::unique_ptr<REMOTESESSION> FtpRemotefsOpen(const std::string& host, const std::string& plugin_file)
{
    KXLOG(LOG_LEVEL_ERROR, "Remote file systems are not supported: %s for host %s", plugin_file.c_str(), host.c_str());
    return nullptr;
}

std::unique_ptr<REMOTESESSION> FtpAgentOpen(const std::string& agent_host)
{
    KXLOG(LOG_LEVEL_ERROR, "Agents are not supported: %s", agent_host.c_str());
    return nullptr;
}

int REMOTESESSION::list(const std::string& directory, std::vector<DIRENTRY>& entries)
{
    // On a handle that has been used before, libcurl 7.88 never frees the entries of a listing. The connection stays.
    if (CURL* const fresh = curl_easy_duphandle(state_->handle.get())) state_->handle.reset(fresh);
    // Taken only now, since the reset above frees the old handle. The copy has the same options,
    // such as the login and the speed limit.
    CURL* const handle = state_->handle.get();
    entries.clear();
    state_->setPath(directory, "*");
    curl_easy_setopt(handle, CURLOPT_WILDCARDMATCH, 1L);
    curl_easy_setopt(handle, CURLOPT_CHUNK_BGN_FUNCTION, takeEntry);
    curl_easy_setopt(handle, CURLOPT_CHUNK_DATA, &entries);
    // An empty directory has nothing that matches "*", which libcurl reports as a missing file. No
    // abort flag is passed, so only the stop of all sessions interrupts a list.
    const int result = state_->run("list", directory, nullptr, CURLE_REMOTE_FILE_NOT_FOUND);  // nothing is in it
    // Otherwise get() would take its path for a pattern and the callback would write to `entries`,
    // which belongs to this call's caller.
    curl_easy_setopt(handle, CURLOPT_WILDCARDMATCH, 0L);
    return result;
}

int REMOTESESSION::get(const std::string& remote_path, const std::string& local_path, const ABORTFLAG* abort)
{
    KXREPLACEFILE file(local_path);
    if (!file.stream()) return -1;
    state_->setPath(remote_path);
    curl_easy_setopt(state_->handle.get(), CURLOPT_WRITEFUNCTION, writeFile);
    // Set anew for each file, as the stream lasts no longer than this call.
    curl_easy_setopt(state_->handle.get(), CURLOPT_WRITEDATA, file.stream());
    // Only a complete transfer is committed, so a failed or aborted one doesn't replace an
    // existing local file.
    return state_->run("fetch", remote_path, abort) == 0 ? file.commit() : -1;
}

// The limit is in bytes a second: 4 gives 2097152, and 0 lifts it. It holds for later transfers
// too.
void REMOTESESSION::setNice(int nice)
{
    curl_easy_setopt(state_->handle.get(), CURLOPT_MAX_RECV_SPEED_LARGE,
                     static_cast<curl_off_t>(nice > 0 ? (8 << 20) / nice : 0));
}

void KXStopRemoteSessions() { sessions_stopped = true; }

int FtpGetFiles(REMOTESESSION& session, const std::string& remote_dir, const std::string& local_dir,
                const std::string& remote_name, const std::string& local_name, const ABORTFLAG* abort)
{
    if (!isPlainFileName(local_name)) return -1;
    // An empty directory gets no slash, since a slash in front would turn a path from the login's
    // directory into one from the root.
    const bool slash = !remote_dir.empty() && remote_dir.back() != '/';
    return session.get(remote_dir + (slash ? "/" : "") + remote_name, local_dir + "/" + local_name, abort);
}

// A job's number is noted before it is queued, with this bit, and once more afterwards without it: so a kill or a power
// cut in between neither loses nor doubles it.
static constexpr unsigned not_queued_yet = 1u << 31;

int KXPollInputFilter(const SYSTEMSETTINGS& settings, const DBASEFILEINFO& info, INPUTFILTER& filter, unsigned& options)
{
    const char* const plugin = filter.plugin_file_name.c_str();
    // Stays loaded until the function returns, as `poll` points into it.
    const std::unique_ptr<void, decltype(&KXDllClose)> module(KXDllOpen(kxinputfilters, filter.plugin_file_name),
                                                              &KXDllClose);
    const auto poll = module ? KXDllSymbol<decltype(InputFilterPoll)>(module.get(), "InputFilterPoll") : nullptr;
    if (!poll) KXLOG(LOG_LEVEL_ERROR, "Input filter %s can't poll %s", plugin, info.name.c_str());
    const int result = poll ? poll(settings, info, filter, options) : -1;
    // Returns before the time of the poll is stored, so a failed poll leaves the stored filter as
    // it was.
    if (result != 0) {
        options |= POLL_UNCHANGED;
        return -1;
    }

    // Somebody may have edited the input filter during the poll.
    filter.last_poll = std::time(nullptr);
    // Hence the filter is read again and only the three fields that belong to the poll are copied;
    // writing back `filter` as a whole would undo such an edit.
    if (std::optional<INPUTFILTER> stored = KXGetDBFileUsingId<TYPE_INPUTFILTER>(info.id)) {
        stored->last_poll = filter.last_poll;
        stored->joblist_key = filter.joblist_key;
        stored->pollcache_key = filter.pollcache_key;
        KXPutDBFileUsingId<TYPE_INPUTFILTER>(info.id, *stored);
    }

    std::vector<POLLEDJOB> jobs = KXGetDBFileUsingKey(filter.joblist_key).value_or(std::vector<POLLEDJOB>{});
    // True only when the list is stored and synced. Queueing relies on that.
    const auto note = [&] {
        if (KXPutDBFileUsingKey(filter.joblist_key, jobs) == 0 && KXSyncOwnItems() == 0) return true;
        KXLOG(LOG_LEVEL_ERROR, "Cannot note which jobs of %s are queued", info.name.c_str());
        return false;
    };
    bool is_new = false, queued = false;
    // A job number of 0 marks an entry that is new in the list. Number 1234 is noted as
    // 0x800004D2, which is 1234 with the highest bit set.
    for (POLLEDJOB& polled : jobs)
        if (polled.job_id == 0) {
            polled.job_id = AllocateJobNo() | not_queued_yet;
            is_new = true;
        }
    if (is_new && !note()) jobs.clear();  // the next poll tries again
    for (POLLEDJOB& polled : jobs) {
        // Entries that an interrupted poll left with the bit set are taken up here as well, not
        // only those of this poll.
        if (!(polled.job_id & not_queued_yet)) continue;
        const unsigned id = polled.job_id & ~not_queued_yet;
        KXJOB job{.ownership = info.ownership,
                  .name = polled.name,
                  .id = id,
                  .status = JOBSTATUS_WAITING,
                  .queue = QUEUE_SPOOL,
                  .pagesetup_key = polled.pagesetup_key,
                  .inputfilter_key = info.key,
                  .size = polled.size,
                  .source = polled.owner.empty() ? info.name : polled.owner,
                  .input_pages = {{.size = polled.size, .received_files = polled.files}}};
        job.flags = KXGetJobFlagsForPagesetup(polled.pagesetup_key);
        job.flags2 = KXGetJobFlags2ForPagesetup(polled.pagesetup_key);
        if (filter.flags & INPUTFILTER_IN_PLACE) job.flags |= JOB_FILES_IN_PLACE;
        // If the job is in the queue already, a former poll got as far as adding it, and only the
        // bit is left to clear. After a break the remaining entries keep their bit for the next
        // poll.
        if (!KXJobFindByJobIDReadonly(id) && KXJobAddToQueue(std::move(job)) != 0) break;  // no room
        polled.job_id = id;
        queued = true;
    }
    if (queued) {
        // The queue must be on disk before the list without the bits is; the other way round, a
        // power cut could lose a job. If the sync fails, the stored bits remain.
        if (KXSyncJobs() == 0) note();
        options &= ~POLL_UNCHANGED;
    }
    return 0;
}
