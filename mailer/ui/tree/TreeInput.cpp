#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QMetaMethod>
#include <QMouseEvent>
#include <QScrollBar>
#include <QStyleHints>
#include <QToolTip>
#include <algorithm>
#include <utility>

#include "core/SearchFolding.h"
#include "ui/base/OutsideText.h"
#include "ui/tree/TreeAccessible.h"
#include "ui/tree/TreeHeader.h"
#include "ui/tree/XTreeView.h"

// Keyboard and mouse handling of the tree view.
namespace mailer {

namespace {

constexpr int kSearchPause = 2000; // ms, after which typing begins a new word
constexpr int kLongestClick = 300; // ms
constexpr auto kSelectionKeys = Qt::ShiftModifier | Qt::ControlModifier;

bool IsNextMatchKey(const QKeyEvent& event) {
    return event.key() == Qt::Key_R && event.modifiers() == Qt::ControlModifier;
}

}

// Keyboard

bool TXTreeView::event(QEvent* event) {
    // While the user searches by typing, the tree gets this key before the window's shortcuts do.
    if (event->type() == QEvent::ShortcutOverride && !searchText_.isEmpty() &&
        IsNextMatchKey(*static_cast<QKeyEvent*>(event))) {
        event->accept();
        return true;
    }
    return QAbstractScrollArea::event(event);
}

void TXTreeView::keyPressEvent(QKeyEvent* event) { event->setAccepted(HandleKey(*event)); }

bool TXTreeView::HandleKey(QKeyEvent& event) {
    const auto keys = event.modifiers();
    if (keys & Qt::AltModifier) return false;
    const TreeNode focused = GetFocused();
    const bool forwards = (event.key() == Qt::Key_Right) != (layoutDirection() == Qt::RightToLeft);
    const bool searching = !searchText_.isEmpty();
    const int page = std::max(1, VisibleRows());
    if (searching && IsNextMatchKey(event)) return QuickSearch({});

    switch (event.key()) {
        case Qt::Key_Up:
            MoveFocusRows(-1, keys);
            return true;
        case Qt::Key_Down:
            // The row after one that was taken away has the focus, but the user has not visited it yet.
            if (focused && nodes_->SelectedCount() == 0 && !(keys & ~Qt::KeypadModifier) &&
                !IsPassedOver(focused))
                SelectNode(focused);
            else
                MoveFocusRows(1, keys);
            return true;
        case Qt::Key_PageUp:
            focused ? MoveFocusRows(-page, keys) : ScrollToRow(TopRow() - page);
            return true;
        case Qt::Key_PageDown:
            focused ? MoveFocusRows(page, keys) : ScrollToRow(TopRow() + page);
            return true;
        case Qt::Key_Home:
            MoveFocusRows(-nodes_->RowCount(), keys);
            return true;
        case Qt::Key_End:
            MoveFocusRows(nodes_->RowCount(), keys);
            return true;
        case Qt::Key_Left:
        case Qt::Key_Right:
            keys& Qt::ShiftModifier ? ScrollSideways(forwards, keys) : MoveSideways(forwards, keys);
            return true;
        case Qt::Key_Return:
        case Qt::Key_Enter:
            if (nodes_->HasChildren(focused)) {
                ToggleExpanded(focused);
                return true;
            }
            // If nothing is connected, the key goes to the dialog's default button.
            if (!focused || !isSignalConnected(QMetaMethod::fromSignal(&TXTreeView::ItemActivated)))
                return false;
            emit ItemActivated(focused, columns_->GetColumnKey(0));
            return true;
        case Qt::Key_F2:
            for (int column = 0; column < columns_->Count(); ++column)
                if (EditCell(focused, column)) return true;
            return false;
        case Qt::Key_A:
            if (!(keys & Qt::ControlModifier) || !nodes_->IsMultiSelect()) break;
            nodes_->SelectAll();
            return true;
        case Qt::Key_Backspace:
            if (!searching) return false;
            searchText_.chop(1);
            searchTimer_.start(kSearchPause, this);
            return true;
        case Qt::Key_Space:
            if (searching && !(keys & Qt::ControlModifier)) break;
            if (checkboxes_ && nodes_->HasCheckBox(focused))
                ToggleCheck(focused, keys);
            else
                nodes_->SelectRow(nodes_->NodeToRow(focused), TXTVNodes::Select::SelectAndFocus,
                                  keys & kSelectionKeys);
            return true;
        case Qt::Key_Asterisk:
            if (searching) break;
            nodes_->ToggleExpandAll();
            ScrollToFocused();
            return true;
        case Qt::Key_Plus:
            if (searching) break;
            nodes_->Expand(focused, keys & Qt::ControlModifier);
            return true;
        case Qt::Key_Minus:
            if (searching) break;
            nodes_->Collapse(focused, keys & Qt::ControlModifier);
            return true;
        default:
            break;
    }
    if (keys & Qt::ControlModifier || event.text().isEmpty() || !event.text().front().isPrint()) return false;
    return QuickSearch(event.text());
}

// Returns the wanted row. If that is passed over, returns the next one in the direction of `step`, or else
// the nearest one in the other direction; -1 if all are passed over.
int TXTreeView::FindRowToFocus(int wanted, int step) const {
    if (!passesOver) return wanted;
    for (const int direction : {step, -step})
        for (int row = wanted; row >= 0 && row < nodes_->RowCount(); row += direction)
            if (!passesOver(nodes_->RowToNode(row))) return row;
    return -1;
}

// Moves the focus by `delta` rows, at most to the first or the last row that is not passed over.
void TXTreeView::MoveFocusRows(int delta, Qt::KeyboardModifiers keys) {
    const int rows = nodes_->RowCount(), from = nodes_->NodeToRow(GetFocused());
    if (rows == 0) return;
    const int row = FindRowToFocus(std::clamp(from < 0 ? 0 : from + delta, 0, rows - 1), delta < 0 ? -1 : 1);
    if (row < 0) return;
    const bool focusOnly = (keys & kSelectionKeys) == Qt::ControlModifier;
    nodes_->SelectRow(row, focusOnly ? TXTVNodes::Select::FocusOnly : TXTVNodes::Select::SelectAndFocus,
                      keys & kSelectionKeys);
    ScrollToFocused();
}

void TXTreeView::ScrollSideways(bool forwards, Qt::KeyboardModifiers keys) {
    QScrollBar* bar = horizontalScrollBar();
    const int distance = keys & Qt::ControlModifier ? bar->pageStep() : bar->singleStep();
    bar->setValue(bar->value() + (forwards ? distance : -distance));
}

void TXTreeView::MoveSideways(bool forwards, Qt::KeyboardModifiers keys) {
    const TreeNode node = GetFocused();
    const bool parent = nodes_->HasChildren(node), expanded = parent && nodes_->IsExpanded(node);
    if (forwards) {
        const bool down = parent ? expanded || (nodes_->Expand(node) && rightMovesDown_) : rightMovesDown_;
        if (down)
            MoveFocusRows(1, {});
        else if (!parent)
            ScrollSideways(true, keys);
        return;
    }
    if (expanded && nodes_->Collapse(node)) return;
    TreeNode above = nodes_->GetParent(node);
    while (above && IsPassedOver(above)) above = nodes_->GetParent(above);
    above ? SelectNode(above) : ScrollSideways(false, keys);
}

// Without a new text, finds the next match of the same one.
bool TXTreeView::QuickSearch(const QString& typed) {
    if (!(options_ & xtoQuickSearch)) return false;
    const QString wanted = searchText_ + typed;
    const std::string folded = FoldForSearch(wanted.toStdString());
    const int id = columns_->GetColumnKey(0);
    const auto matches = [&](TreeNode node) {
        const NodeData data = nodes_->GetData(node);
        const std::string text = FoldForSearch(columns_->GetText(node, data, id).toStdString());
        return searchAnywhere_ ? text.find(folded) != text.npos : text.starts_with(folded);
    };
    const auto rootOf = [&](TreeNode node) {
        while (const TreeNode parent = nodes_->GetParent(node)) node = parent;
        return node;
    };
    // Many accounts have an "Inbox". The one beside the focused folder is meant, not that of the next
    // account.
    TreeNode found = kNoNode;
    if (const TreeNode focused = GetFocused(); focused && !typed.isEmpty())
        found = nodes_->SearchRows(focused, false, false, [&, root = rootOf(focused)](TreeNode node) {
            return rootOf(node) == root && matches(node);
        });
    if (!found) found = nodes_->SearchRows(GetFocused(), false, typed.isEmpty(), matches);
    if (found) {
        searchText_ = wanted;
        SelectNode(found);
    }
    if (!searchText_.isEmpty()) searchTimer_.start(kSearchPause, this);
    return true;
}

void TXTreeView::inputMethodEvent(QInputMethodEvent* event) {
    if (!event->commitString().isEmpty()) QuickSearch(event->commitString());
}

// Menus opened by key appear at the focused row.
QVariant TXTreeView::inputMethodQuery(Qt::InputMethodQuery query) const {
    if (query != Qt::ImCursorRectangle) return QAbstractScrollArea::inputMethodQuery(query);
    const QRect row = const_cast<TXTreeView*>(this)->GetCellRect(GetFocused(), -1);
    return row.translated(viewport()->pos());
}

void TXTreeView::ToggleCheck(TreeNode node, Qt::KeyboardModifiers keys) {
    const bool checked = !nodes_->IsChecked(node);
    if (bool(keys & Qt::ControlModifier) != bool(options_ & xtoCheckChildren))
        nodes_->SetCheckedTree(node, checked);
    else
        nodes_->SetChecked(node, checked);
    emit CheckClicked();
}

void TXTreeView::ToggleExpanded(TreeNode node) {
    ExpectMove();
    nodes_->IsExpanded(node) ? nodes_->Collapse(node) : nodes_->Expand(node);
}

void TXTreeView::ClickCaption(int columnId, Qt::KeyboardModifiers keys) {
    emit HeaderClicked(columnId);
    if (!(options_ & xtoHeaderClickSort) || (allowSort && !allowSort(columnId))) return;
    ExpectMove();
    columns_->HeaderClickSort(columnId, keys, options_ & xtoMultiSort);
}

// Mouse

void TXTreeView::mousePressEvent(QMouseEvent* event) {
    SetHot({});
    press_ = {};
    if (!EndEdit()) return;
    const QPoint point = event->position().toPoint();
    const auto keys = event->modifiers() & kSelectionKeys;
    const TreeHit hit = GetClicked(*event);
    if (!hit.node) {
        // The next key must not act on a row that the user has not chosen.
        if (!keys && GetNodeAt(point).node && nodes_->IsMultiSelect()) nodes_->ClearSelection();
        return;
    }

    if (event->button() == Qt::LeftButton)
        press_ = {.hit = hit,
                  .point = point,
                  .keys = keys,
                  .active = true,
                  .hadFocus = hit.node == GetFocused(),
                  .data = nodes_->GetData(hit.node)};
    clickEnd_.setRemainingTime(kLongestClick);
    if (hit.part == TreePart::CheckBox) return; // on release
    if (hit.part == TreePart::Expander && event->button() == Qt::LeftButton) {
        ToggleExpanded(hit.node);
    } else if (nodes_->IsMultiSelect() && nodes_->IsSelected(hit.node)) {
        press_.selectLater = event->button() == Qt::LeftButton;
        // With Shift, a range begins at the row that has the focus now.
        if (!press_.selectLater || !(keys & Qt::ShiftModifier)) nodes_->SetFocused(hit.node);
    } else {
        nodes_->SelectRow(hit.row, TXTVNodes::Select::SelectAndFocus, keys);
    }
}

TreeNode TXTreeView::FindPressed(const Press& press) const {
    const bool isSame = nodes_->GetData(press.hit.node) == press.data;
    return isSame ? press.hit.node : nodes_->FindNodeByData(press.data);
}

void TXTreeView::mouseMoveEvent(QMouseEvent* event) {
    const QPoint point = event->position().toPoint();
    if (event->buttons() & Qt::LeftButton) {
        const bool allowed = dragAllowed_ || (options_ & xtoAltDrag && event->modifiers() & Qt::AltModifier);
        if (allowed && press_.active && press_.hit.part == TreePart::Text &&
            (point - press_.point).manhattanLength() >= QGuiApplication::styleHints()->startDragDistance()) {
            // The first click of a double click may have been on the row beside this one.
            const TreeNode node = FindPressed(press_);
            if (press_.isDouble && !nodes_->IsSelected(node)) nodes_->SelectNode(node);
            StartDragging();
        }
        return;
    }
    const TreeHit hit = GetNodeAt(point);
    SetHot(hit.part == TreePart::Text && IsHotTracked(event->modifiers()) ? hit : TreeHit());
}

void TXTreeView::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || !press_.active) return;
    const Press press = std::exchange(press_, {});
    const TreeNode node = FindPressed(press);
    if (press.isDouble) {
        if (nodes_->HasChildren(node) && columns_->AllowDblClickExpand()) ToggleExpanded(node);
        if (nodes_->IsValidNode(node)) emit ItemActivated(node, columns_->GetColumnKey(press.hit.column));
        return;
    }
    if (const int row = nodes_->NodeToRow(node); press.selectLater && row >= 0)
        nodes_->SelectRow(row, TXTVNodes::Select::SelectAndFocus, press.keys);

    const TreeHit hit = GetClicked(*event);
    if (hit.node != node || hit.column != press.hit.column || hit.part != press.hit.part) return;
    if (hit.part == TreePart::CheckBox) {
        nodes_->SelectNode(node);
        ToggleCheck(node, press.keys);
    } else if (press.keys || (hit.part == TreePart::Text && !press.hadFocus && !everyClickCounts_)) {
        return;
    }
    emit ItemClicked(node, columns_->GetColumnKey(hit.column), hit.part);
}

void TXTreeView::mouseDoubleClickEvent(QMouseEvent* event) {
    const QPoint point = event->position().toPoint();
    const TreeHit hit = GetClicked(*event);
    if (hit.part != TreePart::Text || event->button() != Qt::LeftButton) return mousePressEvent(event);
    press_ = {
        .hit = hit, .point = point, .active = true, .isDouble = true, .data = nodes_->GetData(hit.node)};
    clickEnd_.setRemainingTime(kLongestClick);
}

void TXTreeView::contextMenuEvent(QContextMenuEvent* event) {
    if (!isSignalConnected(QMetaMethod::fromSignal(&TXTreeView::MenuRequested))) return event->ignore();
    const bool byMouse = event->reason() == QContextMenuEvent::Mouse;
    const TreeNode node = byMouse ? GetNodeAt(event->pos()).node : GetFocused();
    emit MenuRequested(event->globalPos(), node);
}

bool TXTreeView::IsHotTracked(Qt::KeyboardModifiers keys) const {
    return options_ & xtoHotTrack || (options_ & xtoCtrlHotTrack && keys == Qt::ControlModifier) ||
           (options_ & xtoAltHotTrack && keys == Qt::AltModifier);
}

void TXTreeView::SetHot(const TreeHit& hit) {
    if (hit.node == hot_.node && hit.column == hot_.column) return;
    hot_ = hit;
    viewport()->setCursor(hit.node ? Qt::PointingHandCursor : Qt::ArrowCursor);
    viewport()->update();
}

bool TXTreeView::viewportEvent(QEvent* event) {
    if (event->type() == QEvent::Leave) SetHot({});
    if (event->type() != QEvent::ToolTip) return QAbstractScrollArea::viewportEvent(event);

    const auto* help = static_cast<QHelpEvent*>(event);
    const TreeHit hit = GetNodeAt(help->pos());
    if (hit.part != TreePart::Text || hit.column < 0) {
        QToolTip::hideText();
        return true;
    }
    const int id = columns_->GetColumnKey(hit.column);
    const NodeData data = nodes_->GetData(hit.node);
    // Tabs separate the parts of a hint, and a tooltip may wrap at them.
    QString hint = columns_->GetHint(hit.node, data, id).replace(u'\t', QStringLiteral(", "));
    const Prefix prefix = hit.column == 0 ? GetPrefix(hit.node) : Prefix();
    if (hint.isEmpty() &&
        CellWidth(hit.node, hit.column) > DisplayWidth(hit.column) - prefix.indent - prefix.check)
        hint = columns_->GetText(hit.node, data, id);
    QToolTip::showText(help->globalPos(), LiteralToolTip(hint), viewport(),
                       GetCellRect(hit.node, hit.column));
    return true;
}

void TXTreeView::focusInEvent(QFocusEvent* event) {
    // Shift+Tab must be able to leave the editor through the view.
    if (editor_ && event->reason() != Qt::BacktabFocusReason) editor_->Widget().setFocus();
    NoteRowIsRead(*this);
    viewport()->update();
}

void TXTreeView::focusOutEvent(QFocusEvent*) { viewport()->update(); }

}
