#pragma once
// Equal attached set-ups, tickets and profiles of all jobs are one object in memory, known by the digest of its bytes.
// Any thread may call any function.

#include "kxlib/items/codec.h"
#include "kxlib/items/job.h"

#include <map>
#include <memory>
#include <mutex>
#include <tuple>
#include <unordered_map>

KXDIGEST sha256(const KXMEMBUF& bytes);

class ATTACHEDCOPIES {
public:
    // Gives the digest of a copy and puts the object that stands for all equal ones in its place. A copy that is known
    // already isn't read again.
    template <class T> KXDIGEST keep(KXATTACHED<T>& copy)
    {
        TABLE<T>& table = std::get<TABLE<T>>(tables_);
        {
            const std::lock_guard lock(mutex_);
            const auto known = table.digests.find(copy.shared().get());
            if (known != table.digests.end() && table.copies[known->second].lock() == copy.shared())
                return known->second;
        }
        KXMEMBUF bytes;
        encode(*copy, bytes);
        const KXDIGEST digest = sha256(bytes);
        keep(digest, copy);
        return digest;
    }
    template <class T> void keep(const KXDIGEST& digest, KXATTACHED<T>& copy)
    {
        TABLE<T>& table = std::get<TABLE<T>>(tables_);
        const std::lock_guard lock(mutex_);
        std::weak_ptr<const T>& standing = table.copies[digest];
        if (const auto equal = standing.lock()) {
            copy = KXATTACHED<T>(equal);
            return;
        }
        standing = copy.shared();
        table.digests[copy.shared().get()] = digest;
        if (table.copies.size() > table.enough) table.tidy();
    }
    template <class T> bool find(const KXDIGEST& digest, KXATTACHED<T>& copy)
    {
        TABLE<T>& table = std::get<TABLE<T>>(tables_);
        const std::lock_guard lock(mutex_);
        const auto known = table.copies.find(digest);
        if (known != table.copies.end()) copy = KXATTACHED<T>(known->second.lock());
        return static_cast<bool>(copy);
    }

private:
    template <class T> struct TABLE {
        std::map<KXDIGEST, std::weak_ptr<const T>> copies;
        std::unordered_map<const T*, KXDIGEST> digests;  // counts only while `copies` holds that very object
        std::size_t enough = 256;

        void tidy()
        {
            std::erase_if(copies, [](const auto& known) { return known.second.expired(); });
            digests.clear();
            for (const auto& [digest, copy] : copies)
                if (const auto held = copy.lock()) digests[held.get()] = digest;
            enough = 256 + 2 * copies.size();
        }
    };
    std::mutex mutex_;
    std::tuple<TABLE<PAGESETUP>, TABLE<MEDIASETUP>, TABLE<JOBTICKET>, TABLE<std::vector<unsigned char>>,
               TABLE<KEPTPAGESETUP>>
        tables_;
};
