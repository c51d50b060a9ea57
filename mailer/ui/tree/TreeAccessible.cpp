#include "ui/tree/TreeAccessible.h"

#include <QAccessible>
#include <QAccessibleWidget>
#include <QTimer>
#include <algorithm>
#include <unordered_map>
#include <utility>

#include "core/Texts.h"
#include "ui/base/PartAccessible.h"
#include "ui/tree/TextNames.h"
#include "ui/tree/XTreeView.h"

namespace mailer {

namespace {

constexpr std::size_t kMaxCells = 5000;  // kept for a reader that walks through everything
constexpr std::size_t kMaxListed = 1000; // cells in one answer

class TreeAccessible;

// One cell, known by its node and column number, so that it stays the same while rows come and go. Without a
// node it is the column's caption. The number of a deleted node is used again, but the data are not the same.
class CellAccessible : public PartAccessible,
                       public QAccessibleTableCellInterface,
                       public QAccessibleActionInterface {
public:
    CellAccessible(TreeAccessible& table, TreeNode node, NodeData data, int columnId)
        : table_(table), node_(node), data_(data), columnId_(columnId) {}

    bool isValid() const override;
    QAccessibleInterface* parent() const override;
    QString text(QAccessible::Text kind) const override;
    QRect rect() const override;
    QAccessible::Role role() const override;
    QAccessible::State state() const override;
    void* interface_cast(QAccessible::InterfaceType type) override;

    int columnExtent() const override { return 1; }
    int rowExtent() const override { return 1; }
    QList<QAccessibleInterface*> columnHeaderCells() const override;
    QList<QAccessibleInterface*> rowHeaderCells() const override { return {}; }
    int columnIndex() const override;
    int rowIndex() const override;
    bool isSelected() const override;
    QAccessibleInterface* table() const override { return parent(); }

    QStringList actionNames() const override;
    void doAction(const QString& name) override;
    QStringList keyBindingsForAction(const QString&) const override { return {}; }

private:
    TXTreeView& View() const;

    TreeAccessible& table_;
    TreeNode node_;
    NodeData data_;
    int columnId_;
};

// Children are the captions of the shown columns, then the cells row by row.
class TreeAccessible : public QAccessibleWidget, public QAccessibleTableInterface {
public:
    explicit TreeAccessible(TXTreeView* view) : QAccessibleWidget(view) {}
    ~TreeAccessible() override { ForgetCells(); }

    TXTreeView& View() const { return *static_cast<TXTreeView*>(widget()); }

    // The cell in a row (-1: the caption) and a shown column.
    QAccessibleInterface* Cell(int row, int column) const {
        const std::vector<int> columns = Columns();
        const TreeNode node = row < 0 ? kNoNode : View().Nodes().RowToNode(row);
        if ((row >= 0 && !node) || column < 0 || static_cast<std::size_t>(column) >= columns.size())
            return nullptr;
        const std::uint64_t key = std::uint64_t(std::uint32_t(node)) << 32 | std::uint32_t(columns[column]);
        if (const auto found = cells_.find(key); found != cells_.end()) {
            QAccessibleInterface* cell = QAccessible::accessibleInterface(found->second);
            if (!cell || cell->isValid()) return cell;
            QAccessible::deleteAccessibleInterface(found->second);
            cells_.erase(found);
        }
        // Later, because the caller may be one of the cells.
        if (cells_.size() == kMaxCells) QTimer::singleShot(0, &View(), [this] { ForgetCells(); });
        auto* cell = new CellAccessible(const_cast<TreeAccessible&>(*this), node,
                                        View().Nodes().GetData(node), columns[column]);
        cells_.emplace(key, QAccessible::registerAccessibleInterface(cell));
        return cell;
    }
    std::vector<int> Columns() const { // the numbers of the shown ones
        std::vector<int> shown;
        const TXTVColumns& columns = View().Columns();
        for (int column = 0; column < columns.Count(); ++column)
            if (columns.GetWidth(column) > 0) shown.push_back(columns.GetColumnKey(column));
        return shown;
    }
    int IndexOf(TreeNode node) const { // of its first cell
        const int row = View().Nodes().NodeToRow(node);
        return row < 0 ? -1 : (row + 1) * columnCount();
    }
    // Notes which row has the focus now. Screen readers read a whole row only if its number has changed. So
    // after a deletion, the first cell stands for all of the row that has taken the place.
    void NoteFocused(TreeNode node) {
        const std::pair focused(node, View().Nodes().GetData(node));
        if (std::exchange(focused_, focused) == focused) return; // A row that has moved is not read again.
        const int row = View().Nodes().NodeToRow(node);
        hasTakenPlace_ = std::exchange(focusedRow_, row) == row;
    }
    bool HasTakenPlace(TreeNode node) const { return hasTakenPlace_ && node == focused_.first; }
    void ForgetCells() const {
        for (const auto& [key, id] : cells_) QAccessible::deleteAccessibleInterface(id);
        cells_.clear();
    }

    QAccessible::Role role() const override {
        if (View().Nodes().AnyChildren()) return QAccessible::Tree;
        return columnCount() > 1 ? QAccessible::Table : QAccessible::List;
    }
    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.multiSelectable = state.extSelectable = View().Nodes().IsMultiSelect();
        return state;
    }
    QString text(QAccessible::Text kind) const override {
        const QString text = QAccessibleWidget::text(kind);
        if (kind != QAccessible::Description || View().GetFocused()) return text;
        const QString state = rowCount() == 0
                                  ? View().EmptyText()
                                  : QString::fromStdString(GetLng(NamedText::TreeNothingSelected));
        return text.isEmpty() || state.isEmpty() ? text + state : text + ", " + state;
    }
    int childCount() const override { return (rowCount() + 1) * columnCount(); }
    QAccessibleInterface* child(int index) const override {
        const int columns = columnCount();
        return index < 0 || columns == 0 ? nullptr : Cell(index / columns - 1, index % columns);
    }
    int indexOfChild(const QAccessibleInterface* child) const override {
        auto* cell = const_cast<QAccessibleInterface*>(child)->tableCellInterface();
        return cell ? (cell->rowIndex() + 1) * columnCount() + cell->columnIndex() : -1;
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        const QPoint point = View().viewport()->mapFromGlobal(QPoint(x, y));
        const TreeHit hit = View().GetNodeAt(point);
        if (hit.column < 0 || (!hit.node && point.y() >= 0)) return nullptr;
        const std::vector<int> columns = Columns();
        const auto column =
            std::find(columns.begin(), columns.end(), View().Columns().GetColumnKey(hit.column));
        return Cell(hit.row, static_cast<int>(column - columns.begin()));
    }
    QAccessibleInterface* focusChild() const override {
        const int row = View().hasFocus() ? View().Nodes().NodeToRow(View().GetFocused()) : -1;
        return row < 0 ? nullptr : Cell(row, 0);
    }
    void* interface_cast(QAccessible::InterfaceType type) override {
        if (type == QAccessible::TableInterface) return static_cast<QAccessibleTableInterface*>(this);
        return QAccessibleWidget::interface_cast(type);
    }

    QAccessibleInterface* caption() const override { return nullptr; }
    QAccessibleInterface* summary() const override { return nullptr; }
    QAccessibleInterface* cellAt(int row, int column) const override {
        return row < 0 ? nullptr : Cell(row, column);
    }
    int selectedCellCount() const override { return selectedRowCount() * columnCount(); }
    QList<QAccessibleInterface*> selectedCells() const override {
        QList<QAccessibleInterface*> cells;
        for (const int row : selectedRows())
            for (int column = 0; column < columnCount(); ++column) cells << Cell(row, column);
        return cells;
    }
    QString columnDescription(int column) const override {
        const std::vector<int> columns = Columns();
        return column >= 0 && static_cast<std::size_t>(column) < columns.size()
                   ? View().Columns().GetCaption(columns[column])
                   : QString();
    }
    QString rowDescription(int) const override { return {}; }
    int selectedColumnCount() const override { return 0; }
    int selectedRowCount() const override { return static_cast<int>(View().Nodes().SelectedCount()); }
    int rowCount() const override { return View().Nodes().RowCount(); }
    int columnCount() const override { return static_cast<int>(Columns().size()); }
    QList<int> selectedColumns() const override { return {}; }
    QList<int> selectedRows() const override {
        QList<int> rows;
        for (const TreeNode node : View().Nodes().GetSelected())
            if (const int row = View().Nodes().NodeToRow(node);
                row >= 0 && rows.size() < qsizetype(kMaxListed))
                rows << row;
        return rows;
    }
    bool isColumnSelected(int) const override { return false; }
    bool isRowSelected(int row) const override {
        return View().Nodes().IsSelected(View().Nodes().RowToNode(row));
    }
    bool selectRow(int row) override {
        const TreeNode node = View().Nodes().RowToNode(row);
        if (View().Nodes().IsMultiSelect() && View().Nodes().SelectedCount() > 0)
            View().Nodes().SetSelected(node, true);
        else
            View().SelectNode(node);
        return isRowSelected(row);
    }
    bool selectColumn(int) override { return false; }
    bool unselectRow(int row) override {
        View().Nodes().SetSelected(View().Nodes().RowToNode(row), false);
        return !isRowSelected(row);
    }
    bool unselectColumn(int) override { return false; }
    void modelChange(QAccessibleTableModelChangeEvent*) override {}

private:
    mutable std::unordered_map<std::uint64_t, QAccessible::Id> cells_;
    std::pair<TreeNode, NodeData> focused_;
    int focusedRow_ = -1;
    bool hasTakenPlace_ = false;
};

TXTreeView& CellAccessible::View() const { return table_.View(); }
QAccessibleInterface* CellAccessible::parent() const { return &table_; }

bool CellAccessible::isValid() const {
    const TXTVNodes& nodes = View().Nodes();
    return table_.isValid() && (!node_ || (nodes.IsValidNode(node_) && nodes.GetData(node_) == data_));
}

int CellAccessible::rowIndex() const { return node_ ? View().Nodes().NodeToRow(node_) : -1; }

int CellAccessible::columnIndex() const {
    const std::vector<int> columns = table_.Columns();
    const auto found = std::find(columns.begin(), columns.end(), columnId_);
    return found == columns.end() ? -1 : static_cast<int>(found - columns.begin());
}

QList<QAccessibleInterface*> CellAccessible::columnHeaderCells() const {
    return {table_.Cell(-1, columnIndex())};
}

QString CellAccessible::text(QAccessible::Text kind) const {
    if (kind == QAccessible::Description && role() == QAccessible::TreeItem && isValid()) {
        // Qt has no attribute for the level, and a screen reader announces only the focused cell of a row.
        const TXTVNodes& nodes = View().Nodes();
        QString hint = View().Columns().GetHint(node_, nodes.GetData(node_), columnId_);
        return QString::fromStdString(FormatText(NamedText::TreeItemLevel, nodes.GetLevel(node_))) +
               (hint.isEmpty() ? hint : ", " + hint.replace(u'\t', ", "));
    }
    if (kind != QAccessible::Name || !isValid()) return {};
    if (!node_) return View().Columns().GetCaption(columnId_);
    const TXTVNodes& nodes = View().Nodes();
    QString text = View().Columns().GetText(node_, nodes.GetData(node_), columnId_);
    if (columnIndex() == 0 && !text.isEmpty() && nodes.HasChildren(node_))
        text += QString::fromStdString(
            GetLng(nodes.IsExpanded(node_) ? Text::HasChildrenExpanded : Text::HasChildrenCollapsed));
    if (columnIndex() != 0 || !table_.HasTakenPlace(node_)) return text;
    QStringList row{text};
    for (const int column : table_.Columns())
        if (column != columnId_) row << View().Columns().GetText(node_, nodes.GetData(node_), column);
    row.removeAll(QString());
    return row.join(QStringLiteral(", "));
}

QRect CellAccessible::rect() const {
    if (!isValid()) return {};
    QRect cell = View().GetCellRect(node_, View().Columns().FindColumn(columnId_));
    return cell.translated(View().viewport()->mapToGlobal(QPoint(0, 0)));
}

QAccessible::Role CellAccessible::role() const {
    if (!node_) return QAccessible::ColumnHeader;
    switch (table_.role()) {
        case QAccessible::Tree:
            return QAccessible::TreeItem;
        case QAccessible::List:
            return QAccessible::ListItem;
        default:
            return QAccessible::Cell;
    }
}

QAccessible::State CellAccessible::state() const {
    QAccessible::State state;
    if (!isValid()) {
        state.invalid = true;
        return state;
    }
    if (!node_) return state;
    const TXTVNodes& nodes = View().Nodes();
    const int row = rowIndex(), top = View().TopRow();
    state.invisible = row < 0;
    state.offscreen = row < top || row > top + View().VisibleRows();
    state.selectable = state.focusable = true;
    state.selected = nodes.IsSelected(node_);
    state.focused = View().hasFocus() && node_ == nodes.GetFocused();
    state.multiSelectable = state.extSelectable = nodes.IsMultiSelect();
    if (columnIndex() == 0) {
        state.checkable = nodes.HasCheckBox(node_);
        state.checked = nodes.IsChecked(node_);
        state.expandable = nodes.HasChildren(node_);
        state.expanded = state.expandable && nodes.IsExpanded(node_);
        state.collapsed = state.expandable && !state.expanded;
    }
    return state;
}

bool CellAccessible::isSelected() const { return View().Nodes().IsSelected(node_); }

void* CellAccessible::interface_cast(QAccessible::InterfaceType type) {
    if (type == QAccessible::TableCellInterface) return static_cast<QAccessibleTableCellInterface*>(this);
    if (type == QAccessible::ActionInterface) return static_cast<QAccessibleActionInterface*>(this);
    return nullptr;
}

QStringList CellAccessible::actionNames() const {
    if (!node_ || !isValid()) return {};
    QStringList names{setFocusAction()};
    if (View().Nodes().HasCheckBox(node_)) names << toggleAction();
    return names << pressAction();
}

void CellAccessible::doAction(const QString& name) {
    if (!node_ || !isValid()) return;
    TXTVNodes& nodes = View().Nodes();
    if (name == setFocusAction())
        View().SelectNode(node_);
    else if (name == toggleAction())
        nodes.SetChecked(node_, !nodes.IsChecked(node_));
    else if (name == pressAction() && nodes.HasChildren(node_))
        nodes.IsExpanded(node_) ? nodes.Collapse(node_) : nodes.Expand(node_);
    else if (name == pressAction()) {
        View().SelectNode(node_); // Commands act on the selection.
        emit View().ItemActivated(node_, columnId_);
    }
}

QAccessibleInterface* MakeTreeAccessible(const QString&, QObject* object) {
    auto* view = qobject_cast<TXTreeView*>(object);
    return view ? new TreeAccessible(view) : nullptr;
}

TreeAccessible* Find(TXTreeView& view) {
    return QAccessible::isActive()
               ? dynamic_cast<TreeAccessible*>(QAccessible::queryAccessibleInterface(&view))
               : nullptr;
}

}

void InstallTreeAccessibility() {
    static const bool installed = (QAccessible::installFactory(MakeTreeAccessible), true);
    Q_UNUSED(installed);
}

void ReportFocusToAccessibility(TXTreeView& view) {
    TreeAccessible* table = Find(view);
    const int index = table ? table->IndexOf(view.GetFocused()) : -1;
    if (index < 0) return;
    table->NoteFocused(view.GetFocused());
    if (table->HasTakenPlace(view.GetFocused())) {
        QAccessibleEvent renamed(&view, QAccessible::NameChanged);
        renamed.setChild(index);
        QAccessible::updateAccessibility(&renamed);
    }
    QAccessibleEvent event(&view, QAccessible::Focus);
    event.setChild(index);
    QAccessible::updateAccessibility(&event);
}

void NoteRowIsRead(TXTreeView& view) {
    TreeAccessible* table = Find(view);
    if (!table) return;
    table->NoteFocused(kNoNode);
    table->NoteFocused(view.GetFocused());
}

void ReportExpandedToAccessibility(TXTreeView& view, TreeNode node) {
    TreeAccessible* table = Find(view);
    const int index = table ? table->IndexOf(node) : -1;
    if (index < 0) return;
    QAccessible::State changed;
    changed.expanded = true;
    QAccessibleStateChangeEvent event(&view, changed);
    event.setChild(index);
    QAccessible::updateAccessibility(&event);
}

void ReportRowsToAccessibility(TXTreeView& view) {
    if (!Find(view)) return;
    QAccessibleTableModelChangeEvent event(&view, QAccessibleTableModelChangeEvent::ModelReset);
    QAccessible::updateAccessibility(&event);
}

}
