// Stored items: their backups, the integrity check and repairs.
#include "kxlib/items/setup.h"
#include "kxlib/log/log.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/pool.h"
#include "kxlib/usergui/settings.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/clients/plugin_settings.h"
#include "programs/ovserver/inputs/folder_owners.h"
#include "programs/ovserver/security.h"
#include "programs/ovserver/upkeep/database_check.h"

#include <algorithm>

namespace {

// What a client says of an item only names it; rights count by what the server knows.
std::vector<DBASEFILEINFO> namedItems(const REQUEST& request)
{
    // Items of other types in the packet are passed over, so an empty list is possible and then
    // simply leads to nothing being done.
    std::vector<DBASEFILEINFO> named;
    for (const PACKETITEM& item : request.packet.items)
        if (const DBASEFILEINFO* const info = item.get<TYPE_DBASEFILEINFO>()) named.push_back(*info);
    return named;
}

REPLY checkDatabase(REQUEST&)
{
    // The check runs in the thread pool, and the reply says only whether it was taken on, not what
    // it finds.
    return threadpoolExecute([](ABORTFLAG& abort) { database_fsck(abort); }) ? REPLY{} : refused();
}

REPLY checkBackups(REQUEST&)
{
    return threadpoolExecute([](ABORTFLAG&) { backupfs_fsck(); }) ? REPLY{} : refused();
}

REPLY listBackups(REQUEST& request)
{
    // Key and class come from the item that the server found, not from what the request says of
    // it.
    return dataList<TYPE_DBASEFILEINFO>(backupfs_getDBItemVersions(request.info->key, request.info->storage_class));
}

std::optional<DBASEFILEINFO> backedUpVersion(const DBASEFILEINFO& named)  // version 0: the last one
{
    const std::vector<DBASEFILEINFO> versions = backupfs_getDBItemVersions(named.key, named.storage_class);
    // For the stored versions 3, 5 and 8, a request for 0 gives 8, one for 5 gives 5, and one for
    // 4 gives nothing.
    if (named.version == 0) return versions.empty() ? std::nullopt : std::optional(versions.back());
    const auto found = std::ranges::find(versions, named.version, &DBASEFILEINFO::version);
    return found == versions.end() ? std::nullopt : std::optional(*found);
}

bool mayUndelete(const LOGIN& login, const DBASEFILEINFO& version)
{
    return mayDoAll(login) || version.ownership.value_or(OWNERSHIP()).uid == login.uid;
}

// As the older item, one that comes back would take its hot folder from the one that has it now.
bool isHotFolderFree(const DBASEFILEINFO& version)
{
    // The hot folder is part of the item's content, so the backup itself has to be read. It is
    // asked for with the name that the item will have once it is back.
    const std::optional<PACKETITEM> item = backupfs_getDBItem(version.key, version.storage_class, version.version);
    const std::string folder = item ? hotFolderOf(*item, backupfs_nameOnReturn(version)) : "";
    if (folder.empty()) return true;
    // The item's own id goes along with the folder. The lookup may give a negative number for an
    // item that isn't stored, which becomes 0.
    const std::string in_way = hotFolderInWayOf(folder, std::max(0, KXDBFindIdFromKey(version.key)));
    if (!in_way.empty())
        KXLOG(LOG_LEVEL_ERROR, "%s can't come back: its hot folder is that of %s now, which needs another one first",
              version.name.c_str(), in_way.c_str());
    return in_way.empty();
}

// With a driver's options, another model may have come back.
void storeRollsOfRestoredModel(KXKEY_ELEMENT options_key, const USERGUI& before)
{
    // The options don't know which media set-ups use them, and several may, so all set-ups are
    // gone through. The options from before the restoring are needed as well, because by now the
    // store holds the restored ones.
    for (const DBASEFILEINFO& info : KXGetDBListNonPacket(TYPE_MEDIASETUP)) {
        const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(info.id);
        if (!media || media->driver_options_key != options_key) continue;
        if (const auto now = KXOutputDriverGetCustomData(info.id)) storeRollOfNewModel(info.id, before, *now);
    }
}

// Works in three rounds: choose and check the versions, restore them, then check the restored
// items. The reply lists what has come back, followed by the parts that the check reports and the
// client may read.
REPLY undeleteItems(REQUEST& request)
{
    std::vector<DBASEFILEINFO> versions, restored;
    for (const DBASEFILEINFO& named : namedItems(request)) {
        const std::optional<DBASEFILEINFO> version = backedUpVersion(named);
        // A version that doesn't exist or that the client can't see is left out silently, while a
        // missing right or an occupied hot folder refuses the whole request. Nothing has been
        // restored at that point, so a refusal changes nothing.
        if (!version || !seesItem(request.login, *version)) continue;
        if (!mayUndelete(request.login, *version)) return refused(KXLP_ERR_PERMISSION);
        if (!isHotFolderFree(*version)) return refused();
        versions.push_back(*version);
    }
    for (const DBASEFILEINFO& version : versions) {
        // This and the next three lookups have to come before the restoring, which replaces what
        // they read. For an item that isn't a media set-up or a driver's options, they find
        // nothing.
        const bool was_removed = !KXDBFileExists(version.key, version.storage_class);
        const int media_id = KXDBFindIdFromKey(version.key, TYPE_MEDIASETUP);
        const auto before = KXPeekDBFile<TYPE_MEDIASETUP>(media_id);
        const auto options = KXPeekDBFile<TYPE_USERGUI>(KXDBFindIdFromKey(version.key, TYPE_USERGUI));
        // One failure doesn't stop the rest. The item is then missing from the reply, which is how
        // the client learns of it.
        if (backupfs_restoreDBItemAll(version.key, version.storage_class, version.version) != 0) continue;
        const auto now = KXPeekDBFile<TYPE_MEDIASETUP>(media_id);
        const bool has_other_driver = before && now && before->driver_file_name != now->driver_file_name;
        // When the old version was for another driver, the options have to suit that one. If its
        // options are among the versions restored by this request, they are left to come back by
        // themselves.
        if (has_other_driver && std::ranges::count(versions, now->driver_options_key, &DBASEFILEINFO::key) == 0)
            storeOptionsOfNewDriver(media_id);
        if (options) storeRollsOfRestoredModel(version.key, *options);
        // Looked up again by key, since an item that had been removed had no id before.
        if (auto info = KXGetDBFINFO(KXDBFindIdFromKey(version.key, version.storage_class))) {
            if (was_removed) putBackRestoredItem(*info);
            restored.push_back(std::move(*info));
        }
    }
    // The check waits until everything is back, so that items restored together find each other
    // whatever their order. The parts are gathered in a list of their own, because adding to
    // restored would invalidate the loop that runs over it.
    std::vector<DBASEFILEINFO> with_them;
    for (const DBASEFILEINFO& info : restored) {
        for (DBASEFILEINFO& part : database_fsckDBItem(info))
            if (part.storage_class != TYPE_USERGUI && mayReadItem(request.login, part))
                with_them.push_back(std::move(part));
        if (info.storage_class == TYPE_MEDIASETUP) storeHardwareMargins(info.id);  // the options may be newer ones
    }
    restored.insert(restored.end(), with_them.begin(), with_them.end());
    return dataList<TYPE_DBASEFILEINFO>(std::move(restored));
}

// Unlike undeleting, this refuses everything as soon as one named item is missing or hidden. The
// first loop only checks, so no item has been repaired when a refusal goes out.
REPLY repairItems(REQUEST& request)
{
    std::vector<DBASEFILEINFO> items;
    for (const DBASEFILEINFO& named : namedItems(request)) {
        // A positive id wins; otherwise key and class name the item.
        const auto info = KXGetDBFINFO(named.id > 0 ? named.id : KXDBFindIdFromKey(named.key, named.storage_class));
        if (!info || !seesItem(request.login, *info)) return refused();
        if (!mayDoWithItem(request.login, *info, PERMISSION_WRITE)) return refused(KXLP_ERR_PERMISSION);
        items.push_back(*info);
    }
    for (const DBASEFILEINFO& info : items) database_fsckDBItem(info);
    return {};
}

REPLY listBrokenItems(REQUEST& request)
{
    const unsigned asked = request.db.storage_class;
    std::vector<DBASEFILEINFO> broken;
    // Class 0 asks for all classes that the integrity check covers, any other number for that
    // class alone. The span points to asked, which therefore has to outlive the loop.
    for (const unsigned storage_class : asked ? std::span(&asked, 1) : checkedClasses())
        for (DBASEFILEINFO& info : KXGetDBListNonPacket(storage_class))
            if (mayReadItem(request.login, info) && needsRepair(info)) broken.push_back(std::move(info));
    return dataList<TYPE_DBASEFILEINFO>(std::move(broken));
}

}  // namespace

std::span<const COMMAND> upkeepCommands()
{
    // Undeleting and repairing ask only for a login here, because their items come as a list in
    // the packet and not as the one that the dispatcher checks. Their handlers check each item.
    static constexpr COMMAND commands[] = {
        {KXLP_CHECK_DATABASE, SUPERUSER, checkDatabase},  {KXLP_CHECK_BACKUPS, SUPERUSER, checkBackups},
        {KXLP_LIST_ITEM_BACKUPS, ITEM_READ, listBackups}, {KXLP_UNDELETE_ITEMS, LOGGED_IN, undeleteItems, WITH_REASONS},
        {KXLP_REPAIR_ITEMS, LOGGED_IN, repairItems},      {KXLP_LIST_BROKEN_ITEMS, LOGGED_IN, listBrokenItems},
    };
    return commands;
}
