#pragma once
// What printers on the network say of themselves. Their drivers watch them; printers with the same destination share
// one monitor.

#include "kxlib/plugins/output_driver.h"
#include "shared/render/hosts/plugin_entry.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

// Its end stops the driver's monitor, on a task of its own while the server runs.
struct OUTPUTMONITOR {
    OUTPUTMONITOR() = default;
    OUTPUTMONITOR(const OUTPUTMONITOR&) = delete;
    ~OUTPUTMONITOR();

    PLUGIN module;
    void* handle = nullptr;
    decltype(OutputDriverStatusMonitorDestroy)* destroy = nullptr;
    decltype(OutputDriverStatusMonitorJobStart)* job_start = nullptr;
    decltype(OutputDriverStatusMonitorJobEnd)* job_end = nullptr;
    std::string driver, destination;  // equal ones are shared
    // guarded by the lock of outputinfo
    std::vector<int> printer_ids;
    std::optional<PRINTERSTATUS> status;
};

std::shared_ptr<OUTPUTMONITOR> findStatusMonitor(int printer_id);  // or null
std::optional<PRINTERSTATUS> getPrinterStatus(int printer_id);     // the last that it told
// It is silent, has an error or was stopped. One that is busy, warms up or tells nothing may well print next.
bool isKnownNotToPrint(const PRINTERSTATUS& status);
// Why jobs can't get there; empty if they can. There is no result if its module can't tell.
std::optional<std::string> testDestination(const DESTINATION& destination);
// Whether a printer that was just added can be expected to tell more soon: its status, papers and the like. It is asked
// again without the usual pause as long as somebody wants to know this.
bool isAboutToTellMore(int printer_id);

// Gives each stored printer the monitor that it asks for and takes those away that none asks for any more.
// Returns at once; one task does the work.
void KXUpdateStatusMonitors();
void KXDestroyStatusMonitors();  // at a stop, when no task runs any more
