/*
 * Follows one driver module from its absence to a printed page. The manager's window runs in the
 * test's process with a real daemon, while a local update service and mail server stand in for the
 * outside world. Adding a printer makes the daemon miss the module, the manager records the
 * demand, and the next check finds the package, mails the administrator and ends the program for
 * the installation. The steps depend on each other, so their order matters.
 */
#include "kxlib/items/user.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "libs/libfreshen/testing/update_service.h"
#include "libs/libovserver/database.h"
#include "programs/servercontrol/server_control.h"
#include "programs/servercontrol/updates.h"
#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"

#include <QScopeGuard>
#include <QTest>
#include <gmock/gmock.h>

using namespace freshen::fixture;
using testing::Contains;
using testing::Field;
using testing::HasSubstr;
using testing::Not;

namespace {

TEST(Updates, aModuleThatTheServerAsksForArrivesAndItsDriverPrints)
{
    INSTALLATION server;
    server.addStandIns();
    const MAILSERVER post(server.root / "mail");
    const UPDATESERVICE service(server.root / "service");
    service.reset();
    service.equip(server.root);
    // The module leaves the installation and becomes a package of the service.
    runIn(server.root, "tar --format=pax -czhf service/files/module.pax.gz -C lib/epson/plugins scf9300 && "
                       "rm -r lib/epson/plugins/scf9300");
    // The id is the directory that was just removed. It ties the package to the daemon's demand,
    // and installedUpdates() looks for that path.
    service.publish(UPDATESERVICE::extras_catalog,
                    service.package("module.pax.gz", "id='lib/epson/plugins/scf9300' basepath='lib/epson/plugins' "
                                                     "type='additional software' etag='first'"));

    fs::current_path(server.root);
    // Declared before the application and the window, so it runs after both are destroyed. The
    // pool must be idle before the store closes.
    const auto leave = qScopeGuard([] {
        threadpoolAbort();
        EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
        KXCloseDB();
        fs::current_path(KX_TREE);
    });
    qputenv("XDG_CONFIG_HOME", (server.root / "settings").c_str());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    int argc = 0;
    QApplication application(argc, nullptr);
    KXReadConfiguration("etc/kx.conf");
    ASSERT_EQ(InitialiseDatabase(false, KXDB_READER, {}), 0);
    USER user;
    // Handles events while it waits; the window could neither start the daemon nor read its output
    // otherwise.
    const auto waitFor = [](const auto& done) { return QTest::qWaitFor(done, 120'000); };

    manager::ServerControl window;
    window.show();
    window.startOnLaunch();
    // The check at the start must be over before the module is missed. Only then does the mail at
    // the end come from the second check.
    ASSERT_TRUE(waitFor([&] { return service.requests().find("/extras/") != std::string::npos; }));
    ASSERT_TRUE(waitFor([&] { return server.log().find("Initialisation complete") != std::string::npos; }));
    change<TYPE_SYSTEMSETTINGS>(server, [&](SYSTEMSETTINGS& settings) { settings.mail_server = post.address; });
    add<TYPE_USERACCOUNT>(server, "Users",
                          {{.name = "root", .email = "chief@example.com", .events = {NOTIFY_UPDATES_AVAILABLE}}});
    const std::string driver = "diz-iruvo-ze-d9300-uvi";
    // The first attempt has to fail: the missing plugin is what makes the daemon ask for the
    // module.
    EXPECT_THAT(ADDEDPRINTER(server, driver).said, HasSubstr("EPHR_KG10.plugin does not exist"));
    // The demand travels from the daemon through the manager into this file, so it appears some
    // time after the printer was added.
    ASSERT_TRUE(waitFor([] { return contentOf("etc/productinfo.xml").find("scf9300") != std::string::npos; }));
    EXPECT_EQ(user.seen, "") << "the check at the start has found nothing that is in use";
    Freshen records(nullptr, "orvane", 9, 1, 0, 0);
    const auto installed = [&] { return manager::installedUpdates(records); };
    EXPECT_THAT(installed(), Not(Contains(Field(&manager::INSTALLEDUPDATE::name, "scf9300")))) << "it is missing";

    // Confirming the options makes a check due. The user agrees to install, which ends the program.
    user.on_window = [](QWidget& other) {
        if (auto* const dialog = qobject_cast<FreshenConfigDialog*>(&other)) dialog->accept();
    };
    // The action is triggered from the event loop in exec(), since a dialog opened directly here
    // would hold up the lines below.
    for (const QMenu* menu : window.findChildren<QMenu*>())
        for (QAction* action : menu->actions())
            if (action->text() == "Update Options...") QTimer::singleShot(0, action, &QAction::trigger);
    // Without this, a check that finds nothing would leave exec() running for good. The code 1
    // makes the assertion fail and show which windows came.
    QTimer::singleShot(std::chrono::minutes(2), &window, [] { QApplication::exit(1); });
    ASSERT_EQ(application.exec(), 0) << user.seen;
    window.shutdown();
    const std::string mail = post.take(1);
    EXPECT_THAT(mail, HasSubstr("chief@example.com: Software updates for Kelvaro Orvane on "));
    // Nothing stands between the heading and the module, so it is the first update listed.
    EXPECT_THAT(mail, HasSubstr("install:\n\nmodule.pax.gz, version 2, size 2"));

    // The package is put in while the daemon is down: shutdown() has ended it, hence the new start
    // before printing.
    ASSERT_EQ(playUpdater(), freshen::OK);
    server.start();
    const PRINTOUT out = ADDEDPRINTER(server, driver).printDocument();
    EXPECT_TRUE(out.printed) << out.messages;
    // The directory exists again, so the record is no longer skipped, and it now bears the
    // package's name instead of "scf9300".
    EXPECT_THAT(installed(), Contains(Field(&manager::INSTALLEDUPDATE::name, "module.pax.gz")));
}

}  // namespace
