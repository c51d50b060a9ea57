#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ascii.h"
#include "store/actions/ArrivalHook.h"
#include "store/actions/MessageAction.h"
#include "store/actions/MoveJournal.h"
#include "store/tracking/MessageTracker.h"

namespace mailer {

// The names of the built-in message actions.
namespace ActionName {
inline constexpr std::string_view kStore = "store";
inline constexpr std::string_view kCopy = "copy"; // Not in the registry; see RegisterCopyKind.
inline constexpr std::string_view kFlag = "flag";
inline constexpr std::string_view kSetPriority = "set.Priority";
inline constexpr std::string_view kSetColor = "set.Color";
inline constexpr std::string_view kSetCharset = "set.Charset";
inline constexpr std::string_view kSetMemo = "set.Memo";
inline constexpr std::string_view kSetParent = "set.Parent";
inline constexpr std::string_view kSetRecipients = "set.Recipients";
inline constexpr std::string_view kSetTags = "set.Tags";
inline constexpr std::string_view kAddTags = "set.Tags.add";
inline constexpr std::string_view kClearTags = "set.Tags.clear";
inline constexpr std::string_view kClearAllTags = "set.Tags.clear.all";
inline constexpr std::string_view kDeleteFromServer = "delete.from.server";
}

class StoreAction;
class TaskRun;

// Creates the action that suits a folder's kind. Safe from any thread; factories are called on the caller's.
// MailActions adds what needs the main thread.
class ActionRegistry {
public:
    using Action = std::shared_ptr<TMailMessageAction>;

    // Registers the actions of local folders.
    ActionRegistry();
    virtual ~ActionRegistry() = default;
    // A registry with only those actions and no hooks, for tools and tests that have no MailActions.
    static const ActionRegistry& Local();

    // Names are compared without regard to case. For one name and kind, the first registration counts.
    using Factory = std::function<Action(std::string_view name, const Ref<FolderHandle>&)>;
    void RegisterMailAction(std::string_view name, int kind, Factory factory);
    // A way of copying between kinds of folders. The highest priority that accepts both folders wins.
    struct CopyKind {
        int priority = 0;
        std::function<bool(const FolderHandle& source, const FolderHandle& target)> accepts;
        std::function<Action(const Ref<FolderHandle>& source, const Ref<FolderHandle>& target,
                             const CopyOptions&)>
            make;
    };
    void RegisterCopyKind(CopyKind kind);
    // Creates the action that deletes the originals of an interrupted move to a server as far as their copies
    // have arrived there.
    using MoveFinisher = std::function<Action(const Ref<FolderHandle>& source,
                                              const Ref<FolderHandle>& target, const MoveJournal::Move&)>;
    void SetMoveFinisher(MoveFinisher finisher) { moveFinisher_ = std::move(finisher); }

    // Null for tools and tests, whose moves leave both copies if they are interrupted.
    MoveJournal* Moves() const { return moves_; }
    // Null for tools and tests. Moves are noted there.
    MessageTracker* Tracker() const { return tracker_; }
    ArrivalHooks& Arrivals() { return arrivals_; }
    const ArrivalHooks& Arrivals() const { return arrivals_; }
    // Called on a worker thread after a stored reply has given messages of a local folder the replied flag.
    using RepliedHandler = std::function<void(const Ref<FolderHandle>&, std::span<const MessageNumber>)>;
    void SetRepliedHandler(RepliedHandler handler);
    // For server folders, which call it once the server has accepted the flag. May be empty.
    RepliedHandler GetRepliedHandler() const;
    // If set, copying or moving into an Outbox refuses every message.
    void SetCopyToOutboxProhibited(bool prohibited) { copyToOutboxProhibited_ = prohibited; }

    // Returns null if the folder's kind has no such action. IMAP folders fall back to the local action.
    Action CreateMessageAction(std::string_view name, const Ref<FolderHandle>& folder) const;

    // The following return an action that is ready to run, or null if the folders cannot do it.

    // Uses "flag", "set.Color" and so on, according to which values are set.
    Action SetValues(const Ref<FolderHandle>& folder, std::span<const MessageNumber> numbers,
                     const MessageValues& values) const;
    // Queues drafts and postponed messages of an Outbox. Only for a wish to send.
    Action Release(const Ref<FolderHandle>& outbox, std::span<const MessageNumber> numbers) const;
    // Makes the messages replies to `parent`, or starts of threads if it is null.
    Action SetParentMessage(const Ref<FolderHandle>& folder, std::span<const MessageNumber> numbers,
                            const TMailMessage* parent) const;
    enum class TagChange { Add, Remove, RemoveAll };
    Action ChangeTags(const Ref<FolderHandle>& folder, std::span<const MessageNumber> numbers,
                      TagChange change, std::string_view tags = {}) const;
    Action CreateMsgCopyAction(const Ref<FolderHandle>& source, const Ref<FolderHandle>& target,
                               std::span<const MessageNumber> numbers, const CopyOptions& options) const;
    // The caller fills in the messages.
    std::shared_ptr<StoreAction> CreateStoreAction(const Ref<FolderHandle>& folder) const;

    // Runs an action whose result the caller does not need; a failure is shown to the user. Ignores null.
    // Without an executor, the action runs on the calling thread.
    virtual void Start(const Action& action) const;

    // Sets the values of a message wherever it is now, even if it is being moved. The outcome is an error of
    // kind NotFound if the message is gone. `done` may be empty. Like Start, it needs an executor in order to
    // return at once; `done` is then called on the main thread. Otherwise it returns null. `isByReply` is
    // that of SetValuesAction.
    using ChangeDone = std::function<void(const Status&)>;
    virtual std::shared_ptr<TaskRun> ChangeTracked(TrackedMessage message, MessageValues values,
                                                   ChangeDone done = {}, bool isByReply = false) const;

protected:
    static void ReportFailure(const ActionResult& result);
    // Call it before any action is created.
    void SetMoveJournal(MoveJournal& moves) { moves_ = &moves; }
    void SetTracker(MessageTracker& tracker) { tracker_ = &tracker; }
    // Does the work of ChangeTracked on the calling thread.
    Status ChangeTrackedAndWait(const TrackedMessage& message, const MessageValues& values, bool isByReply,
                                std::stop_token stop) const;
    // Returns null if nothing is registered.
    Action FinishMove(const Ref<FolderHandle>& source, const Ref<FolderHandle>& target,
                      const MoveJournal::Move& move) const {
        return moveFinisher_ ? moveFinisher_(source, target, move) : nullptr;
    }

private:
    struct Registration {
        int kind;
        Factory factory;
    };

    MoveJournal* moves_ = nullptr;
    MessageTracker* tracker_ = nullptr;
    MoveFinisher moveFinisher_;
    ArrivalHooks arrivals_;
    std::atomic<bool> copyToOutboxProhibited_ = false;
    mutable std::shared_mutex mutex_; // Guards everything below.
    std::map<std::string, std::vector<Registration>, LessNoCase> registry_;
    std::vector<CopyKind> copyKinds_; // By descending priority.
    RepliedHandler repliedHandler_;
};

}
