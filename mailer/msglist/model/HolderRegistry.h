#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <vector>

#include "core/AccountEvents.h"
#include "core/platform/ThreadGroup.h"
#include "msglist/model/ListHolder.h"

namespace mailer {
class MailStore;
}

namespace mailer::msglist {

// Holders.h has the classes of the built-in kinds. Other modules register the rest.
enum class HolderKind {
    Union = 0,
    Folder = 1,
    Ticker = 3,
    ImapFolder = 4,
    SimpleList = 9,
    TickerList = 10,
    SearchResults = 11,
    Disk = 13,
    AddressHistory = 15,
    VirtualFolder = 16,
};

// What a holder lists. Each kind reads the members that it needs.
struct HolderSource {
    std::vector<std::uint32_t> folders = {};
    std::vector<MessageKey> messages = {};
    std::string text = {}; // an address or a path
    bool includeDeleted = false;

    bool operator==(const HolderSource&) const = default;
};

// Creates the message-list holders, shares them between windows and passes the store's changes to them. The
// program's instance is in Services::interfaces. It must outlive its holders. Main thread only.
//
// Whatever changes a message base reaches the lists through FolderChanges; nothing needs to be announced.
class TMLHolders {
public:
    using Holder = std::shared_ptr<TMsgListHolder>;

    // How long a shared holder is kept after its last listener has left.
    static constexpr std::chrono::seconds kKeepUnwatched{30};

    enum class Lifetime {
        Shared,    // one holder for equal sources, kept for kKeepUnwatched
        Permanent, // the same, but never freed
        Private,   // a new holder for each request, freed with its last user
    };
    struct HolderClass {
        HolderKind kind;
        std::function<Holder(TMLHolders&, const HolderSource&)> create;
        // Optional: whether this kind lists the folder. The latest registration that says so is used.
        std::function<bool(const TMailFolder&)> listsFolder = {};
        Lifetime lifetime = Lifetime::Shared;
    };

    explicit TMLHolders(MailStore& store);
    ~TMLHolders();

    // Replaces an earlier class of the same kind.
    void RegisterMsgListHolderClass(HolderClass holderClass);

    // These return null for a kind that is not registered. The holder loads once it has a listener.
    Holder AcquireHolder(HolderKind kind, const HolderSource& source);
    Holder AcquireFolderHolder(const TMailFolder& folder, bool includeDeleted = false);

    // Refreshes the existing lists that use the folder.
    void RefreshFolder(std::uint32_t folder);

    // Runs `work` on a thread of its own, and then `done` on the main thread unless it was stopped.
    void StartFillThread(std::function<void(std::stop_token)> work, std::function<void()> done);
    void StopThreads() { threads_.Stop(); }

    // Frees the shared holders that have been unwatched for long enough. Returns whether others still wait.
    bool Sweep();
    // Called when a holder becomes unwatched. The owner then calls Sweep() now and then until it returns
    // false.
    std::function<void()> onSweepNeeded;

    MailStore& Store() const { return store_; }

private:
    friend class TMsgListHolder;
    struct Registered {
        HolderKind kind;
        HolderSource source;
        Lifetime lifetime;
        std::weak_ptr<TMsgListHolder> holder;
        Holder kept; // null for a private holder
    };

    std::vector<Holder> Living() const;
    void NoteUnwatched(TMsgListHolder& holder);

    MailStore& store_;
    std::vector<HolderClass> classes_;
    std::vector<Registered> holders_;
    EventWatcher watcher_;
    platform::ThreadGroup threads_;
};

}
