/*
 * Loads input filter plug-ins for reading pages, asks them which programs they start, and drops
 * what polling a stored filter has gathered. Plug-ins are found through the table kxinputfilters.
 * The two ways of loading differ in ownership: loadInputFilter hands its open handle to the
 * caller's object, while programsOfInputFilter closes the plug-in before it returns.
 */
#include "shared/render/hosts/input_filters.h"

#include "kxlib/items/input.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "shared/render/hosts/plugin_entry.h"
#include "shared/render/hosts/plugin_list.h"

std::vector<PLUGINENTRY> GetInputFilterInfoList() { return pluginList(kxinputfilters.infos); }

bool loadInputFilter(InputFilterObject& object, const INPUTFILTERINFO& info)
{
    object.path = kxinputfilters.directory + "/" + info.file_name;
    object.handle = KXDllOpen(kxinputfilters, info.file_name);
    if (!object.handle) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to load plugin %s", object.path.c_str());
        return false;
    }
    return bindEntry(object.handle, object.InputFilterOpen, "InputFilterOpen") &&
           bindEntry(object.handle, object.InputFilterClose, "InputFilterClose") &&
           bindEntry(object.handle, object.InputFilterReadScanline, "InputFilterReadScanline") &&
           bindEntry(object.handle, object.InputFilterGetNextPageInfo, "InputFilterGetNextPageInfo");
}

std::vector<std::string> programsOfInputFilter(const std::string& file_name)
{
    const PLUGIN filter(KXDllOpen(kxinputfilters, file_name));
    // This entry point is optional: a filter without it, like one that can't be loaded, gives an
    // empty list. The strings are made before the plug-in is closed at the end of the function.
    const auto programs =
        filter ? KXDllSymbol<decltype(::InputFilterPrograms)>(filter.get(), "InputFilterPrograms") : nullptr;
    return programs ? programs() : std::vector<std::string>();
}

// Removes the list behind the key, or empties it.
template <unsigned Class> static void drop(KXKEYTO<Class> key, bool remove, const char* what, const std::string& name)
{
    if (!key.isSet()) return;
    // Both calls return non-zero on failure, which is only logged, so a list that can't be dropped
    // doesn't stop the rest.
    if (remove ? KXDeleteDBFileUsingKey(key, Class) : KXPutDBFileUsingKey(key, ItemOf<Class>{}))
        KXLOG(LOG_LEVEL_WARNING, "Warning: failed to %s %s for inputfilter %s", remove ? "delete" : "clear", what,
              name.c_str());
}

int InputFilterInvalidateJobQueueAndCache(int inputfilter_id, bool remove)
{
    // Checks the class first, so that the id of another kind of item is refused before it is read
    // as a filter.
    const auto info = KXGetDBFINFO(inputfilter_id);
    if (!info || info->storage_class != TYPE_INPUTFILTER) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot find inputfilter id = %d", inputfilter_id);
        return -1;
    }
    auto filter = KXGetDBFileUsingId<TYPE_INPUTFILTER>(inputfilter_id);
    if (!filter) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load inputfilter id = %d", inputfilter_id);
        return -1;
    }
    drop(filter->joblist_key, remove, "jobqueue", info->name);
    drop(filter->pollcache_key, remove, "pollcache", info->name);
    if (remove) return 0;  // stored once more it would be due, and its jobs would all be new
    filter->last_poll = 0;
    if (KXPutDBFileUsingId<TYPE_INPUTFILTER>(inputfilter_id, *filter)) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to save inputfilter %s", info->name.c_str());
        return -1;
    }
    return 0;
}
