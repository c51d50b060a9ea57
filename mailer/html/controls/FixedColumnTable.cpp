#include "html/controls/FixedColumnTable.h"

#include <QKeyEvent>

namespace mailer::html {

QModelIndex FixedColumnTable::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) {
    const QModelIndex current = currentIndex();
    QModelIndex next = QTableWidget::moveCursor(action, modifiers);
    if (next.isValid() && next.column() < fixed_) {
        const bool isBack = action == MovePrevious && next.row() > 0;
        next = isBack ? model()->index(next.row() - 1, columnCount() - 1, rootIndex())
                      : model()->index(next.row(), fixed_, rootIndex());
    }
    // Tab leaves the table at its end. Qt would start again at the first cell, and the user would type over
    // what is there.
    const bool isLast = current.isValid() && ((action == MoveNext && !(current < next)) ||
                                              (action == MovePrevious && !(next < current)));
    return isLast ? QModelIndex() : next;
}

void FixedColumnTable::closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint hint) {
    const QModelIndex edited = currentIndex();
    QTableWidget::closeEditor(editor, hint);
    // After the last cell, Tab leads on to the next control. Here, the user would type over that cell.
    const bool isForward = hint == QAbstractItemDelegate::EditNextItem;
    if ((isForward || hint == QAbstractItemDelegate::EditPreviousItem) && currentIndex() == edited)
        focusNextPrevChild(isForward);
}

void FixedColumnTable::keyPressEvent(QKeyEvent* event) {
    QTableWidget::keyPressEvent(event);
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (isEnter && editTriggers() != NoEditTriggers) event->accept();
}

void FixedColumnTable::mousePressEvent(QMouseEvent* event) {
    QTableWidget::mousePressEvent(event);
    if (currentRow() < 0 || currentColumn() >= fixed_) return;
    // Scrolling would move the cell away from under a double click.
    const bool scrolls = hasAutoScroll();
    setAutoScroll(false);
    setCurrentCell(currentRow(), fixed_);
    setAutoScroll(scrolls);
}

}
