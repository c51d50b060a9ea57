#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/platform/RequestQueue.h"
#include "core/platform/Thread.h"
#include "net/transfer/MailJob.h"
#include "net/transfer/SendingJournal.h"
#include "store/actions/ActionResult.h"
#include "store/outbox/Outgoing.h"

namespace mailer {

// The name of an action of server folders that deletes a provider's copy of a sent message for good, if there
// is a more complete one. See imap/folders/SentCopies.h.
inline constexpr std::string_view kDropSentCopy = "drop.sent.copy";

// Records what became of the messages that one job sends, so that none is sent twice even after a crash.
// Delivered messages move to Sent in batches, on a thread of the filer's own. All calls come from the job's
// thread.
class OutboxFiler {
public:
    struct Delivered {
        MessageNumber number = 0;
        std::string recipients;
        std::uint64_t size = 0;
        OutgoingClaim claim = {};
        // Those who have it, also from earlier attempts. The members of address lists are in no header.
        std::vector<NameAndAddress> everyone = {};
        bool isEarlier = false; // An earlier run has delivered it, so its copy may be listed already.
    };
    // Called on either thread.
    using Logger = std::function<void(LogLevel, const std::string&, LogMark)>;

    OutboxFiler(const TransferContext& context, const TUser& account, Ref<FolderHandle> outbox,
                Ref<FolderHandle> sent, Logger log, std::stop_token stop);

    // Files or parks what a crashed run left behind. After an error nothing may be sent.
    Status Open();

    // Says that the server puts copies of what it sends into Sent by itself. A message is then moved there
    // only if no such copy appears, or replaces it if only the message names blind recipients. Call it before
    // Open, because a crashed run may have waited for copies.
    void ExpectServerCopies();
    // Called on either thread when a wait for these copies begins or ends.
    std::function<void(bool isWaiting)> onWaiting;

    // Locks the next message, which must not be sent if this returns false. The lock lasts until the message
    // has been filed, or else until Return or the next call.
    bool Take(MessageNumber number);
    void Return() { taken_.Release(); }

    // Call it just before the final dot. After an error the dot must not be sent.
    Status NoteLeaving(MessageNumber number);
    void NoteDelivered(Delivered message);
    // For a message that stays in the Outbox. `values` are applied to it, and `note` is added to its memo.
    void NoteKept(MessageNumber number, MessageValues values, const std::string& note);
    // Returns true once something could not be recorded or filed. The job must then stop sending.
    bool HasFailed() const { return failed_; }

    // Files the remaining delivered messages, and those that could not be filed earlier.
    void Finish();

private:
    // What Sent has of a message.
    struct SentCopies {
        MessageNumber whole = 0;            // 0 if there is none.
        std::vector<MessageNumber> partial; // They lack the blind recipients.

        bool IsEmpty() const { return whole == 0 && partial.empty(); }
    };

    void SettleEarlierRun();
    // Looks only at messages that were listed later than `after`.
    SentCopies FindInSent(const TMailMessage& message, MessageNumber after = 0) const;
    bool TakeCopy(const TMailMessage& original, MessageNumber after = 0);
    bool CopyToSent(const TMailMessage& original);
    bool DropCopies(const std::vector<MessageNumber>& copies, MessageNumber kept) const;
    bool GiveWayTo(MessageNumber copy, const TMailMessage& original);
    void SyncDelivered();
    void FileDelivered();
    void FileEarlier();
    void TakeServerCopies();
    bool TakeServerCopy(const Delivered& message);
    MessageNumber LastBefore(const Delivered& message) const;
    void LeaveForNextJob();
    bool IsMailWaiting() const;
    ActionResult MoveToSent(std::vector<MessageNumber> numbers, std::chrono::seconds limit);
    void ApplyOutgoingRules();
    void CompleteNotes(const Delivered& message);
    bool Change(MessageNumber number, MessageValues values, const std::string& note = {});
    void Check(const Status& status);

    const TransferContext& context_;
    const Ref<FolderHandle> outbox_, sent_;
    const Logger log_;
    const std::stop_token stop_;
    SendingJournal journal_;
    OutgoingClaim taken_;
    std::optional<MessageNumber> newestSent_; // Set if copies are expected: the last message before them.
    std::atomic<bool> failed_ = false;
    std::atomic<bool> needsJournal_ = false; // The next job or start has to finish something.
    std::mutex mutex_;                       // Guards unsynced_.
    std::vector<Delivered> unsynced_;
    std::vector<Delivered> toFile_; // Belongs to the thread while it runs.
    platform::RequestQueue queue_;
    platform::Thread thread_;
};

}
