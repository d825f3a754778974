// Sends print files over TCP.

#include "print_file.h"

#include "kxlib/files/stream.h"
#include "kxlib/net/socket.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/plugins/entry.h"
#include "kxlib/threads/pool.h"

#include <charconv>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <vector>

namespace {

using namespace std::chrono_literals;

struct ADDRESS { std::string host; unsigned port = 9100; };

// "host", "host:port", "[v6]:port"; more than one colon without brackets is an IPv6 address as a whole.
ADDRESS addressOf(const std::string& text)
{
    ADDRESS address{text};
    std::size_t colon = text.rfind(':');
    const bool brackets = !text.empty() && text.front() == '[' && text.find(']') != text.npos;
    if (brackets) {
        address.host = text.substr(1, text.find(']') - 1);
        if (colon < text.find(']'))
            colon = text.npos;
    } else if (colon != text.npos && text.find(':') != colon) {
        return address;
    }
    if (colon == text.npos)
        return address;
    unsigned port = 0;
    const auto [end, error] = std::from_chars(text.data() + colon + 1, text.data() + text.size(), port);
    if (error == std::errc() && end == text.data() + text.size() && port >= 1 && port <= 65535) {
        address.port = port;
        if (!brackets)
            address.host = text.substr(0, colon);
    }
    return address;
}

struct CONNECTION {
    int socket;
    ~CONNECTION() { KX_closesocket(socket); }
};

// Takes what the printer says, since unread answers would break the connection at its end. True: it has closed its side.
bool hearAnswers(int socket, std::chrono::milliseconds atMost, const ABORTFLAG& abort)
{
    char answer[4096];
    int size = 0;
    while ((size = KX_recv(socket, answer, sizeof answer, atMost, &abort)) > 0)
        atMost = 0ms;
    return size < 0;
}

// False: the connection broke before the printer had everything.
bool waitUntilReceived(int socket, const ABORTFLAG& abort)
{
    ::shutdown(socket, SHUT_WR);
    for (int quiet = 0; quiet < 50; ) {      // many printers close only when they have read all, some never
        int waiting = 0, error = 0;
        socklen_t size = sizeof error;
        const bool known = ::ioctl(socket, SIOCOUTQ, &waiting) == 0;
        const bool closed = hearAnswers(socket, 100ms, abort);
        if (abort != 0)
            return false;
        if (known && waiting > 0) {
            if (::getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error != 0)
                return false;
            if (closed && KX_sleepCancelAllowed(100ms, &abort))
                return false;
            continue;
        }
        if (closed)
            return true;
        ++quiet;
    }
    return true;
}

int deliver(const KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    const std::string path = printFileOf(job);
    if (path.empty() || !destination)
        return -1;
    const KXFILE file = KX_fopen(path, "rb");
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot read print file %s", path.c_str());
        return -1;
    }
    const ADDRESS address = addressOf(destination->address);
    const CONNECTION printer{KX_connect(address.host, address.port, 1, 30s, &abort)};
    if (printer.socket < 0) {
        KXLOG(LOG_LEVEL_WARNING, "Cannot connect to %s port %u, job %s waits", address.host.c_str(), address.port, job.name.c_str());
        return 1;
    }
    std::vector<char> block(256 << 10);
    for (std::size_t size; (size = std::fread(block.data(), 1, block.size(), file.get())) > 0; ) {
        hearAnswers(printer.socket, 0ms, abort);
        // Without a limit: a printer that is out of paper takes nothing for hours, and starting again would print twice.
        if (KX_send(printer.socket, block.data(), size, std::chrono::milliseconds::max(), &abort) < 0) {
            if (abort == 0)
                KXLOG(LOG_LEVEL_WARNING, "%s ended the connection, job %s is sent again", address.host.c_str(), job.name.c_str());
            return 1;
        }
    }
    if (std::ferror(file.get())) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot read print file %s", path.c_str());
        return -1;
    }
    return waitUntilReceived(printer.socket, abort) ? 0 : 1;
}

} // namespace

std::optional<DESTINATIONINFO> DestinationGetInfo()
{
    return DESTINATIONINFO{.display_name = "Raw socket", .version = "1.0"};
}

int DestinationPrintJob(int, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    return guarded(-1, [&] { return deliver(job, destination, abort); });
}

int DestinationTest(const DESTINATION& destination, std::string& message)
{
    const ADDRESS address = addressOf(destination.address);
    const CONNECTION printer{KX_connect(address.host, address.port, 1, 5s, threadpoolOwnAbortFlag())};
    if (printer.socket >= 0)
        return 0;
    message = "No printer answers at " + address.host + ", port " + std::to_string(address.port) + ".";
    return -1;
}

std::optional<USERGUI> DestinationGetNewCustomData() { return USERGUI{.title = "Raw socket options"}; }
std::optional<USERGUI> DestinationGetCustomData(int) { return DestinationGetNewCustomData(); }
int DestinationPutCustomData(int, const USERGUI&) { return 0; }
