#pragma once

#include <QAbstractScrollArea>
#include <QBasicTimer>
#include <QDeadlineTimer>
#include <QPointer>
#include <QStringList>
#include <chrono>
#include <functional>
#include <memory>
#include <vector>

#include "ui/tree/InplaceEditor.h"
#include "ui/tree/TreeColumns.h"
#include "ui/tree/TreeNodes.h"

class QMimeData;

namespace mailer {

class TreeHeader;

enum TXTVOption : std::uint16_t {
    xtoMultiSelect = 1 << 0,
    xtoQuickSearch = 1 << 1,   // typing selects the first node that starts with the text
    xtoDrawTreeLines = 1 << 2, // the first column is indented by level, with buttons to expand
    xtoHotTrack = 1 << 4,      // the cell under the mouse looks like a link
    xtoCtrlHotTrack = 1 << 5,  // the same while Ctrl alone is held
    xtoAltHotTrack = 1 << 6,
    xtoHeaderHotTrack = 1 << 7,
    xtoHeaderClickSort = 1 << 9,
    xtoMultiSort = 1 << 10,     // Ctrl+click on a caption adds a sort key
    xtoCheckChildren = 1 << 11, // a check also applies to all descendants; Ctrl inverts this
    xtoAltDrag = 1 << 12,       // Alt+drag works where dragging is off
    xtoMoveColumns = 1 << 13,   // captions can be dragged, and columns chosen in the header's menu
};
Q_DECLARE_FLAGS(TXTVOptions, TXTVOption)
Q_DECLARE_OPERATORS_FOR_FLAGS(TXTVOptions)

enum class TreePart { None, Indent, Expander, CheckBox, Text }; // a glyph belongs to the text

// The result of a hit test.
struct TreeHit {
    int row = -1;
    TreeNode node = kNoNode;
    int column = -1; // position; -1 right of the last one
    TreePart part = TreePart::None;
};

// Something dragged over or dropped on a view.
struct TreeDrop {
    enum class Place { On, Before, After };
    TreeNode node = kNoNode;      // under the mouse; none below the last row
    Place place = Place::On;      // Before and After only where reordering is on
    TXTreeView* source = nullptr; // the view of this program that nodes come from
    // Local files. Within this program they are listed only at the drop itself, and not for dragged nodes,
    // because asking for them may write them.
    QStringList files;
    bool hasUrls = false; // files or links that do not come from a view
    Qt::KeyboardModifiers keys;
    Qt::DropAction proposed = Qt::MoveAction; // nodes move and files are copied, unless keys say otherwise
};

// The tree and list control of all windows. A TXTVColumns supplies columns and texts, and a TXTVNodes holds
// the nodes.
//
//     class TaskColumns : public TXTVColumns { QString GetText(...) const override { ... } };
//     auto* tasks = new TXTreeView(parent);
//     tasks->SetColumns(std::make_unique<TaskColumns>());
//     tasks->Columns().AddColumn(kName, 200, tr("Name"));
//     TreeUpdate update(tasks->Nodes());
//     for (Task& task : list) tasks->Nodes().AddChild(kNoNode, &task);
//
// It scrolls by rows, asks only for the texts of rows in view, and is as quick with a million rows as with
// ten. Keys: arrows, Page Up and Down, Home and End move (with Shift selecting, with Ctrl not); Left and
// Right also collapse and expand, as do - and +, with Ctrl for everything below, and * for all; Space checks
// or selects; F2 edits; typing searches.
class TXTreeView : public QAbstractScrollArea, private TreeNodesWatcher {
    Q_OBJECT

public:
    explicit TXTreeView(QWidget* parent = nullptr);
    ~TXTreeView() override;

    TXTVNodes& Nodes() { return *nodes_; }
    const TXTVNodes& Nodes() const { return *nodes_; }
    void SetNodes(std::unique_ptr<TXTVNodes> nodes);
    TXTVColumns& Columns() { return *columns_; }
    const TXTVColumns& Columns() const { return *columns_; }
    void SetColumns(std::unique_ptr<TXTVColumns> columns);

    TXTVOptions Options() const { return options_; }
    void SetOptions(TXTVOptions options);
    void SetOption(TXTVOption option, bool on = true) { SetOptions(options_.setFlag(option, on)); }
    void SetShowHeader(bool on);
    void SetCheckboxes(bool on);      // reserves the space; each node decides whether it has one
    void SetMaxAutoLevel(int levels); // the first column grows by at most this many indents; 5 at first
    void SetRowShading(int percent);  // tints every second row with the selection's colour; 0 is off
    void SetShowSelectionAsFocused(
        bool on); // for lists that are operated while another control has the focus
    void SetRightArrowMovesDown(bool on) { rightMovesDown_ = on; } // on nodes without children
    void SetSearchAnywhere(bool on) { searchAnywhere_ = on; } // typing also matches in the middle of a text

    void SetEveryClickCounts(bool on) { everyClickCounts_ = on; } // see ItemClicked

    // Sets what the view shows while it has no rows. Use different texts for "nothing here" and "nothing
    // matches", and none while loading.
    void SetEmptyState(const QIcon& glyph, const QString& text);
    const QString& EmptyText() const { return emptyText_; }

    // These select a node and scroll it into view.
    void SelectNode(TreeNode node, bool center = false);
    void SelectData(NodeData data) { SelectNode(nodes_->FindNodeByData(data)); }
    TreeNode GetFocused() const { return nodes_->GetFocused(); }
    NodeData GetFocusedData() const { return nodes_->GetFocusedData(); }
    // FocusedItemChanged is emitted 50 ms after the last movement, so that holding an arrow key loads nothing
    // on the way. This emits it at once.
    void FocusItemNow();

    // Geometry, in the coordinates of viewport().
    TreeHit GetNodeAt(QPoint point);
    // Returns what the user saw there when clicking. While the program was busy, or a moment before, other
    // rows may have come to this place. There is no hit if what was there has gone.
    TreeHit GetClicked(const QMouseEvent& click);
    // Returns whether the mouse is pressed on a row, also before the view receives the click.
    bool IsRowPressed();
    QRect GetCellRect(TreeNode node, int column); // column -1: the row; no node: the caption
    int TopRow();
    int VisibleRows(); // that fit completely
    void ScrollToRow(int row);
    void ScrollToFocused(bool center = false);
    int DisplayWidth(int column) const; // the first one with indent and check box
    void AutoSizeColumn(int column);
    // Call this after the row heights, the font or the columns' answers have changed.
    void Recalc();

    // In-place editing. These return false if the cell cannot be edited or an open editor refuses to close.
    bool EditCell(TreeNode node, int column);
    bool EndEdit(bool cancel = false);
    // Lets Up and Down in an editor store its text and edit the same column of the next row.
    void SetEditsRowByRow(bool on) { editsRowByRow_ = on; }
    TXTInplaceEditor* Editor() const { return editor_.get(); }

    // Dragging out. Without makeDragData, nodes can be dropped only on views of this program.
    void SetDragAllowed(bool on) { dragAllowed_ = on; }
    std::function<std::unique_ptr<QMimeData>()> makeDragData;
    // Dropping in. acceptDrop returns what a drop would do, or Qt::IgnoreAction; drop carries it out.
    std::function<Qt::DropAction(const TreeDrop&)> acceptDrop;
    std::function<void(const TreeDrop&, Qt::DropAction)> drop;
    void SetReordering(bool on) { reordering_ = on; } // drops between rows, too

    // The owner may refuse this. An unset function allows everything.
    std::function<bool(int columnId)> allowSort;
    // Returns whether keys that move the focus pass over this row, for example because it is about to vanish.
    // An unset function stops at every row.
    std::function<bool(TreeNode)> passesOver;

signals:
    // The data of the focused node, if it is selected. Delayed, see FocusItemNow.
    void FocusedItemChanged(mailer::NodeData data);
    void SelectionChanged();
    // A double click, or Return on a node without children.
    void ItemActivated(mailer::TreeNode node, int columnId);
    // A click without Shift and Ctrl on a special part, or on the text of the node that had the focus before.
    void ItemClicked(mailer::TreeNode node, int columnId, mailer::TreePart part);
    void ItemExpanded(mailer::TreeNode node, bool expanded);
    void ItemChecked(mailer::TreeNode node, bool checked); // one by one, not by SetCheckedTree
    void CheckClicked();                                   // after every check by the user
    void HeaderClicked(int columnId);
    // If connected, replaces the column menu of xtoMoveColumns.
    void HeaderMenuRequested(QPoint globalPosition);
    // Emitted for the mouse and the menu key, after the row under the mouse was selected.
    void MenuRequested(QPoint globalPosition, mailer::TreeNode node);

protected:
    bool event(QEvent* event) override;
    bool viewportEvent(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    QVariant inputMethodQuery(Qt::InputMethodQuery query) const override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override; // of the open editor
    QSize sizeHint() const override;

private:
    friend class TreeHeader;
    friend class TXTVColumns;

    static constexpr int kIndentStep = 16;
    static constexpr int kLongestMove = 1000; // ms until the rows of a large folder are sorted

    // A row to keep in place, and how many rows below the top it was.
    struct Anchor {
        TreeNode node = kNoNode;
        NodeData data;
        int offset = 0;
    };
    // What has been in view since some time.
    struct Sight {
        struct Row {
            int bottom = 0;
            TreeNode node = kNoNode;
            NodeData data;
        };
        std::chrono::steady_clock::time_point since;
        std::vector<Row> rows;
    };
    // The parts of the first column in one row, from its leading edge.
    struct Prefix {
        int indent = 0;
        int check = 0;
        int expander = 0; // where its button begins; -1 without one
    };
    struct Press {
        TreeHit hit;
        QPoint point;
        Qt::KeyboardModifiers keys;
        bool active = false;
        bool hadFocus = false;    // the node, before the press
        bool selectLater = false; // a selected row was pressed: it may be dragged with the others
        bool isDouble = false;    // the second press of a double click
        NodeData data;            // of the node
    };

    void OnNodesChanged() override;
    void OnNodeChanged(TreeNode node) override;
    void OnFocusChanged() override;
    void OnSelectionChanged() override;
    void OnExpanded(TreeNode node, bool expanded) override;
    void OnChecked(TreeNode node, bool checked) override;

    // Geometry. Everything is computed from the leading edge and mirrored last.
    void ScheduleLayout();
    void EnsureLayout();
    void UpdateScrollBars();
    void PlaceHeader();
    int RowHeight(int row) const;
    int RowsFitting(int fromRow, int step) const; // completely, downwards (1) or upwards (-1)
    void RememberRows();
    void RestoreRows();
    void RememberSight();
    // Call this before the user moves rows by scrolling, expanding or sorting. GetClicked then returns what
    // is there afterwards, without the time to respond that a change by the program needs.
    void ExpectMove() { expectedMove_.setRemainingTime(kLongestMove); }
    int SpareWidthOf(int column) const;
    int CheckWidth() const;
    int AutoIndentWidth() const;
    int TotalWidth() const;
    int ColumnStart(int column) const;
    Prefix GetPrefix(TreeNode node) const;
    QRect RowRect(int row);
    QRect Mirrored(const QRect& rect) const;
    QPoint Mirrored(QPoint point) const;
    TreeLook LookOf(TreeNode node, int columnId) const;
    int GlyphRoom(TreeNode node, int columnId) const;
    int CellWidth(TreeNode node, int column) const; // that shows all of it, without the indent
    void PlaceEditor();
    bool HasEditedRow() const;
    void EditNextCell(bool forwards);
    void EditNextRow(bool downwards);

    // Painting.
    void PaintRow(QPainter& painter, int row, const QRect& rect);
    void PaintPrefix(QPainter& painter, TreeNode node, const QRect& cell, const QColor& color,
                     TXTVDrawStates states);
    void PaintDropMark(QPainter& painter);
    void PaintEmptyState(QPainter& painter);

    // Keyboard and mouse.
    bool IsPassedOver(TreeNode node) const { return passesOver && passesOver(node); }
    int FindRowToFocus(int wanted, int step) const;
    void MoveFocusRows(int delta, Qt::KeyboardModifiers keys);
    void MoveSideways(bool forwards, Qt::KeyboardModifiers keys);
    void ScrollSideways(bool forwards, Qt::KeyboardModifiers keys);
    bool HandleKey(QKeyEvent& event);
    bool QuickSearch(const QString& typed);
    void ToggleCheck(TreeNode node, Qt::KeyboardModifiers keys);
    void ToggleExpanded(TreeNode node);
    void ClickCaption(int columnId, Qt::KeyboardModifiers keys);
    void SetHot(const TreeHit& hit);
    bool IsHotTracked(Qt::KeyboardModifiers keys) const;

    // Dragging.
    // Returns the node that was pressed, which has another number if the tree has been filled again since.
    TreeNode FindPressed(const Press& press) const;
    void StartDragging();
    TreeDrop DropAt(const QDropEvent& event);
    void AskDrop(QDropEvent& event);
    void EndDragOver();
    void ScrollWhileDragging();

    std::unique_ptr<TXTVNodes> nodes_;
    std::unique_ptr<TXTVColumns> columns_;
    TreeHeader* header_;
    TXTVOptions options_;
    bool checkboxes_ = false;
    bool selectionAsFocused_ = false;
    bool rightMovesDown_ = false;
    bool dragAllowed_ = false;
    bool reordering_ = false;
    bool searchAnywhere_ = false;
    bool everyClickCounts_ = false;
    int maxAutoLevel_ = 5;
    int rowShading_ = 0;

    std::unique_ptr<TXTInplaceEditor> editor_;
    TreeNode editedNode_ = kNoNode;
    NodeData editedData_;  // The node's number may be in use again.
    int editedColumn_ = 0; // its number, since columns may move meanwhile
    bool closingEditor_ = false;
    bool editsRowByRow_ = false;

    QIcon emptyGlyph_;
    QString emptyText_;
    struct {
        Anchor top, focused;
    } anchors_;

    std::vector<Sight> sights_;   // the last one is on the screen
    bool isSightNew_ = false;     // Rows have been added, removed or moved since.
    QDeadlineTimer expectedMove_; // See ExpectMove. Expired as soon as the rows have moved.

    Press press_;
    QDeadlineTimer clickEnd_; // If the button is released before, it was a click.
    TreeHit hot_;
    QString searchText_;
    TreeDrop dropTarget_;
    QPoint dropPoint_;        // Wayland does not report the cursor during a drag.
    QDeadlineTimer aimStart_; // A drop before was meant for the row that has been scrolled away.
    bool dropActive_ = false;

    bool rowsChanged_ = false; // since the last layout
    bool scrollLater_ = false; // the selected row, once the nodes are complete
    QBasicTimer layoutTimer_, focusTimer_, searchTimer_, hoverTimer_, dragScrollTimer_;
};

}
