/*
 * Builds a tabbed dialog whose pages are mostly filled late: the constructor makes the widgets and
 * restores their layout, and updateCurrentTab() loads plug-ins, updates, clients or notices when
 * the current tab changes. Each list is a LIST, a tree view with its model, and gets its rows
 * through fill(). The client list is fetched on a pool thread and handed back to the GUI thread.
 * done() saves sizes, splitter and headers under the keys that the constructor reads.
 */
#include "programs/servercontrol/server_info.h"

#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/machine.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "ovclient/ovclient.h"
#include "programs/servercontrol/log_dialogs.h"
#include "programs/servercontrol/product.h"
#include "programs/servercontrol/server_panel.h"

#include <QBoxLayout>
#include <QDateTime>
#include <QDir>
#include <QHeaderView>
#include <QPointer>
#include <QRegularExpression>

namespace manager {

namespace {

constexpr const char* section = "serverinfo";
// The values are both the insertion places in the constructor and the cases in updateCurrentTab(),
// so the order here is the order on screen.
enum TAB { SERVER_TAB, DRIVERS_TAB, UPDATES_TAB, CLIENTS_TAB, LICENCES_TAB };
// This column of the updates is hidden; it holds the row's place in the list that it was made from.
constexpr int index_column = 0;
// Must follow the order of the headers given to installed_list_ in the constructor.
constexpr int date_installed_column = 5;

KXTreeCell textCell(const std::string& text) { return {QString::fromStdString(text)}; }

KXTreeCell timeCell(qint64 time)
{
    // Zero gives an empty text, but the cell still carries the number beside it.
    return {time ? QLocale().toString(QDateTime::fromSecsSinceEpoch(time), QLocale::ShortFormat) : QString(), time};
}

template <class Info> std::vector<std::vector<KXTreeCell>> pluginRows(const std::vector<Info>& plugins)
{
    std::vector<std::vector<KXTreeCell>> rows;
    for (const Info& plugin : plugins) rows.push_back({textCell(plugin.display_name), textCell(plugin.version)});
    return rows;
}

// The cells must stand in the order of the clients_tree headers. A client on port 51000 of a
// server on port 6000 shows 51000<->6000 and carries 51000 as its number.
std::vector<KXTreeCell> clientRow(const CONNECTEDCLIENT& client)
{
    return {textCell(client.address),
            textCell(client.hostname),
            {QString("%1<->%2").arg(client.port).arg(serverPort()), client.port},
            textCell(client.username),
            timeCell(client.connected),
            {client.j4 ? ServerInfo::tr("yes") : ServerInfo::tr("no")},
            textCell(client.nickname)};
}

// The layout makes the page the parent of the content, so a widget created without a parent gets
// its owner here.
QWidget* pageWith(QWidget* content)
{
    auto* page = new QWidget;
    (new QVBoxLayout(page))->addWidget(content);
    return page;
}

// In the file a line of three hyphens parts one library's notice from the next.
QString noticesHtml()
{
    QFile file(":/servercontrol/notices.txt");
    file.open(QIODevice::ReadOnly);
    // Escaping comes first, or it would spoil the tags added after it. Links are marked while line
    // breaks are still white space, which ends the match, and the hyphen lines are replaced before
    // the single breaks because their pattern needs both newlines.
    return QString::fromUtf8(file.readAll())
        .toHtmlEscaped()
        .replace(QRegularExpression("(https://\\S+)"), "<a href=\"\\1\">\\1</a>")
        .replace("\n---\n", "<hr>")
        .replace('\n', "<br>");
}

}  // namespace

// The window owns the view and the view owns the model. The view must stay declared before the
// model, whose initialiser uses it.
ServerInfo::LIST::LIST(QWidget* window, const char* name, const QStringList& columns, int sort_column,
                       Qt::SortOrder order)
    : view(new KXTreeView(window)), model(new KXTreeModel(columns, view))
{
    view->setObjectName(name);
    view->setModel(model);
    view->sortByColumn(sort_column, order);
}

// Replaces all rows. They come in the caller's order, so they are sorted again by the column and
// direction that the header shows at that moment.
void ServerInfo::LIST::fill(const ROWS& rows) const
{
    model->resetModelWithItems(rows);
    model->sort(view->header()->sortIndicatorSection(), view->header()->sortIndicatorOrder());
    view->widenColumns();
}

// For drivers_tree this gives serverinfo_drivers_tree_header_state. A new object name for the view
// would lose the layout stored under the old key.
QString ServerInfo::LIST::settingsName() const
{
    return QString("%1_%2_header_state").arg(section, view->objectName());
}

ServerInfo::ServerInfo(KXRegistry* store, bool serves_clients, UPDATELIST updates, QWidget* parent)
    : QDialog(parent), store_(store), updates_(std::move(updates)),
      drivers_(this, "drivers_tree", {tr("Name"), tr("Version")}, 0, Qt::AscendingOrder),
      installed_list_(this, "installed_tree",
                      {tr("Installed"), tr("Name"), tr("Version"), tr("Date Posted"), tr("Size"), tr("Date Installed")},
                      date_installed_column, Qt::DescendingOrder),
      clients_(this, "clients_tree",
               {tr("IP Address"), tr("Hostname"), tr("Port"), tr("Username"), tr("Connection Time"), tr("J4"),
                tr("Nickname")},
               0, Qt::AscendingOrder)
{
    setObjectName("ServerInfo_UI");
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(KXGetOEMInfo() ? productName() + ' ' + tr("Information") : tr("Server Information"));
    notices_->setObjectName("opensource_licenses_text");
    notices_->setOpenExternalLinks(true);
    QFont typewriter("Courier New");
    typewriter.setStyleHint(QFont::TypeWriter);
    notices_->setFont(typewriter);

    tabs_->setObjectName("main_tab");
    tabs_->insertTab(SERVER_TAB, makeServerPage(), tr("Server"));
    tabs_->insertTab(DRIVERS_TAB, makeDriversPage(), tr("Licensed Drivers"));
    tabs_->insertTab(UPDATES_TAB, makeUpdatesPage(), tr("Installed Updates"));
    tabs_->insertTab(CLIENTS_TAB, pageWith(clients_.view), tr("Connected Clients"));
    tabs_->insertTab(LICENCES_TAB, pageWith(notices_), tr("Licenses"));
    // The tab is disabled rather than left out, so the numbers of TAB still fit.
    tabs_->setTabEnabled(CLIENTS_TAB, serves_clients);
    (new QVBoxLayout(this))->addWidget(tabs_);
    // Connected after the tabs are in, since inserting the first one already emits currentChanged.
    connect(tabs_, &QTabWidget::currentChanged, this, &ServerInfo::updateCurrentTab);

    resize(880, 478);
    KXWidgetUtil::restoreSizeFromRegistry(this, store_, section);
    if (store_)
        KXWidgetUtil::applySplitterWidthsString(splitter_,
                                                QString::fromStdString(store_->gettext(section, "splitter")));
    for (const LIST* list : {&installed_list_, &drivers_, &clients_})
        list->view->restoreHeaderState(store_, list->settingsName());
    // Hidden after the header states are restored, so that a restored state cannot bring the
    // column back.
    installed_list_.view->hideColumn(index_column);
}

// Filled once, while the window is built; updateCurrentTab() has no case for it, so the values
// stay as they were on opening.
QWidget* ServerInfo::makeServerPage()
{
    const PRODUCTINFO machine = KXGetOSInfo();
    const std::pair<QString, QString> facts[] = {{tr("Installation"), QDir::currentPath()},
                                                 {tr("Client port"), QString::number(serverPort())},
                                                 {tr("Operating system"), QString::fromStdString(machine.os)},
                                                 {tr("Processor"), QString::fromStdString(machine.processor)},
                                                 {tr("Cores"), QString::number(KX_numberOfCPUS())}};
    QString text = "<p align=center>" + productDescription() + "</p><table align=center cellpadding=3>";
    for (const auto& [name, value] : facts)
        text += QString("<tr><td align=right><b>%1:</b></td><td>%2</td></tr>").arg(name, value.toHtmlEscaped());
    auto* info = new QLabel(text + "</table>");
    info->setObjectName("info_label");
    info->setTextInteractionFlags(Qt::TextSelectableByMouse);

    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins(24, 36, 24, 24);
    column->setSpacing(20);
    column->addWidget(makeLogoLabel());
    column->addWidget(info);
    column->addStretch();
    return page;
}

QWidget* ServerInfo::makeDriversPage()
{
    plugin_kind_->setObjectName("driver_type_combo");
    for (const int type : {TYPE_INPUTFILTER, TYPE_PRINTER, TYPE_DESTINATION})
        plugin_kind_->addItem(PacketTypeInfo::getDisplayName(type), type);
    // Index 1 is TYPE_PRINTER, the second item added above. Adding the first item and this call
    // both change the index, so the signal is connected afterwards; otherwise the plug-ins would
    // be read while the window is being built.
    plugin_kind_->setCurrentIndex(1);
    connect(plugin_kind_, qOverload<int>(&QComboBox::currentIndexChanged), this, &ServerInfo::showPlugins);

    auto* page = new QWidget;
    auto* grid = new QGridLayout(page);
    grid->addWidget(new QLabel(tr("Driver Type:")), 0, 0);
    grid->addWidget(plugin_kind_, 0, 1, Qt::AlignLeft);
    grid->addWidget(drivers_.view, 1, 0, 1, 2);
    grid->setColumnStretch(1, 1);
    return page;
}

QWidget* ServerInfo::makeUpdatesPage()
{
    auto* description = new QTextBrowser;
    description->setObjectName("updates_description_text");
    splitter_->addWidget(installed_list_.view);
    splitter_->addWidget(description);
    QItemSelectionModel* selection = installed_list_.view->selectionModel();
    // Sorting moves the rows, so a row's place in the view does not lead to its update, but the
    // hidden column does. If the last of three updates is sorted to the top, its hidden cell still
    // says 2 and installed_.at(2) is described.
    connect(selection, &QItemSelectionModel::selectionChanged, description, [=, this] {
        const QModelIndexList cells = selection->selectedIndexes();
        if (cells.isEmpty()) description->clear();
        else
            description->setText(
                installed_.at(cells.front().siblingAtColumn(index_column).data().toUInt()).description);
    });
    return pageWith(splitter_);
}

void ServerInfo::updateCurrentTab()
{
    switch (tabs_->currentIndex()) {
    case DRIVERS_TAB: showPlugins(); break;
    case UPDATES_TAB: showUpdates(); break;
    case CLIENTS_TAB: askForClients(); break;
    case LICENCES_TAB: notices_->setHtml(noticesHtml()); break;
    }
}

// Runs when the tab is chosen and when another type is picked. The first call reads all four
// kinds; after that the map has four keys, even if their lists are empty, and is not read again.
void ServerInfo::showPlugins()
{
    if (plugins_.empty()) {
        const LOGGEDTEXTS errors;  // after an update each plug-in may have one
        const SERVERVARIABLES& variables = *KXGetVariables();
        plugins_ = {{TYPE_PRINTER, pluginRows(KXGetOutputDriverList(variables.driver_dir))},
                    {TYPE_INPUTFILTER, pluginRows(KXGetInputFilterList(variables.inputfilter_dir))},
                    {TYPE_DESTINATION, pluginRows(KXGetDestinationList(variables.destination_dir))},
                    {TYPE_BOOKFILTER, pluginRows(KXGetBookfilterList("lib/bookfilters"))}};
        // Inside the branch that runs once, so the item cannot be added twice.
        if (!plugins_[TYPE_BOOKFILTER].empty())
            plugin_kind_->addItem(PacketTypeInfo::getDisplayName(TYPE_BOOKFILTER), TYPE_BOOKFILTER);
        if (!errors.texts().isEmpty()) KXErrorKit::popDialog(this, errors.texts().front(), QMessageBox::Information);
    }
    drivers_.fill(plugins_[plugin_kind_->currentData().toInt()]);
}

void ServerInfo::showUpdates()
{
    // Clearing comes before installed_ changes, because the selected row holds a place in the old
    // list. It also empties the description.
    installed_list_.view->selectionModel()->clear();
    if (updates_) installed_ = updates_();
    ROWS rows;
    // The number in the first cell is the count of rows before this one, which equals the update's
    // index in installed_. Skipping an update here would break that.
    for (const INSTALLEDUPDATE& update : installed_)
        rows.push_back({{QString::number(rows.size())},
                        {update.name},
                        {update.version},
                        timeCell(update.posted),
                        {KXGfx::fileSize(static_cast<double>(update.size)), update.size},
                        timeCell(update.installed)});
    installed_list_.fill(rows);
}

void ServerInfo::askForClients()
{
    // The request may take a while and the window may be closed meanwhile, so the task holds a
    // QPointer and a client of its own.
    threadpoolExecute([window = QPointer(this)](ABORTFLAG&) {
        KXRPCclient server;
        connectToServer(server);
        ROWS rows;
        // A call without a result counts as no clients, and the view is emptied.
        for (const CONNECTEDCLIENT& client : server.clientlist().value_or(std::vector<CONNECTEDCLIENT>()))
            rows.push_back(clientRow(client));
        // Posted to qApp, which outlives the window. The check and the fill then both run on the
        // GUI thread, where the window cannot vanish between them.
        QMetaObject::invokeMethod(qApp, [window, rows] {
            if (window) window->clients_.fill(rows);
        });
    });
}

void ServerInfo::saveRegistry() const
{
    if (!store_) return;
    KXWidgetUtil::saveSizeToRegistry(this, store_, section);
    for (const LIST* list : {&installed_list_, &drivers_, &clients_})
        list->view->saveHeaderState(store_, list->settingsName());
    // A tab that was never shown has no widths yet, and those of an earlier run stay.
    const std::string widths = KXWidgetUtil::getSplitterWidthsString(splitter_).toStdString();
    store_->puttext(section, "splitter", widths.empty() ? store_->gettext(section, "splitter") : widths);
}

// Saving comes first, while the window still has its layout; QDialog::done() hides it and sets off
// its deletion. Closing by the title bar comes here too, through reject().
void ServerInfo::done(int result)
{
    saveRegistry();
    QDialog::done(result);
}

}  // namespace manager
