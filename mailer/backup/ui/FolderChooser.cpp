/*
 * Shows the folders of accounts or of an archive as a tree with check boxes, and keeps named
 * choices of them in the configuration. ShowAccounts and ShowPaths build the tree through AddPath,
 * which records each folder's node and paths in `folders_`; the other methods work from that map.
 * FindNodes turns a stored set into nodes, both for checking them and for finding out whether the
 * checks still match. Changes to `sets_` end in StoreSets, which rewrites the stored record and
 * refills the combo box, so that an index in the box is also an index in `sets_`.
 */
#include "backup/ui/FolderChooser.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <algorithm>

#include "backup/BackupThread.h"
#include "backup/ui/TextNames.h"
#include "core/Unicode.h"
#include "store/config/ConfigDB.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/Services.h"

namespace mailer::backup {
namespace {

// Limits how many sets are read, whatever count is stored. Below this number the property ranges
// of FoldersOf and SubfoldersOf cannot meet either.
constexpr std::int32_t kMaxSets = 10'000;
// In bytes. ShowPaths drops longer paths, which also limits how deep AddPath can recurse.
constexpr std::size_t kMaxPathLength = 2000;

// A set is spread over three properties that share its index. The set with index 2 has its folders
// under 10,000,012 and its flag under 20,000,012.
constexpr Property<std::string> FoldersOf(std::uint32_t index) { return {10'000'010 + index, "Folders"}; }
constexpr Property<bool> SubfoldersOf(std::uint32_t index) { return {20'000'010 + index, "Subfolders"}; }

}

std::vector<FolderSet> LoadFolderSets(TConfigDB& config) {
    const TConfigFolderSets& stored = config.Single<TConfigFolderSets>();
    std::vector<FolderSet> sets;
    // A negative count reads as no sets.
    for (std::int32_t i = 0; i < std::min(stored.Get(TConfigFolderSets::kCount), kMaxSets); ++i)
        sets.push_back(
            {stored.Get(TConfigFolderSets::Entry(i)), stored.Get(FoldersOf(i)), stored.Get(SubfoldersOf(i))});
    return sets;
}

FolderChooser::FolderChooser(Services& services, const char* subfoldersName)
    : services_(services), sets_(LoadFolderSets(services.config)) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    tree_ = Add<TMLVGrid>(layout, "xtFolders");
    tree_->setAccessibleName(Lng(NamedText::BackupFoldersPage));
    layout->setStretch(0, 1);
    QHBoxLayout* row = AddRow(layout);
    subfolders_ = Add<QCheckBox>(row, subfoldersName, Lng(NamedText::BackupIncludeSubfolders));
    row->addStretch();
    AddButton(row, "bSelectAllFolders", Lng(NamedText::BackupSelectAll),
              [this] { tree_->Nodes().SetCheckedTree(kNoNode, true); });
    AddButton(row, "bUnSelectAllFolders", Lng(NamedText::BackupDeselectAll),
              [this] { tree_->Nodes().SetCheckedTree(kNoNode, false); });

    row = AddRow(layout);
    auto* label = Add<QLabel>(row, "lbFldSet", Lng(NamedText::BackupFolderSet));
    setBox_ = Add<QComboBox>(row, "cbFldSet");
    label->setBuddy(setBox_);
    row->setStretch(1, 1);
    AddButton(row, "bNewFldSet", Lng(NamedText::BackupNewSet), [this] { NewSet(); });
    // SaveSet, RenameSet and DeleteSet use the current index without testing it. That works
    // because ShowSets enables these buttons only while a set is chosen.
    setButtons_ = {AddButton(row, "bSaveFldSet", Lng(NamedText::BackupSaveSet), [this] { SaveSet(); }),
                   AddButton(row, "bRenameFldSet", Lng(NamedText::BackupRenameSet), [this] { RenameSet(); }),
                   AddButton(row, "bDelFldSet", Lng(NamedText::BackupDeleteSet), [this] { DeleteSet(); })};
    // Only a choice by the user emits `activated`, so the index that ShowSets sets does not lead
    // back here.
    connect(setBox_, &QComboBox::activated, this, [this](int index) { Check(sets_[index]); });
    ShowSets(-1);
}

void FolderChooser::ShowAccounts(const std::vector<Ref<TUser>>& accounts) {
    std::vector<std::pair<std::string, std::string>> paths;
    for (const Ref<TUser>& account : accounts)
        for (const TMailFolder* folder : services_.store.Folders(*account).All())
            if (!folder->IsVirtual()) paths.emplace_back(account->GetKey(), folder->GetRelativePath());
    ShowPaths(std::move(paths));
}

// Starts over each time, so earlier checks are lost. `present_` has to be in place before the
// loop, because AddPath reads it. Empty paths are skipped, as AddPath takes them for the account
// itself.
void FolderChooser::ShowPaths(std::vector<std::pair<std::string, std::string>> paths,
                              std::map<std::string, std::string> present) {
    present_ = std::move(present);
    tree_->Clear();
    folders_.clear();
    accounts_.clear();
    for (const auto& [account, path] : paths)
        if (!path.empty() && path.size() <= kMaxPathLength) AddPath(account, path);
}

// Returns the node of a path and first makes what is missing above it. For "A\B" it calls itself
// with "A" and then with an empty path, which gives the account's node, the only kind without a
// check box. "A" thus gets a check box and an entry in `folders_` even if it was not listed
// itself. A path that comes twice gives the node it already has.
TreeNode FolderChooser::AddPath(const std::string& account, const std::string& path) {
    const std::string key = FolderKey(account, path);
    if (path.empty()) {
        if (!accounts_.contains(key)) accounts_[key] = tree_->AddNode(kNoNode, DisplayNameOf(account), false);
        return accounts_[key];
    }
    if (const auto found = folders_.find(key); found != folders_.end()) return found->second.node;
    const std::size_t cut = path.rfind('\\');
    const TreeNode parent = AddPath(account, cut == path.npos ? "" : path.substr(0, cut));
    // Without a backslash `cut` is npos, and adding 1 wraps to 0, so the whole path is the name.
    const TreeNode node = tree_->AddNode(parent, path.substr(cut + 1), true);
    // Folder "A\B" of an account with key "k" becomes "\\k\A\B". For the root account the key is
    // left out, which gives "\\\A\B".
    const auto pathIn = [&](const std::string& owner) {
        return "\\\\" + (owner == services_.store.Root().GetKey() ? "" : owner) + "\\" + path;
    };
    const auto here = present_.find(account);
    // The first path uses the key that the account has here, the second the key in the archive.
    // They are equal if `present_` has no entry for the account.
    folders_[key] = {node, pathIn(here == present_.end() ? account : here->second), pathIn(account)};
    return node;
}

// Folders that exist are tested against the parsed list. Those that don't can only be compared by
// their stored path, in either of its two forms.
std::set<TreeNode> FolderChooser::FindNodes(const FolderSet& set) const {
    const TFolderIDList listed(services_.store, set.folders);
    const auto entries = TFolderIDList::ReadEntries(set.folders);
    std::set<TreeNode> nodes;
    for (const auto& [key, each] : folders_) {
        const TMailFolder* folder = services_.store.FindFolder(each.path);
        // The archive may have what is gone here, and that is what the user wants back.
        if (folder ? listed.Contains(*folder) : std::ranges::any_of(entries, [&](const auto& entry) {
                return each.IsCalled(entry.path);
            }))
            nodes.insert(each.node);
    }
    return nodes;
}

void FolderChooser::Check(const FolderSet& set) {
    // FindNodes returns just the nodes to check, so the old checks have to go first.
    tree_->Nodes().SetCheckedTree(kNoNode, false);
    for (const TreeNode node : FindNodes(set)) tree_->Nodes().SetChecked(node, true);
    subfolders_->setChecked(set.subfolders);
    // A name that is not in the box gives -1, which leaves no set chosen and disables its buttons.
    ShowSets(setBox_->findText(QString::fromStdString(set.name)));
}

TFolderIDList FolderChooser::GetFolders() const {
    TFolderIDList list;
    list.includeSubfolders = subfolders_->isChecked();
    // Folders that are only in the archive have no TMailFolder and are left out.
    for (const auto& [key, each] : folders_)
        if (const TMailFolder* folder = services_.store.FindFolder(each.path);
            folder && tree_->Nodes().IsChecked(each.node))
            list.Add(*folder);
    return list;
}

// The folders come from the checks as they are now, and the name stays empty unless they agree
// with the chosen set. If that set holds A and B and the user unchecks B, the result has no name.
FolderSet FolderChooser::GetChoice() const {
    FolderSet choice{{}, GetFolders().GetText(services_.store), subfolders_->isChecked()};
    const int index = setBox_->currentIndex();
    if (index < 0 || sets_[index].subfolders != choice.subfolders) return choice;
    // The texts may differ, because folders and accounts have been renamed or deleted since.
    const std::set<TreeNode> nodes = FindNodes(sets_[index]);
    if (std::ranges::all_of(folders_, [&](const auto& folder) {
            const TreeNode node = folder.second.node;
            return tree_->Nodes().IsChecked(node) == nodes.contains(node);
        }))
        choice.name = sets_[index].name;
    return choice;
}

std::set<std::string> FolderChooser::GetKeys() const {
    const TXTVNodes& nodes = tree_->Nodes();
    std::set<std::string> keys;
    // Climbs from each folder to the nodes above it and takes the folder if one on the way is
    // checked. The account's node has no check box and ends the climb. Without subfolders, only
    // the folder itself is looked at. With A checked and A\B not, both are returned if subfolders
    // are included, otherwise only A.
    for (const auto& [key, folder] : folders_)
        for (TreeNode node = folder.node; nodes.HasCheckBox(node);
             node = subfolders_->isChecked() ? nodes.GetParent(node) : kNoNode)
            if (nodes.IsChecked(node)) keys.insert(key);
    return keys;
}

// `own` is the index of the set being renamed, which may keep its name or change only its case; a
// new set passes -1. Returns nothing if the user cancels.
std::optional<std::string> FolderChooser::AskName(const QString& caption, const QString& prompt,
                                                  std::string name, int own) {
    OkCancelDialog dialog(window(), "FolderSetName", caption);
    QLineEdit* field = AddField(&dialog.Content(), "eName", prompt);
    field->setText(QString::fromStdString(name));
    field->selectAll();
    dialog.canAccept = [&] {
        const QString text = field->text().trimmed();
        // MatchFixedString ignores case, so "Mail" and "mail" count as the same name.
        const int index = setBox_->findText(text, Qt::MatchFixedString);
        if (index < 0 || index == own) return !text.isEmpty();
        ShowMessage(&dialog, Lng(NamedText::FolderSetExists, text), PromptIcon::Error);
        return false;
    };
    return dialog.Run() ? std::optional(field->text().trimmed().toStdString()) : std::nullopt;
}

void FolderChooser::NewSet() {
    QString proposal;
    // Counts up until a proposal is free: if those for 1 and 2 are taken, it is the one for 3.
    for (int number = 1; proposal.isEmpty() || setBox_->findText(proposal, Qt::MatchFixedString) >= 0;
         ++number)
        proposal = Lng(NamedText::FolderSetProposal, number);
    const auto name =
        AskName(Lng(NamedText::FolderSetNew), Lng(NamedText::FolderSetAskName), proposal.toStdString(), -1);
    if (!name) return;
    sets_.push_back(GetChoice());
    sets_.back().name = *name;
    StoreSets(int(sets_.size()) - 1);
}

void FolderChooser::RenameSet() {
    const int index = setBox_->currentIndex();
    const auto name = AskName(Lng(NamedText::FolderSetRename), Lng(NamedText::FolderSetAskNewName),
                              sets_[index].name, index);
    if (!name) return;
    sets_[index].name = *name;
    StoreSets(index);
}

void FolderChooser::DeleteSet() {
    const int index = setBox_->currentIndex();
    if (!AskToConfirm(window(), FormatText(NamedText::FolderSetAskDelete, sets_[index].name),
                      Buttons::OkCancel, Answer::Cancel))
        return;
    // The last set moves into the gap, so the order can change: deleting A from A, B, C leaves C,
    // B.
    std::swap(sets_[index], sets_.back());
    sets_.pop_back();
    StoreSets(-1);
}

// Starts from the existing folders that are checked and adds the old entries that the tree could
// not decide about.
void FolderChooser::SaveSet() {
    const int index = setBox_->currentIndex();
    FolderSet choice = GetChoice();
    std::vector<const Folder*> deleted;
    // `shown` collects the tree's folders that exist, `deleted` those that don't.
    std::set<const TMailFolder*> shown;
    for (const auto& [key, each] : folders_)
        if (const TMailFolder* folder = services_.store.FindFolder(each.path))
            shown.insert(folder);
        else
            deleted.push_back(&each);
    // A deleted folder that is checked stays in the set, because it is about to be restored. So do folders
    // that are not shown, such as those of accounts that are left out of this backup.
    for (const TFolderIDList::StoredEntry& entry : TFolderIDList::ReadEntries(sets_[index].folders)) {
        const auto found =
            std::ranges::find_if(deleted, [&](const Folder* each) { return each->IsCalled(entry.path); });
        // Parsing the entry as a list of its own tells which existing folder it means, if any.
        const auto present = TFolderIDList(services_.store, entry.text).GetFolders(services_.store);
        // An entry for a deleted folder in the tree follows its check. Any other is kept if it
        // matches nothing that exists or a folder outside the tree. One that is shown is dropped
        // here, because GetChoice has already included it if it is checked.
        const bool isKept = found != deleted.end() ? tree_->Nodes().IsChecked((*found)->node)
                                                   : present.empty() || !shown.contains(present.front());
        if (isKept) choice.folders += (choice.folders.empty() ? "" : ",") + entry.text;
    }
    // The old name is used, since `choice.name` is empty once the checks differ from the stored
    // set.
    sets_[index] = {sets_[index].name, choice.folders, choice.subfolders};
    StoreSets(index);
}

void FolderChooser::StoreSets(int current) {
    TConfigFolderSets& stored = services_.config.Single<TConfigFolderSets>();
    // Otherwise the properties of removed sets would stay behind the new count.
    stored.Clear();
    stored.Set(TConfigFolderSets::kCount, std::int32_t(sets_.size()));
    for (std::uint32_t i = 0; i < sets_.size(); ++i) {
        stored.Set(TConfigFolderSets::Entry(i), sets_[i].name);
        stored.Set(FoldersOf(i), sets_[i].folders);
        stored.Set(SubfoldersOf(i), sets_[i].subfolders);
    }
    // If writing fails, the user is told, and the changed sets remain in memory and in the box.
    if (const Status written = services_.config.Write(stored); !written) ShowError(window(), written.error());
    ShowSets(current);
}

void FolderChooser::ShowSets(int current) {
    setBox_->clear();
    for (const FolderSet& set : sets_) setBox_->addItem(QString::fromStdString(set.name));
    // Qt makes the first item added to an empty box the current one, so -1 has to be set
    // explicitly.
    setBox_->setCurrentIndex(current);
    for (QWidget* button : setButtons_) button->setEnabled(current >= 0);
}

}
