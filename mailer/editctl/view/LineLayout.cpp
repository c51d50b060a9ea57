#include "editctl/view/LineLayout.h"

#include <QFontMetricsF>
#include <QPainter>
#include <cmath>

#include "editctl/buffer/Characters.h"
#include "editctl/view/Utf16.h"
#include "message/text/CodePoints.h"
#include "message/text/TextSettings.h"

namespace mailer::editctl {

namespace {

constexpr int kSegmentLength = 4096;
// A segment ends after a space if there is one this close to its greatest length.
constexpr int kSegmentSlack = 256;

// Only this much of a quote prefix is measured for the hanging indent.
constexpr int kLongestIndent = 200;
// Shaping takes quadratic time in the marks on one letter. No language needs more than this.
constexpr int kMostMarks = 30;

// Returns the text to shape, which has the same length as the stored text.
QString ShownText(std::u16string_view stored) {
    QString text = ToQString(stored);
    int marks = 0;
    for (std::size_t next = 0; next < stored.size();) {
        const std::size_t at = next;
        const auto category = QChar::category(ReadCodePoint(stored, next));
        marks = category <= QChar::Mark_Enclosing || category == QChar::Other_Format ? marks + 1 : 0;
        const bool breaksLine = category == QChar::Separator_Line || category == QChar::Separator_Paragraph;
        if (marks > kMostMarks || breaksLine)
            std::fill(text.begin() + at, text.begin() + next,
                      breaksLine ? QChar::Space : QChar::ReplacementCharacter);
    }
    return text;
}

int SegmentEnd(std::u16string_view text, int start) {
    const int longest = start + kSegmentLength;
    if (longest >= Length(text)) return Length(text);
    const std::u16string_view tail = text.substr(longest - kSegmentSlack, kSegmentSlack + 2);
    if (const std::size_t space = tail.rfind(u' ', kSegmentSlack - 1); space != tail.npos)
        return longest - kSegmentSlack + static_cast<int>(space) + 1;
    return longest - kSegmentSlack + CharacterStart(tail, kSegmentSlack);
}

}

LineLayout::LineLayout(std::u16string_view text, LineKind kind, const LayoutRules& rules)
    : rules_(rules), text_(text), kind_(kind) {
    style_ = GetLineStyle(kind, text_);
    const QFontMetricsF metrics(rules.look[style_.body].font);
    spaceWidth_ = std::max<qreal>(1, metrics.horizontalAdvance(u' '));
    const qreal charWidth = metrics.horizontalAdvance(u'n');
    int start = 0;
    do {
        const int length = SegmentEnd(text_, start) - start;
        const qreal width = length * charWidth, height = std::ceil(metrics.height());
        segments_.push_back(
            {start, length,
             IsWrapped() ? QSizeF(0, height * std::ceil(width / rules.wrapWidth)) : QSizeF(width, height)});
        start += length;
    } while (start < Length(text_));
    Shape(0);
    Shape(static_cast<int>(segments_.size()) - 1);
}

QSize LineLayout::Size() const {
    qreal width = 0, height = 0;
    for (const Segment& segment : segments_) {
        width = IsWrapped() ? std::max(width, segment.size.width()) : width + segment.size.width();
        height = IsWrapped() ? height + segment.size.height() : std::max(height, segment.size.height());
    }
    constexpr qreal kLargest = 1 << 30;
    return {static_cast<int>(std::min(std::ceil(width), kLargest)),
            static_cast<int>(std::clamp<qreal>(height, 1, kLargest))};
}

QList<QTextLayout::FormatRange> LineLayout::Formats(const Segment& segment) const {
    QList<QTextLayout::FormatRange> formats;
    for (const StyleRun& run : BuildLineRuns(style_, text_, segment.start, segment.start + segment.length)) {
        if (run.style == style_.body) continue;
        QTextCharFormat format;
        format.setFont(rules_.look[run.style].font);
        format.setForeground(rules_.look[run.style].color);
        formats.push_back({run.start - segment.start, run.length, format});
    }
    return formats;
}

QTextLayout& LineLayout::Shape(int index) {
    Segment& segment = segments_[index];
    if (segment.layout) return *segment.layout;
    const QString text = ShownText(std::u16string_view(text_).substr(segment.start, segment.length));

    const bool rightToLeft = text.isRightToLeft();
    QTextOption option((IsWrapped() && rightToLeft ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignAbsolute);
    option.setTextDirection(rightToLeft ? Qt::RightToLeft : Qt::LeftToRight);
    option.setTabStopDistance(kTextTabWidth * spaceWidth_);
    option.setWrapMode(IsWrapped() ? QTextOption::WordWrap : QTextOption::NoWrap);
    if (!IsWrapped()) option.setFlags(QTextOption::IncludeTrailingSpaces);
    segment.layout = std::make_unique<QTextLayout>(text, rules_.look[style_.body].font);
    QTextLayout& layout = *segment.layout;
    layout.setCacheEnabled(true);
    layout.setTextOption(option);
    layout.setFormats(Formats(segment));

    // The rows after the first of a quotation start below its text.
    qreal hangingIndent = 0;
    if (IsWrapped() && kind_ == LineKind::Body && style_.prefixLength > 0) {
        const QString prefix =
            ToQString(std::u16string_view(text_).substr(0, std::min(style_.prefixLength, kLongestIndent)));
        hangingIndent = std::min(QFontMetricsF(rules_.look[style_.prefix].font).horizontalAdvance(prefix),
                                 rules_.wrapWidth / 2.0);
    }
    qreal width = 0, y = 0;
    layout.beginLayout();
    for (QTextLine row; (row = layout.createLine()).isValid();) {
        const qreal indent = index > 0 || row.lineNumber() > 0 ? hangingIndent : 0;
        if (!IsWrapped()) {
            row.setNumColumns(segment.length);
        } else {
            row.setLineWidth(rules_.wrapWidth - indent);
            // Qt keeps the caret within the row's width, so a word that overflows needs a wider row.
            if (row.naturalTextWidth() > row.width()) row.setLineWidth(std::ceil(row.naturalTextWidth()));
        }
        row.setPosition({rightToLeft ? 0 : indent, y});
        width = std::max(width, row.x() + row.naturalTextWidth());
        y += std::ceil(row.height());
    }
    layout.endLayout();
    segment.size = {width, y};
    return layout;
}

QPointF LineLayout::Origin(int index) const {
    QPointF origin;
    for (int i = 0; i < index; ++i)
        origin +=
            IsWrapped() ? QPointF(0, segments_[i].size.height()) : QPointF(segments_[i].size.width(), 0);
    return origin;
}

// Also shapes the segment before, so that painting it does not move the column afterwards.
int LineLayout::SegmentOfColumn(int column) {
    const auto after = std::ranges::upper_bound(segments_, std::max(column, 0), {}, &Segment::start);
    const int index = static_cast<int>(after - segments_.begin()) - 1;
    Shape(std::max(index - 1, 0));
    return index;
}

int LineLayout::SegmentAt(qreal offset) {
    const auto extent = [&](int i) {
        return IsWrapped() ? segments_[i].size.height() : segments_[i].size.width();
    };
    int index = 0;
    for (; index + 1 < std::ssize(segments_); offset -= extent(index++)) {
        if (offset < extent(index)) Shape(index);
        if (offset < extent(index)) break;
    }
    return index;
}

QTextLine LineLayout::RowOf(int index, int column) {
    const QTextLayout& layout = Shape(index);
    const QTextLine row =
        layout.lineForTextPosition(std::clamp(column - segments_[index].start, 0, segments_[index].length));
    return row.isValid() ? row : layout.lineAt(layout.lineCount() - 1);
}

std::pair<int, int> LineLayout::RowAt(int column) {
    if (!IsWrapped()) return {0, Length(text_)};
    const int index = SegmentOfColumn(column);
    const QTextLine row = RowOf(index, column);
    const int start = segments_[index].start + row.textStart();
    return {start, start + row.textLength()};
}

int LineLayout::RowAtY(int y) {
    if (!IsWrapped()) return 0;
    const int index = SegmentAt(y);
    const QTextLayout& layout = Shape(index);
    const qreal within = y - Origin(index).y();
    int row = layout.lineCount() - 1;
    while (row > 0 && layout.lineAt(row).y() > within) --row;
    return segments_[index].start + layout.lineAt(row).textStart();
}

qreal LineLayout::EndX() {
    const int index = static_cast<int>(segments_.size()) - 1;
    const QTextLine row = RowOf(index, Length(text_));
    return Origin(index).x() +
           std::max(row.naturalTextRect().right(), row.cursorToX(segments_[index].length));
}

QRectF LineLayout::Cell(int column) {
    const int index = SegmentOfColumn(column);
    const QTextLine row = RowOf(index, column);
    const QPointF origin = Origin(index);
    QRectF cell(0, origin.y() + row.y(), spaceWidth_, std::ceil(row.height()));
    if (column > Length(text_)) return cell.translated(EndX() + (column - Length(text_)) * spaceWidth_, 0);
    const int within = column - segments_[index].start;
    const qreal x = row.cursorToX(within);
    if (column < Length(text_))
        if (const qreal width = std::abs(row.cursorToX(Shape(index).nextCursorPosition(within)) - x);
            width >= 1)
            cell.setWidth(width);
    return cell.translated(origin.x() + x, 0);
}

int LineLayout::ColumnAt(int inRow, qreal x, bool containing) {
    const auto [rowStart, rowEnd] = RowAt(inRow);
    if (rowEnd == Length(text_)) {
        const qreal beyond = (x - EndX()) / spaceWidth_ + (containing ? 0 : 0.5);
        if (beyond >= 1 || (containing && beyond >= 0)) return rowEnd + static_cast<int>(beyond);
    }
    const int index = IsWrapped() ? SegmentOfColumn(inRow) : SegmentAt(x);
    const QTextLine row = RowOf(index, inRow);
    const int column = segments_[index].start +
                       row.xToCursor(x - Origin(index).x(), containing ? QTextLine::CursorOnCharacter
                                                                       : QTextLine::CursorBetweenCharacters);
    // The end of a wrapped row belongs to the next row.
    return column >= rowEnd && rowEnd < Length(text_) ? std::max(rowStart, PreviousColumn(text_, rowEnd))
                                                      : column;
}

std::vector<QRectF> LineLayout::Rectangles(int from, int to) {
    std::vector<QRectF> rectangles;
    for (to = std::min(to, Length(text_)); from < to;) {
        const int index = SegmentOfColumn(from);
        const QTextLine row = RowOf(index, from);
        const int start = segments_[index].start;
        const int end = std::clamp(start + row.textStart() + row.textLength(), from + 1, to);
        const auto [left, right] = std::minmax({row.cursorToX(from - start), row.cursorToX(end - start)});
        rectangles.push_back(
            QRectF(left, row.y(), right - left, std::ceil(row.height())).translated(Origin(index)));
        from = end;
    }
    return rectangles;
}

std::pair<int, int> LineLayout::VisibleColumns(const QRectF& visible) {
    const int first = SegmentAt(IsWrapped() ? visible.top() : visible.left());
    const int last = SegmentAt(IsWrapped() ? visible.bottom() : visible.right());
    return {segments_[first].start, segments_[last].start + segments_[last].length};
}

void LineLayout::Draw(QPainter& painter, QPointF origin, const QRectF& visible,
                      const std::vector<Highlight>& highlights) {
    painter.setPen(rules_.look[style_.body].color);
    const int first = SegmentAt(IsWrapped() ? visible.top() : visible.left());
    const int last = SegmentAt(IsWrapped() ? visible.bottom() : visible.right());
    for (int index = first; index <= last; ++index) {
        const Segment& segment = segments_[index];
        QList<QTextLayout::FormatRange> ranges;
        for (const Highlight& highlight : highlights) {
            const int from = std::max(highlight.from - segment.start, 0);
            const int to = std::min(highlight.to - segment.start, segment.length);
            if (from >= to) continue;
            QTextCharFormat format;
            format.setForeground(highlight.text);
            format.setBackground(highlight.background);
            ranges.push_back({from, to - from, format});
        }
        Shape(index).draw(&painter, origin + Origin(index), ranges, visible.translated(origin));
    }
}

}
