#include "editctl/view/EditField.h"

#include <QFocusEvent>
#include <QStyleOption>

namespace mailer::editctl {

namespace {

constexpr int kSideMargin = 3;
constexpr int kUsualCharacters = 17;

// A menu or another window takes the focus only for a while.
bool IsEnteringOrLeaving(const QFocusEvent& event) {
    return event.reason() != Qt::PopupFocusReason && event.reason() != Qt::ActiveWindowFocusReason &&
           event.reason() != Qt::MenuBarFocusReason;
}

}

TWMEdit::TWMEdit(QWidget* parent) : TPlainEdW(parent, false) {
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSizePolicy({QSizePolicy::Expanding, QSizePolicy::Fixed, QSizePolicy::LineEdit});
}

// The field is as high as the style's own line edits.
QSize TWMEdit::SizeForCharacters(int count) const {
    QStyleOptionFrame option;
    option.initFrom(this);
    option.lineWidth = style()->pixelMetric(QStyle::PM_DefaultFrameWidth, &option, this);
    const QSize contents(count * fontMetrics().horizontalAdvance(u'x') + 2 * kSideMargin,
                         fontMetrics().height() + 2);
    return style()->sizeFromContents(QStyle::CT_LineEdit, &option, contents, this);
}

QSize TWMEdit::sizeHint() const { return SizeForCharacters(kUsualCharacters); }
QSize TWMEdit::minimumSizeHint() const { return SizeForCharacters(2); }

void TWMEdit::resizeEvent(QResizeEvent* event) {
    View().SetMargins(
        {kSideMargin, std::max(0, (viewport()->height() - fontMetrics().height()) / 2), kSideMargin, 0});
    TPlainEdW::resizeEvent(event);
}

void TWMEdit::focusInEvent(QFocusEvent* event) {
    TPlainEdW::focusInEvent(event);
    const bool clickPlacesCaret =
        event->reason() == Qt::MouseFocusReason && GetOption(EditOption::FocusClickMovesCaret);
    if (autoSelect_ && IsEnteringOrLeaving(*event) && !clickPlacesCaret) SelectAll();
}

void TWMEdit::focusOutEvent(QFocusEvent* event) {
    TPlainEdW::focusOutEvent(event);
    if (autoSelect_ && IsEnteringOrLeaving(*event)) Caret().ClearSelections();
}

}
