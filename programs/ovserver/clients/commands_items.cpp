// Stored items: list, read, change.
#include "kxlib/colour/icc.h"
#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/items/user.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/store/store.h"
#include "kxlib/system/text.h"
#include "programs/ovserver/clients/broadcast.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/clients/item_checks.h"
#include "programs/ovserver/clients/plugin_settings.h"
#include "programs/ovserver/clients/pushes.h"
#include "programs/ovserver/download_extras.h"
#include "programs/ovserver/inputs/folder_owners.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/polling/polling.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"
#include "programs/ovserver/upkeep/database_check.h"
#include "programs/ovserver/web/sqldb_calcheck.h"
#include "shared/render/hosts/input_filters.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <sys/stat.h>
#include <utility>

namespace {

// Handles the client commands that list, read, add, change, rename and delete stored items, those
// that read ICC profiles, and those that begin and end a trial. A handler takes its arguments from
// request.db, the entry of the item concerned from request.info and a brought item from the
// packet, and returns a REPLY. putItem and addItem check an item first, then write it, then run
// afterStoring; putItem also adjusts it in beforeStoring, while the former version can still be
// read. Removal goes through removeItem, which cleans up what hangs on the item before deleting
// it. During a trial the connection collects the ids of added items in tried_items, so that they
// can be removed again.
bool maySeeSecrets(const REQUEST& request, const DBASEFILEINFO& info)
{
    if (info.storage_class == TYPE_USERACCOUNT) return mayDoAll(request.login);
    return isOperationPermitted(info.ownership, request.login.uid, request.login.gid, PERMISSION_WRITE);
}

// Must name the same classes as hideSecrets. getItem hands out the stored object unchanged when
// this says false, so a class that is missing here would go out with its passwords.
bool hasSecrets(const PACKETITEM& item)
{
    return item.type() == TYPE_USERACCOUNT || item.type() == TYPE_INPUTFILTER || item.type() == TYPE_BOOKFILTER;
}

// Password digests go to superusers only, passwords of remote sources to those who may change them.
void hideSecrets(PACKETITEM& item)
{
    // get yields null for an item of another class, so at most one of these three steps does
    // anything.
    if (auto* const users = item.get<TYPE_USERACCOUNT>())
        for (USERACCOUNT& user : *users) user.password_digest.clear();
    if (auto* const source = item.get<TYPE_INPUTFILTER>()) source->password.clear();
    if (auto* const source = item.get<TYPE_BOOKFILTER>()) source->password.clear();
}

// A secret that comes back empty stays as it is stored.
void keepSecrets(PACKETITEM& item, int id)
{
    // The counterpart of hideSecrets: a client that was shown an item without its secrets sends it
    // back with empty fields, and storing these would wipe the secrets. It also means that sending
    // an empty password doesn't remove one.
    if (auto* const users = item.get<TYPE_USERACCOUNT>()) {
        const auto stored = KXPeekDBFile<TYPE_USERACCOUNT>(id);
        if (!stored) return;
        for (USERACCOUNT& user : *users) {
            // Accounts are matched by uid, so one that was renamed or moved within the list keeps
            // its digest. An account whose uid isn't stored yet keeps what the client sent, even
            // if that is empty.
            const auto old =
                std::find_if(stored->begin(), stored->end(), [&](const USERACCOUNT& u) { return u.uid == user.uid; });
            if (user.password_digest.empty() && old != stored->end()) user.password_digest = old->password_digest;
        }
    }
    // Generic because the two source classes are different types. Nothing happens if the client
    // sent a password or if no former version is stored.
    const auto keep = [](auto* source, const auto& stored) {
        if (source && source->password.empty() && stored) source->password = stored->password;
    };
    if (auto* const source = item.get<TYPE_INPUTFILTER>()) keep(source, KXPeekDBFile<TYPE_INPUTFILTER>(id));
    if (auto* const source = item.get<TYPE_BOOKFILTER>()) keep(source, KXPeekDBFile<TYPE_BOOKFILTER>(id));
}

// A plug-in's settings say nothing to another one.
template <unsigned Class> void dropSettingsOfFormerPlugin(PACKETITEM& item, int id)
{
    auto* const changed = item.get<Class>();
    // Null both for an item of another class and for one without a stored version, so the next
    // line leaves in either case.
    const auto stored = changed ? KXPeekDBFile<Class>(id) : nullptr;
    if (!stored || stored->plugin_file_name == changed->plugin_file_name) return;
    // Works on a copy of the stored item, since that names the former plug-in and its settings,
    // while the changed item names the new plug-in already.
    auto former = *stored;
    if constexpr (Class == TYPE_INPUTFILTER) InputfilterInvalidateCustomData(former);
    else BookfilterInvalidateCustomData(former);
    // The same key would lead the new plug-in to the settings of the former one. A different key
    // was chosen by the client and stays.
    if (changed->settings_key == stored->settings_key) changed->settings_key = {};
}

// What the former driver has reported. The new one may report none, and its pages would be cut to that sheet.
void forgetSheet(MEDIASETUP& media)
{
    media.flags &= ~MEDIA_TURNS_BACKS;
    media.hardware_margin_left = media.hardware_margin_top = 0;
    media.hardware_margin_right = media.hardware_margin_bottom = 0;
    media.cut_sheet_width = media.cut_sheet_height = 0;
}

// A driver takes dots, or screens by itself. With the other kind's method every job would fail.
void chooseScreening(MEDIASETUP& media)
{
    const OUTPUTDRIVERINFO* const driver = GetOutputDriverInfoByDllname(media.driver_file_name);
    // For an unknown driver the present method counts as the usual one, so the comparison below
    // finds no difference and nothing changes.
    const int usual = driver ? usualScreening(*driver) : media.screening_method;
    // Compares just zero with non-zero, so a method of the right kind survives. With a usual
    // method of 2, a set-up with 5 keeps its 5 and one with 0 gets 2; with a usual method of 0,
    // the 5 becomes 0.
    if ((usual != 0) != (media.screening_method != 0)) media.screening_method = usual;
}

// Compares the brought item with the stored one, so it has to run before the write. putItem calls
// it after its checks; a new item has no former version and doesn't come here.
void beforeStoring(PACKETITEM& item, int id)
{
    keepSecrets(item, id);
    PRINTER* const printer = item.get<TYPE_PRINTER>();
    // Storing a printer as enabled takes back the mark of a failed check. One that is stored
    // disabled keeps it.
    if (printer && printer->flags & PRINTER_ENABLED) printer->flags &= ~PRINTER_FAILED_CHECK;
    dropSettingsOfFormerPlugin<TYPE_INPUTFILTER>(item, id);
    dropSettingsOfFormerPlugin<TYPE_BOOKFILTER>(item, id);
    if (INPUTFILTER* const source = item.get<TYPE_INPUTFILTER>()) source->last_poll = 0;  // it is due
    MEDIASETUP* const media = item.get<TYPE_MEDIASETUP>();
    const auto before = media ? KXPeekDBFile<TYPE_MEDIASETUP>(id) : nullptr;
    // Everything below is for a media set-up whose driver has changed; other items are finished
    // here.
    if (!before || media->driver_file_name == before->driver_file_name) return;
    forgetSheet(*media);
    // A height that isn't above zero marks a roll. A roll that was 610 wide and comes back with
    // 610 gets width 0; if the client sent 914 along with the new driver, the 914 stays, as does
    // the width of a cut sheet.
    const bool is_former_roll = media->sheet_width == before->sheet_width && !(media->sheet_height > 0);
    if (is_former_roll) media->sheet_width = 0;  // the new driver's printer may take a wider one
    chooseScreening(*media);
}

// What the reactions to any change of the store leave to the one that a client makes.
void afterStoring(const REQUEST& request, int id, unsigned storage_class)
{
    if (storage_class == TYPE_MEDIASETUP) {
        ensureDownloadExtrasAreInstalled(id, request.id());
        storeHardwareMargins(id);
    }
    if (storage_class == TYPE_BOOKFILTER) BookfilterInvalidateJobQueueAndCache(id, false);
}

// A media set-up carries its last calibration check; a new one goes into the history.
void keepNewCheck(KXKEY_ELEMENT key, const MEDIASETUP& media, const std::vector<CALCHECKRESULTS>& before)
{
    // Charts and results must both be there, as back() on an empty vector is undefined. Results
    // equal to the former ones came back with some other change and would enter the history twice.
    if (media.calcheck_charts.empty() || media.calcheck_results.empty() || media.calcheck_results == before) return;
    insertCalcheckForMedia(key, media.calcheck_charts.back(), media.calcheck_results.back());
}

void forgetPolls(int inputfilter_id, bool remove)
{
    // Clients hear of changed polled jobs just when the call returns 0.
    if (InputFilterInvalidateJobQueueAndCache(inputfilter_id, remove) == 0) CmdBroadcastChange(KXLP_CHANGE_POLLED_JOBS);
}

bool isSameSource(const INPUTFILTER& a, const INPUTFILTER& b)
{
    // These three decide which jobs a source offers to whom. A new password alone leaves the poll
    // lists valid, so it isn't compared.
    return a.address == b.address && a.user_name == b.user_name && a.plugin_file_name == b.plugin_file_name;
}

bool isPolled(int id)
{
    // A filter that can't be found counts as not polled.
    const auto filter = KXPeekDBFile<TYPE_INPUTFILTER>(id);
    return filter && filter->flags & INPUTFILTER_POLLED;
}

// Has to run before KXDeleteDBFile, because the plug-in settings and the poll flag are found
// through the stored item.
void beforeDeleting(int id, unsigned storage_class)
{
    if (storage_class == TYPE_MEDIASETUP)
        if (auto media = KXGetDBFileUsingId<TYPE_MEDIASETUP>(id)) MediasetupInvalidateCustomData(*media);
    if (storage_class == TYPE_INPUTFILTER) {
        if (isPolled(id)) forgetPolls(id, true);
        if (auto filter = KXGetDBFileUsingId<TYPE_INPUTFILTER>(id)) InputfilterInvalidateCustomData(*filter);
    }
    if (storage_class == TYPE_BOOKFILTER) {
        BookfilterInvalidateJobQueueAndCache(id, true);
        if (auto filter = KXGetDBFileUsingId<TYPE_BOOKFILTER>(id)) BookfilterInvalidateCustomData(*filter);
    }
}

// The server reads, changes and deletes plug-in settings and poll lists for whoever may do so with the item that names
// them. So nobody may make an item name one that he can't change himself.
bool namesOnlyOwnParts(const REQUEST& request, const PACKETITEM& item, int stored_id)
{
    if (mayDoAll(request.login)) return true;
    const std::shared_ptr<const PACKETITEM> stored = KXPeekDBItem(stored_id);
    // Without a stored version the list is empty, so a new item gets no reference for free.
    const std::vector<PACKETREFERENCE> before = stored ? stored->references() : std::vector<PACKETREFERENCE>();
    return std::ranges::all_of(item.references(), [&](const PACKETREFERENCE& part) {
        // Just these four classes are checked; references to items of other classes pass.
        if (part.type != TYPE_USERGUI && part.type != TYPE_POLLEDJOB && part.type != TYPE_POLLCACHEENTRY &&
            part.type != TYPE_BOOK)
            return true;
        // What the item named before may stay, even if this client couldn't change that part
        // himself. Otherwise somebody who may edit the item couldn't store it with an unrelated
        // change.
        if (std::ranges::find(before, part.key, &PACKETREFERENCE::key) != before.end()) return true;
        const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(KXDBFindIdFromKey(part.key));
        // A key that leads to no item is refused as well.
        return info && mayDoWithItem(request.login, *info, PERMISSION_READ | PERMISSION_WRITE);
    });
}

// The item that a request brings, of the class that it must have.
PACKETITEM* broughtItem(REQUEST& request, unsigned storage_class)
{
    // The first match counts. The pointer leads into the packet of the request, so what
    // beforeStoring changes is changed there, and it is valid as long as the packet's items are
    // left alone.
    for (PACKETITEM& item : request.packet.items)
        if (item.type() == storage_class) return &item;
    return nullptr;
}

// The user list and others of which there is only one are changed by one client at a time.
std::unique_lock<std::mutex> lockedIfOnlyOne(unsigned storage_class)
{
    // For other classes the lock is empty and holds no mutex, so their changes run side by side.
    // The caller must keep the returned lock in a variable; a discarded one is released at once.
    return isOpenClass(storage_class) ? std::unique_lock(userListMutex()) : std::unique_lock<std::mutex>();
}

REPLY listItems(REQUEST& request)
{
    std::vector<DBASEFILEINFO> items = KXGetDBListNonPacket(request.db.storage_class);
    // Entries that the client may not read are dropped without a word, so a list can be shorter
    // than the store.
    std::erase_if(items, [&](const DBASEFILEINFO& info) { return !mayReadItem(request.login, info); });
    return dataList<TYPE_DBASEFILEINFO>(std::move(items));
}

REPLY getItem(REQUEST& request)
{
    std::shared_ptr<const PACKETITEM> item = request.info ? KXPeekDBItem(request.db.id) : nullptr;
    if (!item) return refused();
    // The stored object itself goes into the reply, without a copy, if there is nothing to hide
    // from this client.
    if (!hasSecrets(*item) || maySeeSecrets(request, *request.info)) return {KXLP_REPLY_DATA, {}, std::move(item)};
    // The stored object is shared and const, so the secrets are cleared in a copy.
    PACKETITEM shown = *item;
    hideSecrets(shown);
    return {KXLP_REPLY_DATA, {std::move(shown)}};
}

REPLY getItemInfo(REQUEST& request) { return request.info ? data<TYPE_DBASEFILEINFO>(*request.info) : refused(); }

// Replaces a stored item. What depends on the former version is fetched before the write, and the
// follow-up work starts once the write has succeeded.
REPLY putItem(REQUEST& request)
{
    PACKETITEM* const item = broughtItem(request, request.db.storage_class);
    if (!item || !request.info) return refused();
    if (!namesOnlyOwnParts(request, *item, request.db.id)) return refused(KXLP_ERR_PERMISSION);
    // Both must be fetched before the write, since afterwards the store has the new version. Each
    // is null if the item is of another class, which switches off the steps below that use it.
    const auto old_source = KXPeekDBFile<TYPE_INPUTFILTER>(request.db.id);
    const auto old_media = KXPeekDBFile<TYPE_MEDIASETUP>(request.db.id);
    {
        // Held from the version check to the write, so that two clients can't both start from the
        // same user list and one lose the other's change.
        const auto lock = lockedIfOnlyOne(request.db.storage_class);
        const std::uint64_t read = request.db.version;
        const std::optional<DBASEFILEINFO> stored = KXGetDBFINFO(request.db.id);
        // Version 0 means that the client names none and overwrites whatever is there. A client
        // that read version 7 is refused if 9 is stored meanwhile, and goes on if it is still 7.
        if (!stored || (read != 0 && stored->version > read)) return refused();
        if (!areJobsPossible(*item, request.db.id)) return refused();
        beforeStoring(*item, request.db.id);
        // The version goes along with the write, since for most classes no lock is held here and
        // somebody else may store between the check above and this call.
        const int result =
            read != 0 ? KXPutDBFileIfUnchanged(request.db.id, *item, read) : KXPutDBFileUsingId(request.db.id, *item);
        if (result != 0) return refused();
    }
    if (const MEDIASETUP* const media = old_media ? item->get<TYPE_MEDIASETUP>() : nullptr) {
        // An unchanged key means that the options still belong to the former driver. If the client
        // sent other options with the new driver, they aren't replaced on its account. At most one
        // of the two calls runs, and the change of driver comes first.
        const bool has_former_options = media->driver_options_key == old_media->driver_options_key;
        if (media->driver_file_name != old_media->driver_file_name && has_former_options)
            storeOptionsOfNewDriver(request.db.id);
        else if (media->colourspace != old_media->colourspace) storeOptionsOfNewColourspace(request.db.id);
    }
    afterStoring(request, request.db.id, request.db.storage_class);
    if (old_media) keepNewCheck(request.info->key, *item->get<TYPE_MEDIASETUP>(), old_media->calcheck_results);
    // What was polled from the former address, user or plug-in no longer fits. The source itself
    // stays, hence false, where beforeDeleting passes true.
    if (old_source && !isSameSource(*old_source, *item->get<TYPE_INPUTFILTER>())) forgetPolls(request.db.id, false);
    return {};
}

REPLY putItemQuietly(REQUEST& request)
{
    // Lives until putItem has returned. It needs a name: an unnamed temporary would be destroyed
    // before the call.
    const QUIETCHANGES quiet;
    return putItem(request);
}

REPLY addItem(REQUEST& request)
{
    const PACKETITEM* const item = broughtItem(request, request.db.storage_class);
    OWNERSHIP owner;
    if (!item || request.db.name.empty() || setOwnerByConnectionid(owner, request.id()) != 0) return refused();
    if (isOpenClass(item->type())) owner = {};  // else who has made it could change it when he is no superuser any more
    // With 0 there is no stored version to lean on, so each part that is checked must be one that
    // the client may change.
    if (!namesOnlyOwnParts(request, *item, 0)) return refused(KXLP_ERR_PERMISSION);
    if (!areJobsPossible(*item)) return refused();
    // Taken before looking for an existing item; otherwise two clients could both find none and
    // both add one. It is held until the handler returns.
    const auto lock = lockedIfOnlyOne(item->type());
    if (isOpenClass(item->type()) && KXGetFirstDBFileId(item->type()) > 0) {
        KXLOG(LOG_LEVEL_WARNING, "There can be only one item of the class %s",
              storageclassHumanReadableName(item->type()));
        return refused();
    }
    std::optional<DBASEFILEINFO> info;
    // The item is stored first and marked in a second step. Changes stay quiet during both, and
    // tellOfAddedItem reports the item afterwards, when the mark is set.
    if (request.login.j4 && !isOpenClass(item->type())) {
        {
            const QUIETCHANGES until_marked;
            info = KXPutNewDBFile(request.db.name, *item, owner);
            if (info && KXSetJ4DBFile(info->id, true) == 0) info->flags |= DBFILE_J4;
        }
        if (info) tellOfAddedItem(info->id, info->storage_class);
    } else {
        info = KXPutNewDBFile(request.db.name, *item, owner);
    }
    if (!info) return refused();
    // tried_items has a value just during a trial. The id is noted right after storing, so that
    // the end of the trial finds the item.
    if (auto& tried = request.connection->tried_items) tried->push_back(info->id);
    afterStoring(request, info->id, info->storage_class);
    // An empty list of former results makes a check that comes with a new set-up count as new.
    if (const MEDIASETUP* const media = item->get<TYPE_MEDIASETUP>()) keepNewCheck(info->key, *media, {});
    return data<TYPE_DBASEFILEINFO>(std::move(*info));
}

// Shared by deleteItem and removeTriedItems. It doesn't ask who wants the removal, so the caller
// must have settled that.
int removeItem(int id, unsigned storage_class)
{
    beforeDeleting(id, storage_class);
    return KXDeleteDBFile(id);
}

// What a client is told of an item that it has removed.
using NEWS = std::vector<LOGMESSAGE>;

// A removed item leaves its hot folder as it is, and would print on if it came back.
void tellOfFilesLeftIn(const std::string& hot_folder, NEWS& news)
{
    // The item is deleted already, so there is no id to leave out of the search, hence 0;
    // isHotFolderFree passes the item's own id instead.
    if (!hotFolderInWayOf(hot_folder, 0).empty()) return;  // it is another item's, too
    const std::size_t files = countFilesIn(hot_folder);
    if (files == 0) return;
    std::error_code error;
    news.push_back({.text = std::to_string(files) + " files stay in its hot folder, " +
                            std::filesystem::absolute(hot_folder, error).string() + ", and aren't printed",
                    .level = LOG_LEVEL_WARNING});
}

// Whoever may remove an item may not be allowed to change or see those that name it.
void tellOfFormerUsers(const REQUEST& request, NEWS& news)
{
    // The removed item is taken out of all that takeOutRemovedItem finds, whoever owns them.
    // Permission to read decides just which of them the client is told of.
    for (const auto& [user, needs_it] : takeOutRemovedItem(*request.info))
        if (mayReadItem(request.login, user))
            news.push_back({.text = storageclassHumanReadableName(user.storage_class) + (' ' + user.name) +
                                    (needs_it ? " can't print without it" : " no longer prints with it"),
                            .level = LOG_LEVEL_WARNING});
}

REPLY deleteItem(REQUEST& request)
{
    if (!request.info) return refused();
    const unsigned storage_class = request.info->storage_class;
    const bool keeps_closed = storage_class == TYPE_USERACCOUNT && secure_mode_enabled;  // without users it is open
    if (storage_class == TYPE_SYSTEMSETTINGS || storage_class == TYPE_OEMINFO || keeps_closed) {
        KXLOG(LOG_LEVEL_WARNING, "The server can't do without %s", request.info->name.c_str());
        return refused();
    }
    const std::shared_ptr<const PACKETITEM> item = KXPeekDBItem(request.db.id, storage_class);
    // Has to be worked out before the removal, as it needs the stored item and its name.
    const std::string hot_folder = item ? hotFolderOf(*item, request.info->name) : "";
    if (removeItem(request.db.id, storage_class) != 0) return refused();
    const KXKEY_ELEMENT key = request.info->key;
    // The key is widened to 64 bits before the shift, so that the high half isn't lost: high 1 and
    // low 2 give 0x100000002.
    KXLOG(LOG_LEVEL_SERVER, "Removed %s %s, key %s", storageclassHumanReadableName(storage_class),
          request.info->name.c_str(), KXHex64(std::uint64_t{key.high} << 32 | key.low).c_str());
    NEWS news;
    tellOfFormerUsers(request, news);
    if (!hot_folder.empty()) tellOfFilesLeftIn(hot_folder, news);
    return news.empty() ? REPLY{} : dataList<TYPE_LOGMESSAGE>(std::move(news));
}

REPLY beginTrial(REQUEST& request)
{
    // Items of a trial that was never ended go first. A fresh list would drop their ids, and they
    // would stay in the store.
    removeTriedItems(*request.connection);
    // An empty list is not the same as none: addItem notes ids as soon as there is a list.
    request.connection->tried_items.emplace();
    return {};
}

REPLY endTrial(REQUEST& request)
{
    // Value 0 discards what was tried. Any other value keeps the items and forgets just their ids.
    if (request.db.value == 0) removeTriedItems(*request.connection);
    else request.connection->tried_items.reset();
    return {};
}

// Its hot folder is renamed with it. As the older item it would take that of another one.
bool isHotFolderFree(const DBASEFILEINFO& info, const std::string& new_name)
{
    const std::shared_ptr<const PACKETITEM> item = KXPeekDBItem(info.id, info.storage_class);
    // The folder that the item would have under the new name, not its present one.
    const std::string folder = item ? hotFolderOf(*item, new_name) : "";
    // Without a hot folder, either by its settings or in its present state, nothing is renamed on
    // disk and nothing can be in the way.
    if (folder.empty() || KXInputStateOf(info.id).hot_folder.empty()) return true;
    const std::string in_way = hotFolderInWayOf(folder, info.id);
    if (!in_way.empty())
        KXLOG(LOG_LEVEL_ERROR, "%s can't be renamed: its hot folder %s would take files of %s", info.name.c_str(),
              folder.c_str(), in_way.c_str());
    return in_way.empty();
}

REPLY renameItem(REQUEST& request)
{
    // A name may be used once per class. Finding the item itself is fine, so renaming it to the
    // name that it has isn't refused.
    const int same = KXDBFindIdFromName(request.db.storage_class, request.db.name);
    if (!request.info || request.db.name.empty() || (same > 0 && same != request.db.id)) return refused();
    if (!isHotFolderFree(*request.info, request.db.name)) return refused();
    if (KXRenameDBFile(request.db.id, request.db.name) != 0) return refused();
    // The settings of its plug-ins are items with its name.
    if (const std::shared_ptr<const PACKETITEM> item = KXPeekDBItem(request.db.id))
        for (const PACKETREFERENCE& part : item->references()) {
            const auto settings = part.type == TYPE_USERGUI ? KXGetDBFINFO(KXDBFindIdFromKey(part.key)) : std::nullopt;
            // Compares with the name from before the change. Settings that bear another name
            // aren't known to belong to this item and keep theirs.
            if (settings && settings->name == request.info->name) KXRenameDBFile(settings->id, request.db.name);
        }
    return {};
}

// The settings of its plug-ins are items of their own, and are closed with it.
REPLY changeMask(REQUEST& request)
{
    const std::shared_ptr<const PACKETITEM> item = request.info ? KXPeekDBItem(request.db.id) : nullptr;
    if (!item) return refused();
    OWNERSHIP owner = request.info->ownership.value_or(OWNERSHIP());
    // Keeps the nine permission bits and drops the rest: 01750 becomes 0750. User and group stay
    // as they were.
    owner.mask = static_cast<unsigned>(request.db.value) & 0777;
    if (KXSetDBFileOwnership(request.db.id, owner) != 0) return refused();
    for (const PACKETREFERENCE& part : item->references()) {
        const auto settings = part.type == TYPE_USERGUI ? KXGetDBFINFO(KXDBFindIdFromKey(part.key)) : std::nullopt;
        // Settings of another owner are left alone; otherwise they would get this item's owner
        // along with its mask.
        const bool is_own = settings && settings->ownership.value_or(OWNERSHIP()).uid == owner.uid;
        if (is_own && KXSetDBFileOwnership(settings->id, owner) != 0) return refused();
    }
    return {};
}

REPLY listSublistNames(REQUEST& request)
{
    if (!request.info) return refused();
    if (!mayReadItem(request.login, *request.info)) return refused(KXLP_ERR_PERMISSION);
    const std::optional<PACKETITEM> item = KXGetDBFile(request.db.id);
    if (!item) return refused();
    std::vector<PATHENTRY> names;
    // The list is null unless the item is of that class, so at most one of the calls below adds
    // names. std::invoke takes pointers to members as well as functions, so both kinds of call
    // share this code.
    const auto add = [&](const auto* list, auto name) {
        if (list)
            for (const auto& entry : *list) names.push_back({std::invoke(name, entry)});
    };
    add(item->get<TYPE_KXCOMBOCOLOUR>(), &KXCOMBOCOLOUR::name);
    add(item->get<TYPE_REPLACECOLOURS>(), &KXCOMBOCOLOUR::name);
    add(item->get<TYPE_POLLEDJOB>(), &POLLEDJOB::name);
    add(item->get<TYPE_USERACCOUNT>(), &USERACCOUNT::name);
    add(item->get<TYPE_USERGROUP>(), &USERGROUP::name);
    add(item->get<TYPE_BOOK>(), &BOOK::name);
    add(item->get<TYPE_POLLCACHEENTRY>(), &POLLCACHEENTRY::path);
    add(item->get<TYPE_HOSTTOUSER>(), &HOSTTOUSER::host);
    add(item->get<TYPE_PRODUCTINFO>(),
        [](const PRODUCTINFO& node) { return node.node_name.empty() ? node.host : node.node_name; });
    // Frames have no name here and are numbered. No other list has added anything for this class,
    // so size() + 1 counts 1, 2, 3.
    add(item->get<TYPE_DRAXELFRAME>(), [&](const DRAXELFRAME&) { return "Frame " + std::to_string(names.size() + 1); });
    return dataList<TYPE_PATHENTRY>(std::move(names));
}

REPLY getSettingsInfo(REQUEST& request)
{
    const std::optional<KXKEYTO<TYPE_USERGUI>> key = getCustomDataKXKEYForItem(request.db.id);
    if (!key) return refused();
    // A reply without items says that the item has no settings, which is different from a refusal.
    if (!key->isSet()) return {KXLP_REPLY_DATA};
    std::optional<DBASEFILEINFO> info = KXGetDBFINFO(KXDBFindIdFromKey(*key));
    return info ? data<TYPE_DBASEFILEINFO>(std::move(*info)) : refused();
}

REPLY getInputState(REQUEST& request)
{
    INPUTSTATE state = KXInputStateOf(request.db.id);
    // The published state comes first, then a message for each reason, and the hot folder last if
    // there is one. The number of messages varies, so a client must find the folder by its type.
    REPLY reply = data<TYPE_INTVALUE>({static_cast<int>(state.published)});
    for (LOGMESSAGE& reason : state.reasons)
        reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>(std::move(reason)));
    if (!state.hot_folder.empty()) reply.items.push_back(PACKETITEM::make<TYPE_PATHENTRY>({state.hot_folder}));
    return reply;
}

REPLY listProfiles(REQUEST& request)
{
    const std::string directory = request.db.name.empty() ? "lib/icc" : iccPath(request.db.name);
    if (directory.empty()) return refused();
    std::vector<ICCPROFILEINFO> profiles;
    for (const DIRENTRY& entry : KXGetDirList(directory)) {
        // The profile is looked up by its name below the profile directory: "a.icc" at the top,
        // "press/a.icc" if the request named "press".
        const std::string name = request.db.name.empty() ? entry.name : request.db.name + '/' + entry.name;
        if (!S_ISREG(entry.mode)) continue;
        // Files that yield no profile information are left out and don't spoil the list.
        if (std::optional<ICCPROFILEINFO> info = GetICCProfileInfoFromFile(name)) profiles.push_back(std::move(*info));
    }
    return dataList<TYPE_ICCPROFILEINFO>(std::move(profiles));
}

REPLY getProfile(REQUEST& request)
{
    // 64 MiB, or 67,108,864 bytes.
    constexpr std::uint64_t largest = 64u << 20;
    const std::string allowed[] = {"lib/icc"};
    // The name comes from the client, so the path is resolved against the allowed directory before
    // anything is opened; an empty result is refused below.
    const std::string path = KXResolveInside(iccPath(request.db.name), allowed);
    const KXFILE file = path.empty() ? nullptr : KX_fopen(path, "rb");
    std::error_code error;
    const std::uint64_t size = file ? std::filesystem::file_size(path, error) : 0;
    // The order matters: the size limit comes before hold, and both come before the buffer is
    // allocated, so a huge file costs no memory.
    if (!file || error || size > largest || !request.line.hold(size)) return refused();
    ICCPROFILEDATA profile{.name = request.db.name, .data = std::vector<std::uint8_t>(size)};
    // A file that became shorter since its size was taken is refused, not sent in part.
    if (std::fread(profile.data.data(), 1, size, file.get()) != size) return refused();
    return data<TYPE_ICCPROFILEDATA>(std::move(profile));
}

}  // namespace

void removeTriedItems(CMDCONNECTION& connection)
{
    // The list is taken from the connection first, so the trial is over before the first removal.
    // Without a trial there is nothing to do.
    std::vector<int> items = std::exchange(connection.tried_items, std::nullopt).value_or(std::vector<int>());
    // Goes from the newest to the oldest, since a later item may name an earlier one. An id whose
    // class comes back as 0 is skipped.
    for (; !items.empty(); items.pop_back())
        if (const unsigned storage_class = KXGetPackettypeFromId(items.back())) removeItem(items.back(), storage_class);
}

std::span<const COMMAND> itemCommands()
{
    // Must be static, because the returned span points into the table and outlives this call.
    static constexpr COMMAND commands[] = {
        {KXLP_LIST_ITEMS, ITEM_RULE, listItems},
        {KXLP_GET_ITEM, ITEM_RULE, getItem},
        {KXLP_PUT_ITEM, ITEM_RULE, putItem, WITH_REASONS},
        {KXLP_ADD_ITEM, ITEM_RULE, addItem, WITH_REASONS},
        {KXLP_DELETE_ITEM, ITEM_RULE, deleteItem},
        {KXLP_RENAME_ITEM, ITEM_RULE, renameItem, WITH_REASONS},
        {KXLP_LIST_SUBLIST_NAMES, ITEM_RULE, listSublistNames},
        {KXLP_GET_CUSTOM_DATA_INFO, ITEM_READ, getSettingsInfo},
        {KXLP_GET_INPUT_STATE, ITEM_READ, getInputState},
        {KXLP_LIST_ICC_PROFILES, LOGGED_IN, listProfiles},
        {KXLP_GET_ICC_PROFILE, LOGGED_IN, getProfile},
        {KXLP_PUT_ITEM_QUIET, ITEM_RULE, putItemQuietly, WITH_REASONS},
        {KXLP_CHMOD_ITEM, ITEM_RULE, changeMask},
        {KXLP_GET_ITEM_INFO, ITEM_RULE, getItemInfo},
        {KXLP_BEGIN_TRIAL, LOGGED_IN, beginTrial},
        {KXLP_END_TRIAL, LOGGED_IN, endTrial},
    };
    return commands;
}
