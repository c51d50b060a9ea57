#include "ui/headergrid/ValueLayout.h"

#include <QPainter>
#include <QTextBlock>
#include <QTextLayout>
#include <QtMath>
#include <algorithm>

namespace mailer {
namespace {

constexpr qreal kUnlimitedWidth = 1e6;
constexpr int kCaretWidth = 1;

// Shortens the line so that the next one starts with an address, unless a single address fills it.
void BreakBetweenAddresses(QTextLine& line, const std::vector<TextSpan>& addresses) {
    const int end = line.textStart() + line.textLength();
    const auto cut = std::ranges::upper_bound(addresses, end, {}, &TextSpan::end);
    if (cut == addresses.end() || cut->start <= line.textStart() || cut->start >= end) return;
    line.setLineWidth(line.cursorToX(cut->start) + 0.25);
}

}

std::vector<TextSpan> FindAddresses(const QString& list) {
    std::vector<TextSpan> spans;
    const int size = int(list.size());
    const auto add = [&](int start, int end) {
        while (start < end && list[start].isSpace()) ++start;
        while (start < end && list[end - 1].isSpace()) --end;
        if (start < end) spans.push_back({start, end});
    };
    int start = 0, commentDepth = 0;
    bool quoted = false, bracketed = false;
    for (int i = 0; i < size; ++i) {
        const QChar c = list[i];
        if (c == u'\\') {
            ++i;
        } else if (c == u'"' && commentDepth == 0) {
            quoted = !quoted;
        } else if (quoted) {
            continue;
        } else if (c == u'(' || c == u')') {
            commentDepth = std::max(0, commentDepth + (c == u'(' ? 1 : -1));
        } else if (commentDepth == 0 && (c == u'<' || c == u'>')) {
            bracketed = c == u'<';
        } else if (commentDepth == 0 && !bracketed && (c == u',' || c == u';')) {
            add(std::exchange(start, i + 1), i);
        }
    }
    add(start, size);
    return spans;
}

ValueLayout::ValueLayout(QTextDocument* document, bool isAddressList)
    : QAbstractTextDocumentLayout(document), isAddressList_(isAddressList) {}

QTextLayout& ValueLayout::Paragraph() const { return *document()->firstBlock().layout(); }

int ValueLayout::LineCount() const { return Paragraph().lineCount(); }

QTextLine ValueLayout::LastOf(int lines) const {
    return Paragraph().lineAt(lines > 0 ? std::min(lines, LineCount()) - 1 : LineCount() - 1);
}

int ValueLayout::HeightOf(int lines) const {
    return (LineCount() == 0 ? kPadding : qCeil(LastOf(lines).rect().bottom())) + kPadding;
}

int ValueLayout::LengthOf(int lines) const {
    return LineCount() == 0 ? 0 : LastOf(lines).textStart() + LastOf(lines).textLength();
}

void ValueLayout::SetShownLines(int lines) {
    if (std::exchange(shownLines_, lines) == lines) return;
    emit documentSizeChanged(documentSize());
    emit update();
}

QSizeF ValueLayout::documentSize() const {
    return {document()->pageSize().width(), qreal(HeightOf(shownLines_))};
}

void ValueLayout::documentChanged(int, int, int) {
    QTextLayout& paragraph = Paragraph();
    QTextOption option = document()->defaultTextOption();
    option.setWrapMode(isAddressList_ ? QTextOption::WrapAnywhere
                                      : QTextOption::WrapAtWordBoundaryOrAnywhere);
    // A name in a right-to-left script must not turn the whole list around.
    if (isAddressList_) option.setTextDirection(Qt::LeftToRight);
    paragraph.setTextOption(option);

    // Text that an input method is composing shifts the positions.
    QString text = document()->firstBlock().text();
    if (!paragraph.preeditAreaText().isEmpty())
        text.insert(paragraph.preeditAreaPosition(), paragraph.preeditAreaText());
    const std::vector<TextSpan> addresses = isAddressList_ ? FindAddresses(text) : std::vector<TextSpan>();

    const qreal width = document()->pageSize().width();
    qreal y = kPadding;
    paragraph.beginLayout();
    for (QTextLine line; (line = paragraph.createLine()).isValid(); y += qCeil(line.height())) {
        line.setLineWidth(width > 0 ? width - kCaretWidth : kUnlimitedWidth);
        BreakBetweenAddresses(line, addresses);
        line.setPosition({0, y});
    }
    paragraph.endLayout();
    emit documentSizeChanged(documentSize());
    emit update();
}

void ValueLayout::draw(QPainter* painter, const PaintContext& context) {
    QList<QTextLayout::FormatRange> ranges;
    for (const Selection& selection : context.selections) {
        const QTextCursor& cursor = selection.cursor;
        ranges.append(
            {cursor.selectionStart(), cursor.selectionEnd() - cursor.selectionStart(), selection.format});
    }
    QRectF shown({}, documentSize() - QSizeF(0, kPadding));
    if (context.clip.isValid()) shown &= context.clip;
    painter->save();
    painter->setClipRect(shown, Qt::IntersectClip);
    painter->setPen(context.palette.color(QPalette::Text));
    Paragraph().draw(painter, {}, ranges, shown);
    // Positions below -1 denote a caret inside the text of an input method.
    const int caret = context.cursorPosition;
    if (caret != -1)
        Paragraph().drawCursor(
            painter, {}, caret >= 0 ? caret : Paragraph().preeditAreaPosition() - caret - 2, kCaretWidth);
    painter->restore();
}

int ValueLayout::hitTest(const QPointF& point, Qt::HitTestAccuracy accuracy) const {
    if (LineCount() == 0) return -1;
    const int last = LastOf(shownLines_).lineNumber();
    int number = 0;
    while (number < last && point.y() >= Paragraph().lineAt(number).rect().bottom()) ++number;
    const QTextLine line = Paragraph().lineAt(number);
    if (accuracy == Qt::FuzzyHit) return line.xToCursor(point.x());
    return line.naturalTextRect().contains(point) ? line.xToCursor(point.x(), QTextLine::CursorOnCharacter)
                                                  : -1;
}

}
