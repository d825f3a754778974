#pragma once
// What the desktop programs take from the clients.

#include <QMessageBox>
#include <QProgressDialog>
#include <QString>

namespace OVGlobals {
QString kxclientFont();
}  // namespace OVGlobals
namespace PacketTypeInfo {
QString getDisplayName(int itemType);
}
// repaints; -1 once the user has cancelled
namespace GUIUtil {
int updateProgressDialog(QProgressDialog*, int value);
}
namespace KXErrorKit {
void popDialog(QWidget* parent, const QString& routine, const QString& message, QMessageBox::Icon);
}
