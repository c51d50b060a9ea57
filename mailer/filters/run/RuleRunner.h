#pragma once

#include <atomic>
#include <mutex>
#include <set>

#include "filters/run/ExternalPrograms.h"
#include "filters/run/RuleServices.h"
#include "net/transfer/TransferRules.h"
#include "store/actions/ArrivalHook.h"
#include "store/actions/WaitingMessages.h"

namespace mailer::filters {

class RunContext;
class SortingOffices;

// Passes stored messages through the sorting offices: for each kind of rule set first the shared rules that
// the account has taken over, then its own.
//
// Safe from any thread, but only Start may be called on the main thread: the others wait for it.
class RuleRunner final : public TransferRules {
public:
    // This many messages may wait for slow programs while later ones are filtered.
    static constexpr int kMaxLongWaits = 16;

    // Both arguments must outlive the runner.
    RuleRunner(SortingOffices& offices, const RuleServices& services);
    ~RuleRunner() { StopThreads(); }

    struct Request {
        std::vector<RuleSetKind> kinds; // run in this order
        unsigned mode = 0;              // RunMode bits
        std::string ruleUid = {};       // if set, only this rule runs, whatever its kind
        Ref<TUser> ruleAccount = {};    // whose rules run; if null, those of the folder's account
        bool isRetry = false;           // For Start: an earlier run may have done a part of the work.
    };

    // Filters messages and fills in their outcomes. Those that a stop keeps from being filtered are marked as
    // postponed. Returns what has failed for each message, as lines for the user.
    std::vector<std::string> FilterMessages(std::span<ArrivedMessage> messages, const Request& request,
                                            std::stop_token stop);
    // Does the same on a thread of its own, for example when the user has read a message. What the end of the
    // program cuts off is stored.
    void Start(const Ref<FolderHandle>& folder, std::span<const MessageNumber> numbers, Request request);

    // Goes on with what the previous run has stored. `findFolder` returns the folder with this data file.
    void Resume(const std::function<Ref<FolderHandle>(const std::filesystem::path&)>& findFolder);

    // Makes arriving mail meet the incoming rules, and mail that was replied to the rules for that.
    void Register(ActionRegistry& actions);

    // TransferRules
    Status ApplySelectiveDownload(const Ref<FolderHandle>& inbox, net::TPopMsgList& list,
                                  const std::function<Status()>& readHeaders, std::stop_token stop) override;
    void FilterSent(std::span<ArrivedMessage> messages, const Ref<FolderHandle>& sent,
                    std::stop_token stop) override;
    Result<std::size_t> FindFirstMatch(std::span<const std::string> conditions,
                                       const Ref<FolderHandle>& folder, MessageNumber number) override;

    // Lets all runs end soon, for good. Call this before the main thread and the servers stop answering them.
    // Otherwise, their actions fail, and they do not know why.
    void RequestStop() { stopping_.request_stop(); }
    // Ends all runs and waits for them. Programs that no rule waits for are left running.
    void StopThreads();

private:
    class Hook;
    class Series;

    bool IsInProgress(const ArrivedMessage& message);
    // Tells the user once about each rule that cannot be tested.
    void ReportUntested(const TMessageFilter& rule, const std::string& text);
    void FilterWithoutLongWaits(std::span<ArrivedMessage> messages, const Request& request,
                                const Ref<FolderHandle>& waitingFolder, std::stop_token stop);
    std::vector<ArrivedMessage> FilterUntilLongWait(std::span<const ArrivedMessage> messages,
                                                    const Request& request,
                                                    const Ref<FolderHandle>& waitingFolder,
                                                    std::stop_token stop);

    SortingOffices& offices_;
    const RuleServices& services_;
    WaitingMessages waiting_;
    std::stop_source stopping_;
    std::atomic<int> longWaits_ = 0;
    std::mutex mutex_;               // Guards the next two.
    std::set<std::string> untested_; // the ids of the rules that ReportUntested has reported
    // The folders and numbers of messages whose rules have outlasted the session, because they wait for a
    // program. These messages still await the rules, in case the run is interrupted.
    std::set<std::pair<std::uint32_t, MessageNumber>> inProgress_;
    ExternalPrograms programs_;
    platform::ThreadGroup threads_; // Last, because its threads use the other members.
};

}
