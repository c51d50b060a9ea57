#pragma once

#include <QTextCursor>
#include <optional>

#include "editor/html/PlainInsertion.h"
#include "templates/EditorTemplate.h"

namespace mailer::editor {

struct TemplateInsertion {
    bool isHtml = true; // Otherwise an HTML template is reduced to its text.
    bool takesBackground = true;
    bool isSignature = false; // The template gets a separator line unless it starts with one.
};

// Inserts an expanded template with its pieces of the original at a cursor of a RichDocument, and leaves the
// cursor after it. Returns the position at which the template wants the caret.
std::optional<int> InsertTemplate(QTextCursor& cursor, const templates::TEditorTemplate::Applied& applied,
                                  const RichLook& look, TemplateInsertion options);

// Returns the last signature that is not quoted, with its separator, as a selection. It ends before quoted or
// forwarded text and before the line that introduces that.
std::optional<QTextCursor> FindSignature(const QTextDocument& document);

}
