#include "html/controls/FixedColumnTable.h"

namespace mailer::html {

QModelIndex FixedColumnTable::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) {
    const QModelIndex next = QTableWidget::moveCursor(action, modifiers);
    if (!next.isValid() || next.column() >= fixed_) return next;
    if (action == MovePrevious && next.row() > 0)
        return model()->index(next.row() - 1, columnCount() - 1, rootIndex());
    return model()->index(next.row(), fixed_, rootIndex());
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
