#pragma once

#include <mutex>

#include "imap/folders/ImapFolder.h"
#include "imap/folders/KnownMessages.h"
#include "imap/folders/PendingChanges.h"
#include "imap/folders/UnreadableMessages.h"
#include "store/actions/ActionResult.h"

namespace mailer::imap {

namespace ImapProperty {
// "UID:time" for each of TImapFolderWatcher::State::drops.
inline constexpr Property<std::string> Drops{1458, "Drops"};
// See TImapFolderWatcher::State.
inline constexpr Property<bool> KeepsUidNext{1460, "KeepsUidNext"};
}

// Convert between MessageFlag and ImapFlag bits. Bits without a counterpart are dropped.
unsigned MsgFlagsToImapFlags(std::uint32_t flags);
std::uint32_t ImapFlagsToMsgFlags(unsigned flags);

// The local copy of one mailbox: it ties the server's UIDs to the folder's message base.
//
// A message that leaves the server keeps its record, marked as gone, until the base is compacted. When the
// mailbox is replaced, all records are marked so. A message number therefore never leads to another message's
// UID.
//
// Settings and state may be used from any thread. The other functions read or write the base and are not for
// the main thread.
class TImapFolderWatcher final : public Mailbox {
public:
    // Copied from the folder on the main thread.
    struct Settings {
        std::string rawName;
        DownloadOptions download;
        bool isStandard = false; // The account needs it, so it is created on the server if it is missing.
        SpecialUse use = SpecialUse::None;
    };
    // Stored in the folder's properties.
    struct State {
        Presence presence = Presence::Selectable;
        std::uint32_t uidValidity = 0;
        Uid uidNext = 0; // At the last complete listing; 0 before that.
        Uid lastFiltered = 0;
        // What the server had received by then is no new mail, although the messages have new UIDs. 0 means
        // that the folder has never been listed.
        std::uint32_t filteredUntil = 0;
        std::string server; // GetServerAndUserKey; empty if it was never noted.
        // When the local copies were dropped, with the highest UID at that time, in ascending order. A
        // purge needs to know since when the messages have been in the folder.
        std::vector<std::pair<Uid, std::uint32_t>> drops;
        std::uint32_t lastSeen = 0; // See ImapProperty::LastSeen.
        // This mailbox has kept its UIDNEXT when the latest message went. Some servers lower it then.
        bool keepsUidNext = false;

        bool operator==(const State&) const = default;
    };
    struct Entry {
        Uid uid;
        MessageNumber number;
        std::uint32_t flags;
        std::uint32_t received; // by the server's clock
    };

    // A message with notes or unsent changes that another program has deleted or moved away. `unsent` are the
    // changes of its flags and colour that the server has not got.
    struct GoneMessage {
        Ref<TMailMessage> message;
        MessageValues unsent;
    };

    // `stateChanged` is called on the thread that changed the state.
    TImapFolderWatcher(StoredFiles& files, Ref<FolderHandle> folder, State state,
                       std::function<void()> stateChanged);

    // Set these before the first use. Called on the connection's thread.
    std::function<void(const std::vector<GoneMessage>&)> onGone;
    // Called when the mailbox has been selected, before anything uses the local copy. If it fails, the
    // mailbox is not selected, and a missing folder stays missing.
    std::function<Status(TImapThread&, TImapFolderWatcher&, std::uint32_t uidValidity)> onSelecting;

    // ---- The folder: its settings, and the state that it stores
    const Ref<FolderHandle>& Folder() const { return folder_; }
    Settings GetSettings() const;
    void SetSettings(Settings settings);
    State GetState() const;

    // ---- Mailbox: what connections ask for and report
    std::string RawName() const override { return GetSettings().rawName; }
    std::string DisplayName() const override { return folder_->DisplayName(); }
    std::uint32_t UidValidity() const override { return GetState().uidValidity; }
    bool IsMissing() const override { return GetState().presence == Presence::Missing; }
    std::uint32_t Generation() const override;
    Status OnSelecting(TImapThread& connection, std::uint32_t uidValidity) override;
    Result<bool> OnSelected(const MailboxState& state) override;
    bool HasFlagsOf(std::uint64_t modSeq) const override;
    // A mailbox that cannot be selected any more holds no messages, so the local copies are given up.
    void OnPresence(Presence presence) override;
    Status OnChanged(std::span<const FlagReply> flags, std::span<const Uid> expunged) override;

    // ---- Presence: whether the server has a mailbox of this name
    // Notes what a folder listing reports. Main thread.
    void SetPresence(Presence presence);
    // Call this when the server has just shown that it has the mailbox.
    void NoteSeen(std::chrono::sys_seconds now);
    // Call this if the server lists a missing folder again. Until it is selected, it counts as missing,
    // because its mail may be only here.
    void NoteListedAgain();
    bool IsListedAgain() const;

    // ---- Identity: whether the mailbox is still the one that the local copy mirrors
    // Tells which server the session is connected to, and as which user. Call this after each login.
    void SetServer(std::string key);
    // Returns whether the local copy comes from another server or user. Selecting the mailbox settles this:
    // if only their names have changed, the local copy and the pending changes stay.
    bool HasOtherServer() const;
    // Returns whether the mailbox has been selected, and so compared with the local copy, since the login.
    bool IsCompared() const;
    // Gives up the local copy and the pending changes if the mailbox has been replaced, or is on another
    // server.
    Status NoteValidity(std::uint32_t uidValidity);
    // The same for a mailbox that was replaced although its UIDVALIDITY is the same. If the messages have
    // been copied elsewhere, with the changes that the server has not got, the user is not told that they are
    // lost.
    Status Forget(bool hasCopies = false);
    // Marks all local copies as gone and drops the pending changes, because the server has deleted them.
    Status GiveUp();
    // Returns whether the local copy has been given up since the last call. The UIDs then do not tell which
    // messages were there before.
    bool TakeReplaced();
    // Marks messages that are gone, for FindOnlyHere. Rules never wait for these, and older versions,
    // which left drafts parked, did not store this flag.
    static constexpr std::uint32_t kOnlyHere = MessageFlag::AwaitsRules;
    // Returns what an Outbox or a missing folder held when it got another mailbox, even in an earlier run.
    // Clear kOnlyHere once they need not be kept.
    Result<std::vector<MessageNumber>> FindOnlyHere() const;

    // ---- The local copy: its messages, by UID or by number
    // Returns the messages that are on the server, by ascending UID. Fails with Cancelled after a stop.
    Result<std::vector<Entry>> ReadEntries(std::stop_token stop = {});
    // Returns the records of those messages that are on the server. The others are listed as refused.
    Result<std::vector<MessageRecord>> Resolve(std::span<const MessageNumber> numbers,
                                               ActionResult* result = nullptr) const;
    std::vector<MessageNumber> NumbersOf(std::span<const Uid> uids);
    // Adds messages whose server id is their UID, except those that are there. Returns the number of each.
    // In an Outbox, all of them become drafts, because anyone with access to the mailbox can add some.
    Result<std::vector<MessageNumber>> AddMessages(std::vector<NewMessage> messages);
    // The same for messages that this program has just stored on the server, which keep their flags.
    Result<std::vector<MessageNumber>> AddOwnMessages(std::vector<NewMessage> messages);
    // The same for copies that the server made of messages of another folder; what is stored of them is kept.
    Result<std::vector<MessageNumber>> AddCopies(FolderHandle& source, std::span<const MessageNumber> numbers,
                                                 std::span<const Uid> uids);
    // Lets messages disappear that this program has moved to another folder of the server.
    Status RemoveMoved(std::span<const Uid> uids);
    // Marks the local copies as gone, so that the next listing fetches them again. Pending changes are kept,
    // and so are messages with something that the server does not have: a memo, tags, or rules yet to run. In
    // an Outbox, all stay, because another program may have deleted its mailbox unnoticed. So do those of a
    // missing folder.
    Status DropCopies();
    // The messages that the server cannot read.
    UnreadableMessages& Unreadable() { return unreadable_; }

    // ---- Listings: how far the local copy is known to agree with the server
    // The local copy now holds every message below `uidNext`.
    Status NoteListed(Uid uidNext);
    // The local copy was complete at this time by the server's clock, or later. 0 if not known in this run.
    std::uint32_t ListedUntil() const;
    void SetListedUntil(std::uint32_t time);
    // The local copy now has all flags that the server had at `modSeq`.
    void NoteFlagsListed(std::uint64_t modSeq, std::chrono::sys_seconds now);
    // Returns whether the flags were last compared some minutes ago. If so, the caller has them compared now.
    bool TakeFlagCheck(std::chrono::sys_seconds now);
    // These save a frequent check from reading the whole base. The first one notes that the server's counters
    // agree with the local copy; the second returns whether the server still has the same ones.
    void NoteInStep(const MailboxState& state, std::uint32_t unseen);
    bool IsStillInStep(const MailboxState& state, std::uint32_t unseen) const;
    // Call this when the latest message has gone, and UIDNEXT is still the same. See State::keepsUidNext.
    void NoteKeptUidNext();

    // ---- New mail: which messages the rules have yet to meet
    // Returns whether a message that is not in the local copy may be new mail. What a folder other than the
    // Inbox holds when it is first listed is not.
    bool IsUnfiltered(Uid uid, std::chrono::sys_seconds received) const;
    void NoteFiltered(Uid upTo);

    // ---- Pending changes: what the user has changed, and the server has not confirmed
    // Runs `changeLocally`, which returns the messages that it changed, and queues `values` for the server.
    // Flags that the server reports meanwhile cannot undo the change. With `isByReply`, messages that newly
    // get the replied flag meet the rules for that.
    Status Change(std::span<const MessageNumber> numbers, const MessageValues& values,
                  const std::function<Result<std::vector<MessageNumber>>()>& changeLocally,
                  bool isByReply = false);
    Status Change(std::span<const MessageNumber> numbers, const MessageValues& values);
    // Hides the messages here, and has them moved to the server's Trash as soon as there is a connection.
    Status MoveToTrashLater(std::span<const MessageNumber> numbers);
    // Has messages expunged that have been marked as deleted, unless the user restores them before that.
    Status ExpungeLater(std::span<const MessageNumber> numbers);
    std::optional<PendingChange> FirstPending();
    // Notes that the first pending change now copies its messages to the Trash, which has this state.
    Status NoteCopyingToTrash(const MailboxState& trash);
    // Removes the first pending change, unless the mailbox was replaced meanwhile.
    Status RemovePending(const PendingChange& sent);
    // Notes that the server has put off the first pending change, and returns how long it has done so.
    std::chrono::steady_clock::duration NoteRefusal(platform::SteadyTime now);
    // Notes that the connection was lost while the first pending change was being sent. New mail waits for
    // that change, so after some losses in a row it pauses for a few minutes. It is never given up for this
    // reason, because the line may be bad.
    void NoteLoss(platform::SteadyTime now);
    bool IsPausing(platform::SteadyTime now);

private:
    void ChangeState(const std::function<void(State&)>& change);

    // With `baseMutex_` held.
    Status StartOver(std::uint32_t uidValidity, const std::string& server, bool hasCopies = false);
    Result<std::vector<MessageNumber>> AddListed(std::vector<NewMessage> messages);
    PendingChanges& Pending();
    MessageValues UnsentChanges(Uid uid);
    Result<std::vector<Entry>> Reindex();
    Status EnsureIndex();
    MessageNumber Find(Uid uid) const;
    void AddToIndex(std::span<const Uid> uids, std::span<const MessageNumber> numbers);
    // `mark` is 0 or kOnlyHere.
    Status MarkGone(std::span<const MessageNumber> numbers, std::uint32_t mark = 0);
    Status Remove(std::vector<MessageNumber> gone);
    // Removes what a listing has made of these messages in an Outbox.
    Status RemoveListedDrafts(std::span<const NewMessage> messages);
    void ReportUnsent();
    Status UpdateCounts();
    // What nobody can read on the server any more does not count as unread.
    void HideUnread();

    StoredFiles& files_;
    const Ref<FolderHandle> folder_;
    const std::function<void()> stateChanged_;
    UnreadableMessages unreadable_; // Has a lock of its own.

    mutable std::mutex mutex_; // Guards everything above `baseMutex_`, after which it is taken.
    Settings settings_;
    State state_;
    std::string server_;                            // Empty until a session has logged in.
    std::pair<MailboxState, std::uint32_t> inStep_; // See NoteInStep.
    std::uint64_t listedModSeq_ = 0;                // See NoteFlagsListed. 0 if unknown.
    std::chrono::sys_seconds flagsCompared_{};      // See TakeFlagCheck.
    std::uint32_t listedUntil_ = 0;
    std::uint32_t seen_ = 0;  // See NoteSeen. 0 if not in this run.
    bool isReplaced_ = false; // See TakeReplaced.
    std::uint32_t generation_ = 0;
    bool isListedAgain_ = false;
    bool isCompared_ = false; // See IsCompared.

    std::mutex baseMutex_; // Guards everything below, and makes a change of them and of the base one step.
    std::optional<PendingChanges> pending_;
    std::optional<platform::SteadyTime> refusedSince_;                // The first pending change.
    int losses_ = 0;                                                  // See NoteLoss.
    std::optional<platform::SteadyTime> pausesUntil_;                 // See NoteLoss.
    std::optional<std::vector<std::pair<Uid, MessageNumber>>> index_; // By ascending UID.
};

using Mirror = std::shared_ptr<TImapFolderWatcher>;

std::vector<Uid> UidsOf(std::span<const MessageRecord> records);
KnownMessages::Key KeyOf(const MessageRow& row);
KnownMessages::Key KeyOf(const TMailMessage& message);

}
