// Where a package comes from: an unpacked update file, the cache, or the network.
#include "kxapp/files.h"
#include "kxlib/files/files.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"
#include "libs/libfreshen/signed_catalog.h"

#include <QDir>
#include <QSaveFile>
#include <sys/stat.h>

using namespace freshen;

namespace {

// The last component of the package's URL; empty unless it is a plain file name.
QString packageFileName(const QDomNode& update)
{
    const QString url = Freshen::softwareUpdateURL(update);
    const QString name = url.section('/', -1);
    return url.contains('/') && isPlainFileName(name.toStdString()) ? name : QString();
}

}  // namespace

QString Freshen::download(const QDomNode& update, bool& cancelled)
{
    cancelled = false;
    if (isLocalInstallation()) return localInstallationFilename(update);
    if (updateDeprecated(update)) return QString::fromStdString(KXFileInfo::scratchfile());
    const QUrl url(softwareUpdateURL(update));
    const QString name = packageFileName(update);
    if (name.isEmpty() || !url.isValid() || (url.scheme() != "https" && url.scheme() != "http")) {
        setError(BAD_URL);
        return {};
    }
    setError(OK);
    const QString path =
        cache_directory_.isEmpty() ? QString::fromStdString(KXFileInfo::scratchfile()) : cache_directory_ + '/' + name;
    const std::string digest = softwareUpdateSHA256(update).toStdString();
    bool is_there = false;
    const auto compare = [&](TASK& task) {
        is_there = Calc::sha256sumFile(path.toStdString(), [&] { return !task.isCancelled(); }) == digest;
    };
    if (!digest.empty() && QFile::exists(path)) runAndWait(nullptr, compare);
    if (is_there) return path;

    ANSWER answer;
    const auto fetch = [&](const CHANNEL& channel) {
        QSaveFile file(path);
        answer = {.outcome = ANSWER::NOT_STORED};
        if (file.open(QIODevice::WriteOnly)) answer = transfer({.url = url, .sink = &file}, channel);
        if (answer.outcome == ANSWER::COMPLETE && !file.commit()) answer.outcome = ANSWER::NOT_STORED;
    };
    do {
        answer = {.outcome = ANSWER::CANCELLED};
        runAndWait(showProgress(tr("Downloading") + ' ' + softwareUpdateName(update), 100), overNetwork(fetch));
    } while (answer.error == QNetworkReply::ProxyAuthenticationRequiredError && requestUsernameAndPassword(parent_));

    cancelled = answer.outcome == ANSWER::CANCELLED;
    if (answer.outcome == ANSWER::COMPLETE) return path;
    if (answer.outcome == ANSWER::NOT_STORED) setError(NOT_STORED);
    if (answer.outcome == ANSWER::NETWORK_ERROR) {
        displayError({}, describeFailure(tr("Failed to download update from Kelvaro Software"), url.toString(), answer),
                     QMessageBox::Critical);
        setError(DOWNLOAD_FAILED);
    }
    return {};
}

QString Freshen::localInstallationDirname() const
{
    const bool is_local = catalog_file_.endsWith('/' + local_directory_name + "/catalog.xml");
    return is_local ? QFileInfo(catalog_file_).path() : QString();
}

QString Freshen::localInstallationFilename(const QDomNode& update) const
{
    const QString name = packageFileName(update);
    const QString path = localInstallationDirname() + '/' + name;
    return isLocalInstallation() && !name.isEmpty() && QFile::exists(path) ? path : QString();
}

void Freshen::createCache()
{
    cache_directory_.clear();
    if (productDir().isEmpty()) return;
    const QString directory = productDir() + "/cache";
    ::mkdir(qUtf8Printable(directory), 0775);
    if (QFileInfo(directory).isDir()) cache_directory_ = directory;
}

bool Freshen::isCached(const QString& path) const
{
    return !cache_directory_.isEmpty() && path.startsWith(cache_directory_ + '/');
}

void Freshen::cleanupCache()
{
    if (cache_directory_.isEmpty()) return;
    const auto answer = QMessageBox::question(
        parent_, tr("Really clear updates cache? "),
        tr("Clearing the cache will delete local copies of updates requiring them to be downloaded when reinstalling "
           "software. Are you sure you want to proceed?"),
        QMessageBox::Yes | QMessageBox::No, QMessageBox::Yes);
    if (answer == QMessageBox::Yes && removeTree(cache_directory_)) createCache();
}
