/*
 * Finds the files that a printer driver wants downloaded and that are not on disk, and writes a
 * line for each to the server manager. A media set-up names the driver, the driver is loaded and
 * lists its paths, and these are looked for.
 */
#include "shared/daemon/download_extras.h"

#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/store/store.h"
#include "shared/daemon/daemon.h"
#include "shared/render/hosts/printer_driver.h"

#include <filesystem>

bool reportMissingDownloadExtras(int media_id)
{
    const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(media_id);
    if (!media) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load mediasetup id = %d", media_id);
        return false;
    }
    return reportMissingDownloadExtras(*media);
}

bool reportMissingDownloadExtras(const MEDIASETUP& media)
{
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByDllname(media.driver_file_name);
    // Tested before the driver is loaded, so that drivers without the flag cost no loading.
    if (!info || !(info->flags & OUTPUTDRIVER_DOWNLOAD_EXTRAS)) return false;
    const auto driver = CreatePrinterDriverObjectUsingDll(nullptr, info->file_name);
    if (!driver || !driver->OutputDriverDownloadExtrasPath) return false;
    bool missing = false;
    for (const std::string& path : driver->OutputDriverDownloadExtrasPath()) {
        std::error_code error;
        if (std::filesystem::exists(path, error)) continue;
        outputLine("installDownloadExtras", path.c_str());
        missing = true;
    }
    return missing;
}

void reportAllMissingDownloadExtras()
{
    // Without a manager the lines would go nowhere, so no driver is loaded for them.
    if (!started_from_manager) return;
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_MEDIASETUP)) reportMissingDownloadExtras(item.id);
}
