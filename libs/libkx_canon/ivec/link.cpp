// Carries commands to an IVEC printer over HTTP and takes the replies apart. Each command is
// posted to the path of its channel, and that path is then read until an answer other than "not
// ready" comes. Before that, the exchange waits for its turn, which a set shared by all links
// grants to one user per host and path. Queries give back a parameter set; a resource takes three
// transfers in order, start, receive and end, tied together by a job id. The link's error flag
// tells callers whether the connection failed or the printer just refused.
#define KX_LOG_SOURCE "ivec-http"
#include "libs/libkx_canon/ivec/link.h"

#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"

#include <mutex>
#include <set>
#include <sstream>

using namespace std::chrono_literals;

namespace canon {

namespace {

constexpr unsigned http_port = 80;
constexpr int stream_socket = 1;
// After 202 the next answer is read without a new request, while 204 means that the path must be
// asked again.
enum : int { HTTP_OK = 200, HTTP_ANOTHER_ANSWER_FOLLOWS = 202, HTTP_NOT_READY = 204 };

// An IPv6 address stands in brackets, and the name of this machine's interface behind it means nothing to the printer.
std::string hostHeader(const std::string& host)
{
    // Only an IPv6 address holds a colon. Without a percent sign find gives npos, and substr keeps
    // the whole address.
    const std::string name = host.find(':') == host.npos ? host : '[' + host.substr(0, host.find('%')) + ']';
    return "Host: " + name + "\r\n";
}

std::string postRequest(const std::string& host, const char* path, const std::string& document)
{
    std::ostringstream text;
    // The chunk size below must be plain hex digits. A global locale that groups digits could put
    // separators in it.
    text.imbue(std::locale::classic());
    text << "POST " << path << " HTTP/1.1\r\n"
         << hostHeader(host) << "Content-Type: application/octet-stream\r\n"
         << "Transfer-Encoding: chunked\r\n"
         << "Connection: Keep-Alive\r\n"
         << "X-CHMP-Version: 1.0.0\r\n\r\n"
         << std::hex << document.size() << "\r\n"
         << document << "\r\n0\r\n\r\n";
    return text.str();
}

std::string getRequest(const std::string& host, const char* path)
{
    return std::string("GET ") + path + " HTTP/1.1\r\n" + hostHeader(host) +
           "Connection: Keep-Alive\r\nContent-Type: application/octet-stream\r\nX-CHMP-Version: 1.0.0\r\n\r\n";
}

enum class RESPONSE { MUST_BE_OK, NOT_TESTED };

XMLELEMENT parametersOf(const std::optional<std::string>& reply, const std::string& servicetype, RESPONSE response)
{
    // A failed exchange is read as an empty text, which has no cmd root and so gives the missing
    // element like any unfit reply.
    const XMLELEMENT root = KXXmlRead(reply.value_or(""));
    const XMLELEMENT& parameters = root.child("ivec:contents").child("ivec:param_set");
    if (root.name != "cmd" || parameters.attribute("servicetype") != servicetype) return {};
    if (response == RESPONSE::MUST_BE_OK && withoutLineEnds(parameters.child("ivec:response").text) != "OK") return {};
    // Returned as a copy, since parameters refers into root, which ends here.
    return parameters;
}

XMLELEMENT plainQuery(HTTP_KX& link, const char* operation, const char* servicetype, const char* servicetype_of_reply)
{
    IVECCOMMAND command{operation, servicetype};
    command.parameters.text = " ";
    return parametersOf(link.query(std::move(command)), servicetype_of_reply, RESPONSE::MUST_BE_OK);
}

XMLELEMENT mediaQuery(HTTP_KX& link, const char* parameter, const char* text)
{
    IVECCOMMAND command{"GetCapability", "media"};
    command.parameters.add(parameter, text);
    // The response isn't tested here, so a reply without "OK" still gives its parameters, and
    // callers must look whether what they need is in them.
    return parametersOf(link.query(std::move(command)), "media", RESPONSE::NOT_TESTED);
}

// The id of the transfer; empty if the printer refuses.
std::string ivecStartResource(HTTP_KX& link)
{
    IVECCOMMAND command{"StartResource", "media"};
    command.parameters.add("ivec:bidi", "1");
    const XMLELEMENT reply = parametersOf(link.transfer(std::move(command)), "media", RESPONSE::MUST_BE_OK);
    return withoutLineEnds(reply.child("ivec:jobID").text);
}

// The answer is a command document, with the resource right behind it.
std::string receiveData(HTTP_KX& link, const std::string& job_id, const std::string& format,
                        const std::string& media_id, const std::string& icc_name)
{
    IVECCOMMAND command{"ReceiveData", "media"};
    command.parameters.add("ivec:jobID", job_id);
    command.parameters.add("ivec:format", format);
    command.parameters.add("ivec:papertype", "custom-media-type-canon-custom");
    command.parameters.add("ivec:custom_papertype", media_id);
    if (!icc_name.empty()) command.parameters.addCDATA("ivec:icc_name", icc_name);
    const std::string answer = link.transfer(std::move(command)).value_or("");
    constexpr std::string_view document_end = "</cmd>";
    const std::size_t end = answer.find(document_end);
    // The first closing tag ends the document, so the same bytes within the resource do no harm.
    // Everything behind it is returned unchanged, and an answer without the tag counts as empty.
    return end == answer.npos ? "" : answer.substr(end + document_end.size());
}

void ivecEndResource(HTTP_KX& link, const std::string& job_id)
{
    IVECCOMMAND command{"EndResource", "media"};
    command.parameters.add("ivec:jobID", job_id);
    // The answer isn't used, but the call sets link.error, which ivecGetResource tests afterwards.
    link.transfer(std::move(command));
}

// A path of a printer gives the answer to the last command that was posted to it, whoever asks. So the monitors of
// printers with one address take turns.
class TURN {
public:
    TURN(const std::string& host, const std::string& path, const ABORTFLAG* abort) : place_(host + path)
    {
        // Tries to enter the place in the set, and sleeps 20 ms after each failure. The loop ends
        // when the place was free or when the sleep reports an abort, in which case has_come_
        // stays false.
        while (!(has_come_ = begin()) && !KX_sleepCancelAllowed(20ms, abort)) {}
    }
    ~TURN()
    {
        const std::lock_guard lock(mutex);
        // Only a turn that has come may be given back. After an aborted wait the entry belongs to
        // another user, and erasing it would let a third one in.
        if (has_come_) in_use.erase(place_);
    }
    TURN(const TURN&) = delete;
    bool hasCome() const { return has_come_; }  // false: the wait was aborted

private:
    bool begin() const
    {
        const std::lock_guard lock(mutex);
        // insert tells whether the place was new, so testing and taking it are one step under the
        // lock.
        return in_use.insert(place_).second;
    }

    static inline std::mutex mutex;
    static inline std::set<std::string> in_use;
    // The path is part of the place, so a long resource transfer doesn't hold up queries to the
    // same printer.
    const std::string place_;
    bool has_come_ = false;
};

}  // namespace

bool HTTP_KX::connect(CHANNEL& channel)
{
    if (channel.socket) return true;
    // A new connection gets a new reader, so nothing read from the old one can be taken for its
    // answer.
    channel.reader = {};
    channel.socket = UniqueFd(std::max(KX_connect(host, http_port, stream_socket, 5s, abortFlag), -1));
    return bool(channel.socket);
}

// Sends one request and reads its final answer. Nothing if that isn't a success.
std::optional<HTTPANSWER> HTTP_KX::request(CHANNEL& channel, const std::string& text, const HTTPLIMITS& limits)
{
    error = KX_send(channel.socket.get(), text.data(), text.size(), queryTime, abortFlag) != 0;
    if (error) return std::nullopt;
    HTTPANSWER answer;
    // All answers up to the final one are read under the same limits, so a printer that keeps
    // sending 202 can't extend the deadline.
    do answer = channel.reader.read(channel.socket.get(), limits);
    while (answer.outcome == HTTPANSWER::COMPLETE && answer.status == HTTP_ANOTHER_ANSWER_FOLLOWS);

    if (answer.outcome != HTTPANSWER::COMPLETE) {
        // Only a lost connection counts as an error of the link. Other unusable answers, and the
        // HTTP errors below, give nothing but leave error false.
        error = answer.outcome == HTTPANSWER::CONNECTION_LOST;
        if (answer.problem.empty()) answer.problem = "The printer at address " + host + " closed the connection";
        if (!aborted()) KXLOG(LOG_LEVEL_ERROR, "%s", answer.problem.c_str());
        return std::nullopt;
    }
    if (answer.status == HTTP_OK || answer.status == HTTP_NOT_READY) return answer;
    KXLOG(LOG_LEVEL_ERROR, "HTTP error %d", answer.status);
    return std::nullopt;
}

std::optional<std::string> HTTP_KX::chmpExec(CHANNEL& channel, std::chrono::milliseconds time, IVECCOMMAND command)
{
    // Held until the function returns, because the POST and the GETs that collect its answer must
    // not be mixed with another command on this path.
    const TURN turn(host, channel.path, abortFlag);
    error = !turn.hasCome() || !connect(channel);
    if (error) {
        if (!aborted()) KXLOG(LOG_LEVEL_ERROR, "Connection failed to %s %s port", host.c_str(), channel.name);
        return std::nullopt;
    }
    const HTTPLIMITS limits{
        .deadline = std::chrono::steady_clock::now() + time, .largest_body = channel.largest_body, .abort = abortFlag};
    const std::string document = ivecCommandDocument(std::move(command), 1);
    std::optional<HTTPANSWER> answer = request(channel, postRequest(host, channel.path, document), limits);
    bool close = false;
    // The body of the answer to the POST is dropped; the result comes from a GET. If the POST
    // gives 200 and the GETs give 204, 204 and 200, the loop sleeps twice and the body of the last
    // answer is returned.
    while (answer) {
        // A wish to close in any of the answers is remembered, but acted on only after the
        // exchange.
        close |= answer->close;
        answer = request(channel, getRequest(host, channel.path), limits);
        if (!answer || answer->status != HTTP_NOT_READY) break;
        KX_sleepCancelAllowed(20ms, abortFlag);
    }
    // After a failure, a late answer would be taken for that of the next command.
    if (!answer || close || answer->close) channel.socket = UniqueFd();
    if (!answer) return std::nullopt;
    return std::move(answer->body);
}

std::optional<std::string> HTTP_KX::query(IVECCOMMAND command)
{
    return chmpExec(management_, queryTime, std::move(command));
}

std::optional<std::string> HTTP_KX::transfer(IVECCOMMAND command)
{
    return chmpExec(resource_, resourceTime, std::move(command));
}

XMLELEMENT ivecGetDeviceInfo(HTTP_KX& link) { return plainQuery(link, "GetCapability", "device", "device"); }
// The printer answers this query under another service type than it was asked with, hence the two
// names.
XMLELEMENT ivecGetPrinterInfo(HTTP_KX& link) { return plainQuery(link, "GetCapability", "printer", "print"); }
XMLELEMENT ivecGetCounterStatus(HTTP_KX& link) { return plainQuery(link, "GetStatus", "counter", "counter"); }
XMLELEMENT ivecGetStatus(HTTP_KX& link) { return plainQuery(link, "GetStatus", "print", "print"); }
XMLELEMENT ivecGetMediaFormats(HTTP_KX& link) { return mediaQuery(link, "ivec:ReceiveData", ""); }
XMLELEMENT ivecGetMedialist(HTTP_KX& link) { return mediaQuery(link, "ivec:format", "pop_header"); }

std::string modelOfDevice(const XMLELEMENT& device_info)
{
    std::string model;
    // Extraction skips leading white space and stops at the next: "ABC series" gives "ABC". An
    // empty text gives an empty model.
    std::istringstream(device_info.child("ivec:model").text) >> model;
    return model;
}

std::string ivecGetResource(HTTP_KX& link, const std::string& format, const std::string& media_id,
                            const std::string& icc_name)
{
    if (const std::string job_id = ivecStartResource(link); !job_id.empty()) {
        std::string resource = receiveData(link, job_id, format, media_id, icc_name);
        // The job is ended also if the printer refused to send the data, as long as the link
        // works.
        if (!link.error) ivecEndResource(link, job_id);
        // This second test concerns the end command: if the connection fails there, the data
        // received is dropped and the transfer counts as failed. A mere refusal to end keeps it.
        if (!link.error) return resource;
    }
    if (!link.aborted())
        KXLOG(LOG_LEVEL_ERROR, "Maximum retries exceeded when fetching resource %s",
              (icc_name.empty() ? media_id : icc_name).c_str());
    return "";
}

}  // namespace canon
