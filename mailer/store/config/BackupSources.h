#pragma once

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
    // Set for `restore`: the accounts that have other names here than in the archive, as changes of paths
    // like those of MailStore::WatchPaths. They must be made one after another.
    std::vector<std::pair<std::string, std::string>> renamed = {};
};

// An import's directory in the data folder. What is left of it is removed at the next start.
inline constexpr std::string_view kImportWorkFolder = "import.work";

// Program-wide data that a feature adds to the "global options" of a backup. Every function is optional and
// is called on the main thread, unless it says otherwise.
struct BackupSource {
    // Returns the present data. An entry replaces the file of that name that the backup would read itself.
    std::function<Result<std::vector<BackupEntry>>()> save = {};
    // Returns whether `restore` handles the entry. Enciphered extensions (".EFG") arrive in their plain form.
    std::function<bool(std::string_view name)> accepts = {};
    // Set this only if the data can do no harm, whoever has made them: they start, send, delete and trust
    // nothing. Without it, they are only restored from the user's own backup.
    bool acceptsFromAnybody = false;
    // Stores the data and applies it to the running program. The name has passed CleanFileName; the bytes are
    // untrusted. After an error the present data must be unchanged.
    std::function<Status(const BackupEntry&)> restore = {};
    // The same two for data that takes long. They are called on the thread of the backup or restore. Secrets
    // may only be returned for an archive with a password.
    std::function<Result<std::vector<BackupEntry>>(bool hasPassword, std::stop_token stop)> saveSlowly = {};
    std::function<Status(const BackupEntry&)> restoreSlowly = {};
    // Called after the files of an account, such as its certificates, have been replaced.
    std::function<void(TUser&)> accountRestored = {};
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
