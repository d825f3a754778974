#pragma once
// What the desktop programs take from the clients.

#include <QMessageBox>
#include <QProgressDialog>
#include <QString>

namespace OVGlobals { QString kxclientFont(); }                       // empty
namespace PacketTypeInfo { QString getDisplayName(int itemType); }
namespace GUIUtil { int updateProgressDialog(QProgressDialog*, int value); }   // repaints; -1 once the user has cancelled
namespace KXErrorKit { void popDialog(QWidget* parent, const QString& routine, const QString& message, QMessageBox::Icon); }
