#include "ui/tree/XTreeView.h"

#include <QCursor>
#include <QEvent>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QScrollBar>
#include <QStyle>
#include <QTimerEvent>
#include <algorithm>
#include <utility>

#include "ui/tree/TreeAccessible.h"
#include "ui/tree/TreeHeader.h"

namespace mailer {

namespace {

constexpr int kFocusDelay = 50;     // ms
constexpr int kMeasuredRows = 5000; // at most, for the width of a column
constexpr int kSmallestAutoWidth = 50;
constexpr std::size_t kSights = 20;
constexpr std::chrono::milliseconds kReaction(200); // that a user needs to respond to a change
constexpr std::chrono::seconds kLongestWait(30);    // of a click, until the program handles it

// Returns whether an editor in place uses this key itself.
bool IsEditorKey(const QKeyEvent& event, bool editsRowByRow) {
    switch (event.key()) {
        case Qt::Key_Escape:
        case Qt::Key_Return:
        case Qt::Key_Enter:
        case Qt::Key_Tab:
        case Qt::Key_Backtab:
            return !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier));
        case Qt::Key_Up:
        case Qt::Key_Down:
            return editsRowByRow && !(event.modifiers() & ~Qt::KeypadModifier);
        default:
            return false;
    }
}

}

TXTreeView::TXTreeView(QWidget* parent)
    : QAbstractScrollArea(parent),
      header_(new TreeHeader(*this)),
      options_(xtoMultiSelect | xtoDrawTreeLines | xtoHeaderHotTrack | xtoHeaderClickSort | xtoMultiSort) {
    InstallTreeAccessibility();
    setFocusPolicy(Qt::StrongFocus);
    viewport()->setMouseTracking(true);
    viewport()->setAcceptDrops(true);
    viewport()->setBackgroundRole(QPalette::Base);
    // The value changes after this signal. At the end of the list it stays the same.
    connect(verticalScrollBar(), &QAbstractSlider::actionTriggered, this, [this, bar = verticalScrollBar()] {
        if (bar->sliderPosition() != bar->value()) ExpectMove();
    });
    SetNodes(std::make_unique<TXTVNodes>());
    SetColumns(std::make_unique<TBagColumns>());
}

TXTreeView::~TXTreeView() {
    editor_.reset();
    nodes_->SetWatcher(nullptr);
}

void TXTreeView::SetNodes(std::unique_ptr<TXTVNodes> nodes) {
    EndEdit(true);
    if (nodes_) nodes_->SetWatcher(nullptr);
    nodes_ = std::move(nodes);
    nodes_->SetWatcher(this);
    nodes_->SetMultiSelect(options_ & xtoMultiSelect);
    OnNodesChanged();
    OnFocusChanged();
}

void TXTreeView::SetColumns(std::unique_ptr<TXTVColumns> columns) {
    EndEdit(true);
    columns_ = std::move(columns);
    Recalc();
    horizontalScrollBar()->setValue(0);
}

void TXTreeView::SetOptions(TXTVOptions options) {
    options_ = options;
    nodes_->SetMultiSelect(options_ & xtoMultiSelect);
    setAttribute(Qt::WA_InputMethodEnabled, options_ & xtoQuickSearch);
    ScheduleLayout();
}

void TXTreeView::SetShowHeader(bool on) {
    header_->setVisible(on);
    PlaceHeader();
    ScheduleLayout();
}

void TXTreeView::SetCheckboxes(bool on) {
    checkboxes_ = on;
    ScheduleLayout();
}

void TXTreeView::SetMaxAutoLevel(int levels) {
    maxAutoLevel_ = levels;
    ScheduleLayout();
}

void TXTreeView::SetRowShading(int percent) {
    rowShading_ = std::clamp(percent, 0, 100);
    viewport()->update();
}

void TXTreeView::SetShowSelectionAsFocused(bool on) {
    selectionAsFocused_ = on;
    viewport()->update();
}

// Notifications from the nodes

void TXTreeView::OnNodesChanged() {
    rowsChanged_ = isSightNew_ = true;
    if (nodes_->GetCount() == 0) sights_.clear(); // The same numbers may stand for other things next.
    ScheduleLayout();
}

void TXTreeView::OnNodeChanged(TreeNode node) {
    if (!layoutTimer_.isActive()) viewport()->update(GetCellRect(node, -1));
}

void TXTreeView::OnFocusChanged() {
    if (!rowsChanged_ && !nodes_->IsUpdating()) RememberRows();
    focusTimer_.start(kFocusDelay, this);
    viewport()->update();
}

void TXTreeView::OnSelectionChanged() {
    focusTimer_.start(kFocusDelay, this);
    viewport()->update();
    emit SelectionChanged();
}

void TXTreeView::OnExpanded(TreeNode node, bool expanded) {
    anchors_.focused = {}; // The row that was clicked stays in place, even if the focused one is pushed away.
    ReportExpandedToAccessibility(*this, node);
    emit ItemExpanded(node, expanded);
}

void TXTreeView::OnChecked(TreeNode node, bool checked) { emit ItemChecked(node, checked); }

void TXTreeView::FocusItemNow() {
    focusTimer_.stop();
    if (hasFocus()) ReportFocusToAccessibility(*this);
    emit FocusedItemChanged(GetFocusedData());
}

// Layout. Changes only schedule it, so that filling a list costs a single pass.

void TXTreeView::ScheduleLayout() {
    if (!layoutTimer_.isActive()) layoutTimer_.start(0, this);
    viewport()->update();
    header_->update();
}

void TXTreeView::EnsureLayout() {
    if (!layoutTimer_.isActive()) return;
    layoutTimer_.stop();
    UpdateScrollBars();
    if (rowsChanged_) RestoreRows();
    PlaceEditor();
    if (std::exchange(rowsChanged_, false)) ReportRowsToAccessibility(*this);
    RememberRows();
    if (scrollLater_ && !nodes_->IsUpdating()) ScrollToFocused();
}

// Notes which rows are at the top and focused, for RestoreRows().
void TXTreeView::RememberRows() {
    if (!columns_) return;
    const int top = verticalScrollBar()->value(), focused = nodes_->NodeToRow(GetFocused());
    const auto anchorAt = [&](int row) {
        const TreeNode node = nodes_->RowToNode(row);
        return Anchor{node, nodes_->GetData(node), row - top};
    };
    // A list that is scrolled to its start stays there, so that new first rows come into view.
    anchors_.top = top > 0 ? anchorAt(top) : Anchor();
    anchors_.focused = focused >= top && focused < top + RowsFitting(top, 1) ? anchorAt(focused) : Anchor();
}

// Keeps the visible rows in place after rows were added, removed or sorted, and the focused one in view.
void TXTreeView::RestoreRows() {
    const auto rowOf = [this](const Anchor& anchor) {
        return nodes_->GetData(anchor.node) == anchor.data ? nodes_->NodeToRow(anchor.node) : -1;
    };
    QScrollBar& bar = *verticalScrollBar();
    if (const int top = rowOf(anchors_.top); top >= 0) bar.setValue(top);
    const int focused = anchors_.focused.node == GetFocused() ? rowOf(anchors_.focused) : -1;
    if (focused >= 0 && (focused < bar.value() || focused >= bar.value() + RowsFitting(bar.value(), 1)))
        bar.setValue(focused - anchors_.focused.offset);
}

void TXTreeView::RememberSight() {
    const bool isNew = std::exchange(isSightNew_, false);
    // After their own action, users click on what they expect there.
    if (isNew && !std::exchange(expectedMove_, {}).hasExpired()) sights_.clear();
    if (sights_.empty() || (isNew && !sights_.back().rows.empty())) {
        if (sights_.size() == kSights) sights_.erase(sights_.begin());
        sights_.push_back({.since = std::chrono::steady_clock::now()});
    }
    std::vector<Sight::Row>& rows = sights_.back().rows;
    rows.clear();
    int bottom = 0;
    for (int row = TopRow(); row < nodes_->RowCount() && bottom < viewport()->height(); ++row) {
        const TreeNode node = nodes_->RowToNode(row);
        rows.push_back({bottom += RowHeight(row), node, nodes_->GetData(node)});
    }
}

void TXTreeView::SetEmptyState(const QIcon& glyph, const QString& text) {
    emptyGlyph_ = glyph;
    emptyText_ = text;
    viewport()->update();
}

void TXTreeView::Recalc() {
    columns_->SetView(this);
    PlaceHeader();
    ScheduleLayout();
}

void TXTreeView::UpdateScrollBars() {
    const int rows = nodes_->RowCount();
    QScrollBar* vertical = verticalScrollBar();
    vertical->setRange(0, rows - std::min(rows, std::max(1, RowsFitting(rows - 1, -1))));
    vertical->setPageStep(std::max(1, RowsFitting(vertical->value(), 1)));
    QScrollBar* horizontal = horizontalScrollBar();
    horizontal->setRange(0, std::max(0, TotalWidth() - viewport()->width()));
    horizontal->setPageStep(viewport()->width());
    horizontal->setSingleStep(kIndentStep);
}

void TXTreeView::PlaceHeader() {
    const int height = header_->isVisibleTo(this) ? header_->sizeHint().height() : 0;
    if (viewportMargins().top() != height) setViewportMargins(0, height, 0, 0);
    header_->setGeometry(viewport()->x(), viewport()->y() - height, viewport()->width(), height);
}

void TXTreeView::resizeEvent(QResizeEvent*) {
    PlaceHeader();
    UpdateScrollBars();
    if (!rowsChanged_) RememberRows();
    PlaceEditor();
}

void TXTreeView::scrollContentsBy(int, int) {
    isSightNew_ = true;
    if (!rowsChanged_) RememberRows();
    hot_ = {};
    viewport()->update();
    header_->update();
    PlaceEditor();
}

void TXTreeView::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange ||
        event->type() == QEvent::LayoutDirectionChange)
        Recalc();
}

QSize TXTreeView::sizeHint() const { return {360, 12 * columns_->FontRowHeight()}; }

// Geometry

int TXTreeView::RowHeight(int row) const {
    const TreeNode node = nodes_->RowToNode(row);
    return std::max(1, columns_->GetRowHeight(node, nodes_->GetData(node)));
}

int TXTreeView::RowsFitting(int row, int step) const {
    const int rows = nodes_->RowCount();
    int fitting = 0;
    for (int room = viewport()->height(); row >= 0 && row < rows; row += step, ++fitting)
        if ((room -= RowHeight(row)) < 0) break;
    return fitting;
}

int TXTreeView::TopRow() {
    EnsureLayout();
    return verticalScrollBar()->value();
}

int TXTreeView::VisibleRows() { return RowsFitting(TopRow(), 1); }

int TXTreeView::CheckWidth() const {
    return style()->pixelMetric(QStyle::PM_IndicatorWidth, nullptr, this) + TXTVColumns::kCellMargin;
}

// Returns the width that indents and check boxes add to the first column. A flat list has no indent.
int TXTreeView::AutoIndentWidth() const {
    const bool tree = options_ & xtoDrawTreeLines && nodes_->AnyChildren();
    return (tree ? kIndentStep * std::min(maxAutoLevel_, nodes_->GetMaxShownLevel()) : 0) +
           (checkboxes_ ? CheckWidth() : 0);
}

int TXTreeView::DisplayWidth(int column) const {
    const int width = columns_->GetWidth(column);
    return width == 0 ? 0 : width + (column == 0 ? AutoIndentWidth() : 0) + SpareWidthOf(column);
}

// The first stretched column gets two thirds of the spare width and the second one the rest.
int TXTreeView::SpareWidthOf(int column) const {
    const auto [firstId, secondId] = columns_->stretched_;
    const int id = columns_->GetColumnKey(column);
    if (id == 0 || (id != firstId && id != secondId)) return 0;
    int spare = viewport()->width() - AutoIndentWidth();
    for (int other = 0; other < columns_->Count(); ++other) spare -= columns_->GetWidth(other);
    spare = std::max(spare, 0);
    const int partner = id == firstId ? secondId : firstId;
    if (partner == 0 || columns_->GetWidth(columns_->FindColumn(partner)) == 0) return spare;
    return id == firstId ? spare - spare / 3 : spare / 3;
}

int TXTreeView::TotalWidth() const {
    int width = 0;
    for (int column = 0; column < columns_->Count(); ++column) width += DisplayWidth(column);
    return width;
}

int TXTreeView::ColumnStart(int column) const {
    int start = -horizontalScrollBar()->value();
    for (int before = 0; before < column; ++before) start += DisplayWidth(before);
    return start;
}

TXTreeView::Prefix TXTreeView::GetPrefix(TreeNode node) const {
    Prefix prefix;
    prefix.expander = -1;
    if (options_ & xtoDrawTreeLines && nodes_->AnyChildren()) {
        prefix.indent = kIndentStep * nodes_->GetLevel(node);
        if (nodes_->HasChildren(node)) prefix.expander = prefix.indent - kIndentStep;
    }
    if (checkboxes_ && nodes_->HasCheckBox(node)) prefix.check = CheckWidth();
    return prefix;
}

QRect TXTreeView::Mirrored(const QRect& rect) const {
    return QStyle::visualRect(layoutDirection(), viewport()->rect(), rect);
}

QPoint TXTreeView::Mirrored(QPoint point) const {
    return QStyle::visualPos(layoutDirection(), viewport()->rect(), point);
}

QRect TXTreeView::RowRect(int row) {
    const int top = TopRow();
    int y = 0;
    if (row < top || row >= nodes_->RowCount()) return {};
    for (int above = top; above < row; ++above)
        if ((y += RowHeight(above)) >= viewport()->height()) return {};
    return {0, y, viewport()->width(), RowHeight(row)};
}

QRect TXTreeView::GetCellRect(TreeNode node, int column) {
    const int header = viewportMargins().top();
    QRect rect = nodes_->IsValidNode(node) ? RowRect(nodes_->NodeToRow(node))
                                           : QRect(0, -header, viewport()->width(), header);
    if (column < 0 || rect.isEmpty()) return rect;
    rect.setLeft(ColumnStart(column));
    rect.setWidth(DisplayWidth(column));
    return Mirrored(rect);
}

bool TXTreeView::IsRowPressed() {
    return viewport()->underMouse() && QGuiApplication::mouseButtons() != Qt::NoButton &&
           GetNodeAt(viewport()->mapFromGlobal(QCursor::pos())).node;
}

TreeHit TXTreeView::GetNodeAt(QPoint point) {
    point = Mirrored(point);
    TreeHit hit;
    int column = 0, x = ColumnStart(0);
    for (; column < columns_->Count(); x += DisplayWidth(column++))
        if (point.x() >= x && point.x() < x + DisplayWidth(column)) break;
    if (column < columns_->Count()) hit.column = column;

    int row = TopRow();
    for (int y = 0; row < nodes_->RowCount(); ++row)
        if ((y += RowHeight(row)) > point.y()) break;
    hit.node = point.y() < 0 ? kNoNode : nodes_->RowToNode(row);
    if (!hit.node) return hit;
    hit.row = row;
    hit.part = TreePart::Text;
    if (hit.column != 0 || nodes_->IsFullRow(hit.node)) return hit;

    const Prefix prefix = GetPrefix(hit.node);
    const int offset = point.x() - x;
    if (offset < prefix.indent)
        hit.part = prefix.expander >= 0 && offset >= prefix.expander ? TreePart::Expander : TreePart::Indent;
    else if (offset < prefix.indent + prefix.check)
        hit.part = TreePart::CheckBox;
    return hit;
}

TreeHit TXTreeView::GetClicked(const QMouseEvent& click) {
    using std::chrono::milliseconds;
    const QPoint point = click.position().toPoint();
    const TreeHit hit = GetNodeAt(point);
    // Desktops count the milliseconds of the same clock, in 32 bits. A window from another computer has other
    // times.
    const auto now = std::chrono::steady_clock::now();
    const auto time = std::chrono::floor<milliseconds>(now.time_since_epoch()).count();
    const milliseconds waited(static_cast<quint32>(time - static_cast<qint64>(click.timestamp())));
    if (waited > kLongestWait || sights_.empty()) return hit;
    const auto isKnown = [&](const Sight& sight) { return sight.since <= now - waited - kReaction; };
    const auto seen = std::ranges::find_if(sights_.rbegin(), sights_.rend() - 1, isKnown);
    const auto row =
        std::ranges::find_if(seen->rows, [&](const auto& each) { return each.bottom > point.y(); });
    if (row == seen->rows.end()) return hit;
    const TreeNode node =
        nodes_->GetData(row->node) == row->data ? row->node : nodes_->FindNodeByData(row->data);
    if (node == hit.node) return hit;
    const QRect place = node ? GetCellRect(node, -1) : QRect();
    return place.isEmpty() ? TreeHit() : GetNodeAt({point.x(), place.center().y()});
}

void TXTreeView::AutoSizeColumn(int column) {
    const int id = columns_->GetColumnKey(column);
    int width = columns_->FixedWidth(id);
    if (width <= 0) {
        width = kSmallestAutoWidth;
        const int first =
            std::max(0, std::min(TopRow() - kMeasuredRows / 2, nodes_->RowCount() - kMeasuredRows));
        for (int row = first; row < std::min(first + kMeasuredRows, nodes_->RowCount()); ++row) {
            const TreeNode node = nodes_->RowToNode(row);
            if (!nodes_->IsFullRow(node)) width = std::max(width, CellWidth(node, column));
        }
    }
    columns_->SetWidth(column, width);
}

// Scrolling and selecting

void TXTreeView::ScrollToRow(int row) {
    EnsureLayout();
    verticalScrollBar()->setValue(row);
}

void TXTreeView::ScrollToFocused(bool center) {
    scrollLater_ = nodes_->IsUpdating();
    if (scrollLater_) return ScheduleLayout();
    const int row = nodes_->NodeToRow(GetFocused());
    if (row < 0) return;
    const int top = TopRow();
    if (row < top || row >= top + std::max(1, VisibleRows())) {
        const int above = std::max(1, RowsFitting(row, -1)); // with the row itself
        ScrollToRow(center ? row - above / 2 : row < top ? row : row - above + 1);
    }
    // Deep nodes come into view sideways as well.
    const int indent = GetPrefix(GetFocused()).indent;
    if (indent - horizontalScrollBar()->value() > viewport()->width() / 2)
        horizontalScrollBar()->setValue(indent - viewport()->width() / 2);
}

void TXTreeView::SelectNode(TreeNode node, bool center) {
    if (nodes_->SelectNode(node)) ScrollToFocused(center);
}

// Editing in place

bool TXTreeView::EditCell(TreeNode node, int column) {
    if (!EndEdit() || !nodes_->IsValidNode(node)) return false;
    const int id = columns_->GetColumnKey(column);
    SelectNode(node);
    editor_ = columns_->GetEditor(*viewport(), node, nodes_->GetData(node), id);
    if (!editor_) return false;
    editedNode_ = node;
    editedData_ = nodes_->GetData(node);
    editedColumn_ = id;
    const int start = ColumnStart(column), width = DisplayWidth(column);
    if (start < 0 || start + width > viewport()->width())
        horizontalScrollBar()->setValue(horizontalScrollBar()->value() + start);
    PlaceEditor();
    editor_->Widget().installEventFilter(this);
    editor_->Widget().show();
    editor_->Widget().setFocus();
    return true;
}

bool TXTreeView::EndEdit(bool cancel) {
    if (!editor_) return true;
    if (closingEditor_) return false; // Storing the value opened a window that took the focus.
    closingEditor_ = true;
    // A text for a row that has gone must not be stored in the row that is there now.
    const bool stored = cancel || !HasEditedRow() || editor_->CommitEdit();
    closingEditor_ = false;
    if (!stored) return false;
    const auto editor = std::move(editor_);
    const bool hadFocus = editor->Widget().hasFocus();
    if (hadFocus) setFocus();
    editor->Widget().hide();
    nodes_->NodeChanged(editedNode_);
    return true;
}

bool TXTreeView::HasEditedRow() const {
    return nodes_->NodeToRow(editedNode_) >= 0 && nodes_->GetData(editedNode_) == editedData_;
}

void TXTreeView::PlaceEditor() {
    if (!editor_) return;
    if (!HasEditedRow()) return void(EndEdit(true));
    const int column = columns_->FindColumn(editedColumn_);
    QRect rect = Mirrored(GetCellRect(editedNode_, column));
    const Prefix prefix = column == 0 ? GetPrefix(editedNode_) : Prefix();
    rect.setLeft(rect.left() + prefix.indent + prefix.check + GlyphRoom(editedNode_, editedColumn_));
    editor_->Widget().setGeometry(Mirrored(rect));
}

bool TXTreeView::eventFilter(QObject* watched, QEvent* event) {
    if (!editor_ || watched != &editor_->Widget()) return QAbstractScrollArea::eventFilter(watched, event);
    if (event->type() == QEvent::FocusOut) {
        const auto reason = static_cast<QFocusEvent*>(event)->reason();
        if (reason != Qt::PopupFocusReason && reason != Qt::ActiveWindowFocusReason) EndEdit();
        return false;
    }
    if (event->type() == QEvent::ShortcutOverride &&
        IsEditorKey(*static_cast<QKeyEvent*>(event), editsRowByRow_)) {
        event->accept(); // Otherwise a shortcut of the window gets the key.
        return true;
    }
    if (event->type() != QEvent::KeyPress) return false;
    switch (static_cast<QKeyEvent*>(event)->key()) {
        case Qt::Key_Escape:
            EndEdit(true);
            return true;
        case Qt::Key_Return:
        case Qt::Key_Enter:
            EndEdit();
            return true;
        case Qt::Key_Up:
        case Qt::Key_Down:
            if (!editsRowByRow_ || static_cast<QKeyEvent*>(event)->modifiers() & ~Qt::KeypadModifier)
                return false;
            EditNextRow(static_cast<QKeyEvent*>(event)->key() == Qt::Key_Down);
            return true;
        case Qt::Key_Tab:
        case Qt::Key_Backtab:
            EditNextCell(static_cast<QKeyEvent*>(event)->key() == Qt::Key_Tab);
            return true;
        default:
            return false;
    }
}

// Opens the editor of the next editable cell in the row.
void TXTreeView::EditNextCell(bool forwards) {
    const TreeNode node = editedNode_;
    const int step = forwards ? 1 : -1;
    int column = columns_->FindColumn(editedColumn_) + step;
    if (!EndEdit()) return;
    for (; column >= 0 && column < columns_->Count(); column += step)
        if (DisplayWidth(column) > 0 && EditCell(node, column)) return;
}

// Opens the editor of the same column in the next row. Storing a text may sort the rows again, so the next
// row is the one that the user saw there.
void TXTreeView::EditNextRow(bool downwards) {
    const TreeNode next = nodes_->RowToNode(nodes_->NodeToRow(editedNode_) + (downwards ? 1 : -1));
    const int column = columns_->FindColumn(editedColumn_);
    if (next && EndEdit()) EditCell(next, column);
}

void TXTreeView::timerEvent(QTimerEvent* event) {
    if (event->timerId() == layoutTimer_.timerId()) {
        EnsureLayout();
    } else if (event->timerId() == focusTimer_.timerId()) {
        FocusItemNow();
    } else if (event->timerId() == searchTimer_.timerId()) {
        searchTimer_.stop();
        searchText_.clear();
    } else if (event->timerId() == hoverTimer_.timerId()) {
        hoverTimer_.stop();
        if (nodes_->HasChildren(dropTarget_.node)) nodes_->Expand(dropTarget_.node);
    } else if (event->timerId() == dragScrollTimer_.timerId()) {
        ScrollWhileDragging();
    } else {
        QAbstractScrollArea::timerEvent(event);
    }
}

}
