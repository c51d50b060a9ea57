/*
 * Keeps two maps in memory, keyed by folder number and guarded by one mutex, so that code with
 * only a number can ask about a folder. The setters erase an entry whose value is the default. A
 * folder that was not noted therefore answers like one without foreign messages that lies outside
 * the Trash.
 */
#include "store/folders/ServerIds.h"

#include <map>
#include <mutex>

namespace mailer {

namespace {

struct Registry {
    std::mutex mutex; // Guards the other members.
    std::map<std::uint32_t, MessageNumber> lastForeign;
    std::map<std::uint32_t, TrashPlace> trash; // The folders outside are left out.
};

Registry& TheRegistry() {
    static Registry registry;
    return registry;
}

}

void SetLastForeignServerId(std::uint32_t folder, MessageNumber last) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    if (last > 0)
        registry.lastForeign[folder] = last;
    else
        registry.lastForeign.erase(folder);
}

bool OwnsServerId(std::uint32_t folder, MessageNumber message) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    const auto found = registry.lastForeign.find(folder);
    // With a limit of 40, message 40 is foreign and message 41 is the folder's own.
    return found == registry.lastForeign.end() || message > found->second;
}

void SetTrash(std::uint32_t folder, TrashPlace place) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    if (place != TrashPlace::Outside)
        registry.trash[folder] = place;
    else
        registry.trash.erase(folder);
}

bool IsTrash(std::uint32_t folder) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    const auto found = registry.trash.find(folder);
    return found != registry.trash.end() && found->second == TrashPlace::Trash;
}

bool IsInTrash(std::uint32_t folder) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    // Both Trash and Below are stored, so finding an entry is enough here, while IsTrash must also
    // look at its value.
    return registry.trash.contains(folder);
}

}
