/*
 * Small helpers give the desktop programs a font name, headings for item types, progress with
 * cancelling, and message boxes.
 */
#include "ovclient/ovclient.h"

#include "kxlib/items/types.h"

#include <QApplication>

QString OVGlobals::kxclientFont() { return {}; }

QString PacketTypeInfo::getDisplayName(int itemType)
{
    switch (itemType) {
    case TYPE_PRINTER: return QObject::tr("Printers");
    case TYPE_DESTINATION: return QObject::tr("Destinations");
    case TYPE_INPUTFILTER: return QObject::tr("Input Filters");
    case TYPE_BOOKFILTER: return QObject::tr("Book Filters");
    default: return {};
    }
}

int GUIUtil::updateProgressDialog(QProgressDialog* dialog, int value)
{
    if (!dialog->wasCanceled()) dialog->setValue(value);
    // This delivers a click on Cancel, so it has to run before the result is taken. Other slots
    // can run in here too.
    QApplication::processEvents();
    return dialog->wasCanceled() ? -1 : 0;
}

void KXErrorKit::popDialog(QWidget* parent, const QString& message, QMessageBox::Icon icon)
{
    QMessageBox box(icon, QApplication::applicationDisplayName(), message, QMessageBox::Ok, parent);
    // Otherwise Qt guesses the format, and a message with tags in it could be shown as rich text.
    box.setTextFormat(Qt::PlainText);
    box.exec();
}
