#include "html/richtext/TextQueries.h"

#include <QTextBlock>
#include <QTextCursor>

namespace mailer::html {

QString GetWordAtCaret(const QTextCursor& caret, QStringView delimiters) {
    const QString text = caret.block().text();
    const auto isInWord = [&](QChar c) {
        return !c.isSpace() && c != QChar::ObjectReplacementCharacter && !delimiters.contains(c);
    };
    qsizetype begin = caret.positionInBlock(), end = begin;
    while (begin > 0 && isInWord(text[begin - 1])) --begin;
    while (end < text.size() && isInWord(text[end])) ++end;
    return text.mid(begin, end - begin);
}

}
