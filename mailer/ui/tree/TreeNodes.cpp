#include "ui/tree/TreeNodes.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace mailer {

const TXTVNodes::Node TXTVNodes::kNothing;

TXTVNodes::TXTVNodes() { Clear(); }

// Telling the watcher

void TXTVNodes::EndUpdate() {
    if (updating_ > 0) --updating_;
    if (updating_ > 0) return;
    const bool nodes = std::exchange(nodesChanged_, false);
    const bool focus = std::exchange(focusChanged_, false);
    const bool selection = std::exchange(selectionChanged_, false);
    if (nodes && watcher_) watcher_->OnNodesChanged();
    if (focus && watcher_) watcher_->OnFocusChanged();
    if (selection && watcher_) watcher_->OnSelectionChanged();
}

void TXTVNodes::NodeChanged(TreeNode node) {
    if (updating_ > 0)
        nodesChanged_ = true;
    else if (watcher_ && IsValidNode(node))
        watcher_->OnNodeChanged(node);
}

void TXTVNodes::SetFlag(TreeNode node, Flag flag, bool on) {
    if (!IsValidNode(node) || bool(nodes_[node].flags & flag) == on) return;
    nodes_[node].flags ^= flag;
    NodeChanged(node);
}

// Walking

TreeNode TXTVNodes::NextOutside(TreeNode node, TreeNode top) const {
    for (; node != top && node != kNoNode; node = nodes_[node].parent)
        if (nodes_[node].next) return nodes_[node].next;
    return kNoNode;
}

TreeNode TXTVNodes::NextInTree(TreeNode node) const {
    if (node != kNoNode && !IsValidNode(node)) return kNoNode;
    return nodes_[node].firstChild ? nodes_[node].firstChild : NextOutside(node, kNoNode);
}

TreeNode TXTVNodes::LastInSubtree(TreeNode node) const {
    while (nodes_[node].lastChild) node = nodes_[node].lastChild;
    return node;
}

TreeNode TXTVNodes::PrevInTree(TreeNode node) const {
    if (node == kNoNode) return LastInSubtree(kNoNode);
    if (!IsValidNode(node)) return kNoNode;
    return nodes_[node].previous ? LastInSubtree(nodes_[node].previous) : nodes_[node].parent;
}

bool TXTVNodes::IsDescendantOf(TreeNode node, TreeNode ancestor) const {
    if (!IsValidNode(node) || !IsValidNode(ancestor)) return false;
    while (node != kNoNode && node != ancestor) node = nodes_[node].parent;
    return node == ancestor;
}

TreeNode TXTVNodes::FindNodeByData(NodeData data) const {
    for (std::size_t node = 1; node < nodes_.size(); ++node)
        if (nodes_[node].flags & kUsed && nodes_[node].Data() == data) return static_cast<TreeNode>(node);
    return kNoNode;
}

// Rows

const platform::LargeVector<TreeNode>& TXTVNodes::Rows() const {
    if (!std::exchange(rowsStale_, false)) return rows_;
    rows_.clear();
    rows_.reserve(count_);
    maxShownLevel_ = 0;
    anyChildren_ = false;
    for (TreeNode node = nodes_[0].firstChild; node;) {
        const Node& shown = nodes_[node];
        shown.row = static_cast<std::int32_t>(rows_.size());
        rows_.push_back(node);
        maxShownLevel_ = std::max(maxShownLevel_, static_cast<int>(shown.level));
        anyChildren_ |= shown.firstChild != kNoNode;
        node = shown.flags & kExpanded && shown.firstChild ? shown.firstChild : NextOutside(node, kNoNode);
    }
    return rows_;
}

TreeNode TXTVNodes::RowToNode(int row) const {
    const auto& rows = Rows();
    return row >= 0 && static_cast<std::size_t>(row) < rows.size() ? rows[row] : kNoNode;
}

int TXTVNodes::NodeToRow(TreeNode node) const {
    if (!IsValidNode(node)) return -1;
    const auto& rows = Rows();
    const auto row = static_cast<std::size_t>(nodes_[node].row); // -1 becomes an index past the end
    return row < rows.size() && rows[row] == node ? nodes_[node].row : -1;
}

bool TXTVNodes::IsShown(TreeNode node) const {
    if (!IsValidNode(node)) return false;
    while ((node = nodes_[node].parent) != kNoNode)
        if (!(nodes_[node].flags & kExpanded)) return false;
    return true;
}

// Building

TreeNode TXTVNodes::Allocate(NodeData data) {
    TreeNode node = free_;
    if (node) {
        free_ = nodes_[node].next;
        nodes_[node] = Node();
    } else {
        node = static_cast<TreeNode>(nodes_.size());
        nodes_.emplace_back();
    }
    nodes_[node].flags = kUsed;
    nodes_[node].lowData = static_cast<std::uint32_t>(data.Key());
    nodes_[node].highData = static_cast<std::uint32_t>(data.Key() >> 32);
    ++count_;
    return node;
}

void TXTVNodes::Link(TreeNode node, TreeNode parent, TreeNode before) {
    Node& linked = nodes_[node];
    Node& above = nodes_[parent];
    linked.parent = parent;
    linked.next = before;
    linked.previous = before ? nodes_[before].previous : above.lastChild;
    (linked.previous ? nodes_[linked.previous].next : above.firstChild) = node;
    (before ? nodes_[before].previous : above.lastChild) = node;
    if (linked.level != above.level + 1) Relevel(node);

    nodesChanged_ = true;
    if (!rowsStale_ && parent == kNoNode && !before && !linked.firstChild) { // a new last row
        linked.row = static_cast<std::int32_t>(rows_.size());
        rows_.push_back(node);
        maxShownLevel_ = std::max(maxShownLevel_, 1);
    } else {
        rowsStale_ = true;
    }
}

void TXTVNodes::Unlink(TreeNode node) {
    const Node& unlinked = nodes_[node];
    Node& above = nodes_[unlinked.parent];
    (unlinked.previous ? nodes_[unlinked.previous].next : above.firstChild) = unlinked.next;
    (unlinked.next ? nodes_[unlinked.next].previous : above.lastChild) = unlinked.previous;
    nodesChanged_ = rowsStale_ = true;
}

void TXTVNodes::Relevel(TreeNode top) {
    nodes_[top].level = nodes_[nodes_[top].parent].level + 1;
    for (TreeNode node = nodes_[top].firstChild; node;
         node = nodes_[node].firstChild ? nodes_[node].firstChild : NextOutside(node, top))
        nodes_[node].level = nodes_[nodes_[node].parent].level + 1;
}

TreeNode TXTVNodes::AddChild(TreeNode parent, NodeData data) {
    TreeUpdate update(*this);
    const TreeNode node = Allocate(data);
    Link(node, IsValidNode(parent) ? parent : kNoNode, kNoNode);
    return node;
}

// With spare capacity, so that the next node does not move them all.
void TXTVNodes::Reserve(std::size_t nodes) {
    if (nodes >= nodes_.capacity()) nodes_.reserve(nodes + nodes / 8 + 1);
}

void TXTVNodes::AddChildren(TreeNode parent, std::span<const NodeData> data) {
    TreeUpdate update(*this);
    Reserve(count_ + data.size());
    for (const NodeData& each : data) AddChild(parent, each);
}

TreeNode TXTVNodes::InsertBefore(TreeNode before, NodeData data) {
    if (!IsValidNode(before)) return AddChild(kNoNode, data);
    TreeUpdate update(*this);
    const TreeNode node = Allocate(data);
    Link(node, nodes_[before].parent, before);
    return node;
}

void TXTVNodes::AssignChildren(TreeNode parent, std::span<const NodeData> data) {
    if (!IsValidNode(parent)) parent = kNoNode;
    TreeUpdate update(*this);
    std::unordered_multimap<std::uint64_t, TreeNode> present;
    for (TreeNode child = nodes_[parent].firstChild; child; child = nodes_[child].next)
        present.emplace(nodes_[child].Data().Key(), child);

    std::vector<TreeNode> children;
    children.reserve(data.size());
    for (const NodeData& each : data) {
        const auto found = present.find(each.Key());
        children.push_back(found == present.end() ? kNoNode : found->second);
        if (found != present.end()) present.erase(found);
    }
    for (const auto& [key, surplus] : present) DeleteNode(surplus);

    nodes_[parent].firstChild = nodes_[parent].lastChild = kNoNode;
    nodesChanged_ = rowsStale_ = true;
    for (std::size_t i = 0; i < children.size(); ++i)
        Link(children[i] ? children[i] : Allocate(data[i]), parent, kNoNode);
}

bool TXTVNodes::MoveNode(TreeNode node, TreeNode target, MoveAs as) {
    if (!IsValidNode(node) || !IsValidNode(target) || IsDescendantOf(target, node)) return false;
    TreeUpdate update(*this);
    if (as == MoveAs::Child) {
        Unlink(node);
        Link(node, target, kNoNode);
        Expand(target);
        return true;
    }
    const bool upwards = NodeToRow(target) < NodeToRow(node);
    Unlink(node);
    Link(node, nodes_[target].parent, upwards ? target : nodes_[target].next);
    return true;
}

void TXTVNodes::PlaceNode(TreeNode node, TreeNode parent, TreeNode before) {
    if (!IsValidNode(node) || (nodes_[node].parent == parent && nodes_[node].next == before)) return;
    TreeUpdate update(*this);
    Unlink(node);
    Link(node, parent, before);
}

void TXTVNodes::DeleteNode(TreeNode top) {
    if (!IsValidNode(top)) return;
    TreeUpdate update(*this);

    const bool focusGoes = IsDescendantOf(focused_, top);
    const bool select = focusGoes && IsSelected(focused_);
    TreeNode successor = kNoNode;
    if (focusGoes) {
        successor = NextOutside(top, kNoNode);
        if (!successor && nodes_[top].previous) {
            successor = nodes_[top].previous;
            while (nodes_[successor].flags & kExpanded && nodes_[successor].lastChild)
                successor = nodes_[successor].lastChild;
        }
        if (!successor) successor = nodes_[top].parent;
        while (successor && !IsShown(successor)) successor = nodes_[successor].parent;
    }

    Unlink(top);
    std::vector<TreeNode> subtree{top};
    for (std::size_t i = 0; i < subtree.size(); ++i)
        for (TreeNode child = nodes_[subtree[i]].firstChild; child; child = nodes_[child].next)
            subtree.push_back(child);
    for (TreeNode node : subtree) {
        ChangeSelected(node, false);
        if (node == anchor_) anchor_ = kNoNode;
        nodes_[node] = Node();
        nodes_[node].next = std::exchange(free_, node);
    }
    count_ -= subtree.size();

    if (focusGoes) {
        focused_ = successor;
        focusChanged_ = true;
        if (select) ChangeSelected(successor, true);
    }
}

void TXTVNodes::Clear() {
    TreeUpdate update(*this);
    nodes_ = decltype(nodes_)(1); // This also returns the memory.
    rows_ = decltype(rows_)();
    nodes_[0].flags = kExpanded;
    free_ = focused_ = anchor_ = kNoNode;
    selectionChanged_ = selectedCount_ > 0;
    count_ = selectedCount_ = 0;
    nodesChanged_ = focusChanged_ = rowsStale_ = true;
}

void TXTVNodes::Take(TXTVNodes& filled) {
    TreeUpdate update(*this);
    selectionChanged_ |= selectedCount_ > 0 || filled.selectedCount_ > 0;
    nodesChanged_ = focusChanged_ = true;
    nodes_.swap(filled.nodes_);
    rows_.swap(filled.rows_);
    free_ = filled.free_;
    count_ = filled.count_;
    selectedCount_ = filled.selectedCount_;
    focused_ = filled.focused_;
    anchor_ = filled.anchor_;
    rowsStale_ = filled.rowsStale_;
    maxShownLevel_ = filled.maxShownLevel_;
    anyChildren_ = filled.anyChildren_;
    filled.Clear();
}

void TXTVNodes::SortLevel(TreeNode parent, const std::function<bool(NodeData, NodeData)>& less) {
    std::vector<TreeNode> children;
    for (TreeNode child = nodes_[parent].firstChild; child; child = nodes_[child].next)
        children.push_back(child);
    std::stable_sort(children.begin(), children.end(),
                     [&](TreeNode a, TreeNode b) { return less(nodes_[a].Data(), nodes_[b].Data()); });
    nodes_[parent].firstChild = nodes_[parent].lastChild = kNoNode;
    for (TreeNode child : children) Link(child, parent, kNoNode);
}

void TXTVNodes::SortChildren(TreeNode top, bool recursive,
                             const std::function<bool(NodeData, NodeData)>& less) {
    if (top != kNoNode && !IsValidNode(top)) return;
    TreeUpdate update(*this);
    std::vector<TreeNode> parents{top};
    if (recursive)
        for (TreeNode node = nodes_[top].firstChild; node;
             node = nodes_[node].firstChild ? nodes_[node].firstChild : NextOutside(node, top))
            if (nodes_[node].firstChild) parents.push_back(node);
    rowsStale_ = true;
    for (TreeNode parent : parents) SortLevel(parent, less);
}

// Expanding

bool TXTVNodes::ExpandOne(TreeNode node) {
    if (IsExpanded(node)) return true;
    if (allowExpand && !allowExpand(node, nodes_[node].Data())) return false;
    if (!IsValidNode(node)) return false; // the owner may have changed the tree
    nodes_[node].flags |= kExpanded;
    nodesChanged_ = rowsStale_ = true;
    if (watcher_) watcher_->OnExpanded(node, true);
    return true;
}

bool TXTVNodes::CollapseOne(TreeNode node) {
    if (!IsExpanded(node)) return true;
    if (allowCollapse && !allowCollapse(node, nodes_[node].Data())) return false;
    if (!IsValidNode(node)) return false;
    nodes_[node].flags &= ~kExpanded;
    nodesChanged_ = rowsStale_ = true;

    if (focused_ != node && IsDescendantOf(focused_, node)) {
        const bool select = IsSelected(focused_);
        SetFocused(node);
        if (select) ChangeSelected(node, true);
    }
    if (selectedCount_ > 0)
        for (TreeNode hidden = nodes_[node].firstChild; hidden;
             hidden = nodes_[hidden].firstChild ? nodes_[hidden].firstChild : NextOutside(hidden, node))
            ChangeSelected(hidden, false);
    if (watcher_) watcher_->OnExpanded(node, false);
    return true;
}

bool TXTVNodes::Expand(TreeNode top, bool recursive) {
    TreeUpdate update(*this);
    if (top == kNoNode)
        recursive = true;
    else if (!IsValidNode(top) || !ExpandOne(top))
        return false;
    if (!recursive) return true;
    for (TreeNode node = nodes_[top].firstChild; node;) {
        const bool open = !nodes_[node].firstChild || ExpandOne(node);
        node = open && nodes_[node].firstChild ? nodes_[node].firstChild : NextOutside(node, top);
    }
    return true;
}

bool TXTVNodes::Collapse(TreeNode top, bool recursive) {
    TreeUpdate update(*this);
    if (top == kNoNode)
        recursive = true;
    else if (!IsValidNode(top) || !CollapseOne(top))
        return false;
    if (!recursive) return true;
    for (TreeNode node = nodes_[top].firstChild; node;) {
        CollapseOne(node);
        node = nodes_[node].firstChild ? nodes_[node].firstChild : NextOutside(node, top);
    }
    return true;
}

void TXTVNodes::ToggleExpandAll() {
    const auto& rows = Rows();
    const bool closed = std::any_of(rows.begin(), rows.end(),
                                    [&](TreeNode node) { return HasChildren(node) && !IsExpanded(node); });
    closed ? Expand(kNoNode, true) : Collapse(kNoNode, true);
}

void TXTVNodes::Show(TreeNode node) {
    TreeUpdate update(*this);
    for (TreeNode parent = GetParent(node); parent; parent = GetParent(parent)) ExpandOne(parent);
}

void TXTVNodes::ExpandToChecked() {
    TreeUpdate update(*this);
    ForEachNode([&](TreeNode node) {
        if (IsChecked(node)) Show(node);
        return true;
    });
}

// Selection and focus

void TXTVNodes::ChangeSelected(TreeNode node, bool selected) {
    if (!IsValidNode(node) || IsSelected(node) == selected) return;
    nodes_[node].flags ^= kSelected;
    selected ? ++selectedCount_ : --selectedCount_;
    selectionChanged_ = true;
}

void TXTVNodes::SetSelected(TreeNode node, bool selected) {
    if (!IsValidNode(node) || IsSelected(node) == selected) return;
    TreeUpdate update(*this);
    if (selected && !multiSelect_) ClearSelection();
    ChangeSelected(node, selected);
    if (node == focused_) focusChanged_ = true;
}

void TXTVNodes::SelectRange(int first, int last, bool selected) {
    if (first > last) std::swap(first, last);
    const auto& rows = Rows();
    const int count = static_cast<int>(rows.size());
    last = std::min(last, count - 1);
    const auto isCovered = [&](TreeNode heading) {
        const TreeNode next = NextOutside(heading, kNoNode);
        return (next ? NodeToRow(next) : count) <= last + 1;
    };
    const bool isOfGroups = IsFullRow(RowToNode(first)) && IsFullRow(RowToNode(last));
    for (int row = std::max(first, 0); row <= last; ++row)
        if (!selected || isOfGroups || !IsFullRow(rows[row]) || isCovered(rows[row]))
            ChangeSelected(rows[row], selected);
}

void TXTVNodes::SelectAll() {
    if (!multiSelect_) return;
    TreeUpdate update(*this);
    SelectRange(0, RowCount() - 1, true);
}

void TXTVNodes::ClearSelection() {
    TreeUpdate update(*this);
    if (selectedCount_ > 0) ChangeSelected(focused_, false); // mostly the only one
    for (std::size_t node = 1; selectedCount_ > 0; ++node) ChangeSelected(static_cast<TreeNode>(node), false);
}

void TXTVNodes::SelectAlone(TreeNode node) {
    if (selectedCount_ != 1 || !IsSelected(node)) ClearSelection();
    ChangeSelected(node, true);
}

void TXTVNodes::SetMultiSelect(bool on) {
    if (multiSelect_ == on) return;
    multiSelect_ = on;
    if (!on) ClearSelection();
}

std::vector<TreeNode> TXTVNodes::GetSelected() const {
    std::vector<TreeNode> selected;
    if (selectedCount_ == 1 && IsSelected(focused_)) return {focused_};
    selected.reserve(selectedCount_);
    if (selectedCount_ > 0)
        ForEachNode([&](TreeNode node) {
            if (IsSelected(node)) selected.push_back(node);
            return selected.size() < selectedCount_;
        });
    return selected;
}

void TXTVNodes::SetFocused(TreeNode node) {
    if (!IsValidNode(node)) node = kNoNode;
    if (node == focused_) return;
    TreeUpdate update(*this);
    focused_ = node;
    focusChanged_ = true;
}

TreeNode TXTVNodes::SelectRow(int row, Select mode, Qt::KeyboardModifiers keys) {
    TreeUpdate update(*this);
    if (!multiSelect_) {
        mode = Select::SelectAndFocus;
        keys = {};
    }
    const int rows = RowCount();
    if (row < 0 || rows == 0) {
        ClearSelection();
        SetFocused(kNoNode);
        anchor_ = kNoNode;
        return kNoNode;
    }
    row = std::min(row, rows - 1);
    const TreeNode node = rows_[row];
    if (mode == Select::FocusOnly) {
        SetFocused(node);
        return node;
    }

    const bool ctrl = keys & Qt::ControlModifier;
    const int from = keys & Qt::ShiftModifier ? NodeToRow(focused_) : -1; // where a range would start
    if (from < 0) {
        ctrl && !(keys & Qt::ShiftModifier) ? ChangeSelected(node, !IsSelected(node)) : SelectAlone(node);
        // The heading of a group would still represent the row that the user has taken out.
        for (TreeNode above = GetParent(node); above && !IsSelected(node); above = GetParent(above))
            if (IsFullRow(above)) ChangeSelected(above, false);
        anchor_ = kNoNode;
    } else if (ctrl) {
        SelectRange(from, row, true);
        anchor_ = kNoNode;
    } else {
        if (NodeToRow(anchor_) < 0) {
            ClearSelection();
            anchor_ = focused_;
        }
        const int anchor = NodeToRow(anchor_);
        SelectRange(anchor, from, false);
        SelectRange(anchor, row, true);
    }
    if (mode != Select::SelectOnly) SetFocused(node);
    return node;
}

bool TXTVNodes::SelectNode(TreeNode node) {
    if (!IsValidNode(node)) return false;
    TreeUpdate update(*this);
    Show(node);
    SelectAlone(node);
    anchor_ = kNoNode;
    SetFocused(node);
    return true;
}

// Check boxes

void TXTVNodes::SetChecked(TreeNode node, bool checked) {
    if (!HasCheckBox(node) || IsChecked(node) == checked) return;
    if (allowCheck && !allowCheck(node, nodes_[node].Data(), checked)) return;
    SetFlag(node, kChecked, checked);
    if (watcher_) watcher_->OnChecked(node, checked);
}

void TXTVNodes::SetCheckedTree(TreeNode top, bool checked) {
    if (top != kNoNode && !IsValidNode(top)) return;
    TreeUpdate update(*this);
    for (TreeNode node = top ? top : nodes_[0].firstChild; node;
         node = nodes_[node].firstChild ? nodes_[node].firstChild : NextOutside(node, top))
        if (HasCheckBox(node)) SetFlag(node, kChecked, checked);
}

void TXTVNodes::CheckDataList(std::span<const NodeData> data, bool uncheckOthers) {
    TreeUpdate update(*this);
    std::unordered_set<std::uint64_t> wanted;
    for (const NodeData& each : data) wanted.insert(each.Key());
    ForEachNode([&](TreeNode node) {
        const bool found = wanted.contains(nodes_[node].Data().Key());
        if (HasCheckBox(node) && (found || uncheckOthers)) SetFlag(node, kChecked, found);
        return true;
    });
}

std::vector<NodeData> TXTVNodes::GetCheckedList() const {
    std::vector<NodeData> checked;
    ForEachNode([&](TreeNode node) {
        if (IsChecked(node)) checked.push_back(nodes_[node].Data());
        return true;
    });
    return checked;
}

}
