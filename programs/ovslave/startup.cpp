/*
 * Starts and stops the program that works on jobs for masters. ovslave gives runDaemon the table
 * of start steps, the housekeeping and the shutdown. The steps open an emptied store, bring up the
 * job queue and then, in KXInitialiseSlave, the service through which jobs arrive. Shutdown goes
 * the other way: it ends the jobs first, then closes the store and removes it.
 */
#include "programs/ovslave/startup.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/threads/pool.h"
#include "libs/libovserver/database.h"
#include "programs/ovslave/kept_files.h"
#include "programs/ovslave/kept_items.h"
#include "programs/ovslave/slots.h"
#include "programs/ovslave/start_job.h"
#include "shared/daemon/daemon.h"
#include "shared/daemon/discovery.h"
#include "shared/daemon/download_extras.h"
#include "shared/daemon/rpc_service.h"
#include "shared/render/job/process.h"

#include <filesystem>

namespace {

std::int64_t logKeepTime() { return 604800; }

bool has_database = false;

// The items and the job queue of masters. Both are made anew at each start.
void removeDatabase()
{
    std::error_code error;
    // A bare file name has no parent path, which would leave no directory to search.
    const std::filesystem::path base = std::filesystem::absolute(KXGetVariables()->database_path, error);
    // The dot spares neighbours: for a base named store, store.dbd goes and store2.dbd stays.
    for (const auto& entry : std::filesystem::directory_iterator(base.parent_path(), error))
        if (std::error_code ignored; entry.path().filename().string().starts_with(base.filename().string() + '.'))
            std::filesystem::remove_all(entry, ignored);
}

int openDatabase()
{
    removeDatabase();
    // Set before the store is opened, so that shutdown also clears away what a failed opening
    // left.
    has_database = true;
    return InitialiseDatabase(false, KXDB_OWNER,
                              {.added =
                                   [](int id, unsigned storage_class) {
                                       if (storage_class == TYPE_MEDIASETUP && started_from_manager)
                                           reportMissingDownloadExtras(id);
                                   },
                               .changed = {},
                               .removed = {},
                               .renamed = {}});
}

int trimLog()
{
    LogErrorTrimLogfile(logKeepTime());
    return 0;
}

int startJobQueue() { return KXInitialiseJobQueue({}); }

PRODUCTINFO nodeInfo()
{
    PRODUCTINFO info = KXGetProductInfo();
    const std::string product = KXGetOEMInfo().value_or(OEMINFO()).product;
    if (!product.empty()) info.product = product + " Cluster Node";
    info.version = exactVersion();
    info.node_name = info.host;
    info.port = clusterPort();
    // With 8 processors each limit is 4, well below the 16 slots per queue that KXInitialiseSlots
    // makes.
    info.image_limit = info.render_limit = usualJobLimit();
    return info;
}

int cancelCall(KXRPC& peer)
{
    unsigned job_id = 0, queue = 0;
    const bool read = peer.ReadULong(job_id) == 0 && peer.ReadULong(queue) == 0;
    // The answer tells only that the call was read, not whether a job was found: cancelling comes
    // after it.
    peer.WriteRPC(read ? RPC_OK : RPC_ERROR);
    return read && cancelJob(static_cast<KXQUEUE>(queue), job_id, peer.peer().address) ? 0 : -1;
}

int KXInitialiseSlave()
{
    dropAllKeptFiles();
    // Slots and job reports come before the service, since a master may send a job as soon as that
    // runs.
    KXInitialiseSlots();
    KXInitialiseJobReports();
    const RPCPROCEDURES procedures{
        {SLAVEPROC_START_JOB, [](KXRPC& peer, const ABORTFLAG&) { return processStartJob(peer); }},
        {SLAVEPROC_CANCEL_JOB, [](KXRPC& peer, const ABORTFLAG&) { return cancelCall(peer); }},
        {SLAVEPROC_GET_WORK,
         [](KXRPC& peer, const ABORTFLAG&) {
             peer.WriteRPC(RPC_OK);
             return peer.WriteULong(workOnJobs());
         }},
        {SLAVEPROC_JOB_DONE,
         [](KXRPC& peer, const ABORTFLAG&) {
             peer.WriteRPC(RPC_OK);
             return -1;
         }},
    };
    const auto failed = [](const char* what) {
        KXLOG(LOG_LEVEL_ERROR, "Could not launch %s", what);
        return -1;
    };
    if (startRPCService(procedures)) return failed("SlaveRPCThread");
    // Comes after the service, so that masters who hear of this node can reach it.
    if (!threadpoolExecute([](ABORTFLAG& abort) { BroadcastThread(clusterPort(), abort, nodeInfo); }))
        return failed("BroadcastThread");
    return 0;
}

constexpr bool not_in_safe_mode = false;
// openDatabase deletes files by the configured name, so it must stay behind the steps that read
// the configuration and enter the installation. KXInitialiseSlave comes after the store and the
// job queue, because a job that arrives right away is put into that queue.
constexpr STARTSTEP steps[] = {
    {0, "Initialisation started", tellSafeMode},
    {1, nullptr, readConfiguration, "cannot start without the configuration"},
    {-1, nullptr, enterInstallation},
    {-1, nullptr, writeProcessId},
    {-1, nullptr, awaitWorkDirectories},
    {-1, nullptr, openDatabase},
    {2, "Trimming log file", trimLog},
    {-1, nullptr, KXInitialiseGetServerID, "cannot initialise server id"},
    {-1, nullptr, measureSpeed},
    {4, "Initialising CMS engine"},
    {4, "Getting list of available printer drivers", KXInitialisePrinters},
    {5, "Getting list of available input drivers", KXInitialiseInputFilters},
    {7, "Getting list of available rendering effect drivers", KXInitialiseRenderEffects},
    {8, "Verifying database integrity", startJobQueue},
    {9, "Initialising rendering engine"},  // each job brings its settings
    {-1, nullptr, KXInitialiseSlave, "cannot serve masters", not_in_safe_mode},
    {-1, nullptr, outputSpeed},
    {10, "Initialisation complete"},
};

// What no job of a master has used for so long goes.
void dropKept(std::chrono::seconds unused_for)
{
    dropKeptItems(unused_for);
    dropKeptFiles(unused_for);
}

void housekeeping() { dropKept(std::chrono::minutes(10)); }

void ovslave_shutdown()
{
    // Must come before cancelAllJobs: NODEJOB::run checks this flag ahead of the slot's own. The
    // other way round, a job could end in between and tell its master that the user had cancelled
    // it.
    KXAbort(server_shutting_down);
    reportAllMissingDownloadExtras();
    cancelAllJobs();
    waitForJobs(std::chrono::seconds(10));  // they tell their masters that they are still to be done
    endAllTasks();
    dropKept(std::chrono::seconds(0));
    // The queue goes before the store, and the store is closed before removeDatabase deletes its
    // files.
    KXShutdownJobQueue();
    KXDBFlushCache();
    KXCloseDB();
    if (has_database) removeDatabase();  // else a start may have ended while the names were still the server's
    KXLOG(LOG_LEVEL_SERVER, "Kelvaro Orvane slave successfully shutdown");
}

}  // namespace

int ovslave(int argc, char** argv)
{
    return runDaemon({"ovslave", KXROLE_SLAVE, steps, logKeepTime, housekeeping, ovslave_shutdown}, argc, argv);
}
