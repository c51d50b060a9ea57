#include "net/transfer/MessageStorer.h"

#include "core/Log.h"

namespace mailer {

namespace {

constexpr std::uint64_t kMaxWaiting = 64 << 20;

std::uint64_t SizeOf(const MessageStorer::Arrived& message) { return message.message.raw->Size().ValueOr(0); }

}

MessageStorer::MessageStorer(Ref<TUser> account, Ref<FolderHandle> folder, Events events)
    : account_(std::move(account)),
      folder_(std::move(folder)),
      events_(std::move(events)),
      thread_("store", [this](std::stop_token) { Serve(); }) {}

void MessageStorer::Add(Arrived message) {
    const std::uint64_t size = SizeOf(message);
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return waiting_.empty() || waitingBytes_ + size <= kMaxWaiting; });
        waiting_.push_back(std::move(message));
        waitingBytes_ += size;
    }
    changed_.notify_all();
}

std::vector<int> MessageStorer::TakeDeletions() {
    const std::lock_guard lock(mutex_);
    return std::exchange(deletions_, {});
}

bool MessageStorer::IsIdle() const {
    const std::lock_guard lock(mutex_);
    return waiting_.empty() && !busy_;
}

MessageStorer::Outcome MessageStorer::Finish() {
    {
        const std::lock_guard lock(mutex_);
        finishing_ = true;
    }
    changed_.notify_all();
    thread_.Join();
    return outcome_;
}

void MessageStorer::Serve() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [this] { return finishing_ || !waiting_.empty(); });
        if (waiting_.empty()) return;
        std::vector<Arrived> batch = std::exchange(waiting_, {});
        waitingBytes_ = 0;
        busy_ = true;
        lock.unlock();
        changed_.notify_all();
        const int count = static_cast<int>(batch.size());
        try {
            Store(std::move(batch));
        } catch (const std::exception& e) { // the session waits for this thread
            LogError("POP", "store", &e);
            if (events_.problem) events_.problem(Error(e.what()));
            const std::lock_guard guard(mutex_);
            outcome_.failed += count;
        }
        lock.lock();
        busy_ = false;
        const bool idle = waiting_.empty();
        lock.unlock();
        if (idle && events_.ready) events_.ready();
        lock.lock();
    }
}

void MessageStorer::Store(std::vector<Arrived> batch) {
    std::vector<NewMessage> messages;
    std::vector<std::pair<MessageNumber, MessageValues>> present;
    for (const Arrived& arrived : batch)
        if (arrived.present != 0)
            present.push_back({arrived.present, {.serverId = arrived.message.serverId}});
        else
            messages.push_back(arrived.message);
    const Status stored = [&]() -> Status {
        FolderBase base = folder_->OpenBase();
        if (!present.empty())
            if (auto changed = base->ChangeEach(present); !changed) return changed.error();
        if (!messages.empty())
            if (auto added = base->AddMessages(messages); !added) return added.error();
        return {};
    }();
    if (!stored && batch.size() > 1) {
        // One of them may be the reason; the others must not wait for it.
        for (Arrived& arrived : batch) {
            std::vector<Arrived> single;
            single.push_back(std::move(arrived));
            Store(std::move(single));
        }
        return;
    }
    if (!stored) {
        {
            const std::lock_guard lock(mutex_);
            ++outcome_.failed;
        }
        if (events_.problem) events_.problem(stored.error());
        return;
    }

    std::vector<std::string> lines, uidls;
    std::vector<int> numbers;
    for (const Arrived& arrived : batch) {
        lines.push_back(arrived.historyLine);
        if (!arrived.deleteThere) continue;
        uidls.push_back(arrived.uidl);
        numbers.push_back(arrived.number);
    }
    Status remembered = account_->Retrieved().Add(lines);
    if (remembered && !uidls.empty()) remembered = account_->DeleteFromServer().Add(uidls);
    if (!remembered && events_.problem) events_.problem(remembered.error());
    {
        const std::lock_guard lock(mutex_);
        outcome_.stored += static_cast<int>(batch.size());
        // What the account could not note down stays on the server, so that nothing is lost between the two.
        if (remembered) deletions_.insert(deletions_.end(), numbers.begin(), numbers.end());
    }
    if (events_.stored)
        for (const Arrived& arrived : batch) events_.stored(arrived);
}

}
