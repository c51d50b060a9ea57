#include "editor/html/Tables.h"

#include <QAbstractTextDocumentLayout>
#include <QTextDocumentFragment>
#include <QTextTable>
#include <algorithm>

#include "editor/html/RichDocument.h"

namespace mailer::editor {

namespace {

constexpr qreal kNewPadding = 4;

QColor ColorOf(const QBrush& brush) { return brush.style() == Qt::NoBrush ? QColor() : brush.color(); }
QBrush BrushOf(const QColor& color) { return color.isValid() ? QBrush(color) : QBrush(); }

// Columns are x, rows are y.
QRect AreaOf(const QTextTableCell& cell) {
    return {cell.column(), cell.row(), cell.columnSpan(), cell.rowSpan()};
}

QRect SelectedCells(const QTextTable& table, const QTextCursor& cursor) {
    const QTextTableCell other = table.cellAt(cursor.anchor());
    const QRect area = AreaOf(table.cellAt(cursor.position()));
    return other.isValid() ? area | AreaOf(other) : area;
}

// Qt refuses a merge that cuts a merged cell.
QRect WithWholeCells(const QTextTable& table, QRect area) {
    for (QRect before; std::exchange(before, area) != area;)
        for (int row = before.top(); row <= before.bottom(); ++row)
            for (int column = before.left(); column <= before.right(); ++column)
                area |= AreaOf(table.cellAt(row, column));
    return area;
}

void Merge(QTextTable& table, QRect area) {
    table.mergeCells(area.top(), area.left(), area.height(), area.width());
}

// Qt leaves holes in a table, and then crashes, unless rows are removed one by one, each has a cell of its
// own, and no merged cell starts in it. Removing every row deletes the table object.
void RemoveRows(QTextTable& table, int first, int count) {
    if (count == table.rows()) return table.removeRows(0, count);
    for (int row = first + count - 1; row >= first; --row) {
        bool hasOwnCell = false;
        for (int column = 0; column < table.columns(); ++column) {
            const QRect area = AreaOf(table.cellAt(row, column));
            hasOwnCell |= area.top() == row;
            if (area.height() > 1 && (area.top() == row || (!hasOwnCell && column + 1 == table.columns())))
                table.splitCell(row, column, 1, area.width());
        }
        table.removeRows(row, 1);
    }
}

// Columns have similar faults with cells that are merged in both directions.
void RemoveColumns(QTextTable& table, int first, int count) {
    if (count == table.columns()) return table.removeColumns(0, count);
    for (int column = first + count - 1; column >= first; --column) {
        for (int row = 0; row < table.rows(); ++row)
            if (const QRect area = AreaOf(table.cellAt(row, column)); area.width() > 1 && area.height() > 1)
                table.splitCell(row, column, 1, 1);
        table.removeColumns(column, 1);
    }
}

// Qt damages the memory when it inserts a column beside rows that have no cell of their own. So the cells
// that are merged over such rows are split meanwhile.
void InsertColumn(QTextTable& table, int column) {
    std::vector<QRect> merged;
    for (int row = 0; row < table.rows(); ++row) {
        std::vector<QRect> cells;
        for (int x = 0; x < table.columns(); x += cells.back().width())
            cells.push_back(AreaOf(table.cellAt(row, x)));
        if (std::ranges::any_of(cells, [&](const QRect& cell) { return cell.top() == row; })) continue;
        for (const QRect& cell : cells) {
            table.splitCell(cell.top(), cell.left(), 1, cell.width());
            merged.push_back(cell);
        }
    }
    table.insertColumns(column, 1);
    for (const QRect& cell : merged)
        Merge(table, column <= cell.left()    ? cell.translated(1, 0)
                     : column <= cell.right() ? cell.adjusted(0, 0, 1, 0)
                                              : cell);
}

// Columns that share the table's width equally go on doing so.
void ShareWidth(QTextTable& table, bool always = false) {
    QTextTableFormat format = table.format();
    const QList<QTextLength> widths = format.columnWidthConstraints();
    const bool isShared = !widths.isEmpty() && widths[0].type() == QTextLength::PercentageLength &&
                          widths.count(widths[0]) == widths.size();
    if (!always && !isShared) return;
    format.setColumnWidthConstraints(QList<QTextLength>(
        table.columns(), QTextLength(QTextLength::PercentageLength, 100.0 / table.columns())));
    table.setFormat(format);
}

// A cell that is not merged becomes two, side by side.
void SplitCell(QTextTable& table, QRect area) {
    if (area.width() > 1 || area.height() > 1) return table.splitCell(area.top(), area.left(), 1, 1);
    InsertColumn(table, area.left() + 1);
    for (int row = 0; row < table.rows(); ++row) {
        const QRect left = AreaOf(table.cellAt(row, area.left()));
        if (row != area.top() && row == left.top() && left.right() == area.left())
            Merge(table, left.adjusted(0, 0, 1, 0));
    }
}

void RemoveText(QTextDocument* document, int from, int to) {
    QTextCursor cursor(document);
    cursor.setPosition(from);
    cursor.setPosition(to, QTextCursor::KeepAnchor);
    cursor.removeSelectedText();
}

void ClearCell(const QTextTable& table, int row, int column) {
    const QTextTableCell cell = table.cellAt(row, column);
    RemoveText(table.document(), cell.firstPosition(), cell.lastPosition());
}

bool IsQuoteMarker(const QTextTableCell& cell) {
    return cell.lastPosition() == cell.firstPosition() + 1 &&
           cell.firstCursorPosition().block().text() == u">";
}

void KeepBefore(const std::vector<QTextTable*>& tables, int position) {
    for (QTextTable* table : tables) {
        const QTextTableCell cell = table->cellAt(position);
        const QRect area = AreaOf(cell);
        RemoveText(table->document(), position, cell.lastPosition());
        for (int column = area.right() + 1; column < table->columns(); ++column)
            ClearCell(*table, area.top(), column);
        RemoveRows(*table, area.top() + 1, table->rows() - area.top() - 1);
        position = table->lastPosition() + 1;
    }
}

void KeepAfter(const std::vector<QTextTable*>& tables, int position) {
    for (QTextTable* table : tables) {
        const QTextTableCell cell = table->cellAt(position);
        const QRect area = AreaOf(cell);
        RemoveText(table->document(), cell.firstPosition(), position);
        for (int column = IsQuoteMarker(table->cellAt(area.top(), 0)); column < area.left(); ++column)
            ClearCell(*table, area.top(), column);
        RemoveRows(*table, 0, area.top());
        position = table->firstPosition() - 1;
    }
}

}

TableLook ReadTable(const QTextTable& table) {
    const QTextTableFormat format = table.format();
    const QTextTableCellFormat cell = table.cellAt(0, 0).format().toTableCellFormat();
    return {.fill = ColorOf(format.background()),
            .borderColor = ColorOf(format.borderBrush()),
            .cellBorderColor = ColorOf(cell.leftBorderBrush()),
            .border = qRound(format.border()),
            .padding = qRound(format.cellPadding()),
            .spacing = qRound(format.cellSpacing()),
            .cellBorder = qRound(cell.leftBorder())};
}

void WriteTable(QTextTable& table, const TableLook& look) {
    QTextCursor step(table.document());
    step.beginEditBlock();
    QTextTableFormat format = table.format();
    format.setBackground(BrushOf(look.fill));
    format.setBorder(look.border);
    format.setBorderBrush(look.borderColor.isValid() || look.border == 0 ? BrushOf(look.borderColor)
                                                                         : QTextTableFormat().borderBrush());
    format.setCellPadding(look.padding);
    format.setCellSpacing(look.spacing);
    table.setFormat(format);
    for (int row = 0; row < table.rows(); ++row)
        for (int column = 0; column < table.columns(); ++column) {
            QTextTableCell cell = table.cellAt(row, column);
            QTextTableCellFormat own;
            if (cell.format().hasProperty(QTextFormat::BackgroundBrush))
                own.setBackground(cell.format().background());
            if (look.cellBorder > 0) {
                own.setBorder(look.cellBorder);
                own.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
                own.setBorderBrush(look.cellBorderColor.isValid() ? look.cellBorderColor
                                                                  : format.borderBrush().color());
            }
            cell.setFormat(own);
        }
    step.endEditBlock();
}

void InsertTable(QTextCursor& cursor, int rows, int columns) {
    const QTextBlockFormat paragraph = cursor.blockFormat();
    QTextTableFormat format;
    format.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
    format.setCellPadding(kNewPadding);
    format.setCellSpacing(0);
    format.setWidth(QTextLength(QTextLength::PercentageLength, 100));
    format.setProperty(QTextFormat::BlockQuoteLevel, QuoteLevelOf(paragraph));
    format.setLeftMargin(paragraph.leftMargin());
    cursor.beginEditBlock();
    cursor.removeSelectedText();
    // The paragraph that Qt keeps after a table is hidden while it is empty, so the text gets another.
    if (cursor.atEnd()) {
        cursor.insertBlock({}, {});
        cursor.setPosition(cursor.position() - 1);
    }
    ShareWidth(*cursor.insertTable(rows, columns, format), true);
    cursor.endEditBlock();
}

void RunTableCommand(QTextCursor& cursor, EditCommand command) {
    QTextTable* table = cursor.currentTable();
    if (!table) return;
    const QRect area = SelectedCells(*table, cursor), cell = AreaOf(table->cellAt(cursor));
    cursor.clearSelection();
    // A caret at the end of its cell stays there when the next cell is inserted.
    cursor.setKeepPositionOnInsert(command != EditCommand::MergeCells);
    cursor.beginEditBlock();
    switch (command) {
        case EditCommand::DeleteRow:
            RemoveRows(*table, area.top(), area.height());
            break;
        case EditCommand::DeleteColumn: {
            const bool remains = area.width() < table->columns();
            RemoveColumns(*table, area.left(), area.width());
            if (remains) ShareWidth(*table);
            break;
        }
        case EditCommand::InsertColumnLeft:
        case EditCommand::InsertColumnRight:
            InsertColumn(*table, command == EditCommand::InsertColumnLeft ? area.left() : area.right() + 1);
            ShareWidth(*table);
            break;
        case EditCommand::InsertRowAbove:
        case EditCommand::InsertRowBelow:
            table->insertRows(command == EditCommand::InsertRowAbove ? area.top() : area.bottom() + 1, 1);
            break;
        case EditCommand::MergeCells:
            Merge(*table, WithWholeCells(*table, area));
            break;
        case EditCommand::SplitCell:
            SplitCell(*table, cell);
            ShareWidth(*table);
            break;
        default:
            break;
    }
    cursor.endEditBlock();
    cursor.setKeepPositionOnInsert(false);
    cursor.clearSelection(); // The anchor has not stayed, and the next key would replace the cell's text.
    LayOutTables(*cursor.document());
}

void LayOutTables(QTextDocument& document) {
    // Paragraphs that Qt has not laid out yet would get no height.
    document.documentLayout()->documentSize();
    for (const QTextFrame* frame : document.rootFrame()->childFrames())
        if (qobject_cast<const QTextTable*>(frame))
            document.markContentsDirty(frame->firstPosition() - 1,
                                       frame->lastPosition() - frame->firstPosition() + 2);
}

QTextCursor SelectWholeCells(QTextCursor selection) {
    int row = -1, rows = 0, column = -1, columns = 0;
    selection.selectedTableCells(&row, &rows, &column, &columns);
    const QTextTable* table = selection.currentTable();
    if (row < 0 || !table) return selection;
    const QRect area = WithWholeCells(*table, {column, row, columns, rows});
    selection.setPosition(table->cellAt(area.top(), area.left()).firstPosition());
    selection.setPosition(table->cellAt(area.bottom(), area.right()).lastPosition(), QTextCursor::KeepAnchor);
    return selection;
}

bool SplitTablesAt(QTextCursor& cursor) {
    QTextDocument* document = cursor.document();
    const int position = cursor.position();
    const std::vector<QTextTable*> tables = TablesAround(*document, position);
    for (const QTextTable* table : tables) {
        const int row = table->cellAt(position).row();
        for (int column = 0; column < table->columns(); ++column)
            if (table->cellAt(row, column).row() != row) return false;
    }
    if (tables.empty()) return false;

    const QTextTable& outer = *tables.back();
    QTextCursor whole(document);
    whole.setPosition(outer.firstPosition() - 1);
    whole.setPosition(outer.lastPosition() + 1, QTextCursor::KeepAnchor);
    const QTextDocumentFragment copy = whole.selection();

    // After the table come its hidden paragraph, the new line, the copy's hidden paragraph and the copy.
    QTextCursor end(document);
    end.setPosition(outer.lastPosition() + 1);
    const QTextBlockFormat following = end.blockFormat();
    end.beginEditBlock();
    end.setBlockFormat({});
    end.insertBlock({}, {});
    end.insertBlock({}, {});
    const int shift = end.position() + 1 - outer.firstPosition();
    end.insertFragment(copy);
    end.setBlockFormat(following);
    end.endEditBlock(); // Qt finds the new tables only now.

    end.joinPreviousEditBlock();
    KeepAfter(TablesAround(*document, position + shift), position + shift);
    KeepBefore(tables, position);
    end.endEditBlock();
    LayOutTables(*document);
    cursor.setPosition(outer.lastPosition() + 2);
    return true;
}

}
