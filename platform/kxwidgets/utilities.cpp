/*
 * Window sizes and splitter widths are turned into stored values and back, drawings into pixmaps,
 * and file dialogs get a suffix and a question about overwriting. Stored values that don't fit are
 * ignored on the way back, so a window then keeps its present layout.
 */
#include "kxwidgets/widgets.h"

#include <QFileDialog>
#include <QMessageBox>
#include <QPainter>
#include <QSvgRenderer>

void KXWidgetUtil::restoreSizeFromRegistry(QWidget* window, const KXRegistry* store, const QString& name)
{
    if (store) window->restoreGeometry(store->getdata(name.toStdString(), "geometry"));
}

void KXWidgetUtil::saveSizeToRegistry(const QWidget* window, KXRegistry* store, const QString& name)
{
    if (store) store->putdata(name.toStdString(), "geometry", window->saveGeometry());
}

QString KXWidgetUtil::getSplitterWidthsString(const QSplitter* splitter)
{
    QStringList widths;
    for (const int width : splitter->sizes()) widths << QString::number(width);
    return splitter->sizes().count(0) == widths.size() ? QString() : widths.join(' ');  // all 0: it was never shown
}

void KXWidgetUtil::applySplitterWidthsString(QSplitter* splitter, const QString& text)
{
    QList<int> widths;
    for (const QString& word : text.split(' ')) {
        bool is_number = false;
        // This takes 0 to 65535. Another word, also the single empty one that an empty text splits
        // into, ends the function before the splitter is touched.
        widths << word.toUShort(&is_number);
        if (!is_number) return;
    }
    // A text from a splitter with another number of parts is ignored.
    if (widths.size() == splitter->count()) splitter->setSizes(widths);
}

QPixmap KXGfx::svgResourceToPixmap(const char* resource)
{
    return svgToPixmap(QString(":/kxwidgets/") + resource, {32, 32});
}

QPixmap KXGfx::svgToPixmap(const QString& file, const QSize& box)
{
    QSvgRenderer drawing(file);
    if (!drawing.isValid()) return {};
    const qreal ratio = qApp->devicePixelRatio();
    // The size is in device pixels. A drawing of 48 by 24 in a box of 32 by 32 at ratio 2 gets 64
    // by 32 pixels, and is shown as 32 by 16 once the ratio is set below.
    QPixmap picture(drawing.defaultSize().scaled(box * ratio, Qt::KeepAspectRatio));
    // A new pixmap has undefined contents, and the drawing needn't cover all of it.
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    drawing.render(&painter);
    painter.end();
    picture.setDevicePixelRatio(ratio);
    return picture;
}

QString KXGfx::fileSize(double bytes) { return QLocale().formattedDataSize(static_cast<qint64>(bytes)); }

QString KXFileDialog::getOpenFileName(QWidget* parent, const QString& caption, const QString& start,
                                      const QString& filter)
{
    return QFileDialog::getOpenFileName(parent, caption, start, filter);
}

QString KXFileDialog::getSaveFileName(QWidget* parent, const QString& caption, const QString& start,
                                      const QString& filter, const QString& suffix)
{
    // After a "No" the dialog opens again with the refused name, suffix included, as its start.
    for (QString name = start;;) {
        // Qt's own question would be about the name as typed. If the user types "plan" and
        // "plan.kxb" exists, only the check below, after the suffix is added, notices it.
        name = QFileDialog::getSaveFileName(parent, caption, name, filter, nullptr, QFileDialog::DontConfirmOverwrite);
        if (name.isEmpty()) return name;
        if (!name.endsWith(suffix)) name += suffix;
        if (!QFile::exists(name)) return name;
        const QString question = QFileDialog::tr("%1 already exists.\nDo you want to replace it?");
        if (QMessageBox::warning(parent, caption, question.arg(QFileInfo(name).fileName()),
                                 QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes)
            return name;
    }
}
