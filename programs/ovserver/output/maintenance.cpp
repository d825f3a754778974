/*
 * Has a printer's driver write a file for its upkeep and queues that as a job. The two public
 * functions load the driver, check that it offers what is asked for, and give addJob a lambda that
 * calls it. addJob turns away doubles, provides the scratch file, and either hands it to a queued
 * job or deletes it.
 */
#include "programs/ovserver/output/maintenance.h"

#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/job_names.h"
#include "shared/render/hosts/printer_driver.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <iterator>

static std::unique_ptr<PRINTERDRIVEROBJECT> driverOf(int printer_id)
{
    const auto printer = KXGetDBFileUsingId<TYPE_PRINTER>(printer_id);
    if (!printer) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load printer with id %d", printer_id);
        return nullptr;
    }
    return CreatePrinterDriverObjectUsingDll(nullptr, printer->driver_file_name);
}

template <class Make>
static int addJob(int printer_id, const PRINTERDRIVEROBJECT& driver, const std::string& name, const char* file_name,
                  const OWNERSHIP& owner, Make make)
{
    const auto waiting = KXJobGetPrintQueue(printer_id);
    // Failed and held jobs don't count, or one that is stuck would block each new request of its
    // name.
    const auto does_the_same = [&](const auto& job) {
        return job->name == name && job->status != JOBSTATUS_FAILED && job->status != JOBSTATUS_HELD;
    };
    if (std::ranges::any_of(waiting, does_the_same)) {
        KXLOG(LOG_LEVEL_WARNING, "Printer %s already contains a job named %s", nameOfItem(printer_id).c_str(),
              name.c_str());
        return 0;
    }
    const std::string path = GetScratchFile(KXGetVariables()->print_dir + '/' + file_name, "");
    std::error_code error;
    if (path.empty()) return -1;
    // When the driver or the queue fails, control reaches the end of the function, which deletes
    // the file.
    if (make(path) >= 0) {
        const std::uint64_t size = std::filesystem::file_size(path, error);
        if (!error && size == 0) {  // the driver has told the printer itself
            std::filesystem::remove(path, error);
            return 0;
        }
        KXJOB job;
        job.ownership = owner;
        job.name = name;
        job.id = AllocateJobNo();
        job.queue = QUEUE_PRINT;
        job.status = JOBSTATUS_WAITING;
        job.printer_id = printer_id;
        job.driver_file_name = driver.info->file_name;
        job.copies = 1;
        // After an error file_size has returned the largest number there is, so 0 is entered
        // instead.
        job.size = error ? 0 : size;
        job.submit_time = std::time(nullptr);
        RIPJOBPAGE& page = job.output_pages.emplace_back();
        page.type = PAGE_PRINT;
        page.x_resolution = page.y_resolution = 720;
        page.size = job.size;
        page.files.push_back({.path = path, .size = job.size});
        // From here on the file belongs to the job and must stay. The page holds a copy of the
        // path, so `path` can still be used for the deletion after the job was moved.
        if (KXJobAddToQueue(std::move(job), true) == 0) return 0;
    }
    std::filesystem::remove(path, error);
    return -1;
}

int addPrinterNozzleCheckJob(int printer_id, MAINTENANCEKIND kind, const OWNERSHIP& owner)
{
    constexpr const char* names[] = {"Print head clean", "Nozzle check print", "Automatic nozzle check"};
    // kind is an index into the names, which also tell the jobs apart in addJob: a waiting
    // "Automatic nozzle check" doesn't hold up a "Nozzle check print".
    if (kind >= std::size(names)) return -1;
    const auto driver = driverOf(printer_id);
    if (!driver) return -1;
    if (!driver->OutputDriverCreateNozzleCheckJob) {
        KXLOG(LOG_LEVEL_ERROR, "missing callback from printer dll");
        return -1;
    }
    return addJob(printer_id, *driver, names[kind], "nozzle_check", owner, [&](const std::string& path) {
        return driver->OutputDriverCreateNozzleCheckJob(printer_id, path, kind);
    });
}

int addPrinterFunctionJob(int printer_id, unsigned index, const OWNERSHIP& owner)
{
    const auto driver = driverOf(printer_id);
    if (!driver) return -1;
    // With 3 functions the index may be 0 to 2. This has to be tested before the name is looked up
    // below.
    if (!driver->OutputDriverCreatePrinterFunctionJob || index >= driver->info->printer_functions.size()) {
        KXLOG(LOG_LEVEL_ERROR, "missing callback from printer dll");
        return -1;
    }
    return addJob(
        printer_id, *driver, driver->info->printer_functions[index], "printer_function", owner,
        [&](const std::string& path) { return driver->OutputDriverCreatePrinterFunctionJob(printer_id, path, index); });
}
