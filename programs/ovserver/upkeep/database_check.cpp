// Finds stored items that can't be read, or that name something unreadable, and mends them from
// the rolling backup. checkItem is the centre: it reads or restores one item, then deals with each
// broken reference, and restoreItem calls it again for what came back. database_fsck runs it over
// the whole database and leaves out what was removed on purpose, while database_fsckDBItem brings
// that back too. takeOutRemovedItem and putBackRestoredItem keep the references in step when an
// item is removed or restored. Writes to items that name others are made on condition that their
// version hasn't changed.
#define KX_LOG_SOURCE "database-check"
#include "programs/ovserver/upkeep/database_check.h"

#include "kxlib/colour/icc.h"
#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/log/log.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/output/draxel.h"

#include <algorithm>
#include <filesystem>
#include <ranges>

namespace {

// These classes are also the ones searched for users of a removed or restored item. A class left
// out here would be neither checked nor freed of a removed key.
constexpr unsigned FSCK_TYPES[] = {
    TYPE_BOOKFILTER, TYPE_CALCHECKCHART, TYPE_STORED92, TYPE_KXDOTGAINCURVE, TYPE_SEPARATIONTABLE, TYPE_ICCTWEAKSET,
    TYPE_JOBTICKET, TYPE_STORED46, TYPE_MEDIASETUP, TYPE_PRINTER, TYPE_PAGESETUP, TYPE_PAGESETUPPOOL, TYPE_PAPERPROFILE,
    TYPE_STORED73, TYPE_INPUTFILTER, TYPE_STORED64, TYPE_REPLACECOLOURS, TYPE_COLOURADJUSTMENT, TYPE_KXCOMBOCOLOUR,
    TYPE_DESTINATION,
    // No item names these. Damaged settings would switch secure mode off, damaged users lock everybody out.
    TYPE_SYSTEMSETTINGS, TYPE_USERACCOUNT, TYPE_USERGROUP, TYPE_HOSTTOUSER, TYPE_PRODUCTINFO};

const char* className(unsigned storage_class) { return storageclassHumanReadableName(storage_class); }

std::string profilePath(const ICCFILE& name)  // empty: the name leads out of the profiles' directory
{
    return iccPath(name).empty() ? "" : "lib/icc/" + name;
}

// What the item names and the server can't read.
std::vector<PACKETREFERENCE> brokenReferences(const PACKETITEM& item)
{
    std::vector<PACKETREFERENCE> references = item.references();
    // Drops the references that are in order, so the broken ones are left. A profile is judged by
    // its file, other things by whether the store can read them under their key and class, so a
    // damaged item counts like a missing one.
    std::erase_if(references, [&](const PACKETREFERENCE& reference) {
        if (reference.type == TYPE_ICCPROFILEDATA) return isWholeICCProfile(profilePath(reference.file));
        // its own key, or that of its original
        if (reference.type == TYPE_PAGESETUP && item.type() == TYPE_PAGESETUP) return true;
        return KXPeekDBItemUsingKey(reference.key, reference.type) != nullptr;
    });
    return references;
}

void restoreProfile(const DBASEFILEINFO& info, const ICCFILE& name)
{
    const std::string path = profilePath(name);
    if (path.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "%s %s names ICC Profile %s, which lies outside lib/icc", className(info.storage_class),
              info.name.c_str(), name.c_str());
        return;
    }
    if (isWholeICCProfile(path)) return;  // the item names it twice
    // With an error code, exists() doesn't throw. If the path can't be examined, the profile is
    // called missing.
    std::error_code error;
    const char* const state = std::filesystem::exists(path, error) ? "damaged" : "missing";
    KXLOG(LOG_LEVEL_WARNING, "%s %s has %s ICC Profile %s, attempting to restore from rolling backup",
          className(info.storage_class), info.name.c_str(), state, path.c_str());
    if (backupfs_restoreICCProfile(path) == 0)
        KXLOG(LOG_LEVEL_SERVER, "Restored %s ICC Profile %s from rolling backup", state, path.c_str());
    else KXLOG(LOG_LEVEL_WARNING, "Failed to restore %s ICC Profile %s from backup", state, path.c_str());
}

// The ticket is gone from the store, so its content is read from the backup. If the backup has
// none, the answer is false and the page set-up loses the key.
bool bringsTemplate(KXKEY_ELEMENT removed_ticket)
{
    const auto ticket = backupfs_getDBItem(removed_ticket, TYPE_JOBTICKET, 0);
    return ticket && asksForDraxelTemplate(*ticket->get<TYPE_JOBTICKET>());
}

// Without its paper or template a document would print as something else. So the key stays, and the job waits or fails
// with what is missing. Without its pool a node would take all jobs. Plug-in settings are part of the item that names
// them.
bool needs(unsigned storage_class, unsigned part, KXKEY_ELEMENT removed)
{
    // The first class is that of the item which names the other, the second that of what was
    // removed. A page set-up whose printer was removed gives true and keeps the key. If a ticket
    // that asks for no template was removed, it gives false, and takeOut may clear the key.
    if (storage_class == TYPE_JOBTICKET && part == TYPE_DRAXELFRAME) return true;
    if (storage_class == TYPE_PAGESETUP && part == TYPE_JOBTICKET) return bringsTemplate(removed);
    if (storage_class == TYPE_PAGESETUP && (part == TYPE_PRINTER || part == TYPE_MEDIASETUP)) return true;
    if (storage_class == TYPE_PRODUCTINFO && part == TYPE_PAGESETUPPOOL) return true;
    return (storage_class == TYPE_PRINTER && part == TYPE_DESTINATION) || part == TYPE_USERGUI;
}

bool names(const PACKETITEM& item, KXKEY_ELEMENT part)
{
    return std::ranges::count(item.references(), part, &PACKETREFERENCE::key) > 0;
}

// Works on a copy, so the caller's item stays as it was. The key is cleared wherever the item
// holds it. A pool then drops members without a key: of three members, one of them removed, two
// are left and no empty place.
PACKETITEM without(KXKEY_ELEMENT removed, PACKETITEM item)
{
    item.changeKeys([&](unsigned, KXKEY_ELEMENT& key) {
        if (key == removed) key = {};
    });
    if (auto* const pool = item.get<TYPE_PAGESETUPPOOL>())
        std::erase_if(pool->members, [](const PAGESETUPREF& member) { return !member.key.isSet(); });
    return item;
}

// -1: it isn't stored. Whoever has changed the item meanwhile counts; the next start finds the key again.
int takeOut(KXKEY_ELEMENT removed, int id)
{
    // The version is read before the content. If somebody writes in between, the version is too
    // old and the write is refused. The other way round, old content would go out under the new
    // version and undo that change.
    const std::uint64_t version = KXGetDBFINFO(id).value_or(DBASEFILEINFO()).version;
    const std::optional<PACKETITEM> item = KXGetDBFile(id);
    return item ? KXPutDBFileIfUnchanged(id, without(removed, *item), version) : -1;
}

// Else it was lost.
bool wasRemoved(const PACKETREFERENCE& missing)
{
    // Removed means that the store has no such item, the backup knows versions of it, and the
    // backup doesn't list it as lost. A damaged item still exists in the store, so it is restored
    // instead. Plug-in settings don't count as removed.
    return missing.type != TYPE_USERGUI && !KXDBFileExists(missing.key, missing.type) &&
           !backupfs_getDBItemVersions(missing.key, missing.type).empty() &&
           std::ranges::count(backupfs_getLostDBItems(), missing.key, &DBASEFILEINFO::key) == 0;
}

void leaveRemoved(const DBASEFILEINFO& info, const PACKETREFERENCE& reference)
{
    const char *const what = className(info.storage_class), *const removed = className(reference.type);
    // A key that is needed stays in the item, so this warning returns with each check until the
    // user chooses something else or the part is restored. If takeOut is refused, nothing is
    // logged and the key stays.
    if (needs(info.storage_class, reference.type, reference.key))
        KXLOG(LOG_LEVEL_WARNING, "The %s of %s %s was removed", removed, what, info.name.c_str());
    else if (takeOut(reference.key, info.id) == 0)
        KXLOG(LOG_LEVEL_SERVER, "%s %s no longer prints with a %s that was removed", what, info.name.c_str(), removed);
}

// With a list, what was removed comes back, too. All that comes back is added there.
void checkItem(const DBASEFILEINFO& info, std::vector<DBASEFILEINFO>* restored);

void restoreItem(const DBASEFILEINFO& info, const PACKETREFERENCE& reference, std::vector<DBASEFILEINFO>* restored)
{
    if (KXPeekDBItemUsingKey(reference.key, reference.type)) return;  // it came back with an earlier one
    const char* const state = KXDBFileExists(reference.key, reference.type) ? "damaged" : "missing";
    const char* const what = className(reference.type);
    KXLOG(LOG_LEVEL_WARNING, "%s %s has %s %s, attempting to restore from rolling backup",
          className(info.storage_class), info.name.c_str(), state, what);
    if (backupfs_restoreDBItemAll(reference.key, reference.type) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to restore %s %s from backup", state, what);
        return;
    }
    KXLOG(LOG_LEVEL_SERVER, "Restored %s %s from rolling backup", state, what);
    const auto back = KXGetDBFINFO(KXDBFindIdFromKey(reference.key, reference.type));
    if (!back) return;
    // Settings are called like the item that has them.
    if (reference.type == TYPE_USERGUI && back->name != info.name) KXRenameDBFile(back->id, info.name);
    // Added before its own parts are checked, so the list has an item ahead of what it names:
    // first a printer, then its destination.
    if (restored) restored->push_back(*back);
    // What came back may itself name things that are missing. Items that name each other don't
    // make this endless, since one that can be read again is no longer a broken reference.
    checkItem(*back, restored);
}

// One that no other item names, as a rule a page set-up.
void restoreLostItem(const DBASEFILEINFO& lost)
{
    if (KXDBFindIdFromKey(lost.key) > 0) return;  // it came back with an earlier one
    const char* const what = className(lost.storage_class);
    if (backupfs_restoreDBItemAll(lost.key, lost.storage_class) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to restore lost %s %s from backup", what, lost.name.c_str());
        return;
    }
    KXLOG(LOG_LEVEL_SERVER, "Restored lost %s %s from rolling backup", what, lost.name.c_str());
    // The null list means that parts of this item which were removed on purpose stay removed, as
    // in the rest of the full check.
    if (const auto restored = KXGetDBFINFO(KXDBFindIdFromKey(lost.key))) checkItem(*restored, nullptr);
}

// Null: it is gone, or damaged for good.
std::shared_ptr<const PACKETITEM> readOrRestore(const DBASEFILEINFO& info)
{
    // An entry without a valid id is looked up by its key and class.
    const int id = info.id > 0 ? info.id : KXDBFindIdFromKey(info.key, info.storage_class);
    if (auto item = KXPeekDBItem(id, info.storage_class)) return item;
    // The id no longer stands for an item of this class, so nothing is restored. Otherwise an item
    // deleted during the check would come back.
    if (KXGetPackettypeFromId(id) != info.storage_class) return nullptr;  // deleted since it was listed
    KXLOG(LOG_LEVEL_ERROR, "Failed to load %s", info.name.c_str());
    const char* const what = className(info.storage_class);
    if (backupfs_restoreDBItemAll(KXDBFindKeyFromId(id), info.storage_class) == 0)
        KXLOG(LOG_LEVEL_SERVER, "Restored damaged %s %s from rolling backup", what, info.name.c_str());
    else KXLOG(LOG_LEVEL_ERROR, "Failed to restore damaged %s %s from backup", what, info.name.c_str());
    // Read again whatever the restore returned. A null here makes checkItem stop and needs no
    // further message.
    return KXPeekDBItem(id, info.storage_class);
}

bool lacksDriver(const PACKETITEM& item)
{
    if (const auto* const printer = item.get<TYPE_PRINTER>()) return printer->driver_file_name.empty();
    if (const auto* const media = item.get<TYPE_MEDIASETUP>()) return media->driver_file_name.empty();
    if (const auto* const filter = item.get<TYPE_INPUTFILTER>()) return filter->plugin_file_name.empty();
    if (const auto* const filter = item.get<TYPE_BOOKFILTER>()) return filter->plugin_file_name.empty();
    return false;
}

// A printer key or destination key that is set but leads nowhere gives 0 here, because
// brokenReferences finds that case.
unsigned classNotPointedTo(const PACKETITEM& item)  // 0: it points to all that it must
{
    if (const auto* const pagesetup = item.get<TYPE_PAGESETUP>(); pagesetup && !pagesetup->printer_key.isSet())
        return TYPE_PRINTER;
    if (const auto* const printer = item.get<TYPE_PRINTER>(); printer && !printer->destination_key.isSet())
        return TYPE_DESTINATION;
    return 0;
}

// 0, or 1 after logging: it lacks the driver, printer or destination that its class needs. No backup can mend that.
int database_lintDBItem(const DBASEFILEINFO& info, const PACKETITEM& item)
{
    // The driver comes first and ends the check, so an item with both faults gets one message.
    if (lacksDriver(item)) {
        KXLOG(LOG_LEVEL_ERROR, "no driver selected for %s %s", className(item.type()), info.name.c_str());
        return 1;
    }
    if (const unsigned wanted = classNotPointedTo(item)) {
        KXLOG(LOG_LEVEL_ERROR, "%s %s does not point to an %s", className(item.type()), info.name.c_str(),
              className(wanted));
        return 1;
    }
    return 0;
}

void checkItem(const DBASEFILEINFO& info, std::vector<DBASEFILEINFO>* restored)
{
    const std::shared_ptr<const PACKETITEM> item = readOrRestore(info);
    if (!item) return;
    // The list of broken references is made before the first repair, so the changes that the loop
    // makes to the store don't alter it. Profiles go by their file. Removed parts are left out if
    // there is no list, and whatever else is broken is restored.
    for (const PACKETREFERENCE& reference : brokenReferences(*item)) {
        if (reference.type == TYPE_ICCPROFILEDATA) restoreProfile(info, reference.file);
        else if (!restored && wasRemoved(reference)) leaveRemoved(info, reference);
        else restoreItem(info, reference, restored);
    }
    database_lintDBItem(info, *item);
}

}  // namespace

// The span points to a constant table that lasts as long as the program, so callers may keep it.
std::span<const unsigned> checkedClasses() { return FSCK_TYPES; }

void database_fsck(const ABORTFLAG& abort)
{
    KXLOG(LOG_LEVEL_SERVER, "Verifying integrity of database");
    for (const unsigned storage_class : FSCK_TYPES)
        for (const DBASEFILEINFO& info : KXGetDBListNonPacket(storage_class)) {
            // Looked at between items, so a repair that has begun is finished. An abort also skips
            // the lost items and the closing message.
            if (abort) return;
            checkItem(info, nullptr);
        }
    // Lost items come after the classes, because by then those that other items name may have been
    // restored already.
    for (const DBASEFILEINFO& lost : backupfs_getLostDBItems()) restoreLostItem(lost);
    KXLOG(LOG_LEVEL_SERVER, "Done verifying integrity of database");
}

// The list holds what the item names, directly or through other restored items. If the item itself
// was damaged and has been restored, it isn't in the list, and neither are profiles.
std::vector<DBASEFILEINFO> database_fsckDBItem(const DBASEFILEINFO& info)
{
    std::vector<DBASEFILEINFO> restored;
    checkItem(info, &restored);
    return restored;
}

std::vector<FORMERUSER> takeOutRemovedItem(const DBASEFILEINFO& removed)
{
    std::vector<FORMERUSER> users;
    for (const unsigned storage_class : FSCK_TYPES)
        for (DBASEFILEINFO& info : KXGetDBListNonPacket(storage_class)) {
            // This keeps the content from before takeOut, which the pool's member count below
            // relies on.
            const std::shared_ptr<const PACKETITEM> item = KXPeekDBItem(info.id, storage_class);
            // A copy of a page set-up may still hold its original's key.
            if (!item || (storage_class == TYPE_PAGESETUP && removed.storage_class == TYPE_PAGESETUP) ||
                !names(*item, removed.key))
                continue;
            const bool needs_it = needs(storage_class, removed.storage_class, removed.key);
            // If the key couldn't be taken out, the item isn't reported as a former user and still
            // holds the key.
            if (!needs_it && takeOut(removed.key, info.id) != 0) continue;
            const auto* const pool = item->get<TYPE_PAGESETUPPOOL>();
            // The flag is true if the item can't do without the removed part. It is also true for
            // a pool whose one member was removed, as that pool is now empty. A pool of two gives
            // false.
            users.push_back({std::move(info), needs_it || (pool && pool->members.size() == 1)});
        }
    return users;
}

// Gives the restored item's key back to items that lost it through the removal and haven't been
// changed otherwise. Say a page set-up of version 40 names a media set-up whose last version is
// 50, and takeOut stored it again as 51. Version 40 without the key equals the present content, so
// version 40 is written back. Had the user edited it after 51, the two would differ and the edit
// would stay.
void putBackRestoredItem(const DBASEFILEINFO& restored)
{
    const std::vector<DBASEFILEINFO> versions = backupfs_getDBItemVersions(restored.key, restored.storage_class);
    // Without any version in the backup the limit is the highest number, so the items below it are
    // skipped and nothing is put back.
    const std::uint64_t removal = versions.empty() ? UINT64_MAX : versions.back().version;
    for (const unsigned storage_class : FSCK_TYPES)
        for (const DBASEFILEINFO& info : KXGetDBListNonPacket(storage_class)) {
            // An item last written before the removal can't have lost its key through it.
            if (info.version < removal) continue;
            const auto now = KXPeekDBItem(info.id, storage_class);
            if (!now) continue;
            std::vector<DBASEFILEINFO> former = backupfs_getDBItemVersions(info.key, storage_class);
            std::erase_if(former, [&](const DBASEFILEINFO& version) { return version.version > removal; });
            for (const DBASEFILEINFO& version : former | std::views::reverse) {
                std::optional<PACKETITEM> then = backupfs_getDBItem(info.key, storage_class, version.version);
                // Going back from the latest version before the removal, the search ends at the
                // first one that can't be read or doesn't name the item. A still older use had
                // been given up before the removal.
                if (!then || !names(*then, restored.key)) break;
                // Others may have been removed since, or restored.
                for (const PACKETREFERENCE& other : then->references())
                    if (other.key != restored.key && !names(*now, other.key)) then = without(other.key, *then);
                // If more than the key differs, an older version is tried.
                if (!(without(restored.key, *then) == *now)) continue;
                // The version comes from the list read at the start of this class, so a change
                // made since then is kept and the write refused. Either way the search ends for
                // this item.
                if (KXPutDBFileIfUnchanged(info.id, *then, info.version) == 0)
                    KXLOG(LOG_LEVEL_SERVER, "%s %s prints with %s again", className(storage_class), info.name.c_str(),
                          restored.name.c_str());
                break;
            }
        }
}

// Asks the same questions as checkItem but restores and changes nothing, though a missing driver
// or key is still logged. An unreadable item needs repair if it is still stored, and doesn't if it
// is gone.
bool needsRepair(const DBASEFILEINFO& info)
{
    const std::shared_ptr<const PACKETITEM> item = KXPeekDBItem(info.id, info.storage_class);
    if (!item) return KXDBFileExists(info.key, info.storage_class);
    return database_lintDBItem(info, *item) != 0 || !brokenReferences(*item).empty();
}
