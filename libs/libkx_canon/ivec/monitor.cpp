/*
 * Polls an IVEC printer for its status and, between polls, refreshes the stored media library. The
 * function at the end starts a STATUSMONITOR with a factory that makes an IvecPoller for an
 * address. A poll learns the model and serial number, and upkeep does nothing until both are
 * known. When an update fails, upkeep decides between trying again at once and resting.
 */
#include "libs/libkx_canon/ivec/monitor.h"

#include "kxlib/log/log.h"
#include "kxlib/output/printerstatus.h"
#include "libs/libkx_canon/ivec/downloads.h"
#include "libs/libkx_canon/ivec/status.h"

#include <cerrno>
#include <cstring>
#include <optional>

namespace canon {

namespace {

constexpr std::chrono::seconds media_refresh_period{900};
constexpr std::chrono::minutes patience{5};  // with a printer that answers, but doesn't give all its papers

class IvecPoller final : public PRINTERPOLLER {
public:
    IvecPoller(const std::string& address, double default_ink_capacity)
        : address_(address), default_ink_capacity_(default_ink_capacity)
    {
    }

    POLLRESULT poll(PRINTERSTATUS& status, const ABORTFLAG& stop) override
    {
        HTTP_KX link(address_, &stop);
        if (!link.connect()) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot connect: %s", std::strerror(errno));
            return POLLRESULT::REFUSED;
        }
        return updateIVECStatus(link, status) ? POLLRESULT::ANSWERED : POLLRESULT::SILENT;
    }

    UPKEEP upkeep(const ABORTFLAG& stop) override
    {
        if (model_.empty() || serial_number_.empty()) return UPKEEP::NOTHING_DUE;
        // Taking the request removes it, so a failed attempt must put it back or the user's wish
        // is lost.
        const bool wanted = ivecTakeMediaRequest(address_);
        if (!wanted && !media_.due()) return UPKEEP::NOTHING_DUE;
        HTTP_KX link(address_, &stop);
        const MEDIALIST list = wanted ? MEDIALIST::ASK_PRINTER : MEDIALIST::FRESH_FOR_A_DAY;
        const std::string model = model_, serial_number = serial_number_;  // which a poll in between may change
        if (ivecUpdateMediaLibrary(link, model, serial_number, list, poll_meanwhile) != 0) {
            const auto now = std::chrono::steady_clock::now();
            // A broken connection restarts the clock, so only failures over a sound one use up the
            // patience. If deviceTime leaves it at five minutes, failures at minutes 0, 3 and 6
            // mean two quick retries and then a rest.
            if (link.error || !fruitless_since_) fruitless_since_ = now;
            // One that wakes up lists them soon, and some never give one of their papers.
            const bool may_come = now - *fruitless_since_ < deviceTime(patience);
            // Once the patience is used up the request is dropped; otherwise a paper that never
            // comes would be asked for without end.
            if (wanted && may_come) ivecPutMediaRequest(address_);
            media_.restFor(may_come ? std::chrono::seconds(0) : media_refresh_period);
            return UPKEEP::FAILED;
        }
        fruitless_since_.reset();
        media_.restFor(media_refresh_period);
        return UPKEEP::DONE;
    }

private:
    // True if the printer told anything.
    bool updateIVECStatus(HTTP_KX& link, PRINTERSTATUS& status)
    {
        const XMLELEMENT device = ivecGetDeviceInfo(link);
        if (link.error) return false;  // it would keep each further question waiting as long
        if (device) {
            // Kept from poll to poll, so a poll whose device information is empty still reports
            // the last known names.
            model_ = modelOfDevice(device);
            serial_number_ = device.child("ivec:product_serialnumber").text;
            identity = model_ + serial_number_;
        }
        resetPrinterstatus(status);
        status.model = model_;
        status.serial_number = serial_number_;
        status.state = PRINTERSTATE_READY;
        // The bins are asked for until an answer names some, and then no more for the life of this
        // poller.
        if (bins_.empty()) bins_ = readInputBins(ivecGetPrinterInfo(link));
        bool recorded = processPrinterStatus(status, ivecGetStatus(link), default_ink_capacity_, bins_);
        // With |= each step runs even if an earlier one has recorded something; || would skip the
        // rest.
        recorded |= processDeviceInfo(status, device, link.host);
        recorded |= processInkCounters(status, ivecGetCounterStatus(link));
        return recorded;
    }

    const std::string address_;
    const double default_ink_capacity_;
    INPUTBINS bins_;
    std::string model_, serial_number_;
    CHORE media_;
    std::optional<std::chrono::steady_clock::time_point> fruitless_since_;  // tries over a sound connection
};

}  // namespace

std::unique_ptr<STATUSMONITOR> ivecStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                       double default_ink_capacity)
{
    return STATUSMONITOR::start(printer_id, callback, [default_ink_capacity](const std::string& address) {
        return std::make_unique<IvecPoller>(address, default_ink_capacity);
    });
}

}  // namespace canon
