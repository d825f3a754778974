/*
 * Raises the abort flag, then turns the job queues off, ends sessions, inputs and running tasks,
 * and closes client ports, job queue and database. The store goes last, because the kept history
 * is written just before its cache is flushed.
 */
#include "programs/ovserver/shutdown.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/remote.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/client_list.h"
#include "programs/ovserver/clients/cmdport.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/output/chart_print.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/status_monitor.h"
#include "programs/ovserver/polling/polling.h"
#include "programs/ovserver/queues/spool.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "programs/ovserver/web/sqldb.h"
#include "shared/daemon/daemon.h"
#include "shared/daemon/download_extras.h"
#include "shared/render/job/process.h"

void ovserver_shutdown()
{
    // Read before KXAbort touches the flag, or a failed start would look like a shutdown that was
    // asked for.
    const bool asked_for = server_shutting_down;  // else the start has failed, and its error stays the last line
    KXAbort(server_shutting_down);
    // The name is copied while the store is open, since the last message comes after KXCloseDB. An
    // empty name leaves out both messages.
    const std::string product = KXGetOEMInfo().value_or(OEMINFO()).product;
    if (!product.empty()) KXLOG(LOG_LEVEL_SERVER, "%s shutting down", product.c_str());

    if (asked_for) reportAllMissingDownloadExtras();

    for (unsigned queue = QUEUE_SPOOL; queue <= QUEUE_ASSET; ++queue)
        KXJobSetQueueState(static_cast<KXQUEUE>(queue), false);
    KXStopRemoteSessions();
    inputPoller().look();
    bookPoller().look();
    KXStopNotification();
    KXStopInputs();
    wakeBroadcasts();
    endAllTasks();

    KXCloseClientPorts();
    KXDestroyStatusMonitors();
    KXShutdownJobQueue();
    writeKeptHistory();
    KXDBFlushCache();
    KXCloseDB();
    if (!product.empty()) KXLOG(LOG_LEVEL_SERVER, "%s successfully shutdown", product.c_str());
}
