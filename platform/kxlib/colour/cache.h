#pragma once
// Tables that are dear to make, found again by what they are made of. Inside the colour folder only.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

// Any thread may call. Two that ask for the same thing at once get one: the second waits. What is in use stays with its
// users when the cache lets it go.
template <class Thing> class CONTENTCACHE {
public:
    explicit CONTENTCACHE(std::size_t limit) : limit_(limit) {}

    // `make` gives null when it fails, which isn't remembered.
    std::shared_ptr<const Thing> get(const std::string& key, const std::function<std::shared_ptr<const Thing>()>& make)
    {
        std::shared_ptr<ENTRY> entry;
        {
            const std::lock_guard lock(mutex_);
            std::shared_ptr<ENTRY>& known = entries_[key];
            if (!known) known = std::make_shared<ENTRY>();
            known->used = ++clock_;
            entry = known;
        }
        const std::lock_guard making(entry->mutex);
        if (!entry->thing) {
            entry->thing = make();
            const std::lock_guard lock(mutex_);
            if (entry->thing) entry->bytes = entry->thing->bytes;
            else if (const auto found = entries_.find(key); found != entries_.end() && found->second == entry)
                entries_.erase(found);
            trim(entry, limit_, clock_);
        }
        return entry->thing;
    }

    // Things that nobody has used since the call before go, the oldest first, until `keep` bytes are left.
    void releaseIdle(std::size_t keep)
    {
        const std::lock_guard lock(mutex_);
        for (const auto& [key, entry] : entries_)
            if (entry->bytes && entry->thing.use_count() > 1) entry->used = ++clock_;
        trim(nullptr, keep, std::exchange(last_release_, clock_));
    }

private:
    struct ENTRY {
        std::mutex mutex;
        std::shared_ptr<const Thing> thing;
        std::size_t bytes = 0;  // 0 while it is made
        std::uint64_t used = 0;
    };

    // Those that were last used before `before`, and not the newest.
    void trim(const std::shared_ptr<ENTRY>& newest, std::size_t limit, std::uint64_t before)
    {
        std::size_t all = 0;
        for (const auto& [key, entry] : entries_) all += entry->bytes;
        while (all > limit) {
            auto oldest = entries_.end();
            for (auto i = entries_.begin(); i != entries_.end(); ++i)
                if (i->second != newest && i->second->bytes && i->second->used <= before &&
                    (oldest == entries_.end() || i->second->used < oldest->second->used))
                    oldest = i;
            if (oldest == entries_.end()) return;
            all -= oldest->second->bytes;
            entries_.erase(oldest);
        }
    }

    std::mutex mutex_;
    std::map<std::string, std::shared_ptr<ENTRY>> entries_;
    std::uint64_t clock_ = 0, last_release_ = 0;  // counts uses
    const std::size_t limit_;
};
