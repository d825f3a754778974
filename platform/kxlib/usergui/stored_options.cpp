#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/papers.h"
#include "kxlib/usergui/settings.h"

#include <type_traits>

namespace {

// Page set-ups, printers and media set-ups name their driver's options by key, the others the settings of their
// plug-in.
template <class Item> auto& keyIn(Item& item)
{
    if constexpr (requires { item.driver_options_key; }) return item.driver_options_key;
    else return item.settings_key;
}

// Calls `body` with the item and its id, of whatever class it is; -1 for an item without settings.
template <class Body> int withItem(int item_id, const Body& body)
{
    const auto of = [&]<unsigned Type>(std::integral_constant<unsigned, Type>) {
        auto item = KXGetDBFileUsingId<Type>(item_id);
        if (!item) return -1;
        const KXKEY_ELEMENT before = keyIn(*item);
        body(keyIn(*item));
        return before == keyIn(*item) ? 0 : KXPutDBFileUsingId<Type>(item_id, *item);
    };
    switch (item_id > 0 ? KXGetPackettypeFromId(item_id) : 0) {
    case TYPE_PAGESETUP: return of(std::integral_constant<unsigned, TYPE_PAGESETUP>{});
    case TYPE_PRINTER: return of(std::integral_constant<unsigned, TYPE_PRINTER>{});
    case TYPE_MEDIASETUP: return of(std::integral_constant<unsigned, TYPE_MEDIASETUP>{});
    case TYPE_DESTINATION: return of(std::integral_constant<unsigned, TYPE_DESTINATION>{});
    case TYPE_INPUTFILTER: return of(std::integral_constant<unsigned, TYPE_INPUTFILTER>{});
    case TYPE_BOOKFILTER: return of(std::integral_constant<unsigned, TYPE_BOOKFILTER>{});
    default: return -1;
    }
}

}  // namespace

std::optional<USERGUI> KXOutputDriverGetCustomData(int item_id)
{
    KXKEYTO<TYPE_USERGUI> key;
    withItem(item_id, [&](const KXKEYTO<TYPE_USERGUI>& stored) { key = stored; });
    return KXGetDBFileUsingKey(key);
}

int KXOutputDriverPutCustomData(int item_id, const USERGUI& given)
{
    USERGUI options = given;
    for (USERGUIGADGET& gadget : options.gadgets) {
        if (isPaperGone(&gadget) && !gadget.choices.empty()) {
            refuseGonePaper(chosenPaper(&gadget).name);
            return -1;
        }
        // What is stored counts as chosen, but for the first of other printers' papers: the printer may lack it.
        if (!(gadget.flags & GADGET_OTHERS_PAPERS)) gadget.flags &= ~GADGET_PRESET;
    }
    KXKEYTO<TYPE_USERGUI> key;
    if (withItem(item_id, [&](const KXKEYTO<TYPE_USERGUI>& stored) { key = stored; }) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot store options: item %d has none", item_id);
        return -1;
    }
    if (key.isSet() && KXDBFileExists(key, TYPE_USERGUI)) return KXPutDBFileUsingKey<TYPE_USERGUI>(key, options);

    const auto owner = KXGetDBFINFO(item_id);
    const auto made = KXPutNewDBFile<TYPE_USERGUI>(owner ? owner->name : options.title, options,
                                                   owner && owner->ownership ? *owner->ownership : OWNERSHIP{});
    if (made && owner && owner->flags & DBFILE_J4) KXSetJ4DBFile(made->id, true);  // for the clients that see the item
    return made ? withItem(item_id, [&](KXKEYTO<TYPE_USERGUI>& stored) { stored = made->key; }) : -1;
}
