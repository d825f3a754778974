// The records of download extras: what lies in the registered directories, and what the server has asked for.
#include "kxapp/files.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QFileInfo>
#include <QTimer>

using namespace freshen;

namespace {

// No catalog has this tag, so the extra of a placeholder is always offered.
const QString placeholder_etag = "1234";
constexpr qint64 placeholder_size = 1024;

std::vector<QDomElement> recordsOf(const QDomElement& product)
{
    return elementsBelow(product.firstChildElement("installed_extras"), "package");
}

QStringList directoriesOf(const QDomElement& product)
{
    QStringList directories;
    for (const QDomElement& element : elementsBelow(product, "extras")) directories.append(element.text());
    return directories;
}

struct EXTRA {
    QString id, digest;
    qint64 time = 0, size = 0;  // seconds since 1970, bytes
};

// A file, or the entries of a directory, without those that are recorded.
std::vector<EXTRA> findExtras(const QString& path, const std::set<QString>& recorded, const GOON& go_on = {})
{
    std::vector<QString> ids;
    if (QFileInfo(path).isDir())
        for (const auto& entry : KXDir::entrylist(path.toStdString()))
            ids.push_back(QString::fromStdString(entry.path()));
    else if (QFile::exists(path)) ids.push_back(path);

    std::vector<EXTRA> extras;
    for (const QString& id : ids) {
        if (recorded.contains(id)) continue;
        const QFileInfo entry(id);
        const std::string digest = Calc::sha256sumPath(id.toStdString(), go_on);
        if (go_on && !go_on()) break;
        extras.push_back({.id = id,
                          .digest = QString::fromStdString(digest),
                          .time = entry.lastModified().toSecsSinceEpoch(),
                          .size = entry.isDir() ? KXDir::size(id.toStdString()) : entry.size()});
    }
    return extras;
}

}  // namespace

void Freshen::addDownloadExtras(const QString& directory)
{
    if (!directory.isEmpty()) extras_directories_.append(directory);
    setError(directory.isEmpty() ? BAD_URL : OK);
}

void Freshen::updateDownloadExtrasList()
{
    const QStringList recorded = directoriesOf(productRoot());
    if (recorded.isEmpty()) return;
    extras_directories_ = recorded;
    extras_directories_.removeAll(QString());
}

QDomElement Freshen::findDownloadExtras(const QString& id) const
{
    for (const QDomElement& record : recordsOf(productRoot()))
        if (record.attribute("id") == id) return record;
    return {};
}

bool Freshen::downloadExtrasInstalled(const QString& id) const
{
    return !findDownloadExtras(id).attribute("etag").isEmpty();
}

bool Freshen::downloadExtrasInstalled(const QString& id, const QString& etag) const
{
    const QDomElement record = findDownloadExtras(id);
    return !record.isNull() && record.attribute("etag") == etag;
}

bool Freshen::downloadExtrasInstalled(const QDomNode& update) const
{
    const QDomElement element = update.toElement();
    return !element.isNull() && downloadExtrasInstalled(element.attribute("id"), element.attribute("etag"));
}

int Freshen::updateDownloadExtras(const QString& id, const QString& etag, qint64 time, qint64 size)
{
    if (productRoot().isNull()) return setError(UNKNOWN_PRODUCT);
    if (!downloadExtrasInstalled(id)) detach(findDownloadExtras(id));
    QDomElement record = recordList("installed_extras").appendChild(product_.createElement("package")).toElement();
    record.setAttribute("id", id);
    record.setAttribute("etag", etag);
    record.setAttribute("type", "additional software");
    appendTextElement(record, "packageid", id);
    appendTextElement(record, "etag", etag);
    appendTextElement(record, "name", id.section('/', -1));
    appendTextElement(record, "version", "1.0");
    appendTextElement(record, "size", QString::number(size));
    appendTextElement(record, "postdate", QString::number(time));
    appendTextElement(record, "installdate", QString::number(time));
    product_changed_ = true;
    return setError(OK);
}

std::set<QString> Freshen::recordedExtras() const
{
    std::set<QString> ids;
    for (const QDomElement& record : recordsOf(productRoot()))
        if (!record.attribute("etag").isEmpty()) ids.insert(record.attribute("id"));
    return ids;
}

int Freshen::updateDownloadExtras(const QString& path)
{
    for (const EXTRA& extra : findExtras(path, recordedExtras()))
        if (updateDownloadExtras(extra.id, extra.digest, extra.time, extra.size) != OK) return error_;
    return setError(OK);
}

void Freshen::updateDownloadExtras()
{
    if (scan_ || !enabled() || !haveDownloadExtras() || productRoot().isNull()) return;
    catchUpWithProductFile();
    QProgressDialog* const progress =
        makeProgress(tr("Scanning for additional software..."), extras_directories_.size());
    progress->setCancelButton(nullptr);
    // Usually there is nothing new to read, and the scan ends before the dialog would appear.
    QTimer::singleShot(std::chrono::seconds(1), progress, &QWidget::show);

    const auto found = std::make_shared<std::vector<EXTRA>>();
    const auto scan = [=, directories = extras_directories_, recorded = recordedExtras()](TASK& task) {
        int scanned = 0;
        for (const QString& directory : directories) {
            std::ranges::move(findExtras(directory, recorded, [&] { return !task.isCancelled(); }),
                              std::back_inserter(*found));
            task.showValue(++scanned);
        }
    };
    start(scan_, progress, scan, [=, this] {
        catchUpWithProductFile();
        recordList("installed_extras");
        for (const EXTRA& extra : *found)
            if (!downloadExtrasInstalled(extra.id))
                updateDownloadExtras(extra.id, extra.digest, extra.time, extra.size);
        pruneDownloadExtras();
        recordExtrasDirectories();
        if (product_changed_) updateProductXmlFile();
        // A check that fell due meanwhile has waited for the records.
        if (check_timer_) QTimer::singleShot(0, this, &Freshen::autoCheckForUpdates);
    });
}

void Freshen::pruneDownloadExtras()
{
    for (const QDomElement& record : recordsOf(productRoot())) {
        const QString id = record.attribute("id");
        if (id.isEmpty() || record.attribute("etag") == placeholder_etag || QFile::exists(id)) continue;
        detach(record);
        product_changed_ = true;
    }
}

void Freshen::recordExtrasDirectories()
{
    if (directoriesOf(productRoot()) == extras_directories_) return;
    for (const QDomElement& element : elementsBelow(productRoot(), "extras")) detach(element);
    for (const QString& directory : extras_directories_) appendTextElement(productRoot(), "extras", directory);
    product_changed_ = true;
}

void Freshen::rebuildDownloadExtras()
{
    if (scan_ || !enabled() || !haveDownloadExtras()) return;
    catchUpWithProductFile();
    detach(productRoot().firstChildElement("installed_extras"));
    product_changed_ = true;
    updateDownloadExtras();
}

int Freshen::addDummyDownloadExtras(const QString& id)
{
    catchUpWithProductFile();
    if (downloadExtrasInstalled(id)) return setError(OK);
    if (updateDownloadExtras(id, placeholder_etag, timing_.clock(), placeholder_size) != OK) return error_;
    return updateProductXmlFile();
}
