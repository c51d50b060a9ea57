/*
 * Stores fetched messages on a thread of its own, while the session goes on adding more. The
 * session fills a queue limited by bytes; the thread takes the whole queue as one batch, lets the
 * hooks look at each message, writes the rest by folder, records the result in the account's lists
 * and then runs the hooks again on what was written. Only messages recorded without error are
 * released for deletion on the server, which the session collects with TakeDeletions. One mutex
 * guards the queue, the deletions and the outcome, and the callbacks run without it. Finish must
 * be called to learn the outcome, and it lets the queue drain first.
 */
#include "net/transfer/MessageStorer.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/Log.h"
#include "core/Texts.h"
#include "store/accounts/ReceivedList.h"
#include "store/actions/StandardActions.h"
#include "store/actions/TextNames.h"

namespace mailer {

namespace {

// This limits the queue, not the batch in hand. The counter restarts when a batch is taken, so
// another 64 MiB may gather while the previous batch is being stored.
constexpr std::uint64_t kMaxWaiting = 64 << 20;

// A size that cannot be read counts as 0, so such a message never waits for room.
std::uint64_t SizeOf(const MessageStorer::Arrived& message) { return message.message.raw->Size().ValueOr(0); }

bool IsStillThere(FolderHandle& folder, MessageNumber number) {
    // The removal is tested first, so that the message base of a removed folder is not opened.
    return !folder.IsRemoved() && folder.OpenBase()->GetRecord(number);
}

// Returns the line of the history for a message that the user has deleted or refused.
std::string WithoutCopy(const std::string& line) {
    std::vector<ReceivedEntry> entries = ParseReceivedLines(line);
    if (entries.empty()) return line;
    // An entry with 0 copies is what Remember looks for when the user fetches such a message
    // again.
    entries.front().copies = 0;
    return LineOf(entries.front());
}

}

// The thread starts within this constructor. Its field is declared last in the class, so
// everything that Serve uses is initialised by then; keep it last.
MessageStorer::MessageStorer(const ActionRegistry& actions, Ref<TUser> account, Ref<FolderHandle> folder,
                             Events events, std::stop_token stop)
    : actions_(actions),
      account_(std::move(account)),
      folder_(std::move(folder)),
      events_(std::move(events)),
      stop_(std::move(stop)),
      thread_("store", [this](std::stop_token) { Serve(); }) {}

void MessageStorer::Add(Arrived message) {
    const std::uint64_t size = SizeOf(message);
    {
        std::unique_lock lock(mutex_);
        // A message larger than the whole limit is let in once the queue is empty, or it would
        // wait forever. With 60 MiB waiting, one of 4 MiB fits, but one of 5 MiB waits until the
        // thread takes the batch.
        changed_.wait(lock, [&] { return waiting_.empty() || waitingBytes_ + size <= kMaxWaiting; });
        waiting_.push_back(std::move(message));
        waitingBytes_ += size;
    }
    // The adding session and the storing thread wait on the same condition variable, so all
    // waiters are woken and each tests its own condition.
    changed_.notify_all();
}

std::vector<int> MessageStorer::TakeDeletions() {
    const std::lock_guard lock(mutex_);
    // The list is emptied as it is read, so each number is handed out once.
    return std::exchange(deletions_, {});
}

bool MessageStorer::IsIdle() const {
    const std::lock_guard lock(mutex_);
    // A batch in hand has left the queue already, so the flag is needed to tell that it is not
    // finished.
    return waiting_.empty() && !busy_;
}

MessageStorer::Outcome MessageStorer::Finish() {
    {
        const std::lock_guard lock(mutex_);
        finishing_ = true;
    }
    changed_.notify_all();
    thread_.Join();
    // No lock is needed here, because the thread that changes the outcome has ended.
    return outcome_;
}

void MessageStorer::Serve() {
    std::vector<ArrivedMessage> unfiltered;
    try {
        hooks_ = actions_.Arrivals().CreateHooks(*account_, stop_);
        // The search runs before the first batch, so it finds only leftovers and not the messages
        // that this session is about to flag.
        unfiltered = FindUnfiltered();
    } catch (const std::exception& e) {
        LogError("POP", "hooks", &e);
        // The thread must go on even now, since Add and Finish wait for it. Store then reports
        // each batch as failed instead of writing it.
        hooksFailed_ = Error(e.what());
    }
    ServeBatches();
    // These come last, because the session may still have to recognise them in the folder.
    RunAfterStore(unfiltered);
    // The hooks are destroyed on the thread that created and ran them.
    hooks_.clear();
}

// Returns the messages that an interrupted session stored but did not pass through the hooks.
std::vector<ArrivedMessage> MessageStorer::FindUnfiltered() const {
    std::vector<ArrivedMessage> messages;
    if (hooks_.empty()) return messages;
    const Status walked =
        folder_->OpenBase()->ForEach({.require = MessageFlag::AwaitsRules}, [&](const MessageRow& row) {
            messages.push_back({.folder = folder_, .number = row.Record().number, .isRetry = true});
            return true;
        });
    if (!walked) LogError("POP", walked.error().text);
    return messages;
}

void MessageStorer::Fail(const Error& error, int count) {
    {
        const std::lock_guard lock(mutex_);
        outcome_.failed += count;
    }
    // The lock is released by now, so the callback may call methods such as TakeDeletions without
    // a deadlock.
    if (events_.problem) events_.problem(error);
}

void MessageStorer::ServeBatches() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [this] { return finishing_ || !waiting_.empty(); });
        // An empty queue at this point means that the end was requested. While messages are left,
        // they are stored first, even after Finish was called.
        if (waiting_.empty()) return;
        std::vector<Arrived> batch = std::exchange(waiting_, {});
        waitingBytes_ = 0;
        // The flag is set under the same lock that empties the queue, so IsIdle cannot see a
        // moment in which the batch is in neither place.
        busy_ = true;
        lock.unlock();
        changed_.notify_all();
        // The count is taken now, because the batch is moved away before an exception could need
        // it.
        const int count = static_cast<int>(batch.size());
        try {
            Store(std::move(batch));
        } catch (const std::exception& e) { // the session waits for this thread
            LogError("POP", "store", &e);
            Fail(Error(e.what()), count);
        }
        lock.lock();
        busy_ = false;
        const bool idle = waiting_.empty();
        lock.unlock();
        // The session is told only when no further batch waits, and it then finds the deletions of
        // several batches together.
        if (idle && events_.ready) events_.ready();
        lock.lock();
    }
}

// The batch, the incoming messages and the flags share one index. A handled message needs no
// writing; a safe one may be recorded. Take a new message, one stored earlier and one that a hook
// disposes of: after the hooks only the last two are safe, and the first becomes so when it is
// written. All three are recorded, but only the first goes on to the later hooks.
void MessageStorer::Store(std::vector<Arrived> batch) {
    // Nothing becomes safe here, so the messages are neither recorded nor released for deletion.
    if (hooksFailed_) return Fail(*hooksFailed_, static_cast<int>(batch.size()));
    std::vector<IncomingMessage> incoming;
    std::vector<bool> safe(batch.size());
    for (std::size_t i = 0; i < batch.size(); ++i) {
        IncomingMessage& message = incoming.emplace_back(IncomingMessage{batch[i].message, folder_});
        message.handled = batch[i].wasStored;
        if (batch[i].present != 0) {
            const Ref<FolderHandle>& place = batch[i].presentIn ? batch[i].presentIn : folder_;
            safe[i] = IsStillThere(*place, batch[i].present);
            // In another account, the id would name another message.
            if (safe[i] && &place->Account() == account_.get() && !place->IsServerFolder()) {
                const auto action =
                    actions_.SetValues(place, {&batch[i].present, 1}, {.serverId = message.message.serverId});
                // If the copy cannot be given the server's id, it counts as missing and the
                // message is stored anew.
                safe[i] = action && action->ExecuteAndWait().AllDone();
            }
            // If it is gone by now, it is stored after all.
            message.handled = message.skipRules = safe[i];
            if (safe[i]) batch[i].outcome = {place, batch[i].present};
            batch[i].isKnown = safe[i] && place != folder_;
        }
        try {
            const bool wasHandled = message.handled;
            // The first hook that handles a message ends the round for it. Messages that were
            // handled from the start meet no hook at all.
            for (const auto& hook : hooks_)
                if (!message.handled) hook->BeforeStore(message);
            safe[i] = message.handled;
            // Only a hook can have changed the state in between, so this tells its deletions from
            // messages that an earlier check stored.
            batch[i].isDeleted |= message.handled && !wasHandled;
        } catch (const std::exception& e) {
            LogError("POP", "hook", &e);
            Fail(Error(e.what()), 1);
            // Being handled without being safe keeps the message out of the folders and out of the
            // history, so it stays on the server.
            message.handled = true;
        }
    }
    AddToFolders(batch, incoming, safe);

    std::vector<Arrived*> stored, filtered;
    std::vector<ArrivedMessage> outcomes;
    for (std::size_t i = 0; i < batch.size(); ++i) {
        if (!safe[i]) continue;
        stored.push_back(&batch[i]);
        if (incoming[i].handled || incoming[i].skipRules) continue;
        filtered.push_back(&batch[i]);
        outcomes.push_back(batch[i].outcome);
    }
    // The record is made before the later hooks run, so it does not depend on how they end. The
    // flag on the stored messages shows a later session which of them still need the hooks.
    Remember(stored);
    RunAfterStore(outcomes);
    // The hooks may have changed where a message is, so their results are copied back before the
    // session is told. Both lists were filled in step, so the positions match.
    for (std::size_t i = 0; i < filtered.size(); ++i) filtered[i]->outcome = std::move(outcomes[i]);
    if (events_.stored)
        for (const Arrived* arrived : stored) events_.stored(*arrived);
}

// Runs one "store" action for each target folder, and sets `safe` for the messages that are on disk.
void MessageStorer::AddToFolders(std::vector<Arrived>& batch, std::vector<IncomingMessage>& incoming,
                                 std::vector<bool>& safe) {
    // A hook may have chosen another folder for a message, so one batch can need several actions.
    // The map holds positions in the batch, and a folder that fails does not stop the others.
    std::map<std::uint32_t, std::vector<std::size_t>> byFolder;
    for (std::size_t i = 0; i < batch.size(); ++i)
        if (!incoming[i].handled) byFolder[incoming[i].folder->FolderNumber()].push_back(i);
    for (const auto& [number, members] : byFolder) {
        const Ref<FolderHandle> folder = incoming[members.front()].folder;
        const auto store = actions_.CreateStoreAction(folder);
        if (!store) {
            Fail(Error(FormatText(NamedText::ActionNotAvailable, folder->DisplayName())),
                 static_cast<int>(members.size()));
            continue;
        }
        for (const std::size_t i : members) {
            NewMessage& message = store->messages.emplace_back(std::move(incoming[i].message));
            // The flag is set only in the account's own target folder, because FindUnfiltered and
            // RunAfterStore look for it nowhere else.
            if (!hooks_.empty() && !incoming[i].skipRules && folder == folder_)
                message.flags |= MessageFlag::AwaitsRules;
            // For example the common folder for junk.
            if (folder->AccountId() == 0) message.extra = NoteReceiver(account_->GetAccountId());
        }
        const ActionResult& result = store->ExecuteAndWait();
        for (std::size_t k = 0; k < result.done.size(); ++k) {
            // The action counts its messages from 1 in the order in which they were added. With
            // the members 0, 2 and 5, a result of 1 and 3 means the batch positions 0 and 5.
            const std::size_t i = members[static_cast<std::size_t>(result.done[k] - 1)];
            safe[i] = true;
            batch[i].outcome = {.folder = folder,
                                .number = k < result.copies.size() ? result.copies[k] : 0,
                                .isRequested = batch[i].outcome.isRequested};
        }
        if (result.whole) {
            // An error of the whole action counts each message that was not done once. With five
            // members and two done, three have failed, and the single problems are not counted on
            // top.
            Fail(*result.whole, static_cast<int>(members.size() - result.done.size()));
            continue;
        }
        for (const auto* problems : {&result.failed, &result.refused})
            for (const ActionResult::Problem& problem : *problems) Fail(Error(problem.reason), 1);
    }
}

// Records a stored batch in a fixed order: the deletions to make, the removal of outdated history,
// the session's own record and finally the history. Each step runs only if the one before it
// succeeded, and after an error no number of this batch is released for deletion.
void MessageStorer::Remember(const std::vector<Arrived*>& stored) {
    if (stored.empty()) return;
    std::vector<std::string> lines, uidls;
    std::vector<int> all, numbers;
    for (const Arrived* arrived : stored) {
        all.push_back(arrived->number);
        lines.push_back(arrived->headerNote);
        lines.push_back(arrived->isDeleted ? WithoutCopy(arrived->historyLine) : arrived->historyLine);
        if (!arrived->deleteThere) continue;
        uidls.push_back(arrived->uidl);
        numbers.push_back(arrived->number);
    }
    std::set<std::string, std::less<>> chosen;
    for (const Arrived* arrived : stored)
        if (arrived->isChosen) chosen.insert(arrived->uidl);
    // Matches a history line that has no copy and names a message which the user has now fetched
    // on purpose. It must go before the new line is added, or the list would keep both.
    const auto isOutdated = [&](const std::string& line) {
        const std::vector<ReceivedEntry> entries = ParseReceivedLines(line);
        return !entries.empty() && entries.front().copies == 0 && chosen.contains(entries.front().uidl);
    };
    // A message that is only in the history would never be deleted, so a crash must not leave it that way.
    Status remembered = uidls.empty() ? Status() : account_->DeleteFromServer().Add(uidls);
    if (remembered && !chosen.empty())
        remembered = account_->Retrieved().Keep([&](const std::string& line) { return !isOutdated(line); });
    if (remembered && events_.remember) remembered = events_.remember(all);
    if (remembered) remembered = account_->Retrieved().Add(lines);
    if (!remembered && events_.problem) events_.problem(remembered.error());
    // The lock is taken only after the lists have been written, so the session is not held up by
    // the disk.
    const std::lock_guard lock(mutex_);
    outcome_.stored += static_cast<int>(std::ranges::count_if(
        stored, [](const Arrived* arrived) { return !arrived->wasStored && !arrived->isKnown; }));
    // What the account could not record stays on the server.
    if (remembered) deletions_.insert(deletions_.end(), numbers.begin(), numbers.end());
}

void MessageStorer::RunAfterStore(std::span<ArrivedMessage> messages) {
    if (hooks_.empty() || messages.empty()) return;
    // An exception ends only the hook that threw it, and the next one still gets the messages.
    // They are also marked as done below, so that hook is not repeated for them.
    for (const auto& hook : hooks_) {
        if (stop_.stop_requested()) break;
        try {
            hook->AfterStore(messages);
        } catch (const std::exception& e) {
            LogError("POP", "DoStoreMsg", &e);
            if (events_.problem) events_.problem(Error(e.what()));
        }
    }
    // The state is read once, so that the outcome and the early return agree. After a stop no
    // message is marked, even if some hooks have finished, and the next session offers all of them
    // again.
    const bool isStopped = stop_.stop_requested();
    if (isStopped || std::ranges::any_of(messages, &ArrivedMessage::postponed)) {
        const std::lock_guard lock(mutex_);
        outcome_.awaitsRules = true;
    }
    if (isStopped) return;
    std::vector<MessageNumber> numbers;
    // A message that a hook moved elsewhere or postponed is left out; a postponed one thus keeps
    // its flag for the next session.
    for (const ArrivedMessage& message : messages)
        if (message.folder == folder_ && !message.postponed) numbers.push_back(message.number);
    if (auto marked = MarkRulesApplied(*folder_, numbers); !marked) LogError("POP", marked.error().text);
}

}
