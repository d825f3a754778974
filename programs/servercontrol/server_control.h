#pragma once
// The main window. The working directory is the installation, and the item store is open.

#include "kxapp/registry.h"
#include "libs/libfreshen/freshen.h"
#include "programs/servercontrol/log_dialogs.h"
#include "programs/servercontrol/open_documents.h"
#include "programs/servercontrol/server_panel.h"
#include "programs/servercontrol/server_process.h"

#include <QActionGroup>
#include <QMainWindow>
#include <QMessageBox>
#include <array>

namespace manager {

class ServerControl : public QMainWindow {
    Q_OBJECT
public:
    ServerControl();

    void startOnLaunch();  // starts the server if the user's options say so
    // Offers a restore when exactly one of the files is a backup. `otherwise` is called when none is wanted.
    void processFiles(
        const QStringList& files, const std::function<void()>& otherwise = [] {});
    // Shows a message and returns at once, so that the server starts and is watched although nobody is there.
    void tell(QMessageBox::Icon icon, const QString& title, const QString& text);
    // Ends the program without the question about a running server.
    void quitWithoutAsking();
    // After the event loop: stops the server and waits for its end.
    void shutdown();
    // The backup that the user has chosen; it is restored when the window has closed. Empty: none.
    const QString& pendingRestore() const { return pending_restore_; }

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    enum OPTION { START_ON_LAUNCH, RESTART_ON_CRASH, CLUSTER_NODE, SAFE_MODE, OPTION_COUNT };

    void addFileMenu();
    void addOptionsMenu();
    void addHelpMenu();
    void addHiddenActions();
    void loadRegistry();
    void saveRegistry();
    void applyOptions();
    void updateServerStatus();
    void toggleServer();
    void showInformation();

    // These are in backup_dialogs.cpp.
    bool canStopServer(const QString& title);
    bool mayBackUpOrRestore(const QString& title);
    bool stopServerFor(const QString& title, const QString& purpose, const QString& question);
    QString askForBackupFile();
    void backupServer();
    bool restoreServerConfirmation();
    void restoreServer();

    KXRegistry registry_;
    std::string registry_file_;  // kept, because it comes from the item store, which is closed during a backup
    ServerProcess server_;
    Freshen freshen_{this, {}, -1, -1, 0, 0};
    std::optional<LogDialogs> log_dialogs_;
    ServerPanel* const panel_ = new ServerPanel;
    QTimer uptime_timer_;
    QActionGroup* const themes_ = new QActionGroup(this);
    QAction *toggle_action_ = nullptr, *restart_action_ = nullptr;
    std::array<QAction*, OPTION_COUNT> options_{};
    QString last_backup_, pending_restore_;
    QString offered_backup_;  // the user is being asked whether to restore it, or has said yes
    bool close_without_asking_ = false;
};

struct RESTOREREPORT {
    QMessageBox::Icon icon;
    QString text, details;

    void show() const;  // returns when the user has read it
};
// Restores the backup. The server is stopped and the main window closed. A later start brings the notice of the restore
// to the front.
RESTOREREPORT restore(const QString& file, OpenDocumentsService& later_starts);

}  // namespace manager
