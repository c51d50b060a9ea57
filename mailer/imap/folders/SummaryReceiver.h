#pragma once

#include <future>
#include <set>

#include "imap/folders/ImapAccount.h"
#include "imap/folders/NewMail.h"
#include "imap/folders/NotesFinder.h"
#include "imap/protocol/FetchedMessage.h"

namespace mailer::imap {

// Receives the summaries of messages that the local copy of a folder lacks. It decides what each of them
// means for the rules and for the notice of new mail, and stores one batch while the server sends the next.
class SummaryReceiver {
public:
    // What the server had received by `listedUntil` is no new mail. `firstNew` gets the lowest added message
    // that awaits the rules, unless it is already set, and `newUnread` the messages to announce. Both belong
    // to the task that lists the folder, because they outlive an interruption.
    SummaryReceiver(ImapAccount& account, Mirror mirror, std::chrono::sys_seconds listedUntil,
                    MessageNumber& firstNew, std::vector<KnownMessages::Key>& newUnread);

    // Fails with Cancelled after the account's stop. The next session then lists the message with its notes.
    Status Take(const TImapMessage& fetched);
    // Waits until the previous batch has been stored, and begins to store what was taken since. Call it once
    // more at the end, to learn whether the last batch was stored.
    Status Store();

private:
    struct Batch {
        std::vector<NewMessage> messages;
        std::vector<KnownMessages::Key> filtered;                      // Of those that need no rules.
        std::vector<KnownMessages::Key> unfiltered, unsettled;         // See Arrivals.
        std::vector<std::pair<std::size_t, std::int32_t>> priorities;  // By place in `messages`.
        std::vector<std::pair<std::size_t, KnownMessages::Key>> known; // By place in `messages`.
    };

    // Returns whether the message may be new mail of this folder.
    bool IsUnfiltered(const TImapMessage& fetched, std::chrono::sys_seconds received) const;
    // Decides whether the last message of the batch is new mail, and notes what follows from that.
    void Judge(const TImapMessage& fetched, KnownMessages::Key key, bool isKnown);
    // Runs on a thread of its own.
    Result<std::vector<MessageNumber>> StoreBatch(Batch batch) const;

    ImapAccount& account_;
    const Mirror mirror_;
    const platform::Clock& clock_;
    const FolderFacts folder_;
    const Arrivals::Time began_;
    MessageNumber& firstNew_;
    std::vector<KnownMessages::Key>& newUnread_;
    NotesFinder notesFinder_;
    // What the mailbox held before it was replaced. Not set in an ordinary listing.
    const std::optional<std::set<std::string, std::less<>>> formerIds_;
    Batch batch_;
    std::size_t batchBytes_ = 0;
    Arrivals::Time batchBegan_;
    // Declared last: its destructor waits for the thread that uses the other members.
    std::future<Result<std::vector<MessageNumber>>> storing_;
};

}
