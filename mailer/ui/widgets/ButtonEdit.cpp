#include "ui/widgets/ButtonEdit.h"

#include <QAction>
#include <QKeyEvent>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/widgets/TextNames.h"

namespace mailer {

TXButtonEdit::TXButtonEdit(QWidget* parent) : QLineEdit(parent) {
    QAction* button = addAction(Glyph("view_more_horizontal_symbolic"), TrailingPosition);
    button->setText(Lng(NamedText::ChooseButton));
    connect(button, &QAction::triggered, this, &TXButtonEdit::ButtonClicked);
}

bool TXButtonEdit::IsShortCut(const QKeyEvent& event) const {
    const Qt::Key key = event.key() == Qt::Key_Enter ? Qt::Key_Return : Qt::Key(event.key());
    return key == Qt::Key_Return && (event.modifiers() & ~Qt::KeypadModifier) == Qt::ControlModifier;
}

bool TXButtonEdit::event(QEvent* event) {
    if (event->type() != QEvent::ShortcutOverride || !IsShortCut(*static_cast<QKeyEvent*>(event)))
        return QLineEdit::event(event);
    event->accept(); // The key takes precedence over a command of the window.
    return true;
}

void TXButtonEdit::keyPressEvent(QKeyEvent* event) {
    if (IsShortCut(*event)) {
        emit ButtonClicked();
        return;
    }
    QLineEdit::keyPressEvent(event);
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) event->accept();
}

}
