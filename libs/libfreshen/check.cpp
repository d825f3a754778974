// Finding updates, at the service or in a file, and the user's decision about them. Each check is a chain: a task
// gathers the catalogs, and only when it and its window have gone is the user told or asked.
#define KX_LOG_SOURCE "freshen"
#include "kxlib/log/log.h"
#include "kxwidgets/widgets.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"
#include "libs/libfreshen/signed_catalog.h"

#include <QDir>
#include <QScopedValueRollback>
#include <QTemporaryDir>

using namespace freshen;

QString Freshen::catalogURL(const QString& directory) const
{
    if (productShortname().isEmpty() || productVersion().isEmpty() || serviceAddress().isEmpty()) return {};
    if (productPlatform().isEmpty() || productArchitecture().isEmpty()) return {};
    QStringList parts = {serviceAddress(), directory, productVersion(), productPlatformArchitecture(), "catalog.xml"};
    parts.removeAll(QString());
    return parts.join('/');
}

QString Freshen::freshensURL() const { return catalogURL(productShortname()); }

QString Freshen::downloadExtrasURL() const { return haveDownloadExtras() ? catalogURL("extras") : QString(); }

bool Freshen::catalogXMLAccessible() const { return urlExists(freshensURL()); }

// Fetches the catalogs and keeps what applies. `then` gets what the user is to be told of a failure; without a window
// nobody is there to be asked for the proxy's password.
void Freshen::fetchCatalogs(bool with_window, const std::function<void(const QString& problem)>& then)
{
    catalog_.clear();
    const auto fail = [&](int result, const QString& problem) {
        setError(result);
        then(problem);
    };
    if (product_file_.isEmpty() || productRoot().isNull()) return fail(NOT_SET_UP, {});
    if (serviceAddress().isEmpty())
        return fail(NO_CATALOG, tr("No update service is set up. Enter its https address as update_service in "
                                   "etc/kx.conf and start this program again."));
    const QString url = freshensURL(), extras_url = downloadExtrasURL();
    if (url.isEmpty()) return fail(UNKNOWN_PRODUCT, tr("Unsupported architecture or platform encountered"));

    struct CATALOGS {
        CATALOG product{.result = NO_CATALOG}, extras;
    };
    const auto found = std::make_shared<CATALOGS>();
    const auto ask = [=, needs_catalog = isKelvaroProduct()](const CHANNEL& channel) {
        // Another maker's product need not have a catalog, but only the service can say that it has none.
        const bool has_none = !needs_catalog && transfer({.url = url, .head_only = true}, channel).error ==
                                                    QNetworkReply::ContentNotFoundError;
        found->product = has_none ? CATALOG{.document = newDocument("freshen", "1.0")} : fetchCatalog(url, channel);
        if (found->product.result == OK && !extras_url.isEmpty()) found->extras = fetchCatalog(extras_url, channel);
    };
    QProgressDialog* const window = with_window ? showProgress(tr("Checking for software updates..."), 100) : nullptr;
    start(task_, window, overNetwork(ask), [=, this] {
        const CATALOG& failed = found->product.result == OK ? found->extras : found->product;
        if (failed.proxy_wants_password && with_window && requestUsernameAndPassword(parent_))
            return fetchCatalogs(with_window, then);
        setError(failed.result == OK ? combineCatalogs(found->product.document, found->extras.document)
                                     : failed.result);
        if (error_ != OK) catalog_.clear();
        if (error_ == CANCELLED) setError(OK);
        then(failed.problem);
    });
}

// Makes one catalog of the product's and of the extras that belong to the registered directories.
int Freshen::combineCatalogs(const QDomDocument& product, const QDomDocument& extras)
{
    catalog_ = product;
    if (checkUpdatesXmlFile() != OK || extras.isNull()) return error_;
    QDomDocument combined = std::exchange(catalog_, extras);
    if (checkUpdatesXmlFile() != OK) return error_;
    for (const QDomElement& extra : elementsBelow(catalog_.documentElement(), "package"))
        if (extras_directories_.contains(extra.attribute("basepath")))
            combined.documentElement().appendChild(combined.importNode(extra, true));
    catalog_ = combined;
    return OK;
}

QDomNodeList Freshen::updatesAvailable()
{
    if (!catalog_file_.isEmpty()) {
        setError(catalog_.isNull() ? NO_CATALOG : OK);
        return packages();
    }
    QEventLoop loop;
    fetchCatalogs(true, [&](const QString&) { loop.quit(); });
    if (task_) loop.exec();
    task_.reset();
    return packages();
}

// What the user asks for takes the place of an automatic check, which may wait for a silent service for a long time.
bool Freshen::canBegin(bool asked)
{
    if (asked && task_ && !task_->hasWindow()) park();
    return !task_ && !user_decides_;
}

void Freshen::checkForUpdates()
{
    const bool asked = check_action_ && sender() == check_action_;
    if (!canBegin(asked)) return;
    const QScopedValueRollback deciding(user_decides_, true);
    catchUpWithProductFile();
    fetchCatalogs(asked, [this, asked](const QString& problem) {
        if (!catalog_.isNull()) offerUpdates(asked);
        else if (error_ != OK) reportFailedCheck(asked, problem.isEmpty() ? errorMessage({}) : problem);
    });
}

void Freshen::reportFailedCheck(bool asked, const QString& text)
{
    KXLOG(LOG_LEVEL_ERROR, "The check for updates failed: %s", qUtf8Printable(QString(text).replace("<br>", " ")));
    if (asked || isClient()) displayError({}, text, QMessageBox::Critical);
}

void Freshen::offerUpdates(bool asked)
{
    FreshenConfigDialog::loadFromRegistry(schedule_);
    schedule_.last_check_time = timing_.clock();
    FreshenConfigDialog::saveToRegistry(schedule_);

    if (!anyToInstall(packages())) {
        if (asked) QMessageBox::information(parent_, tr("Software update"), tr("Your software is up to date"));
        return;
    }
    if (!asked) {
        Q_EMIT softwareUpdatesAvailable(packages());
        // A question on top of an open one gets the answer that was meant for the other.
        if (!schedule_.popup_notification || QApplication::activeModalWidget()) return;
    }
    if (!prepareToInstall(tr("Software update"))) return;
    if (launchSoftwareUpdater(packages()) == OK) quitHost();
    else reportFailedLaunch();
}

// The host's server has been stopped for the updater by then.
void Freshen::reportFailedLaunch() const
{
    const QString stopped = stop_server_ ? "<p>" + tr("The server is stopped. Start it again") : QString();
    displayError({}, errorMessage({}) + stopped, QMessageBox::Critical);
}

// False: the user doesn't want the updates, or the server can't be stopped for them.
bool Freshen::prepareToInstall(const QString& title)
{
    const auto agrees = [&](const QString& text, const QString& question) {
        QMessageBox box(QMessageBox::Information, title, text, QMessageBox::Yes | QMessageBox::No, parent_);
        box.setTextFormat(Qt::PlainText);
        box.setInformativeText(question);
        box.setDefaultButton(QMessageBox::Yes);
        return box.exec() == QMessageBox::Yes;
    };
    const QString product = productName() + ' ' + tr("version") + ' ' + productVersion();
    if (!agrees(tr("There are software updates available for") + ' ' + product, tr("Do you wish to install them?")) ||
        (host_can_stop_ && !host_can_stop_(title)) ||
        !agrees(tr("In order to install the updates") + ", " + product + ' ' + tr("will be stopped"),
                tr("Do you still wish to install them?")))
        return false;
    if (stop_server_) stop_server_();
    return true;
}

void Freshen::installLocalUpdates()
{
    if (!canBegin(true)) return;
    const QScopedValueRollback deciding(user_decides_, true);
    const QString title = tr("Install Local Updates");
    const QString file = KXFileDialog::getOpenFileName(parent_, tr("Choose a file containing software updates"), {},
                                                       "Update files (*.pax)");
    if (file.isEmpty()) return;
    const auto private_directory = std::make_shared<QTemporaryDir>(QDir::tempPath() + "/freshen-XXXXXX");
    const QString directory =
        (private_directory->isValid() ? private_directory->path() : QDir::tempPath()) + '/' + local_directory_name;
    if (!private_directory->isValid() || !QDir().mkdir(directory)) {
        QMessageBox::critical(parent_, title, tr("Failed to create temporary directory") + ' ' + directory);
        return;
    }
    catchUpWithProductFile();
    const auto found = std::make_shared<CATALOG>(CATALOG{.result = DAMAGED_ARCHIVE});
    const auto unpack = [=](const CHANNEL& channel) { *found = unpackUpdateFile(file, directory, channel); };
    start(task_, showProgress(tr("Checking for software updates..."), 100), overNetwork(unpack), [=, this] {
        if (found->result == CANCELLED) return;
        setError(found->result == OK ? combineCatalogs(found->document, {}) : found->result);
        if (!found->problem.isEmpty()) return displayError({}, found->problem, QMessageBox::Critical);
        if (error_ != OK) return displayError(QFileInfo(file).fileName());
        if (!anyToInstall(packages())) {
            QMessageBox::information(parent_, title, tr("Your software is up to date"));
            return;
        }
        if (!prepareToInstall(title)) return;

        const QString catalog_file = directory + "/catalog.xml";
        if (replaceFile(catalog_file, catalog_.toByteArray(1))) launchSoftwareUpdater(catalog_file);
        else setError(NOT_WRITTEN);
        if (error_ != OK) return reportFailedLaunch();
        private_directory->setAutoRemove(false);  // it belongs to the updater now
        quitHost();
    });
}
