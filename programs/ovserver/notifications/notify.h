#pragma once
// Mails to the users who asked to be told of an event and have the right to. They count only in notification mode.
// Callers never wait for a mail server: one thread sends what is queued.

#include "kxlib/items/job.h"
#include "kxlib/items/user.h"

int KXInitialiseNotification();  // 0, or -1
void KXStopNotification();       // a stop; what is still queued is dropped

std::vector<NOTIFYEVENT> notificationEvents();  // that a user can choose

void notifyJobFailed(const KXJOB& job);  // its queue says at what
void notifyJobDone(const KXJOB& job);    // printed
// Shares of a media set-up's supply in percent that were used before and after a copy.
void notifyMediaUse(KXKEYTO<TYPE_MEDIASETUP> media, double before, double after);
void notifyCalcheckFailed(const KXJOB& job);  // the printer is offline now
