#include "msglist/model/LetterGroups.h"

#include <algorithm>
#include <map>

#include "core/Ascii.h"

namespace mailer {

namespace {

constexpr std::size_t kMostInMenu = 50;
constexpr std::string_view kOther = "Other";

std::string FirstWord(const TMailFolder& folder) {
    const std::string name = folder.GetName();
    return name.substr(0, name.find_first_of(" ,"));
}

std::vector<FolderGroup> Divide(const std::vector<TMailFolder*>& folders) {
    std::vector<FolderGroup> parts;
    for (std::size_t at = 0; at < folders.size();) {
        std::size_t size = std::min(kMostInMenu, folders.size() - at);
        if (folders.size() - at == kMostInMenu + 1) ++size; // no part for a single one
        FolderGroup part;
        part.folders.assign(folders.begin() + static_cast<std::ptrdiff_t>(at),
                            folders.begin() + static_cast<std::ptrdiff_t>(at + size));
        part.name = FirstWord(*part.folders.front()) + " - " + FirstWord(*part.folders.back());
        parts.push_back(std::move(part));
        at += size;
    }
    return parts;
}

}

std::vector<FolderGroup> GroupByLetters(const std::vector<TMailFolder*>& folders) {
    std::map<std::string, std::vector<TMailFolder*>> byLetter; // what is no letter under an empty key
    for (TMailFolder* folder : folders) {
        const std::string name = folder->GetName();
        const char letter = name.empty() ? '\0' : ToUpperAscii(name.front());
        byLetter[IsAsciiLetter(letter) ? std::string(1, letter) : std::string()].push_back(folder);
    }
    std::vector<FolderGroup> groups;
    for (auto& [letter, members] : byLetter) {
        SortByName(members);
        FolderGroup group{.name = letter.empty() ? std::string(kOther) : letter};
        if (members.size() <= kMostInMenu)
            group.folders = std::move(members);
        else
            group.parts = Divide(members);
        groups.push_back(std::move(group));
    }
    if (!groups.empty() && groups.front().name == kOther) std::ranges::rotate(groups, groups.begin() + 1);
    return groups;
}

}
