#include "programs/ovserver/inputs/ipp.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/inputs/ipp_message.h"
#include "programs/ovserver/inputs/zeroconf.h"
#include "shared/daemon/discovery.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <ctime>
#include <strings.h>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;

std::atomic<unsigned> port_in_use = 0;

// One connection's bytes, with what came beyond the last request.
class CONNECTION {
public:
    CONNECTION(const KXPEER& peer, const ABORTFLAG& abort) : peer(peer), abort_(abort) {}

    // False: the connection is closed, silent for too long or stopped.
    bool fill(std::chrono::milliseconds atMost)
    {
        buffer_.shiftLeft();
        const int got = KX_recv(peer.socket, buffer_.prepare(block_size), block_size, atMost, &abort_);
        buffer_.commit(static_cast<std::size_t>(std::max(0, got)));
        return got > 0;
    }
    bool line(std::string& text, std::chrono::milliseconds atMost = 10s)
    {
        int found;
        while ((found = buffer_.getLine(text, 8192)) == 1)
            if (!fill(atMost)) return false;
        return found == 0;
    }
    // Up to so many bytes; 0: none come.
    std::size_t some(void* to, std::size_t size)
    {
        if (buffer_.readSize() == 0 && !fill(90s)) return 0;
        size = std::min(size, buffer_.readSize());
        buffer_.getBytes(to, size);
        return size;
    }
    bool send(std::string_view text) const { return KX_send(peer.socket, text.data(), text.size(), 90s, &abort_) == 0; }

    const KXPEER peer;

private:
    static constexpr std::size_t block_size = 1 << 16;
    const ABORTFLAG& abort_;
    KXMEMBUF buffer_;
};

// The body of a request, chunked or of a known length.
class BODY {
public:
    BODY(CONNECTION& connection, bool chunked, std::uint64_t length) : connection_(connection), chunked_(chunked), left_(length), last_(!chunked) {}

    // Up to so many bytes; 0: the end, or broken().
    std::size_t read(void* to, std::size_t size)
    {
        if (left_ == 0 && !nextChunk()) return 0;
        const std::size_t got = connection_.some(to, static_cast<std::size_t>(std::min<std::uint64_t>(size, left_)));
        if (got == 0) broken_ = true;
        left_ -= got;
        return got;
    }
    bool readAll(void* to, std::size_t size)
    {
        for (auto* at = static_cast<char*>(to); size > 0;) {
            const std::size_t got = read(at, size);
            if (got == 0) return false;
            at += got;
            size -= got;
        }
        return true;
    }
    bool skip()
    {
        char rest[4096];
        while (read(rest, sizeof rest) > 0) {}
        return !broken_;
    }
    bool broken() const { return broken_; }

private:
    bool nextChunk()
    {
        if (last_ || broken_) return false;
        std::string line;
        do                                     // the line end of the chunk before
            if (!connection_.line(line)) return !(broken_ = true);
        while (line.empty());
        const auto read = std::from_chars(line.data(), line.data() + line.size(), left_, 16);
        broken_ = read.ec != std::errc();
        if (broken_ || left_ > 0) return !broken_;
        last_ = true;
        while (connection_.line(line) && !line.empty()) {}     // trailers
        return false;
    }

    CONNECTION& connection_;
    const bool chunked_;
    std::uint64_t left_;
    bool last_, broken_ = false;
};

std::string httpDate()
{
    const std::time_t now = std::time(nullptr);
    std::tm utc{};
    ::gmtime_r(&now, &utc);
    constexpr const char *days[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"},
                         *months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    char text[40];
    std::snprintf(text, sizeof text, "%s, %02d %s %d %02d:%02d:%02d GMT", days[utc.tm_wday], utc.tm_mday, months[utc.tm_mon], utc.tm_year + 1900,
                  utc.tm_hour, utc.tm_min, utc.tm_sec);
    return text;
}

bool reply(const CONNECTION& connection, const char* content_type, std::string_view body)
{
    return connection.send("HTTP/1.1 200 OK\r\nDate: " + httpDate() + "\r\nConnection: Keep-Alive\r\nKeep-Alive: timeout=30\r\nContent-Language: en_US\r\nContent-Type: " +
                           content_type + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n") && connection.send(body);
}

bool IPP_ProcessBadRequest(const CONNECTION& connection, const std::string& method)
{
    std::string shown;
    for (const char c : method) shown += c == '<' ? "&lt;" : c == '&' ? "&amp;" : std::string(1, c);
    const std::string body = "<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.0 Transitional//EN\">\n<html>\n<head>\n<title>400 Bad Request</title>\n</head>\n"
                             "<body bgcolor=\"#ffffff\">\nThe requested operation " + shown + " was not found on this server\n</body>\n</html>\n";
    connection.send("HTTP/1.1 400 Bad Request\r\nContent-Length: " + std::to_string(body.size()) + "\r\nContent-Type: text/html; charset=utf8\r\n\r\n" + body);
    return false;                              // the connection ends
}

// ---- What a printer says of itself

struct PRINTERPAGE {
    const KXINPUT& input;
    std::string product, uri, device_uri;
};
struct PRINTERATTRIBUTE {
    const char* name;
    void (*answer)(IPPREPLY& reply, const char* name, const PRINTERPAGE& printer);
    const char* group = "printer-description";
};
constexpr PRINTERATTRIBUTE printer_attributes[] = {
    {"printer-uri-supported", [](auto& r, auto n, auto& p) { r.text(IPP_URI, n, p.uri); }},
    {"uri-security-supported", [](auto& r, auto n, auto&) { r.text(IPP_KEYWORD, n, "none"); }},
    {"uri-authentication-supported", [](auto& r, auto n, auto&) { r.text(IPP_KEYWORD, n, "requesting-user-name"); }},
    {"ipp-versions-supported", [](auto& r, auto n, auto&) { r.texts(IPP_KEYWORD, n, {"1.0", "1.1"}); }},
    {"auth-info-required", [](auto& r, auto n, auto&) { r.text(IPP_KEYWORD, n, "none"); }},
    {"operations-supported", [](auto& r, auto n, auto&) { r.numbers(IPP_ENUM, n, {IPP_PRINT_JOB, IPP_VALIDATE_JOB, IPP_GET_JOB_ATTRIBUTES, IPP_GET_PRINTER_ATTRIBUTES, 0x400F}); }},
    {"charset-configured", [](auto& r, auto n, auto&) { r.text(IPP_CHARSET, n, "utf-8"); }},
    {"charset-supported", [](auto& r, auto n, auto&) { r.text(IPP_CHARSET, n, "utf-8"); }},
    {"natural-language-configured", [](auto& r, auto n, auto&) { r.text(IPP_LANGUAGE, n, "en"); }},
    {"generated-natural-language-supported", [](auto& r, auto n, auto&) { r.text(IPP_LANGUAGE, n, "en"); }},
    {"pdl-override-supported", [](auto& r, auto n, auto&) { r.text(IPP_KEYWORD, n, "not-attempted"); }},
    {"compression-supported", [](auto& r, auto n, auto&) { r.text(IPP_KEYWORD, n, "none"); }},
    {"printer-is-accepting-jobs", [](auto& r, auto n, auto&) { r.boolean(n, true); }},
    {"printer-state", [](auto& r, auto n, auto&) { r.number(IPP_ENUM, n, 3); }},
    {"printer-state-message", [](auto& r, auto n, auto&) { r.text(IPP_TEXT, n, "Idle"); }},
    {"printer-state-reasons", [](auto& r, auto n, auto&) { r.text(IPP_KEYWORD, n, "none"); }},
    {"printer-up-time", [](auto& r, auto n, auto&) { r.number(IPP_INTEGER, n, 1024); }},
    {"printer-name", [](auto& r, auto n, auto& p) { r.text(IPP_NAME, n, p.input.name); }},
    {"printer-info", [](auto& r, auto n, auto& p) { r.text(IPP_TEXT, n, p.product + " version 9.1"); }},
    {"printer-location", [](auto& r, auto n, auto& p) { r.text(IPP_TEXT, n, p.product + " version 9.1"); }},
    {"printer-more-info", [](auto& r, auto n, auto&) { r.text(IPP_URI, n, "http://" + getHostname() + ':' + std::to_string(KXGetVariables()->http_port) + '/'); }},
    {"printer-make-and-model", [](auto& r, auto n, auto& p) { r.text(IPP_TEXT, n, p.product); }},
    {"printer-dns-sd-name", [](auto& r, auto n, auto& p) { r.text(IPP_NAME, n, zeroconfInstanceName(p.input.name)); }},
    {"device-uri", [](auto& r, auto n, auto& p) { r.text(IPP_URI, n, p.device_uri); }},
    {"queued-job-count", [](auto& r, auto n, auto&) { r.number(IPP_INTEGER, n, 0); }},
    {"document-format-supported", [](auto& r, auto n, auto&) {
        r.texts(IPP_MIMETYPE, n, {"application/octet-stream", "application/pdf", "application/postscript", "image/urf", "image/jpeg", "image/png", "image/tiff", "application/vnd.cups-raw"}); }},
    {"document-format-default", [](auto& r, auto n, auto&) { r.text(IPP_MIMETYPE, n, "application/octet-stream"); }},
    {"pdf-k-octets-supported", [](auto& r, auto n, auto&) { r.range(n, 0, 2147483647); }},
    {"jpeg-k-octets-supported", [](auto& r, auto n, auto&) { r.range(n, 0, 2147483647); }},
    {"job-k-octets-supported", [](auto& r, auto n, auto&) { r.range(n, 0, 2147483647); }},
    {"color-supported", [](auto& r, auto n, auto&) { r.boolean(n, true); }},
    {"media-bottom-margin-supported", [](auto& r, auto n, auto&) { r.number(IPP_INTEGER, n, 0); }},
    {"media-left-margin-supported", [](auto& r, auto n, auto&) { r.number(IPP_INTEGER, n, 0); }},
    {"media-right-margin-supported", [](auto& r, auto n, auto&) { r.number(IPP_INTEGER, n, 0); }},
    {"media-top-margin-supported", [](auto& r, auto n, auto&) { r.number(IPP_INTEGER, n, 0); }},
    {"job-priority-supported", [](auto& r, auto n, auto&) { r.range(n, 1, 100); }, "job-template"},
    {"copies-supported", [](auto& r, auto n, auto&) { r.range(n, 1, 999); }, "job-template"},
    {"page-ranges-supported", [](auto& r, auto n, auto&) { r.boolean(n, false); }, "job-template"},
    {"print-quality-supported", [](auto& r, auto n, auto&) { r.number(IPP_ENUM, n, 5); }, "job-template"},
    {"finishings-supported", [](auto& r, auto n, auto&) { r.number(IPP_ENUM, n, 3); }, "job-template"},
    {"print-color-mode-supported", [](auto& r, auto n, auto&) { r.text(IPP_KEYWORD, n, "color"); }, "job-template"},
    {"media-col-default", [](auto& r, auto n, auto&) { r.sheetSize(n, 21000, 29700); }, "job-template"},
    {"media-supported", [](auto& r, auto n, auto&) {
        r.texts(IPP_KEYWORD, n, {"default", "iso-a4-white", "iso-a3-white", "na-letter-white", "na-legal-white", "auto-white", "auto-fixed-size-white", "auto-synchro-white"}); }, "job-template"},
};

std::string inUri(std::string text)
{
    for (std::size_t blank; (blank = text.find(' ')) != text.npos;) text.replace(blank, 1, "%20");
    return text;
}

void appendPrinterGroup(IPPREPLY& answer, const IPPREQUEST& request, const KXINPUT& input)
{
    const std::string uri = "ipp://" + getHostname() + ':' + std::to_string(port_in_use) + "/printers/" + inUri(input.name);
    const PRINTERPAGE printer{input, KXGetOEMInfo().value_or(OEMINFO()).product, request.printer_uri.empty() ? uri : request.printer_uri, uri};
    answer.group(IPP_GROUP_PRINTER);
    const auto wanted = [&](std::string_view name) { return std::find(request.requested.begin(), request.requested.end(), name) != request.requested.end(); };
    const bool all = request.requested.empty() || wanted("all");
    for (const PRINTERATTRIBUTE& attribute : printer_attributes)
        if (all || wanted(attribute.name) || wanted(attribute.group)) attribute.answer(answer, attribute.name, printer);
}

void appendIPPJobGroup(IPPREPLY& answer, const IPPREQUEST& request, int job_id)
{
    answer.group(IPP_GROUP_JOB);
    answer.text(IPP_URI, "job-uri", request.printer_uri + '/' + std::to_string(job_id));
    answer.number(IPP_INTEGER, "job-id", job_id);
    answer.number(IPP_ENUM, "job-state", 9);                   // handed over: what follows is the server's
    answer.text(IPP_KEYWORD, "job-state-reasons", "none");
    answer.number(IPP_INTEGER, "number-of-intervening-jobs", 0);
    if (request.operation == IPP_GET_JOB_ATTRIBUTES) {
        answer.text(IPP_URI, "job-printer-uri", request.printer_uri);
        const auto job = KXJobFindByJobIDReadonly(static_cast<unsigned>(job_id));
        answer.text(IPP_NAME, "job-name", job ? job->name : "");
        answer.number(IPP_INTEGER, "job-media-sheets-completed", 1);
    }
}

// ---- Jobs

// 0: queued, or there was no document. Negative after logging.
int submit_ipp_data_as_job(const CONNECTION& connection, const IPPREQUEST& request, const KXINPUT& input, BODY& body, int& job_id)
{
    const std::int64_t start = std::time(nullptr);
    std::vector<char> block(1 << 16);
    std::size_t got = body.read(block.data(), block.size());
    if (got == 0) {
        job_id = static_cast<int>(AllocateJobNo());
        return body.broken() ? -1 : 0;
    }
    std::string path;
    KXFILE file = OpenSpoolFile(".ipp", path);
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open scratch file");
        return -1;
    }
    const std::string host = KXPeerHostName(connection.peer);
    const std::string source = !request.user_name.empty() ? request.user_name + " on " + host : !request.printer_uri.empty() ? request.printer_uri : "Internet Printing Protocol";
    std::uint64_t size = 0;
    bool written = true;
    for (; got > 0; got = body.read(block.data(), block.size())) {
        written = written && std::fwrite(block.data(), 1, got, file.get()) == got;
        size += got;
    }
    written = KX_fclose(file) == 0 && written;
    if (!written) KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
    KXJOB job = makeIncomingJob(input, request.job_name.empty() ? "Incoming.. no name yet" : StripTrailingFileExtensions(request.job_name), source, path, size);
    const KXLOGJOB logging(job.id);
    job.receive_time = std::time(nullptr) - start;
    if (request.copies > 0) job.copies = static_cast<unsigned>(request.copies);
    job_id = static_cast<int>(job.id);
    bool queued = written && !body.broken() && fixJobTicket(job) == 0;
    if (queued && KXJobAddToQueue(std::move(job)) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to add job to queue");
        queued = false;
    }
    if (queued) return KXJobPushNextQueue(static_cast<unsigned>(job_id));
    ::unlink(path.c_str());
    return -1;
}

// False: the connection ends without an answer.
bool IPP_ProcessRequest(const CONNECTION& connection, std::shared_ptr<const KXINPUT> input, BODY& body)
{
    IPPREQUEST request;
    if (!readIPPRequest(request, [&](void* to, std::size_t size) { return body.readAll(to, size); })) return false;
    constexpr std::string_view printers = "/printers/";
    if (const std::size_t at = request.printer_uri.find(printers); !input && at != std::string::npos) {
        input = getInputFromName(request.printer_uri.substr(at + printers.size()));
        if (!input) KXLOG(LOG_LEVEL_ERROR, "Failed to extract pagesetup key from printer URI %s", request.printer_uri.c_str());
    }
    if (request.job_id == 0 && !request.job_uri.empty()) {
        const std::size_t slash = request.job_uri.rfind('/');
        std::from_chars(request.job_uri.data() + slash + 1, request.job_uri.data() + request.job_uri.size(), request.job_id);
        request.printer_uri = request.job_uri.substr(0, slash);
    }
    const auto answered = [&](IPPREPLY& answer) {
        const KXMEMBUF& bytes = answer.end();
        return body.skip() && reply(connection, "application/ipp", {reinterpret_cast<const char*>(bytes.ptr()), bytes.size()});
    };
    const bool about_job = request.operation == IPP_PRINT_JOB || request.operation == IPP_GET_JOB_ATTRIBUTES;
    if (about_job && request.printer_uri.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Missing printer URI");
        return false;
    }
    if (request.id == 0) {
        IPPREPLY answer(request, IPP_BAD_REQUEST);
        return answered(answer);
    }
    switch (request.operation) {
    case IPP_PRINT_JOB: {
        int job_id = 0;
        const bool queued = input && submit_ipp_data_as_job(connection, request, *input, body, job_id) == 0;
        IPPREPLY answer(request, queued ? IPP_OK : IPP_INTERNAL_ERROR);
        if (queued) appendIPPJobGroup(answer, request, job_id);
        return answered(answer);
    }
    case IPP_VALIDATE_JOB: {
        IPPREPLY answer(request, IPP_OK);
        return answered(answer);
    }
    case IPP_GET_JOB_ATTRIBUTES: {
        IPPREPLY answer(request, IPP_OK);
        appendIPPJobGroup(answer, request, request.job_id);
        return answered(answer);
    }
    case IPP_GET_PRINTER_ATTRIBUTES: {
        IPPREPLY answer(request, IPP_OK);
        if (input) appendPrinterGroup(answer, request, *input);
        return answered(answer);
    }
    default: {
        IPPREPLY answer(request, IPP_NOT_SUPPORTED);
        return answered(answer);
    }
    }
}

// ---- HTTP

bool sendPPD(const CONNECTION& connection)
{
    const KXFILE file = KX_fopen("lib/PPDs/unix/halvren.ppd", "rb");
    KXMEMBUF text;
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to fetch PPD file");
        return false;
    }
    text.appendFromFile(file.get(), 1 << 20);
    return reply(connection, "application/vnd.cups-ppd", {reinterpret_cast<const char*>(text.ptr()), text.size()});
}

// Serves one request. False: the connection ends.
bool serveRequest(CONNECTION& connection)
{
    std::string line;
    if (!connection.line(line, 60s)) return false;             // an idle client is dropped in time
    if (line.empty()) return true;
    char method[64] = {}, path[1024] = {}, version[64] = {};
    int major = 0, minor = 9;
    const int fields = std::sscanf(line.c_str(), "%63s %1023s %63s", method, path, version);
    if (fields < 2 || (fields == 3 && std::sscanf(version, "HTTP/%d.%d", &major, &minor) != 2)) {
        KXLOG(LOG_LEVEL_ERROR, "Bad request line %s", line.c_str());
        return true;
    }
    std::string content_type;
    std::uint64_t length = 0;
    bool chunked = false, waits = false;
    while (connection.line(line) && !line.empty()) {
        const std::size_t end = line.find_first_of(": \t");
        const std::size_t value = end == line.npos ? line.size() : std::min(line.size(), line.find_first_not_of(": \t", end));
        const std::string name = line.substr(0, end), text = line.substr(value);
        if (strcasecmp(name.c_str(), "Content-Type") == 0) content_type = text;
        if (strcasecmp(name.c_str(), "Content-Length") == 0) std::from_chars(text.data(), text.data() + text.size(), length);
        if (strcasecmp(name.c_str(), "Transfer-Encoding") == 0) chunked = text == "chunked";
        if (strcasecmp(name.c_str(), "Expect") == 0) waits = strcasecmp(text.c_str(), "100-continue") == 0;
    }
    if (!line.empty()) return false;

    const std::string operation = method;
    if (operation == "GET") {
        std::string lower = path;
        std::transform(lower.begin(), lower.end(), lower.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
        return lower.find(".ppd") == lower.npos || sendPPD(connection);
    }
    if (operation != "POST") {
        const bool known = operation == "PUT" || operation == "DELETE" || operation == "TRACE" || operation == "OPTIONS" || operation == "HEAD";
        KXLOG(LOG_LEVEL_ERROR, known ? "Unsupported operation %s encountered" : "Bad operation [%s]", method);
        return IPP_ProcessBadRequest(connection, operation);
    }
    std::shared_ptr<const KXINPUT> input;
    const std::string queue = std::string(path).substr(std::strncmp(path, "/printers/", 10) == 0 ? 10 : path[0] == '/' ? 1 : 0);
    if (!queue.empty()) {
        input = getInputFromName(queue);
        if (!input) {
            KXLOG(LOG_LEVEL_ERROR, "Non existent printer %s requested", queue.c_str());
            return false;
        }
    }
    if (!chunked && length == 0) {
        KXLOG(LOG_LEVEL_ERROR, "Bad opearation %s", method);
        return IPP_ProcessBadRequest(connection, operation);
    }
    if (content_type != "application/ipp") {
        KXLOG(LOG_LEVEL_ERROR, "Bad Content-Type %s", content_type.c_str());
        return IPP_ProcessBadRequest(connection, operation);
    }
    if (waits && !connection.send("HTTP/1.1 100 Continue\r\n\r\n")) return false;
    BODY body(connection, chunked, chunked ? 0 : length);
    if (IPP_ProcessRequest(connection, input, body)) return true;
    if (!body.broken()) return false;
    KXLOG(LOG_LEVEL_ERROR, "Failed to read IPP data from network");
    return IPP_ProcessBadRequest(connection, operation);
}

void IPP_Handle_Client_Connection(KXPEER peer, const ABORTFLAG& abort)
{
    {
        CONNECTION connection(peer, abort);
        while (abort == 0 && serveRequest(connection)) {}
    }
    KX_closesocket(peer.socket);
}

}  // namespace

unsigned IPPPort()
{
    return port_in_use;
}

int KXInitialiseIPPPorts()
{
    const auto listener = std::make_shared<KXLISTENER>();
    if (listener->open(KXGetVariables()->ipp_port, 7) != 0 && listener->open(0, 7) != 0) {
        KXLOG(LOG_LEVEL_WARNING, "Could not allocate socket, Internet Printing Protocol disabled");
        return 0;
    }
    if (!listener->ipv6()) KXLOG(LOG_LEVEL_WARNING, "Unable to publish ipV6 socket, ipV6 Internet Printing Protocol disabled");
    port_in_use = listener->port();
    threadpoolExecute([listener](ABORTFLAG& abort) {
        while (abort == 0) {
            std::optional<KXPEER> peer = listener->accept(std::chrono::milliseconds::max(), abort);
            if (peer && !threadpoolExecute([peer = *peer](ABORTFLAG& stop) { IPP_Handle_Client_Connection(peer, stop); })) KX_closesocket(peer->socket);
        }
    });
    return 0;
}
