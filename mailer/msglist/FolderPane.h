#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "store/folders/MailStore.h"
#include "ui/tree/XTreeView.h"

namespace mailer {

// All accounts with their folders, and how many messages they hold. It follows what happens in the store by
// itself, whose main queue must be served.
//
// What is selected is known by numbers: a folder may be deleted at any moment.
class FolderPane final : public TXTreeView {
    Q_OBJECT
public:
    explicit FolderPane(MailStore& store, QWidget* parent = nullptr);
    ~FolderPane() override;

    // Of the selected row; null when nothing is selected. An account's own row has no folder. The account of
    // a folder common to all accounts is the root user.
    Ref<TUser> CurrentAccount() const;
    TMailFolder* CurrentFolder() const;
    void SelectFolder(const TMailFolder& folder);
    void SelectAccount(const TUser& account);
    // Lets the user write another name over the selected row, as F2 does.
    void EditName() { EditCell(GetFocused(), 0); }

signals:
    // Another account or folder is selected, and stays so for a moment: not while an arrow key is held. Also
    // when the selected one is deleted.
    void CurrentChanged();

private:
    void Take(const FolderChange& change);
    void FillTop();
    void Fill(TreeNode parent, const std::vector<TMailFolder*>& folders);
    TreeNode FindNode(std::uint32_t number) const;
    TMailFolder* SelectedRow() const;

    MailStore& store_;
    std::unordered_map<std::uint32_t, TreeNode>
        places_;             // by folder number; an account's is its root folder's
    std::uint32_t told_ = 0; // the row that CurrentChanged told of last
    EventWatcher watcher_;   // last: ends first
};

}
