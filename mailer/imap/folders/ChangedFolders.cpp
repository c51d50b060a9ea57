#include "imap/folders/ChangedFolders.h"

#include <atomic>
#include <chrono>
#include <future>

#include "core/tasks/SmallTask.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/TextNames.h"

namespace mailer::imap {

namespace {

using Listing = TImapGetFolderContentsTask;
using std::chrono::steady_clock;

constexpr std::chrono::seconds kLongestWait{10};

}

// Held by all tasks of one search. It ends with the last of them.
struct ChangedFolders::Search {
    ~Search() { promise.set_value(isComplete); }

    std::promise<bool> promise;
    const std::shared_future<bool> end = promise.get_future().share();
    std::atomic<bool> hasBegun = false, isComplete = true;
    std::atomic<steady_clock::time_point> limit; // The time at which the caller stops waiting.
};

// Asks for the state of each folder, and has it listed if it has changed.
class ChangedFolders::AskTask final : public TImapCmdTask {
public:
    AskTask(ImapAccount& account, std::shared_ptr<Search> search)
        : TImapCmdTask({NamedText::ImapUpdateCounters, 39, Urgency::Dispensable}),
          account_(account),
          search_(std::move(search)),
          left_(account.Mirrors()) {}

    Status Run(TImapThread& connection) override {
        search_->hasBegun = true;
        for (; !left_.empty(); left_.pop_back()) {
            if (steady_clock::now() > search_->limit.load()) Cancel();
            if (auto going = CheckCancelled(); !going) return going;
            if (Yield()) return {};
            const Mirror& mirror = left_.back();
            const TImapFolderWatcher::State local = mirror->GetState();
            if (local.presence != Mailbox::Presence::Selectable) continue;
            // For the selected mailbox, a server may refuse STATUS or answer with old numbers.
            const bool isSelected = connection.Selected() == mirror;
            if (isSelected) (void)connection.Execute(TImapRfcCommand("NOOP"));
            const auto status = AskStatus(connection, mirror->RawName(), "UIDNEXT UIDVALIDITY");
            if (!status && connection.IsBroken()) return status.error();
            const bool hasChanged = status && (status->state.uidNext != local.uidNext ||
                                               status->state.uidValidity != local.uidValidity);
            if (hasChanged || (isSelected && connection.IsOutOfStep())) List(mirror);
        }
        return {};
    }

private:
    // The listing is never cancelled, because it may also stand for one that others have asked for.
    void List(const Mirror& mirror) const {
        const auto listing = std::make_shared<Listing>(account_, mirror, Listing::Reason::Changed);
        listing->onDone = [search = search_](const Status& outcome) {
            if (!outcome) search->isComplete = false;
        };
        account_.Add(listing);
    }

    void OnEnded(const Status& outcome) override {
        if (!outcome) search_->isComplete = false;
        search_.reset();
    }

    ImapAccount& account_;
    std::shared_ptr<Search> search_;
    std::vector<Mirror> left_;
};

bool ChangedFolders::List(ImapAccount& account, std::stop_token stop) {
    const auto limit = steady_clock::now() + kLongestWait;
    std::unique_lock lock(mutex_);
    std::weak_ptr<Search>& latest = searches_[account.User().Number()];
    // A search that has begun may have missed the latest changes.
    std::shared_ptr<Search> search = latest.lock();
    const bool isNew = !search || search->hasBegun;
    if (isNew) latest = search = std::make_shared<Search>();
    search->limit = limit;
    lock.unlock();
    const std::shared_future<bool> end = search->end;
    if (isNew) account.Add(std::make_shared<AskTask>(account, search), ImapAccount::Trigger::MessageContent);
    search.reset();
    while (end.wait_for(kStopCheckInterval) != std::future_status::ready)
        if (stop.stop_requested() || account.StopToken().stop_requested() || steady_clock::now() > limit)
            return false;
    return end.get();
}

}
