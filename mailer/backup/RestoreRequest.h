#pragma once

#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "backup/Job.h"
#include "backup/archive/Archive.h"

namespace mailer::backup {

// What a restore takes from which archives.
struct RestoreRequest {
    std::vector<Archive> archives; // They are restored from the oldest to the newest, strangers' last.
    unsigned options = Option::All;
    // The names in the archives of the accounts to restore. Those that do not exist are created.
    std::vector<std::string> accounts = {};
    std::optional<std::set<std::string>> folders = {}; // by FolderKey; all if it is not set
    bool isSync = false; // Only what is missing is added, and no message's flags change.
    bool isOwn = false;  // It is known that the archives are the user's, so nothing is asked about that.

    // Return whether a section, or a folder in one that is included, is to be restored.
    bool Includes(const Node& section) const;
    bool IncludesFolder(const Node& section, const Node& folder) const;
};

// Returns whether the children of a section are folders. Otherwise, they are files.
bool HoldsFolders(const Node& section);

// Returns whether the name of an account is in the list, without regard to case.
bool ContainsName(const std::vector<std::string>& names, const std::string& name);

// Returns the account name and the path of every folder in the archives.
std::vector<std::pair<std::string, std::string>> ArchivedFolders(const std::vector<Archive>& archives);

}
