// What the main window asks and tells about backups and restores.
#include "kxlib/log/log.h"
#include "kxwidgets/widgets.h"
#include "libs/libovserver/server_lock.h"
#include "ovclient/ovclient.h"
#include "programs/servercontrol/backup.h"
#include "programs/servercontrol/product.h"
#include "programs/servercontrol/server_control.h"

#include <QDateTime>
#include <cstdio>

namespace manager {

namespace {

constexpr const char* backup_suffix = ".kxb";

// True: the user has answered Yes.
bool showBox(QWidget* parent, QMessageBox::Icon icon, const QString& title, const QString& text, const QString& details,
             QMessageBox::StandardButtons buttons = QMessageBox::Ok)
{
    QMessageBox box(icon, title, text, buttons, parent);
    box.setInformativeText(details);
    if (buttons & QMessageBox::No) box.setDefaultButton(QMessageBox::No);
    return box.exec() == QMessageBox::Yes;
}

void showForeignServer(QWidget* parent, const QString& title)
{
    showBox(parent, QMessageBox::Warning, title, "<p>" + ServerPanel::foreignServerText(), {});
}

QString sentenceAboutProduct(const QString& start, const QString& end)
{
    return QString("%1, %2 %3 %4 %5").arg(start, productName(), ServerControl::tr("version"), product_version, end);
}

}  // namespace

// Tells the user if the server that runs belongs to another program.
bool ServerControl::canStopServer(const QString& title)
{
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
    if (server_.isRunning() &&
        !showBox(this, QMessageBox::Information, title, sentenceAboutProduct(purpose, tr("will be stopped")), question,
                 QMessageBox::Yes | QMessageBox::No))
        return false;
    server_.stopAndWait();
    return true;
}

QString ServerControl::askForBackupFile()
{
    if (!last_backup_.endsWith(backup_suffix)) last_backup_.clear();
    QString machine = machineName().section('.', 0, 0);
    if (machine.isEmpty()) machine = QString::number(QDateTime::currentSecsSinceEpoch(), 16);
    const QString proposal = last_backup_.isEmpty() ? QString("%1_%2.kxb").arg(productName(), machine) : last_backup_;
    return KXFileDialog::getSaveFileName(this, tr("Backup Server"), proposal,
                                         tr("Backup (*.kxb);;%1 (*)").arg(tr("All Files")), backup_suffix);
}

void ServerControl::backupServer()
{
    const QString title = tr("Backup Server");
    if (!mayBackUpOrRestore(title)) return;
    if (!stopServerFor(title, tr("In order to perform a server backup"), tr("Do you still wish to run the backup?")))
        return;
    const QString file = askForBackupFile();
    if (file.isEmpty()) return;

    QProgressDialog progress({}, tr("Cancel"), 0, compression_step + 1, this);
    progress.setWindowTitle(windowTitle());
    progress.setWindowModality(Qt::WindowModal);
    progress.setMinimumDuration(0);
    progress.setMinimumWidth(450);
    const BACKUPRESULT result = writeBackup(file.toStdString(), [&](int step, const std::string& item) {
        progress.setLabelText(step == compression_step ? tr("Compressing backup")
                                                       : tr("Archiving") + ' ' + QString::fromStdString(item));
        return GUIUtil::updateProgressDialog(&progress, step) == 0;
    });
    progress.cancel();
    switch (result) {
    case BACKUPRESULT::WRITTEN:
        last_backup_ = file;
        showBox(this, QMessageBox::Information, title, tr("Backup finished"), tr("Server Backup was successful"));
        break;
    case BACKUPRESULT::FAILED:
        QApplication::sendPostedEvents(&*log_dialogs_);  // the reason comes first
        showBox(this, QMessageBox::Critical, title, tr("Backup failed"), tr("Server Backup has failed"));
        break;
    case BACKUPRESULT::SERVER_RUNS: showForeignServer(this, title); break;
    case BACKUPRESULT::CANCELLED: break;
    }
}

bool ServerControl::restoreServerConfirmation()
{
    const QString title = tr("Restore Server");
    const QString question = tr("Do you still wish to restore the server from a backup?");
    const QString warning = sentenceAboutProduct(tr("Restoring"), tr("from a backup will erase all existing data"));
    return mayBackUpOrRestore(title) &&
           showBox(this, QMessageBox::Warning, title, warning, question, QMessageBox::Yes | QMessageBox::No) &&
           stopServerFor(title, tr("In order to restore the server from a backup"), question);
}

void ServerControl::restoreServer()
{
    if (!restoreServerConfirmation()) return;
    const QString file =
        KXFileDialog::getOpenFileName(this, tr("Restore Server"), last_backup_,
                                      tr("Backup (*.kxb);;Other backup (*.backup);;%1 (*)").arg(tr("All Files")));
    if (file.isEmpty()) return;
    last_backup_ = pending_restore_ = file;
    quitWithoutAsking();
}

void ServerControl::processFiles(const QStringList& files)
{
    QStringList backups;
    for (const QString& file : files)
        if (file.endsWith(backup_suffix)) backups << file;
    if (backups.size() != 1) return;
    // A backup under way, or its questions, must come to an end first.
    if (QApplication::activeModalWidget()) {
        QTimer::singleShot(std::chrono::seconds(1), this, [this, backups] { processFiles(backups); });
    } else if (restoreServerConfirmation()) {
        pending_restore_ = backups.front();
        quitWithoutAsking();
    } else if (!close_without_asking_) {
        startOnLaunch();
    }
}

void restoreAndReport(const QString& file)
{
    const int listener = LogErrorAddClient([](const LOGMESSAGE& message) {
        std::fprintf(stderr, "%s, %s: %s\n", message.module.c_str(), message.routine.c_str(), message.text.c_str());
    });
    const RESTORERESULT result = restoreBackup(file.toStdString());
    LogErrorRemoveClient(listener);

    const QString title = ServerControl::tr("Restore Server");
    const auto failed = [&](const char* details) {
        showBox(nullptr, QMessageBox::Critical, title, ServerControl::tr("Restore failed"), ServerControl::tr(details));
    };
    switch (result) {
    case RESTORERESULT::RESTORED:
        showBox(nullptr, QMessageBox::Information, title, ServerControl::tr("Restore finished"),
                ServerControl::tr("Server Restore was successful"));
        break;
    case RESTORERESULT::FAILED:
        failed("Server Restore has failed and the server has been reverted to it's last state");
        break;
    case RESTORERESULT::NO_SNAPSHOT: failed("Could not create a server snapshot"); break;
    case RESTORERESULT::NOT_REVERTED:
        failed("The previous files are in the directory \"snapshot\". Start this program again to put them back");
        break;
    case RESTORERESULT::SERVER_RUNS: showForeignServer(nullptr, title); break;
    }
}

}  // namespace manager
