#include "libs/libkx_hplfp/monitor.h"

#include "kxlib/log/log.h"
#include "kxlib/output/printerstatus.h"
#include "libs/libkx_hplfp/printer.h"
#include "libs/libkx_hplfp/status.h"
#include "libs/libovserver/network.h"

using namespace std::chrono_literals;

namespace hplfp {
namespace {

class POLLER final : public PRINTERPOLLER {
public:
    POLLER(std::function<std::string()> model, int printer_id, PRINTERSTATUSCALLBACK callback)
        : find_model_(std::move(model)), callback_(callback), status_{.printer_id = printer_id}
    {
    }

    POLLRESULT poll(const ABORTFLAG& stop) override
    {
        if (!open(stop)) return POLLRESULT::UNREACHABLE;
        const auto ask = [&](QUERY document) { return stop ? XMLELEMENT() : printer_->query(document, stop, clock_); };
        resetPrinterstatus(status_);
        bool told = readInkSystem(ask(QUERY::INK_SYSTEM), status_);
        told |= readConfiguration(ask(QUERY::CONFIGURATION), address_, status_);
        told |= readActivity(ask(QUERY::PRINTER_STATUS), status_);
        told |= readAlerts(ask(QUERY::ALERTS), status_);
        if (!stop) printer_->updateMediaLibrary(stop, clock_);
        // Now and then the address is looked up again, and the SDK gets a fresh connection.
        if (clock_.now() - opened_ > printerPause(1800s)) printer_.reset();
        if (told && !stop && callback_) callback_(status_.printer_id, status_);
        return POLLRESULT::ASKED;
    }

private:
    // Whoever has just added the printer is about to choose its model, and then waits for the media library.
    std::string waitForModel(const ABORTFLAG& stop)
    {
        std::string model = find_model_();
        while (model.empty() && patience_ > 0s && !KX_sleepCancelAllowed(1s, &stop)) {
            patience_ -= 1s;
            model = find_model_();
            if (model.empty() && patience_ == 0s) KXLOG(LOG_LEVEL_ERROR, "Could not determine the printer model name");
        }
        return model;
    }

    bool open(const ABORTFLAG& stop)
    {
        const std::string model = waitForModel(stop);
        if (printer_ && model == model_) return true;
        printer_.reset();
        if (model.empty() || extractTCPIPAddressFromPrinterid(status_.printer_id, address_) != 0) return false;
        printer_ = HPLFPSDKlib::open(model, address_);
        model_ = model;
        opened_ = clock_.now();
        return printer_ != nullptr;
    }

    const std::function<std::string()> find_model_;
    const PRINTERSTATUSCALLBACK callback_;
    std::chrono::seconds patience_ = 30s;  // what is left of the one wait for a model
    PRINTERSTATUS status_;
    CLOCK clock_;
    std::string model_, address_;
    std::unique_ptr<HPLFPSDKlib> printer_;
    CLOCK::TIME opened_;
};

}  // namespace

std::unique_ptr<STATUSMONITOR> HPLFPSDKlibStatusMonitorCreate(std::function<std::string()> model, int printer_id,
                                                              PRINTERSTATUSCALLBACK callback)
{
    return STATUSMONITOR::start(printer_id, std::make_unique<POLLER>(std::move(model), printer_id, callback));
}

}  // namespace hplfp
