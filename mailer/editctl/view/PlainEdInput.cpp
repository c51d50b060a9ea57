// How TPlainEdW handles keys, input methods, the mouse and its context menu.

#include <QGuiApplication>
#include <QKeyEvent>
#include <QMetaMethod>
#include <ranges>

#include "editctl/view/PlainEdParts.h"
#include "editctl/view/Utf16.h"
#include "ui/base/Lng.h"

namespace mailer::editctl {

namespace {

constexpr quint32 kRightShiftKeysym = 0xFFE2;
// An input method sees this many characters on each side of the caret.
constexpr int kSurroundingReach = 1000;

bool IsTyping(const QKeyEvent& event) {
    const QString text = event.text();
    return !text.isEmpty() && text[0] >= u' ' && text[0] != u'\x7F' &&
           !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
}

// Whether the key writes or deletes something at the caret.
bool IsEditing(const QKeyEvent& event) {
    switch (event.key()) {
        case Qt::Key_Delete:
            return event.modifiers() != Qt::ShiftModifier; // That cuts what is selected.
        case Qt::Key_Backspace:
        case Qt::Key_Return:
        case Qt::Key_Enter:
        case Qt::Key_Tab:
            return true;
        default:
            return IsTyping(event);
    }
}

QMenu* MakeDefaultMenu(TPlainEdW& control) {
    auto* menu = new QMenu(&control);
    menu->setObjectName("EditorPopup");
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto add = [&](const QString& caption, const char* command, bool enabled) {
        QAction* action =
            menu->addAction(caption, &control, [&control, command] { control.ExecCommand(command); });
        action->setObjectName(command);
        action->setEnabled(enabled);
    };
    const bool writable = !control.IsReadOnly();
    if (writable) {
        const TMEditCommand *undone = control.Editor().ToUndo(), *redone = control.Editor().ToRedo();
        add(undone ? QString::fromStdString(undone->GetUndoCaption()) : Lng(NamedText::M_Undo), "undo",
            undone);
        add(redone ? QString::fromStdString(redone->GetRedoCaption()) : Lng(NamedText::MRedo), "redo",
            redone);
        menu->addSeparator();
    }
    add(Lng(NamedText::M_Cut), "cut", writable && control.HasSelection());
    add(Lng(NamedText::M_Copy), "copy", control.HasSelection());
    add(Lng(NamedText::M_Paste), "paste", control.CanPaste());
    add(Lng(NamedText::M_Clear), "delete", writable);
    menu->addSeparator();
    add(Lng(NamedText::M_SelectAll), "selectall", true);
    return menu;
}

}

bool TPlainEdW::event(QEvent* event) {
    if (event->type() == QEvent::KeyPress && HandleTab(static_cast<QKeyEvent&>(*event))) return true;
    if (event->type() == QEvent::ShortcutOverride) {
        const auto& key = static_cast<QKeyEvent&>(*event);
        const bool removesMarks = key.key() == Qt::Key_Escape && !Search().Matches().empty();
        if ((IsTyping(key) && !IsReadOnly()) || removesMarks ||
            std::ranges::any_of(parts_->commanders,
                                [&](const auto& commander) { return commander->ClaimsKey(key); })) {
            event->accept();
            return true;
        }
    }
    return QAbstractScrollArea::event(event);
}

// Returns false when the key is not Tab, or is to move the focus.
bool TPlainEdW::HandleTab(QKeyEvent& event) {
    if ((event.key() != Qt::Key_Tab && event.key() != Qt::Key_Backtab) ||
        (event.modifiers() & ~Qt::ShiftModifier) || !GetOption(EditOption::WantTabs))
        return false;
    const bool shift = event.key() == Qt::Key_Backtab || event.modifiers() == Qt::ShiftModifier;
    if (!shift && !IsReadOnly()) {
        keyPressEvent(&event);
        return true;
    }
    if (!isSignalConnected(QMetaMethod::fromSignal(&TPlainEdW::TabPressed))) return false;
    emit TabPressed(shift && parts_->rightShift);
    return true;
}

void TPlainEdW::keyPressEvent(QKeyEvent* event) {
    const int key = event->key();
    if (key == Qt::Key_Shift) parts_->rightShift = event->nativeVirtualKey() == kRightShiftKeysym;
    if (key == Qt::Key_Escape && !Search().Matches().empty()) return Search().ClearSearchResults();
    if (IsEditing(*event) && !IsReadOnly()) parts_->transfer.LeaveSelection();
    const bool isLeftToWindow =
        ((key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Tab) && IsReadOnly()) ||
        (key == Qt::Key_Tab && !GetOption(EditOption::WantTabs));
    if (!isLeftToWindow) {
        for (const auto& commander : parts_->commanders | std::views::reverse) {
            const std::optional<std::string_view> command = commander->TranslateKey(*event);
            if (!command) continue;
            if (!command->empty()) ExecCommand(*command);
            return;
        }
    }
    if (IsTyping(*event) && !IsReadOnly())
        Editor().Type(ViewOf(event->text()));
    else
        event->ignore();
}

void TPlainEdW::inputMethodEvent(QInputMethodEvent* event) {
    if (IsReadOnly()) return event->ignore();
    const QString& committed = event->commitString();
    if (!committed.isEmpty() || !event->preeditString().isEmpty()) parts_->transfer.LeaveSelection();
    if (event->replacementLength() > 0) {
        const TextPos caret = Caret().Position();
        const int from = std::max(0, caret.column + event->replacementStart());
        Editor().ReplaceText(TextSpan::OnLine(caret.line, from, from + event->replacementLength()),
                             ViewOf(committed));
    } else if (!committed.isEmpty()) {
        Editor().Type(ViewOf(committed));
    }
    Composition& composition = parts_->composition;
    composition.text = NormaliseText(ViewOf(event->preeditString()), true);
    composition.cursor = Length(composition.text);
    for (const QInputMethodEvent::Attribute& attribute : event->attributes())
        if (attribute.type == QInputMethodEvent::Cursor)
            composition.cursor = std::clamp(attribute.start, 0, Length(composition.text));
    if (!composition.text.empty() && GetOption(EditOption::OverwriteSelection)) ExecCommand("ClearSelection");
    View().ScrollTo(Caret().Position());
    parts_->RestartCaret();
    parts_->RepaintAll(); // The composition may fill further rows.
    QGuiApplication::inputMethod()->update(Qt::ImCursorRectangle);
}

QVariant TPlainEdW::inputMethodQuery(Qt::InputMethodQuery query) const {
    const TextPos caret = Lines().Clamp(Editor().Caret().Position());
    const int from = std::max(0, caret.column - kSurroundingReach);
    switch (query) {
        case Qt::ImEnabled:
            return !IsReadOnly();
        case Qt::ImReadOnly:
            return IsReadOnly();
        case Qt::ImFont:
            return parts_->display.Rules().look[TextStyle::Text].font;
        case Qt::ImCursorRectangle: {
            const TextPos position = Editor().Caret().Position();
            QRect cell = parts_->view.PositionToRect(position).value_or(QRect());
            // The composed text may have moved to the next row.
            if (const Composition& composition = parts_->composition; !composition.text.empty())
                if (const std::optional<QPoint> origin = parts_->view.LineOrigin(position.line))
                    cell = LayOutComposition(Editor(), parts_->display, composition)
                               .Cell(position.column + composition.cursor)
                               .translated(*origin)
                               .toRect();
            return cell.translated(viewport()->pos());
        }
        case Qt::ImSurroundingText:
            return ToQString(Lines().GetLine(caret.line).substr(from, 2 * kSurroundingReach));
        case Qt::ImCursorPosition:
        case Qt::ImAnchorPosition:
            return caret.column - from;
        default:
            return QAbstractScrollArea::inputMethodQuery(query);
    }
}

void TPlainEdW::mousePressEvent(QMouseEvent* event) {
    if (!parts_->composition.text.empty()) QGuiApplication::inputMethod()->commit();
    parts_->mouse.Press(*event);
}

void TPlainEdW::mouseDoubleClickEvent(QMouseEvent* event) { parts_->mouse.Press(*event); }
void TPlainEdW::mouseMoveEvent(QMouseEvent* event) { parts_->mouse.Move(*event); }
void TPlainEdW::mouseReleaseEvent(QMouseEvent* event) { parts_->mouse.Release(*event); }

void TPlainEdW::contextMenuEvent(QContextMenuEvent* event) {
    emit BeforePopup();
    QPoint point = event->globalPos();
    if (event->reason() == QContextMenuEvent::Keyboard)
        if (const auto cell = View().PositionToRect(Caret().Position()))
            point = viewport()->mapToGlobal(cell->bottomLeft());
    (parts_->popupMenu ? parts_->popupMenu.data() : MakeDefaultMenu(*this))->popup(point);
}

}
