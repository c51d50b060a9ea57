/*
 * Manages the reference counts of host objects and keeps one living wrapper for each key in a
 * shared map. A count that has reached 0 is final: FindOrMake replaces such an object instead of
 * reviving it, and Release deletes a keyed object only after it has held the lock.
 */
#include "plugins/library/HostObject.h"

#include <map>
#include <mutex>

namespace mailer::plugins {

namespace {

constexpr char kMarker = 0; // Its address identifies this program.

std::mutex wrappersMutex; // Guards wrappers.
std::map<TKVXObject::Key, TKVXObject*> wrappers;

}

std::uint32_t TKVXObject::Release() {
    const std::uint32_t left = --count_;
    if (left != 0) return left;
    if (key_) {
        const std::lock_guard lock(wrappersMutex);
        // FindOrMake may have put a successor under this key already, and that entry must stay.
        if (const auto found = wrappers.find(*key_); found != wrappers.end() && found->second == this)
            wrappers.erase(found);
    }
    delete this;
    return 0;
}

std::intptr_t TKVXObject::GetHostMarker() { return reinterpret_cast<std::intptr_t>(&kMarker); }

TKVXObject* TKVXObject::Of(kvx::IUnknown* object) {
    void* found = nullptr;
    if (!object || object->QueryInterface(kvx::IKVXObject::kId, &found) != kvx::kOk || !found) return nullptr;
    // Takes over the reference that QueryInterface added, so the returned pointer carries none of
    // its own.
    Held<kvx::IKVXObject> identity;
    *identity.Put() = static_cast<kvx::IKVXObject*>(found);
    if (identity->GetHostMarker() != reinterpret_cast<std::intptr_t>(&kMarker)) return nullptr;
    return reinterpret_cast<TKVXObject*>(identity->GetHostObject());
}

Held<TKVXObject> TKVXObject::FindOrMake(const Key& key, const std::function<TKVXObject*()>& make) {
    const std::lock_guard lock(wrappersMutex);
    TKVXObject*& entry = wrappers[key];
    // An object whose count has reached 0 is about to be deleted by another thread.
    std::uint32_t count = entry ? entry->count_.load() : 0;
    // A failed exchange reloads `count`, so a drop to 0 ends the loop.
    while (count != 0 && !entry->count_.compare_exchange_weak(count, count + 1)) {
    }
    if (count == 0) {
        entry = make();
        entry->key_ = key;
        entry->count_ = 1;
    }
    // The count already includes this reference.
    Held<TKVXObject> held;
    *held.Put() = entry;
    return held;
}

}
