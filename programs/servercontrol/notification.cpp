/*
 * Words mails about server events and sends them in the background. notifyCrash composes a subject
 * and a text and leaves the rest to notifyUsers, which finds the recipients, adds footer and
 * signature, and queues one pool task that sends the mails one after another.
 */
#include "programs/servercontrol/notification.h"

#include "kxlib/items/user.h"
#include "kxlib/net/mail.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/pool.h"
#include "libs/libovserver/notification_mail.h"
#include "programs/servercontrol/product.h"

#include <algorithm>

namespace manager {

void notifyUsers(int event, const QString& subject, const QString& text)
{
    const SYSTEMSETTINGS settings = KXGetSystemSettings().value_or(SYSTEMSETTINGS());
    const auto users = KXPeekDBFile<TYPE_USERACCOUNT>(KXGetFirstDBFileId(TYPE_USERACCOUNT));
    if (settings.mail_server.empty() || !users || !KXGetOEMInfo()) return;
    const QString body =
        text + notification_footer + QString("\nRegards,\n\n%1 %2\n").arg(productName(), product_version);
    // Captures by copy, because the task may run after this function has returned and its locals
    // are gone.
    threadpoolExecute([=](ABORTFLAG& abort) {
        for (const USERACCOUNT& user : *users)
            if (!user.email.empty() && std::ranges::find(user.events, event) != user.events.end())
                mailSend(settings.mail_server, notificationSender(settings), user.email, subject.toStdString(),
                         body.toStdString(), &abort);
    });
}

void notifyCrash(int restart_seconds)
{
    QString text =
        QString("The %1 %2 server running on %3 has crashed").arg(productName(), product_version, machineName());
    // With 10 the sentence goes on with "restarted in 10 seconds"; with 0 it ends after "has
    // crashed".
    if (restart_seconds) text += QString(" and will automatically be restarted in %1 seconds").arg(restart_seconds);
    notifyUsers(NOTIFY_SERVER_CRASH, QString("%1 on %2 has crashed").arg(productName(), machineName()), text + '\n');
}

}  // namespace manager
