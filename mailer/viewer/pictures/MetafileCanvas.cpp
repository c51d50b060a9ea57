#include "viewer/pictures/MetafileCanvas.h"

#include <QBuffer>
#include <QFontMetricsF>
#include <QImageReader>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>

#include "viewer/metafile/Metafile.h"

namespace mailer::viewer {
namespace {

using metafile::Blend;

QPointF PointOf(metafile::Point point) { return {point.x, point.y}; }
QColor ColorOf(metafile::Color color) { return QColor::fromRgb(color); }

QPainterPath PathOf(const metafile::Path& path) {
    QPainterPath result;
    for (const metafile::PathStep& step : path) {
        switch (step.kind) {
            case metafile::PathStep::Kind::Move:
                result.moveTo(PointOf(step.to));
                break;
            case metafile::PathStep::Kind::Line:
                result.lineTo(PointOf(step.to));
                break;
            case metafile::PathStep::Kind::Curve:
                result.cubicTo(PointOf(step.control1), PointOf(step.control2), PointOf(step.to));
                break;
            case metafile::PathStep::Kind::Close:
                result.closeSubpath();
                break;
        }
    }
    return result;
}

QPen PenOf(const metafile::Pen& pen) {
    // In the order of the enums.
    constexpr Qt::PenStyle kStyles[] = {Qt::NoPen,   Qt::SolidLine,   Qt::DashLine,
                                        Qt::DotLine, Qt::DashDotLine, Qt::DashDotDotLine};
    constexpr Qt::PenCapStyle kCaps[] = {Qt::RoundCap, Qt::SquareCap, Qt::FlatCap};
    constexpr Qt::PenJoinStyle kJoins[] = {Qt::RoundJoin, Qt::BevelJoin, Qt::MiterJoin};
    return {ColorOf(pen.color), pen.width, kStyles[static_cast<int>(pen.style)],
            kCaps[static_cast<int>(pen.cap)], kJoins[static_cast<int>(pen.join)]};
}

QImage ReadBmp(const std::string& bmp) {
    QBuffer buffer;
    buffer.setData(bmp.data(), static_cast<qsizetype>(bmp.size()));
    return QImageReader(&buffer, "bmp").read();
}

QPainter::CompositionMode ModeOf(Blend blend) {
    switch (blend) {
        case Blend::And:
            return QPainter::RasterOp_SourceAndDestination;
        case Blend::Or:
            return QPainter::RasterOp_SourceOrDestination;
        case Blend::Xor:
            return QPainter::RasterOp_SourceXorDestination;
        case Blend::Copy:
        case Blend::Alpha:
            break;
    }
    return QPainter::CompositionMode_SourceOver;
}

class PainterCanvas final : public metafile::Canvas {
public:
    explicit PainterCanvas(QImage& image) : painter_(&image), frame_(image.rect()) {
        painter_.setClipRect(frame_);
    }

    void Draw(const metafile::Path& path, const metafile::Pen& pen, const metafile::Brush& brush,
              bool fillsWinding, Blend blend) override {
        SetBlend(blend);
        QPainterPath shape = PathOf(path);
        shape.setFillRule(fillsWinding ? Qt::WindingFill : Qt::OddEvenFill);
        if (brush.background && brush.style > metafile::Brush::Style::Solid)
            painter_.fillPath(shape, ColorOf(*brush.background));
        painter_.setPen(PenOf(pen));
        painter_.setBrush(BrushOf(brush));
        painter_.drawPath(shape);
    }

    void Draw(const metafile::Text& text) override {
        SetBlend(Blend::Copy);
        QFont font(QString::fromStdString(text.font.family));
        font.setPixelSize(std::max(1, qRound(text.font.height)));
        if (text.font.isCell) {
            const QFontMetricsF metrics(font);
            font.setPixelSize(std::max(1, qRound(text.font.height * text.font.height / metrics.height())));
        }
        font.setBold(text.font.isBold);
        font.setItalic(text.font.isItalic);
        font.setUnderline(text.font.isUnderlined);
        font.setStrikeOut(text.font.isStruckOut);
        const QFontMetricsF metrics(font);
        const QString shown = QString::fromStdString(text.text);
        const double natural = metrics.horizontalAdvance(shown),
                     width = text.width > 0 ? text.width : natural;
        if (natural <= 0) return;

        using Horizontal = metafile::Text::Horizontal;
        using Vertical = metafile::Text::Vertical;
        const double left = text.horizontal == Horizontal::Centre  ? -width / 2
                            : text.horizontal == Horizontal::Right ? -width
                                                                   : 0;
        const double baseline = text.vertical == Vertical::Top      ? metrics.ascent()
                                : text.vertical == Vertical::Bottom ? -metrics.descent()
                                                                    : 0;
        painter_.save();
        painter_.translate(PointOf(text.at));
        painter_.rotate(-text.font.angle);
        painter_.translate(left, baseline);
        if (text.background)
            painter_.fillRect(QRectF(0, -metrics.ascent(), width, metrics.height()),
                              ColorOf(*text.background));
        painter_.scale(std::clamp(width / natural, 0.2, 5.0), 1);
        painter_.setFont(font);
        painter_.setPen(ColorOf(text.color));
        painter_.drawText(QPointF(0, 0), shown);
        painter_.restore();
    }

    void Draw(const std::string& bmp, const metafile::Rect& source, const metafile::Rect& target, Blend blend,
              double opacity) override {
        QImage picture = ReadBmp(bmp);
        const QRectF part = QRectF(QPointF(source.left, source.top), QPointF(source.right, source.bottom))
                                .normalized()
                                .intersected(QRectF(picture.rect()));
        if (part.isEmpty()) return;
        if (blend == Blend::Alpha && picture.format() == QImage::Format_RGB32)
            picture.reinterpretAsFormat(QImage::Format_ARGB32_Premultiplied);
        SetBlend(blend);
        painter_.setOpacity(opacity);
        painter_.save();
        painter_.translate(target.left, target.top);
        painter_.scale(target.right < target.left ? -1 : 1, target.bottom < target.top ? -1 : 1);
        painter_.drawImage(
            QRectF(0, 0, std::abs(target.right - target.left), std::abs(target.bottom - target.top)), picture,
            part);
        painter_.restore();
        painter_.setOpacity(1);
    }

    void SetClip(const metafile::Path& path, Clip mode) override {
        QPainterPath shape;
        // Together with the whole frame, the path leaves out what is inside it.
        if (mode == Clip::Exclude) shape.addRect(frame_);
        shape.addPath(PathOf(path));
        painter_.setClipPath(shape, mode == Clip::Replace ? Qt::ReplaceClip : Qt::IntersectClip);
    }

    void Save() override { painter_.save(); }
    void Restore() override { painter_.restore(); }

private:
    // The other operations work on whole pixels.
    void SetBlend(Blend blend) {
        const bool isSmooth = blend == Blend::Copy || blend == Blend::Alpha;
        painter_.setRenderHint(QPainter::Antialiasing, isSmooth);
        painter_.setRenderHint(QPainter::SmoothPixmapTransform, isSmooth);
        painter_.setCompositionMode(ModeOf(blend));
    }

    static QBrush BrushOf(const metafile::Brush& brush) {
        // In the order of Brush::Style.
        constexpr Qt::BrushStyle kStyles[] = {Qt::NoBrush,      Qt::SolidPattern,    Qt::HorPattern,
                                              Qt::VerPattern,   Qt::FDiagPattern,    Qt::BDiagPattern,
                                              Qt::CrossPattern, Qt::DiagCrossPattern};
        if (brush.style == metafile::Brush::Style::Picture) return QBrush(ReadBmp(*brush.picture));
        return {ColorOf(brush.color), kStyles[static_cast<int>(brush.style)]};
    }

    QPainter painter_;
    const QRect frame_;
};

}

std::optional<QImage> PaintMetafile(std::string_view bytes) {
    const std::optional<metafile::Size> size = metafile::GetSize(bytes);
    if (!size) return std::nullopt;
    QImage image(size->width, size->height, QImage::Format_RGB32);
    image.fill(Qt::white);
    PainterCanvas canvas(image);
    return metafile::Draw(bytes, *size, canvas) ? std::optional(image) : std::nullopt;
}

}
