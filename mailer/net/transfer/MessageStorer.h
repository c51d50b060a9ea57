#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "core/platform/Thread.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

// Files what a session fetches while the session goes on fetching. All that wait are stored together and
// share the syncs; then the account remembers them, and only after that they may be deleted on the server.
class MessageStorer {
public:
    struct Arrived {
        int number = 0; // on the server
        NewMessage message;
        std::string historyLine; // for the account's list of what it has fetched
        std::string uidl;
        bool deleteThere = false;
        MessageNumber present = 0; // it stands in the folder already, but doesn't know its uidl
    };
    struct Outcome {
        int stored = 0;
        int failed = 0;
    };

    // `stored` is called for each message, `problem` with each reason, and `ready` when something can be
    // deleted on the server: all on the storer's thread.
    struct Events {
        std::function<void(const Arrived&)> stored;
        std::function<void(const Error&)> problem;
        std::function<void()> ready;
    };
    MessageStorer(Ref<TUser> account, Ref<FolderHandle> folder, Events events);

    // Waits while more is waiting already than the program should hold.
    void Add(Arrived message);
    // Numbers of messages that are safe here by now.
    std::vector<int> TakeDeletions();
    // True when everything that was added has been dealt with.
    bool IsIdle() const;
    // Waits for that, and ends.
    Outcome Finish();

private:
    void Serve();
    void Store(std::vector<Arrived> batch);

    const Ref<TUser> account_;
    const Ref<FolderHandle> folder_;
    const Events events_;
    mutable std::mutex mutex_; // guards everything below but the thread
    std::condition_variable changed_;
    std::vector<Arrived> waiting_;
    std::uint64_t waitingBytes_ = 0;
    std::vector<int> deletions_;
    Outcome outcome_;
    bool busy_ = false, finishing_ = false;
    platform::Thread thread_;
};

}
