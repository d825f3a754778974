// What the main window asks and tells about backups and restores.
#include "kxlib/log/log.h"
#include "kxwidgets/widgets.h"
#include "libs/libovserver/server_lock.h"
#include "ovclient/ovclient.h"
#include "programs/servercontrol/backup.h"
#include "programs/servercontrol/product.h"
#include "programs/servercontrol/server_control.h"

#include <QDateTime>
#include <QDir>
#include <QScopeGuard>
#include <cstdio>
#include <future>

namespace manager {

namespace {

// Besides naming new files, this is how processFiles tells a backup from other documents and how
// askForBackupFile decides whether the last file can be proposed again.
constexpr const char* backup_suffix = ".kxb";

// True: the user has answered Yes.
bool showBox(QWidget* parent, QMessageBox::Icon icon, const QString& title, const QString& text, const QString& details,
             QMessageBox::StandardButtons buttons = QMessageBox::Ok)
{
    QMessageBox box(icon, title, text, buttons, parent);
    box.setInformativeText(details);
    // Enter then never confirms by accident that the server is stopped or its data erased.
    if (buttons & QMessageBox::No) box.setDefaultButton(QMessageBox::No);
    // A box with the OK button alone gives false, so its callers ignore the result.
    return box.exec() == QMessageBox::Yes;
}

void showForeignServer(QWidget* parent, const QString& title)
{
    showBox(parent, QMessageBox::Warning, title, "<p>" + ServerPanel::foreignServerText(), {});
}

// A paragraph each; texts that are empty get none.
QString paragraphs(const QStringList& texts)
{
    QString html;
    // Each text is escaped before its line breaks become tags; the other way round the user would
    // read the tags themselves.
    for (const QString& text : texts)
        if (!text.isEmpty()) html += "<p>" + text.toHtmlEscaped().replace('\n', "<br>");
    return html;
}

QString stoppedServerText()
{
    return ServerControl::tr("The server is stopped. Choose \"Start server\" to start it again");
}

QString sentenceAboutProduct(const QString& start, const QString& end)
{
    // One call fills all the places in a single pass, so a percent sign in the product's name is
    // not taken for a place.
    return QString("%1, %2 %3 %4 %5").arg(start, productName(), ServerControl::tr("version"), product_version, end);
}

// Runs on the worker thread that restore() starts. It therefore touches no widget and returns its
// result as data, which RESTOREREPORT::show() turns into a box later.
RESTOREREPORT restoreUnseen(const QString& file)
{
    // Standard error gets messages of every level, whereas the report quotes only the errors that
    // LOGGEDTEXTS collects.
    const int listener = LogErrorAddClient([](const LOGMESSAGE& message) {
        std::fprintf(stderr, "%s, %s: %s\n", message.module.c_str(), message.routine.c_str(), message.text.c_str());
    });
    // It collects for the thread that creates it, so it has to be created here and not in
    // restore().
    const LOGGEDTEXTS errors;
    const RESTORERESULT result = restoreBackup(file.toStdString());
    LogErrorRemoveClient(listener);

    const QString stopped = ServerControl::tr("The server is stopped. Start this program again to start it");
    const auto failed = [&](const char* details, const QString& what_next) -> RESTOREREPORT {
        return {QMessageBox::Critical, ServerControl::tr("Restore failed"),
                paragraphs({ServerControl::tr(details), errors.texts().join('\n'), what_next})};
    };
    switch (result) {
    case RESTORERESULT::RESTORED:
        return {QMessageBox::Information, ServerControl::tr("Restore finished"),
                paragraphs({ServerControl::tr("Server Restore was successful"), stopped})};
    case RESTORERESULT::FAILED:
        return failed("Server Restore has failed and the server has been reverted to its last state", stopped);
    case RESTORERESULT::NO_SNAPSHOT: return failed("Could not create a server snapshot", stopped);
    case RESTORERESULT::NOT_REVERTED:
        return failed("The previous files are in the directory \"snapshot\"",
                      ServerControl::tr("Start this program again to put them back"));
    case RESTORERESULT::SERVER_RUNS: break;
    }
    return {QMessageBox::Warning, "<p>" + ServerPanel::foreignServerText(), {}};
}

}  // namespace

// Tells the user if the server that runs belongs to another program.
bool ServerControl::canStopServer(const QString& title)
{
    // A server of our own can be stopped, and with none at all there is nothing to stop. Only a
    // running server that is not server_ stands in the way.
    if (server_.isRunning() || !isServerRunning()) return true;
    showForeignServer(this, title);
    return false;
}

// Tells the user if neither a backup nor a restore can be made now.
bool ServerControl::mayBackUpOrRestore(const QString& title)
{
    if (!canStopServer(title)) return false;
    if (!backupCoversItemStore()) {
        showBox(this, QMessageBox::Warning, title, tr("The item database is not in its usual place"),
                tr("Backup and restore work with lib/defaultkx only, but item_database or installation_root in "
                   "etc/kx.conf names another place. Stop the server and copy its files yourself."));
        return false;
    }
    return true;
}

// False: the user wants the server to go on.
bool ServerControl::stopServerFor(const QString& title, const QString& purpose, const QString& question)
{
    // The question is left out when our server is not running, but stopAndWait() is called all the
    // same: the callers also count a start that is due soon as something they stop.
    if (server_.isRunning() &&
        !showBox(this, QMessageBox::Information, title, sentenceAboutProduct(purpose, tr("will be stopped")), question,
                 QMessageBox::Yes | QMessageBox::No))
        return false;
    server_.stopAndWait();
    return true;
}

QString ServerControl::askForBackupFile()
{
    // The last file may come from a restore, which accepts other suffixes. Such a file is not
    // proposed, so that a backup does not replace it.
    if (!last_backup_.endsWith(backup_suffix)) last_backup_.clear();
    // Only the host's own name is used: press1.example.com gives press1. Without a name the time
    // in hexadecimal stands in, as 6553f100 for 1700000000 seconds.
    QString machine = machineName().section('.', 0, 0);
    if (machine.isEmpty()) machine = QString::number(QDateTime::currentSecsSinceEpoch(), 16);
    // The installation is no place for it, although it is the working directory.
    const QString proposal =
        last_backup_.isEmpty() ? QDir::home().filePath(QString("%1_%2.kxb").arg(productName(), machine)) : last_backup_;
    return KXFileDialog::getSaveFileName(this, tr("Backup Server"), proposal,
                                         tr("Backup (*.kxb);;%1 (*)").arg(tr("All Files")), backup_suffix);
}

void ServerControl::backupServer()
{
    const QString title = tr("Backup Server");
    // This has to be asked before stopServerFor(), because afterwards the answer would be no. It
    // decides whether a cancel must tell the user that the server is now stopped.
    const bool stops_server = server_.isRunning() || server_.startsSoon();
    if (!mayBackUpOrRestore(title)) return;
    if (!stopServerFor(title, tr("In order to perform a server backup"), tr("Do you still wish to run the backup?")))
        return;
    const auto tellOfCancel = [&] {
        if (stops_server) showBox(this, QMessageBox::Information, title, tr("No backup was made"), stoppedServerText());
    };
    const QString file = askForBackupFile();
    if (file.isEmpty()) return tellOfCancel();

    // The steps run from 0 to 10 and the maximum is 11. The compression, step 10, thus stays below
    // the maximum, at which a QProgressDialog resets and hides itself.
    QProgressDialog progress({}, tr("Cancel"), 0, compression_step + 1, this);
    progress.setWindowTitle(windowTitle());
    progress.setWindowModality(Qt::WindowModal);
    progress.setMinimumDuration(0);
    progress.setMinimumWidth(450);
    // Events are handled while the progress is updated, and writeBackup() holds the installation's
    // lock itself. A look for other servers could take that lock for a foreign one. The timer
    // stays silent until this method returns, result boxes included.
    const QSignalBlocker no_look_for_other_servers(&uptime_timer_);
    const LOGGEDTEXTS errors;
    const BACKUPRESULT result = writeBackup(file.toStdString(), [&](int step, const std::string& item) {
        progress.setLabelText(step == compression_step ? tr("Compressing backup")
                                                       : tr("Archiving") + ' ' + QString::fromStdString(item));
        // Anything but 0 makes the callback return false, and writeBackup() then ends with
        // CANCELLED.
        return GUIUtil::updateProgressDialog(&progress, step) == 0;
    });
    // Closes the progress window before a result box opens. The result is already fixed, so this
    // does not count as a cancel by the user.
    progress.cancel();
    switch (result) {
    case BACKUPRESULT::WRITTEN:
        last_backup_ = file;
        // A backup can be complete although errors were logged on the way; the box then warns and
        // quotes them.
        showBox(this, errors.texts().isEmpty() ? QMessageBox::Information : QMessageBox::Warning, title,
                tr("Backup finished"),
                paragraphs({tr("Server Backup was successful"), errors.texts().join('\n'), stoppedServerText()}));
        break;
    case BACKUPRESULT::FAILED:
        showBox(this, QMessageBox::Critical, title, tr("Backup failed"),
                paragraphs({tr("Server Backup has failed"), errors.texts().join('\n'), stoppedServerText()}));
        break;
    // Possible in spite of the check above: another program can start a server while the user is
    // still choosing the file.
    case BACKUPRESULT::SERVER_RUNS: showForeignServer(this, title); break;
    case BACKUPRESULT::CANCELLED: tellOfCancel(); break;
    }
}

bool ServerControl::restoreServerConfirmation()
{
    const QString title = tr("Restore Server");
    const QString question = tr("Do you still wish to restore the server from a backup?");
    const QString warning = sentenceAboutProduct(tr("Restoring"), tr("from a backup will erase all existing data"));
    // The order matters: the server is stopped only after the user has accepted the loss of the
    // data, so a No to that warning leaves it running.
    return mayBackUpOrRestore(title) &&
           showBox(this, QMessageBox::Warning, title, warning, question, QMessageBox::Yes | QMessageBox::No) &&
           stopServerFor(title, tr("In order to restore the server from a backup"), question);
}

// Nothing is restored here. The chosen file is kept in pending_restore_ and the program's window
// is made to quit.
void ServerControl::restoreServer()
{
    const bool stops_server = server_.isRunning() || server_.startsSoon();
    if (!restoreServerConfirmation()) return;
    const QString file =
        KXFileDialog::getOpenFileName(this, tr("Restore Server"), last_backup_,
                                      tr("Backup (*.kxb);;Other backup (*.backup);;%1 (*)").arg(tr("All Files")));
    // The server has been stopped by now, so leaving the file dialog without a choice needs a word
    // about it, as in backupServer().
    if (file.isEmpty()) {
        if (stops_server)
            showBox(this, QMessageBox::Information, tr("Restore Server"), tr("Nothing was restored"),
                    stoppedServerText());
        return;
    }
    last_backup_ = pending_restore_ = file;
    quitWithoutAsking();
}

// Offers to restore when exactly one backup is among the files. With none or several, or when the
// user declines, `otherwise` handles the request instead.
void ServerControl::processFiles(const QStringList& files, const std::function<void()>& otherwise)
{
    QStringList backups;
    for (const QString& file : files)
        if (file.endsWith(backup_suffix)) backups << file;
    if (backups.size() != 1) return otherwise();
    const QString& backup = backups.front();
    if (backup == offered_backup_) return;  // somebody has opened it twice
    // A backup under way, or its questions, must come to an end first.
    if (QApplication::activeModalWidget() || !offered_backup_.isEmpty()) {
        // Tries again every second until no dialog is open. The lambda holds copies, since the
        // caller's list is gone by then, and the timer drops the call if the window is destroyed
        // first.
        QTimer::singleShot(std::chrono::seconds(1), this, [=, this] { processFiles(backups, otherwise); });
        return;
    }
    // The boxes run an event loop, so this method can be entered again while they are open. The
    // name marks the offer as pending; after a Yes it stays set, and the same file is not offered
    // again while the program quits.
    offered_backup_ = backup;
    if (restoreServerConfirmation()) {
        pending_restore_ = backup;
        quitWithoutAsking();
        return;
    }
    offered_backup_.clear();
    if (!close_without_asking_) otherwise();
}

RESTOREREPORT restore(const QString& file, OpenDocumentsService& later_starts)
{
    // The range from 0 to 0 shows a busy bar without a percentage, and the empty button text
    // leaves out Cancel: a restore cannot be broken off here.
    QProgressDialog notice(ServerControl::tr("Restoring the server from the backup"), {}, 0, 0);
    notice.setWindowTitle(QApplication::applicationDisplayName());
    notice.setMinimumWidth(450);
    notice.show();
    later_starts.serve(&notice, [&](const QStringList&) {
        notice.show();  // the user may have closed it
        notice.raise();
        notice.activateWindow();
    });
    QEventLoop loop;
    // The restore gets a thread of its own so that the notice is still drawn and later starts are
    // served. `report` is declared after `loop`, so its destructor waits for the thread before the
    // loop is destroyed.
    std::future<RESTOREREPORT> report = std::async(std::launch::async, [&] {
        // The guard ends the loop even if the restore throws. The call is queued because a direct
        // quit() would be lost if the thread finished before exec() began.
        const auto end =
            qScopeGuard([&] { QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection); });
        return restoreUnseen(file);
    });
    loop.exec();
    // Hands over the report, or throws here what was thrown in the thread.
    return report.get();
}

void RESTOREREPORT::show() const { showBox(nullptr, icon, ServerControl::tr("Restore Server"), text, details); }

}  // namespace manager
