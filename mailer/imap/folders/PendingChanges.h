#pragma once

#include <deque>

#include "core/StoredFiles.h"
#include "imap/session/Mailbox.h"

namespace mailer::imap {

// A change of flags or colour that is shown locally and has not been confirmed by the server.
struct PendingChange {
    std::uint32_t uidValidity = 0;
    unsigned set = 0, clear = 0; // ImapFlag bits.
    std::optional<std::int32_t> colour = {};
    std::vector<Uid> uids = {};    // Ascending.
    std::vector<Uid> replied = {}; // Those that meet the rules for replied messages afterwards.
    // The messages move to the server's Trash. Until then they are marked as deleted here alone, because some
    // servers would only take a marked message out of the folder.
    bool toTrash = false;
    // The messages have been moved out of the account. They leave the server once an earlier change has
    // marked them as deleted there.
    bool expunges = false;
    // The Trash before the messages were first copied there. Copies that have arrived since are theirs. Not
    // set before that, or if the server can move messages.
    std::optional<MailboxState> copiedSince = {};
};

// The pending changes of one folder in the order in which they were made. They are stored, so that they
// survive a lost connection and the end of the program. Not thread-safe.
class PendingChanges {
public:
    PendingChanges(StoredFiles& files, std::filesystem::path file);
    PendingChanges(const PendingChanges&) = delete;
    // Tries again to write the file if that has failed.
    ~PendingChanges();

    // For a folder whose files have moved.
    void SetFile(std::filesystem::path file) { file_ = std::move(file); }
    const std::deque<PendingChange>& All() const { return changes_; }
    // Both take effect even if the file cannot be written.
    Status Add(PendingChange change);
    Status RemoveFirst(std::size_t count = 1);
    // These messages stay where they are. Changes without messages may be left.
    Status Keep(std::span<const Uid> uids);
    // For the first change, which must be a move to the Trash.
    Status NoteCopying(const MailboxState& trash);
    // Returns the server's state of a message as it will be after the changes.
    FlagReply Overlay(FlagReply reply) const;

private:
    bool Decode(std::string_view bytes);
    Status Save();

    StoredFiles& files_;
    std::filesystem::path file_;
    Status loaded_;
    std::deque<PendingChange> changes_;
    bool isSaved_ = true;
};

}
