/*
 * Takes messages from all threads and passes them to four places: the step working on the job, a
 * backlog in memory, the log file or standard error, and listeners. deliver is the path they
 * share: it stamps and tidies the message, lets mayLog limit what one place in the program may
 * log, asks the thread's filter and the level, then stores and writes under the log's mutex.
 * Listeners are called with neither mutex held, so they may use the log themselves. Which job a
 * message belongs to comes from a thread-local number that KXLOGJOB and KXSTEPLOG set.
 */
#include "kxlib/log/log.h"

#include "kxlib/files/full_disk.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/items/job.h"
#include "kxlib/log/filter.h"
#include "kxlib/log/step.h"
#include "kxlib/net/budget.h"
#include "kxlib/system/text.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <deque>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace {

constexpr std::size_t backlog_size = 20000;

struct LISTENER {
    int id;
    std::function<void(const LOGMESSAGE&)> hear;
    std::shared_mutex delivering;  // shared while it hears a message
    std::atomic<bool> gone = false;
};

struct PLACE {  // in the program, that logs
    PACE pace;
    unsigned left_out = 0;
};
using PLACES = std::map<std::pair<const void*, int>, PLACE>;

// Of 100 different messages the step keeps 1 to 20 and 81 to 100: how it began and how it ended.
constexpr std::size_t first_kept = 20, last_kept = 20;  // messages of a step
constexpr std::size_t longest_kept = 1000;              // bytes
const PACE pace_of_step(1000, 600);

}  // namespace

struct KXSTEPLOG::STEP {  // with the log's mutex
    unsigned job_id;
    KXFAILURECAUSE cause = FAILURE_OF_ITS_OWN;
    std::string full_directory;
    std::vector<LOGMESSAGE> first;
    std::deque<LOGMESSAGE> last;
    PLACES places;

    void keep(const LOGMESSAGE& message)
    {
        if (std::ranges::count(first, message.text, &LOGMESSAGE::text)) return;  // once is enough
        if (first.size() < first_kept) return first.push_back(message);
        last.push_back(message);
        if (last.size() > last_kept) last.pop_front();
    }
};

namespace {

// Two mutexes that aren't held together here, so there is no order to keep between them.
struct LOGSTATE {
    std::mutex mutex;  // all up to the file's size
    PLACES places;     // that log for no step
    // Not owned: ~KXSTEPLOG takes its pointer out before the step is freed.
    std::vector<KXSTEPLOG::STEP*> steps;
    std::deque<std::shared_ptr<const LOGMESSAGE>> backlog;
    std::size_t backlog_bytes = 0;
    std::string path;
    UniqueFd file;
    std::size_t file_size = 0;
    std::mutex listeners_mutex;
    std::vector<std::shared_ptr<LISTENER>> listeners;
    int next_listener = 1;
};

// Never destroyed: threads may log until the process is gone.
LOGSTATE& state()
{
    static LOGSTATE* const state = new LOGSTATE;
    return *state;
}

std::atomic<unsigned> highest_level = 5;
thread_local unsigned current_job = 0;
thread_local bool in_listener = false;
thread_local KXLOGFILTER* current_filter = nullptr;

bool isLogged(int level) { return level <= static_cast<int>(highest_level.load(std::memory_order_relaxed)); }

// However little the log is to hold, a job keeps its errors and warnings, and whoever is refused hears the reason.
bool isHeard(int level) { return level <= LOG_LEVEL_WARNING || isLogged(level); }

std::int64_t now() { return std::time(nullptr); }

std::string logLine(const LOGMESSAGE& message)
{
    char time[40];
    std::tm local{};
    const std::time_t seconds = message.time;
    localtime_r(&seconds, &local);
    // LogErrorTrimLogfile compares the beginning of lines with KX_ctime's text, so the time has to
    // come first and in a form that sorts.
    std::strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S %z", &local);
    return std::string(time) + ' ' + std::to_string(message.level) + ' ' + message.module + ' ' + message.routine +
           ' ' + message.text + '\n';
}

std::size_t bytesOf(const LOGMESSAGE& message)
{
    return sizeof message + message.module.size() + message.routine.size() + message.text.size();
}

// The step that works on the job, or null. One that has just passed it on may still be tidying up, so the latest
// counts. With the log's mutex.
KXSTEPLOG::STEP* stepOf(LOGSTATE& log, unsigned job_id)
{
    const auto step = std::ranges::find(log.steps.rbegin(), log.steps.rend(), job_id, &KXSTEPLOG::STEP::job_id);
    return job_id == 0 || step == log.steps.rend() ? nullptr : *step;
}

void cut(std::string& text)
{
    if (text.size() <= longest_kept) return;
    // A letter of three bytes at 999 to 1001 is dropped whole: end goes from 1000 to 999, and 999
    // bytes stay before the dots.
    std::size_t end = longest_kept;
    while (end > 0 && (text[end] & 0xC0) == 0x80) --end;  // within a letter
    text.replace(end, text.npos, "...");
}

// Whoever can make one place log without end, such as a peer or a document, fills neither the disk nor the log. The
// step keeps what it has to say of its job all the same.
bool mayLog(const void* source, int line, LOGMESSAGE& message)
{
    LOGSTATE& log = state();
    const std::lock_guard lock(log.mutex);
    KXSTEPLOG::STEP* const step = stepOf(log, message.job_id);
    // The step keeps its errors and warnings before the pace is asked, so they are there even if
    // the log leaves them out.
    if (step) {
        cut(message.text);
        if (message.level <= LOG_LEVEL_WARNING) step->keep(message);
    }
    PLACES& places = step ? step->places : log.places;
    // A place is told by the address of source and the line. LogError passes null and 0, so its
    // messages share one pace in each step and one outside of them.
    PLACE& place = places.try_emplace({source, line}, PLACE{step ? pace_of_step : LOGPACE()}).first->second;
    if (!place.pace.take()) {
        ++place.left_out;
        return false;
    }
    if (const unsigned left_out = std::exchange(place.left_out, 0))
        message.text += " (" + std::to_string(left_out) + " messages like this were left out)";
    return true;
}

// Drops what stands in the file before that place. With the log's mutex.
void dropBefore(LOGSTATE& log, std::streamoff start)
{
    std::ifstream in(log.path, std::ios::binary);
    in.seekg(start);
    const std::string beside = log.path + ".part";
    // The rest is copied to a file beside it, which then takes the log's place by rename. If any
    // of this fails, the old file stays and is written on.
    UniqueFd file(::open(beside.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_TRUNC | O_CLOEXEC, 0660));
    if (!file) return;
    std::size_t size = 0;
    bool whole = true;
    std::vector<char> block(1 << 16);
    while (whole && (in.read(block.data(), static_cast<std::streamsize>(block.size())), in.gcount() > 0)) {
        whole = ::write(file.get(), block.data(), static_cast<std::size_t>(in.gcount())) == in.gcount();
        size += static_cast<std::size_t>(in.gcount());
    }
    if (!whole || std::rename(beside.c_str(), log.path.c_str()) != 0) {
        ::unlink(beside.c_str());
        return;
    }
    // The old descriptor leads to the replaced file, so new lines would be lost without this.
    log.file = std::move(file);
    log.file_size = size;
}

void write(LOGSTATE& log, const std::string& line)
{
    if (::write(log.file ? log.file.get() : STDERR_FILENO, line.data(), line.size()) < 0) return;  // nowhere to tell it
    log.file_size += line.size();
    if (!log.file || log.file_size < largest_log) return;
    std::ifstream in(log.path, std::ios::binary);
    // Halfway is mostly within a line, so the rest of that line is read away and the kept part
    // begins with a whole one.
    in.seekg(static_cast<std::streamoff>(log.file_size / 2));
    std::string cut;
    std::getline(in, cut);
    log.file_size = 0;  // when it fails, the next try is as far away
    if (in) dropBefore(log, in.tellg());
}

void deliver(const void* source, int source_line, LOGMESSAGE message)
{
    message.time = now();
    message.job_id = current_job;
    // all three of a relayed line are a peer's
    for (std::string* const text : {&message.module, &message.routine, &message.text})
        std::ranges::replace_if(
            *text, [](unsigned char c) { return c < 0x20 || c == 0x7f; }, ' ');
    // The order matters: the step gets its copy first, the filter may change the level, and only
    // then is the level judged.
    if (!mayLog(source, source_line, message) || !KXLOGFILTER::passes(message) || !isLogged(message.level)) return;
    // By now the text holds no line break, so a message takes exactly one line; trimming relies on
    // that.
    const std::string line = logLine(message);
    // Shared, because the backlog may drop the message while listeners still hear it.
    const auto kept = std::make_shared<const LOGMESSAGE>(std::move(message));
    LOGSTATE& log = state();
    {
        const std::lock_guard lock(log.mutex);
        log.backlog.push_back(kept);
        log.backlog_bytes += bytesOf(*kept);
        while (log.backlog.size() > backlog_size || log.backlog_bytes > largest_backlog) {
            log.backlog_bytes -= bytesOf(*log.backlog.front());
            log.backlog.pop_front();
        }
        write(log, line);
    }
    // What a listener logs is kept and written but reaches no listener, or it could go on for
    // ever.
    if (in_listener) return;
    std::vector<std::shared_ptr<LISTENER>> listeners;
    {
        const std::lock_guard lock(log.listeners_mutex);
        // A copy, so that listeners can be added and removed meanwhile.
        listeners = log.listeners;
    }
    in_listener = true;
    for (const auto& listener : listeners) {
        const std::shared_lock lock(listener->delivering);
        if (!listener->gone) listener->hear(*kept);
    }
    in_listener = false;
}

}  // namespace

void KXLogMessageWithLine(const char* source, int line, const char* routine, int level, const char* format, ...)
{
    if (!isHeard(level)) return;
    // Callers may still need errno, and the calls below can change it.
    const int error = errno;
    std::va_list arguments, again;
    va_start(arguments, format);
    // The first pass only measures and uses up its arguments, so the second needs its own copy. If
    // measuring fails, the text is empty.
    va_copy(again, arguments);
    std::string text(static_cast<std::size_t>(std::max(0, std::vsnprintf(nullptr, 0, format, arguments))), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    deliver(source, line, {.module = source, .routine = routine, .text = std::move(text), .level = level});
    errno = error;
}

void LogError(const std::string& module, const std::string& routine, int level, const std::string& text)
{
    if (!isHeard(level)) return;
    deliver(nullptr, 0, {.module = module, .routine = routine, .text = text, .level = level});
}

void LogErrorSetLoglevel(unsigned highest) { highest_level = highest; }

int LogErrorLogtofile(const std::string& path)
{
    // Opened before the mutex is taken, since KXLOG takes it too. On failure the log goes on where
    // it went before.
    UniqueFd file(::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0660));
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open log file %s: %s", path.c_str(), std::strerror(errno));
        return -1;
    }
    LOGSTATE& log = state();
    const std::lock_guard lock(log.mutex);
    log.file = std::move(file);
    log.path = path;
    std::error_code error;
    // Lines are appended to what is there, so its size counts towards largest_log from the start.
    log.file_size = std::filesystem::file_size(path, error);
    if (error) log.file_size = 0;
    return 0;
}

void LogErrorTrimLogfile(std::int64_t seconds)
{
    const std::string oldest = KX_ctime(now() - seconds);
    LOGSTATE& log = state();
    const std::lock_guard lock(log.mutex);
    if (!log.file) return;
    // Lines are in order of time, so only the first one to keep is looked for.
    std::ifstream in(log.path, std::ios::binary);
    // Ends up behind the last line that is too old; 0 means that the first line is already one to
    // keep and the file stays as it is.
    std::streampos start = 0;
    std::string line;
    while (std::getline(in, line) && line.compare(0, oldest.size(), oldest) < 0) start = in.tellg();
    if (start == std::streampos(0)) return;
    struct stat whole {};
    ::fstat(log.file.get(), &whole);
    dropBefore(log, start < 0 ? std::streamoff(whole.st_size) : std::streamoff(start));  // below 0: all lines are old
}

// Scopes nest: the destructor brings back the job that was current before, not 0.
KXLOGJOB::KXLOGJOB(unsigned job_id) : before_(current_job) { current_job = job_id; }

KXLOGJOB::~KXLOGJOB() { current_job = before_; }

unsigned KXLOGJOB::current() { return current_job; }

// Messages are matched by job, so those of other threads reach the step too if they run under the
// same number.
KXSTEPLOG::KXSTEPLOG(unsigned job_id) : step_(new STEP{.job_id = job_id}), thread_(job_id)
{
    LOGSTATE& log = state();
    const std::lock_guard lock(log.mutex);
    log.steps.push_back(step_.get());
}

KXSTEPLOG::~KXSTEPLOG()
{
    LOGSTATE& log = state();
    const std::lock_guard lock(log.mutex);
    std::erase(log.steps, step_.get());
}

void KXSTEPLOG::goOnWith(unsigned job_id)
{
    const std::lock_guard lock(state().mutex);
    current_job = step_->job_id = job_id;
    step_->cause = FAILURE_OF_ITS_OWN;
    step_->full_directory.clear();
    step_->first.clear();
    step_->last.clear();
}

std::vector<LOGMESSAGE> KXSTEPLOG::messages() const
{
    const std::lock_guard lock(state().mutex);
    std::vector<LOGMESSAGE> all = step_->first;
    all.insert(all.end(), step_->last.begin(), step_->last.end());
    return all;
}

KXFAILURECAUSE KXSTEPLOG::cause() const
{
    const std::lock_guard lock(state().mutex);
    return step_->cause;
}

std::string KXSTEPLOG::fullDirectory() const
{
    const std::lock_guard lock(state().mutex);
    return step_->full_directory;
}

static void noteCause(KXFAILURECAUSE cause, const std::string& full_directory)
{
    const std::lock_guard lock(state().mutex);
    KXSTEPLOG::STEP* const step = stepOf(state(), current_job);
    // The first cause stays: later failures are often only what follows from it.
    if (!step || step->cause != FAILURE_OF_ITS_OWN) return;
    step->cause = cause;
    step->full_directory = full_directory;
}

void KXNoteFailureCause(KXFAILURECAUSE cause) { noteCause(cause, {}); }

void KXNoteWriteError(int error, const std::string& directory)
{
    if (isDiskFull(error)) noteCause(FAILURE_NO_ROOM, directory);
}

// Filters of a thread stack up, and only the newest is asked. They must end in reverse order, or
// before_ would bring back one that is gone.
KXLOGFILTER::KXLOGFILTER(std::function<bool(LOGMESSAGE&)> passes)
    : passes_(std::move(passes)), before_(std::exchange(current_filter, this))
{
}

KXLOGFILTER::~KXLOGFILTER() { current_filter = before_; }

bool KXLOGFILTER::passes(LOGMESSAGE& message)
{
    // Taken off during the call, or a filter that logs would call itself.
    KXLOGFILTER* const filter = std::exchange(current_filter, nullptr);
    const bool answer = !filter || filter->passes_(message);
    current_filter = filter;
    return answer;
}

// Oldest first, from the backlog alone: what it has dropped or never got isn't found. A null
// job_id stands for the messages of every job.
static std::vector<LOGMESSAGE> fromBacklog(int level, std::int64_t seconds, const unsigned* job_id)
{
    const std::int64_t from = now() - seconds;
    LOGSTATE& log = state();
    std::vector<LOGMESSAGE> found;
    const std::lock_guard lock(log.mutex);
    for (const auto& message : log.backlog)
        if (message->level <= level && message->time >= from && (!job_id || message->job_id == *job_id))
            found.push_back(*message);
    return found;
}

std::vector<LOGMESSAGE> GetErrorMessagesOfLevelWithBacklog(int level, std::int64_t seconds, unsigned job_id)
{
    return fromBacklog(level, seconds, &job_id);
}

std::vector<LOGMESSAGE> GetErrorMessagesWithBacklog(std::int64_t seconds)
{
    return fromBacklog(LOG_LEVEL_DETAIL, seconds, nullptr);
}

int LogErrorAddClient(std::function<void(const LOGMESSAGE&)> listener)
{
    LOGSTATE& log = state();
    const auto added = std::make_shared<LISTENER>();
    added->hear = std::move(listener);
    const std::lock_guard lock(log.listeners_mutex);
    added->id = log.next_listener++;
    log.listeners.push_back(added);
    return added->id;
}

void LogErrorRemoveClient(int id)
{
    LOGSTATE& log = state();
    std::shared_ptr<LISTENER> removed;
    {
        const std::lock_guard lock(log.listeners_mutex);
        const auto found =
            std::find_if(log.listeners.begin(), log.listeners.end(), [id](const auto& l) { return l->id == id; });
        if (found == log.listeners.end()) return;
        removed = *found;
        log.listeners.erase(found);
    }
    // The order counts: out of the list, so that no new delivery finds it; marked, for those with
    // an older copy; then the wait for one that is under way.
    removed->gone = true;
    if (in_listener) return;  // called by a listener: waiting for itself would last for ever
    // After this hear isn't running any more, so what it refers to may go.
    const std::unique_lock wait(removed->delivering);
}
