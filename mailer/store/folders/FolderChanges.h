#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "core/AccountEvents.h"
#include "core/platform/RequestQueue.h"
#include "store/msgbase/MessageBase.h"

namespace mailer {

// What happened to one folder since its watchers were last notified.
struct FolderChange {
    std::uint32_t folder = 0; // its number for this run; 0: the list of accounts and top folders
    bool subfolders = false;  // some came, went or changed their order
    bool settings = false;    // its name among them
    bool loading = false;     // began or ended to be filled
    bool counts = false;      // its own or those of the folders below it
    bool log = false;         // of an account's root folder: there are new lines in the account's log
    bool logError = false;    // One of those lines reports an error.
    MessageBaseChange messages;
};

// Delivers changes of folders from any thread to watchers on the main thread. Several changes of one folder
// are merged. Copies of this object share their state.
class FolderChanges {
public:
    using Watcher = std::function<void(const FolderChange&)>;

    explicit FolderChanges(platform::RequestQueue& mainQueue);

    // Main thread. The watcher may ask anything of the store, and may begin and end watching.
    [[nodiscard]] EventWatcher Watch(Watcher watcher);
    // Any thread.
    void Notify(FolderChange change);

    // Reports that a setting of an account or folder has changed and is not yet on disk. Any thread.
    void NoteUnsaved();
    // Sets the function that learns of this on the main thread. For MailStore only.
    void SetUnsavedHandler(std::function<void()> handler);

    // Called with the changes before the watchers are; it may add some. For MailStore alone.
    void SetFirst(std::function<void(std::vector<FolderChange>&)> first);

private:
    struct State;
    std::shared_ptr<State> state_; // requests in the queue may outlive this object
};

}
