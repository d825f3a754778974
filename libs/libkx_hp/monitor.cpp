/*
 * Polls a printer's web server for an XML status document and, while the media chore is due, has
 * media data fetched for the same printer. The factory gives STATUSMONITOR::start a lambda that
 * builds a Poller for an address. poll() connects, sends a fixed request and hands the parsed
 * answer to readStatusDocument. On the way it stores the product name and identity that upkeep()
 * passes on, so upkeep() depends on an earlier poll.
 */
#include "libs/libkx_hp/monitor.h"

#include "libs/libkx_hp/status.h"
#include "libs/libkx_hp/unilib.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"
#include "kxlib/net/http_answer.h"
#include "kxlib/net/socket.h"

#include <cerrno>
#include <cstring>

namespace hpraster {
namespace {

using namespace std::chrono_literals;

constexpr unsigned web_port = 80;
constexpr int stream_socket = 1;
constexpr auto time_to_connect = 10s, time_to_answer = 15s;
constexpr std::string_view status_request = "GET /hp/device/webAccess/open_status.xml HTTP/1.0\r\n"
                                            "Connection: Keep-Alive\r\n"
                                            "Accept: text/xml\r\n"
                                            "Cache-Control: no-cache, no-store\r\n"
                                            "Pragma: no-cache\r\n"
                                            "User-Agent: Kelvaro Orvane version 9.1\r\n"
                                            "\r\n";

// The result is the missing element, after logging, when the printer gives no document.
XMLELEMENT fetchStatusDocument(UniqueFd socket, const ABORTFLAG& stop)
{
    // UniqueFd owns the socket, so each return below closes the connection.
    if (KX_send(socket.get(), status_request.data(), status_request.size(), time_to_answer, &stop) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to send a request to the printer");
        return {};
    }
    // The deadline is taken after the request has gone out, so reading gets its own 15 s on top of
    // the time spent sending. An HTTP/1.0 server may mark the end of a body by closing the
    // connection, hence body_without_length.
    HTTPANSWER answer = HTTPREADER().read(socket.get(), {.deadline = std::chrono::steady_clock::now() + time_to_answer,
                                                         .least_wait = 0ms,
                                                         .body_without_length = true,
                                                         .abort = &stop});
    constexpr int ok = 200, accepted = 202;
    if (answer.outcome != HTTPANSWER::COMPLETE) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to read response from printer");
        return {};
    }
    XMLELEMENT document;
    if (answer.status == ok || answer.status == accepted) document = KXXmlRead(answer.body);
    // Reached by another HTTP status as well as by a 200 or 202 whose body gave no element.
    if (!document) KXLOG(LOG_LEVEL_ERROR, "Its web server gives no status document, HTTP status %d", answer.status);
    return document;
}

class Poller final : public PRINTERPOLLER {
public:
    Poller(const std::string& address, const UNILIBMODEL& unilib_model) : address_(address), unilib_model_(unilib_model)
    {
    }

    POLLRESULT poll(PRINTERSTATUS& status, const ABORTFLAG& stop) override
    {
        const int socket = KX_connect(address_, web_port, stream_socket, time_to_connect, &stop);
        if (socket < 0) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot connect to port %u: %s", web_port, std::strerror(errno));
            return POLLRESULT::UNREACHABLE;
        }
        // A failed fetch doesn't return early: product_ and identity are still overwritten, and
        // readStatusDocument decides the result. The document is kept in a variable because
        // `printer` refers into it.
        const XMLELEMENT document = fetchStatusDocument(UniqueFd(socket), stop);
        const XMLELEMENT& printer = document.child("Current_Printer_Configuration");
        product_ = printer.child("Product_Name").text;
        identity = product_ + printer.child("Serial_Number").text;
        return readStatusDocument(document, address_, status) ? POLLRESULT::ANSWERED : POLLRESULT::NO_STATUS;
    }

    // After a failure the next poll tries again.
    UPKEEP upkeep(const ABORTFLAG& stop) override
    {
        if (!media_.due()) return UPKEEP::NOTHING_DUE;
        const std::optional<std::string> model = unilib_model_(product_);
        if (!model) return UPKEEP::FAILED;
        // Neither a missing nor an empty name rests the chore, so the next call asks for the name
        // again. Only a successful fetch starts the 24 h.
        if (model->empty()) return UPKEEP::NOTHING_DUE;
        if (hpGetUniLibData(address_, *model, identity, &stop) != 0) return UPKEEP::FAILED;
        media_.restFor(24h);
        return UPKEEP::DONE;
    }

private:
    const std::string address_;
    const UNILIBMODEL unilib_model_;
    std::string product_;  // as the printer calls itself
    CHORE media_;
};

}  // namespace

std::unique_ptr<STATUSMONITOR> hpStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                     UNILIBMODEL unilib_model)
{
    return STATUSMONITOR::start(printer_id, callback,
                                [unilib_model = std::move(unilib_model)](const std::string& address) {
                                    // Each Poller copies the address and the function, so the
                                    // lambda can be called again.
                                    return std::make_unique<Poller>(address, unilib_model);
                                });
}

}  // namespace hpraster
