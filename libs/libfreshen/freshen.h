#pragma once
// The update object of a desktop program: which product this is, what is installed, what the update service offers,
// and how that is fetched and installed. The host checks for updates and hands the catalog to the updater program,
// which has an object of its own: it calls setup(), then download() and install() for each of updatesAvailable() that
// isn't installed yet.
//
// For the GUI thread only. The host's checks and scans return at once and go on beside the event loop; the object's end
// cancels them. What the updater calls waits in an event loop of its own. Questions to the user do so too, so the
// object must not be destroyed from an event. An int is a freshen::RESULT, and most operations also leave theirs in
// errorCode(). Relative paths count from the working directory, which is the installation's.

#include "libs/libfreshen/config_dialog.h"
#include "libs/libfreshen/errors.h"
#include "libs/libfreshen/task.h"
#include "libs/libfreshen/transfer.h"

#include <QDomDocument>
#include <QMessageBox>
#include <QNetworkProxy>
#include <ctime>
#include <map>
#include <optional>
#include <set>

class QMenu;

namespace freshen {
struct TIMING {
    std::chrono::milliseconds silence = CHANNEL().silence;
    std::chrono::milliseconds schedule_poll = std::chrono::minutes(5);
    std::function<std::int64_t()> clock = [] { return std::time(nullptr); };  // seconds since 1970
};
}  // namespace freshen

class Freshen : public QObject {
    Q_OBJECT
public:
    // `parent` is the parent of the dialogs, not the owner. Without a short name and a version the object is disabled.
    Freshen(QWidget* parent, const QString& shortName, int major, int minor, int point, std::int64_t buildTime);
    ~Freshen() override;  // removes the catalog file that it was given
    void setTiming(const freshen::TIMING& timing) { timing_ = timing; }
    // A check or a scan is under way, or the user is being asked.
    bool isBusy() const { return task_ || scan_ || user_decides_; }

    // ---- The product and etc/productinfo.xml (product.cpp)

    // Loads the product file; one that is missing or describes something else is replaced by a new one.
    int setProductInformation(const QString& shortName, int major, int minor, int point, std::int64_t buildTime);
    int setProductName(const QString& name);
    // How the updater begins: it takes the identity from the product file, and owns the catalog file from now on. It
    // also reads etc/kx.conf, which names the service. An updater that was started without arguments installs only
    // additional software, in the installation that is its working directory, and the host goes on running. It passes
    // an empty path for the catalog; updatesAvailable() then asks the service.
    int setup(const QString& productFile, const QString& catalogFile);
    bool enabled() const;
    void disable();

    QString productDir() const;

    // These are the product file's texts.
    QString productName() const { return tagValue(productRoot(), "name"); }
    QString productShortname() const { return tagValue(productRoot(), "shortname"); }
    QString productVersion() const { return tagValue(productRoot(), "version"); }
    QString productPlatform() const { return tagValue(productRoot(), "platform"); }
    QString productArchitecture() const { return tagValue(productRoot(), "architecture"); }
    QString productPlatformArchitecture() const;  // the service's directory for the two

    // These are what the host has said. The service knows this build under the platform name given here.
    QString thisProductName() const;
    QString thisProductVersion() const;
    static QString thisProductPlatform() { return "macosx"; }
    static QString thisProductArchitecture() { return "x86_64"; }
    bool isKelvaroProduct() const;
    bool isClient() const { return short_name_ == "kxclient" || short_name_ == "j4"; }

    // ---- Errors (errors.cpp). Texts are rich text.

    int errorCode() const { return error_; }
    QString errorMessage(const QString& detail) const;
    static QString networkErrorString(QNetworkReply::NetworkError error);
    void displayError(const QString& detail) const;
    void displayError(const QString& title, const QString& text, QMessageBox::Icon icon) const;

    // ---- Catalogs and their packages (catalog.cpp). A field that is missing reads as empty or 0.

    int setUpdatesXmlFile(const QString& catalogFile);
    int checkUpdatesXmlFile();  // removes the packages that don't apply to this installation

    static QString tagValue(const QDomNode& node, const QString& tag) { return node.firstChildElement(tag).text(); }
    static QString softwareUpdateName(const QDomNode& update) { return tagValue(update, "name"); }
    static QString softwareUpdateDescription(const QDomNode& update) { return tagValue(update, "description"); }
    static QString softwareUpdateVersion(const QDomNode& update) { return tagValue(update, "version"); }
    static QString softwareUpdateURL(const QDomNode& update) { return tagValue(update, "URL"); }
    static QString softwareUpdateSHA256(const QDomNode& update) { return tagValue(update, "sha256"); }
    static QString softwareUpdateVersionRequired(const QDomNode& update);
    static QString softwareUpdateProductRequired(const QDomNode& update);
    static QString softwareUpdatePlatformRequired(const QDomNode& update);
    static int softwareUpdatePointVersionRequired(const QDomNode& update);
    static qint64 softwareUpdateID(const QDomNode& update);
    static qint64 softwareUpdateObsoletesID(const QDomNode& update);
    static qint64 softwareUpdatePostdate(const QDomNode& update);  // seconds since 1970
    static double softwareUpdateSize(const QDomNode& update);      // bytes
    static unsigned long softwareUpdateState(const QDomNode& update);
    static bool isDownloadExtras(const QDomNode& update);
    static bool updateDeprecated(const QDomNode& update);

    bool updateInstalled(qint64 id) const;
    // An extra without a record counts as installed: only what is in use or was asked for is offered.
    bool updateInstalled(const QDomNode& update) const;
    QDomNodeList updatesInstalled();  // the records of updates and extras, as the file has them now

    // ---- The service (network.cpp, trust.cpp, check.cpp)

    QString freshensURL() const;
    QString downloadExtrasURL() const;
    bool catalogXMLAccessible() const;
    static bool urlExists(const QString& url);
    QString userAgent() const;
    // A certificate or public key of the service, from etc/tls while that copy is fresh or no other can be had.
    static QByteArray getKelvaroCertificate(const QString& name, const freshen::CHANNEL& channel = {});
    // `time` goes in as that of the caller's copy and comes back as the service's. Empty: failed or not modified.
    static QByteArray downloadFile(const QString& url, QDateTime& time, const freshen::CHANNEL& channel = {});
    // The packages that apply, installed or not: of the catalog file if one is set, else of the service's signed
    // catalogs. A failure or a cancel gives none.
    QDomNodeList updatesAvailable();
    void park();  // cancels a check

    // ---- The updater program (updater.cpp)

    static QString findSoftwareUpdateBinary(bool bundleOnly);
    int launchSoftwareUpdater(const QDomNodeList& updates);
    int launchSoftwareUpdater(const QString& catalogFile);  // may be empty; it is removed when the start fails
    // The callback ends the host once the updater runs. Without one the parent widget is closed.
    void setAppQuitCallback(void (*callback)(void*), void* data);
    // Asked before anything is installed. False: the host has told the user why it can't be stopped for that.
    void setStopQuestion(std::function<bool(const QString& title)> can_stop) { host_can_stop_ = std::move(can_stop); }
    // Called when the user has agreed, before the updater starts: it replaces files that the host's server uses. The
    // function returns when the server has ended.
    void setStopServer(std::function<void()> stop) { stop_server_ = std::move(stop); }
    // Copies the updater to a scratch directory, from where it can replace itself. The result is the copy's program.
    static QString createSoftwareUpdatePackage();
    static int rebuildDesktop();  // has the desktop read its list of applications again

    // ---- Downloading and installing (download.cpp, install.cpp)

    // The path of the package file, not verified yet; empty after a failure or a cancel.
    QString download(const QDomNode& update, bool& cancelled);
    // Verifies the package, unpacks it (an empty target is the product directory) and records it.
    int install(const QDomNode& update, const QString& package, const QString& target = {});
    bool isCached(const QString& path) const;
    // In a local installation the catalog and its packages come from an unpacked update file.
    bool isLocalInstallation() const { return !localInstallationDirname().isEmpty(); }
    QString localInstallationDirname() const;
    QString localInstallationFilename(const QDomNode& update) const;

    // ---- Download extras: the entries of the registered directories, named by their paths (extras.cpp)

    void addDownloadExtras(const QString& directory);
    void clearDownloadExtras() { extras_directories_.clear(); }
    bool haveDownloadExtras() const { return !extras_directories_.isEmpty(); }
    QDomElement findDownloadExtras(const QString& id) const;
    bool downloadExtrasInstalled(const QString& id) const;
    bool downloadExtrasInstalled(const QString& id, const QString& etag) const;
    bool downloadExtrasInstalled(const QDomNode& update) const;
    // These two record in memory: one extra, and all that lies at a path and has no record yet.
    int updateDownloadExtras(const QString& id, const QString& etag, qint64 time, qint64 size);
    int updateDownloadExtras(const QString& path);
    int addDummyDownloadExtras(const QString& id);  // leaves a placeholder, so that the next check offers the extra

    // ---- The menu and the schedule (menu.cpp)

    // Adds nothing without the updater program. The first "Check for Updates" entry starts the schedule.
    void appendMenuItems(QMenu* menu);
    void setupAutomaticCheckForUpdates();

Q_SIGNALS:
    // A check that the user didn't start has found something. The list also holds what is installed already.
    void softwareUpdatesAvailable(const QDomNodeList& updates);

public Q_SLOTS:
    void checkForUpdates();
    void configure();
    void autoCheckForUpdates();  // checks if that is due
    void installLocalUpdates();
    void installDownloadExtras();
    void updateDownloadExtras();  // brings the records in line with the registered directories
    void rebuildDownloadExtras();
    void cleanupCache();
    bool requestUsernameAndPassword(QWidget* parent = nullptr);
    static QList<QNetworkProxy> proxyForQuery(const QNetworkProxyQuery& query);  // never empty

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    int setError(int result) { return error_ = result; }

    static std::optional<QString> findEtcDirectory();  // in the working directory or up to three levels above it
    int setProductXmlFile(const QString& path);
    int createDefaultProductXmlFile();
    int checkProductXmlFile();
    int reloadProductXmlFile();
    int updateProductXmlFile();       // writes it
    void updateDownloadExtrasList();  // takes the directories from the product file, if it names any
    void createCache();
    bool identityKnown() const { return major_ >= 0 && minor_ >= 0 && !short_name_.isEmpty(); }
    QDomElement productRoot() const { return product_.firstChildElement("productinfo"); }
    QDomElement recordList(const QString& tag);  // made when it is missing
    void catchUpWithProductFile();
    void discardCatalogFile();
    QDomNodeList packages() const { return catalog_.elementsByTagName("package"); }
    bool anyToInstall(const QDomNodeList& updates) const;

    QProgressDialog* makeProgress(const QString& label, int maximum) const;
    QProgressDialog* showProgress(const QString& label, int maximum) const;
    void start(std::unique_ptr<freshen::TASK>& task, QProgressDialog* window, std::function<void(freshen::TASK&)> work,
               const std::function<void()>& then);
    void runAndWait(QProgressDialog* window, std::function<void(freshen::TASK&)> work);
    std::function<void(freshen::TASK&)> overNetwork(const std::function<void(const freshen::CHANNEL&)>& work) const;

    static void trustService(const freshen::CHANNEL& channel);
    QString catalogURL(const QString& directory) const;
    void fetchCatalogs(bool with_window, const std::function<void(const QString& problem)>& then);
    int combineCatalogs(const QDomDocument& product, const QDomDocument& extras);
    bool canBegin(bool asked);
    void reportFailedCheck(bool asked, const QString& text);
    void reportFailedLaunch() const;
    void offerUpdates(bool asked);
    bool prepareToInstall(const QString& title);
    void quitHost();

    int unpack(const QDomNode& update, const QString& package, const QString& target);
    void record(QDomNode update);
    std::set<QString> recordedExtras() const;  // their ids
    void pruneDownloadExtras();
    void recordExtrasDirectories();
    QAction* addMenuEntry(QMenu& menu, const QString& text, void (Freshen::*slot)());

    QWidget* const parent_;
    freshen::TIMING timing_;
    int error_ = freshen::NOT_SET_UP;

    QString short_name_, product_name_;
    int major_ = -1, minor_ = -1, point_version_ = 0;
    QString product_file_, catalog_file_, cache_directory_;
    QDomDocument product_, catalog_;
    bool product_changed_ = false;  // since it was read or written
    QStringList extras_directories_;

    QString proxy_user_, proxy_password_;
    std::function<void()> quit_host_, stop_server_;
    std::function<bool(const QString&)> host_can_stop_;

    std::map<QString, QAction*> actions_;  // by their texts; they are children of this object
    QAction* check_action_ = nullptr;
    FRESHENCONFIG schedule_;
    int check_timer_ = 0;

    bool user_decides_ = false;  // a dialog may be open, and no other is to follow
    std::unique_ptr<freshen::TASK> task_, scan_;
};
