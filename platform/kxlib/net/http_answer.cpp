/*
 * Takes one HTTP answer at a time off a connected socket: the header line by line, then the body
 * by chunks, by length, or until the peer stops. Bytes go from the socket to the end of
 * `received_`, and lines and pieces of the body are cut from its front, so what came beyond one
 * answer waits there for the next read. The first step that fails ends the reading, and the caller
 * then gets no part of the body.
 */
#include "kxlib/net/http_answer.h"

#include "kxlib/net/socket.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <strings.h>

using namespace std::chrono;

namespace {

constexpr std::size_t longest_line = 8191;
constexpr int most_header_lines = 1000;

std::string trimmed(const std::string& text)
{
    const std::size_t first = text.find_first_not_of(" \t");
    // A text of blanks alone has to be caught here, since substr() would throw for a start at
    // npos.
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

bool sameWord(const std::string& a, const char* b) { return strcasecmp(a.c_str(), b) == 0; }

// The reading of one answer. Each step returns false after it has noted in the answer what went wrong.
class Reading {
public:
    Reading(int socket, const HTTPLIMITS& limits, std::string& received, HTTPANSWER& answer)
        : socket_(socket), limits_(limits), received_(received), answer_(answer)
    {
    }

    bool header()
    {
        int status = 0;
        bool started = false;
        std::string line;
        // Lines ahead of the status line are skipped, empty ones too, but they count towards the
        // 1000, so a peer that sends nothing but noise is given up.
        for (int count = 0; count < most_header_lines; ++count) {
            if (!takeLine(line)) return false;
            if (!started) {
                if (!line.starts_with("HTTP/")) continue;
                int major = 0, minor = 0;
                char reason[65];
                // The 64 characters and the end mark fill `reason`. All four values have to be
                // there: "HTTP/1.1 200" without a reason gives three and is refused.
                if (std::sscanf(line.c_str(), "HTTP/%4d.%4d %4d %64s", &major, &minor, &status, reason) != 4)
                    return malformed("Error decoding HTTP header [" + line + "]");
                started = true;
            } else if (line.empty()) {
                // The status is handed over at the empty line, so one from a header that breaks
                // off doesn't reach the caller.
                answer_.status = status;
                return true;
            } else if (!field(line)) {
                return false;
            }
        }
        return malformed("The HTTP header is too long");
    }

    bool body()
    {
        // Chunks win over a Content-Length when a header has both.
        if (chunked_) return chunks();
        if (length_ > 0) return takeBody(length_);
        if (!limits_.body_without_length) return true;
        // This takes receiveOnce(), since receive() would note a lost connection, and here the end
        // of the bytes is the end of the body. The loop stops once more than the limit is held,
        // and takeBody() then refuses it.
        while (received_.size() <= limits_.largest_body && receiveOnce(timeLeft()) > 0) {}
        return takeBody(received_.size());
    }

private:
    bool field(const std::string& line)
    {
        const std::size_t colon = line.find(':');
        if (colon == line.npos) return true;
        const std::string name = trimmed(line.substr(0, colon)), value = trimmed(line.substr(colon + 1));
        if (sameWord(name, "Transfer-Encoding")) chunked_ = sameWord(value, "chunked");
        if (sameWord(name, "Connection") && sameWord(value, "Close")) answer_.close = true;
        return !sameWord(name, "Content-Length") || readLength(value, 10, length_);
    }

    bool chunks()
    {
        std::string line;
        for (;;) {
            std::size_t size = 0;
            if (!takeLine(line) || !readLength(trimmed(line), 16, size)) return false;
            if (size == 0) break;
            if (!takeBody(size)) {
                answer_.problem += ": Error reading chunked data";
                return false;
            }
            if (!takeLine(line)) return false;
            if (!line.empty()) return malformed("Missing end of line for chunked data record");
        }
        // The last chunk must be followed by an empty line at once; trailer fields are refused.
        if (!takeLine(line)) return false;
        return line.empty() || malformed("Missing terminating sequence at end of chunked data");
    }

    bool readLength(const std::string& text, int base, std::size_t& length)
    {
        // from_chars() stops at the first character that is no digit, so a chunk extension is
        // ignored: "A;x=y" is 10. A minus sign is an error, as the type is unsigned, and so is a
        // number that doesn't fit.
        if (std::from_chars(text.data(), text.data() + text.size(), length, base).ec == std::errc()) return true;
        return malformed("Invalid length in HTTP answer [" + text + "]");
    }

    bool takeLine(std::string& line)
    {
        std::size_t end = 0;
        // Without a line end in more than 8191 bytes, `end` stays npos, which is above the limit
        // as well, so the check below covers both a late line end and a missing one.
        while ((end = received_.find('\n')) == received_.npos && received_.size() <= longest_line)
            if (!receive()) return false;
        if (end > longest_line) return malformed("A line of the HTTP answer is too long");
        line = received_.substr(0, end);
        received_.erase(0, end + 1);
        if (line.ends_with('\r')) line.pop_back();
        return true;
    }

    bool takeBody(std::size_t count)
    {
        // The body never exceeds the limit, so this subtraction can't wrap, whereas adding a huge
        // chunk size to the body's size could.
        if (count > limits_.largest_body - answer_.body.size()) return malformed("The HTTP answer is too large");
        while (count > 0) {
            if (received_.empty() && !receive()) {
                // This replaces what receive() has noted. `error_` is 0 for an end that was
                // neither a time-out nor a socket error.
                answer_.problem = "Failed to read IPP data from network, err = " + std::to_string(error_);
                return false;
            }
            const std::size_t piece = std::min(count, received_.size());
            answer_.body.append(received_, 0, piece);
            received_.erase(0, piece);
            count -= piece;
        }
        return true;
    }

    int receiveOnce(milliseconds wait)
    {
        char piece[8192];
        const int got = KX_recv(socket_, piece, sizeof piece, wait, limits_.abort);
        if (got > 0) received_.append(piece, got);
        return got;
    }

    milliseconds timeLeft() const
    {
        return std::max(duration_cast<milliseconds>(limits_.deadline - steady_clock::now()), limits_.least_wait);
    }

    bool receive()
    {
        const int got = receiveOnce(timeLeft());
        if (got > 0) return true;
        // errno is taken at once, before another call can change it.
        error_ = got == 0 ? ETIMEDOUT : got == KX_FAILED ? errno : 0;
        answer_.outcome = HTTPANSWER::CONNECTION_LOST;
        if (error_ != 0)
            answer_.problem = "socket error " + std::to_string(error_) +
                              ", timeout remaining = " + std::to_string(duration_cast<seconds>(timeLeft()).count());
        return false;
    }

    bool malformed(std::string problem)
    {
        answer_.outcome = HTTPANSWER::MALFORMED;
        answer_.problem = std::move(problem);
        return false;
    }

    const int socket_;
    const HTTPLIMITS& limits_;
    std::string& received_;
    HTTPANSWER& answer_;
    bool chunked_ = false;
    std::size_t length_ = 0;
    int error_ = 0;  // the system's error number of the receive that failed
};

}  // namespace

HTTPANSWER HTTPREADER::read(int socket, const HTTPLIMITS& limits)
{
    HTTPANSWER answer;
    Reading reading(socket, limits, received_, answer);
    // A failure in the body leaves the status of the finished header in the answer; the outcome
    // tells that the answer isn't whole.
    if (!reading.header() || !reading.body()) answer.body.clear();
    return answer;
}
