/*
 * Builds the form grid on a QTableWidget by putting two columns of its own before the data.
 * Methods and signals shift column numbers by kFirstDataColumn whenever they cross between the
 * data columns and the table. SetCellText raises isWriting_ while it writes, so the cellChanged
 * handler turns just the other changes of data cells into CellEdited. SetRowCount and DeleteRow
 * both finish with NumberRows, which keeps the row numbers continuous.
 */
#include "html/controls/HtmlGrid.h"

#include <QApplication>
#include <QEvent>
#include <QHeaderView>
#include <QScopedValueRollback>

namespace mailer::html {

namespace {

constexpr int kMarkerColumn = 0;
constexpr int kNumberColumn = 1;
constexpr int kFirstDataColumn = 2;

}

THtmlGrid::THtmlGrid(const QList<Column>& columns, int dataRows, QWidget* parent)
    : FixedColumnTable(kFirstDataColumn + static_cast<int>(columns.size()), kFirstDataColumn, parent),
      columns_(columns) {
    setSelectionMode(ContiguousSelection);
    setEditTriggers(AnyKeyPressed | EditKeyPressed | SelectedClicked | DoubleClicked);
    verticalHeader()->hide();
    verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 4);
    // Without this, the style's minimum width could override narrow columns.
    horizontalHeader()->setMinimumSectionSize(0);

    QStringList titles{" + ", " N "};
    for (const Column& column : columns) {
        // The number of titles so far is the table column of the next one, 2 for the first data
        // column.
        setColumnWidth(static_cast<int>(titles.size()), column.width);
        titles << column.title;
    }
    setHorizontalHeaderLabels(titles);
    for (const int column : {kMarkerColumn, kNumberColumn})
        horizontalHeader()->setSectionResizeMode(column, QHeaderView::ResizeToContents);
    SetRowCount(dataRows);

    connect(horizontalHeader(), &QHeaderView::sectionDoubleClicked, this, [this](int column) {
        if (column != kMarkerColumn) return;
        AddRow();
        emit RowAdded();
    });
    connect(this, &QTableWidget::cellDoubleClicked, this, [this](int row, int column) {
        if (column >= kFirstDataColumn) emit CellDoubleClicked(column - kFirstDataColumn);
        if (column != kMarkerColumn) return;
        DeleteRow(row);
        // Reports the index the row had. By now it belongs to the row that followed, if there was
        // one.
        emit RowDeleted(row);
    });
    connect(this, &QTableWidget::cellChanged, this, [this](int row, int column) {
        // NumberRows changes cells without setting isWriting_. Its columns become -2 and -1 here
        // and are dropped by the test below.
        column -= kFirstDataColumn;
        if (!isWriting_ && column >= 0) emit CellEdited(CellText(row, column), row, columns_[column].name);
    });
}

void THtmlGrid::SetRowCount(int dataRows) {
    const int previous = rowCount();
    setRowCount(dataRows);
    // Only added rows need cells. If the table shrank, the loop in NumberRows does not run.
    NumberRows(previous);
}

void THtmlGrid::AddRow() { SetRowCount(rowCount() + 1); }

void THtmlGrid::DeleteRow(int row) {
    if (row < 0 || row >= rowCount()) return;
    removeRow(row);
    // The rows above keep their numbers.
    NumberRows(row);
}

// Blanks count as empty, and so do cells that were never written.
bool THtmlGrid::RowIsEmpty(int row) const {
    for (int column = 0; column < columns_.size(); ++column)
        if (!CellText(row, column).trimmed().isEmpty()) return false;
    return true;
}

void THtmlGrid::TrimEmptyRows() {
    int rows = rowCount();
    while (rows > 2 && RowIsEmpty(rows - 1)) --rows;
    SetRowCount(rows);
}

void THtmlGrid::LoadValues(const QStringList& values) {
    auto value = values.begin();
    // Cells beyond the end of the list keep their text.
    for (int row = 0; row < rowCount(); ++row)
        for (int column = 0; column < columns_.size() && value != values.end(); ++column)
            SetCellText(row, column, *value++);
}

QStringList THtmlGrid::GetValues(Rows rows) const {
    QStringList values;
    for (int row = 0; row < rowCount(); ++row) {
        const bool mayBeEmpty = rows == Rows::All || (rows == Rows::FirstAndFilled && row == 0);
        // Skipped rows leave no gap, so a position in the result does not tell the row in the
        // grid.
        if (!mayBeEmpty && RowIsEmpty(row)) continue;
        for (int column = 0; column < columns_.size(); ++column) values << CellText(row, column);
    }
    return values;
}

// The table's column is -1 without a current cell, and 0 or 1 in the fixed columns. The shift
// makes these -3, -2 and -1, and all of them are returned as -1.
int THtmlGrid::CurrentColumn() const { return std::max(currentColumn() - kFirstDataColumn, -1); }

void THtmlGrid::SetCurrentCell(const QString& text) {
    if (CurrentColumn() >= 0) SetCellText(currentRow(), CurrentColumn(), text);
}

bool THtmlGrid::SetCellByName(const QString& name, const QString& text) {
    for (int column = 0; column < columns_.size(); ++column) {
        if (columns_[column].name.compare(name, Qt::CaseInsensitive) != 0) continue;
        // With no current row, the text goes into row 0. In a grid without rows nothing is
        // written, but the name still counts as found.
        if (rowCount() > 0) SetCellText(std::max(currentRow(), 0), column, text);
        return true;
    }
    return false;
}

QString THtmlGrid::CellText(int row, int column) const {
    const QTableWidgetItem* cell = item(row, kFirstDataColumn + column);
    return cell ? cell->text() : QString();
}

void THtmlGrid::SetCellText(int row, int column, const QString& text) {
    // Restores the earlier value on return, so a write made inside another one does not end the
    // silence too soon.
    const QScopedValueRollback writing(isWriting_, true);
    // The model creates the item if the cell has none yet.
    model()->setData(model()->index(row, kFirstDataColumn + column), text);
}

// A double click may have opened a list for the cell. An editor behind the list would close as soon as the
// user types there, and the focus would be lost with it.
bool THtmlGrid::edit(const QModelIndex& index, EditTrigger trigger, QEvent* event) {
    return !QApplication::activePopupWidget() && FixedColumnTable::edit(index, trigger, event);
}

void THtmlGrid::changeEvent(QEvent* event) {
    QTableWidget::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        NumberRows(0); // The cells keep the colour they were made with.
}

void THtmlGrid::NumberRows(int from) {
    for (int row = from; row < rowCount(); ++row) {
        for (const int column : {kMarkerColumn, kNumberColumn}) {
            auto* cell = new QTableWidgetItem(column == kMarkerColumn ? " - " : QString::number(row + 1));
            // Enabled alone means that the cell can be neither selected nor edited, yet still
            // takes double clicks.
            cell->setFlags(Qt::ItemIsEnabled);
            cell->setTextAlignment(Qt::AlignCenter);
            cell->setBackground(palette().button());
            // The table owns the new item and deletes the one it replaces.
            setItem(row, column, cell);
        }
    }
}

}
