/*
 * Lets a preferences page edit copies of configuration objects and write the differences back
 * together. The constructor copies the stored objects, the page changes `items` directly, and
 * Store compares them with the snapshot in `loaded_` to find what to add, rewrite or delete. The
 * first database error ends Store and comes back under a translated headline, with the original
 * text as its detail.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "core/Texts.h"
#include "store/config/ConfigDB.h"

namespace mailer::preferences {

inline Status ConfigStatus(const Status& written) {
    if (written) return {};
    return Error(written.error().kind, GetLng(Text::CouldNotOpenConfigDatabase), written.error().text);
}

// Working copies of objects of the configuration database. An item without a storage id is a new one.
template <class Item>
class ConfigList {
public:
    ConfigList(TConfigDB& config, const std::vector<Item*>& stored) : config_(config) {
        for (const Item* item : stored) items.push_back(*item);
        loaded_ = items;
    }

    // Order counts as well: swapping two items is a change even when no property differs.
    bool IsChanged() const {
        return !std::ranges::equal(items, loaded_, [](const Item& a, const Item& b) {
            return a.StorageId() == b.StorageId() && a.SameProperties(b);
        });
    }

    // The pointers hold only until `items` grows, shrinks or is reassigned.
    std::vector<Item*> Pointers() {
        std::vector<Item*> pointers;
        for (Item& item : items) pointers.push_back(&item);
        return pointers;
    }

    // Adds, writes and deletes what the user changed. With `position`, each item also stores its place.
    Status Store(std::optional<Property<std::int32_t>> position = {}) {
        if (!IsChanged()) return {};
        for (std::int32_t place = 0; Item & item : items) {
            // Places follow the current order from 0, so three items get 0, 1 and 2, whether or
            // not they moved.
            if (position) item.Set(*position, place++);
            if (const Status stored = StoreItem(item); !stored) return ConfigStatus(stored);
        }
        std::vector<std::uint32_t> removed;
        for (const Item& item : loaded_)
            if (std::ranges::count(items, item.StorageId(), &Item::StorageId) == 0)
                removed.push_back(item.StorageId());
        if (removed.empty()) return {};
        const auto deleted = config_.DeleteAll(removed);
        return deleted ? Status() : ConfigStatus(deleted.error());
    }

    std::vector<Item> items;

private:
    Status StoreItem(const Item& item) {
        // The storage id leads to the live object; when none is found, the item is added as a new
        // object that takes over the properties.
        if (TStoredDC* stored = config_.FindById(item.StorageId())) {
            if (stored->SameProperties(item)) return {};
            stored->AssignProperties(item);
            return config_.Write(*stored);
        }
        auto fresh = std::make_unique<Item>();
        fresh->AssignProperties(item);
        const auto added = config_.Add(std::move(fresh));
        return added ? Status() : added.error();
    }

    TConfigDB& config_;
    std::vector<Item> loaded_;
};

}
