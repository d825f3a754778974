/*
 * Looks up a uid in the first user account item; a missing item or account gives an empty name.
 */
#include "libs/libovserver/users.h"

#include "kxlib/items/user.h"
#include "kxlib/store/store.h"

#include <algorithm>

std::string userName(int uid)
{
    const auto users = KXPeekDBFile<TYPE_USERACCOUNT>(KXGetFirstDBFileId(TYPE_USERACCOUNT));
    if (!users) return {};
    const auto user = std::ranges::find(*users, uid, &USERACCOUNT::uid);
    return user == users->end() ? "" : user->name;
}
