/*
 * Builds the main window and ties it to the daemon, the updater and the stored options. Clicks go
 * to server_, whose changed signal leads back to updateServerStatus, and that redraws panel, menu
 * and status bar from the server's state. Options flow from the registry into checkable actions
 * and from there through applyOptions to server_. Ending takes two steps: closeEvent asks and
 * saves while events are still handled, then shutdown saves again and stops the server.
 */
#include "programs/servercontrol/server_control.h"

#include "kxlib/system/start.h"
#include "kxwidgets/widgets.h"
#include "libs/libkxled/window.h"
#include "programs/servercontrol/product.h"
#include "programs/servercontrol/server_info.h"
#include "programs/servercontrol/updates.h"

#include <QCloseEvent>
#include <QDesktopServices>
#include <QFile>
#include <QStatusBar>
#include <QUrl>
#include <QWhatsThis>

using namespace std::chrono_literals;

namespace manager {

namespace {

constexpr const char* section = "ServerControl";

// The rows are in the order of ServerControl::OPTION.
constexpr struct {
    // The text is only marked for translation here and goes through tr() in addOptionsMenu. The
    // key is the name in the registry, so changing it loses the users' stored choice.
    const char *text, *key;
    bool on_at_first;
} option_rows[] = {{QT_TR_NOOP("Start server on launch"), "Autostart", true},
                   {QT_TR_NOOP("Restart server on crash"), "Autorestart", true},
                   {QT_TR_NOOP("Start as cluster node"), "StartSlave", false},
                   {QT_TR_NOOP("Start in safe mode"), "Safemode", false}};

// Older versions kept their settings under a name without the product's.
std::string getRegistryName(bool saving)
{
    const std::string old_name = KXRegistry::getregname("bin", "ovserver_manager");
    if (productKey().isEmpty()) return old_name;
    const std::string name = KXRegistry::getregname("bin", "ovserver_manager_" + productKey().toStdString());
    // With the key "orvane", saving names ovserver_manager_orvane even before that file exists,
    // while reading falls back to ovserver_manager until it does. So the first save carries the
    // old settings over.
    return saving || QFile::exists(QString::fromStdString(name)) ? name : old_name;
}

}  // namespace

ServerControl::ServerControl()
{
    log_dialogs_.emplace(this);
    setWindowTitle(productName());
    setWhatsThis(tr("This is the main window used to launch, control and monitor") + ' ' + productName());
    setCentralWidget(panel_);
    resize(540, 320);
    setUpUpdates(freshen_);
    // Through these callbacks the updater can ask about a running server, stop it and wait, and
    // end the program without a second question.
    freshen_.setStopQuestion([this](const QString& title) { return canStopServer(title); });
    freshen_.setStopServer([this] { server_.stopAndWait(); });
    // The lambda captures nothing; the window comes back to it as the pointer given in the second
    // argument.
    freshen_.setAppQuitCallback([](void* window) { static_cast<ServerControl*>(window)->quitWithoutAsking(); }, this);
    addFileMenu();
    addOptionsMenu();
    KXApplication::addStyleMenu(menuBar());
    addHelpMenu();
    addHiddenActions();
    // Comes after the menus, because it sets the check marks of the actions that addOptionsMenu
    // creates.
    loadRegistry();

    connect(panel_->button(), &QPushButton::clicked, this, &ServerControl::toggleServer);
    connect(&server_, &ServerProcess::changed, this, &ServerControl::updateServerStatus);
    connect(&server_, &ServerProcess::failed, this,
            [this](const QString& error) { tell(QMessageBox::Critical, tr("Server error"), error); });
    // Stays connected during shutdown(), when the server's last output may still name something
    // that it misses.
    connect(&server_, &ServerProcess::downloadExtrasWanted, this, [this](const QString& name) {
        if (freshen_.enabled()) freshen_.addDummyDownloadExtras(name);
    });
    // A server of another program sends this window no signal, so its start and end are looked for
    // once a second.
    uptime_timer_.callOnTimeout(this, [this] {
        server_.lookForOtherServer();
        updateServerStatus();
    });
    uptime_timer_.start(1s);
    // Fills in texts and states at once instead of after the first second.
    updateServerStatus();
}

void ServerControl::addFileMenu()
{
    QMenu* menu = menuBar()->addMenu(tr("&File"));
    // Has no text yet: updateServerStatus copies text, icon and state from the panel's button.
    toggle_action_ = menu->addAction({}, this, &ServerControl::toggleServer);
    restart_action_ =
        menu->addAction(QIcon(":/servercontrol/restart.svg"), tr("Restart server"), &server_, &ServerProcess::restart);
    menu->addSeparator();
    menu->addAction(tr("Close"), this, &QWidget::close, QKeySequence("Ctrl+W"));
    menu->addAction(tr("About"), this, &ServerControl::showInformation);
    menu->addSeparator();
    // Goes through closeEvent too, so a running server still brings the question.
    menu->addAction(tr("Quit"), qApp, &QApplication::closeAllWindows, QKeySequence("Ctrl+Q"));
}

void ServerControl::addOptionsMenu()
{
    QMenu* menu = menuBar()->addMenu(tr("&Startup Options"));
    for (int i = 0; i < OPTION_COUNT; ++i) {
        // Qt has already flipped the check mark when this runs, so applyOptions reads the new
        // state.
        options_[i] = menu->addAction(tr(option_rows[i].text), this, [this] {
            applyOptions();
            saveRegistry();  // the program may end without its window being closed
        });
        options_[i]->setCheckable(true);
    }
    options_[CLUSTER_NODE]->setEnabled(QFile::exists(node_program));

    QMenu* theme_menu = menu->addMenu(tr("Theme"));
    for (const QString& name : KXApplication::availableThemes()) {
        QAction* action = theme_menu->addAction(name, [name] { KXApplication::setTheme(KXApplication::theme(name)); });
        action->setCheckable(true);
        // The group is exclusive, so checking one theme clears the mark of the one before.
        themes_->addAction(action);
    }
}

void ServerControl::addHelpMenu()
{
    QMenu* menu = menuBar()->addMenu(tr("&Help"));
    menu->addAction(KXGfx::svgResourceToPixmap("whats_this.svg"), tr("What's This?"), &QWhatsThis::enterWhatsThisMode,
                    QKeySequence("Shift+F1"));
    menu->addSeparator();
    const QUrl knowledge_base(QString::fromStdString(KXGetVariables()->knowledge_base));
    if (!knowledge_base.isEmpty())
        menu->addAction(tr("Knowledge Base"), [=] { QDesktopServices::openUrl(knowledge_base); });
    freshen_.appendMenuItems(menu);
    menu->addSeparator();
    menu->addAction(tr("Backup Server..."), this, &ServerControl::backupServer);
    menu->addAction(tr("Restore Server..."), this, &ServerControl::restoreServer);
}

void ServerControl::addHiddenActions()
{
    // A shortcut works without a menu entry once the action belongs to the window, which is what
    // addAction does.
    const auto add = [this](const char* name, const char* keys, auto run) {
        auto* action = new QAction(name, this);
        action->setShortcut(QKeySequence(keys));
        connect(action, &QAction::triggered, this, run);
        addAction(action);
    };
    add("checkit", "Ctrl+Shift+F12", [] { QApplication::aboutQt(); });
    add("easteregg", "Ctrl+Shift+F11", [this] { new led::LEDWindow(&registry_); });
}

void ServerControl::loadRegistry()
{
    // The two names may differ: it is read from the old file and later saved under the product's
    // name.
    registry_file_ = getRegistryName(true);
    registry_.open(getRegistryName(false));
    KXWidgetUtil::restoreSizeFromRegistry(this, &registry_, section);
    for (int i = 0; i < OPTION_COUNT; ++i)
        options_[i]->setChecked(registry_.getbool(section, option_rows[i].key, option_rows[i].on_at_first));
    // Needed here because setChecked doesn't emit triggered, so the menu's handlers haven't passed
    // the loaded options on.
    applyOptions();
    KXApplication::setTheme(static_cast<unsigned>(registry_.getulong(section, "theme", KXApplication::defaultTheme())));
    // The theme's number is used as an index, so availableThemes() must list the themes in the
    // order of their numbers.
    themes_->actions().at(static_cast<int>(KXApplication::theme()))->setChecked(true);
    last_backup_ = QString::fromStdString(registry_.gettext(section, "Lastbackup"));
}

void ServerControl::saveRegistry()
{
    // The information windows write into the same registry, so they come before it is saved to its
    // file.
    for (const ServerInfo* window : findChildren<ServerInfo*>()) window->saveRegistry();
    KXWidgetUtil::saveSizeToRegistry(this, &registry_, section);
    for (int i = 0; i < OPTION_COUNT; ++i) registry_.putbool(section, option_rows[i].key, options_[i]->isChecked());
    registry_.putulong(section, "theme", KXApplication::theme());
    registry_.puttext(section, "Lastbackup", last_backup_.toStdString());
    registry_.purge();
    registry_.save(registry_file_);
}

void ServerControl::applyOptions()
{
    server_.setOptions({.restart_on_crash = options_[RESTART_ON_CRASH]->isChecked(),
                        .cluster_node = options_[CLUSTER_NODE]->isChecked(),
                        .safe_mode = options_[SAFE_MODE]->isChecked()});
}

void ServerControl::startOnLaunch()
{
    if (options_[START_ON_LAUNCH]->isChecked()) server_.start();
}

void ServerControl::updateServerStatus()
{
    // The panel comes first, because the lines below copy what it has just put on its button.
    panel_->display(server_);
    toggle_action_->setText(panel_->button()->text());
    toggle_action_->setIcon(panel_->button()->icon());
    toggle_action_->setEnabled(panel_->button()->isEnabled());
    restart_action_->setEnabled(server_.isRunning());
    // A node that is still starting shows the server's own status; the fixed text replaces it when
    // progress reaches start_complete.
    const bool serves_as_node = server_.isClusterNode() && server_.state() == ServerProcess::STATE::RUNNING &&
                                server_.progress() == ServerProcess::start_complete;
    statusBar()->showMessage(serves_as_node ? tr("Started as cluster node") : server_.status());
}

void ServerControl::toggleServer()
{
    if (server_.isRunning()) server_.stop();
    else server_.start();
}

void ServerControl::tell(QMessageBox::Icon icon, const QString& title, const QString& text)
{
    auto* box = new QMessageBox(icon, title, text, QMessageBox::Ok, this);
    // Otherwise Qt guesses the format, and an error text with angle brackets could be shown as
    // markup.
    box->setTextFormat(Qt::PlainText);
    // Nobody keeps the pointer, so the box deletes itself when it is closed.
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->show();
}

void ServerControl::showInformation()
{
    const auto updates = [this] { return installedUpdates(freshen_); };
    // Taken when the window opens and not updated later; false for a cluster node even while it
    // runs.
    const bool serves_clients = server_.state() == ServerProcess::STATE::RUNNING && !server_.isClusterNode();
    (new ServerInfo(&registry_, serves_clients, updates, this))->show();
}

void ServerControl::closeEvent(QCloseEvent* event)
{
    if (!close_without_asking_ && server_.isRunning()) {
        // The window may be minimised or covered, and the question belongs to it.
        show();
        raise();
        QMessageBox box(QMessageBox::Question, tr("Really quit? "),
                        tr("The server is currently running. Are you sure you want to exit?"),
                        QMessageBox::Yes | QMessageBox::No, this);
        box.setInformativeText(tr("Nothing is printed then, until you start it again. To keep it running, minimise "
                                  "this window."));
        box.setDefaultButton(QMessageBox::Yes);
        // The box runs its own event loop, in which quitWithoutAsking may set the flag. Then the
        // close goes on whatever the box returns.
        if (box.exec() != QMessageBox::Yes && !close_without_asking_) {
            event->ignore();
            return;
        }
    }
    saveRegistry();
    event->accept();
}

void ServerControl::quitWithoutAsking()
{
    // Set before the windows are closed, since closeEvent looks at it.
    close_without_asking_ = true;
    // The signal that ends this program may have reached the daemon too, and its end would count as a crash.
    server_.stop();
    QTimer::singleShot(50ms, this, [this] {
        QApplication::closeAllWindows();
        close();
        QApplication::quit();
    });
}

void ServerControl::shutdown()
{
    // Goes before the server is stopped, so the dialogs take no part in what is logged while it
    // ends.
    log_dialogs_.reset();
    registry_.save(registry_file_);  // again, because other windows have stored their places since
    server_.shutdown();
}

}  // namespace manager
