#include "backup/RestoreRequest.h"

#include <algorithm>

#include "backup/BackupThread.h"
#include "backup/ProgramData.h"
#include "core/Unicode.h"

namespace mailer::backup {

bool RestoreRequest::Includes(const Node& section) const {
    if (isSync && section.Is(Section::kPreferences)) return false;
    if (section.Is(Section::kAddress)) return options & Option::Books;
    if (section.Is(Section::kPreferences)) return options & Option::Preferences;
    for (const OwnSection& own : kOwnSections)
        if (section.Is(own.type)) return options & own.option;
    const unsigned needed = section.Is(Section::kAccount) ? Option::Accounts
                            : HoldsFolders(section)       ? Option::Folders
                                                          : 0u;
    return (options & needed) && ContainsName(accounts, section.Text(Key::Account));
}

bool RestoreRequest::IncludesFolder(const Node& section, const Node& folder) const {
    return !folders || folders->contains(FolderKey(section.Text(Key::Account), folder.Text(Key::Type)));
}

bool HoldsFolders(const Node& section) {
    return section.Is(Section::kFolders) || section.Is(Section::kSyncFolders2);
}

bool ContainsName(const std::vector<std::string>& names, const std::string& name) {
    return std::ranges::any_of(names,
                               [&](const std::string& each) { return FoldCase(each) == FoldCase(name); });
}

std::vector<std::pair<std::string, std::string>> ArchivedFolders(const std::vector<Archive>& archives) {
    std::vector<std::pair<std::string, std::string>> folders;
    for (const Archive& archive : archives)
        for (const Node& section : archive.Sections().nodes)
            if (HoldsFolders(section))
                for (const Node& folder : archive.Children(section).nodes) {
                    // What was moved during the backup is in a second node of its folder.
                    std::pair name(section.Text(Key::Account), folder.Text(Key::Type));
                    if (std::ranges::count(folders, name) == 0) folders.push_back(std::move(name));
                }
    return folders;
}

}
