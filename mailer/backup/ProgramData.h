#pragma once

#include "backup/archive/Archive.h"
#include "store/config/BackupSources.h"
#include "store/folders/MailStore.h"

namespace mailer {
class TConfigDB;
class TTagManager;
class Workplace;
struct Screen;
namespace addrbook {
class TMailHistory;
}
}

// The program-wide settings in an archive.
namespace mailer::backup {

// The entries that have a section of their own. All others belong to the preferences.
struct OwnSection {
    std::string_view type, entry;
    unsigned option;
};
extern const OwnSection kOwnSections[3];

// The entry with the settings of the program and the places of its windows.
inline constexpr std::string_view kAllSettings = "ALLPREFS";

// Returns the sources for the settings, the configuration, the colour groups and the address history. They
// may be used only by a job, whose work folder they need.
std::vector<BackupSource> StandardSources(MailStore& store, Workplace& workplace, TConfigDB& config,
                                          TTagManager& tags, addrbook::TMailHistory& history,
                                          const Screen& screen);

// Returns the files of the data folder that belong to the preferences, with the names of their entries.
std::vector<std::pair<std::string, std::filesystem::path>> FindPreferenceFiles(const StoreContext& context);
// Reads one of them, whether it is enciphered or not.
Result<std::string> ReadPreferenceFile(StoredFiles& files, const std::filesystem::path& file);

// Returns the name with an enciphered extension replaced by the plain one.
std::string PlainEntryName(std::string_view name);

// Returns true for an OpenPGP key ring of older versions, which is restored as a file for the user to import.
bool IsOldKeyRing(std::string_view name);

// Restores an entry that no source accepts. Returns true if it takes effect only at the next start.
Result<bool> RestorePreferenceFile(const StoreContext& context, const BackupEntry& entry);

}
