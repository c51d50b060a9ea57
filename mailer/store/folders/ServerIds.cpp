#include "store/folders/ServerIds.h"

#include <map>
#include <mutex>
#include <set>

namespace mailer {

namespace {

struct Registry {
    std::mutex mutex; // Guards the other members.
    std::map<std::uint32_t, MessageNumber> lastForeign;
    std::set<std::uint32_t> trash;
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
    return found == registry.lastForeign.end() || message > found->second;
}

void SetTrash(std::uint32_t folder, bool isTrash) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    if (isTrash)
        registry.trash.insert(folder);
    else
        registry.trash.erase(folder);
}

bool IsTrash(std::uint32_t folder) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    return registry.trash.contains(folder);
}

}
