#pragma once

#include <QString>

namespace manager {

// Mails the text, with the usual footer, to every user who asked to be told of the event (NOTIFY_...). It doesn't wait
// for the mail server, and does nothing when none is set.
void notifyUsers(int event, const QString& subject, const QString& text);

// `restart_seconds` is 0 when the server stays down.
void notifyCrash(int restart_seconds);

}  // namespace manager
