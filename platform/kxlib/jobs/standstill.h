#pragma once
// When whoever delivers a job gives its printer up.

#include "kxlib/items/output.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/device_time.h"

// A printer that is out of paper takes nothing for hours and then goes on; sent again, its page would be printed twice.
// One that was switched off here meanwhile is given up.
class STANDSTILL {
public:
    explicit STANDSTILL(int printer_id) : printer_id_(printer_id) {}

    void end() { since_ = CLOCK::now(); }  // the printer has taken data
    // Once it is, it stays so, also when the printer is switched on again.
    bool isFinal()
    {
        if (final_ || CLOCK::now() - since_ < deviceTime(std::chrono::seconds(10))) return final_;
        return final_ = !isSwitchedOn();
    }
    // For printers that take no data while they measure a chart: the time counts from when one was switched off.
    bool isFinalWhileMeasuring()
    {
        if (isSwitchedOn()) end();
        return isFinal();
    }

private:
    bool isSwitchedOn() const
    {
        const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id_);
        return printer && printer->flags & PRINTER_ENABLED;
    }

    using CLOCK = std::chrono::steady_clock;
    const int printer_id_;
    CLOCK::time_point since_ = CLOCK::now();
    bool final_ = false;
};
