#include "programs/ovserver/inputs/tcp_port.h"

#include "kxlib/files/stream.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "shared/daemon/listening.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <map>
#include <mutex>
#include <string_view>
#include <unistd.h>

namespace {

std::mutex ports_mutex;
std::map<int, unsigned> ports;  // in use, by database id

enum BEGINNING { NOT_KNOWN_YET, DOCUMENT, HTTP_REQUEST };

// Any web page can make the browser that shows it send a request here, with a document behind its head, or the greeting
// of TLS. No document begins like these.
BEGINNING beginningOf(std::string_view data)
{
    BEGINNING beginning = DOCUMENT;
    for (const std::string_view request : {"POST /", "GET /", "PUT /", "HEAD /", "OPTIONS /", "PATCH /", "DELETE /",
                                           "CONNECT ", "TRACE /", "\x16\x03\x01"}) {
        if (data.starts_with(request)) return HTTP_REQUEST;
        if (request.starts_with(data)) beginning = NOT_KNOWN_YET;
    }
    return beginning;
}

// All of the data; 0: the client has closed the connection. Negative: there is no document, or it was interrupted.
int receive(KXCONNECTION& connection, KXARRIVAL& arrival, KXFILE& file, const KXJOB& job, std::uint64_t& size,
            const ABORTFLAG& abort)
{
    constexpr std::uint64_t bytes_between_news = 800000;
    std::array<char, 1 << 16> block;
    std::uint64_t told = 0;
    std::size_t held = 0;  // the first bytes, while they may become a request
    for (;;) {
        // A print queue may connect before its first page is drawn, and may pause for any time once it has begun.
        const int got = connection.receive(&block[held], block.size() - held, 5 * idle_client_time, abort);
        if (got == 0 && size + held > 0) continue;
        if (got <= 0 && (got != KX_CLOSED || held == 0)) return got == KX_CLOSED ? 0 : got;
        const std::string_view data(block.data(), held + static_cast<std::size_t>(std::max(0, got)));
        if (size == 0) {
            const BEGINNING beginning = beginningOf(data);
            if (beginning == HTTP_REQUEST) {
                KXLOG(LOG_LEVEL_WARNING, "%s sent a web browser's request instead of a document",
                      connection.peer().address.c_str());
                return KX_FAILED;
            }
            held = beginning == NOT_KNOWN_YET && got > 0 ? data.size() : 0;
            if (held > 0) continue;
        }
        if (!arrival.take(data.size())) return KX_FAILED;
        // the close tells of it
        if (std::fwrite(data.data(), 1, data.size(), file.get()) != data.size()) return KX_FAILED;
        size += data.size();
        if (told != 0 && size - told < bytes_between_news) continue;
        told = size;
        if (KXJobUpdate(job.id, [&](KXJOB& queued) { queued.size = size; }) != 0) return KX_FAILED;  // cancelled
    }
}

// False: its document was not taken.
bool takeDocument(const KXINPUT& input, KXCONNECTION& connection, const ABORTFLAG& abort)
{
    std::string path;
    KXFILE file = OpenSpoolFile(".tcp", path);
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open scratch file");
        return false;
    }
    const JOBORIGIN from{KXPeerHostName(connection.peer()), connection.peer().address};
    KXJOB job = makeIncomingJob(input, name_of_arriving_job, from, path, 0);
    const KXLOGJOB logging(job.id);
    const std::int64_t start = std::time(nullptr);
    fixJobTicket(job);  // a missing one fails the job: a sender may not notice that he was refused
    if (KXJobAddToQueue(job) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to add job to queue");
        ::unlink(path.c_str());
        return false;
    }
    std::uint64_t size = 0;
    KXARRIVAL arrival(connection.peer().address, input.key == ASSETDROP_KEY ? KXARRIVAL::ASSET : KXARRIVAL::DOCUMENT);
    const int result = receive(connection, arrival, file, job, size, abort);
    // the next start tells that its data is incomplete
    if (result == KX_ABORTED && server_shutting_down) return true;
    const bool written = KX_fclose(file) == 0;
    if (!written) KXLOG(LOG_LEVEL_ERROR, "Error writing to scratch file for jobid %u", job.id);
    if (result != 0 || size == 0 || !written) {
        KXJobRemove(job.id);
        return result == 0 && written;  // there was none
    }
    const std::string name = nameOfDocument(path, job.source);
    KXJobUpdate(job.id, [&](KXJOB& received) {
        received.name = name;
        received.size = received.input_pages[0].received_files[0].size = size;
        received.receive_time = std::time(nullptr) - start;
    });
    return arrival.moveOn(job.id);
}

void TcpipPortInputProcessRequest(const KXINPUT& input, KXCONNECTION& connection, const ABORTFLAG& abort)
{
    if (!takeDocument(input, connection, abort)) connection.resetAtClose();
}

}  // namespace

int TcpipPortAdd(const std::shared_ptr<KXINPUT>& input)
{
    if (input->port == KXGetVariables()->port) {
        KXLOG(LOG_LEVEL_ERROR,
              "port %u cannot be used for pagesetup %s as it is used by the server for communication with the GUI",
              input->port, input->name.c_str());
        return -1;
    }
    const auto listener = std::make_shared<KXLISTENER>();
    if (listener->open(input->port, listening_backlog) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot get socket %u for pagesetup %s", input->port, input->name.c_str());
        return -1;
    }
    if (listener->lacksIpv6())
        KXLOG(LOG_LEVEL_ERROR, "Cannot publish ipV6 socket %u for pagesetup %s. ipV6 will be unavailable",
              listener->port(), input->name.c_str());
    input->task =
        serveConnections(listener, KXPORTUSE::DOCUMENTS,
                         [served = *input](const std::shared_ptr<KXCONNECTION>& connection, const ABORTFLAG& abort) {
                             TcpipPortInputProcessRequest(served, *connection, abort);
                         });
    if (!input->task) {
        KXLOG(LOG_LEVEL_ERROR, "Could not launch thread for pagesetup %s", input->name.c_str());
        return -1;
    }
    const std::lock_guard lock(ports_mutex);
    ports[input->item_id] = listener->port();
    return 0;
}

unsigned TcpipPortOf(int item_id)
{
    const std::lock_guard lock(ports_mutex);
    const auto found = ports.find(item_id);
    return found == ports.end() ? 0 : found->second;
}

void TcpipPortRemove(KXINPUT& input)
{
    const std::lock_guard lock(ports_mutex);
    ports.erase(input.item_id);
}
