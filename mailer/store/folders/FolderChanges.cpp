#include "store/folders/FolderChanges.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

namespace mailer {

namespace {

// Above this number, loading the list again is faster.
constexpr std::size_t kMaxMessages = 10'000;

void Append(std::vector<MessageNumber>& to, const std::vector<MessageNumber>& from) {
    to.insert(to.end(), from.begin(), from.end());
}

void Merge(FolderChange& to, const FolderChange& from) {
    to.subfolders |= from.subfolders;
    to.settings |= from.settings;
    to.loading |= from.loading;
    to.counts |= from.counts;
    to.log |= from.log;
    to.logError |= from.logError;
    Append(to.messages.added, from.messages.added);
    Append(to.messages.changed, from.messages.changed);
    Append(to.messages.removed, from.messages.removed);
    to.messages.everything |= from.messages.everything;
    to.messages.after = from.messages.after;
    if (to.messages.added.size() + to.messages.changed.size() + to.messages.removed.size() > kMaxMessages) {
        to.messages.everything = true;
        to.messages.added = to.messages.changed = to.messages.removed = {};
    }
}

}

struct FolderChanges::State {
    platform::RequestQueue& mainQueue;
    // Main thread.
    std::vector<std::shared_ptr<Watcher>> watchers;
    std::function<void(std::vector<FolderChange>&)> first;
    std::function<void()> onUnsaved;

    std::atomic<bool> unsavedPosted = false;

    std::mutex mutex; // guards everything below
    std::vector<FolderChange> waiting;
    std::map<std::uint32_t, std::size_t> places; // by folder number

    explicit State(platform::RequestQueue& queue) : mainQueue(queue) {}

    void Deliver() {
        std::vector<FolderChange> changes;
        {
            const std::lock_guard lock(mutex);
            changes = std::exchange(waiting, {});
            places.clear();
        }
        if (first) first(changes);
        const auto called = watchers; // they may come and go meanwhile
        for (const FolderChange& change : changes)
            for (const auto& watcher : called)
                if (std::ranges::find(watchers, watcher) != watchers.end()) (*watcher)(change);
    }
};

FolderChanges::FolderChanges(platform::RequestQueue& mainQueue)
    : state_(std::make_shared<State>(mainQueue)) {}

EventWatcher FolderChanges::Watch(Watcher watcher) {
    const auto entry = std::make_shared<Watcher>(std::move(watcher));
    state_->watchers.push_back(entry);
    return EventWatcher(std::shared_ptr<void>(nullptr, [state = std::weak_ptr(state_), entry](void*) {
        if (const auto alive = state.lock()) std::erase(alive->watchers, entry);
    }));
}

void FolderChanges::SetFirst(std::function<void(std::vector<FolderChange>&)> first) {
    state_->first = std::move(first);
}

void FolderChanges::SetUnsavedHandler(std::function<void()> handler) {
    state_->onUnsaved = std::move(handler);
}

void FolderChanges::NoteUnsaved() {
    if (state_->unsavedPosted.exchange(true)) return;
    state_->mainQueue.Post([state = std::weak_ptr(state_)] {
        const auto alive = state.lock();
        if (!alive) return;
        alive->unsavedPosted = false;
        if (alive->onUnsaved) alive->onUnsaved();
    });
}

void FolderChanges::Notify(FolderChange change) {
    {
        const std::lock_guard lock(state_->mutex);
        const auto [place, isNew] = state_->places.try_emplace(change.folder, state_->waiting.size());
        if (!isNew) return Merge(state_->waiting[place->second], change);
        state_->waiting.push_back(std::move(change));
        if (state_->waiting.size() > 1) return; // a request is under way
    }
    state_->mainQueue.Post([state = std::weak_ptr(state_)] {
        if (const auto alive = state.lock()) alive->Deliver();
    });
}

}
