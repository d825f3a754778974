#include "libs/libkx_canon/ivec/monitor.h"

#include "kxlib/output/printerstatus.h"
#include "libs/libkx_canon/ivec/downloads.h"
#include "libs/libkx_canon/ivec/status.h"
#include "libs/libovserver/network.h"

using namespace std::chrono;

namespace canon {

namespace {

constexpr seconds media_refresh_period{900};

class IvecPoller final : public PRINTERPOLLER {
public:
    IvecPoller(int printer_id, PRINTERSTATUSCALLBACK callback, double default_ink_capacity)
        : callback_(callback), default_ink_capacity_(default_ink_capacity), status_{.printer_id = printer_id}
    {
    }

    POLLRESULT poll(const ABORTFLAG& stop) override
    {
        std::string address;
        if (extractTCPIPAddressFromPrinterid(status_.printer_id, address) != 0) return POLLRESULT::UNREACHABLE;
        HTTP_KX link(address, &stop);
        if (!link.connect()) return POLLRESULT::REFUSED;
        if (updateIVECStatus(link) && callback_ && !stop) callback_(status_.printer_id, status_);

        if (!stop && !model_.empty() && !serial_number_.empty() && steady_clock::now() > next_refresh_) {
            ivecUpdateMediaLibrary(link, model_, serial_number_);
            next_refresh_ = steady_clock::now() + printerPause(media_refresh_period);
        }
        return POLLRESULT::ASKED;
    }

private:
    // True if the printer told anything.
    bool updateIVECStatus(HTTP_KX& link)
    {
        resetPrinterstatus(status_);
        status_.state = PRINTERSTATE_READY;
        if (bins_.empty()) bins_ = readInputBins(ivecGetPrinterInfo(link));
        bool recorded = processPrinterStatus(status_, ivecGetStatus(link), default_ink_capacity_, bins_);

        const XMLELEMENT device = ivecGetDeviceInfo(link);
        if (model_.empty()) model_ = modelOfDevice(device);
        if (serial_number_.empty()) serial_number_ = device.child("ivec:product_serialnumber").text;
        recorded |= processDeviceInfo(status_, device, link.host);
        recorded |= processInkCounters(status_, ivecGetCounterStatus(link));
        return recorded;
    }

    const PRINTERSTATUSCALLBACK callback_;
    const double default_ink_capacity_;
    PRINTERSTATUS status_;
    // These are learnt once.
    INPUTBINS bins_;
    std::string model_, serial_number_;
    steady_clock::time_point next_refresh_;
};

}  // namespace

std::unique_ptr<STATUSMONITOR> ivecStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                       double default_ink_capacity)
{
    return STATUSMONITOR::start(printer_id, std::make_unique<IvecPoller>(printer_id, callback, default_ink_capacity));
}

}  // namespace canon
