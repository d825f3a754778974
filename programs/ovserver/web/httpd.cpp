/*
 * Serves web requests, one after another on each connection. HttpdPortProcessRequest takes a
 * request's text from receiveRequest, has readHttpRequest parse it, checks the host and passes it
 * to answerHttpRequest, which chooses between the API, a plain file and a page made of templates.
 * sendAnswer then writes the result and tells whether the connection can go on. Bytes that came in
 * behind a request stay in the connection's buffer for the next round, while pages_in_work is
 * shared by all connections.
 */
#include "programs/ovserver/web/httpd.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/start.h"
#include "shared/daemon/listening.h"
#include "programs/ovserver/web/host_name.h"
#include "programs/ovserver/web/httpd_answer.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <fcntl.h>
#include <semaphore>
#include <strings.h>
#include <sys/stat.h>

using namespace std::chrono_literals;

namespace {

// In bytes. receiveRequest asks for no more than what is left of this, so its buffer can't outgrow
// it.
constexpr std::size_t longest_request = 16384;

bool beginsWithNoCase(std::string_view text, std::string_view with)
{
    // The sizes are compared first because a view needn't end with a null byte, and strncasecmp
    // could read past it.
    return text.size() >= with.size() && ::strncasecmp(text.data(), with.data(), with.size()) == 0;
}

// Up to the first of `ends`; the text goes on behind it.
std::string_view cut(std::string_view& text, const char* ends)
{
    const std::string_view part = text.substr(0, text.find_first_of(ends));
    // The separator is dropped as well. Without one the part is the whole text, and min keeps the
    // removal within it.
    text.remove_prefix(std::min(text.size(), part.size() + 1));
    return part;
}

void trimLeft(std::string_view& text) { text.remove_prefix(std::min(text.size(), text.find_first_not_of(" \t"))); }

// Whether a field's value has that word, as in "TE, close".
bool lists(std::string_view value, std::string_view word)
{
    while (!value.empty()) {
        // "TE, close" comes apart as "TE", "" and "close"; the empty part between comma and blank
        // matches no word.
        const std::string_view part = cut(value, ", \t");
        if (part.size() == word.size() && beginsWithNoCase(part, word)) return true;
    }
    return false;
}

// Where the request ends that the text begins with: behind its empty line.
std::size_t endOfRequest(std::string_view text)
{
    for (std::size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1)) {
        // In "GET / HTTP/1.1\r\n\r\n" the first '\n' is at 15 and "\r\n" follows it, so the result
        // is 18, the size of the whole text.
        if (text.substr(at + 1, 1) == "\n") return at + 2;
        if (text.substr(at + 1, 2) == "\r\n") return at + 3;
    }
    return text.npos;
}

// The next request, up to its empty line. One that is too long, or hasn't ended 10 seconds after its first byte, lacks
// that. Empty: the connection is closed, idle for too long or stopped.
std::string receiveRequest(KXCONNECTION& connection, std::string& buffer, const ABORTFLAG& abort)
{
    using CLOCK = std::chrono::steady_clock;
    const auto patience = std::min<std::chrono::milliseconds>(10s, idle_client_time);
    // A silent client may wait for idle_client_time. Once there are bytes, from the last round or
    // from the first receive below, the shorter limit holds, and later bytes don't extend it.
    auto end = CLOCK::now() + (buffer.empty() ? idle_client_time : patience);
    std::size_t whole;
    while ((whole = endOfRequest(buffer)) == buffer.npos && buffer.size() < longest_request) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - CLOCK::now());
        char bytes[longest_request];
        const int size = left > 0ms ? connection.receive(bytes, longest_request - buffer.size(), left, abort) : 0;
        // Time is up, or the client closed in the middle of a request. What has arrived is
        // returned without its empty line, by which the caller knows that it is incomplete.
        if (size == 0 || (size == KX_CLOSED && !buffer.empty())) break;
        if (size < 0) return {};
        if (buffer.empty()) end = CLOCK::now() + patience;
        buffer.append(bytes, static_cast<std::size_t>(size));
    }
    std::string request = buffer.substr(0, whole);
    // Requests sent ahead of their turn stay in the buffer. If no end was found, `whole` is npos
    // and everything is taken.
    buffer.erase(0, whole);
    return request;
}

// Long pages are made by a few at a time, and each then holds its share of the memory until it has been read.
std::counting_semaphore<> pages_in_work(8);

HttpAnswer answerWithinLimits(const HttpRequest& request, KXCONNECTION& connection)
{
    HttpAnswer answer;
    {
        pages_in_work.acquire();
        // The destructor gives the turn back even if making the page throws. The block ends before
        // the answer is sent, so a slow reader doesn't keep one of the 8 turns.
        const struct TURN {
            ~TURN() { pages_in_work.release(); }
        } turn;
        answer = answerHttpRequest(request);
    }
    if (connection.hold(answer.body.capacity())) return answer;
    return httpdAnswer("503 Service Unavailable", html_type, "The server is busy\n");
}

// False: the connection ends.
bool sendAnswer(KXCONNECTION& connection, HttpAnswer answer, const ABORTFLAG& abort)
{
    if (answer.body.size() < 65536) answer.header += std::exchange(answer.body, {});  // one packet where it can be
    const auto send = [&](const std::string& text) { return connection.send(text.data(), text.size(), abort) == 0; };
    if (!send(answer.header) || !send(answer.body)) return false;
    if (!answer.more) return true;
    answer.body = {};
    // Each way out of this loop returns false: such an answer was sent without a length, so the
    // client finds its end only when the connection closes.
    for (;;) {
        const std::optional<std::string> part = answer.more();
        if (!part) connection.resetAtClose();  // an orderly end would make it look whole
        else if (part->empty()) connection.discardRest(abort);
        else if (send(*part)) continue;
        return false;
    }
}

void HttpdPortProcessRequest(const std::shared_ptr<KXCONNECTION>& connection, const ABORTFLAG& abort)
{
    for (std::string buffer, text; !(text = receiveRequest(*connection, buffer, abort)).empty();) {
        const std::optional<HttpRequest> request = readHttpRequest(text);
        // The rest of its head may name another host, and would be read as a request.
        if (request && endOfRequest(text) == text.npos) {
            sendAnswer(*connection, httpErrorPage("400 Bad Request", "page", request->path), abort);
            return connection->discardRest(abort);
        }
        // This must come before anything is answered. A request without a host passes, but
        // answerHttpRequest gives it nothing of the API.
        if (request && request->host && !isAddressedToUs(*request->host, *connection)) {
            sendAnswer(*connection, httpErrorPage("421 Misdirected Request", "page", request->path), abort);
            return connection->discardRest(abort);
        }
        if (!request) std::puts("failed to decode request");
        if (request && !sendAnswer(*connection, answerWithinLimits(*request, *connection), abort)) return;
        if (!request || request->closes) return connection->discardRest(abort);  // the body of a POST may follow
        connection->letGo();
    }
}

HttpAnswer notFound(const std::string& name) { return httpErrorPage("404 Not Found", "page", name); }

// Empty: it is no plain file, or can't be read.
std::optional<std::string> contentOf(const std::string& path)
{
    // Without O_NONBLOCK, opening a named pipe would wait for a writer. The type is then checked
    // on the open file, so it is the one that gets read.
    const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
    std::string content(static_cast<std::size_t>(status.st_size), '\0');
    // A short read counts as a failure, so no truncated file goes out. An empty file gives an
    // empty text, which differs from none.
    if (::read(file.get(), content.data(), content.size()) != status.st_size) return std::nullopt;
    return content;
}

HttpAnswer answerWithPage(std::string path, const std::string& name, const HttpRequest& request)
{
    // If "help" is a directory, the page is "help/index", and header and footer come from "help"
    // too. Either of them may be missing; a missing page gives a 404.
    if (struct stat status; ::stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode)) path += "/index";
    const std::optional<std::string> page = contentOf(path);
    if (!page) return notFound(name);
    const std::string directory = path.substr(0, path.rfind('/'));
    std::string body;
    Httpd_ProcessHtmlWithTagReplacement(contentOf(directory + "/OVWEB_header").value_or(""), request, body);
    Httpd_ProcessHtmlWithTagReplacement(*page, request, body);
    Httpd_ProcessHtmlWithTagReplacement(contentOf(directory + "/OVWEB_footer").value_or(""), request, body);
    return httpdAnswer("200 OK", html_type, std::move(body));
}

// Only a whole part counts: "help/../x" climbs, "a..b" doesn't.
bool climbs(std::string_view path)
{
    while (!path.empty())
        if (cut(path, "/") == "..") return true;
    return false;
}

}  // namespace

int KXInitialiseHttpdPorts()
{
    const std::optional<SYSTEMSETTINGS> settings = KXGetSystemSettings();
    if (!settings) return 0;
    if (settings->options & SETTING_NO_WEBSERVER) {
        KXLOG(LOG_LEVEL_SERVER, "Internal webserver is disabled");
        return 0;
    }
    const auto listener = std::make_shared<KXLISTENER>();
    const unsigned port = KXGetVariables()->http_port;
    // A port that can't be had is logged but returns 0, as do missing settings and a disabled web
    // server. Only a failure of serveConnections gives -1.
    if (listener->open(port, listening_backlog) != 0) {
        KXLOG(LOG_LEVEL_ERROR,
              "Could not allocate ipV4 httpd socket, webserver disabled. Port %u: %s; the line \"http_port\" in "
              "etc/kx.conf changes it",
              port, std::strerror(errno));
        return 0;
    }
    if (listener->lacksIpv6()) KXLOG(LOG_LEVEL_WARNING, "Could not allocate ipV6 httpd socket");
    return serveConnections(listener, KXPORTUSE::SERVICES, HttpdPortProcessRequest) ? 0 : -1;
}

std::optional<HttpRequest> readHttpRequest(std::string_view text)
{
    std::optional<HttpRequest> request;
    while (!text.empty()) {
        if (text.find_first_of("\r\n") == text.npos) break;  // a line without its end
        std::string_view line = cut(text, "\r\n");
        trimLeft(line);
        if (line.empty()) continue;
        if (!request) {
            const std::string_view method = cut(line, " \t");
            trimLeft(line);
            std::string_view target = cut(line, " \t");
            trimLeft(line);
            // A line that isn't a complete GET with target and version is skipped, and the next
            // one is tried. Once one is found, all later lines are fields.
            if (method.size() != 3 || !beginsWithNoCase(method, "GET") || target.empty() || line.empty()) continue;
            request.emplace();
            // The last '?' divides: "/a?b?c=1" has the path "/a?b" and the query "c=1". Without a
            // '?' there is no query, while "/a?" has an empty one.
            const std::size_t mark = target.rfind('?');
            request->path = target.substr(0, mark);
            request->closes = beginsWithNoCase(line, "HTTP/1.0");
            if (mark != target.npos) request->query = target.substr(mark + 1);
            continue;
        }
        const std::string_view name = cut(line, " \t:");
        trimLeft(line);
        if (name.size() == 4 && beginsWithNoCase(name, "Host")) request->host = line;
        if (name.size() == 12 && beginsWithNoCase(name, "Content-Type")) request->content_type = line;
        // `|=` keeps what HTTP/1.0 or an earlier Connection field has set; no later field can take
        // it back.
        if (name.size() == 10 && beginsWithNoCase(name, "Connection")) request->closes |= lists(line, "close");
    }
    return request;
}

HttpAnswer answerHttpRequest(const HttpRequest& request)
{
    // The API needs a host because only a named one has been checked by HttpdPortProcessRequest.
    // Without it the path is looked up among the files.
    if (request.host && beginsWithNoCase(request.path, "/api")) return answerApiRequest(request);
    const std::string name = request.path.substr(std::min(request.path.find_first_not_of('/'), request.path.size()));
    // The system's calls take a path only up to its first null byte, so the file opened could have
    // another ending than the one compared below.
    if (climbs(name) || name.find('\0') != name.npos) return notFound(name);
    const std::string path = KXGetVariables()->root + "/lib/htdocs/" + (name.empty() ? "index" : name);
    constexpr std::pair<const char*, const char*> files[] = {{".png", "image/png"},      {".jpg", "image/jpeg"},
                                                             {".gif", "image/gif"},      {".css", "text/css"},
                                                             {".js", "text/javascript"}, {".ico", "text/plain"}};
    for (const auto& [ending, type] : files) {
        // The comparison heeds case. A name with none of these endings is treated as a template or
        // a directory.
        if (!name.ends_with(ending)) continue;
        std::optional<std::string> content = contentOf(path);
        return content ? httpdAnswer("200 OK", type, std::move(*content)) : notFound(name);
    }
    return answerWithPage(path, name, request);
}

HttpAnswer httpdAnswer(const std::string& status, const char* type, std::string body, const std::string& fields,
                       std::function<std::optional<std::string>()> more)
{
    // The size has to be taken before the body is moved away. "The server is busy\n" gives
    // "Content-Length: 19".
    const std::string end = more ? "Connection: close" : "Content-Length: " + std::to_string(body.size());
    std::string header;
    // The last "\r\n" is the empty line that ends the header. If `fields` lacked its own line end,
    // that would be used up there and the body would be read as header.
    Httpd_sprintf(header, "HTTP/1.1 %s\r\n%s\r\nContent-Type: %s\r\n%s\r\n", status.c_str(), end.c_str(), type,
                  fields.c_str());
    return {std::move(header), std::move(body), std::move(more)};
}

HttpAnswer httpErrorPage(const std::string& status, const char* kind, const std::string& name)
{
    std::string body;
    // The name comes from the request and is escaped. Status and kind go in as they are, so they
    // must be texts of our own.
    Httpd_sprintf(
        body,
        "<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.0 Transitional//EN\">\n<html>\n<head>\n<title>%s</title>\n</head>\n"
        "<body bgcolor=\"#ffffff\">\nThe requested %s %s was not found on this server\n</body>\n</html>\n",
        status.c_str(), kind, Httpd_EscapeHtml(name).c_str());
    return httpdAnswer(status, html_type, std::move(body));
}

void Httpd_sprintf(std::string& body, const char* format, ...)
{
    va_list arguments, again;
    va_start(arguments, format);
    // The first vsnprintf only measures and uses up its list, so the second needs a copy. No
    // argument may point into `body`, which can move when it is resized.
    va_copy(again, arguments);
    const int size = std::vsnprintf(nullptr, 0, format, arguments);
    va_end(arguments);
    if (size > 0) {
        const std::size_t from = body.size();
        // One byte more for the null that vsnprintf writes: 3 characters behind "ab" make 6 bytes,
        // and pop_back leaves 5.
        body.resize(from + static_cast<std::size_t>(size) + 1);
        std::vsnprintf(body.data() + from, static_cast<std::size_t>(size) + 1, format, again);
        body.pop_back();
    }
    va_end(again);
}

void Httpd_ProcessHtmlWithTagReplacement(std::string_view rest, const HttpRequest& request, std::string& body)
{
    const auto nextLine = [&] {  // blank lines vanish, long ones are cut
        rest.remove_prefix(std::min(rest.size(), rest.find_first_not_of("\r\n")));
        // The rest of a long line isn't lost: 1500 characters come out as lines of 1023 and 477.
        std::string_view line = rest.substr(0, 1023);
        line = line.substr(0, line.find('\n'));
        line = line.substr(0, line.find('\r'));
        rest.remove_prefix(line.size());
        return line;
    };
    // Leading line ends are skipped, so an empty line can only mean the end of the template. For
    // the same reason a tag's argument is the next line that isn't blank.
    for (std::string_view line = nextLine(); !line.empty(); line = nextLine()) {
        if (const OVWEBTAG* const tag = findWebTag(line))
            tag->write(request, body, std::string(tag->takes_next_line ? nextLine() : ""));
        else (body += line) += '\n';
    }
}

// An apostrophe stays as it is, so attributes must stand in double quotes.
std::string Httpd_EscapeHtml(std::string_view text)
{
    std::string escaped;
    // The longest replacement has 6 bytes, so from 1017 the text reaches 1023 at most. From 1018
    // on only the remaining bytes of a UTF-8 character are added, lest it be cut in two, and at
    // 1023 not even those.
    for (const char c : text) {
        // between two characters
        if (escaped.size() >= 1024 - 6 && ((c & 0xc0) != 0x80 || escaped.size() >= 1023)) break;
        switch (c) {
        case '"': escaped += "&quot;"; break;
        case '&': escaped += "&amp;"; break;
        case '<': escaped += "&lt;"; break;
        case '>': escaped += "&gt;"; break;
        default: escaped += c;
        }
    }
    return escaped;
}
