#include "html/richtext/TextQueries.h"

#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

namespace mailer::html {

namespace {

QString Plain(QString text) {
    return text.remove(QChar::ObjectReplacementCharacter).replace(QChar::LineSeparator, "\r\n");
}

}

QString GetRichViewText(const QTextDocument& document) {
    QStringList paragraphs;
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
        paragraphs << block.text();
    return Plain(paragraphs.join("\r\n"));
}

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
