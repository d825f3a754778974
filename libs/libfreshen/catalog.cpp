#include "kxlib/net/socket.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QDir>
#include <ranges>

using namespace freshen;

namespace {

// The maker's own installations take no ordinary updates. They lie in its usual places, on a network where the host
// that KX_INHOUSE_HOST names is known.
bool isInHouse()
{
    const QString here = QDir::currentPath().replace('\\', '/');
    const auto holds = [&](const char* product) { return here.contains(QString("/Applications/Kelvaro/") + product); };
    const std::string marker = qgetenv("KX_INHOUSE_HOST").toStdString();
    if (marker.empty() ||
        std::ranges::none_of(std::array{"orvane", "halvren", "quenta", "Kelvaro Client", "J4"}, holds))
        return false;
    return !KX_ResolveTCPIPHostName(marker).empty();
}

// A part that is missing or no number counts as 0.
std::array<int, 3> versionOf(const QString& majorAndMinor, int point)
{
    const auto part = [&](int index) { return static_cast<int>(majorAndMinor.section('.', index, index).toUInt()); };
    return {part(0), part(1), point};
}

}  // namespace

int Freshen::setUpdatesXmlFile(const QString& catalogFile)
{
    catalog_file_ = catalogFile;
    if (!catalog_.setContent(readFile(catalogFile).value_or(QByteArray()))) catalog_.clear();
    if (checkUpdatesXmlFile() != OK) catalog_.clear();
    return error_;
}

void Freshen::discardCatalogFile()
{
    if (catalog_file_.isEmpty()) return;
    const QString given = isLocalInstallation() ? localInstallationDirname() : catalog_file_;
    removeTree(given);
    QDir().rmdir(QFileInfo(given).path());  // the private directory that the host has made for it, now empty
    catalog_file_.clear();
}

int Freshen::checkUpdatesXmlFile()
{
    const QDomElement root = catalog_.firstChildElement("freshen");
    if (root.isNull()) return setError(NO_CATALOG);
    const bool in_house = isInHouse();
    const std::vector<QDomElement> all = elementsBelow(root, "package");
    for (const QDomElement& update : all | std::views::reverse) {
        const bool extra = isDownloadExtras(update);
        if ((in_house && !extra) || updateDeprecated(update)) {
            detach(update);
            continue;
        }
        if (softwareUpdatePlatformRequired(update) != productPlatformArchitecture()) return setError(OTHER_PLATFORM);
        const QString version = softwareUpdateVersionRequired(update);
        const int point = softwareUpdatePointVersionRequired(update);
        const bool applies = extra ? versionOf(productVersion(), point_version_) >= versionOf(version, point)
                                   : version == productVersion() && point >= point_version_;
        if (!applies) detach(update);
        else if (!extra && softwareUpdateProductRequired(update) != productShortname()) return setError(OTHER_PRODUCT);
    }
    return setError(OK);
}

QString Freshen::softwareUpdateVersionRequired(const QDomNode& update) { return tagValue(update, "versionRequired"); }

QString Freshen::softwareUpdateProductRequired(const QDomNode& update) { return tagValue(update, "productRequired"); }

// Without the field, the platform is the directory that holds the package file.
QString Freshen::softwareUpdatePlatformRequired(const QDomNode& update)
{
    const QString platform = tagValue(update, "platformRequired");
    const QString url = softwareUpdateURL(update);
    return platform.isEmpty() && url.count('/') >= 2 ? url.section('/', -2, -2) : platform;
}

int Freshen::softwareUpdatePointVersionRequired(const QDomNode& update)
{
    return tagValue(update, "pointVersionRequired").toInt();
}

qint64 Freshen::softwareUpdateID(const QDomNode& update) { return update.toElement().attribute("id").toLongLong(); }

qint64 Freshen::softwareUpdateObsoletesID(const QDomNode& update) { return tagValue(update, "obsoletes").toLongLong(); }

qint64 Freshen::softwareUpdatePostdate(const QDomNode& update) { return tagValue(update, "postdate").toLongLong(); }

double Freshen::softwareUpdateSize(const QDomNode& update) { return tagValue(update, "size").toDouble(); }

unsigned long Freshen::softwareUpdateState(const QDomNode& update) { return tagValue(update, "state").toULong(); }

bool Freshen::isDownloadExtras(const QDomNode& update)
{
    return update.toElement().attribute("type") == "additional software";
}

bool Freshen::updateDeprecated(const QDomNode& update) { return tagValue(update, "deprecated").toUpper() == "TRUE"; }

bool Freshen::updateInstalled(qint64 id) const
{
    return std::ranges::any_of(elementsBelow(productRoot().firstChildElement("installed_updates"), "package"),
                               [&](const QDomElement& record) { return softwareUpdateID(record) == id; });
}

bool Freshen::updateInstalled(const QDomNode& update) const
{
    if (!isDownloadExtras(update)) return updateInstalled(softwareUpdateID(update));
    return !downloadExtrasInstalled(update.toElement().attribute("id")) || downloadExtrasInstalled(update);
}

bool Freshen::anyToInstall(const QDomNodeList& updates) const
{
    for (int i = 0; i < updates.size(); ++i)
        if (!updateInstalled(updates.at(i))) return true;
    return false;
}

QDomNodeList Freshen::updatesInstalled()
{
    catchUpWithProductFile();
    return productRoot().elementsByTagName("package");
}
