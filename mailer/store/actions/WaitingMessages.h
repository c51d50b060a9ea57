#pragma once

#include <filesystem>
#include <mutex>
#include <span>
#include <vector>

#include "store/folders/FolderHandle.h"

namespace mailer {

// Messages with work that the end of the program has cut off, such as rules yet to run. They are stored, and
// the next start goes on with them. Safe from any thread.
class WaitingMessages {
public:
    struct Entry {
        std::filesystem::path baseFile; // Of the folder; see MailActions::FindByBase.
        MessageNumber number = 0;
        std::uint32_t work = 0; // What has to be done. Its meaning belongs to the owner.
    };

    WaitingMessages(StoredFiles& files, std::filesystem::path file) : files_(files), file_(std::move(file)) {}

    void Add(const FolderHandle& folder, std::span<const MessageNumber> numbers, std::uint32_t work);
    // Writes what was added. Later additions are written at once.
    void Save();
    // Returns what an earlier run has stored, and forgets it, so that a crash cannot repeat the work.
    std::vector<Entry> Take();

private:
    void Write();

    StoredFiles& files_;
    const std::filesystem::path file_;
    std::mutex mutex_; // Guards the next two.
    std::vector<Entry> entries_;
    bool writesAtOnce_ = false;
};

}
