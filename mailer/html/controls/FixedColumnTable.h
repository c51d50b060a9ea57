#pragma once

#include <QTableWidget>

namespace mailer::html {

// A table whose first columns, such as the row's number, cannot be edited. They never hold the current cell,
// because what the user types there would be lost. A click on one of them selects the row's first other cell.
// Enter ends the entry of a cell. Pressed once too often, it neither closes the window nor sends a form.
class FixedColumnTable : public QTableWidget {
public:
    FixedColumnTable(int columns, int fixed, QWidget* parent = nullptr)
        : QTableWidget(0, columns, parent), fixed_(fixed) {}

protected:
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    void closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint hint) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    const int fixed_;
};

}
