#pragma once
// What the mails of the server and of the server manager have in common.

#include "kxlib/items/server.h"

#include <string>

inline std::string notificationSender(const SYSTEMSETTINGS& settings)
{
    const std::string& server = settings.mail_server;
    return settings.mail_sender.empty() ? "nobody@" + server.substr(0, server.rfind(':')) : settings.mail_sender;
}

inline constexpr const char* notification_footer =
    "\nYou are receiving this message because you have requested notification of these events. "
    "If you no longer wish to receive these notifications, ask your administrator to turn them off "
    "using the Kelvaro Client user administration tool. Using this tool requires administrative rights.\n";
