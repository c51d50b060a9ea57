#include "editctl/view/TextTransfer.h"

#include <QGuiApplication>
#include <QPointer>
#include <algorithm>
#include <limits>

#include "editctl/view/PlainEd.h"
#include "editctl/view/Utf16.h"
#include "ui/base/Clipboard.h"
#include "ui/widgets/DragAndDrop.h"

namespace mailer::editctl {

namespace {

// Marks the text on the clipboard as a rectangle.
constexpr char kColumnFormat[] = "PlainEd Column Selection";

// QMimeData::hasText() is also true for data that holds only URLs.
bool HasText(const QMimeData& data) {
    return data.hasFormat("text/plain") || data.hasFormat("text/plain;charset=utf-8");
}

QString TextOf(const QMimeData* data) {
    QString text = data && HasText(*data) ? data->text() : QString();
    while (text.endsWith(QChar())) text.chop(1);
    return text;
}

QString ClipboardText() { return TextOf(ReadClipboard()); }

}

TextTransfer::TextTransfer(TPlainEdW& control)
    : control_(control), target_(new TDropTarget(control, Qt::CopyAction | Qt::MoveAction)) {
    // File managers offer the names of dragged files as text too. The owner's processors get those first.
    target_->AddProcessor({HasText, [this](const Drop& drop) {
                               return (pasting_ || DroppedFiles(drop.data).isEmpty()) && TakeText(drop);
                           }});
    target_->AddProcessor({HasText, [this](const Drop& drop) { return TakeText(drop); }},
                          std::numeric_limits<int>::max());
    target_->onGetDropEffect = [this](const Drop& drop) { return DragOver(drop); };
    control.viewport()->installEventFilter(this);
}

std::unique_ptr<QMimeData> TextTransfer::SelectionData() const {
    auto data = std::make_unique<QMimeData>();
    data->setText(control_.GetSelText().remove(u'\r'));
    return data;
}

void TextTransfer::Copy(QClipboard::Mode mode) {
    QClipboard& clipboard = *QGuiApplication::clipboard();
    if (!control_.HasSelection() || (mode == QClipboard::Selection && !clipboard.supportsSelection())) return;
    std::unique_ptr<QMimeData> data = SelectionData();
    const std::vector<TMETextSelection> selections = control_.Caret().GetSortedSelections();
    if (selections.size() == 1 && selections[0].kind == SelectionKind::Column)
        data->setData(kColumnFormat, "1");
    clipboard.setMimeData(data.release(), mode);
}

void TextTransfer::Paste() {
    if (control_.IsReadOnly()) return;
    const QPointer<TextTransfer> alive(this);
    pasting_ = true;
    target_->PasteFromClipboard();
    if (alive) pasting_ = false;
}

void TextTransfer::PasteFormatted() {
    const QString text = ClipboardText();
    if (text.isEmpty()) return;
    LeaveSelection();
    control_.Editor().InsertRewrapped(ViewOf(text));
}

void TextTransfer::PasteQuoted(const QString& initials) {
    const QString text = ClipboardText();
    if (text.isEmpty()) return;
    LeaveSelection();
    control_.InsertQuoted(text, initials);
}

// A right click outside the selected text keeps it for the menu's other commands, but new text is meant for
// the place that was clicked.
void TextTransfer::LeaveSelection() {
    if (!control_.GetOption(EditOption::OverwriteSelection)) return; // New text replaces nothing.
    const TextPos position = control_.Caret().Position();
    const auto isThere = [position](const TMETextSelection& selection) {
        return selection.Span().start <= position && position <= selection.Span().end;
    };
    if (std::ranges::none_of(control_.Caret().Selections(), isThere)) control_.Caret().ClearSelections();
}

void TextTransfer::PasteSelectionAt(TextPos position) {
    const QMimeData* data = ReadClipboard(QClipboard::Selection);
    if (const QString text = TextOf(data); !text.isEmpty())
        control_.Editor().InsertBlock(ViewOf(text), data->hasFormat(kColumnFormat), position);
}

void TextTransfer::DragSelection() {
    if (!control_.HasSelection()) return;
    const QPointer<TextTransfer> alive(this);
    const std::u16string dragged = control_.Caret().GetSelectedText();
    droppedHere_ = false;
    const TDragOutcome outcome = ExecuteDrag(
        control_, SelectionData(), control_.IsReadOnly() ? Qt::CopyAction : Qt::CopyAction | Qt::MoveAction);
    if (alive && outcome == dgMoved && !droppedHere_ && control_.Caret().GetSelectedText() == dragged)
        control_.ExecCommand("ClearSelection");
}

TextPos TextTransfer::DropPosition(QPoint point) const {
    return control_.Caret().Allowed(control_.View().PointToPosition(point).nearest);
}

Qt::DropAction TextTransfer::DragOver(const Drop& drop) {
    if (control_.IsReadOnly() || drop.action == Qt::IgnoreAction) return Qt::IgnoreAction;
    if (HasText(drop.data) && !drop.data.hasUrls()) SetDropMarker(DropPosition(drop.point));
    // Only text from one of these controls is moved. A file or a message must never be deleted at its source.
    return qobject_cast<TPlainEdW*>(drop.source) ? drop.action : Qt::CopyAction;
}

bool TextTransfer::TakeText(const Drop& drop) {
    SetDropMarker(std::nullopt);
    const QString text = TextOf(&drop.data);
    if (text.isEmpty()) return false;
    const bool asColumn = drop.data.hasFormat(kColumnFormat);
    if (pasting_) {
        LeaveSelection();
        control_.Editor().InsertBlock(ViewOf(text), asColumn);
        return true;
    }
    const TextPos position = DropPosition(drop.point);
    if (drop.source == &control_) {
        droppedHere_ = true;
        control_.ExecCommand(drop.action == Qt::CopyAction ? "CopySelection" : "MoveSelection",
                             {QString::number(position.line), QString::number(position.column)});
    } else {
        control_.Editor().InsertBlock(ViewOf(text), asColumn, position);
    }
    control_.setFocus();
    return true;
}

void TextTransfer::SetDropMarker(std::optional<TextPos> position) {
    if (std::exchange(dropMarker_, position) != position) control_.viewport()->update();
}

bool TextTransfer::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::DragLeave) SetDropMarker(std::nullopt);
    // The target shows the marker once more while it handles the drop, whichever processor takes it.
    if (event->type() == QEvent::Drop)
        QMetaObject::invokeMethod(this, [this] { SetDropMarker(std::nullopt); }, Qt::QueuedConnection);
    return false;
}

}
