/*
 * Reads and writes the single settings record and derives default ownerships from stored items.
 * The data of a page being rendered takes precedence over the store.
 */
#include "kxlib/store/settings.h"

#include "kxlib/output/page_data.h"
#include "kxlib/store/itemstore.h"

std::optional<SYSTEMSETTINGS> KXGetSystemSettings()
{
    if (const auto data = KXPageData()) return data->settings;
    if (!itemStore().isOpen()) return std::nullopt;
    const int id = KXGetFirstDBFileId(TYPE_SYSTEMSETTINGS);
    // Id 0 means that no record is stored yet.
    return id ? KXGetDBFileUsingId<TYPE_SYSTEMSETTINGS>(id) : SYSTEMSETTINGS{};
}

// Overwrites the first record if there is one, so repeated calls don't pile up records.
int KXPutSystemSettings(const SYSTEMSETTINGS& settings)
{
    const int id = KXGetFirstDBFileId(TYPE_SYSTEMSETTINGS);
    if (id) return KXPutDBFileUsingId<TYPE_SYSTEMSETTINGS>(id, settings);
    return KXPutNewDBFile<TYPE_SYSTEMSETTINGS>("System settings", settings) ? 0 : -1;
}

std::optional<OEMINFO> KXGetOEMInfo() { return KXGetDBFileUsingId<TYPE_OEMINFO>(KXGetFirstDBFileId(TYPE_OEMINFO)); }

OWNERSHIP createOwnershipUsingSystemSettings() { return KXGetSystemSettings().value_or(SYSTEMSETTINGS{}).ownership; }

OWNERSHIP createOwnershipUsingDBId(int id)
{
    const auto info = KXGetDBFINFO(id);
    return info && info->ownership ? *info->ownership : OWNERSHIP{};
}
