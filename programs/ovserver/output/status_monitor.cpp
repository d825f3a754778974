#include "programs/ovserver/output/status_monitor.h"

#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/plugins/table.h"
#include "kxlib/threads/pool.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/guarded.h"
#include "libs/libovserver/status_monitor.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/output/output_thread.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <set>

namespace {

bool has(const std::vector<int>& ids, int id) { return std::ranges::find(ids, id) != ids.end(); }

void tellPools()
{
    static std::mutex in_turn;  // the last one to tell has seen the last change
    const std::lock_guard turn(in_turn);
    std::set<int> printers;
    {
        const std::shared_lock lock(outputinfo.lock);
        for (const auto& monitor : outputinfo.monitors)
            if (monitor->status && isKnownNotToPrint(*monitor->status))
                printers.insert(monitor->printer_ids.begin(), monitor->printer_ids.end());
    }
    KXJobPassOverPrinters(std::move(printers));
}

// On the monitor's own thread.
int updateOutputDriverStatusFromMonitor(int printer_id, const PRINTERSTATUS& status)
{
    std::vector<int> sharing;
    {
        const std::lock_guard lock(outputinfo.lock);
        const auto monitor =
            std::ranges::find_if(outputinfo.monitors, [=](const auto& m) { return has(m->printer_ids, printer_id); });
        if (monitor == outputinfo.monitors.end()) return -1;
        if ((*monitor)->status == status) return 0;
        (*monitor)->status = status;
        sharing = (*monitor)->printer_ids;
    }
    tellPools();
    for (const int id : sharing) CmdBroadcastPrinterStatusChanged(id);
    return 0;
}

// Tells which destinations reach the same printer. Empty: there is none.
std::string sharingKey(const PRINTER& printer)
{
    const auto destination = KXGetDBFileUsingKey(printer.destination_key);
    const DESTINATIONINFO* const info = destination ? kxdestinations.find(destination->plugin_file_name) : nullptr;
    if (!info) return {};
    std::string key;
    if (const PLUGIN module{KXDllOpen(kxdestinations, info->file_name)})
        if (const auto ask = KXDllSymbol<decltype(DestinationKey)>(module.get(), "DestinationKey"))
            key = ask(*destination);
    if (!key.empty()) return key;
    const KXKEY_ELEMENT settings = destination->settings_key;
    return info->file_name + ' ' + destination->address + ' ' + std::to_string(settings.high) + ' ' +
           std::to_string(settings.low);
}

void removeOutputDriverStatusMonitor(int printer_id)
{
    std::shared_ptr<OUTPUTMONITOR> gone;  // let go without the lock, which its thread may wait for
    const std::lock_guard lock(outputinfo.lock);
    const auto monitor =
        std::ranges::find_if(outputinfo.monitors, [=](const auto& m) { return has(m->printer_ids, printer_id); });
    if (monitor == outputinfo.monitors.end()) return;
    // It reports under the id of its first printer, so it ends with that one, and the others get a new one.
    if ((*monitor)->printer_ids.front() != printer_id) {
        std::erase((*monitor)->printer_ids, printer_id);
        return;
    }
    gone = std::move(*monitor);
    outputinfo.monitors.erase(monitor);
}

// A maker's library may let a monitor wait for its printer before it ends. A task of its own waits for that, so that
// the other printers' monitors, and the job that used it last, go on.
void endApart(OUTPUTMONITOR* monitor)
{
    if (server_shutting_down || !threadpoolExecute([monitor](ABORTFLAG&) { delete monitor; })) delete monitor;
}

void allocateOutputDriverStatusMonitor(int printer_id, const std::string& driver, const std::string& destination)
{
    const std::shared_ptr<OUTPUTMONITOR> monitor(new OUTPUTMONITOR, endApart);
    monitor->driver = driver;
    monitor->destination = destination;
    monitor->printer_ids = {printer_id};
    monitor->module.reset(KXDllOpen(kxdrivers, driver));
    if (!monitor->module) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load dll %s", driver.c_str());
        return;
    }
    const auto create = KXDllSymbol<decltype(OutputDriverStatusMonitorCreate)>(monitor->module.get(),
                                                                               "OutputDriverStatusMonitorCreate");
    monitor->destroy = KXDllSymbol<decltype(OutputDriverStatusMonitorDestroy)>(monitor->module.get(),
                                                                               "OutputDriverStatusMonitorDestroy");
    monitor->job_start = KXDllSymbol<decltype(OutputDriverStatusMonitorJobStart)>(monitor->module.get(),
                                                                                  "OutputDriverStatusMonitorJobStart");
    monitor->job_end = KXDllSymbol<decltype(OutputDriverStatusMonitorJobEnd)>(monitor->module.get(),
                                                                              "OutputDriverStatusMonitorJobEnd");
    if (!create || !monitor->destroy || !monitor->job_start || !monitor->job_end) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot resolve functions in dll %s", driver.c_str());
        return;
    }
    // On the list first: the monitor may call back before it is returned, and tells each status once.
    {
        const std::lock_guard lock(outputinfo.lock);
        outputinfo.monitors.push_back(monitor);
    }
    void* const handle = create(printer_id, updateOutputDriverStatusFromMonitor, nullptr);  // doesn't wait
    if (!handle) removeOutputDriverStatusMonitor(printer_id);                               // not a network destination
    const std::lock_guard lock(outputinfo.lock);
    monitor->handle = handle;
}

bool joinStatusMonitor(int printer_id, const std::string& driver, const std::string& destination)
{
    const std::lock_guard lock(outputinfo.lock);
    for (const auto& monitor : outputinfo.monitors)
        if (monitor->driver == driver && monitor->destination == destination) {
            if (!has(monitor->printer_ids, printer_id)) monitor->printer_ids.push_back(printer_id);
            return true;
        }
    return false;
}

void updateStatusMonitor(int printer_id)
{
    constexpr unsigned asks = PRINTER_ENABLED | PRINTER_STATUS_MONITOR;
    const auto printer = KXGetDBFileUsingId<TYPE_PRINTER>(printer_id);
    const OUTPUTDRIVERINFO* const driver = printer ? GetOutputDriverInfoByDllname(printer->driver_file_name) : nullptr;
    std::string destination;
    if (driver && (printer->flags & asks) == asks && driver->flags & OUTPUTDRIVER_STATUS_MONITOR &&
        printer->destination_key.isSet()) {
        destination = sharingKey(*printer);
        if (destination.empty()) KXLOG(LOG_LEVEL_ERROR, "Cannot find destination for printer");
    }
    if (const auto monitor = findStatusMonitor(printer_id)) {
        if (!destination.empty() && monitor->driver == driver->file_name && monitor->destination == destination) return;
        removeOutputDriverStatusMonitor(printer_id);
    }
    if (!destination.empty() && !joinStatusMonitor(printer_id, driver->file_name, destination))
        allocateOutputDriverStatusMonitor(printer_id, driver->file_name, destination);
}

struct UPDATES {
    std::mutex mutex;
    bool wanted = false, running = false;
} updates;

void updateStatusMonitors()
{
    std::vector<int> ids;  // of printers with a monitor, each one's first before its others, and of the rest
    {
        const std::shared_lock lock(outputinfo.lock);
        for (const auto& monitor : outputinfo.monitors)
            ids.insert(ids.end(), monitor->printer_ids.begin(), monitor->printer_ids.end());
    }
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PRINTER))
        if (!has(ids, item.id)) ids.push_back(item.id);
    for (const int id : ids)
        if (!server_shutting_down) updateStatusMonitor(id);
    tellPools();
}

}  // namespace

OUTPUTMONITOR::~OUTPUTMONITOR()
{
    if (handle) destroy(handle);
}

std::shared_ptr<OUTPUTMONITOR> findStatusMonitor(int printer_id)
{
    const std::shared_lock lock(outputinfo.lock);
    for (const auto& monitor : outputinfo.monitors)
        if (monitor->handle && has(monitor->printer_ids, printer_id)) return monitor;
    return nullptr;
}

std::optional<PRINTERSTATUS> getPrinterStatus(int printer_id)
{
    const std::shared_lock lock(outputinfo.lock);
    for (const auto& monitor : outputinfo.monitors)
        if (has(monitor->printer_ids, printer_id)) {
            std::optional<PRINTERSTATUS> status = monitor->status;
            if (status) status->printer_id = printer_id;
            return status;
        }
    return std::nullopt;
}

bool isKnownNotToPrint(const PRINTERSTATUS& status)
{
    constexpr PRINTERSTATE needs_somebody[] = {PRINTERSTATE_ERROR, PRINTERSTATE_MEDIA_NEEDED, PRINTERSTATE_STOPPED};
    return status.silent_since != 0 || std::ranges::count(needs_somebody, status.state) > 0;
}

std::optional<std::string> testDestination(const DESTINATION& destination)
{
    const PLUGIN module(KXDllOpen(kxdestinations, destination.plugin_file_name));
    const auto test = module ? KXDllSymbol<decltype(DestinationTest)>(module.get(), "DestinationTest") : nullptr;
    if (!test) return std::nullopt;
    std::string message;
    if (test(destination, message) == 0) return "";
    return message.empty() ? "The destination can't be reached" : message;
}

bool isAboutToTellMore(int printer_id)
{
    constexpr auto time_to_answer = std::chrono::seconds(20), time_for_next_paper = std::chrono::seconds(90);
    {
        const std::lock_guard lock(updates.mutex);
        if (updates.running) return true;  // its monitor may be about to begin
    }
    std::optional<FIRSTVISIT> visit;
    {
        const std::shared_lock lock(outputinfo.lock);
        for (const auto& monitor : outputinfo.monitors)
            if (has(monitor->printer_ids, printer_id)) visit = STATUSMONITOR::hurry(monitor->printer_ids.front());
    }
    if (!visit || visit->state == FIRSTVISIT::COMPLETE) return false;
    return std::chrono::steady_clock::now() - visit->since <
           (visit->state == FIRSTVISIT::GOES_ON ? time_for_next_paper : time_to_answer);
}

void KXUpdateStatusMonitors()
{
    const std::lock_guard lock(updates.mutex);
    updates.wanted = true;
    if (updates.running || server_shutting_down) return;
    updates.running = threadpoolExecute([](ABORTFLAG&) {
                          for (;;) {
                              {
                                  const std::lock_guard again(updates.mutex);
                                  updates.running = updates.wanted && !server_shutting_down;
                                  if (!updates.running) return;
                                  updates.wanted = false;
                              }
                              guarded(updateStatusMonitors);
                          }
                      }).has_value();
}

void KXDestroyStatusMonitors()
{
    std::list<std::shared_ptr<OUTPUTMONITOR>> all;
    const std::lock_guard lock(outputinfo.lock);
    all.swap(outputinfo.monitors);
}
