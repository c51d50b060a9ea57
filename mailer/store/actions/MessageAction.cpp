/*
 * Runs a change to messages in groups and accounts for every message in one result. OnQueued takes
 * the action's place in line, Execute waits for it, and ProcessAll passes sorted groups to the
 * subclass's Process through TryGroup. Merge collects the partial results in result_, with listed_
 * recording which numbers are settled. End, reached from Execute or from OnRunEnded, fails
 * whatever is still unlisted, releases the turn and calls Finish once.
 */
#include "store/actions/MessageAction.h"

#include <algorithm>

#include "core/Log.h"
#include "core/Texts.h"
#include "store/actions/TextNames.h"
#include "store/msgbase/ReadBatch.h"

namespace mailer {

namespace {

// Trying the messages one by one would meet these errors every time.
bool ConcernsTheFolder(const Error& error) {
    return error.kind == ErrorKind::NoSpace || error.kind == ErrorKind::NoAccess ||
           error.kind == ErrorKind::Busy || error.kind == ErrorKind::WrongKey;
}

}

std::string ActionResult::FirstProblem() const {
    // An error of the whole action comes first, then failures, then refusals; the text is empty if
    // none of them gives a reason.
    if (whole) return whole->text;
    // What the user has refused has no reason.
    for (const auto* problems : {&failed, &refused})
        for (const Problem& problem : *problems)
            if (!problem.reason.empty()) return problem.reason;
    return {};
}

bool ActionResult::MustKeepOldVersion(MessageNumber old, bool isSameFolder) const {
    // A copy number of 0 counts as the old version. For old message 7, copies {12} give false and
    // {0} or none give true; {7} gives true only in the same folder, since another folder can use
    // 7 for its own message.
    const auto isOld = [&](MessageNumber copy) { return copy == 0 || (isSameFolder && copy == old); };
    return copies.empty() || std::ranges::any_of(copies, isOld);
}

std::vector<std::uint32_t> TMailMessageAction::FolderNumbers() const {
    std::vector<std::uint32_t> folders{folder_->FolderNumber()};
    if (const FolderHandle* other = OtherFolder()) folders.push_back(other->FolderNumber());
    return folders;
}

bool TMailMessageAction::MustStop() const {
    const FolderHandle* other = OtherFolder();
    // Also passed to the turn's Wait, so a stop or the removal of either folder is noticed while
    // still in line.
    return stop_.stop_requested() || ShouldStop() || folder_->IsRemoved() || (other && other->IsRemoved());
}

void TMailMessageAction::Announce(const std::string& title, const std::string& step) const {
    if (!GetUpdater()) return;
    GetUpdater()->NotifyText(Progress::Title, title);
    GetUpdater()->NotifyText(Progress::Text, step);
}

void TMailMessageAction::OnQueued() {
    // Execute may call this again; a turn taken when the action was queued is kept, and with it
    // the place in line.
    if (!turn_.IsTaken()) turn_ = FolderTurn(FolderNumbers());
}

// The message base reads and writes fastest from front to back.
void TMailMessageAction::SortNumbers() {
    if (numbers_.empty()) CountOwnMessages(numbers_);
    std::ranges::sort(numbers_);
    // Merge needs sorted numbers for its binary search and one slot for each. {9, 3, 9} becomes
    // {3, 9} with two unlisted slots.
    numbers_.erase(std::unique(numbers_.begin(), numbers_.end()), numbers_.end());
    listed_.resize(numbers_.size());
}

void TMailMessageAction::Execute() {
    SortNumbers();
    // A thread that is already inside a turn runs this action as part of the outer one. Taking a
    // new turn could make it wait for the very action that called it.
    if (!FolderTurn::ThreadIsInside()) OnQueued();
    try {
        if (turn_.Wait(stop_.get_token(), [this] { return MustStop(); })) {
            const FolderTurn::Inside inside;
            ProcessAll();
        } else {
            Merge({.stopped = true});
        }
    } catch (const std::exception& e) {
        // What was merged before the exception stays in the result; only unlisted messages get
        // this error as their reason in End.
        LogError("MailActions", name_, &e);
        Merge({.whole = Error(e.what())});
    }
    End(false);
}

void TMailMessageAction::ProcessAll() {
    if (auto prepared = Prepare(); !prepared) return Merge({.whole = prepared.error()});
    const auto& updater = GetUpdater();
    if (updater) updater->Notify(Progress::Maximum, static_cast<std::int64_t>(numbers_.size()));
    for (std::span<const MessageNumber> rest = numbers_; !rest.empty();) {
        // With 2500 messages and groups of 1000, the groups are 1000, 1000 and 500, and progress
        // shows 1000, 2000 and 2500. GroupSize must not return 0, or `rest` would never shrink.
        const auto group = rest.first(std::min(GroupSize(), rest.size()));
        rest = rest.subspan(group.size());
        if (!TryGroup(group)) return;
        if (updater)
            updater->Notify(Progress::Position, static_cast<std::int64_t>(numbers_.size() - rest.size()));
    }
}

// Returns false if the action cannot go on.
bool TMailMessageAction::TryGroup(std::span<const MessageNumber> group) {
    if (MustStop()) {
        Merge({.stopped = true});
        return false;
    }
    ActionResult part;
    // The inner function ends the batch before any result is merged or a message is retried.
    const Status done = [&] {
        const ReadBatch batch;
        return Process(group, part);
    }();
    if (done) {
        // Process can succeed and still report a stop or an error for the whole: its listed
        // messages count, but no further group follows. This is read before `part` is moved away.
        const bool goesOn = !part.whole && !part.stopped;
        Merge(std::move(part));
        return goesOn;
    }
    if (ConcernsTheFolder(done.error())) {
        Merge({.whole = done.error()});
        return false;
    }
    if (group.size() == 1) {
        Merge({.failed = {{group.front(), done.error().text}}});
        return true;
    }
    // Finds the messages that really fail. If 5 of {4, 5, 6} is at fault, 4 and 6 still get done;
    // the retries end early once one of them returns false.
    return std::ranges::all_of(group, [this](const MessageNumber& number) { return TryGroup({&number, 1}); });
}

void TMailMessageAction::Merge(ActionResult part) {
    // The first listing of a number wins, and numbers that were not asked for are dropped. Within
    // one part, done goes before refused, and refused before failed.
    const auto isNew = [this](MessageNumber number) {
        const auto at = std::ranges::lower_bound(numbers_, number);
        if (at == numbers_.end() || *at != number) return false;
        const auto index = static_cast<std::size_t>(at - numbers_.begin());
        if (listed_[index]) return false;
        listed_[index] = true;
        return true;
    };
    for (std::size_t i = 0; i < part.done.size(); ++i) {
        if (!isNew(part.done[i])) continue;
        result_.done.push_back(part.done[i]);
        if (i < part.copies.size()) result_.copies.push_back(part.copies[i]);
    }
    for (auto& problem : part.refused)
        if (isNew(problem.number)) result_.refused.push_back(std::move(problem));
    for (auto& problem : part.failed)
        if (isNew(problem.number)) result_.failed.push_back(std::move(problem));
    // The first error for the whole is kept; later ones do not replace it.
    if (!result_.whole) result_.whole = std::move(part.whole);
    result_.stopped |= part.stopped;
}

void TMailMessageAction::End(bool cancelled) {
    // After a normal run, OnRunEnded arrives here a second time and must change nothing.
    if (std::exchange(ended_, true)) return;
    // True if the run ended before Execute; the numbers must then be prepared here so that each
    // gets its reason below.
    if (listed_.empty()) SortNumbers();
    result_.stopped |= cancelled;
    const std::string reason = result_.whole     ? result_.whole->text
                               : result_.stopped ? GetLng(NamedText::ActionStopped)
                                                 : GetLng(NamedText::ActionUnanswered);
    for (std::size_t i = 0; i < numbers_.size(); ++i)
        if (!listed_[i]) result_.failed.push_back({numbers_[i], reason});
    // Released before Finish, so that slow work there does not hold up the next action on these
    // folders.
    turn_.Release();
    try {
        Finish(result_);
    } catch (const std::exception& e) {
        LogError("MailActions", name_, &e);
    }
}

bool TMailMessageAction::Cancel() {
    stop_.request_stop();
    return true;
}

void TMailMessageAction::OnRunEnded() { End(true); }

const ActionResult& TMailMessageAction::ExecuteAndWait(std::stop_token stop) {
    // If `stop` was already requested, this cancels at once, before Execute begins. The returned
    // reference is valid only as long as the action lives.
    const std::stop_callback cancel(stop, [this] { Cancel(); });
    Execute();
    return result_;
}

}
