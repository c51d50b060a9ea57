#include "ui/shell/Selection.h"

#include "store/folders/MailStore.h"

namespace mailer {

Selection::Selection(MailStore& store)
    : store_(store), storeWatcher_(store.Changes().Watch([this](const FolderChange&) {
          // In a new account, the server's Sent takes the place of the one that the user may have selected.
          if (folder_ != 0 && !Folder()) return SelectFolder(store_.FindFolder(path_));
          stateChanged.Notify();
      })) {}

TMailFolder* Selection::Folder() const { return folder_ != 0 ? store_.FindFolderByNumber(folder_) : nullptr; }

Ref<TUser> Selection::Account() const {
    const TMailFolder* folder = Folder();
    return folder && !folder->Account().IsRoot() ? Ref<TUser>(&folder->Account()) : nullptr;
}

void Selection::SelectFolder(const TMailFolder* folder) {
    const std::uint32_t number = folder ? folder->Number() : 0;
    if (std::exchange(folder_, number) == number) return;
    path_ = folder ? folder->GetPath() : std::string();
    folderChanged.Notify();
    stateChanged.Notify();
}

void Selection::SetMessages(MessageId focused, std::size_t count,
                            std::function<std::vector<MessageId>()> collect) {
    focused_ = focused;
    count_ = count;
    collect_ = std::move(collect);
    messagesChanged.Notify();
    stateChanged.Notify();
}

}
