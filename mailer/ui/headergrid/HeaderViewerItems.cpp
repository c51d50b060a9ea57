#include "ui/headergrid/HeaderViewerItems.h"

#include <QKeyEvent>
#include <QMetaMethod>
#include <QPainter>
#include <QScrollArea>
#include <QVBoxLayout>
#include <algorithm>

#include "ui/base/FocusChain.h"
#include "ui/headergrid/HeaderRow.h"

namespace mailer {
namespace {

constexpr int kScrollingLines = 6; // the greatest height of the scrolling part

QVBoxLayout* MakeColumn(QWidget* parent) {
    auto* column = new QVBoxLayout(parent);
    column->setContentsMargins({});
    column->setSpacing(0);
    return column;
}

}

TXTHeaderViewerItems::TXTHeaderViewerItems(bool editable, QWidget* parent)
    : QWidget(parent),
      editable_(editable),
      columns_(*this, editable),
      fixedRows_(MakeColumn(nullptr)),
      scrollingRows_(MakeColumn(new QWidget)),
      scrollArea_(new QScrollArea) {
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    setFocusPolicy(Qt::TabFocus);
    scrollArea_->setWidget(scrollingRows_->parentWidget());
    scrollArea_->setWidgetResizable(true);
    scrollArea_->setFrameShape(QFrame::NoFrame);
    scrollArea_->setFocusPolicy(Qt::NoFocus);
    scrollArea_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scrollArea_->widget()->installEventFilter(this);
    QVBoxLayout* all = MakeColumn(this);
    all->setContentsMargins(0, ValueLayout::kPadding, 0, ValueLayout::kPadding);
    all->addLayout(fixedRows_);
    all->addWidget(scrollArea_);
    FitScrollArea();
}

// The rows refer to members, so they must not outlive them.
TXTHeaderViewerItems::~TXTHeaderViewerItems() {
    scrollArea_->widget()->removeEventFilter(this);
    rows_.clear();
    qDeleteAll(findChildren<HeaderRow*>());
}

void TXTHeaderViewerItems::BeginItemsUpdate() {
    if (updating_++ == 0) setUpdatesEnabled(false);
}

void TXTHeaderViewerItems::EndItemsUpdate() {
    if (--updating_ > 0) return;
    FitColumns();
    setUpdatesEnabled(true);
}

void TXTHeaderViewerItems::Clear() {
    current_ = nullptr;
    for (HeaderRow* row : std::exchange(rows_, {})) {
        row->Editor().setObjectName(QString());
        row->hide();
        row->deleteLater(); // One of its signals may have caused this call.
    }
    RowsCleared();
    FitColumns();
}

void TXTHeaderViewerItems::AddField(TXHeaderField field) {
    QVBoxLayout* part = field.scroll ? scrollingRows_ : fixedRows_;
    auto* row = new HeaderRow(std::move(field), columns_, editable_, part->parentWidget());
    rows_.push_back(row);
    part->addWidget(row);
    row->setVisible(row->Field().visible);
    TXTRichTextEditor* editor = &row->Editor();
    editor->installEventFilter(this);
    editor->viewport()->installEventFilter(this);
    connect(editor, &QTextEdit::selectionChanged, this, &TXTHeaderViewerItems::SelectionChanged);
    connect(editor, &TXTRichTextEditor::LinkActivated, this,
            [this, row](const QString& link) { emit LinkActivated(row->Field(), link); });
    RowAdded(*row);
    FitColumns();
}

std::vector<HeaderRow*> TXTHeaderViewerItems::VisibleRows() const {
    std::vector<HeaderRow*> rows = rows_;
    std::erase_if(rows, [](const HeaderRow* row) { return !row->Field().visible; });
    std::ranges::stable_partition(rows, [](const HeaderRow* row) { return !row->Field().scroll; });
    return rows;
}

void TXTHeaderViewerItems::FitColumns() {
    if (updating_ > 0) return;
    int width = 0;
    for (const HeaderRow* row : VisibleRows()) width = std::max(width, row->CaptionWidth());
    for (HeaderRow* row : rows_) row->SetCaptionWidth(width);
    FitScrollArea();
}

void TXTHeaderViewerItems::FitScrollArea() {
    const int line = fontMetrics().height() + 2 * ValueLayout::kPadding;
    scrollArea_->setFixedHeight(std::clamp(scrollingRows_->sizeHint().height(), 0, kScrollingLines * line));
}

HeaderRow* TXTHeaderViewerItems::FindRow(const QString& name) const {
    const auto found = std::ranges::find_if(rows_, [&](const HeaderRow* row) {
        return row->Field().name.compare(name, Qt::CaseInsensitive) == 0;
    });
    return found == rows_.end() ? nullptr : *found;
}

std::vector<TXHeaderField> TXTHeaderViewerItems::Fields() const {
    std::vector<TXHeaderField> fields;
    for (const HeaderRow* row : rows_) fields.push_back(row->Field());
    return fields;
}

const TXHeaderField* TXTHeaderViewerItems::FindField(const QString& name) const {
    const HeaderRow* row = FindRow(name);
    return row ? &row->Field() : nullptr;
}

QString TXTHeaderViewerItems::GetHeaderFieldText(const QString& name) const {
    const TXHeaderField* field = FindField(name);
    return field ? field->text : QString();
}

void TXTHeaderViewerItems::SetHeaderFieldText(const QString& name, const QString& text) {
    if (HeaderRow* row = FindRow(name)) row->SetText(text);
}

void TXTHeaderViewerItems::SetCaption(const QString& name, const QString& caption) {
    if (HeaderRow* row = FindRow(name)) row->SetCaption(caption);
    FitColumns();
}

void TXTHeaderViewerItems::ShowField(const QString& name, bool visible) {
    HeaderRow* row = FindRow(name);
    if (!row) return;
    if (!visible && row->Editor().hasFocus() && !MoveFocus(true)) MoveFocus(false);
    row->SetFieldVisible(visible);
    if (!visible && current_ == row) current_ = nullptr;
    FitColumns();
}

bool TXTHeaderViewerItems::FocusField(const QString& name) {
    HeaderRow* row = FindRow(name);
    if (!row) return false;
    ShowField(name, true);
    row->Editor().setFocus();
    current_ = row; // The focus itself arrives only once the window is active.
    return true;
}

const TXHeaderField* TXTHeaderViewerItems::FocusedField() const {
    return current_ ? &current_->Field() : nullptr;
}

TXTRichTextEditor* TXTHeaderViewerItems::Editor() const { return current_ ? &current_->Editor() : nullptr; }

QString TXTHeaderViewerItems::LinkUnderCursor() const {
    const TXTRichTextEditor* editor = Editor();
    if (!editor || !isVisible()) return {};
    const QString selected = editor->SelectedText();
    if (!selected.isEmpty() && selected != editor->Text()) return selected;
    if (current_->Field().isAddrList) return current_->Field().text;
    const TextSpan link = editor->LinkAt(editor->Selection().start);
    return editor->Text().mid(link.start, link.end - link.start);
}

bool TXTHeaderViewerItems::MoveFocus(bool forwards) {
    const std::vector<HeaderRow*> rows = VisibleRows();
    const auto next = std::ranges::find(rows, current_) - rows.begin() + (forwards ? 1 : -1);
    if (next < 0 || next >= std::ssize(rows)) return false;
    rows[next]->Editor().setFocus(forwards ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}

void TXTHeaderViewerItems::GoOn() {
    const std::vector<HeaderRow*> rows = VisibleRows();
    auto next = std::ranges::find(rows, current_);
    if (next != rows.end())
        next = std::find_if(next + 1, rows.end(),
                            [](const HeaderRow* row) { return !row->Field().isPassedByTab; });
    if (next == rows.end()) return PassFocus(true);
    (*next)->Editor().setFocus(Qt::TabFocusReason);
}

// The rows are not in the window's tab order, because they come and go. The grid takes their place.
void TXTHeaderViewerItems::PassFocus(bool forwards) {
    if (isSignalConnected(QMetaMethod::fromSignal(&TXTHeaderViewerItems::FocusPassed))) {
        emit FocusPassed(forwards);
        return;
    }
    FocusNextControl(this, forwards);
}

void TXTHeaderViewerItems::focusInEvent(QFocusEvent* event) {
    const std::vector<HeaderRow*> rows = VisibleRows();
    if (rows.empty()) return;
    const Qt::FocusReason reason = event->reason();
    const HeaderRow* row = reason == Qt::BacktabFocusReason           ? rows.back()
                           : reason != Qt::TabFocusReason && current_ ? current_
                                                                      : rows.front();
    row->Editor().setFocus(reason);
}

bool TXTHeaderViewerItems::HandleKey(HeaderRow& row, const QKeyEvent& key) {
    if (key.modifiers() & (Qt::ControlModifier | Qt::AltModifier)) return false;
    switch (key.key()) {
        case Qt::Key_Tab:
        case Qt::Key_Backtab: {
            const bool forwards = key.key() == Qt::Key_Tab && !(key.modifiers() & Qt::ShiftModifier);
            if (editable_ && forwards)
                GoOn();
            else if (!editable_ || !MoveFocus(false))
                PassFocus(forwards);
            return true;
        }
        case Qt::Key_Up:
        case Qt::Key_Down: {
            const bool down = key.key() == Qt::Key_Down;
            QTextCursor probe = row.Editor().textCursor();
            const bool staysInValue =
                probe.movePosition(down ? QTextCursor::Down : QTextCursor::Up) &&
                row.Editor().cursorRect(probe).center().y() < row.Editor().document()->size().height();
            if (key.modifiers() & Qt::ShiftModifier || staysInValue) return false;
            MoveFocus(down);
            return true;
        }
        case Qt::Key_Space:
            if (!editable_) row.ToggleExpanded();
            return !editable_;
        default:
            return false;
    }
}

bool TXTHeaderViewerItems::HandleEvent(HeaderRow& row, QEvent& event) {
    TXTRichTextEditor& editor = row.Editor();
    switch (event.type()) {
        case QEvent::FocusIn:
            if (row.Field().scroll) scrollArea_->ensureWidgetVisible(&row, 0, 0);
            row.update();
            if (std::exchange(current_, &row) != &row) emit FieldFocused();
            return false;
        case QEvent::FocusOut:
            row.update();
            return false;
        case QEvent::KeyPress:
            return HandleKey(row, static_cast<QKeyEvent&>(event));
        case QEvent::ContextMenu: {
            const auto& menu = static_cast<QContextMenuEvent&>(event);
            if (contextMenuPolicy() != Qt::CustomContextMenu) return false;
            if (menu.reason() == QContextMenuEvent::Mouse && editor.Selection().IsEmpty()) {
                const QPoint point = editor.viewport()->mapFromGlobal(menu.globalPos());
                QTextCursor cursor = editor.cursorForPosition(point);
                // The right half of an address's last character belongs to the address, too.
                if (!editable_ && editor.cursorRect(cursor).x() > point.x())
                    cursor.movePosition(QTextCursor::Left);
                editor.setTextCursor(cursor);
            }
            event.accept();
            emit customContextMenuRequested(mapFromGlobal(menu.globalPos()));
            return true;
        }
        default:
            return false;
    }
}

bool TXTHeaderViewerItems::eventFilter(QObject* watched, QEvent* event) {
    if (watched == scrollArea_->widget() && event->type() == QEvent::LayoutRequest) FitScrollArea();
    for (HeaderRow* row : rows_)
        if (watched == &row->Editor() ||
            (watched == row->Editor().viewport() && event->type() == QEvent::ContextMenu))
            return HandleEvent(*row, *event);
    return false;
}

void TXTHeaderViewerItems::changeEvent(QEvent* event) {
    if (event->type() != QEvent::PaletteChange && event->type() != QEvent::FontChange) return;
    for (HeaderRow* row : rows_) row->ApplyLook();
    FitColumns();
    update();
}

void TXTHeaderViewerItems::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), columns_.GetColor(HeaderColor::ValueBackground));
}

}
