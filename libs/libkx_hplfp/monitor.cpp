#include "libs/libkx_hplfp/monitor.h"

#include "kxlib/log/log.h"
#include "kxlib/output/printerstatus.h"
#include "kxlib/plugins/model_names.h"
#include "kxlib/threads/device_time.h"
#include "libs/libkx_hplfp/printer.h"
#include "libs/libkx_hplfp/sdk.h"
#include "libs/libkx_hplfp/status.h"

using namespace std::chrono_literals;

namespace hplfp {
namespace {

class POLLER final : public PRINTERPOLLER {
public:
    POLLER(const std::string& address, const std::function<std::string()>& model)
        : address_(address), find_model_(model)
    {
    }

    POLLRESULT poll(PRINTERSTATUS& status, const ABORTFLAG& stop) override
    {
        const std::string model = waitForModel(stop);
        if (model.empty()) return POLLRESULT::NOT_READY;
        if (!printer_ || model != model_) open(model, stop);
        if (!printer_) return SDKREFERENCE::isInstalled() ? POLLRESULT::UNREACHABLE : POLLRESULT::NOT_READY;
        const auto ask = [&](QUERY document) { return stop ? XMLELEMENT() : printer_->query(document, stop, clock_); };
        const XMLELEMENT configuration = ask(QUERY::CONFIGURATION);
        if (configuration) product_ = configuration.child("Product_Name").text;
        identity = configuration.child("Product_Name").text + configuration.child("Serial_Number").text;
        resetPrinterstatus(status);
        bool told = readConfiguration(configuration, address_, status);
        told |= readInkSystem(ask(QUERY::INK_SYSTEM), status);
        told |= readActivity(ask(QUERY::PRINTER_STATUS), status);
        told |= readAlerts(ask(QUERY::ALERTS), status);
        return told ? POLLRESULT::ANSWERED : POLLRESULT::SILENT;
    }

    UPKEEP upkeep(const ABORTFLAG& stop) override
    {
        const auto oldest = has_listed_papers_ ? 15min : 0min;  // the last list may be that of another printer
        const bool updated = !isAnotherModel() && printer_->updateMediaLibrary(stop, clock_, oldest) == 0;
        has_listed_papers_ |= updated;
        // Now and then the SDK gets a fresh connection.
        if (clock_.now() - opened_ > deviceTime(1800s)) printer_.reset();
        return updated ? UPKEEP::DONE : UPKEEP::FAILED;
    }

private:
    // The papers of a printer that was exchanged for another model don't replace those of the set-up's model.
    bool isAnotherModel() const
    {
        if (isSameButForWidth(product_, model_) || !openMedialibrary(model_, "") || !isSupportedModel(product_))
            return false;
        KXLOG(LOG_LEVEL_ERROR, "The printer is an %s, but its media set-up is for an %s", product_.c_str(),
              model_.c_str());
        return true;
    }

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

    void open(const std::string& model, const ABORTFLAG& stop)
    {
        printer_.reset();
        printer_ = HPLFPSDKlib::open(model, address_, &stop);
        model_ = model;
        opened_ = clock_.now();
    }

    const std::string address_;
    const std::function<std::string()> find_model_;
    std::chrono::seconds patience_ = 30s;  // what is left of the one wait for a model
    CLOCK clock_;
    std::string product_;  // as the printer calls itself
    std::string model_;    // of the media set-up
    std::unique_ptr<HPLFPSDKlib> printer_;
    CLOCK::TIME opened_;
    bool has_listed_papers_ = false;
};

}  // namespace

std::unique_ptr<STATUSMONITOR> HPLFPSDKlibStatusMonitorCreate(std::function<std::string()> model, int printer_id,
                                                              PRINTERSTATUSCALLBACK callback)
{
    return STATUSMONITOR::start(printer_id, callback, [model = std::move(model)](const std::string& address) {
        return std::make_unique<POLLER>(address, model);
    });
}

}  // namespace hplfp
