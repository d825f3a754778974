#pragma once
// What the desktop programs share. For the GUI thread only; a null settings store is allowed everywhere.

#include "kxapp/calc.h"
#include "kxapp/registry.h"

#include <QApplication>
#include <QComboBox>
#include <QMenuBar>
#include <QSplitter>
#include <QStandardItemModel>
#include <QTreeView>
#include <vector>

class KXApplication : public QApplication {
public:
    using QApplication::QApplication;
    static void setupHighDPIMode();                                         // before the object is made
    static void setupKelvaroDefaults(KXApplication*, const QString& font);  // empty: the system's font
    static QStringList availableThemes();  // "System", "Light", "Dark": numbers 0, 1, 2
    static QString themeName(unsigned theme);
    static unsigned theme(const QString& name);  // unknown: the default
    static unsigned theme();
    static unsigned defaultTheme();        // 0
    static void setTheme(unsigned theme);  // unknown number: the default
    static QPalette palette();
    static void addStyleMenu(QMenuBar*);  // "Style", one entry a QStyleFactory key
Q_SIGNALS:
    void fileOpen(const QString& file);  // from Qt's file-open event
};
namespace KXWidgetUtil {
void restoreSizeFromRegistry(QWidget*, const KXRegistry*, const QString& name);  // nothing stored: nothing changes
void saveSizeToRegistry(const QWidget*, KXRegistry*, const QString& name);
QString getSplitterWidthsString(const QSplitter*);
void applySplitterWidthsString(QSplitter*, const QString&);  // unreadable: nothing changes
}  // namespace KXWidgetUtil
namespace KXGfx {
QPixmap svgResourceToPixmap(const char* resource, const QColor& tint = Qt::transparent);  // transparent: untinted
QPixmap svgToPixmap(const QString& file, const QSize& box);  // fits the box, keeps proportions; null on failure
QString fileSize(double bytes);                              // QLocale::formattedDataSize
}  // namespace KXGfx
namespace KXFileDialog {  // empty when cancelled
QString getOpenFileName(QWidget*, const QString& caption, const QString& start, const QString& filter);
QString getSaveFileName(QWidget*, const QString& caption, const QString& start, const QString& filter,
                        const QString& suffix);
}  // namespace KXFileDialog
// sort empty: by text
struct KXTreeCell {
    QString text;
    QVariant sort;
};
class KXTreeModel : public QStandardItemModel {  // one row a list of cells
public:
    explicit KXTreeModel(const QStringList& columns, QObject* parent = nullptr);
    void resetModelWithItems(const std::vector<std::vector<KXTreeCell>>& rows);
};
class KXTreeView : public QTreeView {
public:
    void saveHeaderState(KXRegistry*, const QString& name) const;
    void restoreHeaderState(const KXRegistry*, const QString& name);
};
class DaysCombo : public QComboBox {  // "Day" (every day), then Monday to Sunday
public:
    // several days show as one extra entry, kept as they are
    void setSelectedDays(WEEKDAYS);
    WEEKDAYS selectedDays() const;
};
