#pragma once

#include <QString>

class QTextCursor;
class QTextDocument;

// Plain text from the HTML editor's document. Pictures are left out, and lines end with CR LF.
namespace mailer::html {

QString GetRichViewText(const QTextDocument& document);
// Returns the text around the caret up to the nearest white space, picture or delimiter on each side.
QString GetWordAtCaret(const QTextCursor& caret, QStringView delimiters = u".;,:(){}\"'/\\!?<>[]");

}
