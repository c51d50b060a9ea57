#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "filters/run/BaseMsgSource.h"
#include "filters/run/ExternalPrograms.h"
#include "filters/run/SortingOffices.h"

namespace mailer::filters {

// What the runs over a series of messages of one folder share. It belongs to one thread, which is not the
// main thread.
class RunContext {
public:
    // Limits how often the output of a program is filtered and passed to a program again.
    static constexpr std::size_t kMaxChain = 3;

    // The rules are those of `ruleAccount`, or if that is null of the folder's account.
    RunContext(const RuleServices& itsServices, SortingOffices& offices, ExternalPrograms& itsPrograms,
               Ref<FolderHandle> folder, std::stop_token itsStop, Ref<TUser> ruleAccount = {});
    // For filtering what a program of `rule` has written.
    RunContext(const RunContext& parent, Ref<FolderHandle> folder, const TMessageFilter& rule);

    const RuleServices& services;
    ExternalPrograms& programs;
    const std::stop_token stop;
    // Called when a rule has waited for a program for a long time, and goes on waiting.
    std::function<void()> onLongWait = [] {};
    // Called when a rule that runs by itself cannot be tested, with a text for the user.
    std::function<void(const TMessageFilter& rule, const std::string& text)> onUntested = [](auto&&...) {};
    // Whether a run that a stop has cancelled before it has changed anything will start again.
    bool repeatsCancelledRuns = false;

    // The account whose rules run, if it is not that of the folder.
    const Ref<TUser>& RuleAccount() const { return ruleAccount_; }
    // Null if the folder is gone or the program is ending.
    const std::shared_ptr<const RuleSnapshot>& Rules() const { return rules_; }
    const Ref<FolderHandle>& Folder() const { return folder_; }
    // The ids of the rules whose programs have made these messages.
    const std::vector<std::string>& Chain() const { return chain_; }

    struct FoundFolder {
        Ref<FolderHandle> handle;
        std::string path;
        bool isOutbox = false;
    };
    // Asks the main thread once for each path. The error is of kind Cancelled when the program is ending.
    Result<FoundFolder> FindFolder(const std::string& path, bool create);
    // Returns the ids of all mail that is, or lately was, in an Outbox; see SentByRules.
    Result<const SentByRules::MailIds*> FindOutgoingMail();
    // The path of the run's own folder or of one that FindFolder has returned.
    std::string PathOf(const Ref<FolderHandle>& folder) const;
    // The "msgid:" link of a message in such a folder.
    std::string LinkOf(const TBaseMsgSource& message) const;
    // The line that a test run writes for a matched rule.
    std::string DescribeRule(const RuleRef& rule) const;

private:
    SortingOffices& offices_; // may be used only through the main queue
    platform::RequestQueue& mainQueue_;
    const Ref<FolderHandle> folder_;
    const Ref<TUser> ruleAccount_;
    std::shared_ptr<const RuleSnapshot> rules_;
    std::vector<std::string> chain_;
    std::map<std::string, FoundFolder> folders_;
    std::optional<SentByRules::MailIds> outgoing_;
};

// Why rules run. It decides what they send.
enum class RunCause {
    Arrival,
    Refiltering, // of stored mail, perhaps every day, which must not repeat an answer
    Reading,
    Other, // The user has answered or sent the message, or pressed the rule's hot key.
};

// Runs rules on one message.
class RuleRun {
public:
    // `mode` has RunMode bits.
    RuleRun(RunContext& context, TBaseMsgSource& message, unsigned mode);

    // Runs the sets in this order, until a rule that matched does not continue.
    void RunSets(std::span<const RuleSetKind> kinds);
    // Runs the rule with this id, shared or the account's own, and its sub-rules.
    void RunRule(std::string_view uid);

    // One line for each rule that matched.
    const std::vector<std::string>& Log() const { return log_; }
    bool WasStoppedByRule() const { return isStopped_; }
    bool WasCancelled() const { return isCancelled_; }
    // Returns true if a rule for new mail could not be tested and none has done anything yet. The message
    // should go on awaiting its rules.
    bool AwaitsAnswer() const { return awaitsAnswer_; }

private:
    // Returns whether the rule matched.
    bool RunFilterRule(const TMsgFilterList& set, std::size_t index, unsigned mode, int depth);
    bool Matches(const TMessageFilter& rule);
    void RunSubRules(const TMsgFilterList& set, std::size_t parent, unsigned mode, int depth);
    void Abort(const Error& error);
    void OnUnanswered(const TMessageFilter& rule, const Error& why);
    RunCause CauseOf(RuleSetKind set) const;

    RunContext& context_;
    TBaseMsgSource& message_;
    const unsigned mode_;
    bool isInSharedSet_ = false, isForNewMail_ = false;
    RunCause cause_;
    std::set<const TMessageFilter*> matchedShared_;
    std::vector<std::string> log_;
    bool isStopped_ = false, isAborted_ = false, isCancelled_ = false;
    bool hasActed_ = false, awaitsAnswer_ = false;
};

}
