// Gives the settings of plug-ins one face: a PLUGINSETTINGS holds the opened module and calls to
// get, refresh and store its options. The table of kinds says which functions a plug-in has for
// them, and loadKind binds these to an item. currentSettings and copyStoredChoices carry stored
// choices over into what the plug-in offers now. The functions at the end bring a stored media
// set-up in line after its driver, colour space, model or margins have changed; they read the
// set-up from the store, so the change has to be there first.
#define KX_LOG_SOURCE "customdata"
#include "programs/ovserver/clients/plugin_settings.h"

#include "kxlib/items/output.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/model_names.h"
#include "kxlib/plugins/output_driver.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/settings.h"
#include "shared/render/hosts/printer_driver.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

namespace {

// A kind of plug-in: how its module is opened and the names of the functions to look up in it. A
// null update means that the kind has no such function.
struct KIND {
    unsigned type;
    void* (*open)(const std::string& file_name);
    const char *get, *fresh, *put, *update;  // fresh null: `get` with id 0
};
constexpr KIND kinds[] = {
    {TYPE_OUTPUTDRIVERINFO, [](const std::string& name) { return KXDllOpen(kxdrivers, name); },
     "OutputDriverGetCustomData", nullptr, "OutputDriverPutCustomData", "OutputDriverUpdateCustomData"},
    {TYPE_INPUTFILTERINFO, [](const std::string& name) { return KXDllOpen(kxinputfilters, name); },
     "InputFilterGetCustomData", "InputFilterGetNewCustomData", "InputFilterPutCustomData", nullptr},
    {TYPE_DESTINATIONINFO, [](const std::string& name) { return KXDllOpen(kxdestinations, name); },
     "DestinationGetCustomData", "DestinationGetNewCustomData", "DestinationPutCustomData", nullptr},
    {TYPE_BOOKFILTERINFO, [](const std::string& name) { return KXDllOpen(bookfilters, name); },
     "BookfilterGetCustomData", "BookfilterGetNewCustomData", "BookfilterPutCustomData", nullptr},
};

// A null module gives an empty pointer, so KXDllClose is called just for modules that were opened.
std::shared_ptr<void> owned(void* module) { return module ? std::shared_ptr<void>(module, KXDllClose) : nullptr; }

// Null after logging when the plug-in lacks it.
template <class Function>
Function* find(const std::shared_ptr<void>& module, const std::string& file_name, const char* name)
{
    Function* const function = KXDllSymbol<Function>(module.get(), name);
    if (!function) KXLOG(LOG_LEVEL_ERROR, "Cannot find %s in %s", name, file_name.c_str());
    return function;
}

// Without an item only module and fresh are filled. The calls hold plain addresses inside the
// module, so they may be used only as long as somebody keeps plugin.module.
PLUGINSETTINGS loadKind(const KIND& kind, const std::string& file_name, int item_id, int colourspace = 0)
{
    PLUGINSETTINGS plugin{.module = owned(kind.open(file_name))};
    if (!plugin.module) return plugin;
    const auto get = find<std::optional<USERGUI>(int)>(plugin.module, file_name, kind.get);
    // A function that wasn't found leaves fresh empty, as a null pointer does. The lambdas here
    // need the check of their pointer first, since one around a null pointer would look usable.
    if (kind.fresh) plugin.fresh = find<std::optional<USERGUI>()>(plugin.module, file_name, kind.fresh);
    else if (get) plugin.fresh = [get] { return get(0); };
    if (item_id < 1) return plugin;
    if (get) plugin.stored = [get, item_id] { return get(item_id); };
    // Kept apart from stored, so that currentSettings can tell settings that can't be read from
    // settings that were never made.
    plugin.has_stored =
        KXDBFileExists(getCustomDataKXKEYForItem(item_id).value_or(KXKEYTO<TYPE_USERGUI>()), TYPE_USERGUI);
    if (const auto put = find<int(int, USERGUI&)>(plugin.module, file_name, kind.put))
        plugin.put = [put, item_id](USERGUI& gui) { return put(item_id, gui); };
    // Looked up without find, since a driver may lack it and that is no error to log.
    const auto update = kind.update ? KXDllSymbol<int(int, USERGUI&, int)>(plugin.module.get(), kind.update) : nullptr;
    if (update) plugin.update = [=](USERGUI& gui) { return update(item_id, gui, colourspace); };
    if (kind.type == TYPE_OUTPUTDRIVERINFO)
        plugin.resolution = KXDllSymbol<decltype(::OutputDriverGetResolutionOfOptions)>(
            plugin.module.get(), "OutputDriverGetResolutionOfOptions");
    return plugin;
}

// The file name of an item's plug-in of that kind.
std::string pluginOfItem(unsigned kind, int item_id)
{
    // The class can't be deduced from an argument, which is why the calls below name operator() in
    // full.
    const auto of = [item_id]<unsigned Class>() {
        const auto item = KXPeekDBFile<Class>(item_id);
        return item ? item->plugin_file_name : std::string();
    };
    switch (kind) {
    case TYPE_OUTPUTDRIVERINFO:
        // Any directory is cut off, because the kinds open a module by its bare name. An item
        // without a driver gives an empty name.
        return std::filesystem::path(getOutputdriverDllnameFromItemid(item_id).value_or("")).filename();
    case TYPE_INPUTFILTERINFO: return of.operator()<TYPE_INPUTFILTER>();
    case TYPE_DESTINATIONINFO: return of.operator()<TYPE_DESTINATION>();
    case TYPE_BOOKFILTERINFO: return of.operator()<TYPE_BOOKFILTER>();
    default: return {};
    }
}

// An item that a client has copied may name the settings of the original.
bool isShared(KXKEYTO<TYPE_USERGUI> key)
{
    int users = 0;
    constexpr unsigned classes[] = {TYPE_PAGESETUP,  TYPE_PRINTER,    TYPE_DESTINATION, TYPE_INPUTFILTER,
                                    TYPE_MEDIASETUP, TYPE_BOOKFILTER, TYPE_JOBTICKET};
    for (const unsigned storage_class : classes)
        for (const DBASEFILEINFO& info : KXGetDBListNonPacket(storage_class))
            if (const auto item = KXPeekDBItem(info.id, storage_class))
                users += std::ranges::any_of(item->references(), [&](const PACKETREFERENCE& r) {
                    return r.type == TYPE_USERGUI && r.key == key;
                });
    return users > 1;
}

// Settings that another item uses stay in the store and only this item's key is cleared. The key
// is also cleared when deleting fails, so the item won't use the old settings again. It changes
// the caller's copy alone, which the caller has to store.
void invalidate(KXKEYTO<TYPE_USERGUI>& key, const char* failure)
{
    if (!key.isSet()) return;
    std::string name;
    const int id = isShared(key) ? 0 : KXDBFindIdFromKey(key, TYPE_USERGUI, &name);
    if (id > 0 && KXDeleteDBFile(id) != 0) KXLOG(LOG_LEVEL_ERROR, failure, name.c_str());
    key = {};
}

}  // namespace

PLUGINSETTINGS settingsOfPlugin(unsigned type, const std::string& file_name)
{
    const auto kind = std::ranges::find(kinds, type, &KIND::type);
    return kind == std::end(kinds) ? PLUGINSETTINGS() : loadKind(*kind, file_name, 0);
}

PLUGINSETTINGS settingsOfItem(unsigned type, int item_id)
{
    // Takes the colour space that is stored with the item; the other overload is for one that
    // isn't stored yet.
    return settingsOfItem(type, item_id, static_cast<int>(colourspaceOfItem(item_id)));
}

PLUGINSETTINGS settingsOfItem(unsigned type, int item_id, int colourspace)
{
    const auto kind = std::ranges::find(kinds, type, &KIND::type);
    return kind == std::end(kinds) ? PLUGINSETTINGS()
                                   : loadKind(*kind, pluginOfItem(type, item_id), item_id, colourspace);
}

PLUGINSETTINGS settingsOfEffect(const std::string& file_name, KXKEYTO<TYPE_USERGUI> key)
{
    const RENDEREFFECTINFO* const info = rendereffects.find(file_name);
    // An unknown effect, or one without settings, gives an empty result and its module isn't
    // opened.
    if (!info || !(info->flags & RENDEREFFECT_SETTINGS)) return {};
    PLUGINSETTINGS plugin{.module = owned(KXDllOpen(rendereffects, file_name))};
    if (!plugin.module) return plugin;
    if (const auto get = find<std::optional<USERGUI>(KXKEYTO<TYPE_USERGUI>)>(plugin.module, file_name,
                                                                             "RenderEffectGetCustomData")) {
        // An effect's settings are found by key and not by item, and the unset key asks for those
        // of a new effect.
        plugin.fresh = [get] { return get({}); };
        if (key.isSet()) plugin.stored = [get, key] { return get(key); };
        plugin.has_stored = KXDBFileExists(key, TYPE_USERGUI);
    }
    if (const auto put =
            find<int(KXKEYTO<TYPE_USERGUI>, const USERGUI&)>(plugin.module, file_name, "RenderEffectPutCustomData"))
        plugin.put = [put, key](USERGUI& gui) { return put(key, gui); };
    return plugin;
}

// What an option offers can depend on others: the qualities on the paper, the papers on the model. So the stored
// choices are copied again whenever the plug-in has brought the options in line, until nothing more of them comes back.
static void copyStoredChoices(USERGUI& fresh, const USERGUI& stored, const PLUGINSETTINGS& plugin)
{
    // A bound for plug-ins whose options never settle.
    constexpr int longest_chain = 8;
    for (int link = 0; link < longest_chain; ++link) {
        const USERGUI before = fresh;
        KXUserGuiCopySettings(fresh, stored);
        // Say the model decides the papers and the paper decides the qualities. The first turn
        // copies the model and the update lists its papers, the second can then copy the paper,
        // the third the quality, and the fourth changes nothing and ends the loop. Without an
        // update one copy is all that can be done.
        if (!plugin.update || plugin.update(fresh) != 0 || fresh == before) return;
    }
}

// Whether another driver offers what is chosen, by the same names. Lists of papers are each printer's own.
static bool isOffered(const USERGUIGADGET& chosen, const USERGUI& options)
{
    const USERGUIGADGET* const same = KXUserGuiFindGadget(chosen.id, &options);
    // A negative value becomes a huge one here and fails the comparison with the size, so the
    // index below stays inside the list.
    const auto value = static_cast<std::size_t>(chosen.value);
    return same && same->label == chosen.label && chosen.kind == UG_CHOICE && chosen.text_value.empty() &&
           value < chosen.choices.size() && std::ranges::count(same->choices, chosen.choices[value]) > 0;
}

std::optional<USERGUI> currentSettings(const PLUGINSETTINGS& plugin)
{
    std::optional<USERGUI> stored = plugin.stored ? plugin.stored() : std::nullopt;
    // Settings exist but can't be read. Fresh ones in their place would look like the user's own
    // and could be stored over them.
    if (!stored && plugin.stored && plugin.has_stored) return std::nullopt;
    std::optional<USERGUI> fresh = plugin.fresh ? plugin.fresh() : std::nullopt;
    if (!stored) return fresh;
    // Settings that somebody wrote by hand may hold values alone. A list that the plug-in refills may be empty.
    const bool whole = std::ranges::none_of(stored->gadgets, [](const USERGUIGADGET& g) {
        return g.kind == UG_CHOICE && g.choices.empty() && !(g.flags & GADGET_MAINTAINED);
    });
    // Stored settings are used as they are if they have the plug-in's version and are whole, or if
    // there is nothing fresh to copy them into. Otherwise the fresh ones are the frame and get the
    // stored choices.
    if (!fresh || (fresh->version == stored->version && whole)) return stored;
    copyStoredChoices(*fresh, *stored, plugin);
    return fresh;
}

// Sets the print mode whose resolution comes closest to that of the media set-up, by trying each
// choice on a copy. Options stay as they are when the driver can't tell resolutions, when there is
// no list of print modes, or when no mode is closer than the present one.
void choosePrintMode(const PLUGINSETTINGS& driver, const MEDIASETUP& media, USERGUI& options)
{
    constexpr double usual_dpi = 600;  // of a fair print; below it is a draft
    const auto mode = std::ranges::find_if(options.gadgets, [](const USERGUIGADGET& gadget) {
        return gadget.kind == UG_CHOICE && gadget.display == UGD_PRINT_MODE;
    });
    if (!driver.resolution || mode == options.gadgets.end()) return;
    const bool wished = media.x_resolution > 0;
    const double x = wished ? media.x_resolution : usual_dpi, y = media.y_resolution > 0 ? media.y_resolution : x;
    PAGESETUP page = createPagesetupFromMedia(media);
    const auto distance = [&](const USERGUI& candidate) {
        if (driver.resolution(page, candidate) != 0 || !(page.x_resolution > 0)) return HUGE_VAL;
        if (!(page.y_resolution > 0)) page.y_resolution = page.x_resolution;
        // Ratios are compared, so half and double are equally far: with 600 wished, both 300 and
        // 1200 give about 0.69 for that direction. 1200 x 600 gives 0.69 in all and 600 x 600
        // gives 0. A mode without a known resolution gets HUGE_VAL above and can't win.
        return std::abs(std::log(page.x_resolution / x)) + std::abs(std::log(page.y_resolution / y));
    };

    // A place instead of the iterator, since it has to hold for the copies too.
    const auto place = static_cast<std::size_t>(mode - options.gadgets.begin());
    const USERGUI before = options;
    double least = distance(before);
    // Reads what distance has just left in page for the present options, so it has to follow that
    // call directly. With no wish, a mode of at least the usual resolution is kept even if another
    // is closer to it.
    if (!wished && least < HUGE_VAL && page.x_resolution >= x && page.y_resolution >= y) return;
    for (int choice = 0; least > 0 && choice < std::ssize(before.gadgets[place].choices); ++choice) {
        // Each try starts from the options as they came, so what an update changed for one mode
        // doesn't leak into the next. Only a smaller distance replaces the best, so the earlier
        // choice wins a tie, and a distance of 0 ends the search.
        USERGUI candidate = before;
        candidate.gadgets[place].value = choice;
        if (driver.update && driver.update(candidate) != 0) continue;
        if (const double its = distance(candidate); its < least) {
            least = its;
            options = std::move(candidate);
        }
    }
}

// Nothing at all means that the item couldn't be found or loaded; an unset key means that it has
// no settings yet, or is of a class without a case here. Only an item that exists but can't be
// loaded is logged in the first case.
std::optional<KXKEYTO<TYPE_USERGUI>> getCustomDataKXKEYForItem(int item_id)
{
    const unsigned storage_class = item_id > 0 ? KXGetPackettypeFromId(item_id) : 0;
    const std::shared_ptr<const PACKETITEM> item = storage_class ? KXPeekDBItem(item_id) : nullptr;
    if (!item) {
        if (storage_class) KXLOG(LOG_LEVEL_ERROR, "Cannot load item, id = %d, type = %x", item_id, storage_class);
        return std::nullopt;
    }
    if (const auto* const pagesetup = item->get<TYPE_PAGESETUP>()) return pagesetup->driver_options_key;
    if (const auto* const destination = item->get<TYPE_DESTINATION>()) return destination->settings_key;
    if (const auto* const filter = item->get<TYPE_INPUTFILTER>()) return filter->settings_key;
    if (const auto* const media = item->get<TYPE_MEDIASETUP>()) return media->driver_options_key;
    if (const auto* const filter = item->get<TYPE_BOOKFILTER>()) return filter->settings_key;
    KXLOG(LOG_LEVEL_ERROR, "Unhandled item of type %x requested", storage_class);
    return KXKEYTO<TYPE_USERGUI>();
}

void MediasetupInvalidateCustomData(MEDIASETUP& media)
{
    invalidate(media.driver_options_key, "Failed to delete printer custom %s");
}
void InputfilterInvalidateCustomData(INPUTFILTER& filter)
{
    invalidate(filter.settings_key, "Failed to delete custom data %s");
}
void BookfilterInvalidateCustomData(BOOKFILTER& filter)
{
    invalidate(filter.settings_key, "Failed to delete custom data %s");
}

void storeOptionsOfNewColourspace(int media_id)
{
    const std::optional<USERGUI> stored = KXOutputDriverGetCustomData(media_id);
    if (!stored) return;
    // Loaded by the item's id, so the driver gets the colour space that is stored by now.
    const PLUGINSETTINGS driver = settingsOfItem(TYPE_OUTPUTDRIVERINFO, media_id);
    std::optional<USERGUI> fitting = currentSettings(driver);
    // Options that still fit are equal to the stored ones and aren't written again.
    if (fitting && *fitting != *stored && driver.put && driver.put(*fitting) != 0)
        KXLOG(LOG_LEVEL_WARNING, "The driver's options for the former colour space are still stored");
}

void storeOptionsOfNewDriver(int media_id)
{
    constexpr const char* failure = "The former driver's options are still stored";
    // Each turn fits the options to the driver that is stored at its start. The next turn reads
    // the set-up again and ends if the driver is still the same, so one more turn runs than there
    // were drivers. As made_for starts empty, a set-up without a driver ends the first turn.
    for (std::string made_for;;) {
        // Read before the set-up itself: a change between the two makes the later store fail
        // instead of being overwritten.
        const std::uint64_t version = KXGetDBFINFO(media_id).value_or(DBASEFILEINFO()).version;
        auto media = KXGetDBFileUsingId<TYPE_MEDIASETUP>(media_id);
        std::optional<USERGUI> former = KXOutputDriverGetCustomData(media_id);
        // Somebody may have chosen yet another driver while this one was asked.
        if (!media || !former || media->driver_file_name == made_for) return;
        made_for = media->driver_file_name;
        // The former options are already in memory, which matters because the set-up no longer
        // leads to them once its key is cleared. Storing it at once keeps driver.put from reaching
        // the settings that the others use.
        if (isShared(media->driver_options_key)) {  // the others keep their driver
            media->driver_options_key = {};
            if (KXPutDBFileIfUnchanged(media_id, PACKETITEM::make<TYPE_MEDIASETUP>(*media), version) != 0)
                return KXLOG(LOG_LEVEL_WARNING, failure);
        }
        const PLUGINSETTINGS driver = settingsOfItem(TYPE_OUTPUTDRIVERINFO, media_id);
        std::optional<USERGUI> options = driver.fresh ? driver.fresh() : std::nullopt;
        if (options) {
            // The mode is chosen first and the former choices are laid over it. A former mode that
            // the new driver offers under the same names therefore wins over the closest
            // resolution.
            choosePrintMode(driver, *media, *options);
            std::erase_if(former->gadgets, [&](const USERGUIGADGET& old) { return !isOffered(old, *options); });
            copyStoredChoices(*options, *former, driver);
        }
        if (!options || !driver.put || driver.put(*options) != 0) KXLOG(LOG_LEVEL_WARNING, failure);
    }
}

void storeHardwareMargins(int media_id)
{
    const std::uint64_t version = KXGetDBFINFO(media_id).value_or(DBASEFILEINFO()).version;
    auto media = KXGetDBFileUsingId<TYPE_MEDIASETUP>(media_id);
    // The flag is looked at after the driver has been asked, and without it nothing is stored. It
    // is cleared before storing, so the stored set-up doesn't carry it.
    if (!media || loadHardwareMarginsIntoMedia(*media) != 0 || !(media->flags & MEDIA_MARGINS_CHANGED)) return;
    media->flags &= ~MEDIA_MARGINS_CHANGED;
    // Whoever has changed it meanwhile asks the driver, too.
    KXPutDBFileIfUnchanged(media_id, PACKETITEM::make<TYPE_MEDIASETUP>(*media), version);
}

void storeRollOfNewModel(int media_id, const USERGUI& before, const USERGUI& now)
{
    const std::uint64_t version = KXGetDBFINFO(media_id).value_or(DBASEFILEINFO()).version;
    auto media = KXGetDBFileUsingId<TYPE_MEDIASETUP>(media_id);
    const OUTPUTDRIVERINFO* const driver = media ? kxdrivers.find(media->driver_file_name) : nullptr;
    if (!driver || !(media->sheet_width > 0) || media->sheet_height > 0) return;  // unknown, or that of nest sheets
    const DRIVERMODEL *const former = findChosenModel(*driver, before), *const chosen = findChosenModel(*driver, now);
    // Both come from the same driver's models, so comparing the pointers tells whether the model
    // has changed.
    if (!former || !chosen || former == chosen) return;
    // The width follows if it was the widest roll of the former model or is too wide for the new
    // one. From 1000 to 1500, a width of 1000 becomes 1500 and 900 stays; from 1500 to 1000, 1200
    // becomes 1000 and 900 stays.
    if (media->sheet_width != former->widest_roll && media->sheet_width <= chosen->widest_roll) return;
    media->sheet_width = chosen->widest_roll;
    KXPutDBFileIfUnchanged(media_id, PACKETITEM::make<TYPE_MEDIASETUP>(*media), version);
}
