// Plug-ins and their settings.
#include "kxlib/items/output.h"
#include "kxlib/items/server.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/units.h"
#include "kxlib/usergui/settings.h"
#include "kxlib/usergui/texts.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/clients/item_checks.h"
#include "programs/ovserver/clients/plugin_settings.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/output/status_monitor.h"
#include "programs/ovserver/security.h"
#include "shared/render/hosts/plugin_entry.h"
#include "shared/render/hosts/plugin_list.h"
#include "shared/render/hosts/printer_driver.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <set>

namespace {

// Calls `use` with the table of the plug-ins that have descriptions of that type.
template <class Use> REPLY withTable(unsigned kind, Use use)
{
    // The table types differ, so the type number is passed as an integral_constant: a generic
    // lambda can then use it as a template argument. `use` is instantiated once per case and has
    // to compile for each of these tables.
    switch (kind) {
    case TYPE_OUTPUTDRIVERINFO: return use(std::integral_constant<unsigned, TYPE_OUTPUTDRIVERINFO>(), kxdrivers);
    case TYPE_INPUTFILTERINFO: return use(std::integral_constant<unsigned, TYPE_INPUTFILTERINFO>(), kxinputfilters);
    case TYPE_DESTINATIONINFO: return use(std::integral_constant<unsigned, TYPE_DESTINATIONINFO>(), kxdestinations);
    case TYPE_BOOKFILTERINFO: return use(std::integral_constant<unsigned, TYPE_BOOKFILTERINFO>(), bookfilters);
    case TYPE_REMOTEFSINFO: return use(std::integral_constant<unsigned, TYPE_REMOTEFSINFO>(), remotefs_dll_infos);
    case TYPE_RENDEREFFECTINFO: return use(std::integral_constant<unsigned, TYPE_RENDEREFFECTINFO>(), rendereffects);
    // The kind comes straight from the client's request, so a number without a table here has to
    // end in a refusal.
    default: return refused();
    }
}

REPLY listPlugins(REQUEST& request)
{
    const PLUGINREQUEST* const asked = request.item<TYPE_PLUGINREQUEST>();
    if (!asked) return refused(KXLP_ERR_BAD_PACKET);
    // The type number isn't needed here, because pluginList reduces the descriptions of whichever
    // kind to the same PLUGINENTRY items.
    return withTable(asked->kind,
                     [](auto, const auto& table) { return dataList<TYPE_PLUGINENTRY>(pluginList(table.infos)); });
}

// That of one plug-in, or without a file name those of all.
REPLY getPluginInfo(REQUEST& request)
{
    const PLUGINREQUEST* const asked = request.item<TYPE_PLUGINREQUEST>();
    if (!asked) return refused(KXLP_ERR_BAD_PACKET);
    return withTable(asked->kind, [asked](auto kind, const auto& table) {
        if (asked->plugin_file_name.empty()) return dataList<kind()>(table.infos);
        const auto* const info = table.find(asked->plugin_file_name);
        // A file name that isn't in the table of the asked kind is refused, even if a plug-in of
        // another kind has it.
        return info ? data<kind()>(*info) : refused();
    });
}

// Lets one handler serve the same command for several kinds of plug-in. The driver commands have
// no case of their own and end in the default, so a new command for another kind needs a case
// here, or its item is treated as one with a driver.
unsigned kindOf(unsigned command)
{
    switch (command) {
    case KXLP_GET_INPUTFILTER_CUSTOM_DATA:
    case KXLP_GET_NEW_INPUTFILTER_CUSTOM_DATA:
    case KXLP_PUT_INPUTFILTER_CUSTOM_DATA: return TYPE_INPUTFILTERINFO;
    case KXLP_GET_DESTINATION_CUSTOM_DATA:
    case KXLP_GET_NEW_DESTINATION_CUSTOM_DATA:
    case KXLP_PUT_DESTINATION_CUSTOM_DATA: return TYPE_DESTINATIONINFO;
    case KXLP_GET_BOOKFILTER_CUSTOM_DATA:
    case KXLP_GET_NEW_BOOKFILTER_CUSTOM_DATA:
    case KXLP_PUT_BOOKFILTER_CUSTOM_DATA: return TYPE_BOOKFILTERINFO;
    default: return TYPE_OUTPUTDRIVERINFO;
    }
}

// Turns settings that couldn't be had into a refusal, so the handlers can pass on the result of
// currentSettings unchecked.
REPLY settings(std::optional<USERGUI> gui) { return gui ? data<TYPE_USERGUI>(std::move(*gui)) : refused(); }

REPLY getSettings(REQUEST& request)
{
    return settings(currentSettings(settingsOfItem(kindOf(request.packet.command), request.db.id)));
}

// Settings to begin with, either for a plug-in named by its file or for the plug-in of an existing
// item. The file name wins if the request has both, and item_id is then not looked at.
REPLY getNewSettings(REQUEST& request)
{
    const PLUGINREQUEST* const asked = request.item<TYPE_PLUGINREQUEST>();
    if (!asked) return refused(KXLP_ERR_BAD_PACKET);
    const unsigned kind = kindOf(request.packet.command);
    if (!asked->plugin_file_name.empty())
        return settings(currentSettings(settingsOfPlugin(kind, asked->plugin_file_name)));
    // The command table only asks for a login here, since the item is named inside the request.
    // The right to read it therefore has to be checked in this handler, before anything of the
    // item is used.
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(asked->item_id);
    if (!info || !mayDoWithItem(request.login, *info, PERMISSION_READ))
        return refused(info ? KXLP_ERR_PERMISSION : KXLP_ERR_FAILED);
    PLUGINSETTINGS plugin = settingsOfItem(kind, asked->item_id);
    // The only difference from what getSettings does for an item: without its source of stored
    // settings, the plug-in can't begin with what the item already has.
    plugin.stored = nullptr;
    return settings(currentSettings(plugin));
}

// One client at a time changes the settings of an item. The plug-ins store them, so the store can't tell whether they
// were changed meanwhile.
class SETTINGSCHANGE {
public:
    // Waits until no other object holds the same item, then holds it until destruction. It isn't
    // recursive: a thread that makes a second one for an item it already holds waits for ever.
    explicit SETTINGSCHANGE(int item_id) : item_id_(item_id)
    {
        std::unique_lock lock(mutex);
        // The insertion is both the test and the claim. With item 7 free, the first client inserts
        // 7 and goes on; a second gets false and sleeps until 7 is erased, while a client with
        // item 8 isn't held up.
        ended.wait(lock, [&] { return items.insert(item_id_).second; });
    }
    ~SETTINGSCHANGE()
    {
        const std::lock_guard lock(mutex);
        items.erase(item_id_);
        // Clients waiting for different items share this one condition. Waking just one could pick
        // a client whose item is still held, and the one that could go on would sleep on.
        ended.notify_all();
    }
    // A copy would erase the number a second time, and might end the hold of a client that has
    // claimed the item since.
    SETTINGSCHANGE(const SETTINGSCHANGE&) = delete;

private:
    static inline std::mutex mutex;
    static inline std::condition_variable ended;
    static inline std::set<int> items;
    const int item_id_;
};

std::uint64_t versionOfSettings(int item_id)  // 0: there are none yet
{
    // The settings are an item of their own, and this is its version, not that of the item they
    // belong to.
    const std::optional<DBASEFILEINFO> info =
        KXGetDBFINFO(KXDBFindIdFromKey(getCustomDataKXKEYForItem(item_id).value_or(KXKEYTO<TYPE_USERGUI>())));
    return info ? info->version : 0;
}

// The answer to a change: a plug-in may store something else than it was given, and one without settings nothing.
REPLY asStored(std::optional<USERGUI> gui) { return gui ? data<TYPE_USERGUI>(std::move(*gui)) : REPLY{}; }

// The same with a line for each setting that isn't as it was `before`, whether the client or the plug-in has changed
// it.
REPLY asStored(std::optional<USERGUI> gui, const std::optional<USERGUI>& before)
{
    std::vector<std::string> changes;
    if (gui && before) changes = changedSettings(*before, *gui);
    // This moves `gui` away, so the comparison above has to come first.
    REPLY reply = asStored(std::move(gui));
    for (std::string& change : changes)
        reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>({.text = std::move(change)}));
    return reply;
}

// Checks the request, lets the plug-in store the settings, then reads back what is stored. The
// answer compares that with the state before the change, so `before` and `former_media` have to be
// taken ahead of the put.
REPLY putSettings(REQUEST& request)
{
    const USERGUI* const given = request.item<TYPE_USERGUI>();
    if (!given) return refused(KXLP_ERR_BAD_PACKET);
    const PLUGINSETTINGS plugin = settingsOfItem(kindOf(request.packet.command), request.db.id);
    if (!plugin.put) return refused();
    const std::string in_way = request.info->storage_class == TYPE_DESTINATION ? hotFolderInWayOf(*given) : "";
    if (!in_way.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "The hot folder of %s is there, and would print the files again", in_way.c_str());
        return refused(KXLP_ERR_SETTINGS_REFUSED);
    }
    USERGUI gui = *given;
    std::optional<USERGUI> before;
    // Has a value only for a media set-up, and so also decides whether the steps for media set-ups
    // below are taken.
    const auto former_media = KXPeekDBFile<TYPE_MEDIASETUP>(request.db.id);
    {
        const SETTINGSCHANGE alone(request.db.id);
        // The version is the one the client last saw. If it sends 5 and the stored settings are at
        // 6, somebody changed them meanwhile and the put is refused; at 5 it goes on. A client
        // that sends 0 skips the check. It has to be made while the item is held, or another put
        // could come between check and change.
        if (request.db.version != 0 && versionOfSettings(request.db.id) > request.db.version) return refused();
        // Not what the plug-in makes of them now, which may differ from what was stored.
        before = plugin.has_stored ? KXOutputDriverGetCustomData(request.db.id) : currentSettings(plugin);
        if (former_media && !areOptionsPossible(request.db.id, plugin, gui)) return refused(KXLP_ERR_SETTINGS_REFUSED);
        if (plugin.put(gui) != 0) return refused(KXLP_ERR_SETTINGS_REFUSED);
    }
    if (request.info->storage_class == TYPE_MEDIASETUP) storeHardwareMargins(request.db.id);
    const std::optional<USERGUI> now = KXOutputDriverGetCustomData(request.db.id);
    // Has to come before the media set-up is read again below, so that what it stores shows up in
    // the comparison with `former_media`.
    if (former_media && before && now) storeRollOfNewModel(request.db.id, *before, *now);
    REPLY reply = asStored(now, before);
    // Drivers choose the profile where the printer has one of its own.
    const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(request.db.id);
    if (media && former_media && media->output_profile != former_media->output_profile)
        reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>(
            {.text = "output_profile is now " + (media->output_profile.empty() ? "empty" : media->output_profile)}));
    // The width is kept in inches and told in whole millimetres: 24 becomes 609.6 and reads "610
    // mm". A width of 0 reads "0, since this model's widest roll isn't known".
    if (media && former_media && media->sheet_width != former_media->sheet_width)
        reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>(
            {.text = "sheet_width is now " + std::to_string(std::lround(InchesToMillimetres(media->sheet_width))) +
                     (media->sheet_width > 0 ? " mm, as wide as this model's widest roll"
                                             : ", since this model's widest roll isn't known")}));
    return reply;
}

// With a media set-up in the request, the print mode is chosen too.
REPLY updateSettings(REQUEST& request)
{
    const USERGUI* const given = request.item<TYPE_USERGUI>();
    if (!given) return refused(KXLP_ERR_BAD_PACKET);
    const PLUGINSETTINGS plugin = settingsOfItem(TYPE_OUTPUTDRIVERINFO, request.db.id, request.db.value);
    if (!plugin.module) return refused();
    USERGUI gui = *given;
    // A plug-in without an update function is no error: the settings then go on as they were
    // given. Nothing is put here, the client just gets the changed copy back.
    if (plugin.update && plugin.update(gui) != 0) return refused(KXLP_ERR_SETTINGS_REFUSED);
    // Comes after the update, so that the print mode is chosen from the settings as the plug-in
    // has left them.
    if (const MEDIASETUP* const media = request.item<TYPE_MEDIASETUP>()) choosePrintMode(plugin, *media, gui);
    return data<TYPE_USERGUI>(std::move(gui));
}

// What a new paper profile of the media set-up begins with. A line follows for each file that its pages need and the
// installation lacks.
REPLY getNewDensityLut(REQUEST& request)
{
    const auto media = KXGetDBFileUsingId<TYPE_MEDIASETUP>(request.db.id);
    if (!media) return refused();
    PAGESETUP pagesetup = createPagesetupFromMedia(*media);
    pagesetup.media_key = request.info->key;
    // The driver is asked without a paper profile, so that one already in use doesn't shape the
    // new one.
    pagesetup.paper_profile_key = {};
    // The driver is given the address of `pagesetup`, which is declared first and so outlives it.
    const auto driver = CreatePrinterDriverObjectUsingDll(&pagesetup, media->driver_file_name);
    if (!driver) return refused();
    const std::optional<PAPERPROFILE> own =
        GetPaperProfileFromOutputDriver(*driver, pagesetup, 8, PROFILEBANDS::AS_DESCRIBED);
    if (!own) return refused();
    // Only the bands and ink limits are taken from the driver's own profile. The fields not set
    // here keep their defaults.
    PAPERPROFILE profile;
    profile.driver_file_name = media->driver_file_name;
    profile.colourspace = pagesetup.colourspace;
    profile.x_resolution = pagesetup.x_resolution;
    profile.y_resolution = pagesetup.y_resolution;
    profile.driver_options = KXGetDBFileUsingKey(media->driver_options_key);
    profile.bands = own->bands;
    profile.ink_limits = own->ink_limits;
    REPLY reply = data<TYPE_PAPERPROFILE>(std::move(profile));
    // With an error code, exists doesn't throw. It returns false if a path can't be examined, so
    // such a file is listed as lacking too.
    std::error_code error;
    for (const std::string& path : neededOfInstallation(media->driver_file_name, pagesetup, ""))
        if (!std::filesystem::exists(path, error))
            reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>({.text = path, .level = LOG_LEVEL_WARNING}));
    return reply;
}

REPLY testStoredDestination(REQUEST& request)
{
    const auto destination = KXGetDBFileUsingId<TYPE_DESTINATION>(request.db.id);
    const std::optional<std::string> message = destination ? testDestination(*destination) : std::nullopt;
    // A destination that can't be read and a test that gives no message end in the same refusal.
    return message ? data<TYPE_PATHENTRY>({*message}) : refused();
}

// Reads or stores the settings of one effect of a page set-up. Both commands leave the permission
// to this handler, which checks it on the page set-up: write to store, read otherwise.
REPLY effectSettings(REQUEST& request)
{
    const EFFECTREQUEST* const asked = request.item<TYPE_EFFECTREQUEST>();
    if (!asked) return refused(KXLP_ERR_BAD_PACKET);
    const bool store = request.packet.command == KXLP_PUT_EFFECT_SETTINGS;
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(asked->pagesetup_id);
    auto pagesetup = KXGetDBFileUsingId<TYPE_PAGESETUP>(asked->pagesetup_id);
    if (!info || !pagesetup) return refused();
    if (!mayDoWithItem(request.login, *info, store ? PERMISSION_WRITE : PERMISSION_READ))
        return refused(KXLP_ERR_PERMISSION);
    const auto effect =
        std::ranges::find(pagesetup->render_effects, asked->plugin_file_name, &RENDEREFFECT::plugin_file_name);
    const bool listed = effect != pagesetup->render_effects.end();
    // Reading also works for an effect that the page set-up doesn't list. It then starts from an
    // empty key, and `effect`, being the end, must not be dereferenced.
    if (!store)
        return settings(currentSettings(
            settingsOfEffect(asked->plugin_file_name, listed ? effect->settings_key : KXKEYTO<TYPE_USERGUI>())));

    const USERGUI* const given = request.item<TYPE_USERGUI>();
    if (!given) return refused(KXLP_ERR_BAD_PACKET);
    // From here on `effect` points to an entry of `pagesetup`, so setting its key below changes
    // the copy that is stored.
    if (!listed) return refused();
    // The plug-in stores into an item that is there. The page set-up names a new one when the plug-in has taken it.
    KXKEYTO<TYPE_USERGUI> key = effect->settings_key;
    std::optional<DBASEFILEINFO> made;
    if (!KXDBFileExists(key, TYPE_USERGUI)) {
        // The new item takes its name and ownership from the page set-up, and holds the client's
        // settings until the plug-in puts its own.
        made = KXPutNewDBFile<TYPE_USERGUI>(info->name, *given, info->ownership.value_or(OWNERSHIP()));
        if (!made) return refused();
        if (info->flags & DBFILE_J4) KXSetJ4DBFile(made->id, true);
        key = made->key;
    }
    const PLUGINSETTINGS plugin = settingsOfEffect(asked->plugin_file_name, key);
    USERGUI gui = *given;
    if (!plugin.put || plugin.put(gui) != 0) {
        // Only an item made for this request is removed again. One that was there before stays, as
        // the page set-up still names it.
        if (made) KXDeleteDBFile(made->id);
        return refused(plugin.put ? KXLP_ERR_SETTINGS_REFUSED : KXLP_ERR_FAILED);
    }
    effect->settings_key = key;
    // An item that was already there keeps its key, so the page set-up is only written when a new
    // one was made.
    if (made && KXPutDBFileUsingId<TYPE_PAGESETUP>(asked->pagesetup_id, *pagesetup) != 0) return refused();
    return asStored(KXGetDBFileUsingKey(key));
}

}  // namespace

std::span<const COMMAND> pluginCommands()
{
    // Static, since the span returned refers to it after the call. The second column matters to
    // the handlers: those that go by request.db.id rely on the right to the item being asked for
    // here, while getNewSettings and effectSettings take the item from the request's contents and
    // check it themselves.
    static constexpr COMMAND commands[] = {
        {KXLP_LIST_PLUGINS, LOGGED_IN, listPlugins},
        {KXLP_GET_PLUGIN_INFO, LOGGED_IN, getPluginInfo},
        {KXLP_GET_DRIVER_CUSTOM_DATA, ITEM_READ, getSettings, WITH_REASONS},
        {KXLP_GET_NEW_DRIVER_CUSTOM_DATA, LOGGED_IN, getNewSettings, WITH_REASONS},
        {KXLP_PUT_DRIVER_CUSTOM_DATA, ITEM_WRITE, putSettings, WITH_REASONS},
        {KXLP_UPDATE_DRIVER_CUSTOM_DATA, ITEM_READ, updateSettings, WITH_REASONS},
        {KXLP_GET_NEW_DENSITY_LUT, ITEM_READ, getNewDensityLut, WITH_REASONS},
        {KXLP_GET_INPUTFILTER_CUSTOM_DATA, ITEM_READ, getSettings},
        {KXLP_GET_NEW_INPUTFILTER_CUSTOM_DATA, LOGGED_IN, getNewSettings},
        {KXLP_PUT_INPUTFILTER_CUSTOM_DATA, ITEM_WRITE, putSettings},
        {KXLP_GET_DESTINATION_CUSTOM_DATA, ITEM_READ, getSettings},
        {KXLP_GET_NEW_DESTINATION_CUSTOM_DATA, LOGGED_IN, getNewSettings},
        {KXLP_PUT_DESTINATION_CUSTOM_DATA, ITEM_WRITE, putSettings, WITH_REASONS},
        {KXLP_TEST_DESTINATION, ITEM_RUN, testStoredDestination},
        {KXLP_GET_EFFECT_SETTINGS, HANDLER_DECIDES, effectSettings},
        {KXLP_PUT_EFFECT_SETTINGS, HANDLER_DECIDES, effectSettings},
        {KXLP_GET_BOOKFILTER_CUSTOM_DATA, ITEM_READ, getSettings},
        {KXLP_GET_NEW_BOOKFILTER_CUSTOM_DATA, LOGGED_IN, getNewSettings},
        {KXLP_PUT_BOOKFILTER_CUSTOM_DATA, ITEM_WRITE, putSettings},
    };
    return commands;
}
