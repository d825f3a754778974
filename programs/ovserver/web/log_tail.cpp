/*
 * Reads the end of the log file back into messages. A window at the end of the file grows until it
 * holds enough, and messagesFrom() parses each window anew, skipping lines that messageOf() can't
 * take apart. Cuts by age and then by number follow, also for the messages that stand in when the
 * log is missing or empty.
 */
#include "programs/ovserver/web/log_tail.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <ctime>
#include <fstream>
#include <optional>
#include <sstream>

namespace {

// "2026-11-03 14:05:09 +0100 4 module routine text"
std::optional<LOGMESSAGE> messageOf(const std::string& line)
{
    std::tm time{};
    const char* const rest = ::strptime(line.c_str(), "%Y-%m-%d %H:%M:%S %z ", &time);
    if (!rest) return std::nullopt;
    LOGMESSAGE message;
    const long east_of_utc = time.tm_gmtoff;  // timegm() clears it
    // The fields are in the line's own zone, so its offset is taken off: 14:05:09 +0100 is read as
    // 14:05:09 UTC less 3600 seconds, which is 13:05:09 UTC.
    message.time = ::timegm(&time) - east_of_utc;
    std::istringstream words(rest);
    if (!(words >> message.level >> message.module >> message.routine)) return std::nullopt;
    words.get();
    std::getline(words, message.text);
    return message;
}

std::vector<LOGMESSAGE> messagesFrom(std::ifstream& log, std::streamoff start)
{
    std::vector<LOGMESSAGE> messages;
    // An earlier pass read to the end and left failbit set, with which seekg() would not move.
    log.clear();
    log.seekg(start);
    std::string line;
    if (start > 0) std::getline(log, line);  // the rest of one
    while (std::getline(log, line))
        if (std::optional<LOGMESSAGE> message = messageOf(line)) messages.push_back(std::move(*message));
    return messages;
}

}  // namespace

std::vector<LOGMESSAGE> newestLogged(std::int64_t since, std::size_t most)
{
    constexpr std::streamoff first_look = 1 << 18;
    std::ifstream log("ovserver.log", std::ios::binary | std::ios::ate);
    const std::streamoff size = log.tellg();
    std::vector<LOGMESSAGE> messages;
    if (!log || size <= 0) messages = GetErrorMessagesWithBacklog(std::time(nullptr) - since);
    else  // of a long log only the end is read, as far as it is asked for
        for (std::streamoff length = first_look;; length *= 4) {
            // A log of 3 MiB is read from 256 KiB before its end, then from 1 MiB, then from 0, as
            // 4 MiB would reach past its beginning.
            messages = messagesFrom(log, std::max<std::streamoff>(size - length, 0));
            if (length >= size || messages.size() > most || (!messages.empty() && messages.front().time < since)) break;
        }
    std::erase_if(messages, [&](const LOGMESSAGE& message) { return message.time < since; });
    if (messages.size() > most) messages.erase(messages.begin(), messages.end() - static_cast<std::ptrdiff_t>(most));
    return messages;
}
