/*
 * Shows the store's accounts and folders as a live tree, or a given set of folders as a flat list.
 * Both modes go through Fill(), which sets the children of one row and keeps rows that are still
 * wanted; in the tree it recurses into new rows through FillChildren(). Store changes arrive in
 * Follow(), which refreshes the affected level. Rows carry folder numbers, not pointers, and rows_
 * leads from a number back to its row. A single timer delays the fitting of count columns, so that
 * several changes share one pass.
 */
#include "msglist/selector/FolderView.h"

#include <algorithm>

#include "msglist/selector/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"

namespace mailer {

namespace {

constexpr int kFitDelay = 500;  // ms
constexpr int kNameIndent = 32; // kept free for the indent of subfolders

// Returns the nearest sibling that stays, or else the parent. Other rows may belong to another account.
TreeNode FindNeighbour(const TXTVNodes& nodes, TreeNode row, const std::function<bool(TreeNode)>& stays) {
    // Both walks begin at the row itself, so callers pass a test that it fails. With A, B, C,
    // losing B gives C and losing C gives B; a lone row gives its parent.
    for (TreeNode next = row; next; next = nodes.GetNextSibling(next))
        if (stays(next)) return next;
    for (TreeNode previous = row; previous; previous = nodes.GetPrevSibling(previous))
        if (stays(previous)) return previous;
    return nodes.GetParent(row);
}

// If the focused row is about to go, a neighbour gets the focus, but only the user selects another folder.
void LeaveVanishingRow(TXTVNodes& nodes, TreeNode parent, const std::vector<NodeData>& kept) {
    // The focus may lie deeper, so climb to the row directly below `parent`. With the focus
    // outside that branch this ends at null and nothing is moved.
    TreeNode row = nodes.GetFocused();
    while (row && nodes.GetParent(row) != parent) row = nodes.GetParent(row);
    const auto stays = [&](TreeNode node) {
        return std::ranges::find(kept, nodes.GetData(node)) != kept.end();
    };
    if (!row || stays(row)) return;
    nodes.ClearSelection();
    nodes.SetFocused(FindNeighbour(nodes, row, stays));
}

}

FolderView::FolderView(MailStore& store, std::unique_ptr<TXTVFolderColumns> columns, QWidget* parent)
    : TXTreeView(parent), store_(store) {
    setObjectName("xtFolders");
    setAccessibleName(Lng(NamedText::FolderPaneTitle));
    SetOptions(xtoQuickSearch | xtoDrawTreeLines);
    SetRightArrowMovesDown(true);
    SetColumns(columns ? std::move(columns) : std::make_unique<TXTVFolderColumns>(store));
    Columns().SetStretchedColumn(FolderColumn::Name);
    connect(this, &TXTreeView::ItemExpanded, this, [this](TreeNode node, bool expanded) {
        TMailFolder* folder = isTree_ && options_.storeExpansion ? FolderAt(node) : nullptr;
        // Written only if it differs from the starting state, so the expanding that FillChildren()
        // does itself stores nothing.
        if (folder && StartsExpanded(*folder) != expanded) folder->Set(FolderProperty::Expanded, expanded);
    });
    fitTimer_.setSingleShot(true);
    connect(&fitTimer_, &QTimer::timeout, this, &FolderView::FitCounts);
    watcher_ = store.Changes().Watch([this](const FolderChange& change) { Follow(change); });
}

void FolderView::ShowTree(TreeOptions options) {
    const TreeUpdate update(Nodes());
    // Old rows have to go: Fill() asks hasCheckBox about new rows only, so kept ones would miss
    // the new options.
    Nodes().Clear();
    isTree_ = true;
    options_ = std::move(options);
    SetOption(xtoDrawTreeLines, true);
    SetCheckboxes(bool(options_.hasCheckBox));
    FillTop();
}

void FolderView::ShowList(const std::vector<TMailFolder*>& folders, std::span<const NodeData> others) {
    const TreeUpdate update(Nodes());
    if (std::exchange(isTree_, false)) Nodes().Clear();
    options_ = {};
    SetOption(xtoDrawTreeLines, false);
    Fill(kNoNode, folders, others);
}

void FolderView::Follow(const FolderChange& change) {
    const TMailFolder* folder = store_.FindFolderByNumber(change.folder);
    // Noted before the refills, which can remove the row and move the focus.
    const TMailFolder* selected = Current();
    if (isTree_ && change.folder == 0) FillTop();
    if (isTree_ && folder && change.subfolders) FillChildren(*folder);
    // A folder that got another parent has a new row.
    if (isTree_ && selected && selected != Current()) SelectFolder(*selected);
    if (change.counts || change.settings || change.loading) Nodes().NodeChanged(FindRow(change.folder));
    // A running timer isn't restarted, so a steady flow of changes can't put the fitting off for
    // good.
    if (change.counts && !fitTimer_.isActive()) fitTimer_.start(kFitDelay);
    if (change.settings) Recalc(); // A colour group can change the row's height.
}

void FolderView::resizeEvent(QResizeEvent* event) {
    TXTreeView::resizeEvent(event);
    if (!fitTimer_.isActive()) fitTimer_.start(0);
}

void FolderView::FitCounts() {
    TXTVFolderColumns& columns = FolderColumns();
    const int name = columns.FindColumn(FolderColumn::Name);
    if (!isTree_ || name < 0) return;
    // Only width that the name column has to spare is given away. If it shows 300 and its default
    // is 200, 300 - 200 - 32 = 68 is left; a count column of 40 that needs 60 takes 20, leaving
    // 48. Columns never shrink here, and those of width 0 are skipped.
    int spare = DisplayWidth(name) - columns.DefaultWidth(FolderColumn::Name) - kNameIndent;
    for (int column = 0; column < columns.Count(); ++column) {
        const int width = columns.GetWidth(column);
        if (!columns.HasCount(columns.GetColumnKey(column)) || width == 0) continue;
        QString longest; // All digits have the same width.
        Nodes().ForEachNode([&](TreeNode node) {
            const QString text = columns.GetText(node, Nodes().GetData(node), columns.GetColumnKey(column));
            if (text.size() > longest.size()) longest = text;
            return true;
        });
        const int needed = columns.WidthForText(longest);
        if (needed <= width || needed - width > spare) continue;
        spare -= needed - width;
        columns.SetWidth(column, needed);
    }
}

void FolderView::FillTop() {
    std::vector<TMailFolder*> top;
    for (const MailStore::TopEntry& entry : store_.GetOrder()) {
        if (const auto* folder = std::get_if<TMailFolder*>(&entry)) {
            top.push_back(*folder);
            continue;
        }
        const TUser& account = *std::get<Ref<TUser>>(entry);
        if (account.GetAvailability() != TUser::Availability::Hidden)
            top.push_back(&store_.Folders(account).Root());
    }
    Fill(kNoNode, top);
}

void FolderView::FillChildren(const TMailFolder& folder) {
    // For the root folder of the root account, the level to refresh is the top one.
    if (folder.IsRoot() && folder.Account().IsRoot()) return FillTop();
    const TreeNode node = FindRow(folder.Number());
    if (!node) return;
    // Read before Fill(): a row opens by itself only when it gets its first children, so later
    // refreshes don't undo what the user closed.
    const bool hadChildren = Nodes().HasChildren(node);
    Fill(node, folder.Account().IsAccessible() ? folder.Subfolders() : std::vector<TMailFolder*>());
    if (!hadChildren && StartsExpanded(folder)) Nodes().Expand(node);
}

// Rows that stay keep their state; new ones bring their subfolders.
void FolderView::Fill(TreeNode parent, const std::vector<TMailFolder*>& folders,
                      std::span<const NodeData> others) {
    const TreeUpdate update(Nodes());
    std::vector<NodeData> numbers;
    std::vector<const TMailFolder*> added; // null where the row stays
    for (const TMailFolder* folder : folders) {
        if (options_.isListed && !options_.isListed(*folder)) continue;
        numbers.emplace_back(std::uint64_t(folder->Number()));
        const TreeNode row = FindRow(folder->Number());
        // A row found under another parent counts as new, because a moved folder gets a fresh row
        // here.
        added.push_back(row && Nodes().GetParent(row) == parent ? nullptr : folder);
    }
    if (!fitTimer_.isActive()) fitTimer_.start(0);
    numbers.insert(numbers.end(), others.begin(), others.end());
    // Has to run while the old rows still exist, as it looks for a neighbour among them.
    LeaveVanishingRow(Nodes(), parent, numbers);
    Nodes().AssignChildren(parent, numbers);
    // Follows `added` and the new children in step. The rows of `others` come last, so the walk
    // ends before them.
    TreeNode node = Nodes().GetFirstChild(parent);
    for (const TMailFolder* folder : added) {
        if (folder) {
            rows_[folder->Number()] = node;
            if (options_.hasCheckBox) Nodes().SetHasCheckBox(node, options_.hasCheckBox(*folder));
            if (isTree_ && !folder->Subfolders().empty()) FillChildren(*folder);
        }
        node = Nodes().GetNextSibling(node);
    }
}

bool FolderView::StartsExpanded(const TMailFolder& folder) const {
    if (options_.expandAsStored && folder.HasProperty(FolderProperty::Expanded.number))
        return folder.Get(FolderProperty::Expanded);
    return folder.IsRoot();
}

// Node numbers are reused, so the row's own data confirms the entry.
TreeNode FolderView::FindRow(std::uint32_t folderNumber) const {
    // If node 3 held folder 7 and now holds folder 9, the entry for 7 still says 3, but the key 9
    // gives it away.
    const auto found = rows_.find(folderNumber);
    return found != rows_.end() && Nodes().GetData(found->second).Key() == folderNumber ? found->second
                                                                                        : kNoNode;
}

TMailFolder* FolderView::FolderAt(TreeNode node) const {
    return store_.FindFolderByNumber(static_cast<std::uint32_t>(Nodes().GetData(node).Key()));
}

TMailFolder* FolderView::Current() const {
    return store_.FindFolderByNumber(static_cast<std::uint32_t>(GetFocusedData().Key()));
}

bool FolderView::SelectFolder(const TMailFolder& folder) {
    if (isTree_) { // The store's notice may still be in the queue.
        FillTop();
        std::vector<const TMailFolder*> ancestors;
        for (const TMailFolder* each = folder.Parent(); each; each = each->Parent())
            ancestors.push_back(each);
        // From the outermost in, because FillChildren() does nothing for a folder that has no row
        // yet.
        for (auto each = ancestors.rbegin(); each != ancestors.rend(); ++each) FillChildren(**each);
    }
    const TreeNode row = FindRow(folder.Number());
    if (row) SelectNode(row);
    return row != kNoNode;
}

void FolderView::SelectNextTo(const TMailFolder& folder) {
    // Acts only while the folder still has a row and the focus is in its branch.
    const TreeNode row = FindRow(folder.Number());
    if (row && Nodes().IsDescendantOf(Nodes().GetFocused(), row))
        SelectNode(FindNeighbour(Nodes(), row, [row](TreeNode node) { return node != row; }));
}

std::vector<TMailFolder*> FolderView::CheckedFolders() const {
    std::vector<TMailFolder*> folders;
    Nodes().ForEachNode([&](TreeNode node) {
        TMailFolder* folder = Nodes().IsChecked(node) ? FolderAt(node) : nullptr;
        if (folder && !folder->IsRoot()) folders.push_back(folder);
        return true;
    });
    return folders;
}

}
