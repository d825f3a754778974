// A book filter and a render effect that have one setting: a number of pages, which mustn't be negative.
#include "kxlib/plugins/book_filter.h"
#include "kxlib/plugins/render_effect.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/settings.h"

// Both plugins offer layout() as fresh settings and let usable() decide before anything is stored.
// The book filter keeps its settings by item id, the render effect under a database key. usable()
// looks at the first gadget, so the number of pages has to stay first in layout().
static USERGUI layout()
{
    return {.title = "Test options",
            .version = 2,
            .gadgets = {{.kind = UG_INTEGER, .id = 1, .label = "Pages", .value = 4}}};
}

// The test for empty comes first because gadgets[0] needs an element. Zero pages are accepted.
static bool usable(const USERGUI& settings) { return !settings.gadgets.empty() && settings.gadgets[0].value >= 0; }

std::optional<BOOKFILTERINFO> BookfilterGetInfo() { return BOOKFILTERINFO{.display_name = "Books", .version = "1"}; }
std::optional<USERGUI> BookfilterGetNewCustomData() { return layout(); }
std::optional<USERGUI> BookfilterGetCustomData(int item_id) { return KXOutputDriverGetCustomData(item_id); }

int BookfilterPutCustomData(int item_id, const USERGUI& settings)
{
    // Refused settings don't reach the store, so the earlier ones stay.
    return usable(settings) ? KXOutputDriverPutCustomData(item_id, settings) : -1;
}

int BookfilterTestPoll(const SYSTEMSETTINGS&, REMOTESESSION&, const BOOKFILTER& filter, std::string& message)
{
    message = "No books for " + filter.user_name;
    return -1;
}

std::optional<RENDEREFFECTINFO> RenderEffectGetInfo()
{
    return RENDEREFFECTINFO{.display_name = "Pages", .version = "1", .flags = RENDEREFFECT_SETTINGS};
}

std::optional<USERGUI> RenderEffectGetCustomData(KXKEYTO<TYPE_USERGUI> key)
{
    // Without a key nothing has been stored yet, so the defaults are shown, with 4 pages.
    return key.isSet() ? KXGetDBFileUsingKey(key) : layout();
}

int RenderEffectPutCustomData(KXKEYTO<TYPE_USERGUI> key, const USERGUI& settings)
{
    return usable(settings) ? KXPutDBFileUsingKey(key, settings) : -1;
}
