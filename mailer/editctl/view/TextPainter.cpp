#include "editctl/view/TextPainter.h"

#include "ui/base/Colors.h"

namespace mailer::editctl {

namespace {

constexpr int kThinCaretWidth = 2;
constexpr int kLowCaretHeight = 3;
constexpr double kDropLineTint = 0.2;
constexpr double kColumnBandTint = 0.4;

void PaintZigzag(QPainter& painter, const QRectF& under) {
    QPolygonF points;
    for (qreal x = under.left(); x <= under.right(); x += 2)
        points << QPointF(x, under.bottom() - (points.size() % 2 == 0 ? 3 : 1));
    painter.drawPolyline(points);
}

}

LineLayout LayOutComposition(const TextEditor& editor, const TextDisplay& display,
                             const Composition& composition) {
    const TextPos caret = editor.Caret().Position();
    std::u16string text(editor.Text().GetLine(caret.line));
    text.resize(std::max(Length(text), caret.column), u' ');
    text.insert(caret.column, composition.text);
    return LineLayout(text, editor.Text().Strings().GetLineKind(caret.line), display.Rules());
}

void TextPainter::Paint(QPainter& painter, const QRect& clip) const {
    painter.fillRect(clip, display.Rules().look.background);
    const QRect textRect = view.GetTextRect();
    // The caret at the start or the end of a row may reach into the margin.
    const QRect visible = clip & QRect(textRect.left() - 1, clip.top(), textRect.width() + 3, clip.height());
    painter.setClipRect(visible);
    int line = view.TopLine();
    QPoint origin = view.LineOrigin(line).value_or(textRect.topLeft());
    if (line > 0 && origin.y() > 0) origin.ry() -= display.GetLineHeight(--line);
    const int lastLine = std::max({editor.Text().GetLineCount() - 1, editor.Caret().Position().line,
                                   dropMarker ? dropMarker->line : 0});
    for (int height = 0; line <= lastLine && origin.y() <= visible.bottom(); origin.ry() += height, ++line) {
        const bool isComposed = !composition.text.empty() && line == editor.Caret().Position().line;
        height = isComposed ? PaintComposition(painter, origin, visible) : display.GetLineHeight(line);
        if (!isComposed && origin.y() + height > visible.top()) PaintLine(painter, line, origin, visible);
    }
}

void TextPainter::PaintLine(QPainter& painter, int line, QPoint origin, const QRect& clip) const {
    const TextLook& look = display.Rules().look;
    const std::shared_ptr<LineLayout> layout = display.Layout(line);
    const bool hasDropMarker = dropMarker && dropMarker->line == line;
    if (hasDropMarker)
        painter.fillRect(clip.left(), origin.y(), clip.width(), layout->Size().height(),
                         BlendColors(look.background, palette.color(QPalette::Highlight), kDropLineTint));

    const QRectF visible = clip.translated(-origin);
    const auto [from, to] = layout->VisibleColumns(visible);
    std::vector<LineLayout::Highlight> highlights;
    PaintSelections(painter, line, origin, clip, highlights);
    const std::size_t selectionCount = highlights.size();
    for (const TextSpan& match : editor.Search().HighlightsOnLine(line)) {
        const int start = match.start.line < line ? 0 : match.start.column;
        const int end = match.end.line > line ? editor.Text().GetLineLength(line) : match.end.column;
        if (end <= from || start >= to) continue;
        if (highlights.size() > selectionCount && start <= highlights.back().to)
            highlights.back().to = std::max(highlights.back().to, end);
        else
            highlights.push_back({start, end, look.matchText, look.matchBackground});
    }
    layout->Draw(painter, origin, visible, highlights);

    painter.setPen(QPen(Qt::red, 0));
    for (const TWMESpellWord& mark : editor.Text().Strings().GetLineSpellWords(line))
        for (const QRectF& rect :
             layout->Rectangles(std::max(mark.start, from), std::min(mark.start + mark.length, to)))
            PaintZigzag(painter, rect.translated(origin));

    if (hasDropMarker) {
        const QRectF cell = layout->Cell(dropMarker->column).translated(origin);
        painter.setPen(QPen(look[TextStyle::Text].color, 1, Qt::DotLine));
        painter.drawLine(cell.topLeft(), cell.bottomLeft());
    }
    if (const TextPos caret = editor.Caret().Position(); showCaret && caret.line == line)
        PaintCaret(painter, layout->Cell(caret.column).translated(origin));
}

// Paints what selections cover beyond the text, and adds the rest to the highlights.
void TextPainter::PaintSelections(QPainter& painter, int line, QPoint origin, const QRect& clip,
                                  std::vector<LineLayout::Highlight>& highlights) const {
    const QColor background = palette.color(QPalette::Highlight),
                 text = palette.color(QPalette::HighlightedText);
    const SelectionGeometry geometry = editor.Caret().Geometry();
    const int length = editor.Text().GetLineLength(line);
    for (const TMETextSelection& selection : editor.Caret().Selections()) {
        const TextSpan span = selection.Span();
        if (line < span.start.line || line > span.end.line || geometry.IsEmpty(selection)) continue;
        const std::shared_ptr<LineLayout> layout = display.Layout(line);
        const int from = line == span.start.line ? span.start.column : 0;
        const int to = line == span.end.line ? span.end.column : length;
        if (selection.kind == SelectionKind::Column) {
            const auto [left, right] = geometry.GetPixelRange(selection);
            const QRectF band(QPointF(left, layout->Cell(from).top()),
                              QPointF(right, layout->Cell(to).bottom()));
            painter.fillRect(band.translated(origin),
                             BlendColors(display.Rules().look.background, background, kColumnBandTint));
            for (const TextSpan& part : geometry.ColumnSpans(selection, line))
                highlights.push_back({part.start.column, part.end.column, text, background});
            continue;
        }
        highlights.push_back({from, to, text, background});
        if (line == span.end.line && to <= length) continue;
        QRectF beyond = layout->Cell(std::max(from, length));
        if (from <= length) beyond.moveLeft(layout->EndX());
        beyond.setRight(line < span.end.line ? clip.right() + 1 - origin.x() : layout->Cell(to).left());
        if (beyond.width() > 0) painter.fillRect(beyond.translated(origin) & QRectF(clip), background);
    }
}

// Returns the height of the line.
int TextPainter::PaintComposition(QPainter& painter, QPoint origin, const QRect& clip) const {
    const TextPos caret = editor.Caret().Position();
    LineLayout layout = LayOutComposition(editor, display, composition);
    // A composition that would pass the right or the lower edge pushes its line to the left or up.
    const QRectF cell = layout.Cell(caret.column + composition.cursor);
    const QRect edges = view.GetTextRect();
    origin.rx() -= std::max(0, qRound(origin.x() + cell.left()) + kThinCaretWidth - edges.right());
    origin.ry() -= std::max(0, qRound(origin.y() + cell.bottom()) - 1 - edges.bottom());
    const int height = layout.Size().height();
    painter.fillRect(clip.left(), origin.y(), clip.width(), height, display.Rules().look.background);
    layout.Draw(painter, origin, clip.translated(-origin), {});
    for (const QRectF& rect : layout.Rectangles(caret.column, caret.column + Length(composition.text)))
        painter.fillRect(QRectF(rect.left(), rect.bottom() - 1, rect.width(), 1).translated(origin),
                         painter.pen().color());
    if (showCaret) PaintCaret(painter, cell.translated(origin));
    return height;
}

void TextPainter::PaintCaret(QPainter& painter, QRectF cell) const {
    const EditOptions& options = editor.Options();
    if (options.Has(EditOption::SwapCaretShapes) == options.overwriteMode) {
        if (options.Has(EditOption::BlockCaret))
            cell.setTop(cell.bottom() - kLowCaretHeight);
        else
            cell = {qRound(cell.left()) - 1.0, cell.top(), kThinCaretWidth, cell.height()};
    }
    painter.setCompositionMode(QPainter::CompositionMode_Difference);
    painter.fillRect(cell.toRect(), Qt::white);
    painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
}

}
