#include "ui/visual/VisText.h"

#include <QFontMetrics>
#include <QPainter>

#include "ui/visual/VisualControl.h"

namespace mailer::visual {

void TVisText::Placed() { style_ = AcquireStyle(GetControl()->DefaultTextStyle()); }

void TVisText::SetText(const QString& text) {
    text_ = text;
    Invalidate();
}

void TVisText::SetAlignment(Qt::Alignment alignment) {
    alignment_ = alignment;
    Invalidate();
}

void TVisText::SetStyle(const TTextStyleInfo& style) {
    style_ = AcquireStyle(style);
    Invalidate();
}

void TVisText::SetColours(const QColor& text, const QColor& background) {
    SetStyle({text, background, style_->font, style_->wavyUnderline});
}

void TVisText::SetFont(const QFont& font) {
    SetStyle({style_->colour, style_->background, font, style_->wavyUnderline});
}

QSize TVisText::GetTextExtent() const {
    const QFontMetrics metrics(style_->font);
    return {text_.isEmpty() ? -1 : metrics.horizontalAdvance(text_), metrics.height()};
}

QPoint TVisText::ContentOffset() const {
    const QSize spare = Bounds().size() - GetTextExtent();
    const auto offset = [&](int length, Qt::Alignment end, Qt::Alignment centre) {
        return alignment_ & end ? length : alignment_ & centre ? length / 2 : 0;
    };
    return {offset(spare.width(), Qt::AlignRight, Qt::AlignHCenter),
            offset(spare.height(), Qt::AlignBottom, Qt::AlignVCenter)};
}

std::optional<QPoint> TVisText::GetCharPos(int index) const {
    return index > 0 ? std::nullopt : std::optional(GetAbsolutePos() + ContentOffset());
}

int TVisText::GetBaseline() const { return ContentOffset().y() + QFontMetrics(style_->font).ascent(); }

void TVisText::AddSelection(int first, int last, SelectionKind kind) {
    selections_.push_back({first, last, kind});
    Invalidate();
}

void TVisText::RemoveSelections(SelectionKind kind) {
    if (std::erase_if(selections_,
                      [&](const Range& range) { return kind == SelectionKind::None || range.kind == kind; }))
        Invalidate();
}

TVisText::SelectionKind TVisText::KindAt(int index) const {
    SelectionKind kind = SelectionKind::None;
    for (const Range& range : selections_)
        if (index >= range.first && index <= range.last &&
            (kind == SelectionKind::None || range.kind == SelectionKind::Selected))
            kind = range.kind;
    return kind;
}

void TVisText::Paint(QPainter& painter, const QRect& area) const {
    if (text_.isEmpty()) return;
    QFont font = style_->font;
    font.setUnderline(false);
    painter.setFont(font);
    const QFontMetrics metrics(font);
    const QPalette& palette = GetControl()->palette();
    const QPoint origin(ContentOffset().x(), GetBaseline());
    const int length = static_cast<int>(text_.size());

    // Each run shows its slice of the whole text, so that a selection does not change the shaping.
    for (int start = 0, end = 0; start < length; start = end) {
        const SelectionKind kind = KindAt(start);
        while (end < length && KindAt(end) == kind) ++end;
        QRect run = OwnRect();
        if (start > 0) run.setLeft(origin.x() + metrics.horizontalAdvance(text_, start));
        if (end < length) run.setRight(origin.x() + metrics.horizontalAdvance(text_, end) - 1);
        if (run.isEmpty() || !run.intersects(area)) continue;

        const QColor background = kind == SelectionKind::None     ? style_->background
                                  : kind == SelectionKind::Marked ? QColor(Qt::darkGreen)
                                                                  : palette.color(QPalette::Highlight);
        const QColor colour =
            kind == SelectionKind::None ? style_->colour : palette.color(QPalette::HighlightedText);
        if (background.isValid()) painter.fillRect(run, background);
        if (!colour.isValid()) continue;
        painter.save();
        painter.setClipRect(run, Qt::IntersectClip);
        painter.setPen(colour);
        painter.drawText(origin, text_);
        painter.restore();
    }
    PaintUnderlines(painter, area);
}

void TVisText::PaintUnderlines(QPainter& painter, const QRect& area) const {
    const int row = GetBaseline() + 1;
    if (style_->font.underline() && style_->colour.isValid())
        painter.fillRect(area.left(), row, area.width(), 1, style_->colour);
    if (!style_->wavyUnderline.isValid()) return;
    constexpr int kWave[] = {-1, 0, 1, 0};
    for (int x = area.left(); x <= area.right(); ++x)
        painter.fillRect(x, row + kWave[x % 4], 1, 1, style_->wavyUnderline);
}

}
