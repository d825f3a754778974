#include "programs/ovslave/kept_items.h"

#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <condition_variable>
#include <list>
#include <mutex>
#include <tuple>

namespace {

using CLOCK = std::chrono::steady_clock;

struct KEPTITEM {
    MASTER::COPIES copies;  // as masters have sent it
    unsigned uses = 0;
    CLOCK::time_point last_use;
};
constexpr std::size_t most_copies = 8;

std::mutex database_mutex;  // for all below, and for changes of the store
std::condition_variable turn_changed;
std::map<ITEMNAME, KEPTITEM> kept;
std::list<const KEPTITEMS*> waiting;  // in the order of their coming
unsigned running_jobs = 0;

NAMEDITEM stored(const ITEMNAME& which)
{
    NAMEDITEM item;
    if (const int id = KXDBFindIdFromKey(which.key, which.type, &item.name))
        item.content = KXGetDBFile(id).value_or(PACKETITEM());
    return item;
}

int store(const ITEMNAME& which, const NAMEDITEM& item)
{
    const NAMEDITEM before = stored(which);
    if (item == before) return 0;
    const int id = KXDBFindIdFromKey(which.key, which.type);
    int result = 0;
    if (item.content.type() == 0) result = KXDeleteDBFile(id);
    else if (id == 0) result = KXPutNewDBFileWithKey(item.name, item.content, which.key);
    else
        result = KXPutDBFileUsingId(id, item.content) || (item.name != before.name && KXRenameDBFile(id, item.name))
                     ? -1
                     : 0;
    if (result)
        KXLOG(LOG_LEVEL_ERROR, "could not save dbitem key: %x %x type: %u", which.key.low, which.key.high, which.type);
    return result;
}

auto whatStepsRead(const SYSTEMSETTINGS& settings)
{
    constexpr unsigned options = SETTING_QUICK_PREVIEW | SETTING_OLD_MERGING | SETTING_MAP_WHITE | SETTING_DITHER |
                                 SETTING_FIXED_JOBTICKETS | SETTING_DUMP_SCREENING | SETTING_DUMP_COLOURSPACE;
    return std::tuple(settings.options & options, settings.interpolator, settings.max_preview_resolution,
                      std::string(settings.match_profile), settings.preview_compression, settings.multiresolution);
}

bool disturbsRunningJobs(const JOBITEMS& items, const SYSTEMSETTINGS& settings)
{
    if (running_jobs == 0) return false;
    if (whatStepsRead(settings) != whatStepsRead(KXGetSystemSettings().value_or(SYSTEMSETTINGS()))) return true;
    return std::ranges::any_of(items, [](const auto& entry) {
        const auto there = kept.find(entry.first);
        return there != kept.end() && there->second.uses > 0 && stored(entry.first) != entry.second;
    });
}

}  // namespace

std::optional<MASTER::ITEM> fetchItem(MASTER& master, const ITEMNAME& name)
{
    std::unique_lock lock(database_mutex);
    const MASTER::COPIES here = kept[name].copies;
    lock.unlock();
    const std::optional<MASTER::ITEM> item = master.item(name, here);
    if (!item) return std::nullopt;
    lock.lock();
    KEPTITEM& entry = kept[name];
    if (entry.copies.size() >= most_copies) entry.copies.clear();
    entry.copies[item->digest] = item->content;
    entry.last_use = CLOCK::now();
    return item;
}

int KEPTITEMS::use(const JOBITEMS& items, const SYSTEMSETTINGS& settings, const ABORTFLAG& abort)
{
    std::unique_lock lock(database_mutex);
    waiting.push_back(this);
    turn_changed.wait(lock,
                      [&] { return abort || (waiting.front() == this && !disturbsRunningJobs(items, settings)); });
    waiting.remove(this);
    turn_changed.notify_all();
    if (abort) return -1;

    running_ = true;
    ++running_jobs;
    if (settings != KXGetSystemSettings() && KXPutSystemSettings(settings)) {
        KXLOG(LOG_LEVEL_ERROR, "Could not save systemsettings from master");
        return -1;
    }
    for (const auto& [name, item] : items) {
        KEPTITEM& entry = kept[name];
        used_.push_back(name);
        ++entry.uses;
        if (store(name, item)) return -1;
    }
    return 0;
}

KEPTITEMS::~KEPTITEMS()
{
    const std::lock_guard lock(database_mutex);
    waiting.remove(this);  // after an exception
    if (running_) --running_jobs;
    for (const ITEMNAME& name : used_) {
        KEPTITEM& entry = kept.at(name);
        --entry.uses;
        entry.last_use = CLOCK::now();
    }
    turn_changed.notify_all();
}

void wakeJobsThatWaitForItems()
{
    const std::lock_guard lock(database_mutex);
    turn_changed.notify_all();
}

void dropKeptItems(std::chrono::seconds unused_for)
{
    const std::lock_guard lock(database_mutex);
    const CLOCK::time_point oldest = CLOCK::now() - unused_for;
    std::erase_if(kept, [&](const auto& entry) {
        const auto& [name, item] = entry;
        return item.uses == 0 && item.last_use <= oldest && store(name, {}) == 0;
    });
}
