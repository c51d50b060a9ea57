#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"

namespace mailer {

class TUser;

// One file of a backup archive. The bytes are plain, not enciphered with the master key.
struct BackupEntry {
    std::string name;
    std::string bytes;
    // Set by `save` in place of the bytes if the data cannot be read. The backup then finishes with errors.
    std::string problem = {};
};

// An import's directory in the data folder. What is left of it is removed at the next start.
inline constexpr std::string_view kImportWorkFolder = "import.work";

// The account that a restored file belongs to.
struct RestoredAccount {
    std::string name; // empty for a file of the data folder
    // The accounts, here and in the archives, that keep their mail on this computer or surely belong to the
    // user.
    std::vector<std::string> ownAccounts;
    // The e-mail addresses of those accounts that surely belong to the user.
    std::vector<std::string> ownAddresses;
    // Whether there was no account here before the restore, and so no mail to protect.
    bool isNewComputer = false;

    // Returns whether a stored path names a folder of any further account. It may be on a server of somebody
    // who could read there what rules and deletions put into it.
    bool IsOnOtherServer(std::string_view folderPath) const;
};

// Keeps settings in a restored file from acting outside the program before the user has agreed, because the
// archive may come from outside.
struct RestoreGuard {
    std::string_view entry; // the plain name of the file, in the data folder or in an account's
    // Gets the content as a data file. It switches off whatever there starts a program, loads a library or
    // writes to other files or accounts, unless the same is set up here already, and returns a line about
    // each for the user. If that cannot be switched off alone, it deletes the file.
    std::function<std::vector<std::string>(const std::filesystem::path& file, const RestoredAccount& account)>
        switchOff;
};

// Program-wide data that a feature adds to the "global options" of a backup. Every function is optional and
// is called on the main thread, unless it says otherwise.
struct BackupSource {
    // Returns the present data. An entry replaces the file of that name that the backup would read itself.
    std::function<Result<std::vector<BackupEntry>>()> save = {};
    // Returns whether `restore` handles the entry. Enciphered extensions (".EFG") arrive in their plain form.
    std::function<bool(std::string_view name)> accepts = {};
    // Stores the data and applies it to the running program. The name has passed CleanFileName; the bytes are
    // untrusted. After an error the present data must be unchanged.
    std::function<Status(const BackupEntry&)> restore = {};
    // The same two for data that takes long. They are called on the thread of the backup or restore. Secrets
    // may only be returned for an archive with a password.
    std::function<Result<std::vector<BackupEntry>>(bool hasPassword, std::stop_token stop)> saveSlowly = {};
    std::function<Status(const BackupEntry&)> restoreSlowly = {};
    // Called after the files of an account, such as its certificates, have been replaced.
    std::function<void(TUser&)> accountRestored = {};
    std::vector<RestoreGuard> guards = {};
};

// Get it from Services::interfaces; it exists before any other feature starts. Main thread only.
class BackupSources {
public:
    // The source takes part for as long as the returned object lives.
    [[nodiscard]] std::shared_ptr<void> Add(BackupSource source) {
        auto entry = std::make_shared<BackupSource>(std::move(source));
        sources_.push_back(entry);
        return entry;
    }

    std::vector<BackupSource> All() const {
        std::vector<BackupSource> all;
        for (const auto& entry : sources_)
            if (const auto source = entry.lock()) all.push_back(*source);
        return all;
    }

private:
    std::vector<std::weak_ptr<BackupSource>> sources_;
};

}
