// Stored items: list, read, change.
#include "kxlib/colour/icc.h"
#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/items/input.h"
#include "kxlib/items/user.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/clients/pushes.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"

#include <algorithm>
#include <filesystem>
#include <sys/stat.h>

namespace {

bool maySeeSecrets(const REQUEST& request, const DBASEFILEINFO& info)
{
    if (info.storage_class == TYPE_USERACCOUNT) return !secure_mode_enabled || request.login.uid == 0 || request.login.gid == 0;
    return isOperationPermitted(info.ownership, request.login.uid, request.login.gid, PERMISSION_WRITE);
}

// Password digests go to superusers only, passwords of remote sources to those who may change them.
void hideSecrets(PACKETITEM& item)
{
    if (auto* const users = item.get<TYPE_USERACCOUNT>())
        for (USERACCOUNT& user : *users) user.password_digest.clear();
    if (auto* const source = item.get<TYPE_INPUTFILTER>()) source->password.clear();
    if (auto* const source = item.get<TYPE_BOOKFILTER>()) source->password.clear();
}

// A secret that comes back empty stays as it is stored.
void keepSecrets(PACKETITEM& item, int id)
{
    if (auto* const users = item.get<TYPE_USERACCOUNT>()) {
        const auto stored = KXPeekDBFile<TYPE_USERACCOUNT>(id);
        if (!stored) return;
        for (USERACCOUNT& user : *users) {
            const auto old = std::find_if(stored->begin(), stored->end(), [&](const USERACCOUNT& u) { return u.uid == user.uid; });
            if (user.password_digest.empty() && old != stored->end()) user.password_digest = old->password_digest;
        }
    }
    const auto keep = [](auto* source, const auto& stored) {
        if (source && source->password.empty() && stored) source->password = stored->password;
    };
    if (auto* const source = item.get<TYPE_INPUTFILTER>()) keep(source, KXPeekDBFile<TYPE_INPUTFILTER>(id));
    if (auto* const source = item.get<TYPE_BOOKFILTER>()) keep(source, KXPeekDBFile<TYPE_BOOKFILTER>(id));
}

// The item that a request brings, of the class that it must have.
PACKETITEM* broughtItem(REQUEST& request, unsigned storage_class)
{
    for (PACKETITEM& item : request.packet.items)
        if (item.type() == storage_class) return &item;
    return nullptr;
}

REPLY listItems(REQUEST& request)
{
    std::vector<DBASEFILEINFO> items = KXGetDBListNonPacket(request.db.storage_class);
    std::erase_if(items, [&](const DBASEFILEINFO& info) {
        return !seesItem(request, info) || !isOperationPermitted(info.ownership, request.login.uid, request.login.gid, PERMISSION_READ);
    });
    return dataList<TYPE_DBASEFILEINFO>(std::move(items));
}

REPLY getItem(REQUEST& request)
{
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(request.db.id);
    if (!info || !seesItem(request, *info)) return refused();
    std::optional<PACKETITEM> item = KXGetDBFile(request.db.id);
    if (!item) return refused();
    if (!maySeeSecrets(request, *info)) hideSecrets(*item);
    return {KXLP_REPLY_DATA, {std::move(*item)}};
}

REPLY getItemInfo(REQUEST& request)
{
    std::optional<DBASEFILEINFO> info = KXGetDBFINFO(request.db.id);
    if (!info || !seesItem(request, *info)) return refused();
    return data<TYPE_DBASEFILEINFO>(std::move(*info));
}

REPLY putItem(REQUEST& request)
{
    PACKETITEM* const item = broughtItem(request, request.db.storage_class);
    if (!item || request.db.id < 1) return refused();
    std::unique_lock<std::mutex> users;
    if (request.db.storage_class == TYPE_USERACCOUNT) users = std::unique_lock(userListMutex());
    keepSecrets(*item, request.db.id);
    return KXPutDBFileUsingId(request.db.id, *item) == 0 ? REPLY{} : refused();
}

REPLY putItemQuietly(REQUEST& request)
{
    const QUIETCHANGES quiet;
    return putItem(request);
}

REPLY addItem(REQUEST& request)
{
    const PACKETITEM* const item = broughtItem(request, request.db.storage_class);
    OWNERSHIP owner;
    if (!item || request.db.name.empty() || setOwnerByConnectionid(owner, request.id()) != 0) return refused();
    std::optional<DBASEFILEINFO> info = KXPutNewDBFile(request.db.name, *item, owner);
    if (!info) return refused();
    if (request.connection->client.j4 && KXSetJ4DBFile(info->id, true) == 0) info->flags |= DBFILE_J4;
    return data<TYPE_DBASEFILEINFO>(std::move(*info));
}

REPLY deleteItem(REQUEST& request) { return KXDeleteDBFile(request.db.id) == 0 ? REPLY{} : refused(); }

REPLY renameItem(REQUEST& request)
{
    const int same = KXDBFindIdFromName(request.db.storage_class, request.db.name);
    if (request.db.name.empty() || (same > 0 && same != request.db.id)) return refused();
    return KXRenameDBFile(request.db.id, request.db.name) == 0 ? REPLY{} : refused();
}

REPLY changeMask(REQUEST& request)
{
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(request.db.id);
    if (!info) return refused();
    OWNERSHIP owner = info->ownership.value_or(OWNERSHIP());
    owner.mask = static_cast<unsigned>(request.db.value) & 0777;
    return KXSetDBFileOwnership(request.db.id, owner) == 0 ? REPLY{} : refused();
}

REPLY listSublistNames(REQUEST& request)
{
    const std::optional<PACKETITEM> item = KXGetDBFile(request.db.id);
    if (!item) return refused();
    std::vector<PATHENTRY> names;
    const auto add = [&](const auto* list) {
        if (list)
            for (const auto& entry : *list) names.push_back({entry.name});
    };
    add(item->get<TYPE_KXCOMBOCOLOUR>());
    add(item->get<TYPE_REPLACECOLOURS>());
    add(item->get<TYPE_POLLEDJOB>());
    add(item->get<TYPE_USERACCOUNT>());
    add(item->get<TYPE_USERGROUP>());
    add(item->get<TYPE_BOOK>());
    return dataList<TYPE_PATHENTRY>(std::move(names));
}

REPLY listProfiles(REQUEST& request)
{
    const std::string directory = request.db.name.empty() ? "lib/icc" : iccPath(request.db.name);
    if (directory.empty()) return refused();
    std::vector<ICCPROFILEINFO> profiles;
    for (const DIRENTRY& entry : KXGetDirList(directory)) {
        const std::string name = request.db.name.empty() ? entry.name : request.db.name + '/' + entry.name;
        if (!S_ISREG(entry.mode)) continue;
        if (std::optional<ICCPROFILEINFO> info = GetICCProfileInfoFromFile(name)) profiles.push_back(std::move(*info));
    }
    return dataList<TYPE_ICCPROFILEINFO>(std::move(profiles));
}

REPLY getProfile(REQUEST& request)
{
    constexpr std::uint64_t largest = 64u << 20;
    const std::string allowed[] = {"lib/icc"};
    const std::string path = KXResolveInside(iccPath(request.db.name), allowed);
    const KXFILE file = path.empty() ? nullptr : KX_fopen(path, "rb");
    std::error_code error;
    const std::uint64_t size = file ? std::filesystem::file_size(path, error) : 0;
    if (!file || error || size > largest) return refused();
    ICCPROFILEDATA profile{.name = request.db.name, .data = std::vector<std::uint8_t>(size)};
    if (std::fread(profile.data.data(), 1, size, file.get()) != size) return refused();
    return data<TYPE_ICCPROFILEDATA>(std::move(profile));
}

}  // namespace

std::span<const COMMAND> itemCommands()
{
    static constexpr COMMAND commands[] = {
        {KXLP_LIST_ITEMS, ITEM_RULE, listItems},
        {KXLP_GET_ITEM, ITEM_RULE, getItem},
        {KXLP_PUT_ITEM, ITEM_RULE, putItem},
        {KXLP_ADD_ITEM, ITEM_RULE, addItem},
        {KXLP_DELETE_ITEM, ITEM_RULE, deleteItem},
        {KXLP_RENAME_ITEM, ITEM_RULE, renameItem},
        {KXLP_LIST_SUBLIST_NAMES, ITEM_RULE, listSublistNames},
        {KXLP_LIST_ICC_PROFILES, LOGGED_IN, listProfiles},
        {KXLP_GET_ICC_PROFILE, LOGGED_IN, getProfile},
        {KXLP_PUT_ITEM_QUIET, ITEM_RULE, putItemQuietly},
        {KXLP_CHMOD_ITEM, ITEM_RULE, changeMask},
        {KXLP_GET_ITEM_INFO, ITEM_RULE, getItemInfo},
    };
    return commands;
}
