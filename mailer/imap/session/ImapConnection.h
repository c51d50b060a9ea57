#pragma once

#include "imap/protocol/Client.h"
#include "imap/session/Mailbox.h"
#include "imap/session/SequenceMap.h"
#include "store/folders/SpecialUse.h"

namespace mailer::imap {

// One connection of a session, with its selected mailbox. It passes the flag changes and expunges that the
// server reports to that mailbox, whichever command is running. Used by its own thread only.
class TImapThread {
public:
    using MessageHandler = std::function<Status(TImapMessage&)>;

    explicit TImapThread(Client::Options options);

    Client& GetClient() { return client_; }
    bool IsBroken() const { return client_.Failure().has_value(); }

    Result<Reply> Execute(const TImapRfcCommand& command, const Client::Handler& handler = {});
    // The same, but what the server reports is passed to the mailbox only with the next command.
    Result<Reply> ExecuteUnapplied(const TImapRfcCommand& command, const Client::Handler& handler) {
        return client_.Execute(command, handler);
    }
    // Returns the reported expunges that were not passed on, which they then never are.
    std::vector<Uid> TakeExpunged() { return std::exchange(expunged_, {}); }
    // Sends UID FETCH, in several commands if the set is long and in none if it is empty. After an error from
    // `handler`, or a section that could not be saved, the remaining messages are skipped.
    Status Fetch(std::vector<Uid> uids, std::string_view items, const MessageHandler& handler = {},
                 const SectionTarget& sections = {});
    // Sends UID STORE in the same way. `change` is the mode and the list: "+FLAGS (\Seen)".
    Status Store(std::vector<Uid> uids, std::string_view change, const MessageHandler& handler = {});
    // Returns whether the last of these commands was refused because the server limits how much is asked of
    // it.
    bool WasThrottled() const { return wasThrottled_; }
    // Returns whether the server refused the last of these commands. An error may also come from storing.
    bool WasRefused() const { return wasRefused_; }
    // Expunges these messages and no others. Returns false if a server without UIDPLUS has kept them because
    // others are marked as deleted, too.
    Result<bool> Expunge(std::vector<Uid> uids);
    // Returns the matching UIDs in ascending order.
    Result<std::vector<Uid>> Search(std::string_view criteria);
    // Returns all UIDs of the selected mailbox in ascending order, and only if the list is certainly
    // complete.
    Result<std::vector<Uid>> ListUids();

    // Does nothing if the mailbox is already selected.
    Status Select(const std::shared_ptr<Mailbox>& mailbox);
    // Leaves the selected mailbox without expunging anything.
    Status Unselect();
    const std::shared_ptr<Mailbox>& Selected() const { return selected_; }
    // The name in the last SELECT. The folder may have got another one since.
    const std::string& SelectedName() const { return selectedName_; }
    std::uint32_t MessageCount() const { return sequence_.Count(); }
    // The lowest UID that a new message can get, as far as this connection knows.
    Uid UidNext() const { return state_.uidNext; }
    // The ImapFlag bits whose changes the selected mailbox keeps. Servers accept and ignore the others.
    unsigned PermanentFlags() const { return permanentFlags_; }
    // See MailboxState::modSeq. As it was when the mailbox was selected.
    std::uint64_t ModSeq() const { return state_.modSeq; }
    // A server reports only those changes of flags that are made while the mailbox is selected. Returns
    // whether there may be earlier ones that no listing has found yet. The second one notes that a listing
    // has done so, or is about to.
    bool MayHaveOtherFlags() const { return selected_ && mayHaveOtherFlags_; }
    void NoteFlagsListed() { mayHaveOtherFlags_ = false; }
    // Returns whether the selected mailbox keeps keywords, and with them colours.
    bool KeepsKeywords() const { return keepsKeywords_; }

    // Asks for changes of the selected mailbox. It is also out of step if its last listing has failed.
    Status Poll();
    // Compares what the server has reported of the selected mailbox with the local copy. It stays out of step
    // until a listing has been carried out, and not only requested.
    Status Compare();
    // Passes on what the server has reported since the last command.
    Status ApplyChanges();
    // Returns whether the server has reported something that only a new listing can place. The second one
    // resets that.
    bool IsOutOfStep() const { return isOutOfStep_; }
    bool TakeOutOfStep() { return std::exchange(isOutOfStep_, false); }

private:
    Status Observe(const Response& response);
    Result<Reply> SendSelect(const std::string& rawName);
    void ForgetSelection();
    // Returns whether the local copy still mirrors the mailbox that is selected. If another connection has
    // found that replaced, its UIDs mean other messages now.
    bool IsSelectionValid() const;
    Status CompareWith(Mailbox& mailbox);
    Status ForEachSet(std::string_view verb, std::vector<Uid> uids, std::string_view arguments,
                      const MessageHandler& handler, const SectionTarget& sections);

    Client client_;
    std::shared_ptr<Mailbox> selected_;
    std::string selectedName_;
    std::uint32_t selectedGeneration_ = 0; // See Mailbox::Generation.
    MailboxState state_;
    unsigned permanentFlags_ = ~0u;
    bool keepsKeywords_ = true;
    bool mayHaveOtherFlags_ = false;
    SequenceMap sequence_;
    std::uint64_t countChanges_ = 0;
    std::vector<FlagReply> flagReplies_;
    std::vector<Uid> expunged_;
    const MessageHandler* onMessage_ = nullptr;
    Status handled_; // The first error of `onMessage_`.
    bool wasThrottled_ = false, wasRefused_ = false;
    bool isOutOfStep_ = false;
};

// One line of a LIST or LSUB response.
struct ListedFolder {
    explicit ListedFolder(const Response& response);

    std::string rawName;
    std::string delimiter; // Empty if the server has no hierarchy.
    bool isSelectable = true;
    SpecialUse use = SpecialUse::None;
};

// Sends "LIST" or "LSUB". A refusal is an error, so a result is always complete. `selection` are the options
// of an extended LIST, in parentheses. `onCount` is called for each folder with the number of folders so far.
Result<std::vector<ListedFolder>> ListFolders(TImapThread& connection, std::string_view verb,
                                              std::string_view rawReference, std::string_view rawPattern,
                                              std::string_view selection = {},
                                              const std::function<void(std::size_t)>& onCount = {});
// Compares names exactly, except that a leading INBOX may have any case.
bool IsSameMailbox(std::string_view rawName, std::string_view otherRawName);

}
