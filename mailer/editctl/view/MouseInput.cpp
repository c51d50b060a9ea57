#include "editctl/view/MouseInput.h"

#include <QApplication>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QScrollBar>

#include "editctl/view/PlainEd.h"
#include "editctl/view/TextTransfer.h"
#include "editctl/view/Utf16.h"

namespace mailer::editctl {

namespace {

constexpr int kSelectDistance = 3;
constexpr int kDragDistance = 5;
constexpr quint64 kTripleClickMilliseconds = 1000;
constexpr int kAutoScrollMilliseconds = 50;

int Distance(QPoint a, QPoint b) { return std::max(std::abs(a.x() - b.x()), std::abs(a.y() - b.y())); }

}

MouseInput::MouseInput(TPlainEdW& control, TextTransfer& transfer) : control_(control), transfer_(transfer) {
    scrollTimer_.setInterval(kAutoScrollMilliseconds);
    scrollTimer_.callOnTimeout([this] { AutoScroll(); });
}

QString MouseInput::LinkAt(const EditView::Hit& hit) const {
    if (!hit.onText) return {};
    // A position also counts as in a link when the link ends there, so both sides of the character are
    // tested.
    const std::u16string link = control_.Lines().GetLinkAt(hit.character);
    const bool isInside =
        !link.empty() && link == control_.Lines().GetLinkAt({hit.character.line, hit.character.column + 1});
    return isInside ? ToQString(link) : QString();
}

bool MouseInput::OpensLinks(Qt::KeyboardModifiers keys) const {
    return control_.IsReadOnly() || keys.testFlag(Qt::ControlModifier);
}

void MouseInput::Press(const QMouseEvent& event) {
    selectsLine_ = false;
    const EditView::Hit hit = control_.View().PointToPosition(event.pos());
    // A click on the text, the menu, the middle button and Shift are meant for the place that was clicked.
    const bool repeatsFocusClick = event.type() == QEvent::MouseButtonDblClick && pressLine_ < 0;
    const bool onlyFocuses = (focusClick_.Take(event) || repeatsFocusClick) && !hit.inText &&
                             !event.modifiers().testFlag(Qt::ShiftModifier) &&
                             !control_.GetOption(EditOption::FocusClickMovesCaret);
    if (onlyFocuses && event.button() == Qt::LeftButton) {
        // Any click drops a selection, which would be replaced by what is typed next.
        control_.Caret().MoveTo(control_.Caret().Position(), MoveMode::Plain);
        state_ = State::Focusing;
        pressPoint_ = event.pos();
        pressLine_ = -1;
        hasMoved_ = false;
        return;
    }
    if (event.button() == Qt::LeftButton) return PressLeft(event, hit);
    if (event.button() == Qt::RightButton && hit.inText) control_.Caret().SetPosition(hit.nearest);
    if (event.button() == Qt::MiddleButton) transfer_.PasteSelectionAt(hit.nearest);
}

void MouseInput::PressLeft(const QMouseEvent& event, const EditView::Hit& hit) {
    const Qt::KeyboardModifiers keys = event.modifiers();
    const bool onSameLine = std::exchange(pressLine_, hit.nearest.line) == hit.nearest.line;
    const bool isTriple = onSameLine && doubleClickTime_ &&
                          event.timestamp() - *doubleClickTime_ <= kTripleClickMilliseconds &&
                          Distance(event.pos(), pressPoint_) <= kDragDistance;
    const bool isDouble = onSameLine && event.type() == QEvent::MouseButtonDblClick;
    // After a pause, the third press may also begin to drag the selected word. Then the release decides.
    selectsLine_ = isTriple && event.timestamp() - *doubleClickTime_ >
                                   static_cast<quint64>(QApplication::doubleClickInterval());
    doubleClickTime_.reset();
    anchorWord_.reset();
    pressPoint_ = event.pos();
    hasMoved_ = false;
    pressedLink_ = LinkAt(hit);
    state_ = State::Idle;
    if (isDouble && !pressedLink_.isEmpty() && !OpensLinks(keys)) {
        emit control_.LinkClicked(QString(pressedLink_));
        return;
    }

    const QScopedValueRollback moving(movingCaret_, true);
    TMETextCaret& caret = control_.Caret();
    const TMETextCaret::Freeze freeze(caret);
    if (isDouble || (isTriple && !selectsLine_)) {
        caret.MoveTo(hit.character, MoveMode::Plain);
        SelectAtCaret(isTriple ? "SelectLine" : "SelectWord", event);
        if (!isTriple && caret.HasSelection()) anchorWord_ = caret.Selections().front().Span();
        return;
    }
    const TextPos position = caret.Allowed(hit.nearest);
    const bool inSelection = std::ranges::any_of(caret.Selections(), [&](const TMETextSelection& selection) {
        return !caret.Geometry().IsOutside(selection, position);
    });
    if (inSelection && hit.onText && control_.HasSelection() && !keys.testFlag(Qt::ShiftModifier)) {
        state_ = State::InSelection;
        return caret.SetPosition(position);
    }
    state_ = pressedLink_.isEmpty() || keys.testFlag(Qt::ShiftModifier) ? State::Selecting : State::OnLink;
    if (keys.testFlag(Qt::AltModifier))
        caret.SetSelectionKind(SelectionKind::Column);
    else if (keys.testFlag(Qt::ShiftModifier))
        caret.SetSelectionKind(SelectionKind::Stream);
    caret.MoveTo(position, keys.testFlag(Qt::ControlModifier) ? MoveMode::Add
                           : keys.testFlag(Qt::ShiftModifier) ? MoveMode::Extend
                                                              : MoveMode::Plain);
}

void MouseInput::SelectAtCaret(const char* command, const QMouseEvent& event) {
    const QScopedValueRollback moving(movingCaret_, true);
    control_.ExecCommand(command);
    if (TMETextCaret& caret = control_.Caret(); caret.HasSelection())
        caret.SetPosition(caret.Selections().front().end);
    doubleClickTime_ = event.timestamp();
    state_ = State::Selecting;
}

void MouseInput::Move(const QMouseEvent& event) {
    const QPoint point = event.pos();
    const Qt::KeyboardModifiers keys = event.modifiers();
    if (!event.buttons().testFlag(
            Qt::LeftButton)) { // a window that opened meanwhile may have taken the release
        state_ = State::Idle;
        scrollTimer_.stop();
    }
    const int distance = Distance(point, pressPoint_);
    switch (state_) {
        case State::Idle: {
            const bool showsHand =
                OpensLinks(keys) && !LinkAt(control_.View().PointToPosition(point)).isEmpty();
            control_.viewport()->setCursor(showsHand ? Qt::PointingHandCursor : Qt::IBeamCursor);
            return;
        }
        case State::Focusing: // Only a drag into the text selects from there.
            if (distance <= kDragDistance || !control_.View().PointToPosition(point).inText) return;
            control_.Caret().MoveTo(control_.View().PointToPosition(pressPoint_).nearest, MoveMode::Plain);
            state_ = State::Selecting;
            break;
        case State::InSelection:
            if ((point - pressPoint_).manhattanLength() < QApplication::startDragDistance()) return;
            state_ = State::Idle; // the drag takes the release
            return transfer_.DragSelection();
        case State::OnLink:
            if (distance <= kDragDistance && LinkAt(control_.View().PointToPosition(point)) == pressedLink_)
                return;
            control_.viewport()->setCursor(Qt::IBeamCursor);
            state_ = State::Selecting;
            break;
        case State::Selecting:
            if (distance < kSelectDistance && !hasMoved_) return;
            break;
    }
    hasMoved_ = true;
    lastPoint_ = point;
    lastKeys_ = keys;
    ExtendSelection(point, keys);
    if (control_.View().GetTextRect().contains(point))
        scrollTimer_.stop();
    else if (!scrollTimer_.isActive())
        scrollTimer_.start();
}

void MouseInput::ExtendSelection(QPoint point, Qt::KeyboardModifiers keys) {
    const QScopedValueRollback moving(movingCaret_, true);
    TMETextCaret& caret = control_.Caret();
    const TextPos position = caret.Allowed(control_.View().PointToPosition(point).nearest);
    if (keys.testFlag(Qt::ShiftModifier)) anchorWord_.reset();
    if (!anchorWord_) return caret.MoveTo(position, MoveMode::Extend);

    const TMETextCaret::Freeze freeze(caret);
    const TextSpan word = control_.Lines().GetWordAt(position);
    const TextSpan selected = position < anchorWord_->start
                                  ? TextSpan{anchorWord_->end, word.start}
                                  : TextSpan{anchorWord_->start, std::max(word.end, anchorWord_->end)};
    caret.Select(selected);
    caret.SetPosition(selected.end);
}

void MouseInput::AutoScroll() {
    EditView& view = control_.View();
    const QRect rect = view.GetTextRect();
    // The farther away the pointer is, the faster the text scrolls.
    const int rowHeight = std::max(1, rect.height() / view.RowsInPage());
    if (lastPoint_.y() < rect.top()) view.ScrollRows(-1 - (rect.top() - lastPoint_.y()) / (2 * rowHeight));
    if (lastPoint_.y() > rect.bottom())
        view.ScrollRows(1 + (lastPoint_.y() - rect.bottom()) / (2 * rowHeight));
    if (lastPoint_.x() < rect.left())
        control_.horizontalScrollBar()->triggerAction(QScrollBar::SliderSingleStepSub);
    if (lastPoint_.x() > rect.right())
        control_.horizontalScrollBar()->triggerAction(QScrollBar::SliderSingleStepAdd);
    ExtendSelection(lastPoint_, lastKeys_);
}

void MouseInput::Release(const QMouseEvent& event) {
    if (event.button() != Qt::LeftButton) return;
    scrollTimer_.stop();
    if (selectsLine_ && !hasMoved_ && state_ != State::Idle) SelectAtCaret("SelectLine", event);
    switch (std::exchange(state_, State::Idle)) {
        case State::Idle:
        case State::Focusing:
            break;
        case State::Selecting:
            transfer_.Copy(QClipboard::Selection);
            break;
        case State::InSelection:
            control_.Caret().ClearSelections();
            break;
        case State::OnLink:
            if (OpensLinks(event.modifiers())) emit control_.LinkClicked(QString(pressedLink_));
            break;
    }
}

}
