#include "programs/servercontrol/startup.h"

#include "kxapp/files.h"
#include "kxapp/launch.h"
#include "kxapp/owner.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "kxwidgets/widgets.h"
#include "libs/libovserver/database.h"
#include "libs/libovserver/server_lock.h"
#include "libs/libovserver/unfinished_restore.h"
#include "ovclient/ovclient.h"
#include "programs/servercontrol/backup.h"
#include "programs/servercontrol/log_dialogs.h"
#include "programs/servercontrol/open_documents.h"
#include "programs/servercontrol/product.h"
#include "programs/servercontrol/server_control.h"

#include <QDir>
#include <QSocketNotifier>
#include <QTextCodec>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <optional>
#include <sys/eventfd.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace manager {

namespace {

enum EXITCODE { ENDED = 0, NO_INSTALLATION = 10, NO_DATA = 12 };
constexpr std::int64_t log_keep_seconds = 7 * 24 * 60 * 60;

int quit_asked = -1;  // a descriptor that a signal makes readable

void orvane_shutdown(int)
{
    const int error = errno;
    ::eventfd_write(quit_asked, 1);
    errno = error;
}

void handleSignals(void (*handler)(int))
{
    for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, handler);
    // "nohup" ignores it, so that the program outlives its terminal.
    if (std::signal(SIGHUP, SIG_IGN) != SIG_IGN) std::signal(SIGHUP, handler);
}

// Only a message to the user is left. It holds up neither a later start nor a signal.
void beginLastMessage(OpenDocumentsService& later_starts)
{
    later_starts.close();
    handleSignals(SIG_DFL);
}

// The program lies in "bin", or three levels down in an application's own directory. Empty: it has no installation.
fs::path findInstallation()
{
    std::error_code error;
    const fs::path directory = fs::read_symlink("/proc/self/exe", error).parent_path();
    for (const char* up : {"..", "../../.."})
        if (fs::exists(directory / up / "bin", error)) return fs::canonical(directory / up, error);
    return {};
}

// The paths are made absolute, so call it before the working directory changes.
QStringList filesNamed(int argc, char** argv)
{
    QStringList files;
    std::error_code error;
    for (int i = 1; i < argc; ++i)
        if (argv[i][0] != '-' && fs::exists(argv[i], error))
            files << QString::fromStdString(fs::absolute(argv[i], error));
    return files;
}

void findQtPlugins()
{
    const std::string plugins = KXDir::findProgramLibResourceDirectory("qt-plugins/plugins");
    if (plugins.empty()) {
        std::fputs("Could not determine the location of qt-plugins directory\n", stderr);
        return;
    }
    QCoreApplication::setLibraryPaths({QString::fromStdString(plugins)});
    qputenv("QT_BEARER_POLL_TIMEOUT", "-1");
}

// Reads the configuration and opens the item store. Null, or what to tell the user.
// `troubles` gets what the store logged on the way: the user must know when older data have come back.
const char* openServerData(QStringList& troubles)
{
    const QString configuration = QDir::current().filePath("etc/kx.conf");
    if (!QFile::exists(configuration) && KXCreateDefaultConfigFile(configuration.toStdString()) != 0)
        return "Could not create default configuration file.\nEither the installation is damaged\n"
               "or I do not have permission to write to disk";
    KXReadConfiguration(configuration.toStdString());
    const LOGGEDTEXTS logged(LOG_LEVEL_WARNING);
    const int opened = recoverAndOpenItemStore();
    troubles = logged.texts();
    if (opened != 0 && isRestoreUnfinished())
        return "Could not initialise the database.\nA restore is under way, or one broke off and cannot be undone";
    if (opened != 0) return "Could not initialise the database.\nMaybe I do not have permission to write to disk";
    return nullptr;
}

// Returns the backup that is to be restored, if any. The server has ended by then.
QString runWindow(KXApplication& application, OpenDocumentsService& later_starts, const QStringList& files,
                  const QStringList& troubles)
{
    ServerControl window;
    window.show();
    if (!troubles.isEmpty()) window.tell(QMessageBox::Warning, "ServerControl", troubles.join('\n'));
    const auto open = [&](const QStringList& handed) {
        window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
        window.show();  // the user may have closed it while another window was open
        window.raise();
        window.activateWindow();
        window.processFiles(handed);
    };
    QObject::connect(
        &application, &KXApplication::fileOpen, &window, [&](const QString& file) { open({file}); },
        Qt::QueuedConnection);
    QSocketNotifier signalled(quit_asked, QSocketNotifier::Read);
    QObject::connect(&signalled, &QSocketNotifier::activated, &window, [&] {
        signalled.setEnabled(false);
        window.quitWithoutAsking();
    });
    QTimer::singleShot(0, &window, [&] { window.processFiles(files, [&] { window.startOnLaunch(); }); });
    later_starts.serve(&window, open);
    application.exec();
    window.shutdown();
    return window.pendingRestore();
}

}  // namespace

int servercontrol(int argc, char** argv)
{
    const fs::path installation = findInstallation();
    if (installation.empty()) {
        std::puts("Failed to find installation directory");
        return NO_INSTALLATION;
    }
    appendToDYLDSearchPath((installation / "local/lib").c_str(), argv);
    const QStringList files = filesNamed(argc, argv);
    if (::chdir(installation.c_str()) != 0) {
        std::printf("Failed to change to installation directory %s\n", installation.c_str());
        return NO_INSTALLATION;
    }
    ::umask(2);
    quit_asked = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    handleSignals(orvane_shutdown);
    KXStartLibrary(KXROLE_MANAGER);
    findQtPlugins();
    KXApplication::setupHighDPIMode();
    KXApplication application(argc, argv);
    KXApplication::setupKelvaroDefaults(&application, OVGlobals::kxclientFont());
    // Not earlier: only the user who starts the manager may open windows on his screen.
    if (const std::string refusal = becomeOwner(); !refusal.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "%s", refusal.c_str());
        handleSignals(SIG_DFL);
        QMessageBox::critical(nullptr, "ServerControl", QString::fromStdString(refusal));
        return NO_DATA;
    }
    LogErrorLogtofile("orvane.log");
    createEssentialServerDirectories();
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    KXCodecStartup();
    application.setWindowIcon(QIcon(":/servercontrol/orvane.svg"));
    std::optional<OpenDocumentsService> service;
    for (int attempt = 0; attempt < 2 && !(service && service->isListening()); ++attempt) {
        if (handToRunningManager(files)) return ENDED;
        service.emplace();  // it doesn't listen where another start has just been first
    }
    OpenDocumentsService& later_starts = *service;
    LogErrorTrimLogfile(log_keep_seconds);  // not earlier: it replaces the file that a running manager writes to

    QStringList troubles;
    if (const char* complaint = openServerData(troubles)) {
        beginLastMessage(later_starts);
        QMessageBox::critical(nullptr, "ServerControl", ServerControl::tr(complaint));
        return NO_DATA;
    }
    application.setApplicationName(productName());
    application.setApplicationDisplayName(productName());
    const QString backup = runWindow(application, later_starts, files, troubles);
    threadpoolAbort();
    while (!threadpoolWait(std::chrono::seconds(1))) {}
    if (!backup.isEmpty()) {
        const RESTOREREPORT report = restore(backup, later_starts);
        beginLastMessage(later_starts);
        report.show();
    }
    KXCloseDB();
    KXStopLibrary();
    return ENDED;
}

}  // namespace manager
