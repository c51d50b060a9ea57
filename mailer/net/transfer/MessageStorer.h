#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "core/platform/Thread.h"
#include "store/actions/ActionRegistry.h"

namespace mailer {

// Stores what a session fetches while the session goes on fetching. The waiting messages are stored together
// and share the syncs. Then the account remembers them, and only after that may they be deleted on the
// server. The arrival hooks run on the storer's thread.
class MessageStorer {
public:
    struct Arrived {
        int number = 0; // On the server.
        NewMessage message;
        std::string historyLine; // For the account's list of fetched messages.
        std::string uidl;
        bool deleteThere = false;
        bool isChosen = false;  // The user fetches it although the list names it, perhaps as deleted.
        bool wasStored = false; // An earlier check stored it, so it is only recorded.
        MessageNumber present =
            0; // If not 0: it is here already under this number, perhaps without its uidl.
        Ref<FolderHandle> presentIn; // Null for the folder in which the rest is stored.
        bool isKnown = false;        // Another folder has it already, so it is no new mail.
        bool isDeleted = false;      // The user, or a hook, has deleted it, so no folder has to have it.
        ArrivedMessage outcome;      // Where it went. The number is 0 if a hook disposed of it.
        std::string headerNote;      // For the list of fetched messages if the uidl is short; see HeaderNote.
    };
    struct Outcome {
        int stored = 0; // without those that earlier checks have stored
        int failed = 0;
        bool awaitsRules = false; // The next session passes some messages to the hooks again.
    };

    // Called on the storer's thread: `stored` for each message, `problem` for each error, and `ready` when
    // something can be deleted on the server.
    struct Events {
        std::function<void(const Arrived&)> stored;
        std::function<void(const Error&)> problem;
        std::function<void()> ready = {};
        // If set, it records stored messages by their numbers, before the account's history does.
        std::function<Status(const std::vector<int>&)> remember = {};
    };
    // `stop` ends the hooks early. What was added is stored in any case.
    MessageStorer(const ActionRegistry& actions, Ref<TUser> account, Ref<FolderHandle> folder, Events events,
                  std::stop_token stop);
    ~MessageStorer() { Finish(); }

    // Blocks while too many bytes are already waiting.
    void Add(Arrived message);
    // Returns the server's numbers of the messages that have become safe to delete there.
    std::vector<int> TakeDeletions();
    // Returns true when everything that was added has been dealt with.
    bool IsIdle() const;
    // Waits for that and ends the thread.
    Outcome Finish();

private:
    void Serve();
    void ServeBatches();
    void Store(std::vector<Arrived> batch);
    void AddToFolders(std::vector<Arrived>& batch, std::vector<IncomingMessage>& incoming,
                      std::vector<bool>& safe);
    void Remember(const std::vector<Arrived*>& stored);
    void RunAfterStore(std::span<ArrivedMessage> messages);
    std::vector<ArrivedMessage> FindUnfiltered() const;
    void Fail(const Error& error, int count);

    const ActionRegistry& actions_;
    const Ref<TUser> account_;
    const Ref<FolderHandle> folder_;
    const Events events_;
    const std::stop_token stop_;
    std::vector<std::unique_ptr<ArrivalHook>> hooks_; // Used by the thread alone.
    std::optional<Error> hooksFailed_;                // Likewise. If set, nothing is stored unchecked.
    mutable std::mutex mutex_;                        // Guards everything below but the thread.
    std::condition_variable changed_;
    std::vector<Arrived> waiting_;
    std::uint64_t waitingBytes_ = 0;
    std::vector<int> deletions_;
    Outcome outcome_;
    bool busy_ = false, finishing_ = false;
    platform::Thread thread_;
};

}
