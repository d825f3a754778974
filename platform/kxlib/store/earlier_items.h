#pragma once
// Items as they were. A sheet is printed with the set-ups and driver options that its pages were rendered with, though
// the stored ones may have changed or gone since; drivers go on reading them by their keys.

#include "kxlib/items/packet.h"

#include <memory>
#include <utility>
#include <vector>

// As long as it lives, reads by key on its thread find these items in place of the stored ones. A thread has one at a
// time.
class KXEARLIERITEMS {
public:
    using ITEMS = std::vector<std::pair<KXKEY_ELEMENT, std::shared_ptr<const PACKETITEM>>>;
    explicit KXEARLIERITEMS(ITEMS items);
    KXEARLIERITEMS(const KXEARLIERITEMS&) = delete;
    ~KXEARLIERITEMS();

    // for the store: null when this thread reads the stored one
    static std::shared_ptr<const PACKETITEM> find(KXKEY_ELEMENT key, unsigned storage_class);

private:
    const ITEMS items_;
};
