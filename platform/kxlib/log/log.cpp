#include "kxlib/log/log.h"

#include "kxlib/items/job.h"
#include "kxlib/log/filter.h"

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
#include <fstream>
#include <memory>
#include <mutex>
#include <shared_mutex>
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

struct LOGSTATE {
    std::mutex mutex;  // backlog and file
    std::deque<std::shared_ptr<const LOGMESSAGE>> backlog;
    std::string path;
    int file = -1;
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

std::int64_t now() { return std::time(nullptr); }

std::string logLine(const LOGMESSAGE& message)
{
    char time[40];
    std::tm local{};
    const std::time_t seconds = message.time;
    localtime_r(&seconds, &local);
    std::strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S %z", &local);
    return std::string(time) + ' ' + std::to_string(message.level) + ' ' + message.module + ' ' + message.routine +
           ' ' + message.text + '\n';
}

int openLog(const std::string& path) { return ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0660); }

void deliver(LOGMESSAGE message)
{
    // all three of a relayed line are a peer's
    for (std::string* const text : {&message.module, &message.routine, &message.text})
        std::ranges::replace_if(
            *text, [](unsigned char c) { return c < 0x20 || c == 0x7f; }, ' ');
    if (!KXLOGFILTER::passes(message)) return;
    const std::string line = logLine(message);
    const auto kept = std::make_shared<const LOGMESSAGE>(std::move(message));
    LOGSTATE& log = state();
    {
        const std::lock_guard lock(log.mutex);
        log.backlog.push_back(kept);
        if (log.backlog.size() > backlog_size) log.backlog.pop_front();
        const int to = log.file >= 0 ? log.file : STDERR_FILENO;
        if (::write(to, line.data(), line.size()) < 0) {}  // there is nowhere to tell it
    }
    if (in_listener) return;
    std::vector<std::shared_ptr<LISTENER>> listeners;
    {
        const std::lock_guard lock(log.listeners_mutex);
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

void KXLogMessageWithLine(const char* source, int, const char* routine, int level, const char* format, ...)
{
    if (level > static_cast<int>(highest_level.load(std::memory_order_relaxed))) return;
    const int error = errno;
    std::va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    std::string text(static_cast<std::size_t>(std::max(0, std::vsnprintf(nullptr, 0, format, arguments))), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    deliver({.module = source,
             .routine = routine,
             .text = std::move(text),
             .time = now(),
             .level = level,
             .job_id = current_job});
    errno = error;
}

void LogError(const std::string& module, const std::string& routine, int level, const std::string& text)
{
    if (level > static_cast<int>(highest_level.load(std::memory_order_relaxed))) return;
    deliver({.module = module, .routine = routine, .text = text, .time = now(), .level = level, .job_id = current_job});
}

void LogErrorSetLoglevel(unsigned highest) { highest_level = highest; }

int LogErrorLogtofile(const std::string& path)
{
    const int file = openLog(path);
    if (file < 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open log file %s: %s", path.c_str(), std::strerror(errno));
        return -1;
    }
    LOGSTATE& log = state();
    const std::lock_guard lock(log.mutex);
    if (log.file >= 0) ::close(log.file);
    log.file = file;
    log.path = path;
    return 0;
}

void LogErrorTrimLogfile(std::int64_t seconds)
{
    char oldest[40];
    const std::time_t from = now() - seconds;
    std::tm local{};
    localtime_r(&from, &local);
    std::strftime(oldest, sizeof oldest, "%Y-%m-%d %H:%M:%S", &local);

    LOGSTATE& log = state();
    const std::lock_guard lock(log.mutex);
    if (log.file < 0) return;
    // Lines are in order of time, so only the first one to keep is looked for.
    std::ifstream in(log.path, std::ios::binary);
    std::streampos start = 0;
    std::string line;
    while (std::getline(in, line) && line.compare(0, std::strlen(oldest), oldest) < 0) start = in.tellg();
    if (start == std::streampos(0)) return;
    in.clear();
    in.seekg(start < 0 ? std::streampos(0) : start);
    const std::string beside = log.path + ".part";
    const int file = ::open(beside.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_TRUNC | O_CLOEXEC, 0660);
    if (file < 0) return;
    bool whole = true;
    if (start >= 0) {
        std::vector<char> block(1 << 16);
        while (whole && (in.read(block.data(), static_cast<std::streamsize>(block.size())), in.gcount() > 0))
            whole = ::write(file, block.data(), static_cast<std::size_t>(in.gcount())) == in.gcount();
    }
    if (!whole || std::rename(beside.c_str(), log.path.c_str()) != 0) {
        ::close(file);
        ::unlink(beside.c_str());
        return;
    }
    ::close(log.file);
    log.file = file;
}

KXLOGJOB::KXLOGJOB(unsigned job_id) : before_(current_job) { current_job = job_id; }

KXLOGJOB::~KXLOGJOB() { current_job = before_; }

unsigned KXLOGJOB::current() { return current_job; }

KXLOGFILTER::KXLOGFILTER(std::function<bool(LOGMESSAGE&)> passes)
    : passes_(std::move(passes)), before_(std::exchange(current_filter, this))
{
}

KXLOGFILTER::~KXLOGFILTER() { current_filter = before_; }

bool KXLOGFILTER::passes(LOGMESSAGE& message)
{
    KXLOGFILTER* const filter = std::exchange(current_filter, nullptr);
    const bool answer = !filter || filter->passes_(message);
    current_filter = filter;
    return answer;
}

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
    removed->gone = true;
    if (in_listener) return;  // called by a listener: waiting for itself would last for ever
    const std::unique_lock wait(removed->delivering);
}
