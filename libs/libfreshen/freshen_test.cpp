/*
 * The tests drive the update object from the menu entry to the installed file, against a local
 * update service and a scripted user. A test packs archives, publishes them in signed catalogs and
 * triggers an entry with choose(); the program that this starts merely notes its arguments, and
 * playUpdater() then does the updater's part. Results are read from the disk, the records, the
 * messages in user.seen and the service's request log. Tests share the service, the working
 * directory, the environment, the configuration that was read and Qt's default TLS configuration.
 * So begin() has to reset the service and enter a new installation before it reads the
 * configuration and makes the host.
 */
#include "kxlib/system/start.h"
#include "kxwidgets/widgets.h"
#include "libs/libfreshen/testing/update_service.h"
#include "libs/libovserver/server_lock.h"

#include <QDialogButtonBox>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QInputDialog>
#include <QLineEdit>
#include <QMenu>
#include <QProgressBar>
#include <QScopeGuard>
#include <QSpinBox>
#include <QSslConfiguration>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>
#include <QTest>
#include <QTimeEdit>
#include <gmock/gmock.h>

using namespace freshen;
using namespace freshen::fixture;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

const std::string product_catalog = UPDATESERVICE::product_catalog, extras_catalog = UPDATESERVICE::extras_catalog;
// The id is the extra's path in the installation, and archives are unpacked at basepath. An
// archive for this one therefore holds heron/..., which ends up as lib/modules/heron/...
const std::string module_extra = "id='lib/modules/heron' basepath='lib/modules' type='additional software' etag='b'";

// The working directory is a small installation of its own for each test, and `host` is its update object.
class Update : public testing::Test {
protected:
    // The settings directory is moved into the scratch directory first, so that a run neither
    // reads nor changes the settings of whoever starts the tests.
    static void SetUpTestSuite()
    {
        scratch = std::make_unique<QTemporaryDir>();
        qputenv("XDG_CONFIG_HOME", scratch->filePath("settings").toUtf8());
        service = std::make_unique<UPDATESERVICE>(scratch->filePath("service").toStdString());
        // Kept from before the first update object exists, because checks add the service's
        // authority to the process-wide default. Tests put this value back to act like a newly
        // started process.
        trust_at_start = QSslConfiguration::defaultConfiguration();
    }
    static void TearDownTestSuite()
    {
        // The service works on files in the scratch directory, so it has to end before that is
        // removed.
        service.reset();
        scratch.reset();
    }
    void SetUp() override { begin(); }
    // The installation must not stay the working directory, since the scratch directory goes away
    // with the suite.
    void TearDown() override { fs::current_path(KX_TREE); }

    // Tests with a table call this again for each case, so that no case sees the files, requests,
    // messages or records of the one before. It leaves the user's answer and the on_window and
    // on_message hooks as they are.
    void begin()
    {
        // The count runs on over all tests of the process. Each installation gets a numbered
        // parent directory of its own, so tests can place things beside it, such as ../outside,
        // without meeting those of another test.
        static int made = 0;
        const fs::path root = scratch->filePath(QString("%1/product").arg(++made)).toStdString();
        service->reset();
        service->equip(root);
        fs::current_path(root);
        // What was read stays in force for the whole process, and an earlier case may have named
        // another service or none.
        KXReadConfiguration("etc/kx.conf");
        host = std::make_unique<Freshen>(nullptr, "orvane", 9, 1, 0, 0);
        host->addDownloadExtras("lib/modules");
        // Stands in for the end of the host: the count tells whether the updater was launched, and
        // the test process lives on.
        host->setAppQuitCallback([](void* count) { ++*static_cast<int*>(count); }, &quits);
        quits = 0;
        user.seen.clear();
    }

    // The automatic check that comes with the menu is switched off.
    void choose(const QString& entry)
    {
        // The schedule is overwritten as a whole, so what an earlier call or check has saved
        // doesn't reach this one.
        FreshenConfigDialog::saveToRegistry({.frequency = 0});
        QMenu menu;
        host->appendMenuItems(&menu);
        for (QAction* const action : menu.actions())
            if (action->text() == entry + "...") action->trigger();
        finish();
    }

    // Checks and scans go on beside the event loop, so the wait has to run that loop. A timeout is
    // reported, but the test continues.
    void finish() const
    {
        EXPECT_TRUE(QTest::qWaitFor([&] { return !host->isBusy(); }, 60'000));
    }

    void scan() const
    {
        host->updateDownloadExtras();
        finish();
    }

    // Publishes an archive of one file, with tar's further options.
    static void pack(const std::string& archive, const std::string& name, const std::string& options = "-z")
    {
        // The content is always "new", while tests write "old" or other words to the disk
        // beforehand. That way the content of a file tells whether it was installed.
        writeFile(service->files / "tree" / name, "new");
        // The options come before the member name, and an empty string gives a plain, uncompressed
        // archive. pack("p", "heron/module") makes a gzipped p with the single member
        // heron/module.
        runIn(service->files, "tar --format=pax " + options + " -C tree -cf " + archive + ' ' + name);
    }

    // Files beside a published one change how the service answers for it. The content of
    // NAME.moved is the location to which a request for NAME is redirected; other tests use
    // endings such as .silent, .cut and .broken.
    static void redirect(const std::string& name, const std::string& location)
    {
        writeFile(service->files / (name + ".moved"), location);
    }

    // Installs the one package of a catalog as the updater does. `at_step` is called whenever the progress bar moves.
    int installWatched(const std::string& package, const std::function<void(QProgressDialog&)>& at_step = {})
    {
        writeFile("catalog.xml", "<freshen>" + package + "</freshen>");
        host->setUpdatesXmlFile("catalog.xml");
        // The list holds installed packages too, so this also finds an extra that has no record.
        // It is empty if the package doesn't apply to the installation.
        const QDomNode update = host->updatesAvailable().at(0);
        bool cancelled = false;
        const QString file = host->download(update, cancelled);
        // The context of the timer and the connections. It is destroyed on return, and they go
        // with it, so none of them can use the captured references later.
        const QObject watcher;
        // install() makes its progress window itself and returns only when it is done. The timer
        // fires inside the event loop that install() runs, when the window is there to be found.
        QTimer::singleShot(0, &watcher, [&] {
            for (QWidget* const window : QApplication::topLevelWidgets())
                if (auto* const dialog = qobject_cast<QProgressDialog*>(window); dialog && at_step) {
                    QObject::connect(dialog->findChild<QProgressBar*>(), &QProgressBar::valueChanged, &watcher,
                                     [&at_step, dialog] { at_step(*dialog); });
                    // The signal reports changes only, so the value that the bar has already
                    // reached is passed on by hand.
                    at_step(*dialog);
                }
        });
        return host->install(update, file);
    }

    static void changeOneByte(const std::string& name, std::size_t at = 20)
    {
        std::string content = contentOf(service->files / name);
        // A byte that is 'A' becomes 'B' and all others become 'A', so the content differs in
        // every case while its length stays the same. at() throws if the file is too short.
        content.at(at) = content.at(at) == 'A' ? 'B' : 'A';
        writeFile(service->files / name, content);
    }

    static inline std::unique_ptr<QTemporaryDir> scratch;
    static inline std::unique_ptr<UPDATESERVICE> service;
    static inline QSslConfiguration trust_at_start;
    // Members are initialized in the order of their declaration, so the platform is set before
    // QApplication reads it; the comma makes the value 0. QApplication keeps a reference to argc,
    // which therefore has to be declared before it and outlive it.
    int argc = (qputenv("QT_QPA_PLATFORM", "offscreen"), 0);
    QApplication application{argc, nullptr};
    USER user;
    std::unique_ptr<Freshen> host;
    int quits = 0;
};

// The whole way of two packages, one update and one extra, with the answers No and Yes, a
// redirect, the cache and a second check that finds nothing more to do.
TEST_F(Update, whatAppliesIsOfferedDownloadedAndInstalled)
{
    pack("fix.pax.gz", "bin/fix");
    pack("heron.pax", "heron/module", "");
    pack("other.pax", "unwanted", "");
    writeFile(service->files / "fix.pax.gz.encoded", "");
    // The installation is version 9.1, so the package that requires 9.0 doesn't apply. An update
    // needs the same version, whereas the extra below may require the older 8.5.
    service->publish(product_catalog,
                     service->package("fix.pax.gz", "id='7'") + service->package("other.pax", "id='6'", "9.0"));
    // Neither of the two other packages may be fetched: lib/modules/x has no record and so counts
    // as installed, and lib/unregistered is not a directory that begin() has registered.
    service->publish(
        extras_catalog,
        service->package("heron.pax", module_extra, "8.5") +
            service->package("other.pax", "id='lib/modules/x' basepath='lib/modules' type='additional software'") +
            service->package("other.pax", "id='8' basepath='lib/unregistered'"));
    // Moved after publishing, so the catalog still has the old name with the right digest, and the
    // download has to follow the redirect.
    fs::rename(service->files / "heron.pax", service->files / "mirrored.pax");
    redirect("heron.pax", "/mirrored.pax");
    // An extra is replaced as a whole: this file must be gone afterwards, as the listing of
    // lib/modules checks.
    writeFile("lib/modules/heron/obsolete", "old");
    // Gives the heron directory a record with a digest of what is on disk. It differs from the
    // etag in the catalog, which is why the extra is offered.
    scan();

    user.answer = QMessageBox::No;
    choose("Check for Updates");
    EXPECT_EQ(user.seen,
              "There are software updates available for Kelvaro Orvane version 9.1 | Do you wish to install them?\n");
    EXPECT_EQ(quits, 0);

    user.answer = QMessageBox::Yes;
    choose("Check for Updates");
    EXPECT_THAT(user.seen, HasSubstr("version 9.1 will be stopped | Do you still wish to install them?"));
    ASSERT_EQ(quits, 1);
    ASSERT_EQ(playUpdater(), OK);
    EXPECT_EQ(contentOf("bin/fix"), "new");
    EXPECT_EQ(runIn("lib/modules", "find . -type f"), "./heron/module\n");
    EXPECT_THAT(service->requests(), Not(HasSubstr("other.pax")));
    EXPECT_THAT(service->requests(), HasSubstr("; Kelvaro Orvane) orvane/9.1"));

    user.seen.clear();
    choose("Check for Updates");
    EXPECT_EQ(user.seen, "Your software is up to date | \n");
    ASSERT_EQ(host->updatesInstalled().size(), 2);
    // The scan recorded the extra before the fix was installed, so the fix is the second record.
    const QDomNode fix = host->updatesInstalled().at(1);
    EXPECT_GT(Freshen::tagValue(fix, "installdate").toLongLong(), 0);

    bool cancelled = false;
    // The record serves as the package here. download() finds the file in the cache, and the
    // service has still seen a single request for it.
    EXPECT_TRUE(host->isCached(host->download(fix, cancelled)));
    EXPECT_EQ(countOf(service->requests(), "GET /fix.pax.gz"), 1u);
    choose("Clear Updates Cache");
    EXPECT_TRUE(fs::is_empty("cache"));
}

// Each case damages one part of a working service. The check must then report that cause in one
// message, offer nothing and not count as done.
TEST_F(Update, aCatalogThatFailsOffersNothingAndIsNeverUpToDate)
{
    const auto mark = [](const std::string& name) { writeFile(service->files / name, ""); };
    // The click waits until the extras catalog has been requested, which the marker leaves
    // unanswered, so the cancel arrives in the middle of a transfer. begin() doesn't take the hook
    // back, so this case has to stay the last.
    const auto cancelLater = [&] {
        mark(extras_catalog + ".silent");
        user.on_window = [](QWidget& window) {
            if (service->requests().find("/extras/") != std::string::npos) window.findChild<QPushButton*>()->click();
        };
    };
    constexpr char unsigned_catalog[] = "Signature verification failed.";
    // publish() signs what it writes, so the text that isn't XML passes the signature check and
    // fails in the parser. mark() empties a catalog under its old signature, which no longer fits.
    // The large one is 17 << 20 = 17825792 bytes and is refused during the transfer, before any
    // signature matters.
    const struct {
        const char* what;
        std::function<void()> spoil;
        int result;
        const char* shown;
    } cases[] = {
        {"changed catalog", [] { changeOneByte(product_catalog, 18); }, WRONG_SIGNATURE, unsigned_catalog},
        {"changed signature", [] { changeOneByte(product_catalog + ".sig"); }, WRONG_SIGNATURE, unsigned_catalog},
        {"changed extras", [] { changeOneByte(extras_catalog, 18); }, WRONG_SIGNATURE, unsigned_catalog},
        {"foreign key", [] { service->sign(product_catalog, "foreign"); }, WRONG_SIGNATURE, unsigned_catalog},
        {"no key", [] { fs::remove_all(service->files / "certificates"); }, WRONG_SIGNATURE, unsigned_catalog},
        {"empty catalog", [&] { mark(product_catalog); }, WRONG_SIGNATURE, unsigned_catalog},
        {"no signature", [] { fs::remove(service->files / (product_catalog + ".sig")); }, NO_CATALOG,
         "Error code was 404, The remote content was not found"},
        {"broken service", [&] { mark(product_catalog + ".broken"); }, NO_CATALOG, "Error code was 500,"},
        {"not XML", [] { service->publish(product_catalog, "<package>"); }, NO_CATALOG, "at line 1 and column"},
        {"cut", [&] { mark(product_catalog + ".cut"); }, NO_CATALOG, "Error code was 2,"},
        {"redirected to http", [] { redirect(product_catalog, "http://" + service->address + "/x"); }, NO_CATALOG,
         "Error code was 11,"},
        {"redirected to a file", [] { redirect(product_catalog, "file:///etc/passwd"); }, NO_CATALOG, "Error code was"},
        {"redirected in a circle", [] { redirect(product_catalog, "catalog.xml"); }, NO_CATALOG, "Error code was 10,"},
        {"redirected to a name that the certificate lacks",
         [] { redirect(product_catalog, "https://localhost:" + std::to_string(service->port) + "/x"); }, NO_CATALOG,
         "Error code was 6,"},
        {"too large", [] { fs::resize_file(service->files / product_catalog, 17 << 20); }, NO_CATALOG,
         "Error code was 299,"},
        {"silent",
         [&] {
             mark(product_catalog + ".silent");
             // Shortens the time that a silent service is given, so that the case doesn't wait for
             // the default.
             host->setTiming({.silence = 300ms});
         },
         NO_CATALOG, "Error code was 4,"},
        {"no https address",
         [] {
             writeFile("etc/kx.conf", "update_service = http://" + service->address + '\n');
             KXReadConfiguration("etc/kx.conf");
         },
         NO_CATALOG, "No update service is set up"},
        {"cancelled", cancelLater, OK, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        begin();
        pack("fix.pax", "bin/fix");
        service->publish(product_catalog, service->package("fix.pax", "id='7'"));
        c.spoil();
        choose("Check for Updates");
        EXPECT_EQ(host->errorCode(), c.result);
        EXPECT_THAT(user.seen, HasSubstr(c.shown));
        // Each message adds one line to user.seen. The count also covers the cancelled case, whose
        // empty text would match anything.
        EXPECT_EQ(countOf(user.seen, "\n"), *c.shown ? 1u : 0u) << user.seen;
        FRESHENCONFIG schedule;
        FreshenConfigDialog::loadFromRegistry(schedule);
        // choose() has just saved a schedule without a check time. A failed check must leave it
        // so, or the automatic one would wait a full period before it tries again.
        EXPECT_EQ(schedule.last_check_time, 0);
    }
}

// The updater is a process of its own, so neither the host's configuration nor its trust settings
// reach it; setup() has to get both from the installation.
TEST_F(Update, theUpdaterReadsItselfWhichServiceAndAuthorityToTrust)
{
    pack("fix.pax", "bin/fix");
    service->publish(product_catalog, service->package("fix.pax", "id='7'"));
    choose("Check for Updates");
    ASSERT_EQ(quits, 1) << user.seen;
    // The launched program runs beside the test, so its file may appear only after choose() has
    // returned.
    ASSERT_TRUE(waitUntil([] { return fs::exists("updater_arguments"); }));
    // The arguments are noted one to a line, and the last is the catalog's path. The newline is
    // cut off because it would become part of the path.
    const fs::path catalog = runIn(".", "tail -n1 updater_arguments | tr -d '\\n'");
    EXPECT_TRUE(fs::exists(catalog));
    // A process that has just been started knows neither.
    QSslConfiguration::setDefaultConfiguration(trust_at_start);
    // Makes the configuration in memory name no service. The installation's own etc/kx.conf is
    // untouched, and reading that is what lets the update succeed.
    writeFile("../other/etc/kx.conf", "update_service =\n");
    KXReadConfiguration("../other/etc/kx.conf");
    EXPECT_EQ(playUpdater(), OK);
    EXPECT_EQ(contentOf("bin/fix"), "new");
    EXPECT_FALSE(fs::exists(catalog.parent_path())) << "the directory made for the catalog";
}

TEST_F(Update, anUpdaterWithoutACatalogAsksTheServiceForWhatIsMissing)
{
    pack("heron.pax", "heron/module");
    service->publish(extras_catalog, service->package("heron.pax", module_extra));
    // Without this record the extra would count as installed, and the service's package would not
    // be offered as missing.
    host->addDummyDownloadExtras("lib/modules/heron");
    scan();
    // Made without an identity, as the updater program makes it; setup() then takes name and
    // version from the product file.
    Freshen updater(nullptr, {}, -1, -1, 0, 0);
    ASSERT_EQ(updater.setup(host->productDir() + "/etc/productinfo.xml", {}), OK);
    const QDomNodeList offered = updater.updatesAvailable();
    ASSERT_EQ(offered.size(), 1);
    bool cancelled = false;
    EXPECT_EQ(updater.install(offered.at(0), updater.download(offered.at(0), cancelled)), OK);
    EXPECT_EQ(contentOf("lib/modules/heron/module"), "new");
    // The updater has changed the product file behind the host's back. The host reads it again
    // when it is asked for the records.
    EXPECT_EQ(Freshen::softwareUpdateVersion(host->updatesInstalled().at(0)), "2") << "the host knows it too";
}

// The automatic check stays caught in its unanswered request. The user's check has to take its
// place instead of waiting for it or being turned away as busy.
TEST_F(Update, theUserNeedNotWaitForAnAutomaticCheckOfASilentService)
{
    const fs::path silent = service->files / (product_catalog + ".silent");
    writeFile(silent, "");
    host->checkForUpdates();
    ASSERT_TRUE(waitUntil([] { return !service->requests().empty(); }));
    // Removed once the first request has arrived, so that one remains unanswered while the next is
    // served normally.
    fs::remove(silent);
    choose("Check for Updates");
    EXPECT_EQ(user.seen, "Your software is up to date | \n");
}

TEST_F(Update, anAutomaticCheckAsksNothingOnTopOfAnOpenQuestion)
{
    pack("fix.pax", "bin/fix");
    service->publish(product_catalog, service->package("fix.pax", "id='7'"));
    const auto check = [&] {
        host->checkForUpdates();
        finish();
        return user.seen;
    };
    QDialog question;
    question.setModal(true);
    // An open modal dialog stands for any question that the program may be asking at the time. The
    // check still runs to its end but must not add a second one.
    question.show();
    EXPECT_EQ(check(), "");
    question.hide();
    EXPECT_THAT(check(), HasSubstr("Do you wish to install them?"));
}

// Three moments at which the installation can be held up: the host refuses, the server is running
// again when the updater begins, and the updater is gone after the server was stopped.
TEST_F(Update, nothingIsInstalledWhileTheHostCannotStopTheServer)
{
    pack("fix.pax", "bin/fix");
    service->publish(product_catalog, service->package("fix.pax", "id='7'"));
    host->setStopQuestion([](const QString&) { return false; });
    choose("Check for Updates");
    EXPECT_EQ(quits, 0);
    EXPECT_FALSE(fs::exists("updater_arguments"));

    host->setStopQuestion({});
    choose("Check for Updates");
    fs::create_directory("lock");
    // Taken after the launch and before the updater's part, as if the server had been started in
    // between. Files that it uses must not be replaced, so nothing is unpacked.
    SERVERLOCK server;  // somebody has started it again
    ASSERT_EQ(server.take(), SERVERLOCK::TAKEN);
    EXPECT_EQ(playUpdater(), NOT_EXTRACTED);
    EXPECT_FALSE(fs::exists("bin/fix"));
    server.removeFile();

    user.seen.clear();
    // This runs after the user has agreed and before the launch, so the failure comes when the
    // server is already down. The message has to say so in addition to the cause.
    host->setStopServer([] { fs::remove_all("Kelvaro Updater.app"); });
    choose("Check for Updates");
    EXPECT_THAT(user.seen, HasSubstr("Could not find the Software Update program<p>The server is stopped"));
    user.seen.clear();
    // Called directly, because the menu gets no entries when the updater program is missing.
    host->installDownloadExtras();
    EXPECT_THAT(user.seen, HasSubstr("Could not find the Software Update program"));
}

TEST_F(Update, aScanEndsWithItsWindowOrItsObject)
{
    writeFile("lib/modules/large", "");
    fs::resize_file("lib/modules/large", 100LL << 30);  // sparse; reading it takes a minute
    // Closing the window counts as a cancel, and the file that was being read must not get a
    // record with a digest of its first part.
    user.on_window = [](QWidget& window) { window.close(); };
    scan();
    EXPECT_EQ(host->updatesInstalled().size(), 0) << "a file that was not read to its end";

    host->updateDownloadExtras();
    QTest::qWait(50);
    QElapsedTimer clock;
    clock.start();
    host.reset();
    // Far below the time for reading the whole file, so a destructor that let the scan run to its
    // end would fail here.
    EXPECT_LT(clock.elapsed(), 5000);
}

TEST_F(Update, aPackageThatFailsInstallsNothingAndLosesNothing)
{
    const auto extra = [](const std::string& id, const std::string& basepath) {
        return "id='" + id + "' basepath='" + basepath + "' type='additional software' etag='b'";
    };
    // Cuts the package to an eighth of its size, which ends it in the middle of its data.
    const auto shorten = [] { fs::resize_file(service->files / "p", fs::file_size(service->files / "p") / 8); };
    // before_digest runs before the package is published, so the digest fits the spoiled file and
    // the failure comes from unpacking. after_digest runs later, so download or verification has
    // to notice. "cut archive" packs without compression, which makes the cut hit the archive
    // itself and not the gzip layer. "name leads out" puts ../../../ before the member's name, and
    // -P keeps tar from stripping it.
    const struct {
        const char* what;
        int result;
        std::function<void()> before_digest, after_digest;
        std::string attributes = module_extra;
    } cases[] = {
        {"changed", WRONG_DIGEST, {}, [] { changeOneByte("p"); }},
        {"cut download", DOWNLOAD_FAILED, {}, [] { writeFile(service->files / "p.cut", ""); }},
        {"cut gzip", NOT_DECOMPRESSED, shorten},
        {"cut archive", DAMAGED_ARCHIVE, [&] { pack("p", "heron/module", ""), shorten(); }},
        {"name leads out", NOT_EXTRACTED, [] { pack("p", "heron/module", "-P --transform s,^,../../../,"); }},
        {"the extra is not in it", NOT_EXTRACTED, [] { pack("p", "heron/module", "--no-recursion --exclude=module"); }},
        {"basepath leads out", NOT_EXTRACTED, {}, {}, "id='7' basepath='../outside'"},
        {"absolute basepath", NOT_EXTRACTED, {}, {}, "id='7' basepath='" + scratch->path().toStdString() + "'"},
        {"basepath through a link", NOT_EXTRACTED, {}, {}, "id='7' basepath='link/made'"},
        {"id leads out", NOT_EXTRACTED, {}, {}, extra("../outside", "lib/modules")},
        {"id is the product", NOT_EXTRACTED, {}, {}, extra(".", "lib/modules")},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        begin();
        writeFile("lib/modules/heron/module", "old");
        writeFile("../outside/file", "foreign");
        // Leads to the directory beside the installation, so the basepath link/made looks as if it
        // lay inside but would be created in ../outside.
        fs::create_symlink("../outside", "link");
        // Extras without a record count as installed. The odd ids need one as well, or their
        // packages would not get as far as the updater.
        for (const char* id : {"lib/modules/heron", "../outside", "."}) host->addDummyDownloadExtras(id);
        pack("p", "heron/module");
        if (c.before_digest) c.before_digest();
        service->publish(product_catalog, service->package("p", c.attributes));
        if (c.after_digest) c.after_digest();
        // Lists names and contents of the foreign directory, the libraries and the product file,
        // so an added, removed or changed file shows in the comparison, and so does a new record.
        const std::string listing =
            "find outside product/lib product/etc/productinfo.xml -print -type f -exec cat {} ';'";
        const std::string before = runIn("..", listing);
        choose("Check for Updates");
        ASSERT_EQ(quits, 1) << user.seen;
        EXPECT_EQ(playUpdater(), c.result);
        EXPECT_EQ(runIn("..", listing), before);
        // Nothing may be left beside the installation either, such as a directory used for
        // unpacking.
        EXPECT_EQ(runIn("..", "ls -A"), "outside\nproduct\n");
        // A download that breaks off leaves no file, while a complete package stays in the cache
        // even if it is refused afterwards.
        EXPECT_EQ(fs::is_empty("cache"), c.result == DOWNLOAD_FAILED);
    }
}

// Steps 1 to 3 of the progress bar come before the old files are replaced, so a cancel at any of
// them must leave files and records as they were.
TEST_F(Update, aCancelEndsAnInstallationBeforeItChangesAnything)
{
    writeFile("lib/modules/heron/module", "old");
    pack("p", "heron/module");
    for (const int step : {1, 2, 3}) {
        const auto cancel = [step](QProgressDialog& dialog) {
            if (dialog.value() == step) dialog.findChild<QPushButton*>()->click();
        };
        EXPECT_EQ(installWatched(service->package("p", module_extra), cancel), CANCELLED) << step;
        // The cancel is the return value only; it isn't left behind as an error.
        EXPECT_EQ(host->errorCode(), OK);
        EXPECT_EQ(contentOf("lib/modules/heron/module"), "old");
        EXPECT_EQ(host->updatesInstalled().size(), 0);
    }
}

TEST_F(Update, aPackageThatIsExchangedAfterItsDigestWasTakenIsNotInstalled)
{
    pack("p", "bin/fix");
    pack("forged", "bin/forged");
    const auto exchange = [](QProgressDialog& dialog) {
        // At step 2 the digest has been taken. install() must go on with the content that it
        // verified and not read the path in the cache again.
        if (dialog.value() == 2) writeFile("cache/p", contentOf(service->files / "forged"));
    };
    EXPECT_EQ(installWatched(service->package("p", "id='7'"), exchange), OK);
    // Proves that the exchange took place; without it the test would pass even if the hook never
    // ran.
    EXPECT_EQ(contentOf("cache/p"), contentOf(service->files / "forged"));
    EXPECT_EQ(runIn("bin", "ls"), "fix\n");
}

// The link itself has to give way to a real directory. Following it would overwrite or delete the
// egret extra, which must keep its "another".
TEST_F(Update, anExtraThatIsALinkIsReplacedWithoutWhatItLeadsTo)
{
    writeFile("lib/modules/egret/module", "another");
    fs::create_symlink("egret", "lib/modules/heron");
    pack("p", "heron/module");
    EXPECT_EQ(installWatched(service->package("p", module_extra)), OK);
    EXPECT_EQ(runIn("lib/modules", "ls -A && cat egret/module heron/module"), "egret\nheron\nanothernew");
}

// Plain updates are withheld only if two things hold together: the working directory is the usual
// place, and the host named in the environment can be found. Then 1 of the 2 packages is kept,
// otherwise both.
TEST_F(Update, theMakersOwnInstallationsTakeExtrasOnly)
{
    const fs::path elsewhere = fs::current_path(), usual = elsewhere / "Applications/Kelvaro/orvane64";
    fs::create_directories(usual);
    pack("p", "bin/fix");
    const std::string catalog =
        "<freshen>" + service->package("p", "id='7'") + service->package("p", module_extra) + "</freshen>";
    const struct {
        fs::path directory;
        const char* marker;
        int kept;
    } cases[] = {{usual, "localhost", 1}, {elsewhere, "localhost", 2}, {usual, "no..name", 2}, {usual, "", 2}};
    // The catalog's path is absolute because the working directory changes between cases. The last
    // case leaves the variable empty, with which nothing is withheld.
    for (const auto& c : cases) {
        fs::current_path(c.directory);
        qputenv("KX_INHOUSE_HOST", c.marker);
        writeFile(elsewhere / "catalog.xml", catalog);
        EXPECT_EQ(host->setUpdatesXmlFile(QString::fromStdString(elsewhere / "catalog.xml")), OK);
        const QDomNodeList kept = host->updatesAvailable();
        EXPECT_EQ(kept.size(), c.kept) << c.directory << c.marker;
        // The extra stands last in the catalog, so it is the last one kept whether or not the
        // update before it was dropped.
        EXPECT_TRUE(Freshen::isDownloadExtras(kept.at(kept.size() - 1)));
    }
}

TEST_F(Update, theUpdaterRunsFromACopyAndRefreshesTheDesktop)
{
    // remove() returns true only if the file was there, so this waits for a run and at the same
    // time clears its trace for the next.
    const auto hasRun = [] { return waitUntil([] { return fs::remove("updater_arguments"); }, 30s); };
    const fs::path copy = Freshen::createSoftwareUpdatePackage().toStdString();
    ASSERT_THAT(copy.string(), testing::EndsWith("/Kelvaro Updater.app/Contents/MacOS/freshen"));
    // With the original gone, the program that runs next can only be the copy. It also makes the
    // second attempt to copy return an empty path.
    fs::remove_all("Kelvaro Updater.app");
    runIn(".", KXShellWord(copy));
    EXPECT_TRUE(hasRun());
    EXPECT_EQ(Freshen::createSoftwareUpdatePackage(), "");

    const auto restore_path = qScopeGuard([path = qgetenv("PATH")] { qputenv("PATH", path); });
    // The search path now holds nothing but the installation, so the desktop's tool is missing
    // until the test writes its own. That script uses only the shell's built-in ':' and a
    // redirection, since other commands could not be found either.
    qputenv("PATH", fs::current_path().c_str());
    EXPECT_EQ(Freshen::rebuildDesktop(), UPDATER_NOT_STARTED);
    writeFile("update-desktop-database", "#!/bin/sh\n: >updater_arguments\n");
    fs::permissions("update-desktop-database", fs::perms::owner_all);
    EXPECT_EQ(Freshen::rebuildDesktop(), OK);
    EXPECT_TRUE(hasRun());
    // Three levels up from the MacOS directory is the scratch directory that holds the copied
    // bundle. It lies outside the suite's own and has to be removed here.
    fs::remove_all(fs::weakly_canonical(copy.parent_path() / "../../.."));
}

TEST_F(Update, theSystemsProxyGetsThePasswordThatTheUserTypes)
{
    QTcpServer proxy;
    ASSERT_TRUE(proxy.listen(QHostAddress::LocalHost));
    std::string heard;
    // A proxy that refuses whatever it is sent and asks for a Basic login, so that the user is
    // asked and the login turns up in `heard`.
    QObject::connect(&proxy, &QTcpServer::newConnection, [&] {
        QTcpSocket* const client = proxy.nextPendingConnection();
        QObject::connect(client, &QTcpSocket::readyRead, [&heard, client] {
            heard += client->readAll().toStdString();
            client->write("HTTP/1.1 407 No\r\nProxy-Authenticate: Basic realm=\"shop\"\r\nContent-Length: 0\r\n\r\n");
        });
    });
    int prompts = 0;
    user.on_window = [&](QWidget& window) {
        auto* const prompt = qobject_cast<QInputDialog*>(&window);
        if (!prompt) return;
        // The first two prompts are for the name and the password. The third comes because the
        // proxy refused them, and rejecting it ends what would otherwise go on without end.
        if (++prompts > 2) return prompt->reject();
        prompt->setTextValue(prompt->textEchoMode() == QLineEdit::Password ? "secret" : "ann");
        prompt->accept();
    };
    writeFile("etc/kx.conf", "update_service = updates.example\n");
    KXReadConfiguration("etc/kx.conf");
    // The variable from which the system's proxy settings are taken here. It is removed at the
    // end, as later tests have to reach the local service directly.
    qputenv("https_proxy", "http://127.0.0.1:" + QByteArray::number(proxy.serverPort()));
    choose("Check for Updates");
    EXPECT_THAT(heard, HasSubstr("CONNECT updates.example:443"));
    EXPECT_THAT(heard, HasSubstr("Basic " + QByteArray("ann:secret").toBase64().toStdString()));
    EXPECT_THAT(user.seen, HasSubstr("Error code was 105"));
    EXPECT_EQ(prompts, 3) << "a password that was refused is asked for again";
    qunsetenv("https_proxy");
}

// An update needs exactly version 9.1 and a required point version of at least 2, so 3 is kept and
// 1 is dropped. An extra needs a version up to 9.1, and its point version counts only if the
// versions are equal: 9.0 with 7 is kept, 9.1 with 3 is dropped. 10.0 is dropped because versions
// compare as numbers, not as text.
TEST_F(Update, keepsThePackagesThatApply)
{
    // The installation is version 9.1 with point version 2.
    // clang-format off
    const struct { const char *type, *version; int point; const char *product, *url, *deprecated; int result, kept; } cases[] = {
        {"",                    "9.1",  2, "orvane", "/macosx/p", "",     OK,             1},
        {"",                    "9.1",  3, "orvane", "/macosx/p", "no",   OK,             1},
        {"",                    "9.1",  1, "orvane", "/macosx/p", "",     OK,             0},
        {"",                    "9.0",  2, "quenta", "/macosx/p", "",     OK,             0},
        {"",                    "9.1",  2, "orvane", "/win64/p",  "True", OK,             0},
        {"",                    "9.1",  2, "quenta", "/macosx/p", "",     OTHER_PRODUCT,  0},
        {"",                    "9.1",  2, "orvane", "/win64/p",  "",     OTHER_PLATFORM, 0},
        {"additional software", "9.0",  7, "",       "/macosx/p", "",     OK,             1},
        {"additional software", "9.1",  2, "",       "/macosx/p", "",     OK,             1},
        {"additional software", "9.1",  3, "",       "/macosx/p", "",     OK,             0},
        {"additional software", "10.0", 0, "",       "/macosx/p", "",     OK,             0},
    };
    // clang-format on
    host->setProductInformation("orvane", 9, 1, 2, 0);
    // A foreign product or platform is an error only in a package that would apply otherwise. With
    // version 9.0 or marked as deprecated, such a package is dropped and the result stays OK.
    for (const auto& c : cases) {
        const QString catalog =
            QString("<freshen><package type='%1'><versionRequired>%2</versionRequired>"
                    "<pointVersionRequired>%3</pointVersionRequired><productRequired>%4"
                    "</productRequired><URL>%5</URL><deprecated>%6</deprecated></package></freshen>")
                .arg(c.type, c.version, QString::number(c.point), c.product, c.url, c.deprecated);
        writeFile("catalog.xml", catalog.toStdString());
        EXPECT_EQ(host->setUpdatesXmlFile("catalog.xml"), c.result) << catalog.toStdString();
        EXPECT_EQ(host->updatesAvailable().size(), c.kept) << catalog.toStdString();
    }
}

TEST_F(Update, aLocalFileIsVerifiedAndInstalledWithoutDownloads)
{
    // The progress window has to be hidden before a message appears, as it would cover it.
    user.on_message = [] {
        for (const QWidget* const window : QApplication::topLevelWidgets())
            EXPECT_FALSE(window->isVisible() && qobject_cast<const QProgressDialog*>(window)) << "hides the message";
    };
    user.on_window = [](QWidget& window) {
        if (!qobject_cast<QFileDialog*>(&window)) return;
        // This is the name field of Qt's own file dialog, found by its object name. accept() isn't
        // public in QFileDialog, so it is called through the base class; being virtual, it still
        // runs the file dialog's version.
        window.findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(service->files / "update.pax"));
        static_cast<QDialog&>(window).accept();
    };
    // `members` is appended to a shell command, so a caller can let further commands follow. One
    // uses this to overwrite the finished archive with the first 50 bytes of a package.
    const auto offer = [&](const std::string& members) {
        runIn(service->files, "tar --format=pax -cf update.pax " + members);
        user.seen.clear();
        choose("Install Local Updates");
        return user.seen;
    };
    const std::string all = "catalog.xml catalog.xml.sig fix.pax";
    pack("fix.pax", "bin/fix");
    service->publish("catalog.xml", service->package("fix.pax", "id='7'"));
    EXPECT_THAT(offer("fix.pax"), HasSubstr("Failed to load catalog from file"));
    EXPECT_THAT(offer("fix.pax && head -c 50 fix.pax >update.pax"), HasSubstr("Archive is damaged for update.pax"));
    service->sign("catalog.xml", "foreign");
    EXPECT_THAT(offer(all), HasSubstr("Signature verification failed."));
    fs::resize_file(service->files / "catalog.xml", 17 << 20);
    EXPECT_THAT(offer(all), HasSubstr("Failed to load catalog from file"));
    // Writes and signs the catalog anew, which undoes both the foreign signature and the excessive
    // size.
    service->publish("catalog.xml", service->package("fix.pax", "id='7'"));
    offer(all);
    ASSERT_EQ(quits, 1) << user.seen;
    EXPECT_EQ(playUpdater(), OK);
    EXPECT_EQ(contentOf("bin/fix"), "new");
    EXPECT_THAT(service->requests(), Not(HasSubstr("fix.pax")));
    EXPECT_THAT(offer(all), HasSubstr("Your software is up to date"));
}

// A scan adds records for new extras and drops those of vanished ones but doesn't touch the
// others. Only a rebuild takes the digests again.
TEST_F(Update, recordsFollowTheExtrasOnDiskAndTheProduct)
{
    const auto etag = [&](const char* id) { return host->findDownloadExtras(id).attribute("etag").toStdString(); };
    writeFile("lib/modules/a", "first");
    writeFile("lib/modules/b/part", "second");
    host->addDummyDownloadExtras("lib/modules/wanted");
    scan();
    // sha256sum prints the digest as 64 hexadecimal digits before the file's name. For an extra
    // that is a single file, this is its etag.
    const std::string first = runIn(".", "sha256sum lib/modules/a").substr(0, 64);
    EXPECT_EQ(etag("lib/modules/a"), first);
    // The size of a directory is that of its files, here the 6 bytes of "second".
    EXPECT_EQ(Freshen::softwareUpdateSize(host->findDownloadExtras("lib/modules/b")), 6);

    writeFile("lib/modules/a", "changed");
    fs::remove_all("lib/modules/b");
    host = std::make_unique<Freshen>(nullptr, "orvane", 9, 1, 0, 0);  // it finds the directories in the file
    scan();
    host->addDummyDownloadExtras("lib/modules/a");
    // The file has changed, but the record still tells what was recorded at first. Neither the
    // scan nor the placeholder replaces a record that exists.
    EXPECT_EQ(etag("lib/modules/a"), first);
    EXPECT_EQ(etag("lib/modules/wanted"), "1234");
    // The records of a and the placeholder remain; b went with its directory. The rebuild below
    // also drops the placeholder, as nothing lies at its path.
    EXPECT_EQ(host->updatesInstalled().size(), 2);

    host->rebuildDownloadExtras();
    finish();
    EXPECT_EQ(etag("lib/modules/a"), runIn(".", "sha256sum lib/modules/a").substr(0, 64));
    EXPECT_EQ(host->updatesInstalled().size(), 1);

    EXPECT_EQ(host->setProductInformation("orvane", 9, 2, 0, 0), OK);
    EXPECT_EQ(host->productVersion(), "9.2");
    // The product file described 9.1, so it is replaced by a new one for 9.2, which has no records
    // yet.
    EXPECT_EQ(host->updatesInstalled().size(), 0);
}

TEST_F(Update, trustFilesAreFetchedAgainWhenTheyAreOld)
{
    const auto get = [](const char* name) { return Freshen::getKelvaroCertificate(name).toStdString(); };
    ASSERT_TRUE(host->catalogXMLAccessible());
    const std::string key = contentOf(service->directory / "signing.pubkey");
    // Dates the service's key far back, so a copy that carries this date counts as old however
    // recently it was fetched. The service is asked again and answers 304, and the copy is used.
    runIn(service->files, "touch -d '7 years ago' certificates/dongleCA.pubkey");
    EXPECT_EQ(get("dongleCA.pubkey"), key);
    EXPECT_EQ(get("dongleCA.pubkey"), key);
    EXPECT_THAT(service->requests(), HasSubstr("dongleCA.pubkey 304"));

    // A page that is no key must neither be returned nor overwrite the good copy.
    writeFile(service->files / "certificates/dongleCA.pubkey", "<html>Closed for maintenance</html>");
    EXPECT_EQ(get("dongleCA.pubkey"), key);
    EXPECT_EQ(contentOf("etc/tls/dongleCA.pubkey"), key);

    // The service now has a different key, so the result shows which of the two was used. A copy
    // that is 4 years old still counts as fresh and one of 6 years doesn't.
    runIn(service->files, "openssl ec -in ../foreign.key -pubout -out certificates/dongleCA.pubkey");
    runIn(".", "touch -d '4 years ago' etc/tls/dongleCA.pubkey");
    EXPECT_EQ(get("dongleCA.pubkey"), key);
    runIn(".", "touch -d '6 years ago' etc/tls/dongleCA.pubkey");
    EXPECT_EQ(get("dongleCA.pubkey"), contentOf(service->files / "certificates/dongleCA.pubkey"));

    // The file's date is recent, so it is the certificate's own end that makes this copy due for
    // replacement. It is used all the same until the service has another.
    runIn(".", "cp " + KXShellWord(service->directory / "server.pem") +
                   " etc/tls/a.pem && touch -d yesterday etc/tls/a.pem");
    EXPECT_EQ(get("a.pem"), contentOf(service->directory / "server.pem")) << "it expires soon, but there is no other";
    fs::copy(service->directory / "ca.pem", service->files / "certificates/a.pem");
    EXPECT_EQ(get("a.pem"), contentOf(service->directory / "ca.pem"));
}

TEST_F(Update, anAuthorityThatExpiresSoonVouchesForItsSuccessor)
{
    const std::string successor = contentOf(service->directory / "ca.pem");
    writeFile(service->files / "certificates/kelvaro_freshen_ca.pem", successor);
    // Made with the same key and name as the successor, so it still verifies the service's
    // certificate. That lets the replacement be fetched over a connection that the old one vouches
    // for, while it is valid for 9 more days.
    runIn("etc/tls", "openssl req -x509 -key " + KXShellWord(service->directory / "ca.key") +
                         " -subj /CN=test-ca -days 9 -out kelvaro_freshen_ca.pem && touch -d yesterday *.pem");
    QSslConfiguration::setDefaultConfiguration(trust_at_start);
    choose("Check for Updates");
    EXPECT_THAT(user.seen, HasSubstr("up to date"));
    EXPECT_EQ(contentOf("etc/tls/kelvaro_freshen_ca.pem"), successor);
}

TEST_F(Update, checksOnTheScheduleThatTheUserHasSet)
{
    const auto at = [](int day, int hour) { return QDateTime(QDate(2024, 1, day), QTime(hour, 0)).toSecsSinceEpoch(); };
    std::int64_t now = at(1, 12);  // a Monday
    int looks_at_clock = 0, notices = 0;
    host->setTiming({.schedule_poll = 5ms, .clock = [&] { return ++looks_at_clock, now; }});
    QObject::connect(host.get(), &Freshen::softwareUpdatesAvailable, [&] { ++notices; });
    // Sets the time and waits until the clock has been read several times, so the schedule has
    // looked at the new time before the notices are counted.
    const auto noticesAt = [&](std::int64_t time) {
        now = time;
        looks_at_clock = 0;
        EXPECT_TRUE(QTest::qWaitFor([&] { return looks_at_clock > 3; }, 60'000));
        return notices;
    };
    pack("fix.pax", "bin/fix");
    service->publish(product_catalog, service->package("fix.pax", "id='7'"));
    user.on_window = [](QWidget& window) {
        auto* const dialog = qobject_cast<FreshenConfigDialog*>(&window);
        if (!dialog) return;
        // The schedule is off when the dialog opens, as choose() has saved it so, and the time of
        // day is hidden until a period is chosen.
        EXPECT_FALSE(dialog->findChild<QTimeEdit*>()->isVisible());
        dialog->findChild<QComboBox*>("onoff_combo")->setCurrentText("Every");
        dialog->findChild<QSpinBox*>()->setValue(2);
        dialog->findChild<DaysCombo*>()->setCurrentText("Wednesday");
        dialog->findChild<QTimeEdit*>()->setTime(QTime(15, 0));
        dialog->findChild<QAbstractButton*>("popup_notify_check")->click();
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
    };
    choose("Update Options");
    // No check has been made yet, so one is due at once. The schedule is every second Wednesday at
    // 15:00: on the 3rd, the first Wednesday, nothing happens, and on the 10th the check comes at
    // 15:00 but not at 14:00.
    EXPECT_EQ(noticesAt(at(1, 12)), 1);
    EXPECT_EQ(noticesAt(at(3, 16)), 1);
    EXPECT_EQ(noticesAt(at(10, 14)), 1);
    EXPECT_EQ(noticesAt(at(10, 15)), 2);

    // A check that fails shows nothing and is tried again.
    fs::remove(service->files / product_catalog);
    user.on_window = [](QWidget& window) { ADD_FAILURE() << window.windowTitle().toStdString(); };
    // The 24th is two weeks after the last success, so a check is due but fails, and the count
    // stays at 2. As it didn't count as done, the one at 16:00 follows without waiting for another
    // Wednesday.
    EXPECT_EQ(noticesAt(at(24, 15)), 2);
    service->publish(product_catalog, service->package("fix.pax", "id='7'"));
    EXPECT_EQ(noticesAt(at(24, 16)), 3);
    EXPECT_EQ(user.seen, "");
}

TEST_F(Update, theMenuNeedsTheUpdaterAndAProduct)
{
    // Joins the texts of the entries. The separator has none, so a menu that got anything begins
    // with a lone '|'.
    const auto entries = [&] {
        QMenu menu;
        host->appendMenuItems(&menu);
        QString texts;
        for (const QAction* action : menu.actions()) texts += action->text() + '|';
        return texts.toStdString();
    };
    EXPECT_EQ(entries(),
              "|Update Options...|Check for Updates...|Install Local Updates...|Install Additional Software...|"
              "Rebuild Additional Software...|Clear Updates Cache...|");
    // The service has no catalog for this name, so the entries that depend on it are left out
    // until one is published.
    host = std::make_unique<Freshen>(nullptr, "foreign", 9, 1, 0, 0);
    EXPECT_EQ(entries(), "|Install Local Updates...|Clear Updates Cache...|");
    service->publish("foreign/9.1/macosx/catalog.xml", "");
    // The entry for checks starts the schedule when it first appears, so that is switched off
    // beforehand.
    FreshenConfigDialog::saveToRegistry({.frequency = 0});
    EXPECT_THAT(entries(), HasSubstr("Check for Updates"));
    host->disable();
    EXPECT_EQ(entries(), "|");

    // The program is there but can't be executed, so the start itself fails, and the catalog file
    // that was handed over must not be left behind.
    fs::permissions("Kelvaro Updater.app/Contents/MacOS/freshen", fs::perms::owner_read);
    writeFile("catalog.xml", "");
    EXPECT_EQ(host->launchSoftwareUpdater(QString("catalog.xml")), UPDATER_NOT_STARTED);
    EXPECT_FALSE(fs::exists("catalog.xml"));
    fs::remove_all("Kelvaro Updater.app");
    EXPECT_EQ(entries(), "");
}

}  // namespace
