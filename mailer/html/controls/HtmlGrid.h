#pragma once

#include <QStringList>

#include "html/controls/FixedColumnTable.h"

namespace mailer::html {

// The table of a GRID input of a form. A marker column and a number column precede the data columns.
// A double click on the marker column adds a row (in the header) or deletes one (in a data row).
// Rows and columns in this interface count data cells only, from 0.
class THtmlGrid : public FixedColumnTable {
    Q_OBJECT

public:
    struct Column {
        QString name, title;
        int width = 50;
    };
    enum class Rows { All, FirstAndFilled, Filled };

    THtmlGrid(const QList<Column>& columns, int dataRows, QWidget* parent = nullptr);

    const QList<Column>& Columns() const { return columns_; }
    int DataRowCount() const { return rowCount(); }
    void SetRowCount(int dataRows);
    void AddRow();
    void DeleteRow(int row);
    bool RowIsEmpty(int row) const;
    // Removes empty rows from the end while more than two rows remain.
    void TrimEmptyRows();

    // Both lists go row by row. Loading stops at the end of the list or of the grid.
    void LoadValues(const QStringList& values);
    QStringList GetValues(Rows rows) const;

    // Returns -1 if no data cell is current.
    int CurrentColumn() const;
    void SetCurrentCell(const QString& text);
    // Writes into the current row. Returns false if no column has that name, ignoring letter case.
    bool SetCellByName(const QString& name, const QString& text);

signals:
    // These report only what the user does.
    void CellDoubleClicked(int column);
    void RowAdded();
    void RowDeleted(int row);
    void CellEdited(const QString& text, int row, const QString& columnName);

protected:
    bool edit(const QModelIndex& index, EditTrigger trigger, QEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    QString CellText(int row, int column) const;
    void SetCellText(int row, int column, const QString& text);
    void NumberRows(int from);

    QList<Column> columns_;
    bool isWriting_ = false; // True while the program, not the user, changes cells.
};

}
