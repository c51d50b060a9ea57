#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "core/Ref.h"
#include "ui/shell/MessageId.h"
#include "ui/shell/Notifier.h"

namespace mailer {

class MailStore;
class TMailFolder;
class TUser;

// What the user has selected in the main window. It holds numbers, not objects, so a deleted folder simply
// reads as no selection. Main thread only.
class Selection {
public:
    explicit Selection(MailStore& store);

    // Returns the selected folder, or null. An account's row is represented by its root folder.
    TMailFolder* Folder() const;
    // Returns the account of the selected folder; null for a common folder or without a selection.
    Ref<TUser> Account() const;
    // Selects a folder, or nothing. The folder pane both calls and follows this.
    void SelectFolder(const TMailFolder* folder);

    // Returns the focused message; its folder number is 0 if there is none.
    MessageId FocusedMessage() const { return focused_; }
    std::size_t MessageCount() const { return count_; }
    // In list order. May wait until a folder that is being read is complete; none if that is cancelled.
    std::vector<MessageId> AwaitMessages() const { return collect_ ? collect_() : std::vector<MessageId>(); }
    // Called by the message list. `collect` stays in use until the next call.
    void SetMessages(MessageId focused, std::size_t count, std::function<std::vector<MessageId>()> collect);

    // Notify this when the user runs a command that may move the selected messages away, so that the list
    // goes on to the next one. Otherwise nothing is selected once they are gone.
    Notifier<const std::vector<MessageId>&> removalExpected;
    // Another folder is selected, or the selected one was deleted.
    Notifier<> folderChanged;
    // The focused or the selected messages changed.
    Notifier<> messagesChanged;
    // Either of the above, or any change to accounts and folders: commands update their enabled state.
    Notifier<> stateChanged;

private:
    MailStore& store_;
    std::uint32_t folder_ = 0;
    std::string path_; // of the folder when it was selected
    MessageId focused_;
    std::size_t count_ = 0;
    std::function<std::vector<MessageId>()> collect_;
    EventWatcher storeWatcher_;
};

}
