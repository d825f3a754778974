/*
 * Takes print jobs by the Internet Printing Protocol, which travels in the bodies of HTTP POST
 * requests, and hands out a printer description on GET. KXInitialiseIPPPorts opens the port; each
 * connection then runs through IPP_Handle_Client_Connection, which serves one request after
 * another until a function answers false. A POST goes from servePost to IPP_ProcessRequest, which
 * reads the attributes and settles the input, and on to performOperation, which spools and queues
 * a document or describes a job or printer. The body is read strictly in order: attributes,
 * document, then whatever is left, and only after that is the reply sent.
 */
#include "programs/ovserver/inputs/ipp.h"

#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/inputs/ipp_connection.h"
#include "programs/ovserver/inputs/ipp_printer.h"
#include "shared/daemon/listening.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <ctime>
#include <unistd.h>

namespace {

// Stands before the queue name both in the path of the HTTP request and in the printer's address
// within the IPP request.
constexpr std::string_view printers = "/printers/";

// 0 until a listener is being served. Atomic, as IPPPort may be called from other threads than the
// one that starts the server.
std::atomic<unsigned> port_in_use = 0;

// Takes "/17" off the address of a job, which leaves that of its printer. 0: it ends in no number, and stays.
int cutJobNumber(std::string& address)
{
    const std::size_t slash = address.rfind('/');
    if (slash == address.npos) return 0;
    const char* const end = address.data() + address.size();
    int id = 0;
    // "Glossy/17" gives 17 and leaves "Glossy"; "Glossy/17a" fails because the number stops before
    // the end. With no digits, or a number too large for an int, id is still 0, so the second
    // condition catches these as well as "-3".
    if (std::from_chars(address.data() + slash + 1, end, id).ptr != end || id <= 0) return 0;
    address.resize(slash);
    return id;
}

// It may also be that of a printer which is gone: "Glossy/260" beside "Glossy". The request says whose it is.
bool isAddressOfJob(std::string queue) { return cutJobNumber(queue) != 0 && getInputFromName(queue); }

// Serves the answer to a print job as well as a question about a job, so job_id must have been set
// before: by submit_ipp_data_as_job or from the job's address.
void appendIPPJobGroup(IPPREPLY& reply, const IPPREQUEST& request)
{
    constexpr int completed = 9;  // handed over: what follows is the server's
    reply.group(IPP_GROUP_JOB);
    // Builds the address that cutJobNumber takes apart when the client asks about the job later:
    // "/printers/Glossy" and 17 become "/printers/Glossy/17".
    reply.text(IPP_URI, "job-uri", request.printer_uri + '/' + std::to_string(request.job_id));
    reply.number(IPP_INTEGER, "job-id", request.job_id);
    reply.number(IPP_ENUM, "job-state", completed);
    reply.text(IPP_KEYWORD, "job-state-reasons", "none");
    reply.number(IPP_INTEGER, "number-of-intervening-jobs", 0);
    // The answer to a print job ends here; the rest is for clients that ask.
    if (request.operation != IPP_GET_JOB_ATTRIBUTES) return;
    reply.text(IPP_URI, "job-printer-uri", request.printer_uri);
    // At least one sheet is reported, even when the request holds no count.
    reply.number(IPP_INTEGER, "job-media-sheets-completed", std::max(1, request.media_sheets));
}

std::string senderOf(const IPPCONNECTION& connection, const IPPREQUEST& request)
{
    const std::string host = KXPeerHostName(connection.peer());
    return request.user_name.empty() ? host : request.user_name + " on " + host;
}

// The rest of the body goes into the file. Its size; empty after logging.
std::optional<std::uint64_t> spoolDocument(IPPCONNECTION& connection, KXARRIVAL& arrival, KXFILE file)
{
    std::array<char, 1 << 16> block;
    std::uint64_t size = 0;
    while (const std::size_t got = connection.read(block.data(), block.size())) {
        // The arrival hears of each block before it is written, along with what is still to come,
        // so a document can be refused before it fills the disk.
        if (!arrival.take(got, got + connection.toCome())) return std::nullopt;
        if (std::fwrite(block.data(), 1, got, file.get()) != got) break;
        size += got;
    }
    // Closing writes out what is still buffered, so a full disk may show only here. The loop also
    // ends when the connection breaks, so a size is returned only after both have been checked;
    // half a document must not become a job.
    if (KX_fclose(file) != 0) KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
    else if (!connection.broken()) return size;
    return std::nullopt;
}

// The status to answer with. The request gets the job's id, also when there is no document and so no job.
unsigned submit_ipp_data_as_job(IPPCONNECTION& connection, IPPREQUEST& request, const KXINPUT& input)
{
    const std::int64_t start = std::time(nullptr);
    std::string path;
    KXFILE file = OpenSpoolFile(".ipp", path);
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open scratch file");
        return IPP_TEMPORARY_ERROR;
    }
    // For every way out on which no job takes over the spool file.
    const auto withoutJob = [&](unsigned status) {
        ::unlink(path.c_str());
        return status;
    };
    const std::string source = senderOf(connection, request);
    KXARRIVAL arrival(connection.peer().address, input.key == ASSETDROP_KEY ? KXARRIVAL::ASSET : KXARRIVAL::DOCUMENT);
    // The file is closed when this returns, so from here on it can be read or removed by its path.
    const std::optional<std::uint64_t> size = spoolDocument(connection, arrival, std::move(file));
    // A refused document would be refused again, so the client is told that it is too large; after
    // other failures it may try once more.
    if (!size) return withoutJob(arrival.isRefused() ? IPP_DOCUMENT_TOO_LARGE : IPP_TEMPORARY_ERROR);
    if (*size == 0) {
        // The answer to a print job names a job in any case, and with 0 it would give an address
        // that cutJobNumber doesn't accept.
        request.job_id = static_cast<int>(AllocateJobNo());
        return withoutJob(IPP_OK);
    }

    const std::string name =
        request.job_name.empty() ? nameOfDocument(path, source) : StripTrailingFileExtensions(request.job_name);
    KXJOB job = makeIncomingJob(input, name, {source, connection.peer().address, request.user_name}, path, *size);
    // Kept apart because the job is moved into the queue before its id is needed again.
    const unsigned id = job.id;
    const KXLOGJOB logging(id);
    job.receive_time = std::time(nullptr) - start;
    // Without a count in the request, the one from makeIncomingJob stands. The upper limit was
    // checked in performOperation.
    if (request.copies > 0) job.copies = static_cast<unsigned>(request.copies);
    fixJobTicket(job);  // a missing one fails the job, not the request: print servers would send it for ever
    if (KXJobAddToQueue(std::move(job)) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to add job to queue");
        return withoutJob(IPP_TEMPORARY_ERROR);
    }
    // The queue has the job now and the spool file belongs to it, so nothing below removes the
    // file.
    request.job_id = static_cast<int>(id);
    if (arrival.moveOn(id)) return IPP_OK;
    return arrival.isRefused() ? IPP_DOCUMENT_TOO_LARGE : IPP_TEMPORARY_ERROR;
}

// Print servers create a job first when it has several files. Told that we don't know this, they would try for ever.
IPPREPLY refuseSeveralFiles(const IPPCONNECTION& connection, const IPPREQUEST& request)
{
    constexpr const char* advice = "print one file at a time, through a print queue";
    // The client may not show the message to anyone, so the log gets the same advice.
    KXLOG(LOG_LEVEL_ERROR, "Job \"%s\" from %s is refused: %s", request.job_name.c_str(),
          senderOf(connection, request).c_str(), advice);
    IPPREPLY reply(request, IPP_VALUE_NOT_SUPPORTED);
    reply.text(IPP_TEXT, "status-message", advice);
    return reply;
}

// Print servers mostly send the chosen pages alone, and name their former numbers all the same. So all pages are
// printed, and the answer says that the numbers don't count.
IPPREPLY withoutPageRanges(const IPPREQUEST& request, unsigned status)
{
    IPPREPLY reply(request, status);
    reply.group(IPP_GROUP_UNSUPPORTED);
    // Named without a value, which is how IPP marks an attribute that isn't supported at all.
    reply.text(IPP_UNSUPPORTED, "page-ranges", {});
    return reply;
}

// The checks at the top come before any of the document is read. What a refusal leaves unread is
// skipped by IPP_ProcessRequest.
IPPREPLY performOperation(IPPCONNECTION& connection, IPPREQUEST& request, const KXINPUT* input)
{
    // IPP numbers its requests from 1.
    if (request.id == 0) return {request, IPP_BAD_REQUEST};
    if (request.copies > most_copies) return {request, IPP_VALUE_NOT_SUPPORTED};
    const bool lacks_page_ranges =
        request.has_page_ranges && (request.operation == IPP_PRINT_JOB || request.operation == IPP_VALIDATE_JOB);
    // A client that insists on all its attributes has to be refused; for others the job is printed
    // and the attribute reported as ignored.
    if (lacks_page_ranges && request.needs_all_attributes) return withoutPageRanges(request, IPP_VALUE_NOT_SUPPORTED);
    // Made before the operation runs, because IPP wants the group of unsupported attributes ahead
    // of the job's group, which is appended below.
    IPPREPLY reply = lacks_page_ranges ? withoutPageRanges(request, IPP_OK_BUT_IGNORED) : IPPREPLY(request, IPP_OK);
    switch (request.operation) {
    case IPP_PRINT_JOB:
        // Happens when neither the path nor the printer's address names a queue.
        if (!input) return {request, IPP_INTERNAL_ERROR};
        if (const unsigned status = submit_ipp_data_as_job(connection, request, *input); status != IPP_OK)
            return {request, status};
        // The job has its id now, and its answer is the same group that a question about it gets.
        [[fallthrough]];
    case IPP_GET_JOB_ATTRIBUTES: appendIPPJobGroup(reply, request); return reply;
    case IPP_GET_PRINTER_ATTRIBUTES: appendIPPPrinterGroup(reply, request, input); return reply;
    case IPP_VALIDATE_JOB: return reply;
    case IPP_CREATE_JOB: return refuseSeveralFiles(connection, request);
    default: return {request, IPP_NOT_SUPPORTED};
    }
}

// False: the connection ends.
bool IPP_ProcessRequest(IPPCONNECTION& connection, std::shared_ptr<const KXINPUT> input)
{
    IPPREQUEST request;
    {
        // Held while the attributes are read and let go at the end of the block, before the
        // document, which may take far longer.
        const auto attributes = connection.arrivingRequest();
        if (!readIPPRequest(request, [&](void* to, std::size_t size) { return connection.readAll(to, size); }))
            return false;
    }
    // Some requests name only the job. "/printers/Glossy/17" is split into the printer's address
    // and 17; without a number at the end the address stays whole and job_id becomes 0.
    if (request.printer_uri.empty() && !request.job_uri.empty()) {
        request.printer_uri = request.job_uri;
        request.job_id = cutJobNumber(request.printer_uri);
    }
    if (request.printer_uri.empty() &&
        (request.operation == IPP_PRINT_JOB || request.operation == IPP_GET_JOB_ATTRIBUTES)) {
        KXLOG(LOG_LEVEL_ERROR, "Missing printer URI");
        return false;
    }
    // An input found by the HTTP path takes precedence. The address in the request counts only
    // when the path gave none, as with a bare "/" or the address of a job.
    if (!input && !request.printer_uri.empty()) {
        const std::size_t at = request.printer_uri.find(printers);
        const std::string queue = at == std::string::npos ? "" : request.printer_uri.substr(at + printers.size());
        if (!queue.empty()) input = getInputFromName(queue);
        if (!input)
            KXLOG(LOG_LEVEL_ERROR, "Failed to extract pagesetup key from printer URI %s", request.printer_uri.c_str());
        // Only a queue that was named and doesn't exist is refused here. Without a name the
        // request goes on with no input, which performOperation allows for.
        if (!input && !queue.empty()) return connection.refusePrinter(queue);
    }
    IPPREPLY reply = performOperation(connection, request, input.get());
    // The rest of the body has to go first, or the next request on this connection would begin in
    // the middle of a document.
    return connection.skipBody() && connection.reply("application/ipp", reply.end());
}

std::string queueOf(const IPPHEAD& head)
{
    // "/printers/Glossy", "/Glossy" and "Glossy" all give "Glossy"; "/" gives an empty name.
    return head.path.substr(head.path.starts_with(printers) ? printers.size() : head.path.starts_with('/') ? 1 : 0);
}

// These three answer false when the connection ends.

bool servePost(IPPCONNECTION& connection, const IPPHEAD& head)
{
    const std::string queue = queueOf(head);
    const std::shared_ptr<const KXINPUT> input = queue.empty() ? nullptr : getInputFromName(queue);
    // An empty name and the address of a job pass without an input, because IPP_ProcessRequest can
    // still find the printer in the request itself.
    if (!input && !queue.empty() && !isAddressOfJob(queue)) {
        KXLOG(LOG_LEVEL_ERROR, "Non existent printer %s requested", queue.c_str());
        return connection.refusePrinter(queue);
    }
    // A chunked body doesn't announce its length, so a length of 0 says something only without
    // chunks.
    if (!head.chunked && head.length == 0) {
        KXLOG(LOG_LEVEL_ERROR, "Bad opearation %s", head.method.c_str());
        return connection.refuse(head.method);
    }
    if (head.content_type != "application/ipp") {
        KXLOG(LOG_LEVEL_ERROR, "Bad Content-Type %s", head.content_type.c_str());
        return connection.refuse(head.method);
    }
    // The client holds back the body until it reads this. It comes after the checks above, so that
    // a refused client needn't send its document.
    if (head.waits && !connection.send("HTTP/1.1 100 Continue\r\n\r\n")) return false;
    if (IPP_ProcessRequest(connection, input)) return true;
    // During a shutdown nothing is sent here, because IPP_Handle_Client_Connection then gives the
    // answer that makes print servers try again.
    return connection.broken() && !server_shutting_down && connection.refuse(head.method);
}

bool serveGet(const IPPCONNECTION& connection, const IPPHEAD& head)
{
    if (!::strcasestr(head.path.c_str(), ".ppd")) return true;  // nothing else gets an answer
    // Read anew for each request, since fitPPDToInput changes the text for one input.
    std::optional<std::string> ppd = KXReadFile("lib/PPDs/unix/halvren.ppd");
    if (!ppd) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to fetch PPD file");
        return false;
    }
    // getInputFromName drops the ".ppd" itself. When no input fits, a null pointer is passed on.
    // The temporary shared pointer keeps the input alive until the call returns.
    fitPPDToInput(*ppd, getInputFromName(queueOf(head)).get());
    KXMEMBUF text;
    text.puts(*ppd);
    return connection.reply("application/vnd.cups-ppd", text);
}

bool serveRequest(IPPCONNECTION& connection, const IPPHEAD& head)
{
    // Comes before the method is looked at, so that no request meant for another host reaches an
    // input.
    if (!connection.isForUs(head)) return connection.refuseHost(head.path);
    if (head.method == "POST") return servePost(connection, head);
    if (head.method == "GET") return serveGet(connection, head);
    // Both kinds are refused alike; the list only decides whether the log speaks of a known method
    // or of an unknown word.
    constexpr std::string_view others[] = {"PUT", "DELETE", "TRACE", "OPTIONS", "HEAD"};
    if (std::ranges::count(others, head.method))
        KXLOG(LOG_LEVEL_ERROR, "Unsupported operation %s encountered", head.method.c_str());
    else KXLOG(LOG_LEVEL_ERROR, "Bad operation [%s]", head.method.c_str());
    return connection.refuse(head.method);
}

// Runs once for each accepted connection, which may carry many requests.
void IPP_Handle_Client_Connection(const std::shared_ptr<KXCONNECTION>& accepted, const ABORTFLAG& abort)
{
    IPPCONNECTION connection(*accepted, abort);
    while (const std::optional<IPPHEAD> head = connection.nextRequest())
        if (!serveRequest(connection, *head)) break;
    // Print servers take a document for printed when the connection ends without an answer. Told that we are
    // unavailable, they would try again after ten seconds, and stop the queue when nobody is there yet.
    if (server_shutting_down) connection.refuseUnanswered(IPPREPLY({.id = 1}, IPP_TEMPORARY_ERROR).end());
}

}  // namespace

unsigned IPPPort() { return port_in_use; }

int KXInitialiseIPPPorts()
{
    const unsigned wanted = KXGetVariables()->ipp_port;
    const auto listener = std::make_shared<KXLISTENER>();
    // When the wanted port is taken, port 0 lets the system pick a free one, so that IPP works at
    // least until the next start.
    const bool open = listener->open(wanted, listening_backlog) == 0 || listener->open(0, listening_backlog) == 0;
    if (!open || !serveConnections(listener, KXPORTUSE::DOCUMENTS, IPP_Handle_Client_Connection)) {
        KXLOG(LOG_LEVEL_WARNING, "Could not allocate socket, Internet Printing Protocol disabled");
        // Not an error for the caller: the server runs on without IPP, and port_in_use isn't set.
        return 0;
    }
    if (listener->lacksIpv6())
        KXLOG(LOG_LEVEL_WARNING, "Unable to publish ipV6 socket, ipV6 Internet Printing Protocol disabled");
    // Asked of the listener, because after opening port 0 only it knows the real number.
    port_in_use = listener->port();
    // With 0 in the settings any port is right, so there is nothing to warn of.
    if (wanted != 0 && port_in_use != wanted)
        KXLOG(LOG_LEVEL_WARNING, "Another program uses port %u, so IPP is on port %u until the next start", wanted,
              IPPPort());
    return 0;
}
