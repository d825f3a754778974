#pragma once
// What the windows and mails say about the installed product and this machine.

#include <QString>

namespace manager {

inline constexpr const char* product_version = "9.1";

QString productName();         // "Unknown" when the item store doesn't tell
QString productKey();          // the short name; empty when the item store doesn't tell
QString productDescription();  // HTML
QString machineName();

}  // namespace manager
