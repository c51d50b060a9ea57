#pragma once

#include <filesystem>
#include <map>
#include <memory>

#include "core/StoredFiles.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

// What an account knows about the messages of its Outbox that are just leaving, kept in a file so that a
// program that was ended by force sends nothing twice. Each word is written at once and costs one small
// write; it survives the end of the program from then on, and that of the power after Sync().
class SendingJournal {
public:
    enum class State : std::uint32_t {
        Leaving = 1, // the server has all of the text, or will in a moment: nobody knows whether it takes it
        Taken = 2,   // it has; the message only waits to be filed
        Kept = 3,    // it has not
    };

    SendingJournal(StoredFiles& files, std::filesystem::path path) : files_(files), path_(std::move(path)) {}

    // Reads what an earlier run has left. A file that makes no sense is put aside.
    Status Open();
    const std::map<MessageNumber, State>& Left() const { return left_; }

    Status Note(MessageNumber number, State state);
    Status Sync() { return file_->Sync(); }
    // Every message stands where it belongs.
    Status Clear();

private:
    StoredFiles& files_;
    const std::filesystem::path path_;
    std::unique_ptr<ByteFile> file_;
    std::uint64_t end_ = 0;
    std::map<MessageNumber, State> left_;
};

}
