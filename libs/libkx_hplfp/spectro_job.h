#pragma once
// A job that goes straight to a printer with a spectrophotometer, which prints its page and then measures the chart.

#include "kxlib/items/job.h"
#include "libs/libkx_hplfp/job.h"

namespace hplfp {

class SPECTROJOB final : public PACKEDJOB {
public:
    // The flag ends every wait for the printer, and outlives the job. Null after logging, or after a stop.
    static std::unique_ptr<SPECTROJOB> startSpectroJob(const JOBSETUP& setup, const std::string& host,
                                                       const ABORTFLAG& abort);
    ~SPECTROJOB() override;

    // After the page: waits until it is printed, has it measured and replaces the results of `check`, the chart page
    // that findChartPages gave. That takes as long as the printer reports work. -1 after logging, or after a stop.
    int measureChart(RIPJOBPAGE& check, const std::string& instrument, CLOCK& clock);

private:
    explicit SPECTROJOB(const ABORTFLAG& abort) : abort_(abort), connection_(abort) {}
    int checkSink() const override;
    int waitForSuccess(CLOCK& clock);

    const ABORTFLAG& abort_;
    HPLFPSolHandler connection_;
    HPLFPSDK::ISolPacker* sol_packer_ = nullptr;
};

}  // namespace hplfp
