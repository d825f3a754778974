// A driver that watches its printer: the job in work stands in the status, and the end of a monitor in the file
// "destroyed". While there is a file "hangs", no monitor ends. It measures the charts of the first two copies.
#include "kxlib/plugins/output_driver.h"
#include "kxlib/store/store.h"

#include <filesystem>
#include <fstream>
#include <thread>

struct MONITOR {
    int printer_id;
    PRINTERSTATUSCALLBACK callback;
};

static void tell(void* handle, const std::string& job)
{
    const MONITOR& monitor = *static_cast<MONITOR*>(handle);
    monitor.callback(monitor.printer_id, {.state = PRINTERSTATE_READY, .jobname = job});
}

std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo()
{
    return OUTPUTDRIVERINFO{.display_name = "Monitored",
                            .flags = OUTPUTDRIVER_STATUS_MONITOR | OUTPUTDRIVER_DELIVERS_PRINT};
}

void* OutputDriverStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback, ABORTFLAG*)
{
    MONITOR* const monitor = new MONITOR{printer_id, callback};
    tell(monitor, "");  // before it is returned
    return monitor;
}
void OutputDriverStatusMonitorDestroy(void* monitor)
{
    while (std::filesystem::exists("hangs")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    tell(monitor, "destroyed");  // nobody listens any more, and nobody waits for this thread with a lock
    std::ofstream("destroyed", std::ios::app) << static_cast<MONITOR*>(monitor)->printer_id << '\n';
    delete static_cast<MONITOR*>(monitor);
}
void OutputDriverStatusMonitorJobStart(void* monitor, unsigned job_id) { tell(monitor, std::to_string(job_id)); }
void OutputDriverStatusMonitorJobEnd(void* monitor, unsigned) { tell(monitor, "ended"); }

KX_PLUGIN int DestinationPrintJob(int, KXJOB& job, const void*, const ABORTFLAG&)
{
    std::ofstream("delivered", std::ios::app) << job.name << ' ' << job.copies_printed + 1 << '\n';
    if (job.pagesetup) std::ofstream("resolution") << job.pagesetup->x_resolution;
    if (const auto options = job.media ? KXGetDBFileUsingKey(job.media->driver_options_key) : std::nullopt)
        std::ofstream("options") << options->title;
    const unsigned copy = job.copies_printed + 1;
    for (RIPJOBPAGE& page : job.output_pages)  // the second copy's chart fails, and the third one's isn't measured
        if (page.type == PAGE_CALCHECK && copy < 3)
            page.calcheck_results = {{.delta_e = CALCHECKDELTAS{.average = double(copy), .average_tolerance = 1.5}}};
    return 0;
}
