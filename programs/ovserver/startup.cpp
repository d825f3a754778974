/*
 * Describes the server's start as a table of steps and hands it to runDaemon, together with the
 * functions for log keeping, disk upkeep and shutdown. The configuration is read first, then the
 * database is opened and checked, and after it come the settings, the plug-ins, the job queue and
 * at last the inputs, outputs and clients that rely on them. Steps return 0 or -1. Safe mode keeps
 * the backup and the database check out of openDatabase, and its own flag in the table marks
 * further steps. The Qt application made on the way lives until shutDown.
 */
#include "programs/ovserver/startup.h"

#include "kxapp/files.h"
#include "kxlib/files/content.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/random.h"
#include "libs/libovserver/database.h"
#include "libs/libovserver/server_lock.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/clients/cmdport.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/inputs/ipp.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/output/chart_print.h"
#include "programs/ovserver/output/output.h"
#include "programs/ovserver/output/render_again.h"
#include "programs/ovserver/polling/polling.h"
#include "programs/ovserver/queues/queues.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "programs/ovserver/shutdown.h"
#include "programs/ovserver/upkeep/database_check.h"
#include "programs/ovserver/upkeep/upgrades.h"
#include "programs/ovserver/web/httpd.h"
#include "programs/ovserver/web/sqldb.h"
#include "shared/daemon/daemon.h"
#include "shared/render/job/process.h"

#include <QGuiApplication>
#include <QLocale>
#include <ctime>
#include <filesystem>
#include <memory>

namespace {

std::unique_ptr<QGuiApplication> app;

// Reads the settings anew at each call, so a changed value counts from the next call on.
// Unreadable settings, zero and negative values give 604800, while a stored 3600 stays 3600.
std::int64_t logKeepTime()
{
    const std::int64_t set = KXGetSystemSettings().value_or(SYSTEMSETTINGS()).log_keep_time;
    return set > 0 ? set : 604800;
}

void logFromQt(QtMsgType type, const QMessageLogContext&, const QString& text)
{
    // Qt's warnings go to the detail level along with its debug and info messages. The text is an
    // argument to "%s", so a percent sign in it isn't taken for a format.
    KXLOG(type == QtCriticalMsg || type == QtFatalMsg ? LOG_LEVEL_ERROR : LOG_LEVEL_DETAIL, "%s",
          text.toUtf8().constData());
}

// The handler is installed first, so that messages from the making of the application reach the
// log as well. A missing plug-in directory is reported but doesn't end this step, which returns 0
// either way.
int startQt()
{
    qInstallMessageHandler(logFromQt);
    // QGuiApplication keeps references to argc and argv for as long as it lives, so they are
    // static and outlast this call.
    static int argc = 1;
    static char name[] = "ovserver";
    static char* argv[] = {name, nullptr};
    const std::string plugins = KXDir::findProgramLibResourceDirectory("qt-plugins/plugins");
    if (plugins.empty()) {
        std::fprintf(stderr, "Could not determine the location of qt-plugins directory\n");
    } else {
        QCoreApplication::setLibraryPaths({QString::fromStdString(plugins)});
        qputenv("QT_BEARER_POLL_TIMEOUT", "-1");
    }
    qputenv("QT_QPA_PLATFORM", "offscreen");  // a daemon has no display, whatever its user has chosen for his programs
    app = std::make_unique<QGuiApplication>(argc, argv);
    QLocale::setDefault(QLocale::system());
    KXCodecStartup();
    return 0;
}

// An old key is removed in both modes, so one from an earlier safe start doesn't outlive the next
// normal one. A new key is written in safe mode alone. A file that isn't there is no error here.
int makeOwnersKey()
{
    std::error_code error;
    std::filesystem::remove(owners_key_file, error);
    if (safemode) KXReplaceFile(owners_key_file, KX_UUIDgen());
    return 0;
}

int openDatabase()
{
    // The backup is switched on before the database opens, and it checks itself before
    // database_fsck restores from it. In safe mode the work ends once the database is open, so
    // nothing is checked, restored or trimmed.
    if (!safemode) backupfs_setEnabled(true);
    if (InitialiseDatabase(false, KXDB_OWNER,
                           {CmdBroadcastDBItemAdded, CmdBroadcastDBItemChanged, CmdBroadcastDBItemRemoved,
                            CmdBroadcastDBItemRenamed}) != 0)
        return -1;
    if (safemode) return 0;
    backupfs_fsck();
    std::error_code error;
    std::filesystem::remove_all("lib/icc/_slave_icc_dir_", error);  // a killed node has left its masters' profiles
    backupfs_backupICCProfiles();
    backupfs_setTrimEnabled(true);
    backupfs_trim();
    // The check looks at this flag between items, so a shutdown during a long start needn't wait
    // for the whole database.
    database_fsck(server_shutting_down);
    return 0;
}

int checkDistribution()
{
    const OEMINFO info = KXGetOEMInfo().value_or(OEMINFO());
    if (!info.maker.empty() && !info.product.empty() && !info.product_key.empty() && !info.product_line.empty())
        return 0;
    KXLOG(LOG_LEVEL_ERROR, "Software distribution is damaged Please contact your software supplier for help");
    return -1;
}

// Readers rely on names, so empty ones are filled in the store.
void fillDefaultProfiles()
{
    std::optional<SYSTEMSETTINGS> settings = KXGetSystemSettings();
    if (!settings) return;
    const SERVERVARIABLES& variables = *KXGetVariables();
    const SYSTEMSETTINGS before = *settings;
    // Fills a name that is empty and leaves a chosen one alone. With a monitor_profile variable of
    // "a.icc", empty RGB and monitor profiles both become "monitors/a.icc".
    const auto fill = [](ICCFILE& name, const std::string& filled) {
        if (name.empty()) name = filled;
    };
    fill(settings->rgb_profile, "monitors/" + variables.monitor_profile);
    fill(settings->monitor_profile, "monitors/" + variables.monitor_profile);
    fill(settings->match_profile, "match/" + variables.match_profile);
    fill(settings->printer_profile, "printers/" + variables.printer_profile);
    // Settings that needed no filling aren't written again.
    if (!(*settings == before)) KXPutSystemSettings(*settings);
}

int applySettings()
{
    fillDefaultProfiles();
    for (const unsigned one_item_class : {TYPE_USERACCOUNT, TYPE_USERGROUP, TYPE_HOSTTOUSER}) {
        // The first item in the list is kept and the others are deleted: of three, those at 1 and
        // 2 go. An empty list leaves the loop at once.
        const std::vector<DBASEFILEINFO> items = KXGetDBListNonPacket(one_item_class);
        for (std::size_t i = 1; i < items.size(); ++i) KXDeleteDBFile(items[i].id);
    }
    return applySystemSettings();
}

int trimLog()
{
    LogErrorTrimLogfile(logKeepTime());
    return 0;
}

int KXInitialiseBookfilters()
{
    bookfilters.directory = "lib/bookfilters";
    bookfilters.infos = KXGetBookfilterList(bookfilters.directory);
    return 0;
}

int KXInitialiseDestinations()
{
    kxdestinations.directory = KXGetVariables()->destination_dir;
    kxdestinations.infos = KXGetDestinationList(kxdestinations.directory);
    return 0;
}

// Tells about jobs whose last log entry falls between the two clock readings, both included. With
// a start of 1000 and an end of 1003, an entry of 1002 is reported. One of 990 is an old failure,
// and one of 5000 was logged before the clock was put back. Jobs without a log are passed over.
int startJobQueue()
{
    const std::int64_t start = std::time(nullptr);
    if (KXInitialiseJobQueue({CmdBroadcastQueueChanged, CmdBroadcastKXJobChanged, CmdBroadcastJobsChanged}) != 0)
        return -1;
    const std::int64_t end = std::time(nullptr);  // the clock may have been put back since older ones failed
    // Half a document, and what may have ended the server, has failed only now.
    for (const auto& job : KXJobGetFailedJobs())
        if (!job->log.empty() && start <= job->log.back().time && job->log.back().time <= end) notifyJobFailed(*job);
    removeInterruptedCharts();
    makeLostPagesAgain();
    KXJobMakeRoom(static_cast<std::uint64_t>(KXDiskReserve(KXGetVariables()->spool_dir)));
    return 0;
}

// Room is made before the kept history is written. The start makes room too, but there with the
// reserve worked out for the spool directory.
void lookAfterDisk()
{
    KXJobMakeRoom();
    writeKeptHistory();
}

void shutDown()
{
    // The application goes after the server's own shutdown, so that whatever still runs there
    // finds Qt alive.
    ovserver_shutdown();
    app.reset();  // while Qt's own globals are still there
}

constexpr bool not_in_safe_mode = false;
// The order matters: applySettings needs the variables and the open database, and startJobQueue
// comes before the scheduler and the outputs. Steps without a text of their own carry -1 and a
// null text. An entry without a function has a text alone. A step that can fail should name its
// error here, as awaitWorkDirectories and others without one give no message in this table.
constexpr STARTSTEP steps[] = {
    {0, "Initialisation started", tellSafeMode},
    {1, nullptr, readConfiguration, "cannot start without the configuration"},
    {-1, nullptr, enterInstallation, "cannot change to installation directory"},
    {-1, nullptr, writeProcessId, "error writing to lock file"},
    {-1, nullptr, awaitWorkDirectories},
    {-1, nullptr, makeOwnersKey},
    {-1, nullptr, startQt},
    {-1, nullptr, openDatabase, "error initialising database"},
    {-1, nullptr, checkDistribution, "software distribution is damaged"},
    {-1, nullptr, applySettings},
    {2, "Trimming log file", trimLog},
    {-1, nullptr, KXInitialiseGetServerID, "cannot initialise server id"},
    {-1, nullptr, measureSpeed},
    {4, "Initialising CMS engine"},  // its tables are made on first use
    {4, "Getting list of available printer drivers", KXInitialisePrinters, "cannot initialise printer plugins"},
    {5, "Getting list of available input drivers", KXInitialiseInputFilters, "cannot initialise input plugins"},
    {5, "Getting list of available book drivers", KXInitialiseBookfilters},
    {6, "Getting list of available destination drivers", KXInitialiseDestinations,
     "cannot initialise destination plugins"},
    {7, "Getting list of available rendering effect drivers", KXInitialiseRenderEffects,
     "cannot initialise rendering plugins"},
    {-1, nullptr, KXPerformAnyPostInstallStuff, "post installation scripts failed", not_in_safe_mode},
    {8, "Verifying database integrity", startJobQueue, "cannot initialise job queue"},
    {-1, nullptr, KXInitialiseCmdPorts, "cannot initialise client protocol"},
    {-1, nullptr, KXInitialiseNotification, "cannot initialise client notifications"},
    {9, "Initialising rendering engine", applySystemSettings},  // upgrades may have changed them
    {9, "Initialising job scheduler", KXInitialiseJobScheduler, "cannot initialise job scheduler"},
    {-1, nullptr, KXStartCluster, "cannot initialise job scheduler"},
    {9, "Initialising print server", KXInitialiseIPPPorts, "cannot initialise print server", not_in_safe_mode},
    {9, "Initialising SQL subsystem", nullptr, nullptr, not_in_safe_mode},  // a history is opened by who uses it
    {9, "Initialising web server", KXInitialiseHttpdPorts, "cannot initialise web server", not_in_safe_mode},
    {9, "Starting inputs", KXStartQueueManagers, "cannot initialise inputs", not_in_safe_mode},
    {-1, nullptr, KXStartInputs, "cannot initialise inputs", not_in_safe_mode},
    {-1, nullptr, KXStartPolling, "cannot initialise inputs", not_in_safe_mode},
    {9, "Starting outputs", KXInitialiseOutputs, "cannot initialise outputs", not_in_safe_mode},
    {-1, nullptr, KXServeClients, "cannot initialise client protocol"},
    {-1, nullptr, outputSpeed},
    {10, "Initialisation complete", endStart},
};

}  // namespace

int ovserver(int argc, char** argv)
{
    // logKeepTime is handed over as a function, not as a number, because the settings can't be
    // read until openDatabase has run.
    return runDaemon({"ovserver", KXROLE_SERVER, steps, logKeepTime, lookAfterDisk, shutDown}, argc, argv);
}
