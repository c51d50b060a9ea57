#pragma once

#include "imap/folders/MirrorTask.h"

// The tasks that add messages to a mailbox. COPY and APPEND are not safe to repeat. If the connection breaks
// before the server's answer, the tasks look for the copies among the target's new messages before they go
// on.
namespace mailer::imap {

// What became of one message. Valid once its task has ended.
struct Transfer {
    enum class Stage { Waiting, Sent, Confirmed, Failed };

    // By these, a copy is recognised.
    std::string messageId;
    std::uint64_t size = 0;
    std::chrono::sys_seconds received{};
    // A server's own copy of a sent message does not name them.
    bool hasBlindRecipients = false;

    Stage stage = Stage::Waiting;
    std::string problem = {};  // For Stage::Failed.
    Uid newUid = 0;            // 0 if the server did not tell.
    bool isNamedAsNew = false; // An upload that the server has confirmed as a new message.
    MessageNumber copy = 0;    // In the target's base; 0 if it appears only with the next listing.
};

// The target mailbox of a task, and where its new messages begin.
class TransferTarget {
public:
    TransferTarget(ImapAccount& account, Mirror mirror) : account_(account), mirror_(std::move(mirror)) {}

    // Replaces what Prepare would have found out.
    void SetStateBefore(const MailboxState& state) { before_ = state; }
    const MailboxState& GetStateBefore() const { return before_; }
    // While the connection was lost, or since an earlier run, the user may have deleted a copy, and the
    // original must not follow it.
    void IgnoreDeletedCopies() { ignoresDeleted_ = true; }

    const Mirror& GetMirror() const { return mirror_; }
    // Call it before each command. Creates a missing standard folder. The target may be selected afterwards.
    Status Prepare(TImapThread& connection);
    // Returns whether the UIDVALIDITY in a response code is that of the local copy.
    bool IsValidity(std::string_view text) const;
    // Returns whether the UIDs in a response code can be those of new messages. A server that names older
    // ones would have them treated as what was just stored.
    bool AreNew(std::span<const Uid> uids) const;
    // Returns the new UIDs in the answer to a COPY or MOVE of `count` messages, by the old ones. Empty if
    // there are none, or if they cannot be right.
    std::map<Uid, Uid> ReadCopyUid(const Reply& reply, std::size_t count) const;
    // Selects the mailbox and confirms the transfers whose copies have arrived since Prepare, or are among
    // the older messages that the server has named.
    Status FindCopies(TImapThread& connection, std::span<Transfer* const> transfers,
                      std::span<const Uid> named = {});
    // Call it if rules move the messages. Another computer of the user may apply the same rules.
    void ExpectTwins() { expectsTwins_ = true; }
    struct Twin {
        Uid earlier = 0;
        Transfer* later = nullptr; // With the copy that the task has made.
    };
    // Which messages can be copies by another computer.
    enum class Since {
        Listed,   // Those that the last listing did not show.
        Prepared, // Those that have appeared since Prepare.
    };
    // Call it after each command. Returns the messages that came first and are the same as those just stored.
    Result<std::vector<Twin>> FindTwins(TImapThread& connection, std::span<Transfer* const> transfers,
                                        Since since);
    // The earlier messages take the place of the later ones, which are marked as deleted.
    Status DropTwins(TImapThread& connection, std::span<const Twin> twins);
    // Returns false if the account is being stopped.
    bool Pause(std::chrono::seconds time) const;
    void QueueCounterUpdate();

private:
    ImapAccount& account_;
    const Mirror mirror_;
    MailboxState before_;
    Uid listedBelow_ = 0; // What the local copy knew before the command.
    bool ignoresDeleted_ = false;
    bool expectsTwins_ = false;
};

// Copies or moves messages between two folders of one account.
class TImapCopyRemoteToRemoteSameAccountTask final : public TImapSelectFolderTask {
public:
    TImapCopyRemoteToRemoteSameAccountTask(ImapAccount& account, Mirror source, Mirror target,
                                           std::vector<MessageNumber> numbers,
                                           std::vector<Transfer> transfers);

    // Makes the task copy nothing, but confirm the copies that an earlier run has made since `before`.
    void OnlyFindCopies(const MailboxState& before);
    // Call it unless the originals themselves may be marked as deleted.
    void IgnoreDeletedCopies() { target_.IgnoreDeletedCopies(); }
    void ExpectTwins() { target_.ExpectTwins(); }
    // Makes the task move the messages if the server can do that. `onMoved` is called on the connection's
    // thread, before originals disappear here; the number of a copy that is not yet listed is 0. The caller
    // must still delete the originals that are left.
    using MoveHandler =
        std::function<void(std::span<const MessageNumber> originals, std::span<const MessageNumber> copies)>;
    void Move(MoveHandler onMoved) { onMoved_ = std::move(onMoved); }
    // In the order of the numbers.
    const std::vector<Transfer>& Transfers() const { return transfers_; }

private:
    Status OnFolderSelected(TImapThread& connection) override;
    void OnEnded(const Status&) override;
    Status Copy(TImapThread& connection);
    // Returns the copies that the server has named; see ReadCopyUid.
    std::map<Uid, Uid> TakeCopyUid(const Reply& reply, const std::map<Uid, Transfer*>& sent);
    Status DropTwins(TImapThread& connection, const std::map<Uid, Transfer*>& sent, bool wereMoved);
    Status ExpungeCopied(TImapThread& connection, const std::map<Uid, Transfer*>& sent,
                         const std::map<Uid, Uid>& copies);
    Status RemoveMoved(TImapThread& connection, const std::map<Uid, Transfer*>& sent,
                       const std::vector<Uid>& expunged);
    Status FileCopies();

    ImapAccount& account_;
    const Mirror source_;
    TransferTarget target_;
    const std::vector<MessageNumber> numbers_;
    std::vector<Transfer> transfers_;
    MoveHandler onMoved_;
    bool isMoveRefused_ = false; // Copying may still be allowed.
    bool onlyFinds_ = false;
};

// Uploads messages with APPEND and files the same bytes in the local copy.
class TImapStoreTask final : public TImapCmdTask {
public:
    // `askUser` allows or refuses to upload decrypted mail and drafts that are to be encrypted, which
    // everybody who can read the server's files could then read. If it is empty, such messages fail. What the
    // user has refused fails without a reason.
    TImapStoreTask(Traits traits, ImapAccount& account, Mirror target, std::vector<NewMessage> messages,
                   const std::function<bool(const std::string& question)>& askUser);

    Status Run(TImapThread& connection) override;
    // Returns whether an earlier task may have uploaded some of the messages.
    bool MayBeRepeated() const;
    // Makes the task upload only what an earlier one has not uploaded since `before`.
    void FindCopiesFirst(const MailboxState& before);
    // Makes the task upload nothing, but confirm the copies that an earlier run has uploaded since `before`.
    void OnlyFindCopies(const MailboxState& before);
    // Call it if the originals are on a server, where the user sees them beside their copies.
    void IgnoreDeletedCopies() { target_.IgnoreDeletedCopies(); }
    void ExpectTwins() { target_.ExpectTwins(); }
    // Call it if the user moves the messages. `isNamedAsNew` is then true only if the server has this text,
    // and a message of which it has kept only a part fails.
    void CompareWithOriginals() { comparesWithOriginals_ = true; }
    // In the order of the messages.
    const std::vector<Transfer>& Transfers() const { return transfers_; }

private:
    void OnEnded(const Status&) override;
    Status Append(TImapThread& connection, std::span<const std::size_t> batch);
    Status FileUploads(TImapThread& connection);

    ImapAccount& account_;
    TransferTarget target_;
    std::vector<NewMessage> messages_;
    std::vector<Transfer> transfers_;
    bool onlyFinds_ = false, comparesWithOriginals_ = false;
};

}
