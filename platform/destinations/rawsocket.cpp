// Sends print files over TCP.

#include "print_file.h"

#include "kxlib/files/stream.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/pools.h"
#include "kxlib/jobs/standstill.h"
#include "kxlib/net/machine.h"
#include "kxlib/net/raw_address.h"
#include "kxlib/net/socket.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <cerrno>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <utility>
#include <vector>

namespace {

using namespace std::chrono_literals;

struct CONNECTION {
    int socket;
    ~CONNECTION() { KX_closesocket(socket); }

    // What a broken-off delivery has left in our buffers must not reach the printer after all: it is sent again, or not
    // wanted. Asked for at the beginning, this also holds when the server is killed.
    void dropUnsentAtEnd(bool drops) const
    {
        const linger how{.l_onoff = drops, .l_linger = 0};
        ::setsockopt(socket, SOL_SOCKET, SO_LINGER, &how, sizeof how);
    }
};

enum class PEER { LISTENS, CLOSED, RESET };  // reset: it has dropped what it hadn't read yet

// Takes what the printer says, since unread answers would break the connection at its end.
PEER hearAnswers(int socket, std::chrono::milliseconds atMost)
{
    char answer[64 << 10];
    errno = 0;
    if (KX_recv(socket, answer, sizeof answer, atMost) >= 0) return PEER::LISTENS;
    return errno == ECONNRESET || errno == EPIPE ? PEER::RESET : PEER::CLOSED;
}

void showProgress(const KXJOB& job, double part_of_copy = 0)
{
    KXJobSetPercentage(job.id, 100 * (job.copies_printed + part_of_copy) / std::max(job.copies, 1u));
}

// What the printer has taken of a copy; the rest of what was sent lies in our buffers. It stands still while that
// doesn't grow.
class TRANSFER : public STANDSTILL {
public:
    TRANSFER(int printer_id, const std::string& address, int socket, const KXJOB& job, std::uint64_t size)
        : STANDSTILL(printer_id, address), printer_id_(printer_id), socket_(socket), job_(job),
          size_(static_cast<double>(size))
    {
        KXNoteDataTaken(printer_id);
    }
    ~TRANSFER() { KXNoteSendingEnds(printer_id_); }
    TRANSFER(const TRANSFER&) = delete;

    void add(ssize_t sent)
    {
        sent_ += sent;
        KXNoteDataTaken(printer_id_);
    }

    bool isFinal()
    {
        int unconfirmed = 0;
        ::ioctl(socket_, SIOCOUTQ, &unconfirmed);
        if (const std::int64_t taken = sent_ - unconfirmed; std::exchange(taken_, taken) != taken) {
            end();
            KXNoteDataTaken(printer_id_);
            showProgress(job_, static_cast<double>(taken) / size_);
        }
        return STANDSTILL::isFinal(answers());
    }

private:
    // It does so also while its memory is full. One probe may be on its way.
    bool answers() const
    {
        tcp_info state{};
        socklen_t size = sizeof state;
        ::getsockopt(socket_, IPPROTO_TCP, TCP_INFO, &state, &size);
        return state.tcpi_probes + state.tcpi_retransmits < 2;  // unanswered in a row
    }

    const int printer_id_, socket_;
    const KXJOB& job_;
    const double size_;
    std::int64_t sent_ = 0, taken_ = 0;  // bytes
};

// False: the connection broke, was stopped or stands still for good.
bool send(int socket, const char* data, std::size_t size, TRANSFER& transfer, const ABORTFLAG& abort)
{
    while (size > 0) {
        hearAnswers(socket, 0ms);
        const ssize_t sent = abort ? -1 : ::send(socket, data, size, MSG_DONTWAIT | MSG_NOSIGNAL);
        if (sent >= 0) {
            data += sent;
            size -= static_cast<std::size_t>(sent);
            transfer.add(sent);
            continue;
        }
        if (abort || (errno != EAGAIN && errno != EINTR)) return false;
        pollfd ready{socket, POLLOUT, 0};
        if (KXPoll({&ready, 1}, 1s, &abort) < 0 || transfer.isFinal()) return false;
    }
    return true;
}

// False: the connection broke, was stopped or stands still for good before everything was in the printer's receive
// buffer.
bool waitUntilReceived(int socket, PEER& printer, TRANSFER& transfer, const ABORTFLAG& abort)
{
    ::shutdown(socket, SHUT_WR);
    for (int after_stop = 0;; after_stop += abort != 0) {
        int unconfirmed = 0;
        if (::ioctl(socket, SIOCOUTQ, &unconfirmed) != 0 || unconfirmed == 0) return true;
        tcp_info state{};
        socklen_t size = sizeof state;
        if (::getsockopt(socket, IPPROTO_TCP, TCP_INFO, &state, &size) != 0 || state.tcpi_state == TCP_CLOSE) {
            if (::ioctl(socket, SIOCOUTQ, &unconfirmed) == 0 && unconfirmed == 0) return true;
            printer = PEER::RESET;
            return unconfirmed == 1;  // our closing counts as a byte
        }
        if (after_stop == 25)  // half a second for what is on the wire, so that a stop doesn't print it twice
            return false;
        if (transfer.isFinal()) return false;
        if (printer == PEER::LISTENS) printer = hearAnswers(socket, 20ms);
        else KX_sleepCancelAllowed(20ms, nullptr);
    }
}

// Many printers close only when they have read all, some never.
void waitUntilRead(int socket, PEER& printer, const ABORTFLAG& abort)
{
    using CLOCK = std::chrono::steady_clock;
    for (const auto end = CLOCK::now() + 5s; printer == PEER::LISTENS && abort == 0 && CLOCK::now() < end;)
        printer = hearAnswers(socket, 100ms);
}

int deliver(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    const std::vector<PAGEFILE> files = printFilesOf(job);
    if (files.empty() || !destination) return -1;
    const std::string& path = files.front().path;
    const KXFILE file = KX_fopen(path, "rb");
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot read print file %s", path.c_str());
        return -1;
    }
    const RAWADDRESS address = parseRawAddress(destination->address);
    const CONNECTION printer{KX_connect(address.host, address.port, SOCK_STREAM, 30s, &abort)};
    if (printer.socket < 0) {
        const bool refuses = errno == ECONNREFUSED;  // as many do while they print for somebody else
        if (abort == 0)
            KXLOG(LOG_LEVEL_WARNING,
                  refuses ? "%s is busy or refuses data on port %u, job %s waits"
                          : "Cannot connect to %s port %u, job %s waits",
                  address.host.c_str(), address.port, job.name.c_str());
        return DELIVERY_NOT_BEGUN;
    }
    if (KXLeadsBackHere(printer.socket)) {
        KXLOG(LOG_LEVEL_ERROR, "Job %s isn't printed: %s port %u is an input of this server", job.name.c_str(),
              address.host.c_str(), address.port);
        return -1;
    }
    printer.dropUnsentAtEnd(true);
    KXNotePrinterInReach(printer_id, true);  // not only when it has printed, which may take an hour
    std::vector<char> block(256 << 10);
    TRANSFER transfer(printer_id, destination->address, printer.socket, job, files.front().size);
    bool sent = true;
    for (std::size_t size; sent && (size = std::fread(block.data(), 1, block.size(), file.get())) > 0;)
        sent = send(printer.socket, block.data(), size, transfer, abort);
    if (std::ferror(file.get())) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot read print file %s", path.c_str());
        return -1;
    }
    PEER peer = PEER::LISTENS;
    if (!sent || !waitUntilReceived(printer.socket, peer, transfer, abort)) {
        if (abort == 0 && !transfer.isFinal())
            KXLOG(LOG_LEVEL_WARNING, "%s ended the connection, job %s is sent again", address.host.c_str(),
                  job.name.c_str());
        showProgress(job);
        return DELIVERY_BROKEN_OFF;
    }
    printer.dropUnsentAtEnd(false);
    KXJobCopyPrinted(job);
    showProgress(job);
    waitUntilRead(printer.socket, peer, abort);
    if (peer == PEER::RESET)  // some printers end each job so: sent again, it might be printed for ever
        KXLOG(LOG_LEVEL_WARNING, "%s broke off the connection when it had all of job %s: its page may be incomplete",
              address.host.c_str(), job.name.c_str());
    return 0;
}

}  // namespace

std::optional<DESTINATIONINFO> DestinationGetInfo()
{
    return DESTINATIONINFO{.display_name = "Raw socket", .version = "1.0"};
}

int DestinationPrintJob(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    return guarded(-1, [&] { return deliver(printer_id, job, destination, abort); });
}

int DestinationTest(const DESTINATION& destination, std::string& message)
{
    const RAWADDRESS address = parseRawAddress(destination.address);
    const CONNECTION printer{KX_connect(address.host, address.port, SOCK_STREAM, 5s, threadpoolOwnAbortFlag())};
    if (printer.socket < 0) {
        const std::string port = std::to_string(address.port);
        message = errno == ECONNREFUSED
                      ? address.host + " refuses data on port " + port + ", as many printers do while they print."
                      : "No printer answers at " + address.host + ", port " + port + ".";
        return -1;
    }
    if (KXLeadsBackHere(printer.socket)) {
        message = destination.address + " is an input of this server, and no printer.";
        return -1;
    }
    return 0;
}

std::optional<USERGUI> DestinationGetNewCustomData() { return USERGUI{.title = "Raw socket options"}; }
std::optional<USERGUI> DestinationGetCustomData(int) { return DestinationGetNewCustomData(); }
int DestinationPutCustomData(int, const USERGUI&) { return 0; }
