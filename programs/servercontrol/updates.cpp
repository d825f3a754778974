/*
 * Connects the update object with the manager. Setup names the product and the directories of
 * additional software, then has each announcement of updates turned into a mail that leaves out
 * what is installed already. The list of installed updates is built from the object's own records,
 * less the additional software whose files are absent.
 */
#include "programs/servercontrol/updates.h"

#include "kxlib/items/user.h"
#include "kxwidgets/widgets.h"
#include "programs/servercontrol/notification.h"
#include "programs/servercontrol/product.h"

#include <QFile>
#include <QTimer>

namespace manager {

namespace {

constexpr int version_major = 9, version_minor = 1, point_version = 0;
constexpr std::int64_t build_time = 1725324240;  // seconds since 1970

void notifyUpdatesAvailable(const Freshen& freshen, const QDomNodeList& updates)
{
    // The test for updates looks for parts of this text and of the lines below, such as
    // "install:", an empty line and "module.pax.gz, version 2, size 2".
    QString text = QString("The %1 %2 server running on %3 has the following new software updates available to "
                           "download and install:\n\n")
                       .arg(productName(), product_version, machineName());
    for (int i = 0; i < updates.size(); ++i) {
        const QDomNode update = updates.at(i);
        if (freshen.updateInstalled(update)) continue;
        const QDateTime posted = QDateTime::fromSecsSinceEpoch(Freshen::softwareUpdatePostdate(update));
        // One arg() call with all the values replaces the markers in a single pass, so a "%1"
        // within an update's name stays as it is.
        text += QString("%1, version %2, size %3, posted %4\n")
                    .arg(Freshen::softwareUpdateName(update), Freshen::softwareUpdateVersion(update),
                         KXGfx::fileSize(Freshen::softwareUpdateSize(update)), QLocale().toString(posted));
    }
    notifyUsers(NOTIFY_UPDATES_AVAILABLE, QString("Software updates for %1 on %2").arg(productName(), machineName()),
                text);
}

}  // namespace

// Call it once for an object: each further call connects another handler, and the users would get
// each mail once more.
void setUpUpdates(Freshen& freshen)
{
    if (productKey().isEmpty()) return;
    freshen.setProductName(productName());
    freshen.setProductInformation(productKey(), version_major, version_minor, point_version, build_time);
    if (!freshen.enabled()) return;
    freshen.clearDownloadExtras();
    if (productKey() != "quenta") {
        freshen.addDownloadExtras("lib/epson/plugins");
        freshen.addDownloadExtras("lib/canon");
    }
    freshen.addDownloadExtras("lib/testprints");
    // The handler may keep a reference to the object, since the connection ends with its sender.
    QObject::connect(&freshen, &Freshen::softwareUpdatesAvailable,
                     [&freshen](const QDomNodeList& updates) { notifyUpdatesAvailable(freshen, updates); });
    // Runs only when the event loop does, after the caller has finished its own setup, and not at
    // all if the object is gone by then.
    QTimer::singleShot(0, &freshen, qOverload<>(&Freshen::updateDownloadExtras));
}

// An id such as "lib/epson/plugins/scf9300" is a path relative to the installation, so the working
// directory must be the installation; elsewhere, additional software would drop out of the list.
std::vector<INSTALLEDUPDATE> installedUpdates(Freshen& freshen)
{
    std::vector<INSTALLEDUPDATE> installed;
    const QDomNodeList records = freshen.updatesInstalled();
    for (int i = 0; i < records.size(); ++i) {
        const QDomNode record = records.at(i);
        // Additional software that a driver has missed has a record too, so that the next check offers it.
        if (Freshen::isDownloadExtras(record) && !QFile::exists(record.toElement().attribute("id"))) continue;
        // An install date that is absent or no number becomes 0.
        installed.push_back({.name = Freshen::softwareUpdateName(record),
                             .version = Freshen::softwareUpdateVersion(record),
                             .description = Freshen::softwareUpdateDescription(record),
                             .posted = Freshen::softwareUpdatePostdate(record),
                             .installed = Freshen::tagValue(record, "installdate").toLongLong(),
                             .size = qRound64(Freshen::softwareUpdateSize(record))});
    }
    return installed;
}

}  // namespace manager
