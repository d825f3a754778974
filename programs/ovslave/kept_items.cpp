/*
 * Stores the items of masters under keys computed from their content. fetchItem gets an item from
 * the master and remembers the contents sent, so that an unchanged one needn't be sent again.
 * KEPTITEMS::use computes the local keys of a job's items, exchanges the keys in the job and in
 * the items, and stores what isn't there yet. The destructor gives the uses back, and
 * dropKeptItems deletes what has been unused for long enough.
 */
#include "programs/ovslave/kept_items.h"

#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/system/crypto.h"

#include <algorithm>
#include <mutex>

namespace {

using CLOCK = std::chrono::steady_clock;

struct SENTITEM {
    MASTER::COPIES copies;  // as masters have sent it
    CLOCK::time_point last_use;
};
constexpr std::size_t most_copies = 8;

struct KEPTITEM {
    unsigned uses = 0;
    CLOCK::time_point last_use;
};

// It guards `sent` and `kept`, and is not held while a master is asked.
std::mutex database_mutex;  // for both, and for changes of the store
std::map<ITEMNAME, SENTITEM> sent;
std::map<KXKEY_ELEMENT, KEPTITEM> kept;  // by key here

// It is another one as soon as the item, or anything that it names, is another one.
KXKEY_ELEMENT keyHere(const ITEMNAME& name, const JOBITEMS& items, const std::map<ITEMNAME, std::string>& digests)
{
    std::vector<ITEMNAME> reached{name};
    std::string all;
    // The list grows while it is read, so the loop goes by index and takes a copy of the entry.
    // Items that name each other end it too, as each is entered once.
    for (std::size_t i = 0; i < reached.size(); ++i) {
        const ITEMNAME item = reached[i];
        all += digests.at(item);
        // Each item named has to be in the map, be it with empty content, since at() throws
        // otherwise.
        for (const ITEMNAME& next : itemsNamedBy(items.at(item).content))
            if (std::ranges::count(reached, next) == 0) reached.push_back(next);
    }
    const std::string digest = sha256Hex(all);
    // Eight hex digits make one half of the key. The lowest bit is set, so neither half is zero:
    // "0000000a" becomes 11.
    const auto half = [&](std::size_t at) { return unsigned(std::stoul(digest.substr(at, 8), nullptr, 16)) | 1; };
    return {half(0), half(8)};
}

std::map<ITEMNAME, KXKEY_ELEMENT> keysHere(const JOBITEMS& items)
{
    std::map<ITEMNAME, std::string> digests;
    // Type, the master's key and the name count too, so an item that was merely renamed gets a new
    // key. All digests must be there before the first key is made, since a key draws on those of
    // other items.
    for (const auto& [which, item] : items)
        digests[which] = sha256Hex(std::to_string(which.type) + ' ' + std::to_string(which.key.low) + ' ' +
                                   std::to_string(which.key.high) + ' ' + digestOf(item.content) + ' ' + item.name);
    std::map<ITEMNAME, KXKEY_ELEMENT> keys;
    for (const auto& [which, item] : items) keys[which] = keyHere(which, items, digests);
    return keys;
}

}  // namespace

std::optional<MASTER::ITEM> fetchItem(MASTER& master, const ITEMNAME& name)
{
    std::unique_lock lock(database_mutex);
    // A copy, so that the lock can be released while the master answers.
    const MASTER::COPIES here = sent[name].copies;
    lock.unlock();
    const std::optional<MASTER::ITEM> item = master.item(name, here);
    if (!item) return std::nullopt;
    lock.lock();
    // Looked up again, because dropKeptItems may have erased the entry in the meantime.
    SENTITEM& entry = sent[name];
    // A ninth content clears the eight before it, which bounds the memory; those would just be
    // sent again.
    if (entry.copies.size() >= most_copies) entry.copies.clear();
    entry.copies[item->digest] = item->content;
    entry.last_use = CLOCK::now();
    return item;
}

int KEPTITEMS::use(JOBITEMS items, KXJOB& job)
{
    const std::map<ITEMNAME, KXKEY_ELEMENT> keys = keysHere(items);
    // A key that isn't among the fetched items stays as it is.
    const auto nameAsHere = [&](unsigned storage_class, KXKEY_ELEMENT& key) {
        if (const auto found = keys.find({storage_class, key}); found != keys.end()) key = found->second;
    };
    for (const auto& [which, key] : keys) master_keys_[key] = which.key;
    changeKeys(job, nameAsHere);
    for (auto& [which, item] : items) {
        // Done after keysHere, as the keys are computed from the content as the master has it.
        // What is stored names its items by local keys.
        item.content.changeKeys(nameAsHere);
        if (store(keys.at(which), item)) return -1;
    }
    return 0;
}

int KEPTITEMS::store(KXKEY_ELEMENT key, const NAMEDITEM& item)
{
    const unsigned storage_class = item.content.type();
    // The job keeps a key for which nothing is stored, so the step that wants the item misses it.
    if (storage_class == 0) return 0;
    const std::lock_guard lock(database_mutex);
    // Noted before saving, so the destructor takes the use back even when saving fails.
    used_.push_back(key);
    ++kept[key].uses;
    // The key follows from the content, so an item that is there already needn't be written.
    if (KXDBFileExists(key, storage_class) || KXPutNewDBFileWithKey(item.name, item.content, key) == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "could not save dbitem key: %x %x type: %u", key.low, key.high, storage_class);
    return -1;
}

void KEPTITEMS::nameAsOnMaster(KXJOB& results) const
{
    changeKeys(results, [this](unsigned, KXKEY_ELEMENT& key) {
        if (const auto found = master_keys_.find(key); found != master_keys_.end()) key = found->second;
    });
}

KEPTITEMS::~KEPTITEMS()
{
    const std::lock_guard lock(database_mutex);
    for (const KXKEY_ELEMENT key : used_) {
        KEPTITEM& entry = kept.at(key);
        --entry.uses;
        entry.last_use = CLOCK::now();
    }
}

void dropKeptItems(std::chrono::seconds unused_for)
{
    const std::lock_guard lock(database_mutex);
    const CLOCK::time_point oldest = CLOCK::now() - unused_for;
    std::erase_if(sent, [&](const auto& entry) { return entry.second.last_use <= oldest; });
    std::erase_if(kept, [&](const auto& entry) {
        const auto& [key, item] = entry;
        // The entry goes only if the deletion worked; otherwise it stays and the next call tries
        // again.
        return item.uses == 0 && item.last_use <= oldest && KXDeleteDBFile(KXDBFindIdFromKey(key)) == 0;
    });
}
