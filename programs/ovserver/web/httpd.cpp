#include "programs/ovserver/web/httpd.h"

#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/web/httpd_answer.h"

#include <algorithm>
#include <cstdarg>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <strings.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

KXLISTENER listener;
constexpr std::size_t longest_request = 16384;

bool beginsWithNoCase(std::string_view text, std::string_view with)
{
    return text.size() >= with.size() && ::strncasecmp(text.data(), with.data(), with.size()) == 0;
}

// Up to the first of `ends`; the text goes on behind it.
std::string_view cut(std::string_view& text, const char* ends)
{
    const std::string_view part = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(std::min(text.size(), part.size() + 1));
    return part;
}

void trimLeft(std::string_view& text)
{
    text.remove_prefix(std::min(text.size(), text.find_first_not_of(" \t")));
}

// Where the request ends that the text begins with: behind its empty line.
std::size_t endOfRequest(std::string_view text)
{
    for (std::size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1)) {
        if (text.substr(at + 1, 1) == "\n") return at + 2;
        if (text.substr(at + 1, 2) == "\r\n") return at + 3;
    }
    return text.npos;
}

// Waits for a whole request, at most 10 seconds from its first byte on. What hasn't ended by then, or is too long, is taken as it is.
// False: the connection is to be closed.
bool receiveRequest(int socket, std::string& buffer, std::string& request, const ABORTFLAG& abort)
{
    request.clear();
    for (auto end = std::chrono::steady_clock::now() + 10s;;) {
        const std::size_t whole = endOfRequest(buffer);
        if (whole != buffer.npos || buffer.size() >= longest_request) {
            request = buffer.substr(0, whole);
            buffer.erase(0, whole);
            return true;
        }
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        char bytes[2048];
        const int size = left > 0ms ? KX_recv(socket, bytes, sizeof bytes, left, &abort) : 0;
        if (size < 0) return false;
        if (size == 0) {
            request.swap(buffer);
            return true;
        }
        buffer.append(bytes, static_cast<std::size_t>(size));
    }
}

void HttpdPortProcessRequest(int socket, ABORTFLAG& abort)
{
    std::string buffer, text;
    while (!abort && receiveRequest(socket, buffer, text, abort)) {
        if (text.empty()) continue;
        const std::optional<HttpRequest> request = readHttpRequest(text);
        if (!request) {
            std::puts("failed to decode request");
            buffer.clear();                    // what follows may be the request's body
            continue;
        }
        const HttpAnswer answer = answerHttpRequest(*request);
        if (KX_send(socket, answer.header.data(), answer.header.size(), 90s, &abort) != 0 ||
            KX_send(socket, answer.body.data(), answer.body.size(), 90s, &abort) != 0)
            break;
        if (text.size() >= longest_request) break;     // its rest would be read as another one
    }
    KX_closesocket(socket);
}

void HttpdPortThread(ABORTFLAG& abort)
{
    while (!abort) {
        const std::optional<KXPEER> peer = listener.accept(300s, abort);
        if (!peer) continue;
        const int socket = peer->socket;
        if (!threadpoolExecute([socket](ABORTFLAG& stop) { HttpdPortProcessRequest(socket, stop); })) {
            KXLOG(LOG_LEVEL_ERROR, "Could not launch httpdport thread");
            int refused = socket;
            KX_closesocket(refused);
        }
    }
    listener.close();
}

HttpAnswer typed(const std::string& type, std::string body)
{
    return httpdAnswer("200 OK", "Content-Type: " + type + "\r\n", std::move(body));
}

HttpAnswer notFound(const std::string& name)
{
    std::string body = "<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.0 Transitional//EN\">\n<html>\n<head>\n<title>404 Not Found</title>\n</head>\n"
                             "<body bgcolor=\"#ffffff\">\nThe requested page " + Httpd_EscapeHtml(name) + " was not found on this server\n</body>\n</html>\n";
    return httpdAnswer("404 Not Found", "Content-Type: text/html; charset=utf8\r\n", std::move(body));
}

std::optional<std::string> contentOf(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file) return std::nullopt;
    return std::string(std::istreambuf_iterator<char>(file), {});
}

HttpAnswer answerWithFile(const std::string& path, const std::string& name, const char* type)
{
    std::optional<std::string> content = contentOf(path);
    return content ? typed(type, std::move(*content)) : notFound(name);
}

HttpAnswer answerWithPage(const fs::path& path, const std::string& name, const HttpRequest& request)
{
    std::string body;
    std::error_code error;
    for (const fs::path& part : {path.parent_path() / "OVWEB_header", path, path.parent_path() / "OVWEB_footer"}) {
        if (part != path && !fs::exists(part, error)) continue;
        if (!Httpd_ProcessHtmlWithTagReplacement(part, request, body)) return notFound(name);
    }
    return typed("text/html; charset=utf8", std::move(body));
}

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
    if (listener.open(KXGetVariables()->http_port, 128) != 0) {
        KXLOG(LOG_LEVEL_WARNING, "Could not allocate ipV4 httpd socket, webserver disabled");
        return 0;
    }
    if (!listener.ipv6()) KXLOG(LOG_LEVEL_WARNING, "Could not allocate ipV6 httpd socket");
    return threadpoolExecute(HttpdPortThread) ? 0 : -1;
}

std::optional<HttpRequest> readHttpRequest(std::string_view text)
{
    std::optional<HttpRequest> request;
    while (!text.empty()) {
        if (text.find_first_of("\r\n") == text.npos) break;        // a line without its end
        std::string_view line = cut(text, "\r\n");
        trimLeft(line);
        if (line.empty()) continue;
        if (!request) {
            const std::string_view method = cut(line, " \t");
            trimLeft(line);
            std::string_view target = cut(line, " \t");
            trimLeft(line);
            if (method.size() != 3 || !beginsWithNoCase(method, "GET") || target.empty() || line.empty()) continue;
            request.emplace();
            const std::size_t mark = target.rfind('?');
            request->path = target.substr(0, mark);
            if (mark != target.npos) request->query = target.substr(mark + 1);
            continue;
        }
        const std::string_view name = cut(line, " \t:");
        trimLeft(line);
        if (name.size() == 4 && beginsWithNoCase(name, "Host")) request->host = line;
        if (name.size() == 12 && beginsWithNoCase(name, "Content-Type")) request->content_type = line;
    }
    return request;
}

HttpAnswer answerHttpRequest(const HttpRequest& request)
{
    if (request.host && beginsWithNoCase(request.path, "/api")) return answerApiRequest(request);
    const std::string name = request.path.substr(std::min(request.path.find_first_not_of('/'), request.path.size()));
    if (climbs(name) || name.find('\0') != name.npos) return notFound(name);
    fs::path path = fs::path(KXGetVariables()->root) / "lib/htdocs" / (name.empty() ? "index" : name);
    constexpr std::pair<const char*, const char*> images[] = {{".png", "image/png"}, {".jpg", "image/jpeg"}, {".gif", "image/gif"}};
    constexpr std::pair<const char*, const char*> files[] = {{".css", "text/css"}, {".js", "text/javascript"}, {".ico", "text/plain"}};
    for (const auto& [ending, type] : images)
        if (name.ends_with(ending)) return answerWithFile(path, name, type);
    std::error_code error;
    if (fs::is_directory(path, error)) path /= "index";
    if (!fs::is_regular_file(path, error)) return notFound(name);
    for (const auto& [ending, type] : files)
        if (name.ends_with(ending)) return answerWithFile(path, name, type);
    return answerWithPage(path, name, request);
}

HttpAnswer httpdAnswer(const std::string& status, const std::string& fields, std::string body)
{
    return {"HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n" + fields + "\r\n", std::move(body)};
}

void Httpd_sprintf(std::string& body, const char* format, ...)
{
    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    const int size = std::vsnprintf(nullptr, 0, format, arguments);
    va_end(arguments);
    if (size > 0) {
        const std::size_t from = body.size();
        body.resize(from + static_cast<std::size_t>(size) + 1);
        std::vsnprintf(body.data() + from, static_cast<std::size_t>(size) + 1, format, again);
        body.pop_back();
    }
    va_end(again);
}

bool Httpd_ProcessHtmlWithTagReplacement(const std::string& path, const HttpRequest& request, std::string& body)
{
    const std::optional<std::string> content = contentOf(path);
    if (!content) return false;
    std::string_view rest = *content;
    const auto nextLine = [&] {                // blank lines vanish, long ones are cut
        rest.remove_prefix(std::min(rest.size(), rest.find_first_not_of("\r\n")));
        const std::string_view line = rest.substr(0, std::min<std::size_t>(1023, rest.find_first_of("\r\n")));
        rest.remove_prefix(line.size());
        return line;
    };
    for (std::string_view line = nextLine(); !line.empty(); line = nextLine()) {
        if (const OVWEBTAG* const tag = findWebTag(line)) tag->write(request, body, std::string(tag->takes_next_line ? nextLine() : ""));
        else (body += line) += '\n';
    }
    return true;
}

std::string Httpd_EscapeHtml(std::string_view text)
{
    std::string escaped;
    for (const char c : text) {
        if (escaped.size() >= 1024 - 6 && (c & 0xc0) != 0x80) break;   // between two characters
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
