/*
 * Puts into words what a job is printed with and why it doesn't move on. whyJobStands is the
 * centre: it goes from the job's own state to what the job lacks and at last to its printer, and
 * gives the first reason it finds. For a page that has gone into sheets it asks the same question
 * of the next sheet. Nothing is stored here; each call reads the job, the database and the
 * printer's status anew.
 */
#include "programs/ovserver/job_names.h"

#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/missing_item.h"
#include "kxlib/jobs/pools.h"
#include "kxlib/log/log.h"
#include "kxlib/output/status_text.h"
#include "kxlib/store/store.h"
#include "kxlib/system/text.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/output/status_monitor.h"
#include "programs/ovserver/scheduler/scheduler.h"

#include <algorithm>

std::string nameOfItem(int id) { return KXGetDBFINFO(id).value_or(DBASEFILEINFO()).name; }

// An unset key gives an empty name without a search. Only the name is wanted, so the id that the
// search returns is dropped.
static std::string nameOf(KXKEY_ELEMENT key, unsigned storage_class)
{
    std::string name;
    if (key.isSet()) KXDBFindIdFromKey(key, storage_class, &name);
    return name;
}

JOBNAMES namesForJob(const KXJOB& job)
{
    return {nameOf(job.pagesetup_key, TYPE_PAGESETUP), nameOf(mediaKeyOfJob(job), TYPE_MEDIASETUP),
            nameOfItem(KXJobPrinterId(job))};
}

// The page set-up that the job carries goes before the stored one, which is looked up only if
// there is none. If that is missing too, the key is unset and nameOf makes an empty name of it.
KXKEYTO<TYPE_MEDIASETUP> mediaKeyOfJob(const KXJOB& job)
{
    if (job.media_key.isSet()) return job.media_key;
    if (job.pagesetup) return job.pagesetup->media_key;
    const auto stored = KXPeekDBItemUsingKey(job.pagesetup_key, TYPE_PAGESETUP);
    return stored ? stored->get<TYPE_PAGESETUP>()->media_key : KXKEYTO<TYPE_MEDIASETUP>();
}

// Empty if nothing is known against the printer. The order matters: a printer that is switched off
// here is reported as such, whatever its last status says.
static std::string whyPrinterWaits(int printer_id)
{
    const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id);
    const std::string name = "printer " + nameOfItem(printer_id);
    if (printer && !(printer->flags & PRINTER_ENABLED))
        return name + " is switched off on this server" +
               (printer->flags & PRINTER_FAILED_CHECK ? ", since its automatic calibration check has failed" : "");
    const PRINTERSTATUS status = getPrinterStatus(printer_id).value_or(PRINTERSTATUS());
    if (status.silent_since) return name + " hasn't answered since " + KX_ctime(status.silent_since);
    if (isKnownNotToPrint(status))
        return name + " says: " + (status.errors.empty() ? printerStateText(status) : status.errors[0].text);
    // Only a printer whose state is unknown is judged by the data it takes; one that reports its
    // state has been dealt with above.
    const std::int64_t stands_since = status.state == PRINTERSTATE_UNKNOWN ? KXPrinterStandsSince(printer_id) : 0;
    return stands_since ? name + " has taken no data since " + KX_ctime(stands_since) +
                              ": see whether it is printing, or what it waits for"
                        : "";
}

// Without any error in the log its first message has to do, and an empty log gives an empty text.
static std::string firstError(const KXJOB& job)
{
    const auto error = std::ranges::find(job.log, LOG_LEVEL_ERROR, &LOGMESSAGE::level);
    return error != job.log.end() ? error->text : job.log.empty() ? "" : job.log[0].text;
}

// For a page that has left for sheets: the next that is still to be printed.
static std::string whereItStands(const KXJOB& page)
{
    const JOBPLACES places = placesOf({page.id});
    const auto& sheets = places.at(page.id);
    if (sheets.empty()) return "";
    const KXJOB& next = *sheets.front();
    // With three sheets left, the first being job 812, the text begins "its sheet is job 812 and 2
    // more".
    const std::string others = sheets.size() > 1 ? " and " + std::to_string(sheets.size() - 1) + " more" : "";
    // Calls back into whyJobStands, which comes here again if the sheet has itself gone into
    // another one.
    std::string why = whyJobStands(next);
    // A held sheet without a recorded reason would otherwise look as if it just waited for its
    // turn.
    if (why.empty() && next.status == JOBSTATUS_HELD) why = "it is held";
    return "its sheet is job " + std::to_string(next.id) + others + (why.empty() ? "" : ": " + why);
}

std::string whyJobStands(const KXJOB& job)
{
    if (job.queue == QUEUE_NESTED || job.queue == QUEUE_DUPLEXED) return whereItStands(job);
    const bool prints = job.queue == QUEUE_PRINT;
    const bool needs_machine = job.queue == QUEUE_IMAGE || job.queue == QUEUE_RENDER;
    const bool needs_printer = prints || needs_machine || job.queue == QUEUE_AUTODETECT || job.queue == QUEUE_NEST ||
                               job.queue == QUEUE_DUPLEX;
    // Held and failed jobs are answered before the comparison below, which relies on the order of
    // the status values: whatever comes after JOBSTATUS_WAITING has no reason to tell.
    if (job.status == JOBSTATUS_HELD || job.status == JOBSTATUS_WAITING_MEDIA) return job.waits_for;
    if (job.status == JOBSTATUS_FAILED) return firstError(job);
    if (job.status > JOBSTATUS_WAITING) return "";
    const char* const lacks = job.status == JOBSTATUS_WAITING && needs_printer ? KXMissingItemOf(job) : nullptr;
    if (lacks) return std::string("its ") + lacks;
    if (job.status == JOBSTATUS_WAITING && (needs_machine || job.queue == QUEUE_ASSET) && !hasMachineFor(job))
        return "the server does no such jobs itself, and no node is there that can";
    // From here on the printer is the question, which concerns the print queue alone; other jobs
    // tell what their last step recorded.
    if (!prints) return job.waits_for;
    const int printer_id = KXJobPrinterId(job);
    if (job.status == JOBSTATUS_WAITING && KXHasLeftPool(printer_id, job.pool_key))
        return "it waits for another printer of its pool, which " + nameOfItem(printer_id) + " has left";
    // Also asked for a job in work, since a printer can run out of paper in the middle of it.
    if (const std::string printer = whyPrinterWaits(printer_id); !printer.empty()) return printer;
    const bool is_in_reach = KXPrinterIsInReach(printer_id);
    if (is_in_reach && job.status == JOBSTATUS_ACTIVE) return "";  // what an earlier try has met is over
    // A recorded reason is more exact than the general one below, so that is left for a printer
    // out of reach with nothing recorded.
    if (is_in_reach || !job.waits_for.empty()) return job.waits_for;
    return "printer " + nameOfItem(printer_id) + " can't be reached";  // the job in front of it has tried
}
