/*
 * Deletes the stored items if asked to, then hands over to KXInitDB, stopping at the first
 * failure.
 */
#include "libs/libovserver/database.h"

#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <filesystem>

int InitialiseDatabase(bool remove, KXDBMODE mode, KXDBCALLBACKS callbacks)
{
    const std::string& base = KXGetVariables()->database_path;
    std::error_code error;
    // With an error code, remove_all doesn't throw, and a store that isn't there counts as
    // removed.
    if (remove) std::filesystem::remove_all(base + ".dbd", error);
    if (error) {
        KXLOG(LOG_LEVEL_ERROR, "Failed To cleanout database: %s", error.message().c_str());
        return -1;
    }
    if (KXInitDB(base, mode, std::move(callbacks)) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed To Initialse Database");
        return -1;
    }
    return 0;
}
