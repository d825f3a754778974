/*
 * Declares the C entry points through which a book filter describes itself, polls for books and
 * exchanges its settings with the host.
 */
#pragma once
// The interface of book filters.

#include "kxlib/items/input.h"
#include "kxlib/items/server.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/plugin_info.h"

#include <optional>
#include <string>
#include <vector>

class REMOTESESSION;  // net/remote.h
KX_PLUGIN std::optional<BOOKFILTERINFO> BookfilterGetInfo();
// Besides the list that it returns, a poll can write to current and status_changed, which are
// references that are not const.
KX_PLUGIN std::vector<BOOK> BookfilterPoll(const SYSTEMSETTINGS& settings, REMOTESESSION& session,
                                           const BOOKFILTER& filter, std::vector<BOOK>& current,
                                           const DBASEFILEINFO& info, unsigned flags, bool& status_changed);
// optional
KX_PLUGIN int BookfilterTestPoll(const SYSTEMSETTINGS& settings, REMOTESESSION& session, const BOOKFILTER& filter,
                                 std::string& message);
// Can come back without a value, so test it before use.
KX_PLUGIN std::optional<USERGUI> BookfilterGetCustomData(int item_id);
KX_PLUGIN std::optional<USERGUI> BookfilterGetNewCustomData();
KX_PLUGIN int BookfilterPutCustomData(int item_id, const USERGUI& settings);
