/*
 * Keeps the running server in step with its stored settings and items. applySystemSettings copies
 * settings into atomics, which other threads can read without its lock, and hands others to
 * logging and imaging. The two reacting functions turn a change, given as a mask of bits or as the
 * event of one item, into calls that renew logins, wake the queue listeners or restart the inputs.
 * endStart belongs at the end of the start, since it lifts the floor under the log level.
 */
#include "programs/ovserver/reactions.h"

#include "kxlib/items/client.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/clients/client_list.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/download_extras.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/polling/polling.h"
#include "programs/ovserver/web/sqldb_calcheck.h"
#include "shared/daemon/daemon.h"

#include <algorithm>
#include <mutex>

std::atomic<bool> secure_mode_enabled = false, notification_mode_enabled = false;
std::atomic<bool> log_printed_jobs_enabled = false, calcheck_history_on_static = false, job_stats_on_static = false;
std::atomic<int> cmdport_broadcast_pacing_secs = 2;

// Set by endStart and never cleared.
static std::atomic<bool> has_started = false;

int applySystemSettings()
{
    static std::mutex applying;  // of two changes at once the later one stays
    // The settings are read under the lock too: read before it, an older copy could be published
    // after a newer one.
    const std::lock_guard one_at_a_time(applying);
    const std::optional<SYSTEMSETTINGS> stored = KXGetSystemSettings();
    if (!stored) return 0;  // all stays as it is, secure mode too
    const SYSTEMSETTINGS& settings = *stored;
    const auto on = [&](unsigned option) { return (settings.options & option) != 0; };
    // Without a stored user both modes stay off whatever the settings ask, so a first user counts
    // only once this runs again.
    const bool users = KXGetFirstDBFileId(TYPE_USERACCOUNT) > 0;
    secure_mode_enabled = users && on(SETTING_SECURE_MODE);
    notification_mode_enabled = users && !settings.mail_server.empty();
    cmdport_broadcast_pacing_secs = settings.broadcast_pacing;
    // During the start a stored level below LOG_LEVEL_SERVER is raised to it, and a higher one is
    // kept.
    LogErrorSetLoglevel(has_started ? settings.log_level : std::max<unsigned>(settings.log_level, LOG_LEVEL_SERVER));
    log_printed_jobs_enabled = on(SETTING_LOG_PRINTED_JOBS);
    calcheck_history_on_static = on(SETTING_CALCHECK_HISTORY);
    if (calcheck_history_on_static) JobCalcheckHistoryDB().open();  // it can be read before the first check
    job_stats_on_static = on(SETTING_JOB_STATS);
    setImagingSettings(settings);
    return 0;
}

int endStart()
{
    // Set before the call, or that would still raise the level, and it would stay raised until the
    // next change.
    has_started = true;
    return applySystemSettings();
}

void performServerSideBroadcastProcessing(std::uint64_t mask)
{
    // Several bits may be set. Settings come before logins, so that these are renewed under the
    // new secure mode.
    if (mask & KXLP_CHANGE_SECURITY) applySystemSettings();
    if (mask & KXLP_CHANGE_USERS) renewLogins();
    if (mask & KXLP_CHANGE_SYSTEMSETTINGS) KXJOBNotifyQueueListeners();
    if (mask & KXLP_CHANGE_NODES) threadpoolExecute([](ABORTFLAG&) { KXFetchAndUpdateSlaveList(false); });
    if (mask & KXLP_CHANGE_INPUTFILTERS) inputPoller().look();
    if (mask & KXLP_CHANGE_BOOKFILTERS) bookPoller().look();
}

static bool areSettingsOfDestination(int id)
{
    // Destinations name their settings by key, the event by id. An item that is no longer stored
    // has no key to compare.
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(id);
    if (!info) return false;
    return std::ranges::any_of(KXGetDBListNonPacket(TYPE_DESTINATION), [&](const DBASEFILEINFO& item) {
        const auto destination = KXPeekDBFile<TYPE_DESTINATION>(item.id);
        return destination && destination->settings_key == info->key;
    });
}

void reactToItem(int id, unsigned storage_class, ITEMEVENT event)
{
    // Only this line looks at the event; the reactions below follow a rename or removal just as a
    // change.
    if (event == ITEM_ADDED && storage_class == TYPE_MEDIASETUP) ensureDownloadExtrasAreInstalled(id, 0);
    if (storage_class == TYPE_PRINTER || storage_class == TYPE_DESTINATION) KXOutputsItemChanged();
    // The folder of a destination may be a hot folder, and the system settings switch the asset drop.
    if (storage_class == TYPE_PAGESETUP || storage_class == TYPE_PAGESETUPPOOL || storage_class == TYPE_DESTINATION ||
        storage_class == TYPE_SYSTEMSETTINGS || (storage_class == TYPE_USERGUI && areSettingsOfDestination(id)))
        KXRestartInputs();
    if (storage_class == TYPE_PAGESETUP)  // which may have got a printer that its jobs lacked
        KXJOBNotifyQueueListeners();
}
