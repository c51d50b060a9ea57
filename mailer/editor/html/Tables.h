#pragma once

#include <QColor>
#include <QTextCursor>

#include "editor/controls/EditCtl.h"

class QTextTable;

// The operations on the tables of a rich text. Each is one undo step.
namespace mailer::editor {

struct TableLook {
    QColor fill = {}, borderColor = {}, cellBorderColor = {}; // Invalid for none.
    int border = 1, padding = 0, spacing = 2, cellBorder = 0;
};
TableLook ReadTable(const QTextTable& table);
void WriteTable(QTextTable& table, const TableLook& look);

// Leaves the cursor in the first cell.
void InsertTable(QTextCursor& cursor, int rows, int columns);

// Inserts, deletes, merges or splits the rows, columns or cells at the cursor. Other commands are ignored.
void RunTableCommand(QTextCursor& cursor, EditCommand command);

// Call it after rows were removed or came back: Qt's layout goes on using cells that are gone, and crashes at
// the next repaint of a part of the text.
void LayOutTables(QTextDocument& document);

// Returns the selection, widened so that it cuts no merged cell. Text within one cell stays as it is.
QTextCursor SelectWholeCells(QTextCursor selection);

// Cuts all tables around the cursor in two, and leaves the cursor in a new, unquoted line between the halves.
// Returns false, and changes nothing, outside a table or if a cell would be cut between its rows.
bool SplitTablesAt(QTextCursor& cursor);

}
