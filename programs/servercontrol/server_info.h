#pragma once

#include "kxwidgets/widgets.h"

#include <QDialog>
#include <QTabWidget>
#include <QTextBrowser>
#include <functional>
#include <map>

namespace manager {

struct INSTALLEDUPDATE {
    QString name, version, description;
    qint64 posted = 0, installed = 0;  // seconds since 1970; 0 = unknown
    qint64 size = 0;                   // bytes
};

// The information window: the product, its plug-ins and updates, the server's clients, and the notices of the
// libraries. A tab is filled when it is chosen. The window deletes itself when it is closed.
class ServerInfo : public QDialog {
    Q_OBJECT
public:
    using UPDATELIST = std::function<std::vector<INSTALLEDUPDATE>()>;

    // The store keeps the window's layout; it may be null, else it outlives the window. `updates` may be empty.
    ServerInfo(KXRegistry* store, bool serves_clients, UPDATELIST updates, QWidget* parent);
    void saveRegistry() const;
    void done(int result) override;

private:
    using ROWS = std::vector<std::vector<KXTreeCell>>;
    struct LIST {
        LIST(QWidget* window, const char* name, const QStringList& columns, int sort_column, Qt::SortOrder order);
        void fill(const ROWS& rows) const;
        QString settingsName() const;

        KXTreeView* const view;
        KXTreeModel* const model;
    };

    QWidget* makeServerPage();
    QWidget* makeDriversPage();
    QWidget* makeUpdatesPage();
    void updateCurrentTab();
    void showPlugins();
    void showUpdates();
    void askForClients();

    KXRegistry* const store_;
    const UPDATELIST updates_;
    std::map<int, ROWS> plugins_;  // by the type of the items that they serve; read on first use
    std::vector<INSTALLEDUPDATE> installed_;
    const LIST drivers_, installed_list_, clients_;
    QTabWidget* const tabs_ = new QTabWidget;
    QComboBox* const plugin_kind_ = new QComboBox;
    QSplitter* const splitter_ = new QSplitter(Qt::Vertical);
    QTextBrowser* const notices_ = new QTextBrowser;
};

}  // namespace manager
