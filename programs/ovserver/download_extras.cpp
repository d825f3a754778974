/*
 * Reads a media set-up at once, but tests in a pool task whether its driver lacks software, and
 * may then tell the client.
 */
#include "programs/ovserver/download_extras.h"

#include "kxlib/items/types.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/clients/broadcast.h"
#include "shared/daemon/daemon.h"
#include "shared/daemon/download_extras.h"

#include <atomic>
#include <ctime>

static void tellClient(int connection)
{
    constexpr const char* text = "A mediasetup requires additional software to be installed. "
                                 "Please run the Software Update Application on the server to install them";
    static std::atomic<std::time_t> last_download_extras_notification_time = 0;
    const std::time_t now = std::time(nullptr);
    std::time_t last = last_download_extras_notification_time;
    // When two tasks have read the same old time, the exchange succeeds for one of them, so one
    // message goes out. The time is shared by all connections: after a notice at 1000 the next can
    // go out at 1061, not at 1060.
    if (now - last > 60 && last_download_extras_notification_time.compare_exchange_strong(last, now))
        CmdPortSendMessage(connection, text);
    KXLOG(LOG_LEVEL_SERVER, "%s", text);
}

void ensureDownloadExtrasAreInstalled(int media_id, int connection)
{
    if (!started_from_manager && connection < 1) return;
    // It is read now: a client that finds the driver unusable removes the set-up again before the task runs.
    const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(media_id);
    if (!media) return;
    threadpoolExecute([=](ABORTFLAG&) {
        if (reportMissingDownloadExtras(*media) && connection > 0) tellClient(connection);
    });
}
