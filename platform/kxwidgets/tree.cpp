/*
 * A table of cells becomes rows of standard items, each with a text to show and a separate value
 * to sort by. The view shows them flat and lets the user sort.
 */
#include "kxwidgets/widgets.h"

#include <QHeaderView>

KXTreeModel::KXTreeModel(const QStringList& columns, QObject* parent) : QStandardItemModel(parent)
{
    setHorizontalHeaderLabels(columns);
    setSortRole(Qt::UserRole);
}

void KXTreeModel::resetModelWithItems(const std::vector<std::vector<KXTreeCell>>& rows)
{
    // This removes the rows but keeps the column headings, which clear() would drop too.
    setRowCount(0);
    for (const auto& row : rows) {
        QList<QStandardItem*> items;
        for (const KXTreeCell& cell : row) {
            items << new QStandardItem(cell.text);
            // Numbers need their own sort value, since as texts "10" comes before "9". Folding the
            // case puts "b" between "A" and "C".
            items.back()->setData(cell.sort.isValid() ? cell.sort : cell.text.toCaseFolded(), sortRole());
        }
        appendRow(items);
    }
}

KXTreeView::KXTreeView(QWidget* parent) : QTreeView(parent)
{
    setRootIsDecorated(false);
    setAlternatingRowColors(true);
    setEditTriggers(NoEditTriggers);
    setSortingEnabled(true);
    setTextElideMode(Qt::ElideMiddle);  // long names often differ at their end
    header()->setDefaultSectionSize(60);
}

void KXTreeView::widenColumns()
{
    for (int column = 0; column < header()->count(); ++column) {
        const int width = columnWidth(column);
        resizeColumnToContents(column);
        // The column is resized to its contents only to measure them. With a view of 400 pixels, a
        // column of 60 whose contents need 500 becomes 300; one that was already wider keeps its
        // width.
        setColumnWidth(column, std::max(width, std::min(columnWidth(column), viewport()->width() * 3 / 4)));
    }
}

void KXTreeView::saveHeaderState(KXRegistry* store, const QString& name) const
{
    if (store) store->putdata(name.toStdString(), "header", header()->saveState());
}

void KXTreeView::restoreHeaderState(const KXRegistry* store, const QString& name)
{
    if (store) header()->restoreState(store->getdata(name.toStdString(), "header"));
}
