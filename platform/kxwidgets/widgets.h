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

// The static functions work with any QApplication.
class KXApplication : public QApplication {
    Q_OBJECT
public:
    using QApplication::QApplication;
    static void setupHighDPIMode();                                         // before the object is made
    static void setupKelvaroDefaults(KXApplication*, const QString& font);  // empty: the system's font
    static QStringList availableThemes();        // "System", "Light", "Dark": numbers 0, 1, 2
    static unsigned theme(const QString& name);  // unknown: the default
    static unsigned theme();
    static unsigned defaultTheme();        // 0
    static void setTheme(unsigned theme);  // unknown number: the default. Every window follows by itself
    static void addStyleMenu(QMenuBar*);   // "Style", with an entry for each style that Qt has

Q_SIGNALS:
    void fileOpen(const QString& file);  // from Qt's file-open event

protected:
    bool event(QEvent* event) override;
};

namespace KXWidgetUtil {
void restoreSizeFromRegistry(QWidget*, const KXRegistry*, const QString& name);  // nothing stored: nothing changes
void saveSizeToRegistry(const QWidget*, KXRegistry*, const QString& name);
QString getSplitterWidthsString(const QSplitter*);
void applySplitterWidthsString(QSplitter*, const QString&);  // unreadable: nothing changes
}  // namespace KXWidgetUtil

namespace KXGfx {
// One of this library's drawings, such as "whats_this.svg".
QPixmap svgResourceToPixmap(const char* resource);
QPixmap svgToPixmap(const QString& file, const QSize& box);  // fits the box, keeps proportions; null on failure
QString fileSize(double bytes);
}  // namespace KXGfx

// The result is empty when the user cancels.
namespace KXFileDialog {
QString getOpenFileName(QWidget*, const QString& caption, const QString& start, const QString& filter);
// The suffix (".kxb") is appended to a name that lacks it before the question about overwriting.
QString getSaveFileName(QWidget*, const QString& caption, const QString& start, const QString& filter,
                        const QString& suffix);
}  // namespace KXFileDialog

struct KXTreeCell {
    QString text;
    QVariant sort;  // empty: by text
};

class KXTreeModel : public QStandardItemModel {
public:
    explicit KXTreeModel(const QStringList& columns, QObject* parent = nullptr);
    void resetModelWithItems(const std::vector<std::vector<KXTreeCell>>& rows);
};

// A flat list with columns that the user can sort.
class KXTreeView : public QTreeView {
public:
    explicit KXTreeView(QWidget* parent = nullptr);
    // Widens columns whose texts are cut off, each to three quarters of the view at most.
    void widenColumns();
    void saveHeaderState(KXRegistry*, const QString& name) const;
    void restoreHeaderState(const KXRegistry*, const QString& name);
};

// Offers "Day" (every day), then Monday to Sunday.
class DaysCombo : public QComboBox {
    Q_OBJECT
public:
    explicit DaysCombo(QWidget* parent = nullptr);
    // Several days show as one extra entry and are kept as they are.
    void setSelectedDays(WEEKDAYS days);
    WEEKDAYS selectedDays() const;
};
