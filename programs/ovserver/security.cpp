/*
 * Decides what a client may do with jobs and stored items, and looks up the accounts and groups
 * this depends on. The checks for jobs and items first compare the J4 flag with the client's, then
 * leave the rights to isOperationPermitted, which weighs owner, group and others. Requests to the
 * database go through a check by command, which also settles the class of the item. With secure
 * mode off, rights are not examined, but the J4 comparison still holds. A uid or gid of -1 means
 * that nobody is logged in, and 0 stands for full rights.
 */
#include "programs/ovserver/security.h"

#include "kxlib/items/job.h"
#include "kxlib/log/log.h"
#include "kxlib/net/commands.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/client_list.h"
#include "programs/ovserver/reactions.h"

#include <algorithm>

template <class Values, class Value> static bool holds(const Values& values, const Value& value)
{
    return std::find(std::begin(values), std::end(values), value) != std::end(values);
}

// Held from loading the list of users to saving it, so that of two changes made at once neither is
// lost.
std::mutex& userListMutex()
{
    static std::mutex mutex;
    return mutex;
}

// Returns a copy of the first account that fits, which stays valid after the list is let go. No
// list gives the same answer as no match.
template <class Wanted> static std::optional<USERACCOUNT> findUser(Wanted wanted)
{
    if (const auto users = KXPeekDBFile<TYPE_USERACCOUNT>(KXGetFirstDBFileId(TYPE_USERACCOUNT)))
        for (const USERACCOUNT& user : *users)
            if (wanted(user)) return user;
    return std::nullopt;
}

std::optional<USERACCOUNT> GetUserWithUID(int uid)
{
    return uid < 0 ? std::nullopt : findUser([uid](const USERACCOUNT& user) { return user.uid == uid; });
}

std::optional<USERACCOUNT> GetUserWithName(const std::string& name)
{
    return findUser([&](const USERACCOUNT& user) { return user.name == name; });
}

// A user belongs to a group either by the gid in his account or by being listed among its members,
// so both are looked at. Without a stored list the result is empty.
static std::vector<USERGROUP> GetGroupsForUser(const USERACCOUNT& user)
{
    std::vector<USERGROUP> of_user;
    const int id = KXGetFirstDBFileId(TYPE_USERGROUP);
    const auto groups = id > 0 ? KXPeekDBFile<TYPE_USERGROUP>(id) : nullptr;
    if (groups)
        for (const USERGROUP& group : *groups)
            if (group.gid == user.gid || holds(group.members, user.uid)) of_user.push_back(group);
    return of_user;
}

// The account's own rights are tried first, which saves loading the groups. Membership of group 0
// gives every type of access, even when it isn't the gid in the account.
bool UserHasAccessOfType(const USERACCOUNT& user, int access_type)
{
    if (user.uid == 0 || user.gid == 0 || holds(user.access_types, access_type)) return true;
    const std::vector<USERGROUP> groups = GetGroupsForUser(user);
    return std::any_of(groups.begin(), groups.end(),
                       [&](const USERGROUP& g) { return g.gid == 0 || holds(g.access_types, access_type); });
}

// Finds the account by name in a freshly loaded list and replaces its digest alone; the other
// fields of `user` are not stored. Returns 0 when saved, otherwise -1.
int setUserPassword(const USERACCOUNT& user, const std::string& digest)
{
    if (user.name.empty()) return -1;
    const std::lock_guard lock(userListMutex());
    const int id = KXGetFirstDBFileId(TYPE_USERACCOUNT);
    if (id <= 0) return -1;
    auto users = KXGetDBFileUsingId<TYPE_USERACCOUNT>(id);
    if (!users) {
        KXLOG(LOG_LEVEL_WARNING, "Failed to load user database.");
        return -1;
    }
    const auto stored =
        std::find_if(users->begin(), users->end(), [&](const USERACCOUNT& u) { return u.name == user.name; });
    if (stored == users->end()) return -1;
    stored->password_digest = digest;
    if (KXPutDBFileUsingId<TYPE_USERACCOUNT>(id, *users) == 0) return 0;
    KXLOG(LOG_LEVEL_WARNING, "Failed to save user database.");
    return -1;
}

// The mask holds three bits each for owner, group and others, and all wanted bits must be present.
// With 0640, shifting by 6 leaves 6 for the owner, shifting by 3 leaves 4 in the low bits for the
// group, and others get 0.
bool isOperationPermitted(const std::optional<OWNERSHIP>& owner, int uid, int gid, unsigned wanted)
{
    if (!secure_mode_enabled) return true;
    if (uid == -1 || gid == -1) return false;
    if (uid == 0 || gid == 0) return true;
    // An item without an owner is judged by the default ownership.
    const OWNERSHIP item = owner.value_or(OWNERSHIP());
    const unsigned group_rights = item.mask >> 3;
    // The first class that fits counts: an owner isn't given the rights of others when his own
    // fall short.
    const unsigned rights = uid == item.uid ? item.mask >> 6 : gid == item.gid ? group_rights : item.mask;
    if ((rights & wanted) == wanted) return true;
    // Membership could add nothing if the group lacks the right, so the lists are not loaded.
    if ((group_rights & wanted) != wanted) return false;
    const std::optional<USERACCOUNT> user = GetUserWithUID(uid);
    if (!user) return false;
    const std::vector<USERGROUP> groups = GetGroupsForUser(*user);
    // The login carries one gid, while the user may be listed in further groups. This also gives
    // an owner the rights of the item's group if he belongs to it.
    return std::any_of(groups.begin(), groups.end(), [&](const USERGROUP& group) { return group.gid == item.gid; });
}

// Compares who may read two items without looking up any user. It is strict: a difference in
// ownership that could matter gives false. The owner's own read bit isn't compared.
bool haveSameReaders(const std::optional<OWNERSHIP>& a, const std::optional<OWNERSHIP>& b)
{
    if (!secure_mode_enabled) return true;
    constexpr unsigned others = PERMISSION_READ, group = PERMISSION_READ << 3, everybody = group | others;
    const OWNERSHIP one = a.value_or(OWNERSHIP()), other = b.value_or(OWNERSHIP());
    const unsigned readers = one.mask & everybody;
    if (readers != (other.mask & everybody)) return false;
    if (readers == everybody) return true;
    // Where only the group reads, the same group is enough. In the remaining cases the owner
    // matters too: if others read but the group doesn't, owner and group decide who is left out.
    return one.gid == other.gid && (readers == group || one.uid == other.uid);
}

bool isAdmitted(const LOGIN& client) { return !secure_mode_enabled || (client.uid != -1 && client.gid != -1); }

// With secure mode off this is true for everybody.
bool mayDoAll(const LOGIN& client)
{
    return isAdmitted(client) && (!secure_mode_enabled || client.uid == 0 || client.gid == 0);
}

// Items of these classes can be listed and read without a login and whatever their J4 flag.
// Changing them still takes rights.
bool isOpenClass(unsigned storage_class)
{
    constexpr unsigned open[] = {TYPE_PRODUCTINFO, TYPE_SYSTEMSETTINGS, TYPE_OEMINFO,
                                 TYPE_USERACCOUNT, TYPE_USERGROUP,      TYPE_HOSTTOUSER};
    return holds(open, storage_class);
}

// J4 clients see the items with the flag, other clients those without it. Comparing with 0 turns
// the flag into a bool, as the bit itself needn't equal true.
bool seesItem(const LOGIN& client, const DBASEFILEINFO& item)
{
    return isOpenClass(item.storage_class) || ((item.flags & DBFILE_J4) != 0) == client.j4;
}

bool mayReadItem(const LOGIN& client, const DBASEFILEINFO& item)
{
    return isOpenClass(item.storage_class) || mayDoWithItem(client, item, PERMISSION_READ);
}

static bool mayDo(const LOGIN& client, const std::optional<OWNERSHIP>& owner, unsigned job_flags, unsigned wanted)
{
    return ((job_flags & JOB_J4) != 0) == client.j4 && isOperationPermitted(owner, client.uid, client.gid, wanted);
}

bool mayReadJob(const LOGIN& client, const std::optional<OWNERSHIP>& owner, unsigned job_flags)
{
    return mayDo(client, owner, job_flags, PERMISSION_READ);
}

bool mayDoWithJob(const LOGIN& client, const KXJOB& job, unsigned wanted)
{
    return mayDo(client, job.ownership, job.flags, wanted);
}

bool mayDoWithItem(const LOGIN& client, const DBASEFILEINFO& item, unsigned wanted)
{
    return seesItem(client, item) && isOperationPermitted(item.ownership, client.uid, client.gid, wanted);
}

// A key that is unset or leads to no item passes, since there is nothing to read. One existing
// item that the client may not read refuses them all.
bool mayUseKeys(const LOGIN& client, std::initializer_list<KXKEY_ELEMENT> keys)
{
    return std::ranges::all_of(keys, [&](KXKEY_ELEMENT key) {
        const std::optional<DBASEFILEINFO> item = key.isSet() ? KXGetDBFINFO(KXDBFindIdFromKey(key)) : std::nullopt;
        return !item || mayDoWithItem(client, *item, PERMISSION_READ);
    });
}

// May fill in request.storage_class, and does so before looking at secure mode, so that the caller
// gets the stored class in either case.
bool isDatabaseOperationPermittedByConnectionid(unsigned command, DBREQUEST& request, int connection)
{
    // The stored class counts, not the one the client names; 0 means it named none. Otherwise an
    // id sent with an open class would pass as readable below.
    if (const unsigned stored = request.id > 0 ? KXGetPackettypeFromId(request.id) : 0) {
        if (request.storage_class != 0 && request.storage_class != stored) return false;
        request.storage_class = stored;
    }
    if (!secure_mode_enabled) return true;
    const bool reads = command == KXLP_LIST_ITEMS || command == KXLP_GET_ITEM || command == KXLP_GET_ITEM_INFO;
    // Comes before the login is looked up, because these reads need none.
    if (reads && isOpenClass(request.storage_class)) return true;

    const LOGIN login = loginOfConnection(connection);
    if (!isAdmitted(login)) return false;
    if (mayDoAll(login)) return true;
    // An id without a stored item is refused.
    const auto permitted = [&](unsigned wanted) {
        const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(request.id);
        return info && isOperationPermitted(info->ownership, login.uid, login.gid, wanted);
    };
    switch (command) {
    case KXLP_LIST_ITEMS:
    case KXLP_LIST_SUBLIST_NAMES: return true;  // the lists hold only what may be read
    case KXLP_GET_ITEM:
    case KXLP_GET_ITEM_INFO: return permitted(PERMISSION_READ);
    case KXLP_RUN_ITEM: return permitted(PERMISSION_EXECUTE);
    case KXLP_PUT_ITEM:
    case KXLP_PUT_ITEM_QUIET: return permitted(PERMISSION_WRITE);
    case KXLP_DELETE_ITEM:
    case KXLP_RENAME_ITEM: return permitted(PERMISSION_WRITE | PERMISSION_EXECUTE);
    // A new item has no owner to ask, so the account's types of access decide.
    case KXLP_ADD_ITEM: {
        // who makes the first list of groups gives himself every right
        if (isOpenClass(request.storage_class)) return false;
        const std::optional<USERACCOUNT> user = GetUserWithUID(login.uid);
        return user &&
               UserHasAccessOfType(*user, request.storage_class == TYPE_DRAXELFRAME ? ACCESS_DRAXEL : ACCESS_NEW_ITEMS);
    }
    // Rights in the mask don't help here: apart from those who may do all, the owner alone changes
    // it. An item without ownership is refused.
    case KXLP_CHMOD_ITEM: {
        const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(request.id);
        return info && info->ownership && info->ownership->uid == login.uid;
    }
    // A new command stays closed to ordinary users until it gets a case here.
    default: return false;
    }
}

// Fills in the owner for something made over this connection; 0 is success. On -1 the mask has
// already been reset, while uid and gid are as before.
int setOwnerByConnectionid(OWNERSHIP& owner, int connection)
{
    owner.mask = OWNERSHIP().mask;
    // Without secure mode or without a connection there is no user to name, so the default
    // ownership is used.
    if (!secure_mode_enabled || connection == 0) {
        owner = OWNERSHIP();
        return 0;
    }
    const LOGIN login = loginOfConnection(connection);
    if (!login.connected) return -1;
    if (login.uid == -1 || login.gid == -1) {
        KXLOG(LOG_LEVEL_ERROR, "Nobody logged in");
        return -1;
    }
    const std::optional<USERACCOUNT> user = GetUserWithUID(login.uid);
    // A mask of 0 in the account means it has none of its own, and the default set above stays.
    if (user && user->mask != 0) owner.mask = user->mask;
    owner.uid = login.uid;
    owner.gid = login.gid;
    return 0;
}
