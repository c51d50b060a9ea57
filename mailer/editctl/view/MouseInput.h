#pragma once

#include <QPoint>
#include <QTimer>
#include <optional>

#include "editctl/view/EditView.h"
#include "editctl/view/FocusClick.h"

class QMouseEvent;

namespace mailer::editctl {

class TextTransfer;
class TPlainEdW;

// Turns the mouse gestures in a control into caret moves, selections, link clicks and drags.
class MouseInput {
public:
    MouseInput(TPlainEdW& control, TextTransfer& transfer);

    void NoteFocus(Qt::FocusReason reason) { focusClick_.NoteFocus(reason); }
    void Press(const QMouseEvent& event);
    void Move(const QMouseEvent& event);
    void Release(const QMouseEvent& event);
    bool IsMovingCaret() const { return movingCaret_; }

private:
    enum class State { Idle, Focusing, Selecting, OnLink, InSelection };

    void PressLeft(const QMouseEvent& event, const EditView::Hit& hit);
    void SelectAtCaret(const char* command, const QMouseEvent& event);
    void ExtendSelection(QPoint point, Qt::KeyboardModifiers keys);
    void AutoScroll();
    QString LinkAt(const EditView::Hit& hit) const;
    bool OpensLinks(Qt::KeyboardModifiers keys) const;

    TPlainEdW& control_;
    TextTransfer& transfer_;
    State state_ = State::Idle;
    FocusClick focusClick_;
    bool movingCaret_ = false;
    QPoint pressPoint_, lastPoint_;
    bool hasMoved_ = false;
    Qt::KeyboardModifiers lastKeys_;
    int pressLine_ = -1; // negative after a click that only gave the focus
    QString pressedLink_;
    std::optional<quint64> doubleClickTime_;
    bool selectsLine_ = false; // unless the pointer moves before the release
    // The word of a double click; dragging from it selects whole words.
    std::optional<TextSpan> anchorWord_;
    QTimer scrollTimer_;
};

}
