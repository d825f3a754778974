/*
 * Runs a job over an open connection to the printer and then has the printer measure the chart it
 * has printed. startSpectroJob creates the SDK's packer and begins the job. Once the page is sent,
 * waitUntilPrinted and then measureChart poll the printer's status, and dries_ tells the second
 * whether the first let the page go while it was still drying.
 */
#include "libs/libkx_hplfp/spectro_job.h"

#include "kxlib/colour/measure.h"
#include "kxlib/draw/checkchart.h"
#include "kxlib/log/log.h"
#include "kxlib/threads/makers.h"
#include "libs/libkx_hplfp/chart.h"

using namespace std::chrono_literals;

namespace hplfp {
namespace {

namespace Types = HPLFPSDK::Types;

// The name of the failure that a status reports, or null. A time-out is one only when it has lasted for a minute.
const char* failureOf(Types::SolScanStatus status, std::chrono::steady_clock::duration without_progress)
{
    switch (status) {
    case Types::Failed: return "Failed";
    case Types::Cancelled: return "Cancelled";  // at the printer's panel
    case Types::ScanError: return "Scan Error";
    case Types::SkewError: return "Skew error";
    case Types::Timeout: return without_progress > 60s ? "Timeout" : nullptr;
    default: return nullptr;
    }
}

}  // namespace

std::unique_ptr<SPECTROJOB> SPECTROJOB::startSpectroJob(const JOBSETUP& setup, HPLFPSolHandler& connection,
                                                        const ABORTFLAG& abort)
{
    // The constructor is private, so make_unique can't reach it.
    std::unique_ptr<SPECTROJOB> job(new SPECTROJOB(connection, abort));
    if (job->select(setup) != 0) return nullptr;
    const DEVICE& device = job->device();

    std::unique_lock lock(hpLFPSDKlibMutex());
    HPLFPSDK::ISolPacker* const packer = device->createSolPackerUsingRasterConfiguration(job->rasterConfigKey());
    lock.unlock();
    if (!packer) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to create solpacker object");
        return nullptr;
    }
    job->sol_packer_ = packer;
    auto* const settings = job->adopt(*packer, [packer](const DEVICE& owner) { owner->discardSolPacker(packer); });
    if (!settings) return nullptr;

    // The printer may keep this waiting, so other printers' jobs aren't locked out meanwhile.
    const auto ignore_progress = [](void*, unsigned long) {};
    const unsigned result = packer->newJob(settings, &connection, ignore_progress, job.get());
    return job->begun(result) == 0 ? std::move(job) : nullptr;
}

SPECTROJOB::~SPECTROJOB()
{
    // Has to run here: in the base class's destructor this class's members and its checkSink would
    // already be gone.
    if (const std::function<void()> end = takeEnd()) end();
}

int SPECTROJOB::checkSink() const
{
    if (!connection_.failed()) return 0;
    // After a stop a failed send is to be expected, so it is reported to the caller but not
    // logged.
    if (!abort_) KXLOG(LOG_LEVEL_ERROR, "Error while sending data to printer");
    return -1;
}

// Polls every five seconds until success, a failure or a stop. A printer that reports nothing but
// time-outs fails at the thirteenth poll, after 65 s, because at the twelfth exactly 60 s have
// passed and the limit must be exceeded.
int SPECTROJOB::waitForSuccess(CLOCK& clock, bool drying_is_enough)
{
    auto last_progress = clock.now();
    while (!clock.sleep(5s, abort_)) {
        Types::SolScanStatus status = Types::Printing;
        Types::SolPrinterState state = Types::Ready;
        Types::SolProgressType progress_type = Types::None;
        unsigned progress = 0;
        const unsigned result = sol_packer_->getStatus(&status, &state, &progress_type, &progress);
        if (abort_) break;  // it may have cut the printer's answer short
        if (result != SDK_OK) {
            KXLOG(LOG_LEVEL_ERROR, "%s: Failed to retrieve Spectro status", errcodeToString(result));
            return -1;
        }
        // Overwritten by each poll, so it is true afterwards only if the wait ended on a drying
        // page.
        dries_ = status == Types::Drying;
        if (status == Types::Succeeded || (dries_ && drying_is_enough)) return 0;
        if (const char* const failure = failureOf(status, clock.now() - last_progress)) {
            KXLOG(LOG_LEVEL_ERROR, "%s: failed to print and measure chart, err = %d", failure, int{SDK_ERROR});
            return -1;
        }
        // A status beyond the known ones is neither a failure nor progress. After a minute of
        // them, the first time-out ends the wait.
        const bool known = status <= Types::WaitingInQueue;
        if (known && status != Types::Timeout) last_progress = clock.now();
    }
    return -1;
}

int SPECTROJOB::waitUntilPrinted(CLOCK& clock) { return isRunning() ? waitForSuccess(clock, true) : -1; }

// Lets a wet page dry, pauses for two seconds, then starts the measurement and waits for it. The
// page must have a chart, which is read without a check. Its earlier results stay in place unless
// a full set of new ones arrives.
int SPECTROJOB::measureChart(RIPJOBPAGE& check, const std::string& instrument, CLOCK& clock)
{
    constexpr unsigned flags = 3, scans_per_patch = 1;
    constexpr int measurement_type = 0, stabilization = 0;
    constexpr bool absolute = false;
    const CALCHECKCHART& chart = *check.calcheck_chart;
    const auto patches = unsigned(chart.patches.size());

    if ((dries_ && waitForSuccess(clock) != 0) || clock.sleep(2s, abort_)) return -1;
    if (const unsigned result =
            sol_packer_->startMeasurement(flags, absolute, spectroXML(check).c_str(), chart.patches_per_row, patches,
                                          measurement_type, stabilization, scans_per_patch)) {
        KXLOG(LOG_LEVEL_ERROR, "%s: failed to start chart measurement", errcodeToString(result));
        return -1;
    }
    if (waitForSuccess(clock) != 0) return -1;

    SDKBUFFER cgats;
    if (const unsigned result = sol_packer_->endMeasurement(&cgats.data, &cgats.size)) {
        KXLOG(LOG_LEVEL_ERROR, "%s: failed to retrieve chart measurement", errcodeToString(result));
        return -1;
    }
    // Not a failure, since the page itself is printed and the caller can still end the job
    // normally.
    if (!cgats.data) {
        KXLOG(LOG_LEVEL_WARNING, "The printer has printed the chart but sent no measurements");
        return 0;
    }
    const std::vector<KXCOMBOCOLOUR> measured = CgatsToKXCOMBOCOLOUR(cgats.text(), patches);
    auto results = calcheckResults(chart, measured, instrument, SPECTRO_NONE);
    if (!results) {
        KXLOG(LOG_LEVEL_ERROR, "Expected %u measurements but only received %zu", patches, measured.size());
        return -1;
    }
    check.calcheck_results = {std::move(*results)};
    return 0;
}

}  // namespace hplfp
