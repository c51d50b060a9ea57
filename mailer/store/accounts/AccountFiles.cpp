/*
 * Finds and deletes the files of an account by recognizing their names, so that foreign files in
 * the same directory survive. How far it goes depends on the Place: inside the data folder nearly
 * every directory counts as the account's, elsewhere only those with a typical name.
 * RemoveAccountFiles drives the rest: it clears the mail directories, then the account's own
 * files, and finally removes the home directory if nothing is left in it.
 */
#include "store/accounts/AccountFiles.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "store/accounts/OldSettings.h"
#include "store/accounts/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

// IsAccountFile compares beginnings, so a name here also covers files that add a suffix to it. An
// empty name would match every file. The old files have one name only and state it twice.
constexpr DataFile kAccountFiles[] = {DataFiles::AccountSettings,
                                      DataFiles::AccountVariables,
                                      DataFiles::AccountLists,
                                      DataFiles::AccountLog,
                                      DataFiles::AccountDeleteList,
                                      DataFiles::AccountRetrievedList,
                                      DataFiles::AccountFilters,
                                      DataFiles::AccountFolders,
                                      DataFiles::AccountFoldersBackup,
                                      DataFiles::AccountQuickTemplates,
                                      DataFiles::AccountProtocol,
                                      DataFiles::AccountKnownIds,
                                      DataFiles::AccountCard,
                                      DataFiles::AccountCertificates,
                                      DataFiles::AccountAssociations,
                                      DataFiles::AccountCapabilities,
                                      DataFiles::AccountHistories,
                                      DataFiles::AccountSendingJournal,
                                      kSendRequests,
                                      kUnsavedMessages,
                                      kKnownServerMessages,
                                      {kOldSettingsFile, kOldSettingsFile},
                                      {kOldTreeFile, kOldTreeFile},
                                      kOldRuleFile};

// These hold no mail folders. FindBaseDirectories skips them in the data folder, and
// RemoveAccountFiles deletes them there with all their contents.
constexpr std::string_view kOwnDirectories[] = {kAttachmentDirectory, "virtual"};

// is_directory follows links, hence the second test. It keeps the deletion from going through a
// link into a directory somewhere else.
bool IsRealDirectory(const fs::directory_entry& entry) {
    std::error_code ignored;
    return entry.is_directory(ignored) && !entry.is_symlink(ignored);
}

// Older programs made the directories of subfolders below that of their parent.
void AddDirectories(const fs::path& directory, std::vector<fs::path>& found) {
    for (const fs::directory_entry& entry : ListDirectory(directory))
        if (IsRealDirectory(entry)) AddDirectories(entry.path(), found);
    // Added after its subdirectories, so "a/b" comes before "a". RemoveBaseFiles removes only
    // empty directories, and the parent becomes empty only once its children are gone.
    found.push_back(directory);
}

}

// Returns a finished list, so callers may delete entries while they loop over it. A directory that
// is missing or can't be read gives an empty list, and an error midway ends the list there.
std::vector<fs::directory_entry> ListDirectory(const fs::path& directory) {
    std::vector<fs::directory_entry> entries;
    std::error_code failure;
    for (fs::directory_iterator entry(directory, failure), end; !failure && entry != end;
         entry.increment(failure))
        entries.push_back(*entry);
    return entries;
}

bool IsAccountFile(std::string_view name) {
    return std::ranges::any_of(kAccountFiles, [&](const DataFile& file) {
        return name.starts_with(file.plain) || name.starts_with(file.enciphered);
    });
}

bool IsBaseName(std::string_view name) {
    // "0012ABCD.01F" fits: eight characters, a dot and three more. Lowercase letters don't.
    return name.size() == 12 && name[8] == '.' &&
           std::ranges::all_of(name, [](char c) { return IsDigit(c) || (c >= 'A' && c <= 'F') || c == '.'; });
}

bool IsBaseFile(std::string_view name) {
    // The length is tested first, so substr stays within the name. "part0001.bin" has 4 + 4 + 4 =
    // 12 characters and fits, while "part12.bin" has 10 and doesn't.
    const bool isPart = name.size() == 12 && name.starts_with("part") && name.ends_with(".bin") &&
                        std::ranges::all_of(name.substr(4, 4), [](char c) { return IsDigit(c); });
    return isPart || name.starts_with("MESSAGES.");
}

void RemoveBaseFiles(const fs::path& directory) {
    std::error_code ignored;
    for (const fs::directory_entry& entry : ListDirectory(directory))
        if (const std::string name = entry.path().filename().string();
            IsBaseFile(name) || name == kLeftFolderFile)
            fs::remove(entry.path(), ignored);
    // A directory that still holds anything else stays, and so does a link. If is_empty fails, it
    // returns false and nothing is removed.
    if (!fs::is_symlink(directory, ignored) && fs::is_empty(directory, ignored))
        fs::remove(directory, ignored);
}

Place PlaceOf(const fs::path& dataFolder, const fs::path& home) {
    // The second test matters when both are the same directory. The data folder itself then counts
    // as Elsewhere, where the stricter rules for deleting apply.
    return LiesIn(dataFolder, home) && !LiesIn(home, dataFolder) ? Place::DataFolder : Place::Elsewhere;
}

std::vector<fs::path> FindBaseDirectories(const fs::path& home, Place place) {
    std::vector<fs::path> found;
    for (const fs::directory_entry& entry : ListDirectory(home)) {
        const std::string name = entry.path().filename().string();
        if (!IsRealDirectory(entry)) continue;
        // In the data folder, subdirectories are included at any depth. Elsewhere a directory may
        // be the user's own, so its name has to fit and its subdirectories are not searched.
        if (place == Place::DataFolder && std::ranges::count(kOwnDirectories, name) == 0)
            AddDirectories(entry.path(), found);
        else if (place == Place::Elsewhere && IsBaseName(name))
            found.push_back(entry.path());
    }
    return found;
}

Status RemoveAccountFiles(const fs::path& home, Place place) {
    // Done before home is listed, so that the emptied mail directories are already gone when it is
    // tested for being empty.
    for (const fs::path& directory : FindBaseDirectories(home, place)) RemoveBaseFiles(directory);
    const bool isOurs = place == Place::DataFolder;
    std::error_code failure;
    for (const fs::directory_entry& entry : ListDirectory(home)) {
        std::error_code one;
        const std::string name = entry.path().filename().string();
        // Links come this way too. If the name fits, the link is deleted and not what it points
        // to.
        if (!IsRealDirectory(entry)) {
            if (IsAccountFile(name) || (isOurs && entry.path().extension() == ".log"))
                fs::remove(entry.path(), one);
        } else if (isOurs && std::ranges::count(kOwnDirectories, name) > 0) {
            fs::remove_all(entry.path(), one);
        }
        // One failure doesn't stop the loop. The last one is kept for the message.
        if (one) failure = one;
    }
    std::error_code ignored;
    // A home that keeps foreign files is left in place, which is no error. Removing it
    // successfully also clears an earlier failure, as nothing is left then.
    if (fs::is_empty(home, ignored)) fs::remove(home, failure);
    if (failure) return Error(FormatText(NamedText::DirectoryNotDeleted, home.string(), failure.message()));
    return {};
}

}
