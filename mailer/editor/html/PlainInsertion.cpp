#include "editor/html/PlainInsertion.h"

#include <QRegularExpression>
#include <algorithm>

#include "editctl/view/Utf16.h"
#include "editor/html/Links.h"
#include "message/text/Links.h"
#include "message/text/Quoting.h"

namespace mailer::editor {

void InsertMarkedText(QTextCursor& cursor, const QString& text, const RichLook& look) {
    static const QRegularExpression kLineBreak("\\r\\n?|\\n");
    cursor.beginEditBlock();
    cursor.removeSelectedText();
    QTextCharFormat base = WithoutLink(cursor.charFormat());
    if (base.isImageFormat() || base.isTableCellFormat()) base = {};
    bool isFirst = true, isSignature = false;
    for (const QString& line : text.split(kLineBreak)) {
        const auto depth = std::ranges::count(GetQuotePrefix(editctl::ViewOf(line)), u'>');
        isSignature = depth == 0 && (isSignature || line == u"-- ");
        QTextCharFormat format = base;
        if (depth > 0) format.merge(depth % 2 ? look.oddQuote : look.evenQuote);
        if (isSignature) format.merge(look.signature);
        if (!std::exchange(isFirst, false)) cursor.insertBlock(cursor.blockFormat(), format);

        qsizetype done = 0;
        for (const TextRange link : FindLinks(editctl::ViewOf(line))) {
            const QString address = line.sliced(link.begin, link.end - link.begin);
            QTextCharFormat linked = format;
            linked.merge(LinkFormat(TargetOfShown(address), look.link));
            cursor.insertText(line.sliced(done, link.begin - done), format);
            cursor.insertText(address, linked);
            done = link.end;
        }
        cursor.insertText(line.sliced(done), format);
    }
    cursor.endEditBlock();
}

}
