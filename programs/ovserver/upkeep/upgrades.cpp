#include "programs/ovserver/upkeep/upgrades.h"

#include "kxlib/colour/colours.h"
#include "kxlib/files/stream.h"
#include "kxlib/items/output.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <filesystem>
#include <strings.h>

namespace {

constexpr const char* todo_path = "lib/postinstall/upgradestodo";
constexpr const char* done_path = "lib/postinstall/upgradesdone";

// Each step below answers whether all its work is saved, and may run again after a failure or a kill.

// change(info, item) edits a copy of each item of the class; false: it couldn't. A damaged item is passed over, since
// no later try would read it either. `what` is the class's name in messages.
template <unsigned Class, class Change> bool upgradeEach(const char* what, Change change)
{
    bool complete = true;
    for (const DBASEFILEINFO& info : KXGetDBListNonPacket(Class)) {
        const auto stored = KXPeekDBFile<Class>(info.id);
        if (!stored) {
            KXLOG(LOG_LEVEL_ERROR, "Skipping %s %s as it is damaged", what, info.name.c_str());
            continue;
        }
        ItemOf<Class> item = *stored;
        if (!change(info, item)) {
            KXLOG(LOG_LEVEL_ERROR, "Upgrade for %s %s failed. Will have to do it manually", what, info.name.c_str());
            complete = false;
        } else if (item != *stored && KXPutDBFileUsingId<Class>(info.id, item) != 0) {
            KXLOG(LOG_LEVEL_ERROR, "Failed to save %s %s. Will have to do it manually", what, info.name.c_str());
            complete = false;
        }
    }
    return complete;
}

template <class Change> bool upgradeSettings(const char* upgrade, Change change)
{
    std::optional<SYSTEMSETTINGS> settings = KXGetSystemSettings();
    if (settings) change(*settings);
    if (settings && KXPutSystemSettings(*settings) == 0) return true;
    KXLOG(LOG_LEVEL_ERROR, "%s automatic upgrade failed. Will have to do it manually", upgrade);
    return false;
}

void removeObsolete(std::initializer_list<const char*> plugins)
{
    std::error_code error;
    for (const char* const path : plugins) std::filesystem::remove(path, error);
}

// The key of a stored item with that content for which fits(info) holds; unset when there is none.
template <unsigned Class, class Fits> KXKEY_ELEMENT findEqual(const ItemOf<Class>& item, Fits fits)
{
    for (const DBASEFILEINFO& info : KXGetDBListNonPacket(Class)) {
        const auto stored = fits(info) ? KXPeekDBFile<Class>(info.id) : nullptr;
        if (stored && *stored == item) return info.key;
    }
    return {};
}

// ---- Version 4: page set-ups get media set-ups

KXKEY_ELEMENT createMediasetupForPagesetup(const DBASEFILEINFO& info, const PAGESETUP& pagesetup)
{
    const MEDIASETUP media = createMediaFromPagesetup(pagesetup);
    const auto namesake = [&](const DBASEFILEINFO& other) {
        return other.name == info.name && other.ownership == info.ownership;
    };
    if (const KXKEY_ELEMENT of_last_try = findEqual<TYPE_MEDIASETUP>(media, namesake); of_last_try.isSet())
        return of_last_try;
    if (const auto added = KXPutNewDBFile<TYPE_MEDIASETUP>(info.name, media, info.ownership.value_or(OWNERSHIP())))
        return added->key;
    KXLOG(LOG_LEVEL_ERROR, "Could not save new media configuration");
    return {};
}

void unloadMediaFromPagesetup(PAGESETUP& pagesetup)
{
    pagesetup.x_resolution = pagesetup.y_resolution = 0;
    pagesetup.colourspace = CS_FROM_MEDIA;
    pagesetup.screening_method = SCREENING_FROM_MEDIA;
    pagesetup.dot_shape = DOTSHAPE_FROM_MEDIA;
    pagesetup.driver_options_key = {};
    pagesetup.paper_profile_key = {};
    pagesetup.icc_tweak_key = {};
    pagesetup.first_separation_table_key = pagesetup.second_separation_table_key = {};
    pagesetup.output_profile.clear();
    pagesetup.devicelink_profile.clear();
    pagesetup.halftones.clear();
}

bool upgradeV3ToV4()
{
    return upgradeEach<TYPE_PAGESETUP>("pagesetup", [](const DBASEFILEINFO& info, PAGESETUP& pagesetup) {
        if (pagesetup.media_key.isSet()) return true;
        pagesetup.media_key = createMediasetupForPagesetup(info, pagesetup);
        unloadMediaFromPagesetup(pagesetup);
        // Version 3 had one curve for all process inks.
        pagesetup.dotgain_cyan_key = pagesetup.dotgain_magenta_key = pagesetup.dotgain_yellow_key =
            pagesetup.dotgain_black_key;
        return pagesetup.media_key.isSet();
    });
}

// ---- Versions 5 and 5.3

bool upgradeV4ToV5()
{
    return upgradeEach<TYPE_PAGESETUP>("pagesetup", [](const DBASEFILEINFO&, PAGESETUP& pagesetup) {
        if (pagesetup.options1 & OPTION1_LAYOUT_A && pagesetup.layout_a <= 0)
            pagesetup.layout_a = pagesetup.old_layout_a;
        if (pagesetup.options1 & OPTION1_LAYOUT_B && pagesetup.layout_b <= 0)
            pagesetup.layout_b = pagesetup.old_layout_b;
        return true;
    });
}

bool upgradeV5ToV5_3()
{
    const bool saved = upgradeSettings("V5 to V5.3", [](SYSTEMSETTINGS& settings) {
        if (settings.broadcast_pacing == 0) settings.broadcast_pacing = 2;
    });
    if (saved) removeObsolete({"lib/readers/meter-eyeone-spot.so", "lib/destinations/epson-xio.so"});
    return saved;
}

// ---- Version 6: page set-ups get job tickets

// Page set-ups with the same job settings and the same J4 mark share a ticket, named after the first of them.
KXKEY_ELEMENT createV6JobticketForPagesetup(const DBASEFILEINFO& info, const PAGESETUP& pagesetup)
{
    const JOBTICKET ticket = createJobticketFromPagesetup(pagesetup);
    const unsigned mark = info.flags & DBFILE_J4;
    const auto same_mark = [mark](const DBASEFILEINFO& other) { return (other.flags & DBFILE_J4) == mark; };
    if (const KXKEY_ELEMENT shared = findEqual<TYPE_JOBTICKET>(ticket, same_mark); shared.isSet()) return shared;
    const auto added = KXPutNewDBFile<TYPE_JOBTICKET>(info.name, ticket);
    if (!added) {
        KXLOG(LOG_LEVEL_ERROR, "Could not save new jobticket configuration");
        return {};
    }
    if (!mark || KXSetJ4DBFile(added->id, true) == 0) return added->key;
    KXLOG(LOG_LEVEL_ERROR, "Could not set new jobticket %s configuration as J4", added->name.c_str());
    KXDeleteDBFile(added->id);
    return {};
}

bool upgradePagesetupsV5_4ToV6()
{
    constexpr double with_jobticket = 1.1;
    return upgradeEach<TYPE_PAGESETUP>("pagesetup", [](const DBASEFILEINFO& info, PAGESETUP& pagesetup) {
        if (pagesetup.version >= with_jobticket || pagesetup.jobticket_key.isSet()) return true;
        pagesetup.jobticket_key = createV6JobticketForPagesetup(info, pagesetup);
        pagesetup.version = with_jobticket;
        unloadJobticketFromPagesetup(pagesetup);
        return pagesetup.jobticket_key.isSet();
    });
}

bool upgradeSettingsV5_4ToV6()
{
    return upgradeSettings("V5.4 to V6", [](SYSTEMSETTINGS& settings) {
        if (KXGetOEMInfo().value_or(OEMINFO()).product == "Quenta") settings.multiresolution = 1;
        settings.options |= SETTING_FIXED_JOBTICKETS;
    });
}

bool upgradeJ4PrintersV5_4ToV6()
{
    return upgradeEach<TYPE_PRINTER>("outputdriver", [](const DBASEFILEINFO& info, PRINTER& printer) {
        const OUTPUTDRIVERINFO* const driver = GetOutputDriverInfoByDllname(printer.driver_file_name);
        if (info.flags & DBFILE_J4 && driver && driver->flags & OUTPUTDRIVER_STATUS_MONITOR)
            printer.flags |= PRINTER_STATUS_MONITOR;
        return true;
    });
}

// The bit meant something else before it marked RGB colours.
template <unsigned Class> bool upgradeSpecialsV5_4ToV6()
{
    return upgradeEach<Class>("item", [](const DBASEFILEINFO&, std::vector<KXCOMBOCOLOUR>& colours) {
        for (KXCOMBOCOLOUR& colour : colours) colour.flags &= ~COLOUR_RGB;
        return true;
    });
}

bool upgradeV5_4ToV6()
{
    removeObsolete({"lib/destinations/pap.so", "lib/readers/meter-dtp-70.so"});
    const bool tickets = upgradePagesetupsV5_4ToV6();
    if (!upgradeSettingsV5_4ToV6()) return false;
    const bool printers = upgradeJ4PrintersV5_4ToV6();
    const bool specials = upgradeSpecialsV5_4ToV6<TYPE_KXCOMBOCOLOUR>();
    const bool replacements = upgradeSpecialsV5_4ToV6<TYPE_REPLACECOLOURS>();
    return tickets && printers && specials && replacements;
}

// ---- Which of them run

constexpr struct UPGRADE {
    const char* name;
    bool (*run)();
} upgrades[] = {
    {"upgrade v3 to v4", upgradeV3ToV4},
    {"upgrade v4 to v5", upgradeV4ToV5},
    {"upgrade v5 to v5.3", upgradeV5ToV5_3},
    {"upgrade v5.4 to v6", upgradeV5_4ToV6},
};

const UPGRADE* upgradeNamed(const std::string& line)  // or null
{
    const auto found = std::ranges::find_if(
        upgrades, [&](const UPGRADE& upgrade) { return ::strcasecmp(upgrade.name, line.c_str()) == 0; });
    return found == std::end(upgrades) ? nullptr : found;
}

std::vector<std::string> readLines(const char* path)
{
    std::vector<std::string> lines;
    if (const KXFILE file = KX_fopen(path, "rb"))
        for (std::string line; GetLineLevel2(file.get(), line);) lines.push_back(line);
    return lines;
}

bool writeLines(const char* path, std::span<const std::string> lines)
{
    KXREPLACEFILE file(path);
    if (!file.stream()) return false;
    for (const std::string& line : lines) std::fprintf(file.stream(), "%s\n", line.c_str());
    return file.commit() == 0;
}

}  // namespace

int KXPerformAnyPostInstallStuff()
{
    const std::vector<std::string> todo = readLines(todo_path);
    std::vector<std::string> done = readLines(done_path);
    // An upgrade that can't be recorded would run at every start.
    if (todo.empty() || !writeLines(done_path, done)) return 0;

    auto line = todo.begin();
    for (; line != todo.end(); ++line) {
        const UPGRADE* const upgrade = upgradeNamed(*line);
        if (!upgrade || std::ranges::count(done, *line) > 0) continue;
        KXLOG(LOG_LEVEL_SERVER, "Performing: %s", line->c_str());
        if (!upgrade->run()) {  // the later ones count on its work
            KXLOG(LOG_LEVEL_WARNING, "%s is not complete and will be tried again at the next start", line->c_str());
            break;
        }
        done.push_back(*line);
        writeLines(done_path, done);
    }
    writeLines(todo_path, {line, todo.end()});
    return 0;
}
