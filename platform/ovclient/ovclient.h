#pragma once
// What the desktop programs take from the clients. For the GUI thread only.

#include <QMessageBox>
#include <QProgressDialog>
#include <QString>

namespace OVGlobals {
QString kxclientFont();  // empty: the system's font
}

namespace PacketTypeInfo {
// The heading for the items of a type that plug-ins serve; empty for other types.
QString getDisplayName(int itemType);
}  // namespace PacketTypeInfo

namespace GUIUtil {
// Sets the value and repaints. -1 once the user has cancelled.
int updateProgressDialog(QProgressDialog* dialog, int value);
}  // namespace GUIUtil

namespace KXErrorKit {
// A modal message in plain text, with an OK button.
void popDialog(QWidget* parent, const QString& message, QMessageBox::Icon icon);
}  // namespace KXErrorKit
