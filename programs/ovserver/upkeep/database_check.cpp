#define KX_LOG_SOURCE "database-check"
#include "programs/ovserver/upkeep/database_check.h"

#include "kxlib/colour/icc.h"
#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/log/log.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <filesystem>

namespace {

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
    std::error_code error;
    const char* const state = std::filesystem::exists(path, error) ? "damaged" : "missing";
    KXLOG(LOG_LEVEL_WARNING, "%s %s has %s ICC Profile %s, attempting to restore from rolling backup",
          className(info.storage_class), info.name.c_str(), state, path.c_str());
    if (backupfs_restoreICCProfile(path) == 0)
        KXLOG(LOG_LEVEL_SERVER, "Restored %s ICC Profile %s from rolling backup", state, path.c_str());
    else KXLOG(LOG_LEVEL_WARNING, "Failed to restore %s ICC Profile %s from backup", state, path.c_str());
}

void restoreItem(const DBASEFILEINFO& info, const PACKETREFERENCE& reference)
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
    if (const auto restored = KXGetDBFINFO(KXDBFindIdFromKey(reference.key, reference.type)))
        database_fsckDBItem(*restored);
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
    if (const auto restored = KXGetDBFINFO(KXDBFindIdFromKey(lost.key))) database_fsckDBItem(*restored);
}

// Null: it is gone, or damaged for good.
std::shared_ptr<const PACKETITEM> readOrRestore(const DBASEFILEINFO& info)
{
    const int id = info.id > 0 ? info.id : KXDBFindIdFromKey(info.key, info.storage_class);
    if (auto item = KXPeekDBItem(id, info.storage_class)) return item;
    if (KXGetPackettypeFromId(id) != info.storage_class) return nullptr;  // deleted since it was listed
    KXLOG(LOG_LEVEL_ERROR, "Failed to load %s", info.name.c_str());
    const char* const what = className(info.storage_class);
    if (backupfs_restoreDBItemAll(KXDBFindKeyFromId(id), info.storage_class) == 0)
        KXLOG(LOG_LEVEL_SERVER, "Restored damaged %s %s from rolling backup", what, info.name.c_str());
    else KXLOG(LOG_LEVEL_ERROR, "Failed to restore damaged %s %s from backup", what, info.name.c_str());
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

}  // namespace

std::span<const unsigned> checkedClasses() { return FSCK_TYPES; }

void database_fsck(const ABORTFLAG& abort)
{
    KXLOG(LOG_LEVEL_SERVER, "Verifying integrity of database");
    for (const unsigned storage_class : FSCK_TYPES)
        for (const DBASEFILEINFO& info : KXGetDBListNonPacket(storage_class)) {
            if (abort) return;
            database_fsckDBItem(info);
        }
    for (const DBASEFILEINFO& lost : backupfs_getLostDBItems()) restoreLostItem(lost);
    KXLOG(LOG_LEVEL_SERVER, "Done verifying integrity of database");
}

void database_fsckDBItem(const DBASEFILEINFO& info)
{
    const std::shared_ptr<const PACKETITEM> item = readOrRestore(info);
    if (!item) return;
    for (const PACKETREFERENCE& reference : brokenReferences(*item)) {
        if (reference.type == TYPE_ICCPROFILEDATA) restoreProfile(info, reference.file);
        else restoreItem(info, reference);
    }
    database_lintDBItem(info, *item);
}

bool needsRepair(const DBASEFILEINFO& info)
{
    const std::shared_ptr<const PACKETITEM> item = KXPeekDBItem(info.id, info.storage_class);
    if (!item) return KXDBFileExists(info.key, info.storage_class);
    return database_lintDBItem(info, *item) != 0 || !brokenReferences(*item).empty();
}
