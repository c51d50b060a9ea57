#include "editor/html/LongTextLayout.h"

#include <QLibraryInfo>
#include <QPainter>
#include <QStyle>
#include <QTextBlock>
#include <QTextFrame>
#include <QTextLayout>
#include <QTextList>
#include <QTimerEvent>
#include <QVersionNumber>
#include <QtMath>
#include <algorithm>
#include <limits>
#include <utility>

namespace mailer::editor {

namespace {

constexpr int kLongText = 20'000, kStillLongText = 10'000; // paragraphs
constexpr int kParagraphsAtOnce = 250;

// The height of a paragraph with the margin above it, in pixels, is stored as its number of lines: the
// document keeps the sums of these numbers in its tree of paragraphs.
int HeightOf(const QTextBlock& block) { return block.lineCount(); }
int TopOf(const QTextBlock& block) { return block.firstLineNumber(); }
bool IsNew(const QTextBlock& block) { return block.lineCount() == 1; }

int MarginAbove(const QTextBlock& block) {
    return block.position() > 0 ? qRound(block.blockFormat().topMargin()) : 0;
}

qreal IndentOf(const QTextBlock& block) {
    const int indent =
        block.blockFormat().indent() + (block.textList() ? block.textList()->format().indent() : 0);
    return indent * block.document()->indentWidth();
}

qreal WidthOf(const QTextBlock& block) {
    const QTextLayout& layout = *block.layout();
    qreal width = 0;
    for (int i = 0; i < layout.lineCount(); ++i)
        width = std::max(width, layout.lineAt(i).x() + layout.lineAt(i).naturalTextWidth());
    return width + block.blockFormat().rightMargin() +
           (block.textDirection() == Qt::RightToLeft ? IndentOf(block) : 0);
}

// Qt 6.8 chooses other colours for bullets and rules.
bool IsOldQt() { return QLibraryInfo::version() < QVersionNumber(6, 8); }

// `selection` is set if the start of the item is selected.
void DrawListMarker(QPainter& painter, const QTextBlock& block, const QPalette& colors,
                    const QTextCharFormat* selection) {
    const QTextList& list = *block.textList();
    const QTextListFormat::Style style = list.format().style();
    const QTextCharFormat format = block.charFormat();
    const QFontMetrics metrics(format.font());
    const bool isNumbered = style <= QTextListFormat::ListDecimal;
    const QString number = isNumbered ? list.itemText(block) : QString();
    const int bullet = metrics.lineSpacing() / 3;
    const QSizeF size =
        isNumbered ? QSizeF(metrics.horizontalAdvance(number), metrics.height()) : QSizeF(bullet, bullet);

    const bool isRightToLeft = block.textDirection() == Qt::RightToLeft;
    const QRectF text = block.layout()->lineAt(0).naturalTextRect();
    const QPointF line = block.layout()->position().toPoint() + text.topLeft().toPoint();
    const int space = metrics.horizontalAdvance(u' ');
    const qreal x = isRightToLeft ? text.width() + space : -space - size.width();
    const QRectF area(line + QPointF(x, metrics.height() / 2 - size.height() / 2), size);

    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    const QBrush ownColor = format.foreground();
    const QBrush color = selection                         ? selection->foreground()
                         : ownColor.style() == Qt::NoBrush ? colors.text()
                                                           : ownColor;
    if (selection) painter.fillRect(area, selection->background());
    painter.setPen(QPen(color, 0));
    const QBrush fill = IsOldQt() ? colors.text() : color;
    if (isNumbered) {
        QTextLayout layout(number, format.font());
        QTextOption option(Qt::AlignLeft | Qt::AlignAbsolute);
        option.setTextDirection(block.textDirection());
        layout.setTextOption(option);
        layout.beginLayout();
        layout.createLine().setLeadingIncluded(true);
        layout.endLayout();
        layout.draw(&painter, {area.left(), line.y()});
    } else if (style == QTextListFormat::ListSquare) {
        painter.fillRect(area, fill);
    } else if (style == QTextListFormat::ListCircle) {
        painter.setPen(QPen(fill, 0));
        painter.drawEllipse(area.translated(0.5, 0.5));
    } else {
        painter.setBrush(fill);
        painter.setPen(Qt::NoPen);
        painter.drawEllipse(area);
    }
    painter.restore();
}

void DrawRule(QPainter& painter, const QTextBlock& block, const QRectF& area, const QPalette& colors) {
    const QTextBlockFormat format = block.blockFormat();
    const QColor usual =
        IsOldQt() ? colors.color(QPalette::Dark) : colors.color(QPalette::Inactive, QPalette::WindowText);
    const bool hasColor = format.background().style() != Qt::NoBrush;
    painter.setPen(hasColor ? format.background().color() : usual);
    const qreal width =
        format.lengthProperty(QTextFormat::BlockTrailingHorizontalRulerWidth).value(area.width());
    const qreal left = area.left() + (area.width() - width) / 2;
    const qreal y = block.length() == 1 ? area.top() + area.height() / 2 : area.bottom();
    painter.drawLine(QLineF(left, y, left + width, y));
}

}

LongTextLayout::LongTextLayout(QTextDocument* document) : QAbstractTextDocumentLayout(document) {
    QTextObjectInterface* pictures =
        pictureSource_.documentLayout()->handlerForObject(QTextFormat::ImageObject);
    registerHandler(QTextFormat::ImageObject, dynamic_cast<QObject*>(pictures));
}

bool LongTextLayout::IsUsedBy(const QTextDocument& document) {
    return qobject_cast<const LongTextLayout*>(document.documentLayout()) != nullptr;
}

bool LongTextLayout::Suits(const QTextDocument& document) {
    return document.blockCount() >= (IsUsedBy(document) ? kStillLongText : kLongText) &&
           document.rootFrame()->childFrames().isEmpty();
}

// ---- Measuring

// The editor's page has no size before it is shown.
bool LongTextLayout::CanLayOut() const {
    return document()->isLayoutEnabled() && !document()->pageSize().isNull();
}

QRectF LongTextLayout::TextArea() const {
    const qreal margin = document()->documentMargin();
    return {margin, margin, document()->pageSize().width() - 2 * margin, qreal(document()->lineCount())};
}

QSizeF LongTextLayout::documentSize() const {
    if (!CanLayOut()) return {};
    const qreal margin = document()->documentMargin();
    const QRectF text = TextArea();
    return {std::max(text.width(), widestWidth_) + 2 * margin, text.height() + 2 * margin};
}

void LongTextLayout::LayOut(const QTextBlock& block) const {
    QTextLayout& layout = *block.layout();
    const QTextBlockFormat format = block.blockFormat();
    QTextOption option = document()->defaultTextOption();
    option.setTextDirection(block.textDirection());
    option.setAlignment(QStyle::visualAlignment(
        option.textDirection(),
        format.hasProperty(QTextFormat::BlockAlignment) ? format.alignment() : option.alignment()));
    layout.setTextOption(option);

    const bool isRightToLeft = option.textDirection() == Qt::RightToLeft;
    const qreal left = format.leftMargin() + (isRightToLeft ? 0 : IndentOf(block));
    const qreal right = format.rightMargin() + (isRightToLeft ? IndentOf(block) : 0);
    const qreal width = TextArea().width() - left - right;
    int height = 0, bottom = 0;
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLeadingIncluded(true);
        line.setLineWidth(width);
        if (line.naturalTextWidth() > width) {
            // A picture is wider than the page. Qt breaks the lines after it only between words.
            option.setWrapMode(QTextOption::WrapAnywhere);
            layout.setTextOption(option);
            line.setLineWidth(line.naturalTextWidth());
            option.setWrapMode(QTextOption::WordWrap);
            layout.setTextOption(option);
        }
        line.setPosition(QPointF(left, height));
        bottom = height + qCeil(line.height());
        height += qCeil(line.ascent() + line.descent() + line.leading());
    }
    layout.endLayout();
    QTextBlock(block).setLineCount(MarginAbove(block) + std::max(height, bottom));
    NoteWidth(block);
}

void LongTextLayout::NoteWidth(const QTextBlock& block) const {
    const qreal width = WidthOf(block);
    if (width <= std::max(TextArea().width(), widestWidth_)) return;
    widest_ = block.position();
    widestWidth_ = width;
}

// Lays out every paragraph that starts before or at the position or the height. Those that have their lines
// are unchanged.
void LongTextLayout::LayOutDownTo(int position, qreal y) const {
    if (!CanLayOut()) return;
    QTextBlock block = document()->findBlock(end_);
    if (!block.isValid()) return;
    const qreal bottom = y - document()->documentMargin();
    for (int top = TopOf(block); block.isValid() && (block.position() <= position || top <= bottom);
         block = block.next()) {
        if (block.layout()->lineCount() == 0) LayOut(block);
        top += HeightOf(block);
    }
    end_ = block.isValid() ? block.position() : document()->characterCount();
    height_ = document()->lineCount();
}

QRectF LongTextLayout::blockBoundingRect(const QTextBlock& block) const {
    if (!CanLayOut() || !block.isValid()) return {};
    if (block.position() >= end_) LayOutDownTo(block.position());
    QTextLayout& layout = *block.layout();
    layout.setPosition(TextArea().topLeft() + QPointF(0, TopOf(block) + MarginAbove(block)));
    QRectF area = layout.boundingRect();
    area.moveTopLeft(layout.position());
    return area;
}

// Returns the paragraph at a height. One that ends there precedes one that starts there.
QTextBlock LongTextLayout::ParagraphAt(qreal y) const {
    const qreal inText = std::clamp(y - document()->documentMargin(), 0.0, TextArea().height());
    QTextBlock block = document()->findBlockByLineNumber(static_cast<int>(inText));
    if (!block.isValid()) block = document()->lastBlock();
    while (block.position() > 0 && blockBoundingRect(block.previous()).bottom() >= y)
        block = block.previous();
    return block;
}

int LongTextLayout::hitTest(const QPointF& point, Qt::HitTestAccuracy accuracy) const {
    if (!CanLayOut()) return accuracy == Qt::ExactHit ? -1 : 0;
    LayOutDownTo(0, point.y());
    const QTextBlock block = ParagraphAt(point.y());
    const QRectF area = blockBoundingRect(block);
    const QPointF inside = point - area.topLeft();
    const int last = document()->characterCount() - 1;
    if (inside.y() > area.height()) return accuracy == Qt::ExactHit ? -1 : last;

    const QTextLayout& layout = *block.layout();
    int offset = 0;
    bool hitsText = false;
    for (int i = 0; i < layout.lineCount(); ++i) {
        const QTextLine line = layout.lineAt(i);
        const QRectF text = line.naturalTextRect();
        if (text.top() > inside.y()) break;
        offset = line.textStart() + line.textLength();
        if (text.bottom() <= inside.y()) continue;
        hitsText = text.left() <= inside.x() && text.right() >= inside.x();
        offset = line.xToCursor(inside.x(), accuracy == Qt::ExactHit ? QTextLine::CursorOnCharacter
                                                                     : QTextLine::CursorBetweenCharacters);
        break;
    }
    if (accuracy == Qt::ExactHit && !hitsText) return -1;
    return std::min(block.position() + offset, last + static_cast<int>(layout.preeditAreaText().size()));
}

// ---- Changes

void LongTextLayout::documentChanged(int from, int removed, int added) {
    const int length = document()->characterCount();
    const QTextBlock first = document()->findBlock(std::min(from, length - 1));
    const bool canLayOut = CanLayOut();
    const QFontMetricsF metrics(document()->defaultFont());
    const qreal lettersInLine = std::max(TextArea().width() / metrics.averageCharWidth(), 1.0);
    const int lineHeight = qCeil(metrics.height());
    int count = 0;
    // After undoing, Qt does not report all the paragraphs that are back.
    for (QTextBlock block = first;
         block.isValid() && (block.position() <= from + added || (canLayOut && IsNew(block)));
         block = block.next(), ++count) {
        block.clearLayout();
        if (canLayOut && IsNew(block))
            block.setLineCount(lineHeight * (1 + static_cast<int>(block.length() / lettersInLine)));
    }
    if (!canLayOut) {
        end_ = 0;
        visibleBottom_ = widestWidth_ = 0;
        return idle_.stop();
    }

    // For another font or page size, Qt reports that the whole text was added.
    const bool isWhole = added == length;
    const bool isSmall = from + removed < end_ && !isWhole && count <= kParagraphsAtOnce;
    const qreal oldWidth = widestWidth_;
    if (isWhole || (widest_ >= first.position() && widest_ <= from + removed))
        widestWidth_ = 0;
    else if (widest_ > from)
        widest_ += added - removed;

    const int top = TopOf(first);
    int bottom = top;
    if (isSmall) {
        end_ += added - removed;
        for (QTextBlock block = first; count > 0; block = block.next(), --count) {
            LayOut(block);
            bottom += HeightOf(block);
        }
    } else {
        end_ = std::min(end_, first.position());
    }
    const bool movesText = !isSmall || document()->lineCount() != height_;
    if (widestWidth_ < oldWidth && !isWhole)
        for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) NoteWidth(block);
    height_ = document()->lineCount();
    LayOutDownTo(0, visibleBottom_);
    if (end_ < length) idle_.start(0, this);

    constexpr int kEnd = std::numeric_limits<int>::max();
    QRectF changed(0, 0, kEnd, kEnd);
    if (isSmall) changed.setTop(document()->documentMargin() + top);
    if (!movesText) changed.setBottom(document()->documentMargin() + bottom);
    ReportSize();
    emit update(changed);
}

void LongTextLayout::ReportSize() {
    const QSizeF size = documentSize();
    if (std::exchange(reportedSize_, size) != size) emit documentSizeChanged(size);
}

void LongTextLayout::timerEvent(QTimerEvent* event) {
    if (event->timerId() != idle_.timerId()) return QAbstractTextDocumentLayout::timerEvent(event);
    if (const QTextBlock next = document()->findBlock(end_); next.isValid()) {
        const int last = std::min(next.blockNumber() + kParagraphsAtOnce, document()->blockCount()) - 1;
        LayOutDownTo(document()->findBlockByNumber(last).position());
    }
    if (!CanLayOut() || end_ == document()->characterCount()) idle_.stop();
    ReportSize();
}

// ---- Painting

void LongTextLayout::draw(QPainter* painter, const PaintContext& context) {
    if (!CanLayOut()) return;
    PaintContext visible = context;
    if (context.clip.isValid()) {
        LayOutDownTo(0, context.clip.bottom());
        visibleBottom_ = context.clip.bottom();
    } else {
        LayOutDownTo(document()->characterCount());
        visible.clip = {{}, documentSize()};
    }
    for (QTextBlock block = ParagraphAt(visible.clip.top()); block.isValid(); block = block.next()) {
        const QRectF area = blockBoundingRect(block);
        if (area.top() > visible.clip.bottom()) break;
        if (area.bottom() >= visible.clip.top()) DrawParagraph(*painter, visible, block);
    }
}

void LongTextLayout::DrawParagraph(QPainter& painter, const PaintContext& context,
                                   const QTextBlock& block) const {
    const QTextLayout& layout = *block.layout();
    const QRectF area = layout.boundingRect().translated(layout.position());
    const QTextBlockFormat format = block.blockFormat();
    const bool isRule = format.hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth);
    if (format.background().style() != Qt::NoBrush && !isRule) painter.fillRect(area, format.background());

    QList<QTextLayout::FormatRange> selections;
    const QTextCharFormat* markerSelection = nullptr;
    for (const Selection& selection : context.selections) {
        const int start = selection.cursor.selectionStart() - block.position(),
                  end = selection.cursor.selectionEnd() - block.position();
        if (start >= block.length() || end <= 0 || start == end) continue;
        selections.append({start, end - start, selection.format});
        if (start < 0) markerSelection = &selection.format;
    }
    if (block.textList()) DrawListMarker(painter, block, context.palette, markerSelection);

    const QPen pen = painter.pen();
    painter.setPen(context.palette.color(QPalette::Text));
    const qreal margin = document()->documentMargin();
    const QRectF page = QRectF({}, documentSize()).adjusted(margin, 0, -margin, 0);
    layout.draw(&painter, {}, selections, context.clip & page);

    // Positions below -1 denote a caret inside the text of an input method.
    const int caret = context.cursorPosition;
    const int caretWidth = std::max(property("cursorWidth").toInt(), 1);
    if (caret < -1 && !layout.preeditAreaText().isEmpty())
        layout.drawCursor(&painter, {}, layout.preeditAreaPosition() - caret - 2, caretWidth);
    else if (block.contains(caret))
        layout.drawCursor(&painter, {}, caret - block.position(), caretWidth);
    if (isRule) DrawRule(painter, block, area, context.palette);
    painter.setPen(pen);
}

}
