#pragma once

#include <Qt>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "core/platform/Memory.h"

namespace mailer {

// What a node represents: an object of the owner, or a number such as a message's key. Never freed here. An
// object is read back as the very type it was given as.
class NodeData {
public:
    constexpr NodeData() = default;
    constexpr explicit NodeData(std::uint64_t key) : value_(key) {}
    template <class T>
    NodeData(T* object) : value_(reinterpret_cast<std::uintptr_t>(object)) {}

    template <class T>
    T* To() const {
        return reinterpret_cast<T*>(static_cast<std::uintptr_t>(value_));
    }
    constexpr std::uint64_t Key() const { return value_; }
    constexpr explicit operator bool() const { return value_ != 0; }
    constexpr bool operator==(const NodeData&) const = default;

private:
    std::uint64_t value_ = 0;
};

// Nodes are numbers, which stay the same until the node is deleted. 0 means "none" and, where a parent is
// asked for, "top level".
using TreeNode = std::int32_t;
inline constexpr TreeNode kNoNode = 0;

// Hears what happens to the nodes; the view is one.
class TreeNodesWatcher {
public:
    virtual ~TreeNodesWatcher() = default;
    virtual void OnNodesChanged() = 0; // rows came, went or moved, or many were changed
    virtual void OnNodeChanged(TreeNode node) = 0;
    virtual void OnFocusChanged() = 0;
    virtual void OnSelectionChanged() = 0;
    virtual void OnExpanded(TreeNode node, bool expanded) = 0;
    virtual void OnChecked(TreeNode node, bool checked) = 0;
};

// The nodes of a tree or list with their rows, selection, focus and check boxes.
//
// A node costs 36 bytes and no allocation; adding and deleting take the same time however many there are. The
// list of shown rows is rebuilt when a row is first requested after a change, so that many changes in one
// TreeUpdate cost one pass. A number that names no node is harmless: questions give nothing, changes do
// nothing. Used by one thread at a time.
class TXTVNodes {
public:
    TXTVNodes();
    virtual ~TXTVNodes() = default;
    TXTVNodes(const TXTVNodes&) = delete;
    TXTVNodes& operator=(const TXTVNodes&) = delete;

    void SetWatcher(TreeNodesWatcher* watcher) { watcher_ = watcher; }

    // Building. A new node comes last among the children of its parent, unless another place is named.
    TreeNode AddChild(TreeNode parent, NodeData data);
    void AddChildren(TreeNode parent, std::span<const NodeData> data);
    TreeNode InsertBefore(TreeNode node, NodeData data);
    void Reserve(std::size_t nodes); // when the number is known before many are added

    // Sets exactly these children of the parent, in order. A child whose data is in the list again keeps
    // its number, selection, check, expansion and own children; the others are deleted.
    void AssignChildren(TreeNode parent, std::span<const NodeData> data);

    enum class MoveAs {
        Child,   // last child of the target
        Sibling, // takes the target's place, which moves towards where the node came from
    };
    // False if the node would be below itself.
    bool MoveNode(TreeNode node, TreeNode target, MoveAs as);
    // Puts the node, with everything under it, before a child of `parent`, or last if that is kNoNode. The
    // parent must not be under the node.
    void PlaceNode(TreeNode node, TreeNode parent, TreeNode before);
    // The focus goes to the row that takes the deleted one's place, and so does its selection.
    void DeleteNode(TreeNode node);
    void Clear();
    // Replaces all nodes with those of another tree, which another thread may have filled. The numbers stay
    // valid.
    void Take(TXTVNodes& filled);

    // Sorts the children of a node, or the top level, by `less` over their data; equal ones keep their order.
    void SortChildren(TreeNode node, bool recursive, const std::function<bool(NodeData, NodeData)>& less);

    // The tree.
    std::size_t GetCount() const { return count_; }
    bool IsValidNode(TreeNode node) const {
        return node > 0 && static_cast<std::size_t>(node) < nodes_.size() && nodes_[node].flags & kUsed;
    }
    NodeData GetData(TreeNode node) const { return IsValidNode(node) ? nodes_[node].Data() : NodeData(); }
    int GetLevel(TreeNode node) const { return Valid(node).level; } // 1 at the top
    TreeNode GetParent(TreeNode node) const { return Valid(node).parent; }
    TreeNode GetFirstChild(TreeNode node) const { return ValidOrRoot(node).firstChild; }
    TreeNode GetLastChild(TreeNode node) const { return ValidOrRoot(node).lastChild; }
    TreeNode GetNextSibling(TreeNode node) const { return Valid(node).next; }
    TreeNode GetPrevSibling(TreeNode node) const { return Valid(node).previous; }
    bool HasChildren(TreeNode node) const { return Valid(node).firstChild != kNoNode; }
    bool IsDescendantOf(TreeNode node, TreeNode ancestor) const; // also of itself
    TreeNode FindNodeByData(NodeData data) const;

    // In tree order, nodes in collapsed branches too: a node, its children, its next sibling.
    TreeNode NextInTree(TreeNode node) const;
    TreeNode PrevInTree(TreeNode node) const; // of kNoNode the last one

    // Calls visit(node) for every node in tree order, until it answers false.
    template <class F>
    void ForEachNode(F visit) const {
        for (TreeNode node = NextInTree(kNoNode); node; node = NextInTree(node))
            if (!visit(node)) return;
    }
    // The first node for which matches(node) is true, seen from `start` on and once around.
    template <class F>
    TreeNode SearchRows(TreeNode start, bool backwards, bool skipStart, F matches) const {
        const auto step = [&](TreeNode node) {
            const TreeNode next = backwards ? PrevInTree(node) : NextInTree(node);
            return next ? next : backwards ? PrevInTree(kNoNode) : NextInTree(kNoNode);
        };
        if (!IsValidNode(start)) {
            start = step(kNoNode);
            skipStart = false;
        }
        TreeNode node = skipStart ? step(start) : start;
        for (std::size_t i = 0; node && i < count_; ++i, node = step(node))
            if (matches(node)) return node;
        return kNoNode;
    }

    // Rows: the nodes whose ancestors are all expanded, from 0. -1 is no row.
    int RowCount() const { return static_cast<int>(Rows().size()); }
    TreeNode RowToNode(int row) const;
    int NodeToRow(TreeNode node) const;
    bool IsShown(TreeNode node) const; // needs no list of rows
    int GetMaxShownLevel() const { return Rows(), maxShownLevel_; }
    bool AnyChildren() const { return Rows(), anyChildren_; } // of a shown node

    // Expanding. The owner may refuse, or add the children just then.
    std::function<bool(TreeNode, NodeData)> allowExpand;
    std::function<bool(TreeNode, NodeData)> allowCollapse;
    bool IsExpanded(TreeNode node) const { return Valid(node).flags & kExpanded; }
    // True when the node ends up as asked. kNoNode means all nodes.
    bool Expand(TreeNode node, bool recursive = false);
    // A focus or selection inside goes to the node.
    bool Collapse(TreeNode node, bool recursive = false);
    void ToggleExpandAll();   // expands all when anything shown is collapsed
    void Show(TreeNode node); // expands what hides it
    void ExpandToChecked();

    // Selection and focus.
    enum class Select {
        FocusOnly,
        SelectAndFocus,
        SelectOnly, // the focus stays
    };
    // As a click on the row does with these keys held: Ctrl toggles it, Shift selects from the anchor to it.
    // A row below 0 clears selection and focus, one past the end is the last. Returns its node.
    TreeNode SelectRow(int row, Select mode, Qt::KeyboardModifiers keys = {});
    // Shows the node, selects it alone and focuses it; false for no node.
    bool SelectNode(TreeNode node);
    bool IsSelected(TreeNode node) const { return Valid(node).flags & kSelected; }
    void SetSelected(TreeNode node, bool selected);
    void SelectAll();
    void ClearSelection();
    void SetMultiSelect(bool on);
    bool IsMultiSelect() const { return multiSelect_; }
    std::size_t SelectedCount() const { return selectedCount_; }
    std::vector<TreeNode> GetSelected() const; // in tree order
    TreeNode GetFocused() const { return focused_; }
    void SetFocused(TreeNode node);
    // Of the focused node when it is selected.
    NodeData GetFocusedData() const { return IsSelected(focused_) ? GetData(focused_) : NodeData(); }

    // Check boxes. The owner may refuse a change that SetChecked makes; the others do not ask.
    std::function<bool(TreeNode, NodeData, bool checked)> allowCheck;
    bool HasCheckBox(TreeNode node) const { return Valid(node).flags & kCheckBox; }
    void SetHasCheckBox(TreeNode node, bool on) { SetFlag(node, kCheckBox, on); }
    bool IsChecked(TreeNode node) const { return Valid(node).flags & kChecked; }
    void SetChecked(TreeNode node, bool checked);
    void SetCheckedTree(TreeNode node, bool checked); // with all under it; kNoNode for every node
    void CheckDataList(std::span<const NodeData> data, bool uncheckOthers);
    std::vector<NodeData> GetCheckedList() const;

    // A disabled node is greyed, and the arrow keys pass over it.
    bool IsDisabled(TreeNode node) const { return Valid(node).flags & kDisabled; }
    void SetDisabled(TreeNode node, bool on) { SetFlag(node, kDisabled, on); }
    // One cell across all columns, for the heading of a group.
    bool IsFullRow(TreeNode node) const { return Valid(node).flags & kFullRow; }
    void SetFullRow(TreeNode node, bool on) { SetFlag(node, kFullRow, on); }

    // Between the two the watcher hears nothing, then once what came of it. Better: TreeUpdate.
    void BeginUpdate() { ++updating_; }
    void EndUpdate();
    bool IsUpdating() const { return updating_ > 0; }
    // The owner's data changed: the row is repainted.
    void NodeChanged(TreeNode node);

private:
    enum Flag : std::uint16_t {
        kUsed = 1 << 0,
        kSelected = 1 << 1,
        kExpanded = 1 << 2,
        kFullRow = 1 << 3,
        kCheckBox = 1 << 4,
        kChecked = 1 << 5,
        kDisabled = 1 << 6,
    };
    struct Node {
        NodeData Data() const { return NodeData(std::uint64_t{highData} << 32 | lowData); }

        std::uint32_t lowData = 0, highData = 0; // in halves, which need no padding
        TreeNode parent = kNoNode;
        TreeNode firstChild = kNoNode;
        TreeNode lastChild = kNoNode;
        TreeNode next = kNoNode; // of a free node the next free one
        TreeNode previous = kNoNode;
        mutable std::int32_t row = -1; // right only when the list of rows agrees
        std::uint32_t level : 24 = 0;
        std::uint32_t flags : 8 = 0;
    };

    const Node& Valid(TreeNode node) const { return IsValidNode(node) ? nodes_[node] : kNothing; }
    const Node& ValidOrRoot(TreeNode node) const { return node == kNoNode ? nodes_[0] : Valid(node); }
    const platform::LargeVector<TreeNode>& Rows() const;
    TreeNode LastInSubtree(TreeNode node) const;
    TreeNode NextOutside(TreeNode node, TreeNode top) const; // skips the node's subtree, stays under `top`

    TreeNode Allocate(NodeData data);
    void Link(TreeNode node, TreeNode parent, TreeNode before); // kNoNode: as the last child
    void Unlink(TreeNode node);
    void Relevel(TreeNode node);
    void SortLevel(TreeNode parent, const std::function<bool(NodeData, NodeData)>& less);
    void SetFlag(TreeNode node, Flag flag, bool on);
    void ChangeSelected(TreeNode node, bool selected); // sends no notification
    bool ExpandOne(TreeNode node);
    bool CollapseOne(TreeNode node);
    void SelectRange(int first, int last, bool selected);
    void SelectAlone(TreeNode node);

    static const Node kNothing;

    platform::LargeVector<Node> nodes_; // [0] is the hidden root
    TreeNode free_ = kNoNode;
    std::size_t count_ = 0;
    std::size_t selectedCount_ = 0;
    TreeNode focused_ = kNoNode;
    TreeNode anchor_ = kNoNode; // where a selection with Shift began
    bool multiSelect_ = true;

    mutable platform::LargeVector<TreeNode> rows_;
    mutable bool rowsStale_ = false;
    mutable int maxShownLevel_ = 0;
    mutable bool anyChildren_ = false;

    TreeNodesWatcher* watcher_ = nullptr;
    int updating_ = 0;
    bool nodesChanged_ = false, focusChanged_ = false, selectionChanged_ = false;
};

class TreeUpdate {
public:
    explicit TreeUpdate(TXTVNodes& nodes) : nodes_(nodes) { nodes_.BeginUpdate(); }
    ~TreeUpdate() { nodes_.EndUpdate(); }
    TreeUpdate(const TreeUpdate&) = delete;
    TreeUpdate& operator=(const TreeUpdate&) = delete;

private:
    TXTVNodes& nodes_;
};

}
