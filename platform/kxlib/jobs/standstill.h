#pragma once
// When whoever delivers a job gives its printer up.

#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/net/raw_address.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/device_time.h"

#include <algorithm>

// A printer that is out of paper takes nothing for hours and then goes on; sent again, its page would be printed twice.
// One that was switched off here meanwhile, or has got another address, is given up.
class STANDSTILL {
public:
    // Without an address it doesn't matter where the printer is.
    explicit STANDSTILL(int printer_id, std::string address = {})
        : printer_id_(printer_id), address_(std::move(address))
    {
    }

    void end() { since_ = CLOCK::now(); }  // the printer has taken data
    // Once it is, it stays so, also when the printer is switched on again. One that answers, and hadn't said that it
    // needs somebody, is given minutes from then on: its memory may be full until the page before is out.
    bool isFinal(bool answers = false)
    {
        const auto now = CLOCK::now();
        const bool is_on = isSwitchedOn();
        if (is_on) {
            last_on_ = now;
            could_print_ = KXPrinterCanPrint(printer_id_);
        }
        if (final_ || now - since_ < deviceTime(std::chrono::seconds(10))) return final_;
        const bool may_go_on =
            answers && could_print_ && now - std::max(since_, last_on_) < deviceTime(std::chrono::minutes(10));
        return final_ = (!is_on && !may_go_on) || hasMoved();
    }
    // For printers that take no data while they measure a chart: the time counts from when one was switched off, and it
    // ends when that one is on again.
    bool isFinalWhileMeasuring()
    {
        if (isSwitchedOn()) {
            end();
            final_ = false;
        }
        return isFinal();
    }

private:
    bool isSwitchedOn() const
    {
        const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id_);
        return printer && printer->flags & PRINTER_ENABLED;
    }
    bool hasMoved() const
    {
        const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id_);
        const auto destination = printer ? KXGetDBFileUsingKey(printer->destination_key) : std::nullopt;
        return !address_.empty() && destination && parseRawAddress(destination->address) != parseRawAddress(address_);
    }

    using CLOCK = std::chrono::steady_clock;
    const int printer_id_;
    const std::string address_;
    CLOCK::time_point since_ = CLOCK::now(), last_on_;
    bool final_ = false, could_print_ = true;  // the latter: when it was last on
};
