#pragma once
// A job that goes straight to a printer with a spectrophotometer, which prints its page and then measures the chart.

#include "kxlib/items/job.h"
#include "libs/libkx_hplfp/job.h"

namespace hplfp {

class SPECTROJOB final : public PACKEDJOB {
public:
    // The flag ends every wait for the printer. It and the connection, which is open, outlive the job. Null after
    // logging, or after a stop.
    static std::unique_ptr<SPECTROJOB> startSpectroJob(const JOBSETUP& setup, HPLFPSolHandler& connection,
                                                       const ABORTFLAG& abort);
    ~SPECTROJOB() override;

    // These follow the page, and take as long as the printer reports work. -1 after logging, or after a stop.
    int waitUntilPrinted(CLOCK& clock);  // the page is out then, but may still dry
    // Replaces the results of `check`, the chart page that findChartPages gave.
    int measureChart(RIPJOBPAGE& check, const std::string& instrument, CLOCK& clock);

private:
    SPECTROJOB(HPLFPSolHandler& connection, const ABORTFLAG& abort) : abort_(abort), connection_(connection) {}
    int checkSink() const override;
    int waitForSuccess(CLOCK& clock, bool drying_is_enough = false);

    const ABORTFLAG& abort_;
    HPLFPSolHandler& connection_;
    HPLFPSDK::ISolPacker* sol_packer_ = nullptr;
    bool dries_ = false;
};

}  // namespace hplfp
