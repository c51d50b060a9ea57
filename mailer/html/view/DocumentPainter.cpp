#include "html/view/DocumentPainter.h"

#include <QPaintEngine>
#include <QPainter>
#include <QTextLayout>

#include "html/controls/Drawing.h"
#include "html/layout/BoxStyles.h"
#include "html/view/FontManager.h"
#include "html/view/ImageManager.h"
#include "html/view/QtValues.h"

namespace mailer::html {
namespace {

constexpr Color kFoundColor = 0x008000;
constexpr Color kPlaceholderColor = 0xA0A0A0;
constexpr QRgb kLightTextOnPaper = 0x505050;
constexpr int kMarkerGap = 6;
constexpr int kMinContrast = 100; // In levels of grey.

class Painter {
public:
    Painter(QPainter& painter, const PaintJob& job) : painter_(painter), job_(job), area_(Local(job.area)) {}

    void Paint() {
        painter_.setClipRect(area_, Qt::IntersectClip);
        painter_.setRenderHint(QPainter::SmoothPixmapTransform);
        if (!job_.page) painter_.fillRect(area_, job_.pageColor);
        PaintBox(*job_.document.body);
        PaintFocusFrame();
    }

private:
    QRect Local(const Rect& rect) const {
        return {rect.x - job_.origin.x, rect.y - job_.origin.y, rect.width, rect.height};
    }
    bool IsInBand(const Rect& rect) const {
        return rect.y < job_.area.Bottom() && rect.Bottom() > job_.area.y;
    }
    bool Shows(const Rect& line) const { return IsInBand(line) && (!job_.page || job_.page->Shows(line)); }
    QColor TextColor(const TFormatObj& object) const {
        if (!job_.print.printsTextColors) return Qt::black;
        if (!job_.print.printsBackgrounds) {
            // Light text would vanish without its background.
            const QColor color = ToQColor(object.TextStyle().color);
            return qGray(color.rgb()) > 255 - kMinContrast ? QColor(kLightTextOnPaper) : color;
        }
        if (!object.IsBox() && object.As<TFormatInline>().isFlat &&
            object.TextStyle().background == kTransparent) {
            const Color behind = object.parent->GetBackgroundColor();
            const int backgroundGray =
                qGray((behind == kTransparent ? job_.pageColor : ToQColor(behind)).rgb());
            if (std::abs(qGray(ToQColor(object.TextStyle().color).rgb()) - backgroundGray) < kMinContrast) {
                return backgroundGray > 127 ? Qt::black : Qt::white;
            }
        }
        return ToQColor(object.TextStyle().color);
    }

    void PaintBox(const TFormatBox& box) {
        const QRect rect = Local(box.Bounds());
        PaintBackground(box, rect);
        PaintBorder(rect, box.style->borderWidth, box.style->borderColor);
        if (box.kind == FormatKind::ListItem) PaintMarker(box.As<TFormatPrefixedBox>());

        auto line = std::ranges::partition_point(
            box.lines, [&](const TFormatLine& above) { return above.Bounds().Bottom() <= job_.area.y; });
        for (; line != box.lines.end() && line->Bounds().y < job_.area.Bottom(); ++line) PaintLine(*line);
        // Floats come last, because the backgrounds of the blocks beside them reach under them.
        for (const bool floated : {false, true}) {
            for (const TFormatBox* inner : box.boxes) {
                if (IsInBand(inner->Bounds()) && inner->IsFloated() == floated) PaintBox(*inner);
            }
        }
        for (const TFormatLine& floatLine : box.floatLines) PaintLine(floatLine);
    }

    void PaintBackground(const TFormatBox& box, const QRect& rect) {
        if (!job_.print.printsBackgrounds) return;
        const Background& background = box.style->background;
        const bool coversWindow = box.kind == FormatKind::Body && !job_.page;
        const QRect visible = coversWindow ? area_ : rect & area_;
        if (background.color != kTransparent) painter_.fillRect(visible, ToQColor(background.color));
        TImageAbstract* picture =
            background.image.empty() ? nullptr : job_.images.FindPicture(background.image);
        if (!picture || visible.isEmpty()) return;

        const QSize tile = picture->Size();
        const auto offset = [](Length position, int spare) {
            const double pixels =
                position.unit == Unit::Percent ? spare * position.value / 100 : position.value;
            return static_cast<int>(std::clamp<double>(pixels, -kMaxHeight, kMaxHeight));
        };
        const QPoint start = rect.topLeft() + QPoint(offset(background.x, rect.width() - tile.width()),
                                                     offset(background.y, rect.height() - tile.height()));
        using enum BackgroundRepeat;
        // A repeated single pixel is a colour, and fills the box in both directions.
        const BackgroundRepeat repeat =
            tile == QSize(1, 1) && background.repeat != NoRepeat ? Repeat : background.repeat;
        QRect covered(start, tile);
        if (repeat == Repeat || repeat == RepeatX)
            covered.setRect(visible.x(), covered.y(), visible.width(), covered.height());
        if (repeat == Repeat || repeat == RepeatY)
            covered.setRect(covered.x(), visible.y(), covered.width(), visible.height());
        covered &= visible;
        if (covered.isEmpty()) return;
        const auto phase = [](int distance, int period) { return (distance % period + period) % period; };
        picture->DrawTiledImage(painter_, covered, tile,
                                QPoint(phase(covered.x() - start.x(), tile.width()),
                                       phase(covered.y() - start.y(), tile.height())));
    }

    void PaintBorder(const QRect& rect, const Sides<int>& width, const Sides<Color>& color) {
        if (width == Sides<int>{}) return;
        // Qt cannot fill polygons with huge coordinates, so sides far outside the area are moved closer.
        const QMargins widths(width.left, width.top, width.right, width.bottom);
        const QRectF outer = rect & (area_ + widths + QMargins(1, 1, 1, 1));
        if (outer.isEmpty()) return;
        const QRectF inner = outer - widths;
        const auto side = [&](int thickness, Color sideColor, const QPolygonF& corners) {
            if (thickness <= 0 || sideColor == kTransparent) return;
            painter_.setBrush(job_.print.printsBorderColors ? ToQColor(sideColor) : QColor(Qt::black));
            painter_.drawConvexPolygon(corners);
        };
        painter_.setPen(Qt::NoPen);
        side(width.top, color.top, {outer.topLeft(), outer.topRight(), inner.topRight(), inner.topLeft()});
        side(width.left, color.left,
             {outer.topLeft(), inner.topLeft(), inner.bottomLeft(), outer.bottomLeft()});
        side(width.bottom, color.bottom,
             {outer.bottomLeft(), inner.bottomLeft(), inner.bottomRight(), outer.bottomRight()});
        side(width.right, color.right,
             {outer.bottomRight(), inner.bottomRight(), inner.topRight(), outer.topRight()});
    }

    void PaintMarker(const TFormatPrefixedBox& item) {
        if (!Shows(item.MarkedLine())) return;
        const TFormatLine* first = item.FindFirstLine();
        const QRect box = Local(item.Bounds());
        const int x = item.style->isRightToLeft
                          ? box.right() + 1 + item.style->margin.right + kMarkerGap
                          : box.x() - item.style->margin.left - item.prefixWidth - kMarkerGap;
        const int baseline = first ? Local(first->Bounds()).y() + first->ascent : box.y() + item.font->ascent;
        const QColor color = TextColor(item);
        const ListStyleType type = item.parent->style->listStyle;
        if (!IsBullet(type))
            return DrawText(*item.font, QPointF(x, baseline), item.prefix, color, item.style->isRightToLeft);

        const int middle = baseline - item.font->ascent + item.font->height / 2;
        const QRectF shape(x, middle - item.prefixWidth / 2, item.prefixWidth, item.prefixWidth);
        if (type == ListStyleType::Square) return painter_.fillRect(shape, color);
        painter_.save();
        painter_.setRenderHint(QPainter::Antialiasing);
        painter_.setPen(color);
        painter_.setBrush(type == ListStyleType::Disc ? QBrush(color) : QBrush());
        painter_.drawEllipse(shape.adjusted(0.5, 0.5, -0.5, -0.5));
        painter_.restore();
    }

    void PaintLine(const TFormatLine& line) {
        if (line.rect.height == 0 || !Shows(line.Bounds())) return;
        const QRect rect = Local(line.Bounds());
        if (line.box->kind == FormatKind::Quote) {
            const auto& quote = line.box->As<TFormatPrefixedBox>();
            const int x = Local(quote.Bounds()).x() + quote.style->borderWidth.left;
            DrawText(*quote.font, QPointF(x, rect.y() + line.ascent), quote.prefix, TextColor(quote));
        }
        for (const TDtdVObj& run : line.Runs()) {
            const QRect bounds = Local(line.RunBounds(run));
            if (bounds.left() > area_.right() + bounds.height() ||
                bounds.right() < area_.left() - bounds.height())
                continue;
            if (run.item->kind == FormatKind::Text) PaintText(run, rect);
            if (run.item->kind == FormatKind::Image) PaintImage(run.item->As<TFormatIMG>(), bounds);
            if (run.item->kind == FormatKind::Input) PaintControl(*run.item, bounds);
        }
    }

    void PaintText(const TDtdVObj& run, const QRect& line) {
        const TDtdFont& font = *run.item->font;
        const std::u16string_view text = job_.document.TextOf(run.range);
        // A space that hangs over the end of the line gets no background and no underline.
        const double start = line.x() + run.x;
        QRectF rect(start, line.y() + run.top, std::min(run.width, line.width() - run.x), font.height);
        rect.setLeft(std::max<double>(start, line.x()));
        const auto draw = [&](const QColor& color) {
            std::u16string_view shown = text;
            double x = start;
            if (run.isRightToLeft) {
                shown = shown.substr(0, shown.find_last_not_of(u' ') + 1);
                x += run.width - font.Width(shown);
                shown.remove_prefix(std::min(shown.find_first_not_of(u' '), shown.size()));
            }
            DrawText(font, {x, rect.y() + font.ascent}, shown, color, run.isRightToLeft);
            DrawDecoration(*run.item, rect, color);
        };
        const Color background = run.item->TextStyle().background;
        if (background != kTransparent && job_.print.printsBackgrounds)
            painter_.fillRect(rect, ToQColor(background));
        draw(TextColor(*run.item));

        const auto mark = [&](TextRange range, const QColor& fill, const QColor& color) {
            range = range.Intersect(run.range);
            if (range.IsEmpty()) return;
            QRectF part(start, line.y(), run.width, line.height());
            if (range != run.range) {
                const float from = font.CaretX(text, range.start - run.range.start);
                const float to = font.CaretX(text, range.end - run.range.start);
                part.setRect(start + std::min(from, to), part.y(), std::abs(to - from), part.height());
            }
            painter_.save();
            painter_.setClipRect(part.toAlignedRect(), Qt::IntersectClip);
            painter_.fillRect(part.toAlignedRect(), fill);
            draw(color);
            painter_.restore();
        };
        auto found = std::ranges::partition_point(
            job_.found, [&](TextRange before) { return before.end <= run.range.start; });
        for (; found != job_.found.end() && found->start < run.range.end; ++found)
            mark(*found, ToQColor(kFoundColor), Qt::white);
        mark(job_.selection, job_.selectionColor, job_.selectedTextColor);
    }

    void DrawText(const TDtdFont& font, QPointF baseline, std::u16string_view text, const QColor& color,
                  bool isRightToLeft = false) {
        // Without the outer spaces, right-to-left text stays where it was measured.
        while (text.ends_with(u' ') || text.ends_with(kLineEndChar)) text.remove_suffix(1);
        for (; text.starts_with(u' '); text.remove_prefix(1)) baseline.rx() += font.spaceWidth;
        if (text.empty()) return;
        const auto& qtFont = static_cast<const TDtdFontWin&>(font);
        painter_.setFont(qtFont.FontFor(text, isRightToLeft));
        painter_.setPen(color);
        // Otherwise the text has only letters that run from left to right.
        if (isRightToLeft) painter_.setLayoutDirection(Qt::RightToLeft);
        if (painter_.paintEngine()->type() == QPaintEngine::Pdf) // also that of a printer
            qtFont.DrawInPdf(painter_, baseline, text);
        else
            painter_.drawText(baseline, BorrowQString(text));
        if (isRightToLeft) painter_.setLayoutDirection(Qt::LayoutDirectionAuto);
    }

    void DrawDecoration(const TFormatInline& item, const QRectF& rect, const QColor& color) {
        const int thickness = std::max(1, item.TextStyle().fontSize / 20);
        const int baseline = static_cast<int>(rect.y()) + item.font->ascent;
        const auto rule = [&](double y) {
            painter_.fillRect(QRectF(rect.x(), y, rect.width(), thickness), color);
        };
        switch (item.TextStyle().decoration) {
            case TextDecoration::UnderThrough:
                rule(baseline - item.font->ascent / 3);
                [[fallthrough]];
            case TextDecoration::Underline:
                return rule(baseline + thickness);
            case TextDecoration::Overline:
                return rule(rect.y());
            case TextDecoration::LineThrough:
                return rule(baseline - item.font->ascent / 3);
            case TextDecoration::ErrorLine:
                if (!job_.page)
                    WavyLine(painter_, qRound(rect.left()), qRound(rect.right()), baseline + 1, Qt::red);
                return;
            default:
                return;
        }
    }

    void PaintOwnBackground(const TFormatInline& item, const QRect& rect) {
        const Color color = item.element->boxStyle->background.color;
        if (color != kTransparent && job_.print.printsBackgrounds)
            painter_.fillRect(rect & area_, ToQColor(color));
    }

    // On the screen the widget paints itself. Check boxes and radio buttons let the background show.
    void PaintControl(const TFormatInline& input, const QRect& bounds) {
        PaintOwnBackground(input, bounds);
        if (job_.page) job_.printControl(input.control, painter_, bounds);
    }

    static QRect Inside(const QRect& rect, const Sides<int>& sides) {
        return rect - QMargins(sides.left, sides.top, sides.right, sides.bottom);
    }

    void PaintImage(const TFormatIMG& image, const QRect& outer) {
        const Sides<int>& border = image.border;
        const QRect bounds = Inside(outer, image.margin), inner = Inside(bounds, border);
        PaintOwnBackground(image, inner);
        PaintBorder(bounds, border, image.element->boxStyle->borderColor);
        if (TImageAbstract* picture = image.isAvailable ? job_.images.FindPicture(image.source) : nullptr) {
            picture->Draw(painter_, inner);
        } else if (image.showsPlaceholder || image.isAvailable) {
            PaintPlaceholder(image, inner);
        }
        if (image.range.Overlaps(job_.selection)) {
            painter_.fillRect(bounds & area_, QBrush(job_.selectionColor, Qt::Dense4Pattern));
        }
    }

    void PaintPlaceholder(const TFormatIMG& image, const QRect& rect) {
        constexpr Color kGrey = kPlaceholderColor;
        constexpr int kSide = TFormatIMG::kPlaceholderSize;
        if (image.border == Sides<int>{}) PaintBorder(rect, {1, 1, 1, 1}, {kGrey, kGrey, kGrey, kGrey});
        painter_.save();
        painter_.setClipRect(rect & area_, Qt::IntersectClip);
        if (!image.alt.empty()) {
            PaintAlternative(image, rect.adjusted(kSide + 4, 1, 0, 0));
        }
        // A framed landscape with a sun.
        painter_.translate(rect.topLeft() + QPoint(2, 2));
        painter_.setRenderHint(QPainter::Antialiasing);
        painter_.setPen(ToQColor(kGrey));
        painter_.setBrush(Qt::NoBrush);
        painter_.drawRect(QRectF(1.5, 2.5, kSide - 3, kSide - 5));
        painter_.setBrush(ToQColor(kGrey));
        painter_.drawEllipse(QPointF(11, 6), 1, 1);
        painter_.drawPolygon(QPolygonF{{3, 12}, {6, 7}, {9, 11}, {10.5, 9.5}, {13, 12}});
        painter_.restore();
    }

    void PaintAlternative(const TFormatIMG& image, const QRect& free) {
        painter_.setFont(static_cast<const TDtdFontWin&>(*image.font).FontFor(image.alt));
        const QFontMetrics metrics = painter_.fontMetrics();
        QString text = BorrowQString(image.alt).simplified();
        if (free.height() < 2 * metrics.lineSpacing())
            text = metrics.elidedText(text, Qt::ElideRight, free.width());
        QTextLayout layout(text, painter_.font());
        layout.beginLayout();
        double top = free.y();
        for (QTextLine line; top <= free.bottom() && (line = layout.createLine()).isValid();) {
            line.setLineWidth(free.width() + 1);
            const QString part = text.mid(line.textStart(), line.textLength());
            DrawText(*image.font, {free.x() + line.naturalTextRect().x(), top + line.ascent()},
                     part.toStdU16String(), TextColor(image), part.isRightToLeft());
            top += line.height();
        }
        layout.endLayout();
    }

    void PaintFocusFrame() {
        // Black dots on a white line show on every background.
        painter_.setBrush(Qt::NoBrush);
        for (const Rect& rect : job_.focusFrame) {
            if (!IsInBand(rect)) continue;
            for (const QPen& pen : {QPen(Qt::white, 0), QPen(Qt::black, 0, Qt::DotLine)}) {
                painter_.setPen(pen);
                painter_.drawRect(Local(rect).adjusted(-2, -1, 1, 0));
            }
        }
    }

    QPainter& painter_;
    const PaintJob& job_;
    QRect area_;
};

}

void PaintDocument(QPainter& painter, const PaintJob& job) {
    painter.save();
    Painter(painter, job).Paint();
    painter.restore();
}

}
