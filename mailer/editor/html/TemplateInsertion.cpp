#include "editor/html/TemplateInsertion.h"

#include <QTextTable>
#include <map>

#include "editctl/view/Utf16.h"
#include "editor/html/Converter.h"
#include "html/text/HtmlToText.h"
#include "message/text/Quoting.h"
#include "message/text/Signature.h"

namespace mailer::editor {

namespace {

using Applied = templates::TEditorTemplate::Applied;

// Noncharacters carry places through the conversion. The mark of a piece is followed by its number, as a
// character for private use.
constexpr QChar kCaretMark(0xFDE0), kPartMark(0xFDE1);
constexpr int kFirstPartNumber = 0xE000, kMaxParts = 1000;

QString TextWithMarks(const Applied& applied) {
    std::multimap<std::size_t, QString> marks;
    if (applied.cursor) marks.emplace(*applied.cursor, kCaretMark);
    for (int i = 0; i < std::min<int>(std::ssize(applied.richParts), kMaxParts); ++i)
        marks.emplace(applied.richParts[i].offset, QString(kPartMark) + QChar(kFirstPartNumber + i));
    marks.emplace(applied.text.size(), QString());

    QString text;
    std::size_t done = 0;
    for (const auto& [offset, mark] : marks) {
        text += WithoutReservedCharacters(QString::fromStdString(applied.text.substr(done, offset - done))) +
                mark;
        done = offset;
    }
    return text.size() > 2 && text.startsWith(u"#H") ? text.mid(2) : text;
}

// Deletes the next mark, and returns a cursor at its place; a null cursor if there is none.
QTextCursor TakeMark(const QTextDocument& document, QChar mark) {
    QTextCursor place = document.find(QString(mark), 0, QTextDocument::FindCaseSensitively);
    if (!place.isNull()) place.removeSelectedText();
    return place;
}

bool IsSeparator(const QString& line) {
    return line.startsWith(u'-') && IsSignatureSeparator(line.toStdString());
}

}

std::optional<int> InsertTemplate(QTextCursor& cursor, const Applied& applied, const RichLook& look,
                                  TemplateInsertion options) {
    auto& document = static_cast<RichDocument&>(*cursor.document());
    const std::string source = TextWithMarks(applied).toStdString();
    const bool isDocument = html::IsHtmlDocumentText(source);
    QString text = QString::fromStdString(isDocument ? html::HtmlToPlainText(source) : source);
    if (options.isSignature) {
        while (text.endsWith(u'\n') || text.endsWith(u'\r')) text.chop(1);
        const bool hasSeparator = IsSeparator(text.section(u'\n', 0, 0).remove(u'\r'));
        if (!hasSeparator) text.prepend(u"-- \n");
        if (!hasSeparator && isDocument && options.isHtml) InsertMarkedText(cursor, "-- \n", look);
    }
    if (isDocument && options.isHtml)
        InsertHtml(cursor, source,
                   {.pictures = {.message = applied.original.get(),
                                 .onlyByContentId = true,
                                 .ownLinks = applied.ownLinks},
                    .takesBackground = options.takesBackground,
                    .isOwn = true,
                    .keepsMarks = true});
    else
        InsertMarkedText(cursor, text, look);

    for (QTextCursor place; !(place = TakeMark(document, kPartMark)).isNull();) {
        const auto number =
            static_cast<std::size_t>(document.characterAt(place.position()).unicode() - kFirstPartNumber);
        if (number >= applied.richParts.size()) continue;
        place.deleteChar();
        const templates::TEditorTemplate::RichPart& part = applied.richParts[number];
        document.namesQuotedLinks |= !part.isQuote;
        InsertHtml(place, part.styles + part.html,
                   {.pictures = {.message = applied.original.get(),
                                 .keepsRemote = applied.keepsWebPictures && !part.isQuote,
                                 .keepsFiles = applied.keepsPictureFiles && !part.isQuote},
                    .isPasted = applied.becomesPlain,
                    .isQuote = part.isQuote});
    }
    const QTextCursor caret = TakeMark(document, kCaretMark);
    return caret.isNull() ? std::nullopt : std::optional(caret.position());
}

std::optional<QTextCursor> FindSignature(const QTextDocument& document) {
    QTextBlock first = document.lastBlock();
    while (first.isValid() && !(IsSeparator(first.text()) && TotalQuoteLevel(first) == 0))
        first = first.previous();
    if (!first.isValid()) return std::nullopt;

    // A signature may contain whole tables, but does not leave the cell in which it starts.
    const std::vector<QTextTable*> tables = TablesAround(document, first.position());
    const int limit =
        tables.empty() ? document.characterCount() : tables.front()->cellAt(first.position()).lastPosition();
    const auto endsIt = [](const QTextBlock& block) {
        const QString line = block.text();
        return TotalQuoteLevel(block) > 0 || !GetQuotePrefix(editctl::ViewOf(line)).empty() ||
               line.startsWith(u"-----");
    };
    QTextBlock last = first;
    while (last.next().isValid() && last.next().position() <= limit && !endsIt(last.next()))
        last = last.next();
    const auto skipEmptyLines = [&] {
        while (last != first && last.text().trimmed().isEmpty() &&
               TablesAround(document, last.previous().position()) == tables)
            last = last.previous();
    };
    if (last.next().isValid() && endsIt(last.next())) {
        skipEmptyLines();
        if (last != first && last.text().endsWith(u':')) last = last.previous();
        skipEmptyLines();
    }
    QTextCursor signature(first);
    signature.setPosition(last.position() + last.length() - 1, QTextCursor::KeepAnchor);
    return signature;
}

}
