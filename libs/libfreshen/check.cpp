// Finding updates, at the service or in a file, and the user's decision about them.
#define KX_LOG_SOURCE "freshen"
#include "kxapp/files.h"
#include "kxlib/log/log.h"
#include "kxlib/system/crypto.h"
#include "kxwidgets/widgets.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QDir>
#include <QScopedValueRollback>
#include <QTemporaryDir>
#include <cstdio>

using namespace freshen;

QString Freshen::catalogURL(const QString& directory) const
{
    if (productShortname().isEmpty() || productVersion().isEmpty() || serviceAddress().isEmpty()) return {};
    if (productPlatform().isEmpty() || productArchitecture().isEmpty()) {
        displayError({}, tr("Unsupported architecture or platform encountered"), QMessageBox::Critical);
        return {};
    }
    QStringList parts = {serviceAddress(), directory, productVersion(), productPlatformArchitecture(), "catalog.xml"};
    parts.removeAll(QString());
    return parts.join('/');
}

QString Freshen::freshensURL() const { return catalogURL(productShortname()); }

QString Freshen::downloadExtrasURL() const { return haveDownloadExtras() ? catalogURL("extras") : QString(); }

bool Freshen::catalogXMLAccessible() const { return urlExists(freshensURL()); }

int Freshen::fetch(const QString& url, const QString& failure, const CHANNEL& channel, QByteArray& body)
{
    const ANSWER answer = transfer({.url = url}, channel);
    body = answer.body;
    if (answer.outcome == ANSWER::COMPLETE) return OK;
    if (answer.outcome == ANSWER::CANCELLED) return CANCELLED;
    displayNetworkError(failure, answer.error);
    return NO_CATALOG;
}

// The bytes whose signature holds become the catalog document.
int Freshen::acceptCatalog(const QByteArray& catalog, const QByteArray& signature, const CHANNEL& channel)
{
    const QByteArray key = getKelvaroCertificate("dongleCA.pubkey", channel);
    if (progress_->wasCanceled()) return CANCELLED;
    if (verifySignaturePEM(key.toStdString(), signature.toStdString(), catalog.toStdString()) != 0)
        return WRONG_SIGNATURE;
    QString problem;
    int line = 0, column = 0;
    if (catalog_.setContent(QString::fromUtf8(catalog.constData()), true, &problem, &line, &column)) {
        const int result = checkUpdatesXmlFile();  // it may wait for a name server
        return progress_->wasCanceled() ? CANCELLED : result;
    }
    progress_->reset();
    displayError({},
                 QString("%1<br>%2 %3 %4 %5 %6")
                     .arg(tr("Failed to parse software catalog from Kelvaro Software"), problem.toHtmlEscaped(),
                          tr("at line"), QString::number(line), tr("and column"), QString::number(column)),
                 QMessageBox::Critical);
    return NO_CATALOG;
}

int Freshen::fetchCatalog(const QString& url, const CHANNEL& channel)
{
    QByteArray catalog, signature;
    int result = fetch(url, tr("Failed to download software update catalog from Kelvaro Software"), channel, catalog);
    if (result != OK) return result;
    result = fetch(url + ".sig", tr("Failed to download software update catalog signature from Kelvaro Software"),
                   channel, signature);
    return result == OK ? acceptCatalog(catalog, signature, channel) : result;
}

// Makes one catalog of the product's and of the extras that belong to the registered directories.
int Freshen::fetchCatalogs()
{
    if (product_file_.isEmpty() || productRoot().isNull()) return NOT_SET_UP;
    if (serviceAddress().isEmpty()) {
        displayError({}, tr("No update service is set up. Enter its https address as update_service in etc/kx.conf."),
                     QMessageBox::Warning);
        return NO_CATALOG;
    }
    const QString url = freshensURL();
    if (url.isEmpty()) return UNKNOWN_PRODUCT;
    const CHANNEL channel = openChannel(tr("Checking for software updates..."));

    // Another maker's product need not have a catalog, but only the service can say that it has none.
    const bool has_none = !isKelvaroProduct() && transfer({.url = url, .head_only = true}, channel).error ==
                                                     QNetworkReply::ContentNotFoundError;
    if (has_none) catalog_ = newDocument("freshen", "1.0");
    else if (const int result = fetchCatalog(url, channel); result != OK) return result;
    if (!haveDownloadExtras()) return OK;

    QDomDocument merged = std::exchange(catalog_, QDomDocument());
    if (const int result = fetchCatalog(downloadExtrasURL(), channel); result != OK) return result;
    for (const QDomElement& extra : elementsBelow(catalog_.documentElement(), "package"))
        if (extras_directories_.contains(extra.attribute("basepath")))
            merged.documentElement().appendChild(merged.importNode(extra, true));
    catalog_ = merged;
    return OK;
}

QDomNodeList Freshen::updatesAvailable()
{
    if (!catalog_file_.isEmpty()) {
        setError(catalog_.isNull() ? NO_CATALOG : OK);
        return packages();
    }
    catalog_.clear();
    const int result = fetchCatalogs();
    park();
    setError(result == CANCELLED ? OK : result);
    if (result != OK) catalog_.clear();
    return packages();
}

void Freshen::checkForUpdates()
{
    if (check_running_) return;
    const QScopedValueRollback running(check_running_, true);
    const bool from_menu = check_action_ && sender() == check_action_;
    catchUpWithProductFile();
    const QDomNodeList updates = updatesAvailable();
    if (error_ != OK) KXLOG(LOG_LEVEL_ERROR, "The check for updates failed: %s", qUtf8Printable(errorMessage({})));
    if (catalog_.isNull()) return;  // it has failed or was cancelled

    FreshenConfigDialog::loadFromRegistry(schedule_);
    schedule_.last_check_time = timing_.clock();
    FreshenConfigDialog::saveToRegistry(schedule_);

    if (!anyToInstall(updates)) {
        if (from_menu) QMessageBox::information(parent_, tr("Software update"), tr("Your software is up to date"));
        return;
    }
    if (!from_menu) {
        Q_EMIT softwareUpdatesAvailable(updates);
        if (!schedule_.popup_notification) return;
    }
    if (!userWantsUpdates(tr("Software update"))) return;
    // The user is at the screen now and must see a failure.
    const QScopedValueRollback attended(automatic_check_running_, false);
    if (launchSoftwareUpdater(updates) == OK) quitHost();
    else displayError({});
}

bool Freshen::userWantsUpdates(const QString& title)
{
    const auto agrees = [&](const QString& text, const QString& question) {
        QMessageBox box(QMessageBox::Information, title, text, QMessageBox::Yes | QMessageBox::No, parent_);
        box.setTextFormat(Qt::PlainText);
        box.setInformativeText(question);
        box.setDefaultButton(QMessageBox::Yes);
        return box.exec() == QMessageBox::Yes;
    };
    const QString product = productName() + ' ' + tr("version") + ' ' + productVersion();
    return agrees(tr("There are software updates available for") + ' ' + product, tr("Do you wish to install them?")) &&
           agrees(tr("In order to install the updates") + ", " + product + ' ' + tr("will be stopped"),
                  tr("Do you still wish to install them?"));
}

// An update file is an archive of a catalog, its signature and its packages.
int Freshen::loadUpdateFile(const QString& file, const QString& directory)
{
    const CHANNEL channel = openChannel(tr("Checking for software updates..."));
    int result = OK;
    runBesideEventLoop([&] {
        if (paxFile::verify(file.toStdString()) != 0) result = DAMAGED_ARCHIVE;
        else if (paxFile::extract(file.toStdString(), directory.toStdString()) != 0) result = NOT_EXTRACTED;
    });
    if (result == DAMAGED_ARCHIVE) std::fprintf(stderr, "file %s could not be verified\n", qUtf8Printable(file));
    if (result == NOT_EXTRACTED)
        std::fprintf(stderr, "could not extract archive %s into %s\n", qUtf8Printable(file), qUtf8Printable(directory));
    if (result != OK) return result;
    const QByteArray catalog = readFile(directory + "/catalog.xml").value_or(QByteArray());
    if (catalog.isEmpty()) return NO_LOCAL_CATALOG;
    const std::optional<QByteArray> signature = readFile(directory + "/catalog.xml.sig");
    if (!signature) return WRONG_SIGNATURE;
    return signature->isEmpty() ? NO_LOCAL_CATALOG : acceptCatalog(catalog, *signature, channel);
}

void Freshen::installLocalUpdates()
{
    if (check_running_) return;
    const QScopedValueRollback running(check_running_, true);
    const QString title = tr("Install Local Updates");
    const QString file = KXFileDialog::getOpenFileName(parent_, tr("Choose a file containing software updates"), {},
                                                       "Update files (*.pax)");
    if (file.isEmpty()) return;
    QTemporaryDir private_directory(QDir::tempPath() + "/freshen-XXXXXX");
    const QString directory =
        (private_directory.isValid() ? private_directory.path() : QDir::tempPath()) + '/' + local_directory_name;
    if (!private_directory.isValid() || !QDir().mkdir(directory)) {
        QMessageBox::critical(parent_, title, tr("Failed to create temporary directory") + ' ' + directory);
        return;
    }
    catchUpWithProductFile();
    const int result = loadUpdateFile(file, directory);
    park();
    setError(result == CANCELLED ? OK : result);
    if (result != OK) return displayError(QFileInfo(file).fileName());
    if (!anyToInstall(packages())) {
        QMessageBox::information(parent_, title, tr("Your software is up to date"));
        return;
    }
    if (!userWantsUpdates(title)) return;

    const QString catalog_file = directory + "/catalog.xml";
    if (replaceFile(catalog_file, catalog_.toByteArray(1))) launchSoftwareUpdater(catalog_file);
    else setError(NOT_WRITTEN);
    if (error_ != OK) return displayError({});
    private_directory.setAutoRemove(false);  // it belongs to the updater now
    quitHost();
}
