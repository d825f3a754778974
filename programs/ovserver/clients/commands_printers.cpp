// Printers: what they say, their upkeep, and charts that they measure. The log that goes with it.
#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/clients/log_sessions.h"
#include "programs/ovserver/output/chart_print.h"
#include "programs/ovserver/output/maintenance.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/status_monitor.h"
#include "programs/ovserver/security.h"
#include "programs/ovserver/web/sqldb_calcheck.h"

#include <algorithm>
#include <ctime>

namespace {

// Whoever has just added the printer asks with the value 1, and also hears whether it is about to tell more.
REPLY printerStatus(REQUEST& request)
{
    // Built by hand because the items vary: the integer comes first when it was asked for, then
    // the status if there is one. Without a status the reply still counts as data, so a client has
    // to look at the type of what it gets.
    REPLY reply{KXLP_REPLY_DATA};
    if (request.db.value) reply.items.push_back(PACKETITEM::make<TYPE_INTVALUE>({isAboutToTellMore(request.db.id)}));
    if (std::optional<PRINTERSTATUS> status = getPrinterStatus(request.db.id))
        reply.items.push_back(PACKETITEM::make<TYPE_PRINTERSTATUS>(std::move(*status)));
    return reply;
}

// Both upkeep commands share these checks and differ in the function given as add, which takes the
// printer, the kind and the owner and returns 0 for success. The kind of upkeep comes in the
// request's value.
template <class Add> REPLY addMaintenance(REQUEST& request, Add add)
{
    OWNERSHIP owner;
    // A negative value has to be refused before the cast below, which would turn -1 into
    // 4294967295.
    if (request.info->storage_class != TYPE_PRINTER || request.db.value < 0 ||
        setOwnerByConnectionid(owner, request.id()) != 0)
        return refused();
    return add(request.db.id, static_cast<unsigned>(request.db.value), owner) == 0 ? REPLY{} : refused();
}

REPLY runFunction(REQUEST& request) { return addMaintenance(request, addPrinterFunctionJob); }

REPLY runNozzleCheck(REQUEST& request)
{
    // The lambda only adapts the type: addMaintenance passes the kind as a plain number, and this
    // job wants a MAINTENANCEKIND.
    return addMaintenance(request, [](int printer, unsigned kind, const OWNERSHIP& owner) {
        return addPrinterNozzleCheckJob(printer, static_cast<MAINTENANCEKIND>(kind), owner);
    });
}

REPLY runItem(REQUEST& request)
{
    // ITEM_RULE leaves the decision to a rule that may not need an item, so request.info is tested
    // here before it is used. The value chooses between two jobs only: 0 for nesting, 1 for
    // duplexing.
    if (!request.info || request.info->storage_class != TYPE_PRINTER || request.db.value < 0 || request.db.value > 1)
        return refused();
    const auto force = request.db.value ? KXOutputForceDuplexingJob : KXOutputForceNestingJob;
    return force(request.db.id, OUTPUT_WHAT_WAITS) == 0 ? REPLY{} : refused();
}

// The stored page set-up that a client's copy stands for. As the server hands it out, it doesn't hold its own key: then
// the job names it, or it is the same as a stored one, or at least for the same printer.
std::optional<PAGESETUPREF> storedPagesetupFor(const PAGESETUP& given, const KXJOB& wish)
{
    if (given.key.isSet()) return findPagesetupRef(given.key);
    if (wish.pagesetup_key.isSet()) return findPagesetupRef(wish.pagesetup_key);
    KXKEY_ELEMENT found;
    for (const DBASEFILEINFO& info : KXGetDBListNonPacket(TYPE_PAGESETUP)) {
        const auto stored = KXPeekDBFile<TYPE_PAGESETUP>(info.id);
        // The first set-up for the same printer is taken as a stopgap, and after that only an
        // equal one replaces it. With A and C merely for the same printer and B equal, in the
        // order A, B, C, found goes from A to B and stays there.
        if (stored && stored->printer_key == given.printer_key && (!found.isSet() || *stored == given))
            found = info.key;
    }
    return findPagesetupRef(found);
}

// The client gives the page set-up to print with and says how; the job itself is the server's, so that it names no
// file.
REPLY printChart(REQUEST& request)
{
    const PAGESETUP* const given = request.item<TYPE_PAGESETUP>();
    const KXJOB* const wish = request.item<TYPE_KXJOB>();
    if (!given || !wish) return refused(KXLP_ERR_BAD_PACKET);
    const std::optional<PAGESETUPREF> stored = storedPagesetupFor(*given, *wish);
    // The printer comes from the stored set-up, not from the client's copy, and a set-up that
    // isn't found leaves it empty too. So the one test of printer below also covers stored.
    const std::optional<DBASEFILEINFO> printer = stored ? KXGetDBFINFO(stored->printer_id) : std::nullopt;
    OWNERSHIP owner;
    if (!printer) return refused();
    // HANDLER_DECIDES has only made sure that somebody is logged in, so the rights are checked
    // here. The job and the page set-up can each name a medium and a job ticket, which is why the
    // keys of both are looked at.
    if (!mayDoWithItem(request.login, *printer, PERMISSION_EXECUTE) ||
        !mayUseKeys(request.login, {wish->media_key, given->media_key, wish->jobticket_key, given->jobticket_key}) ||
        setOwnerByConnectionid(owner, request.id()) != 0)
        return refused(KXLP_ERR_PERMISSION);
    // Only a media set-up that names a driver can be found wrong. One without a driver name, or a
    // job without its own media set-up, passes.
    if (const std::string made_for = wish->media ? wish->media->driver_file_name : "";
        !made_for.empty() && made_for != stored->driver_file_name) {
        KXLOG(LOG_LEVEL_ERROR, "The chart's media set-up was made for the driver %s, but printer %s has %s",
              made_for.c_str(), printer->name.c_str(), stored->driver_file_name.c_str());
        return refused();
    }

    // The chart is printed with a copy. What the client sent stays as it was in given, so its
    // values can be put back after the job ticket has been merged in.
    CHARTPRINT print{.pagesetup = *given};
    PAGESETUP& pagesetup = *print.pagesetup;
    // Merged while rendering, the job ticket would replace the client's chart and instrument, even by none. So it is
    // merged here, and gives them only where the client doesn't. Rendering tells when it can't be read.
    loadJobticketIntoPagesetupUsingKXJOB(pagesetup, *wish);
    if (given->chart_key.isSet()) pagesetup.chart_key = given->chart_key;
    // The instrument's file and its settings belong together, so both are taken from the client or
    // neither is.
    if (!given->measuring_file_name.empty()) {
        pagesetup.measuring_file_name = given->measuring_file_name;
        pagesetup.measuring_settings = given->measuring_settings;
    }
    // These keys are set after the merge, so that neither the client's copy nor the job ticket can
    // lead the chart to another printer than the one checked above.
    pagesetup.key = stored->key;
    pagesetup.printer_key = printer->key;  // the one that was asked for the right
    pagesetup.options2 |= OPTION2_CALCHECK_CHART;
    // A chart that comes with the request is stored as a new item of the asking user and takes
    // precedence over the chart key chosen above. Its key is also kept in origin_key, by which it
    // is found again if queueing fails.
    if (const CALCHECKCHART* const chart = request.item<TYPE_CALCHECKCHART>()) {
        const auto made =
            KXPutNewDBFile<TYPE_CALCHECKCHART>(chart->name.empty() ? "Calcheck strip" : chart->name, *chart, owner);
        if (!made) return refused();
        print.job.origin_key = made->key;
        pagesetup.chart_key = made->key;
    }
    KXJOB& job = print.job;
    job.ownership = owner;
    job.name = wish->name.empty() ? "Calcheck strip" : wish->name;
    job.id = AllocateJobNo();
    job.queue = QUEUE_RENDER;
    job.source = CmdPortGetAndAllocateOriginatorString(request.id(), "");
    job.sender = request.line.peer().address;
    job.user = userOfConnection(request.id());
    job.submit_time = std::time(nullptr);
    job.pagesetup_key = stored->key;
    job.media_key = wish->media_key;
    job.media = wish->media;
    job.jobticket_key = wish->jobticket_key;
    job.jobticket = wish->jobticket;
    job.colour_adjustment_key = wish->colour_adjustment_key;
    // A client that leaves the number of copies at 0 gets one.
    job.copies = std::max(1u, wish->copies);
    job.comment = wish->comment;
    constexpr unsigned chart_flags = JOB_ICC_TARGET | JOB_NO_SEPARATIONS | JOB_NO_COLOUR_ADJUSTMENTS |
                                     JOB_NO_SEPARATION_TABLE1 | JOB_NO_COLOUR_ADJUSTMENT | JOB_KEEP_COLOUR_ADJUSTMENT;
    // Of the client's flags only those in chart_flags get through. The J4 mark is added from the
    // login, and the second set of flags works the same way: the server sets the chart mark itself
    // and takes over a single bit.
    job.flags = (wish->flags & chart_flags) | (request.login.j4 ? unsigned(JOB_J4) : 0u);
    job.flags2 = JOB2_CALCHECK_CHART | (wish->flags2 & JOB2_AUTOMATIC_CHECK);
    // Copied now, because job is part of print, which is moved away before the reply is made.
    const unsigned id = job.id;
    if (KXJobAddToQueue(job) != 0) {
        // The chart was stored for this job alone, so it goes again when the job can't be queued.
        if (job.origin_key.isSet()) KXDeleteDBFileUsingKey(job.origin_key, TYPE_CALCHECKCHART);
        return refused();
    }
    return KXPrintChart(std::move(print)) == 0 ? data<TYPE_INTVALUE>({static_cast<int>(id)}) : refused();
}

REPLY setCalcheckResults(REQUEST& request)
{
    const JOBIDLIST* const asked = request.item<TYPE_JOBIDLIST>();
    const RIPJOBPAGE* const results = request.item<TYPE_RIPJOBPAGE>();
    if (!asked || !results || results->type != PAGE_CALCHECK) return refused(KXLP_ERR_BAD_PACKET);
    // The rights are checked for the whole list before the first job is changed, so a refusal for
    // permission leaves all of them as they were. A job that no longer exists is passed over here
    // and makes the second loop report failure.
    for (const unsigned id : asked->ids) {
        const auto job = KXJobFindByJobIDReadonly(id);
        if (job && !mayDoWithJob(request.login, *job, PERMISSION_WRITE)) return refused(KXLP_ERR_PERMISSION);
    }
    // One job without a calcheck page doesn't stop the others. For the jobs 5 and 6, where only 5
    // has such a page, 5 gets its results and goes to the database, both are broadcast, and the
    // reply is still a refusal.
    bool all = true;
    for (const unsigned id : asked->ids) {
        bool replaced = false;
        KXJobUpdate(id, [&](KXJOB& job) {
            if (RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK)) {
                page->calcheck_chart = results->calcheck_chart;  // place and files stay the server's
                page->calcheck_results = results->calcheck_results;
                replaced = true;
            }
        });
        all = all && replaced;
        // The job is looked up again after the update, so that the database gets the page with its
        // new results. A job that wasn't changed adds no row.
        if (const auto job = replaced ? KXJobFindByJobIDReadonly(id) : nullptr) SQLDBInsertCalcheckForKXJob(*job);
    }
    CmdBroadcastJobsChanged(asked->ids);
    return all ? REPLY{} : refused();
}

REPLY startLog(REQUEST& request) { return startLogSession(request.id(), request.db.value) == 0 ? REPLY{} : refused(); }
REPLY endLog(REQUEST& request) { return endLogSession(request.id(), request.db.value) == 0 ? REPLY{} : refused(); }

}  // namespace

std::span<const COMMAND> printerCommands()
{
    // The commands with HANDLER_DECIDES reach their handlers for whoever is logged in, so those
    // two must check the rights themselves. The table is static because the returned span only
    // points to it.
    static constexpr COMMAND commands[] = {
        {KXLP_GET_PRINTER_STATUS, ITEM_READ, printerStatus},
        {KXLP_RUN_ITEM, ITEM_RULE, runItem},
        {KXLP_RUN_PRINTER_FUNCTION, ITEM_RUN, runFunction, WITH_REASONS},
        {KXLP_RUN_NOZZLE_CHECK, ITEM_RUN, runNozzleCheck, WITH_REASONS},
        {KXLP_PRINT_CALCHECK_CHART, HANDLER_DECIDES, printChart},
        {KXLP_SET_JOB_CALCHECK_RESULTS, HANDLER_DECIDES, setCalcheckResults},
        {KXLP_START_LOG_SESSION, LOGGED_IN, startLog},
        {KXLP_END_LOG_SESSION, LOGGED_IN, endLog},
    };
    return commands;
}
