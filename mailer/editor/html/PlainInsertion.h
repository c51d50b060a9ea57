#pragma once

#include <QColor>
#include <QTextCursor>
#include <QTextFormat>

namespace mailer::editor {

// What the viewer profile makes of the pieces of a plain text.
struct RichLook {
    QColor link = Qt::blue;
    QTextCharFormat oddQuote = {}, evenQuote = {}, signature = {};
};

// Inserts text with any kind of line break in place of the selection, as one undo step. Its addresses become
// links; quoted lines and the signature get their look, and the rest that of the cursor.
void InsertMarkedText(QTextCursor& cursor, const QString& text, const RichLook& look);

}
