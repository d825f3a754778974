/*
 * Connects the general status monitor to CPCA2: it supplies a poller that wakes the printer, asks
 * for its status and lets the driver's handler fill in the record. The monitor creates the poller
 * through a factory once it has an address. The handler runs only after a status has arrived, so
 * it can rely on the connection's fresh values.
 */
#include "libs/libkx_canon/cpca2/monitor.h"

#include "libs/libkx_canon/cpca2/admin.h"

namespace canon {

namespace {

class CpcaPoller final : public PRINTERPOLLER {
public:
    CpcaPoller(const std::string& address, CANONREPLYHANDLER handler) : address_(address), handler_(handler) {}

    POLLRESULT poll(PRINTERSTATUS& status, const ABORTFLAG& stop) override
    {
        // Opened at the first poll and then kept for later ones. If opening fails the pointer
        // stays null, and the next poll tries again.
        if (!connection_) connection_ = canonCPCA2Init(address_, &stop);
        if (!connection_ || canonWakeupPrinter(*connection_) != 0) return POLLRESULT::UNREACHABLE;
        if (canonGetPrinterStatus(*connection_) != 0) return POLLRESULT::SILENT;
        // Replaced only by an answered poll; a poll that returns earlier leaves both the identity
        // and the status record as they were.
        identity = handler_(*connection_, status);
        return POLLRESULT::ANSWERED;
    }

private:
    const std::string address_;
    const CANONREPLYHANDLER handler_;
    std::unique_ptr<CPCA2INFO> connection_;
};

}  // namespace

std::unique_ptr<STATUSMONITOR> canonStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                        CANONREPLYHANDLER handler)
{
    return STATUSMONITOR::start(printer_id, callback, [handler](const std::string& address) {
        return std::make_unique<CpcaPoller>(address, handler);
    });
}

}  // namespace canon
