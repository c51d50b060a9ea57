#pragma once

#include <QTextCursor>
#include <functional>
#include <vector>

#include "editor/html/PlainInsertion.h"

class QMimeData;

namespace mailer {
class TMsgContent;
}

// Copying, pasting and dragging for a RichDocument, without Qt's own HTML reader and writer.
namespace mailer::editor {

// Returns new data that offers the selection as text and, with `isHtml`, as HTML that contains its pictures.
QMimeData* CopySelection(const QTextCursor& selection, bool isHtml);

// Replaces the selection by the richest content of the data. Without `isHtml`, only text is taken. With
// `isForeignDrop`, the data has been dragged from another program.
void PasteData(QTextCursor& cursor, const QMimeData& data, bool isHtml, const RichLook& look,
               bool isForeignDrop = false);

// Sets the source of the messages whose pictures pasted HTML may name by "cid:". Of equal names, the last one
// counts.
void SetShownMessageSource(std::function<std::vector<const TMsgContent*>()> source);

}
