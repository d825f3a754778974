// Takes HTTP requests off one connection and sends the answers. nextRequest() first reads away
// what is left of the body before, then parses a head and sets left_ and more_chunks_, from which
// read() knows how much body is still to come. Lines go through buffer_, while document data
// beyond it goes straight to the caller's memory. Once broken_ is set it stays set, and the
// connection yields no further request. unanswered_ is set by bytes that reach the buffer and
// cleared by an answer, so that refuseUnanswered() can tell whether a client is waiting.
#define KX_LOG_SOURCE "ipp"
#include "programs/ovserver/inputs/ipp_connection.h"

#include "kxlib/log/log.h"
#include "shared/daemon/listening.h"
#include "programs/ovserver/web/host_name.h"
#include "programs/ovserver/web/httpd.h"
#include "shared/render/job/process.h"

#include <QDateTime>
#include <QLocale>
#include <algorithm>
#include <charconv>
#include <strings.h>

// Inside a request, where a print queue may have to draw the next page first.
static std::chrono::milliseconds longestPause() { return 5 * idle_client_time; }

bool IPPCONNECTION::fill(std::chrono::milliseconds atMost)
{
    constexpr std::size_t block_size = 4096;  // for heads and attributes; a document goes past the buffer
    buffer_.shiftLeft();
    const int got = connection_.receive(buffer_.prepare(block_size), block_size, atMost, abort_);
    buffer_.commit(static_cast<std::size_t>(std::max(0, got)));
    unanswered_ = unanswered_ || got > 0;
    return got > 0;
}

bool IPPCONNECTION::line(std::string& text, std::chrono::milliseconds atMost)
{
    int found;
    // 1 means that the line isn't complete yet and more bytes are needed. Any other value but 0
    // fails at once, without waiting for the network.
    while ((found = buffer_.getLine(text, 8192)) == 1)
        if (!fill(atMost)) return false;
    return found == 0;
}

bool IPPCONNECTION::readFields(IPPHEAD& head)
{
    const auto same = [](const std::string& text, const char* word) { return ::strcasecmp(text.c_str(), word) == 0; };
    for (std::string field; line(field, idle_client_time);) {
        if (field.empty()) return true;
        // "Host: a:631" gives "Host" and "a:631", as only the first run of colons and blanks
        // separates. Both std::min turn npos into the size, so a field without a separator or
        // value gives an empty value instead of an exception from substr().
        const std::size_t end = std::min(field.size(), field.find_first_of(": \t"));
        const std::string name = field.substr(0, end),
                          value = field.substr(std::min(field.size(), field.find_first_not_of(": \t", end)));
        if (same(name, "Host")) head.host = value;
        if (same(name, "Content-Type")) head.content_type = value;
        // What doesn't begin with a number leaves the length at 0, which means no body.
        if (same(name, "Content-Length")) std::from_chars(value.data(), value.data() + value.size(), head.length);
        if (same(name, "Transfer-Encoding")) head.chunked = same(value, "chunked");
        if (same(name, "Expect")) head.waits = same(value, "100-continue");
    }
    return false;
}

std::optional<IPPHEAD> IPPCONNECTION::nextRequest()
{
    const auto request = arrivingRequest();
    if (!skipBody()) return std::nullopt;  // what nobody has read of the last one is no request
    for (std::string text; line(text, idle_client_time);) {
        if (text.empty()) continue;
        char method[64] = {}, path[1024] = {}, version[64] = {};
        int major = 0, minor = 0;
        const int words = std::sscanf(text.c_str(), "%63s %1023s %63s", method, path, version);
        // Two words are enough, so a line without a version passes. A third word must look like
        // "HTTP/1.1".
        if (words < 2 || (words == 3 && std::sscanf(version, "HTTP/%d.%d", &major, &minor) != 2)) {
            KXLOG(LOG_LEVEL_ERROR, "Bad request line %s", text.c_str());
            break;  // any web page can send lines, and a request behind them
        }
        IPPHEAD head{method, path};
        if (!readFields(head)) break;
        // Chunks take precedence over a length. With left_ at 0, the first read() has to fetch the
        // size of a chunk.
        more_chunks_ = head.chunked;
        left_ = head.chunked ? 0 : head.length;
        return head;
    }
    return std::nullopt;
}

// Reads the next chunk's size into left_: "1a" is 26 bytes. Size 0 ends the body, and the lines
// after it are read up to the empty one, or they would be taken for the next request.
bool IPPCONNECTION::nextChunk()
{
    if (!more_chunks_) return false;
    std::string text;
    bool sound = true;
    while (sound && text.empty()) sound = line(text, longestPause());  // the chunk before has a line end
    sound = sound && std::from_chars(text.data(), text.data() + text.size(), left_, 16).ec == std::errc();
    if (sound && left_ > 0) return true;
    while (sound && !text.empty()) sound = line(text, idle_client_time);  // trailers
    if (!sound) KXLOG(LOG_LEVEL_ERROR, "Error decoding chunked data");
    more_chunks_ = false;
    broken_ = !sound;
    return false;
}

std::size_t IPPCONNECTION::read(void* to, std::size_t size)
{
    if (broken_ || (left_ == 0 && !nextChunk())) return 0;
    // Beyond left_ come a chunk's line end or the next request, which must stay unread. With 10000
    // bytes left, 3000 of them in the buffer and room for 16384, this call gives 3000 and the next
    // one up to 7000 from the network.
    size = static_cast<std::size_t>(std::min<std::uint64_t>(size, left_));
    if (buffer_.readSize() > 0) {
        size = std::min(size, buffer_.readSize());
        buffer_.getBytes(to, size);
    } else {
        size = static_cast<std::size_t>(std::max(0, connection_.receive(to, size, longestPause(), abort_)));
    }
    left_ -= size;
    // Here more was due, so 0 bytes mean that the sender has failed. Callers must therefore ask
    // for at least one byte.
    broken_ = size == 0;
    if (broken_) KXLOG(LOG_LEVEL_ERROR, "Failed to read IPP data from network");
    return size;
}

bool IPPCONNECTION::readAll(void* to, std::size_t size)
{
    for (auto* at = static_cast<char*>(to); size > 0;) {
        const std::size_t got = read(at, size);
        if (got == 0) return false;
        at += got;
        size -= got;
    }
    return true;
}

bool IPPCONNECTION::skipBody()
{
    char rest[16384];
    while (read(rest, sizeof rest) > 0) {}
    return !broken_;
}

// A stop doesn't keep an answer back, which is short: its client would take the document for lost, or for printed.
bool IPPCONNECTION::send(std::string_view text) const
{
    return KX_send(peer().socket, text.data(), text.size(), std::chrono::seconds(10), nullptr) == 0;
}

bool IPPCONNECTION::reply(const char* content_type, const KXMEMBUF& body, bool is_last) const
{
    // The C locale keeps the names of days and months English, as HTTP wants them, whatever the
    // system's language.
    const std::string date =
        QLocale::c().toString(QDateTime::currentDateTimeUtc(), u"ddd, dd MMM yyyy hh:mm:ss 'GMT'").toStdString();
    std::string answer = "HTTP/1.1 200 OK\r\nDate: " + date +
                         "\r\nConnection: " + (is_last ? "close" : "Keep-Alive\r\nKeep-Alive: timeout=30") +
                         "\r\nContent-Language: en_US\r\nContent-Type: " + content_type +
                         "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n";
    unanswered_ = false;
    return send(answer.append(body.ptr(), body.ptr() + body.size()));
}

bool IPPCONNECTION::refuse(const std::string& method) const { return endWith("400 Bad Request", "operation", method); }

// During a shutdown no printer is known any more. A client that hears that gives up.
bool IPPCONNECTION::refusePrinter(const std::string& name) const
{
    return !server_shutting_down && endWith("404 Not Found", "printer", name);
}

void IPPCONNECTION::refuseUnanswered(const KXMEMBUF& body)
{
    // Used in place of abort_, so that a stop already under way doesn't cut short the wait or the
    // reading below.
    static const ABORTFLAG none = 0;
    char first;
    // Whoever has just connected, or got an answer, may be about to ask.
    if (!unanswered_ && connection_.receive(&first, 1, std::chrono::milliseconds(200), none) <= 0) return;
    if (reply("application/ipp", body, true)) connection_.discardRest(none);
}

bool IPPCONNECTION::isForUs(const IPPHEAD& head) const { return isAddressedToUs(head.host, connection_); }

bool IPPCONNECTION::refuseHost(const std::string& path) const
{
    return endWith("421 Misdirected Request", "printer", path);
}

bool IPPCONNECTION::endWith(const char* status, const char* kind, const std::string& name) const
{
    const HttpAnswer answer = httpErrorPage(status, kind, name);
    unanswered_ = false;
    // Closing a socket with unread data can reset the connection and lose the answer, so the rest
    // of the request is read away first.
    if (send(answer.header + answer.body)) connection_.discardRest(abort_);
    return false;
}
