#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/settings.h"

namespace {

// Page set-ups, printers and media set-ups name their driver options by key.
template <unsigned Type> std::optional<KXKEYTO<TYPE_USERGUI>> keyOfOptions(int item_id)
{
    const auto item = KXGetDBFileUsingId<Type>(item_id);
    return item ? std::optional(item->driver_options_key) : std::nullopt;
}

std::optional<KXKEYTO<TYPE_USERGUI>> keyOfOptions(int item_id)
{
    switch (KXGetPackettypeFromId(item_id)) {
    case TYPE_PAGESETUP: return keyOfOptions<TYPE_PAGESETUP>(item_id);
    case TYPE_PRINTER: return keyOfOptions<TYPE_PRINTER>(item_id);
    case TYPE_MEDIASETUP: return keyOfOptions<TYPE_MEDIASETUP>(item_id);
    default: return std::nullopt;
    }
}

template <unsigned Type> int enterOptionsKey(int item_id, KXKEY_ELEMENT key)
{
    auto item = KXGetDBFileUsingId<Type>(item_id);
    if (!item)
        return -1;
    item->driver_options_key = key;
    return KXPutDBFileUsingId<Type>(item_id, *item);
}

} // namespace

std::optional<USERGUI> KXOutputDriverGetCustomData(int item_id)
{
    const auto key = item_id > 0 ? keyOfOptions(item_id) : std::nullopt;
    return key && key->isSet() ? KXGetDBFileUsingKey<TYPE_USERGUI>(*key) : std::nullopt;
}

int KXOutputDriverPutCustomData(int item_id, const USERGUI& options)
{
    const auto key = item_id > 0 ? keyOfOptions(item_id) : std::nullopt;
    if (!key) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot store options: item %d has none", item_id);
        return -1;
    }
    if (key->isSet() && KXDBFileExists(*key, TYPE_USERGUI))
        return KXPutDBFileUsingKey<TYPE_USERGUI>(*key, options);

    const auto owner = KXGetDBFINFO(item_id);
    const auto made = KXPutNewDBFile<TYPE_USERGUI>(owner ? owner->name : options.title, options,
                                                   owner && owner->ownership ? *owner->ownership : OWNERSHIP{});
    if (!made)
        return -1;
    switch (KXGetPackettypeFromId(item_id)) {
    case TYPE_PAGESETUP: return enterOptionsKey<TYPE_PAGESETUP>(item_id, made->key);
    case TYPE_PRINTER: return enterOptionsKey<TYPE_PRINTER>(item_id, made->key);
    default: return enterOptionsKey<TYPE_MEDIASETUP>(item_id, made->key);
    }
}
