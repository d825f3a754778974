/*
 * Supplies input filters as a kind of source for POLLER: one function lists those to be polled,
 * another carries out a single poll and reads the settings and the filter afresh for it. Also
 * starts both pollers and drops the locks of a connection that has ended.
 */
#include "programs/ovserver/polling/polling.h"

#include "kxlib/log/log.h"
#include "kxlib/net/remote.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/inputs/inputs.h"

namespace {

std::vector<POLLEDSOURCE> polledInputs()
{
    std::vector<POLLEDSOURCE> sources;
    for (const DBASEFILEINFO& info : KXGetDBListNonPacket(TYPE_INPUTFILTER)) {
        const auto filter = KXPeekDBFile<TYPE_INPUTFILTER>(info.id);
        if (!filter) KXLOG(LOG_LEVEL_ERROR, "Unable to get RIP config for %s", info.name.c_str());
        else if (filter->flags & INPUTFILTER_POLLED && !filter->plugin_file_name.empty())
            sources.push_back({info.id, info.name, filter->last_poll, pollInterval(filter->poll_interval),
                               (filter->flags & INPUTFILTER_EXTRA_POLLS) != 0});
    }
    return sources;
}

void pollInput(int id, unsigned flags)
{
    const std::optional<SYSTEMSETTINGS> settings = KXGetSystemSettings();
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(id);
    if (!settings) return KXLOG(LOG_LEVEL_ERROR, "Failed To open System Config File");
    if (!info) return KXLOG(LOG_LEVEL_ERROR, "Could Not Find inputFilter With ID: %d", id);
    std::optional<INPUTFILTER> filter = KXGetDBFileUsingId<TYPE_INPUTFILTER>(id);
    if (!filter) return KXLOG(LOG_LEVEL_ERROR, "Unable to get RIP config for %s aborting poll", info->name.c_str());
    // The filter may have been switched off or polled while the request waited: an automatic one
    // that finds the last poll 20 seconds old at an interval of 60 ends here, a manual one goes
    // on.
    if (!(filter->flags & INPUTFILTER_POLLED) || filter->plugin_file_name.empty() ||
        !isPollDue(filter->last_poll, filter->poll_interval, flags))
        return;
    unsigned options = flags | (filter->flags & INPUTFILTER_FULL_POLL ? unsigned(POLL_FULL) : 0u);
    KXPollInputFilter(*settings, *info, *filter, options);
    if (!(options & POLL_UNCHANGED)) CmdBroadcastChange(KXLP_CHANGE_POLLED_JOBS);
}

}  // namespace

// It lives as long as the process: a task may still tell it of its end.
POLLER& inputPoller()
{
    // false lets different inputs be polled side by side; one input still has a single poll at a
    // time.
    static POLLER* const poller = new POLLER({"rip", "RIP", false, polledInputs, pollInput});
    return *poller;
}

int KXStartPolling() { return inputPoller().start() == 0 && bookPoller().start() == 0 ? 0 : -1; }

void releasePollingLocks(int connection)
{
    bookPoller().unlock(connection);
    // unlock() is true only if it released a lock, so the end of a connection that held none
    // doesn't call KXInputsReleased().
    if (inputPoller().unlock(connection)) KXInputsReleased();
}
