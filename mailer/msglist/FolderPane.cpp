/*
 * Shows accounts and folders as a tree that follows the store. Nodes carry folder numbers instead
 * of pointers, and both the columns and the pane look the number up again at each use, so a
 * deleted folder turns up as null. Changes in the store reach Take through the watcher, which
 * refills the top, refills one parent or refreshes a single row. In the other direction, opening
 * or closing a row is stored in the folder's Expanded property, which IsOpen reads when the row is
 * built again.
 */
#include "msglist/FolderPane.h"

#include <utility>

#include "core/Texts.h"
#include "msglist/selector/FolderItem.h"
#include "msglist/TextNames.h"
#include "msglist/selector/TextNames.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

enum Column { kName = 1, kUnread = 2, kTotal = 3 };

// Supplies texts, looks and name editing for the rows. Each method starts from the number in the
// node and must cope with a folder that no longer exists.
class FolderColumns final : public TXTVColumns {
public:
    explicit FolderColumns(const MailStore& store) : store_(store) {}

    QString GetText(TreeNode, NodeData data, int columnId) const override {
        const TMailFolder* folder = Find(data);
        if (!folder) return {};
        const FolderCounts counts = CountsOf(*folder);
        if (columnId == kName)
            return QString::fromStdString(folder->IsRoot() ? folder->Account().GetName()
                                                           : folder->GetDisplayName());
        // Zero is shown as an empty cell, so a folder with three read messages has an empty unread
        // cell and a total of 3.
        const int number = columnId == kUnread ? counts.unread : counts.total;
        return number > 0 ? CountText(number) : QString();
    }

    void GetRowLook(TreeNode node, NodeData data, TreeLook& look) const override {
        const TMailFolder* folder = Find(data);
        if (!folder) return;
        if (folder->IsRoot() && !folder->Account().IsAvailable())
            look.color = View()->palette().color(QPalette::Disabled, QPalette::Text);
        // A closed folder also speaks for those that it hides.
        FolderCounts counts = CountsOf(*folder);
        // An account's counts are already those of its subfolders, so adding them again is left to
        // ordinary folders. A closed Inbox with nothing unread and a subfolder with 2 unread comes
        // to 2 and is bold; once opened it comes to 0 and is not.
        if (!folder->IsRoot() && !View()->Nodes().IsExpanded(node)) counts += folder->GetSubfolderCounts();
        look.bold = counts.unread > 0;
    }

    void GetCellLook(TreeNode node, NodeData data, int columnId, TreeLook& look) const override {
        if (columnId != kName) look.alignment = Qt::AlignTrailing;
        const TMailFolder* folder = columnId == kName ? Find(data) : nullptr;
        if (!folder) return;
        // The row's own rule for bold holds, so that an expanded folder is not bold for its subfolders.
        const bool bold = look.bold;
        DrawFolderItem(*folder, View()->Nodes().IsExpanded(node), look);
        look.bold = bold;
    }

    std::unique_ptr<TXTInplaceEditor> GetEditor(QWidget& parent, TreeNode, NodeData data,
                                                int columnId) override {
        const TMailFolder* folder = Find(data);
        // An account can be renamed, and so can a folder that may be deleted; for other rows and
        // for the count columns there is no editor.
        if (columnId != kName || !folder || !(folder->IsRoot() || FolderTree::CanBeDeleted(*folder)))
            return nullptr;
        // The folder is looked up again when the name is stored, because it may have been deleted
        // while the editor was open. The new name is then dropped and the result is true, as after
        // success; a failed renaming is shown to the user and gives false.
        const auto store = [this, data](const QString& name) {
            TMailFolder* renamed = Find(data);
            if (!renamed) return true;
            const std::string text = name.trimmed().toStdString();
            const Status done = renamed->IsRoot() ? renamed->Store().RenameAccount(renamed->Account(), text)
                                                  : renamed->Tree().Rename(*renamed, text);
            if (!done) ShowMessage(View(), QString::fromStdString(done.error().text), PromptIcon::Error);
            return bool(done);
        };
        // A folder's editor starts with GetName, not with the display name that the row shows,
        // because the text is handed back to Rename.
        return std::make_unique<TXTInplaceTextEditor>(
            parent,
            QString::fromStdString(folder->IsRoot() ? folder->Account().GetName() : folder->GetName()),
            store);
    }

    // The names take what room is left.
    int DefaultWidth(int columnId) const override {
        return columnId == kName ? WidthForText("Sent Mail") : WidthForCount();
    }
    Qt::Alignment GetCaptionAlignment(int columnId) const override {
        return columnId == kName ? Qt::AlignLeading : Qt::AlignTrailing;
    }

private:
    TMailFolder* Find(NodeData data) const {
        return store_.FindFolderByNumber(static_cast<std::uint32_t>(data.Key()));
    }
    // An account's row sums up its folders: 2 of 5 unread in one and 0 of 3 in another make 2 and
    // 8.
    static FolderCounts CountsOf(const TMailFolder& folder) {
        return folder.IsRoot() ? folder.GetSubfolderCounts() : folder.GetCounts();
    }

    const MailStore& store_;
};

// As the user left it; accounts are open at first.
bool IsOpen(const TMailFolder& folder) {
    return folder.HasProperty(FolderProperty::Expanded.number) ? folder.Get(FolderProperty::Expanded)
                                                               : folder.IsRoot();
}

}

FolderPane::FolderPane(MailStore& store, QWidget* parent) : TXTreeView(parent), store_(store) {
    setObjectName("xtFolders");
    setAccessibleName(Lng(NamedText::FolderPaneTitle));
    SetOptions(xtoQuickSearch | xtoDrawTreeLines);
    SetColumns(std::make_unique<FolderColumns>(store));
    Columns().AddColumn(kName, -1, Lng(Text::FolderNameColumn));
    Columns().AddColumn(kUnread, -1, Lng(Text::Unread));
    Columns().AddColumn(kTotal, -1, Lng(Text::FolderTotalColumn));
    Columns().SetStretchedColumn(kName);
    SetMaxAutoLevel(2); // the pane is narrow

    // Filled before the signals are connected, so that rows opened during this first fill are not
    // written back as if the user had opened them.
    FillTop();
    connect(this, &TXTreeView::ItemExpanded, this, [this](TreeNode node, bool expanded) {
        const auto number = static_cast<std::uint32_t>(Nodes().GetData(node).Key());
        if (TMailFolder* folder = store_.FindFolderByNumber(number))
            folder->Set(FolderProperty::Expanded, expanded);
    });
    connect(this, &TXTreeView::FocusedItemChanged, this, [this](NodeData data) {
        const auto number = static_cast<std::uint32_t>(data.Key());
        // The signal is sent once for each change of number, even if the tree reports the same row
        // again.
        if (std::exchange(told_, number) != number) emit CurrentChanged();
    });
    watcher_ = store.Changes().Watch([this](const FolderChange& change) { Take(change); });
}

FolderPane::~FolderPane() = default;

// A change with folder number 0 concerns the top level as a whole. Otherwise the number names the
// folder whose subfolders, counts or settings changed.
void FolderPane::Take(const FolderChange& change) {
    if (change.folder == 0) return FillTop();
    const TreeNode node = FindNode(change.folder);
    const TMailFolder* folder = store_.FindFolderByNumber(change.folder);
    // Nothing is done for a folder that is already gone; its row disappears when its parent's
    // children are assigned again.
    if (!folder) return;
    if (change.subfolders) {
        // The root user has no row of its own: its top folders stand among the accounts, so a
        // change there means filling the top.
        if (folder->IsRoot() && folder->Account().IsRoot()) return FillTop();
        // The node is missing if the folder has no row, as in a hidden account. Filling kNoNode
        // instead would replace the top rows.
        if (node) Fill(node, folder->Subfolders());
        if (IsOpen(*folder)) Nodes().Expand(node);
    }
    if (change.counts || change.settings) Nodes().NodeChanged(node);
}

// Accounts and folders of the root user.
void FolderPane::FillTop() {
    std::vector<TMailFolder*> rows;
    for (const MailStore::TopEntry& entry : store_.GetOrder()) {
        if (const auto* folder = std::get_if<TMailFolder*>(&entry)) {
            rows.push_back(*folder);
            continue;
        }
        const TUser& account = *std::get<Ref<TUser>>(entry);
        if (account.GetAvailability() != TUser::Availability::Hidden)
            rows.push_back(&store_.Folders(account).Root());
    }
    Fill(kNoNode, rows);
    // A refill must not take the selection from the user; the default account's Inbox is chosen
    // only while nothing has the focus.
    if (GetFocused()) return;
    const auto account = store_.Accounts().Default();
    if (const TMailFolder* inbox = account ? store_.Folders(*account).Inbox() : nullptr) SelectFolder(*inbox);
}

// Rows that stay keep all that they show; new ones bring their subfolders.
void FolderPane::Fill(TreeNode parent, const std::vector<TMailFolder*>& folders) {
    TreeUpdate update(Nodes());
    std::vector<NodeData> numbers;
    std::vector<bool> stays;
    for (const TMailFolder* folder : folders) {
        numbers.emplace_back(std::uint64_t(folder->Number()));
        const TreeNode present = FindNode(folder->Number());
        // Must be found out before AssignChildren, after which all the rows are present. A row
        // under another parent does not count as staying: when Friends moves from Inbox to the
        // account, it is new here and its subfolders are filled again.
        stays.push_back(present && Nodes().GetParent(present) == parent);
    }
    // The children now stand in the order of `folders`, so the loop below can walk both side by
    // side.
    Nodes().AssignChildren(parent, numbers);
    TreeNode node = Nodes().GetFirstChild(parent);
    for (std::size_t i = 0; i < folders.size(); ++i, node = Nodes().GetNextSibling(node)) {
        if (stays[i]) continue;
        places_[folders[i]->Number()] = node;
        Fill(node, folders[i]->Subfolders());
        if (IsOpen(*folders[i])) Nodes().Expand(node);
    }
}

// Numbers of rows are used again: only the row itself knows whose it is.
TreeNode FolderPane::FindNode(std::uint32_t number) const {
    const auto place = places_.find(number);
    // If the node of deleted folder 12 now serves folder 40, its key is 40 and the search for 12
    // gives kNoNode. Old entries in places_ therefore do no harm and are not removed.
    const bool isThere = place != places_.end() && Nodes().GetData(place->second).Key() == number;
    return isThere ? place->second : kNoNode;
}

TMailFolder* FolderPane::SelectedRow() const {
    return store_.FindFolderByNumber(static_cast<std::uint32_t>(GetFocusedData().Key()));
}

Ref<TUser> FolderPane::CurrentAccount() const {
    TMailFolder* folder = SelectedRow();
    return folder ? Ref<TUser>(&folder->Account()) : nullptr;
}

TMailFolder* FolderPane::CurrentFolder() const {
    TMailFolder* folder = SelectedRow();
    return folder && !folder->IsRoot() ? folder : nullptr;
}

// The folder's row must already be there: a folder just added has no node until Take has handled
// the change.
void FolderPane::SelectFolder(const TMailFolder& folder) { SelectNode(FindNode(folder.Number())); }

void FolderPane::SelectAccount(const TUser& account) { SelectFolder(store_.Folders(account).Root()); }

}
