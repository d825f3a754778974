// Finding and starting the updater program, which is shipped apart from this system.
#include "kxapp/files.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QDir>
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>

using namespace freshen;

namespace {
const QString bundle_name = "Kelvaro Updater.app";
const QString program_in_bundle = "/Contents/MacOS/freshen";
}  // namespace

QString Freshen::findSoftwareUpdateBinary(bool bundleOnly)
{
    for (const char* place : {"./", "../", "../../", "../../../"}) {
        const QString bundle = place + bundle_name;
        if (QFile::exists(bundle + program_in_bundle)) return bundleOnly ? bundle : bundle + program_in_bundle;
    }
    return {};
}

int Freshen::launchSoftwareUpdater(const QDomNodeList& updates)
{
    if (updates.isEmpty()) return setError(NO_CATALOG);
    QTemporaryDir private_directory(QDir::tempPath() + "/freshen-XXXXXX");
    const QString path = private_directory.filePath("catalog.xml");
    if (!private_directory.isValid() || !replaceFile(path, catalog_.toByteArray(1))) return setError(NOT_WRITTEN);
    QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner);
    private_directory.setAutoRemove(launchSoftwareUpdater(path) != OK);
    return error_;
}

int Freshen::launchSoftwareUpdater(const QString& catalogFile)
{
    const QString program = findSoftwareUpdateBinary(false);
    const QStringList arguments = catalogFile.isEmpty() ? QStringList() : QStringList{product_file_, catalogFile};
    if (!program.isEmpty() && QProcess::startDetached(program, arguments)) return setError(OK);
    if (!catalogFile.isEmpty()) QFile::remove(catalogFile);
    return setError(program.isEmpty() ? UPDATER_NOT_FOUND : UPDATER_NOT_STARTED);
}

void Freshen::installDownloadExtras()
{
    if (launchSoftwareUpdater(QString()) != OK) displayError({});
}

void Freshen::setAppQuitCallback(void (*callback)(void*), void* data)
{
    quit_host_ = nullptr;
    if (callback) quit_host_ = [=] { callback(data); };
}

void Freshen::quitHost()
{
    if (quit_host_) quit_host_();
    else if (parent_) parent_->close();
}

QString Freshen::createSoftwareUpdatePackage()
{
    namespace fs = std::filesystem;
    const QString bundle = findSoftwareUpdateBinary(true);
    const QString scratch = QString::fromStdString(KXFileInfo::scratchfile());
    if (bundle.isEmpty() || scratch.isEmpty() || !QDir().mkdir(scratch)) return {};
    const QString copy = scratch + '/' + bundle_name;
    std::error_code error;
    fs::copy(bundle.toStdString() + '/', copy.toStdString(),
             fs::copy_options::recursive | fs::copy_options::copy_symlinks, error);
    if (!error) return copy + program_in_bundle;
    removeTree(scratch);
    return {};
}

int Freshen::rebuildDesktop()
{
    const QString applications = QStandardPaths::writableLocation(QStandardPaths::ApplicationsLocation);
    return QProcess::startDetached("update-desktop-database", {applications}) ? OK : UPDATER_NOT_STARTED;
}
