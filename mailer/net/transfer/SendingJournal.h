#pragma once

#include <filesystem>
#include <map>
#include <memory>

#include "core/StoredFiles.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

// A file that records which queued messages are being sent, so that none is sent twice after a crash. Each
// entry is one small write. It survives a crash of the program at once, and a power cut after Sync().
class SendingJournal {
public:
    enum class State : std::uint32_t {
        Leaving = 1,   // The final dot is being sent, and the server may or may not accept the message.
        Taken = 2,     // The server has accepted it, and it only needs to be filed.
        Kept = 3,      // The attempt is over, and the Outbox shows its outcome.
        Requested = 4, // See SendRequests.
    };

    SendingJournal(StoredFiles& files, std::filesystem::path path) : files_(files), path_(std::move(path)) {}

    // Reads the entries of an earlier run. A damaged file is moved aside.
    Status Open();
    const std::map<MessageNumber, State>& Left() const { return left_; }

    Status Note(MessageNumber number, State state);
    Status Sync() { return file_->Sync(); }
    // Empties the file. Call it once every message has been filed or parked.
    Status Clear();

private:
    StoredFiles& files_;
    const std::filesystem::path path_;
    std::unique_ptr<ByteFile> file_;
    std::uint64_t end_ = 0;
    std::map<MessageNumber, State> left_;
};

}
