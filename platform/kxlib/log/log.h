#pragma once
// Logging for every program and plug-in. Texts from printers, files and peers are arguments, never a format; control
// characters in a message become blanks. A message is in the backlog when the call that logged it returns.

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct LOGMESSAGE;  // kxlib/items/job.h

enum : int {
    LOG_LEVEL_ERROR = 2,
    LOG_LEVEL_WARNING = 3,
    LOG_LEVEL_SERVER = 4,
    LOG_LEVEL_JOB = 5,
    LOG_LEVEL_DETAIL = 6
};

[[gnu::format(printf, 5, 6)]] void KXLogMessageWithLine(const char* source, int line, const char* routine, int level,
                                                        const char* format, ...);

// The file's name without folder and extension. A file that logs under another name defines it before the include.
#ifndef KX_LOG_SOURCE
template <std::size_t Size> struct KXSOURCENAME {
    char text[Size] = {};
    consteval KXSOURCENAME(const char (&path)[Size])
    {
        const std::string_view all(path, Size - 1);
        const std::size_t slash = all.rfind('/');
        std::string_view name = slash == all.npos ? all : all.substr(slash + 1);
        name = name.substr(0, name.rfind('.'));
        for (std::size_t i = 0; i < name.size(); ++i) text[i] = name[i];
    }
};
template <KXSOURCENAME Name> constexpr const char* kxSourceName = Name.text;
#define KX_LOG_SOURCE (kxSourceName<__FILE__>)
#endif
#define KXLOG(level, ...) KXLogMessageWithLine(KX_LOG_SOURCE, __LINE__, __func__, level, __VA_ARGS__)

// For a line that another program has logged.
void LogError(const std::string& module, const std::string& routine, int level, const std::string& text);
void LogErrorSetLoglevel(unsigned highest);
int LogErrorLogtofile(const std::string& path);  // each message is one line, and one write
void LogErrorTrimLogfile(std::int64_t seconds);  // drops older lines

// Until it goes, this thread and the tasks that it starts log for that job.
class KXLOGJOB {
public:
    explicit KXLOGJOB(unsigned job_id);
    ~KXLOGJOB();
    KXLOGJOB(const KXLOGJOB&) = delete;
    static unsigned current();  // 0 = none; task starters hand it on

private:
    unsigned before_;
};

// From the last 20,000 messages of this process, oldest first; the first function gives those of a job. Level n means n
// and every smaller number.
std::vector<LOGMESSAGE> GetErrorMessagesOfLevelWithBacklog(int level, std::int64_t seconds, unsigned job_id);
std::vector<LOGMESSAGE> GetErrorMessagesWithBacklog(std::int64_t seconds);

// The listener runs on the thread that logged, may take its own locks, and doesn't hear what it logs itself.
// Removing returns after a delivery that is under way on another thread.
int LogErrorAddClient(std::function<void(const LOGMESSAGE&)> listener);  // id above 0
void LogErrorRemoveClient(int id);
