#pragma once

#include <Qt>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "core/platform/Memory.h"

namespace mailer {

// What a node represents: a pointer to an object of the owner, or a number such as a message's key. Read a
// pointer back with exactly the type that was stored.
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

// The number of a node, which stays the same until the node is deleted. 0 means "none"; as a parent it means
// the top level.
using TreeNode = std::int32_t;
inline constexpr TreeNode kNoNode = 0;

// Receives notifications about changes of the nodes. The tree view implements it.
class TreeNodesWatcher {
public:
    virtual ~TreeNodesWatcher() = default;
    virtual void OnNodesChanged() = 0; // rows were added, removed or moved, or many have changed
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
// TreeUpdate cost one pass. For a number that is no node, queries return an empty value and changes do
// nothing. Used by one thread at a time.
class TXTVNodes {
public:
    TXTVNodes();
    virtual ~TXTVNodes() = default;
    TXTVNodes(const TXTVNodes&) = delete;
    TXTVNodes& operator=(const TXTVNodes&) = delete;

    void SetWatcher(TreeNodesWatcher* watcher) { watcher_ = watcher; }

    // Building. Unless stated otherwise, a new node becomes the last child of its parent.
    TreeNode AddChild(TreeNode parent, NodeData data);
    void AddChildren(TreeNode parent, std::span<const NodeData> data);
    TreeNode InsertBefore(TreeNode node, NodeData data);
    void Reserve(std::size_t nodes); // saves time before many nodes are added

    // Makes these the only children of the parent, in this order. A present child whose data is in the list
    // keeps its number, selection, check mark, expansion and children. The others are deleted.
    void AssignChildren(TreeNode parent, std::span<const NodeData> data);

    enum class MoveAs {
        Child,   // last child of the target
        Sibling, // takes the target's place, which moves towards where the node came from
    };
    // Returns false if the node would become its own descendant.
    bool MoveNode(TreeNode node, TreeNode target, MoveAs as);
    // Moves the node with its descendants before the child `before` of `parent`, or to the end if that is
    // kNoNode. `parent` must not be a descendant of the node.
    void PlaceNode(TreeNode node, TreeNode parent, TreeNode before);
    // If the focus was in the deleted branch, it moves to the row that takes its place.
    void DeleteNode(TreeNode node);
    void Clear();
    // Replaces all nodes with those of another tree, which another thread may have filled. The numbers stay
    // valid.
    void Take(TXTVNodes& filled);

    // Sorts the children of a node, or the top level, by `less` over their data; equal ones keep their order.
    void SortChildren(TreeNode node, bool recursive, const std::function<bool(NodeData, NodeData)>& less);

    // Structure.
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
    bool IsDescendantOf(TreeNode node, TreeNode ancestor) const; // true for the same node
    TreeNode FindNodeByData(NodeData data) const;

    // Tree order is a node, its children, and then its next sibling, including collapsed branches. For
    // kNoNode, these return the first and the last node of the tree.
    TreeNode NextInTree(TreeNode node) const;
    TreeNode PrevInTree(TreeNode node) const;

    // Calls visit(node) for every node in tree order, until it returns false.
    template <class F>
    void ForEachNode(F visit) const {
        for (TreeNode node = NextInTree(kNoNode); node; node = NextInTree(node))
            if (!visit(node)) return;
    }
    // Returns the first node for which matches(node) is true. The search begins at `start`, continues at the
    // other end of the tree and visits each node once.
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

    // Rows are the nodes whose ancestors are all expanded. They are counted from 0, and -1 means none.
    int RowCount() const { return static_cast<int>(Rows().size()); }
    TreeNode RowToNode(int row) const;
    int NodeToRow(TreeNode node) const;
    bool IsShown(TreeNode node) const; // does not rebuild the list of rows
    int GetMaxShownLevel() const { return Rows(), maxShownLevel_; }
    bool AnyChildren() const { return Rows(), anyChildren_; } // whether any row has children

    // Expanding. The owner can refuse it through these functions, and can add the children in allowExpand.
    std::function<bool(TreeNode, NodeData)> allowExpand;
    std::function<bool(TreeNode, NodeData)> allowCollapse;
    bool IsExpanded(TreeNode node) const { return Valid(node).flags & kExpanded; }
    // Both return whether the node is now in the requested state. kNoNode means all nodes.
    bool Expand(TreeNode node, bool recursive = false);
    // If a descendant had the focus or was selected, the node takes that over.
    bool Collapse(TreeNode node, bool recursive = false);
    void ToggleExpandAll();   // expands all nodes if any row is collapsed, otherwise collapses all
    void Show(TreeNode node); // expands its ancestors
    void ExpandToChecked();

    // Selection and focus.
    enum class Select {
        FocusOnly,
        SelectAndFocus,
        SelectOnly, // the focus stays
    };
    // Acts like a click on the row while these keys are held: Ctrl toggles the row, and Shift selects
    // everything from the anchor to it. The heading of a group represents all its rows, so Shift selects it
    // only with all of them, or in a range from heading to heading. A row below 0 clears selection and focus,
    // and one past the end means the last row. Returns the row's node.
    TreeNode SelectRow(int row, Select mode, Qt::KeyboardModifiers keys = {});
    // Expands the node's ancestors, focuses it and selects only it. Returns false if there is no such node.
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
    // Returns the data of the focused node, or an empty value unless that node is selected.
    NodeData GetFocusedData() const { return IsSelected(focused_) ? GetData(focused_) : NodeData(); }

    // Check boxes. Only SetChecked asks allowCheck, with which the owner can refuse the change.
    std::function<bool(TreeNode, NodeData, bool checked)> allowCheck;
    bool HasCheckBox(TreeNode node) const { return Valid(node).flags & kCheckBox; }
    void SetHasCheckBox(TreeNode node, bool on) { SetFlag(node, kCheckBox, on); }
    bool IsChecked(TreeNode node) const { return Valid(node).flags & kChecked; }
    void SetChecked(TreeNode node, bool checked);
    void SetCheckedTree(TreeNode node, bool checked); // with its descendants; kNoNode means all nodes
    void CheckDataList(std::span<const NodeData> data, bool uncheckOthers);
    std::vector<NodeData> GetCheckedList() const;

    // A full row is a single cell across all columns, such as the heading of a group.
    bool IsFullRow(TreeNode node) const { return Valid(node).flags & kFullRow; }
    void SetFullRow(TreeNode node, bool on) { SetFlag(node, kFullRow, on); }

    // Between these calls the watcher is not notified; afterwards it is notified once of all changes. Prefer
    // TreeUpdate.
    void BeginUpdate() { ++updating_; }
    void EndUpdate();
    bool IsUpdating() const { return updating_ > 0; }
    // Call this when the data that the node shows has changed. It repaints the row.
    void NodeChanged(TreeNode node);

private:
    enum Flag : std::uint16_t {
        kUsed = 1 << 0,
        kSelected = 1 << 1,
        kExpanded = 1 << 2,
        kFullRow = 1 << 3,
        kCheckBox = 1 << 4,
        kChecked = 1 << 5,
    };
    struct Node {
        NodeData Data() const { return NodeData(std::uint64_t{highData} << 32 | lowData); }

        std::uint32_t lowData = 0, highData = 0; // in halves, which need no padding
        TreeNode parent = kNoNode;
        TreeNode firstChild = kNoNode;
        TreeNode lastChild = kNoNode;
        TreeNode next = kNoNode; // for a deleted node, the next deleted one
        TreeNode previous = kNoNode;
        mutable std::int32_t row = -1; // valid only if rows_ has the node there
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
