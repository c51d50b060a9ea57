#pragma once

#include <functional>

#include "backup/BackupThread.h"
#include "organizer/TimeAction.h"

namespace mailer {
struct Services;
}

namespace mailer::backup {

struct FolderSet;

// The options of an automatic backup. Lists have one entry per line, or are kAllItems.
namespace ActionProperty {
inline constexpr std::string_view kAllItems = "all";
inline constexpr Property<bool> Accounts{10, "AccountProp", true};
inline constexpr Property<bool> Folders{11, "FoldwMess", true};
inline constexpr Property<bool> Books{12, "AddrBooks", true};
inline constexpr Property<std::string> OldBookNames{13, "AddrBooksName", kAllItems};
inline constexpr Property<std::string> BookIds{25, "AddrBookIDs"};
inline constexpr Property<bool> GlobalOptions{14, "GlobOptions", true};
inline constexpr Property<bool> Attachments{15, "Attach", true};   // not used
inline constexpr Property<bool> AttachmentBodies{16, "ExtAttach"}; // not used
inline constexpr Property<bool> IsStandard{17, "StandartBackup", true};
inline constexpr Property<std::string> File{18, "FileName"}; // may hold path and template macros
inline constexpr Property<std::string> BaseFile{19, "FileNameUpdate"};
inline constexpr Property<std::string> Comment{20, "Comment"};
inline constexpr Property<bool> TimeInComment{21, "TimeToComment", true};
inline constexpr Property<std::string> AccountNames{22, "Accounts",
                                                    kAllItems}; // The root user has an empty name.
inline constexpr Property<bool> WithPassword{23, "WithPassword"};
inline constexpr Property<std::string> Password{24, "Password"}; // sealed
inline constexpr Property<std::string> FolderIds{27, "SpecificFolders"};
inline constexpr Property<bool> Subfolders{28, "SpecificSubfolders"};
inline constexpr Property<std::string> FolderSetName{29, "FolderSet"};
inline constexpr Property<bool> KeepToFolderSet{30, "KeepToFolderSet"};
inline constexpr Property<bool> SomeFolders{26, "SpecificFoldersOnly"};
}

class TBackupAction final : public organizer::TTimeAction {
public:
    // Carries out a backup with these options and waits for its end.
    using Runner = std::function<Status(const TDataContainer& options, std::stop_token stop)>;
    explicit TBackupAction(Runner runner = {});

    organizer::ActionKind GetKind() const override { return organizer::ActionKind::Backup; }
    TextId GetCaption() const override;
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override;
    bool FollowPath(std::string_view oldPath, std::string_view newPath) override;
    Status Execute(organizer::ActionRun& run) override { return runner_(*this, run.stop); }

private:
    Runner runner_;
};

// The functions below are for the main thread.

// Return whether the options include the account or the book.
bool IncludesAccount(const TDataContainer& options, const TUser& account);
bool IncludesBook(const TDataContainer& options, const addrbook::TAddressBook& book);
// Returns the chosen folders. If the options follow a stored set, these are its present ones.
FolderSet GetFolderSet(Services& services, const TDataContainer& options);
// An older version may have stored the password in the clear.
Result<std::string> OpenPassword(const TDataContainer& options, const crypto::SecretBox& box);

// Template macros in the file's name must have been expanded.
Result<BackupRequest> MakeRequest(Services& services, const TDataContainer& options);

// The program's own automatic backup, which the configuration holds.
struct AutoBackupSettings {
    bool enabled = false;
    std::int32_t days = 0;
    std::chrono::seconds timeOfDay{};
    TDataContainer options; // by ActionProperty
    bool hasEvent = false;  // Set by Load if the backup has ever been scheduled.

    static AutoBackupSettings Load(Services& services);
    // Also brings the scheduled event "Automatic backup" into line.
    Status Store(Services& services) const;
    // Brings the stored account names into line after an account was renamed; see TTimeAction::FollowPath.
    static Status FollowPath(Services& services, std::string_view oldPath, std::string_view newPath);
    // Whether the archive's password cannot be opened, as after a restore on another system.
    bool LacksPassword(const crypto::SecretBox& box) const;
};

}
