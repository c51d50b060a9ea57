/*
 * Draws one line of text inside its object's rectangle, using a shared constant style. The setters
 * store a value and invalidate; a later Paint measures the text again, places it by its alignment
 * and draws background, glyphs and underlines in that order. The style is null until Placed has
 * run, so styling and measuring need an object that is already in a tree.
 */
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

// Turns the spare room into an offset: a 40 by 14 text in a 100 by 20 object gets x 60 if
// right-aligned and y 3 if centred vertically. Text wider than the object gives a negative x
// there, which cuts off its start.
QPoint TVisText::ContentOffset() const {
    const QSize spare = Bounds().size() - GetTextExtent();
    const auto offset = [&](int length, Qt::Alignment end, Qt::Alignment centre) {
        return alignment_ & end ? length : alignment_ & centre ? length / 2 : 0;
    };
    return {offset(spare.width(), Qt::AlignRight, Qt::AlignHCenter),
            offset(spare.height(), Qt::AlignBottom, Qt::AlignVCenter)};
}

int TVisText::GetBaseline() const { return ContentOffset().y() + QFontMetrics(style_->font).ascent(); }

void TVisText::Paint(QPainter& painter, const QRect& area) const {
    if (text_.isEmpty()) return;
    QFont font = style_->font;
    // PaintUnderlines draws the underline itself, across the object, so the font must not add its
    // own.
    font.setUnderline(false);
    painter.setFont(font);
    if (style_->background.isValid()) painter.fillRect(OwnRect(), style_->background);
    if (style_->colour.isValid()) {
        painter.setPen(style_->colour);
        painter.drawText(QPoint(ContentOffset().x(), GetBaseline()), text_);
    }
    PaintUnderlines(painter, area);
}

void TVisText::PaintUnderlines(QPainter& painter, const QRect& area) const {
    const int row = GetBaseline() + 1;
    if (style_->font.underline() && style_->colour.isValid())
        painter.fillRect(area.left(), row, area.width(), 1, style_->colour);
    if (!style_->wavyUnderline.isValid()) return;
    constexpr int kWave[] = {-1, 0, 1, 0};
    // The wave depends on x itself, so a partial repaint joins up with the pixels already on
    // screen.
    for (int x = area.left(); x <= area.right(); ++x)
        painter.fillRect(x, row + kWave[x % 4], 1, 1, style_->wavyUnderline);
}

}
