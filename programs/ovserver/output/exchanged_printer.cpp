/*
 * Compares the model that a printer reports with the one chosen in the job's driver options, and
 * logs a warning when they differ. It returns silently as soon as the driver, the options, the
 * paper or the printer's status is lacking.
 */
#include "programs/ovserver/output/exchanged_printer.h"

#include "kxlib/log/log.h"
#include "kxlib/plugins/model_names.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/papers.h"
#include "kxlib/usergui/settings.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/status_monitor.h"

void warnOfExchangedPrinter(const KXJOB& job)
{
    const OUTPUTDRIVERINFO* const driver = kxdrivers.find(job.driver_file_name);
    // A negative paper_option is no gadget id, so the cast to unsigned below may only come after
    // this test.
    if (!driver || driver->paper_option < 0 || !job.media || !job.media->driver_custom_data) return;
    const USERGUI& options = *job.media->driver_custom_data;
    const LISTEDPAPER paper = chosenPaper(KXUserGuiFindGadget(unsigned(driver->paper_option), &options));
    const std::optional<PRINTERSTATUS> status = getPrinterStatus(job.printer_id);
    if (paper.id.empty() || !status) return;
    const DRIVERMODEL* const model = otherModelThanChosen(status->model, *driver, options, kxdrivers.infos);
    if (!model) return;
    const std::string printer = nameOfItem(job.printer_id);
    KXLOG(
        LOG_LEVEL_WARNING,
        "The printer %s says that it is the model %s, but this page was made for %s and its paper \"%s\". If it was "
        "exchanged, choose its model and paper with `bin/kxclient settings media`, or add it anew with `bin/kxclient addprinter`",
        printer.c_str(), model->name.c_str(), chosenModel(*driver, options).c_str(), paper.name.c_str());
}
