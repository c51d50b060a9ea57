/*
 * Keeps the spelling of each registered name under its hash, and makes up names.
 */
#include "ui/definitions/Identifiers.h"

namespace mailer {

NameId TIdentCache::RegisterName(std::string_view name) {
    const NameId id = KeywordHash(name);
    names_.try_emplace(id, name);
    return id;
}

std::string TIdentCache::NameOf(NameId id) const {
    const auto found = names_.find(id);
    return found == names_.end() ? "<unknown>" : found->second;
}

NameId TIdentCache::NewUserName() {
    for (int number = 1;; ++number) {
        const std::string name = "UserDefined" + std::to_string(number);
        // RegisterName would keep the old spelling on a clash, so the hash must be unknown first.
        if (!Knows(KeywordHash(name))) return RegisterName(name);
    }
}

}
