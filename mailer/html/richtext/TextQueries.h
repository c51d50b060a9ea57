#pragma once

#include <QString>

class QTextCursor;

namespace mailer::html {

// Returns the text around the caret up to the nearest white space, picture or delimiter on each side.
QString GetWordAtCaret(const QTextCursor& caret, QStringView delimiters = u".;,:(){}\"'/\\!?<>[]");

}
