#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "store/folders/FolderHandle.h"

// The one place where virus checkers, spam checkers and filters see mail that arrives from a server.
namespace mailer {

// A fetched message that has not been stored yet.
struct IncomingMessage {
    NewMessage message;       // A hook may replace the bytes or set flags.
    Ref<FolderHandle> folder; // Where it will be stored. A hook may choose another folder.
    // Set by a hook that has disposed of the message. It is not stored and later hooks do not see it, but it
    // counts as received, so it may be deleted on the server.
    bool handled = false;
    // Set by a hook that has chosen the final place. The message is then not passed to AfterStore.
    bool skipRules = false;
};

// A fetched message that is safely on disk.
struct ArrivedMessage {
    Ref<FolderHandle> folder;
    MessageNumber number = 0;

    // The outcome, filled in by the hooks for the account's log and the new-mail notice.
    Ref<FolderHandle> movedTo; // Null if the message stayed in `folder`.
    bool deleted = false;
    std::vector<std::string> log; // One line for each rule that matched.
    std::string report;           // Follows the log line about the message: those rules and its link.

    // Set by the caller if an interrupted session may have processed the message in part.
    bool isRetry = false;
    // Set by the caller if the user has chosen a message that the account knew, such as a large one of which
    // only the notice was here.
    bool isRequested = false;
    // Set by a hook that could not process the message. It keeps its flag for the next session.
    bool postponed = false;
    // Set with `postponed` if the rules have begun and will finish in this folder. If the message appears in
    // another one, it is no new mail there.
    bool hasBegun = false;
};

// One hook object serves one session. Its functions are called on the session's storing thread, never at the
// same time. They may run actions with TMailMessageAction::ExecuteAndWait. An exception is logged.
class ArrivalHook {
public:
    virtual ~ArrivalHook() = default;

    // Called for each message before it is stored. If it throws, the message stays on the server.
    virtual void BeforeStore(IncomingMessage&) {}

    // Called with messages that were stored together, in order of arrival. They carry the flag
    // MessageFlag::AwaitsRules until all hooks have returned. If the program is killed before that, or the
    // session is stopped, the next session passes the flagged messages again. A hook calls MarkRulesApplied
    // before it does something that must not happen twice, such as sending a reply. Copies never inherit the
    // flag.
    virtual void AfterStore(std::span<ArrivedMessage>) {}
};

// Clears MessageFlag::AwaitsRules.
Status MarkRulesApplied(FolderHandle& folder, std::span<const MessageNumber> numbers);

// Hooks run in ascending order of these values.
enum class ArrivalStage { AntiVirus = 0, AntiSpam = 100, Filters = 200 };

// The registry of hooks; see MailActions::Arrivals. Safe from any thread.
class ArrivalHooks {
public:
    // Called on the storing thread when a session begins. Returns null if the hook has nothing to do for this
    // account. `stop` is requested when the user cancels the session.
    using Factory = std::function<std::unique_ptr<ArrivalHook>(TUser& account, std::stop_token stop)>;

    // What the factory refers to must outlive all sessions.
    void Register(ArrivalStage stage, Factory factory);

    // Returns the hooks for one session, in the order in which they run.
    std::vector<std::unique_ptr<ArrivalHook>> CreateHooks(TUser& account, std::stop_token stop) const;

private:
    mutable std::mutex mutex_; // Guards factories_.
    std::vector<std::pair<ArrivalStage, Factory>> factories_;
};

}
