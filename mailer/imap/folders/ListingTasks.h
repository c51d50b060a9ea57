#pragma once

#include "imap/folders/MirrorTask.h"

namespace mailer::imap {

// Brings a folder's local copy up to date: compares the UIDs both ways, fetches missing summaries newest
// first, and corrects flags. It works from the present state of both sides, so it is safe to repeat.
class TImapGetFolderContentsTask final : public MirrorTask {
public:
    enum class Reason {
        Changed,     // The server has reported something.
        Opened,      // The user looks at the folder.
        Refresh,     // The user asks; all flags and colours are read again.
        Check,       // A mail check downloads the folder.
        Maintenance, // A job is about to delete messages. No rules run.
        Flags,       // Only they may have changed. In a large folder, their searches cost much less.
    };

    // `description` replaces the usual one.
    TImapGetFolderContentsTask(ImapAccount& account, Mirror mirror, Reason reason,
                               std::optional<TextId> description = {});
    bool Covers(const TImapCmdTask& newer) const override;
    // Call it after a failure. Returns true if the local copy is up to date except for new messages that the
    // server refuses to hand out.
    bool LacksOnlyRefused() const { return lacksOnlyRefused_; }

private:
    using Entries = std::vector<TImapFolderWatcher::Entry>;

    bool IsAwaited() const { return reason_ != Reason::Changed && reason_ != Reason::Flags; }
    Status OnFolderSelected(TImapThread& connection) override;
    void OnEnded(const Status&) override;
    // Returns false if it has yielded.
    Result<bool> FetchSummaries(TImapThread& connection, std::vector<Uid> missing);
    void NoteUnlisted(Uid uid);
    // Returns when the server received the latest of the messages with lower UIDs, or 0. Times in the future
    // are ignored.
    std::uint32_t FindLatest(const Entries& entries, Uid below) const;
    // Returns false if it has yielded.
    Result<bool> CorrectFlags(TImapThread& connection, const Entries& entries);
    // Makes drafts of queued messages that another computer holds back.
    Status FindHeldBack(TImapThread& connection);
    Status StartFollowUps(Uid highest, bool wasListed, bool awaitsRules);

    const Reason reason_;
    // A server that crashes over one message also loses its answers about others. After a hang-up, the
    // messages from this UID on are therefore asked for in smaller and smaller groups. 0 means no such limit.
    std::size_t groupLimit_ = 0;
    Uid limitedFrom_ = 0;
    MessageNumber firstNew_ = 0; // The lowest added message that awaits the rules.
    std::vector<KnownMessages::Key> newUnread_;
    std::optional<platform::SteadyTime> comparedSince_; // When this task first compared flags.
    bool hasNews_ = false;          // The server has sent summaries since this task last started the rules.
    std::uint32_t listedUntil_ = 0; // What the server had received by then was here before, or is not new.
    Uid firstUnlisted_ = 0; // The lowest UID whose summary the server failed to send in this run; 0 if none.
    Status refusal_;        // The first refused fetch of this run.
    bool lacksOnlyRefused_ = false;
};

// Asks for a folder's counters without selecting it, and has it listed if they differ from the local copy.
class TImapFoldersCounterStatusTask final : public TImapCmdTask {
public:
    enum class Reason { Asked, Background, AfterCopy };

    TImapFoldersCounterStatusTask(ImapAccount& account, Mirror mirror, Reason reason);
    Status Run(TImapThread& connection) override;
    bool Covers(const TImapCmdTask& newer) const override;

private:
    ImapAccount& account_;
    const Mirror mirror_;
};

struct MailboxStatus {
    MailboxState state;
    std::uint32_t unseen = 0;
};

// Sends STATUS with the given items, such as "MESSAGES UNSEEN".
Result<MailboxStatus> AskStatus(TImapThread& connection, const std::string& rawName, std::string_view items);

}
