#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

#include "core/base/Result.h"
#include "core/platform/Clock.h"
#include "msglist/model/TextSource.h"
#include "store/config/ConfigDB.h"

namespace mailer {
struct FolderChange;
class TMailFolder;
}

namespace mailer {
class FolderHandle;
class MessageRow;
}

namespace mailer::msglist {

class TMLHolders;
class TMsgListHolder;

// The keys of the messages that entered, changed in or left a list, each in ascending order.
struct ListChange {
    std::vector<MessageKey> added, changed, removed;
};

// Called on the main thread, after the holder has changed. A listener may add and remove listeners.
class IMsgListHolderListener {
public:
    virtual void MessagesChanged(TMsgListHolder& holder, const ListChange& change) = 0;
    // Any message may have changed.
    virtual void ListReloaded(TMsgListHolder& holder) = 0;
    // IsFilled() or LoadError() has changed.
    virtual void LoadStateChanged(TMsgListHolder&) {}

protected:
    ~IMsgListHolderListener() = default;
};

// A list of messages that any number of windows share. Get one from TMLHolders. Main thread only.
//
// To list messages that are stored in folders, derive from TSMLHolder.
class TMsgListHolder : public std::enable_shared_from_this<TMsgListHolder> {
public:
    explicit TMsgListHolder(TMLHolders& registry) : registry_(registry) {}
    TMsgListHolder(const TMsgListHolder&) = delete;
    virtual ~TMsgListHolder() = default;

    // Sorted by key.
    const Entries& GetEntries() const { return entries_; }
    const ListEntry* Find(MessageKey key) const;

    // False until the first load has ended. An empty list means "no messages" only after that.
    virtual bool IsFilled() const = 0;
    // Whether only some neighbouring messages of a large folder are listed yet, so that the first rows can be
    // shown at once.
    virtual bool IsPartial() const { return false; }
    // Returns the newest message that the folder had when that part was read.
    virtual MessageKey GetNewestOfPart() const { return 0; }
    // Why some messages could not be read. The list keeps what it had; Refresh() tries again.
    virtual std::optional<Error> LoadError() const = 0;
    // Reads the messages again in the background.
    virtual void Refresh() = 0;
    // The registry passes every change of the store to every holder.
    virtual void ProcessChange(const FolderChange&) {}

    // Returns the folder that this is the list of, whose view settings apply; null for other lists.
    virtual TMailFolder* GetFolder() const { return nullptr; }
    // Selects the view mode of a list without a folder.
    virtual ListKind GetListKind(bool /*inOwnWindow*/) const { return ListKind::SeveralFolders; }
    // Whether the messages may be stored in different folders.
    virtual bool MayOverlap() const { return true; }
    virtual bool UsesFolder(std::uint32_t folder) const = 0;
    // Returns the caption of a window that shows the list; `message` is its current message or null.
    virtual std::string GetCaption(const TMailMessage* message) const;

    void AddListener(IMsgListHolderListener& listener);
    void RemoveListener(IMsgListHolderListener& listener);
    bool HasListeners() const { return !listeners_.empty(); }

protected:
    // Called when the list gets a listener after having none, and when it loses the last one.
    virtual void Activate() = 0;
    virtual void Deactivate() {}

    // These change the list and tell the listeners. `entries` and `gone` must be sorted by key.
    void Update(const Entries& entries, const std::vector<MessageKey>& gone);
    void ReplaceFolder(std::uint32_t folder, Entries entries);
    void ReplaceAll(Entries entries);
    void NotifyLoadState();

    std::string FolderNameOf(const TMailMessage& message) const;
    TMLHolders& registry_;

private:
    friend class TMLHolders;
    void Notify(const std::function<void(IMsgListHolderListener&)>& call);

    Entries entries_;
    std::vector<IMsgListHolderListener*> listeners_;
    platform::SteadyTime lastUse_{};
};

// A list of those messages of some folders that pass a test. It reads the folders on a worker thread, one at
// a time, and from then on follows their changes. Folders of locked accounts are never read.
//
// A change that arrives during a read is noted and read afterwards, so none is lost. Of a large folder, some
// messages may be listed before the others; see GetFirstShown.
class TSMLHolder : public TMsgListHolder {
public:
    using TMsgListHolder::TMsgListHolder;
    ~TSMLHolder() override;

    bool IsFilled() const override { return isFilled_; }
    bool IsPartial() const override { return isPartial_; }
    MessageKey GetNewestOfPart() const override { return newestOfPart_; }
    std::optional<Error> LoadError() const override;
    void Refresh() override;
    void ProcessChange(const FolderChange& change) override;
    bool UsesFolder(std::uint32_t folder) const override { return folders_.contains(folder); }

protected:
    // Which messages are listed. It is used on worker threads, so it must own what it refers to.
    struct Test {
        std::uint32_t require = 0; // flags
        std::uint32_t exclude = MessageFlag::Deleted;
        // Optional. They see the messages that have the right flags.
        std::function<bool(const ListEntry&)> accept = {};
        std::function<bool(const StoredTexts&)> acceptTexts = {};
        // Optional, for tests that need more than an entry. Each worker gets a function of its own, which is
        // told whether a change has named the message.
        using RowTest = std::function<bool(const MessageRow& row, bool isChanged)>;
        std::function<RowTest(const Ref<FolderHandle>&)> makeRowTest = {};
    };

    // Returns the numbers of the folders to read. It is asked again when folders or their settings change.
    virtual std::vector<std::uint32_t> GetSourceFolders() const = 0;
    // Called before each read.
    virtual Test GetTest() const = 0;
    // The same for the messages that a change has named.
    virtual Test GetTestForChanges(const std::vector<MessageNumber>& /*added*/, std::uint32_t /*folder*/) {
        return GetTest();
    }

    // Returns the message that will be shown first, 0 for the newest ones, or nothing if all messages must be
    // listed at once.
    virtual std::optional<MessageNumber> GetFirstShown() const { return std::nullopt; }

    // Called when no read is under way or waiting any more.
    virtual void ReadsEnded() {}

    void Activate() override;
    // Loads the folders that GetSourceFolders() newly returns and drops those that it no longer does.
    void UpdateFolders();

private:
    struct Backlog {
        bool everything = false;
        std::vector<MessageNumber> added, numbers; // `numbers` includes `added`
    };
    struct Read;

    void ReadNext();
    void TakePart(MessageKey newest, Entries part);
    void TakeIn(Read read);

    std::set<std::uint32_t> folders_;
    std::map<std::uint32_t, Backlog> backlog_;
    std::map<std::uint32_t, Error> errors_;
    std::uint32_t lastRead_ = 0;
    std::stop_source stop_;
    bool isStarted_ = false, isReading_ = false, isFilled_ = false, isPartial_ = false;
    MessageKey newestOfPart_ = 0;
};

}
