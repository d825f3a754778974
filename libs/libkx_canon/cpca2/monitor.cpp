#include "libs/libkx_canon/cpca2/monitor.h"

#include "libs/libkx_canon/cpca2/admin.h"

namespace canon {

namespace {

class CpcaPoller final : public PRINTERPOLLER {
public:
    CpcaPoller(int printer_id, PRINTERSTATUSCALLBACK callback, CANONREPLYHANDLER handler)
        : callback_(callback), handler_(handler), status_{.printer_id = printer_id}
    {
    }

    POLLRESULT poll(const ABORTFLAG& stop) override
    {
        if (!connection_) connection_ = canonCPCA2InitFromPrinterid(status_.printer_id, &stop);
        connected_ = connection_ != nullptr;
        if (!connection_ || canonWakeupPrinter(*connection_) != 0) return POLLRESULT::UNREACHABLE;
        if (canonGetPrinterStatus(*connection_) != 0 || !handler_) return POLLRESULT::ASKED;
        handler_(*connection_, status_);
        if (callback_ && !stop) callback_(status_.printer_id, status_);
        return POLLRESULT::ASKED;
    }

    bool followsJobs() const override { return connected_; }

private:
    const PRINTERSTATUSCALLBACK callback_;
    const CANONREPLYHANDLER handler_;
    PRINTERSTATUS status_;
    std::unique_ptr<CPCA2INFO> connection_;
    std::atomic<bool> connected_ = false;
};

}  // namespace

std::unique_ptr<STATUSMONITOR> canonStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                        CANONREPLYHANDLER handler)
{
    return STATUSMONITOR::start(printer_id, std::make_unique<CpcaPoller>(printer_id, callback, handler));
}

}  // namespace canon
