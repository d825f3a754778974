/*
 * Gives a thread its own items to read in place of the stored ones: the constructor notes the
 * object in a thread-local pointer, find searches its list by key and class, and the destructor
 * clears the pointer.
 */
#include "kxlib/store/earlier_items.h"

#include <algorithm>

static thread_local const KXEARLIERITEMS* earlier_items = nullptr;

KXEARLIERITEMS::KXEARLIERITEMS(ITEMS items) : items_(std::move(items)) { earlier_items = this; }

KXEARLIERITEMS::~KXEARLIERITEMS() { earlier_items = nullptr; }

std::shared_ptr<const PACKETITEM> KXEARLIERITEMS::find(KXKEY_ELEMENT key, unsigned storage_class)
{
    if (!earlier_items) return nullptr;
    const ITEMS& items = earlier_items->items_;
    const auto found = std::ranges::find_if(
        items, [&](const auto& item) { return item.first == key && item.second->type() == storage_class; });
    return found == items.end() ? nullptr : found->second;
}
