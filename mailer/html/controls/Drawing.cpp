/*
 * Paints the wavy error line and, for printouts, pictures of form controls. DrawPrintedControl
 * moves and scales the painter so that one unit is one screen pixel of the control, then calls
 * DrawCheckBox, DrawRadioButton or DrawField, which work in those units. The helpers leave their
 * pen, brush and font set, and the save and restore around them undo this.
 */
#include "html/controls/Drawing.h"

#include <QPainter>
#include <QPolygonF>

namespace mailer::html {

namespace {

using Kind = PrintedControl::Kind;

// These have no alpha bits. QColor ignores the alpha of a QRgb and makes them opaque.
constexpr QRgb kWhite = 0xFFFFFF, kLight = 0xF1EFE2, kMid = 0xACA899, kDark = 0x716F64,
               kButtonFace = 0xECE9D8;

struct BevelColors {
    QRgb outerTopLeft, innerTopLeft, outerBottomRight, innerBottomRight;
};
constexpr BevelColors kSunken{kMid, kDark, kWhite, kLight};
constexpr BevelColors kRaised{kWhite, kLight, kDark, kMid};
constexpr qreal kBevelWidth = 2;

QRectF Inset(const QRectF& rect, qreal by) { return rect.adjusted(by, by, -by, -by); }

// The bottom and right edges are painted last, so their colour wins in the top right and bottom
// left corners.
void Frame(QPainter& painter, const QRectF& rect, QColor topLeft, QColor bottomRight) {
    painter.fillRect(QRectF(rect.left(), rect.top(), rect.width(), 1), topLeft);
    painter.fillRect(QRectF(rect.left(), rect.top(), 1, rect.height()), topLeft);
    painter.fillRect(QRectF(rect.left(), rect.bottom() - 1, rect.width(), 1), bottomRight);
    painter.fillRect(QRectF(rect.right() - 1, rect.top(), 1, rect.height()), bottomRight);
}

void Bevel(QPainter& painter, const QRectF& rect, QColor fill, const BevelColors& colors) {
    painter.fillRect(rect, fill);
    Frame(painter, rect, colors.outerTopLeft, colors.outerBottomRight);
    Frame(painter, Inset(rect, 1), colors.innerTopLeft, colors.innerBottomRight);
}

// The points are fractions of the rectangle.
void FillShape(QPainter& painter, const QRectF& rect, QPolygonF shape) {
    // The shape is the function's own copy, so it can be changed in place. In a square 20 wide
    // that starts at x = 5, the fraction .4 becomes 13.
    for (QPointF& point : shape)
        point = rect.topLeft() + QPointF(point.x() * rect.width(), point.y() * rect.height());
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::black);
    painter.drawPolygon(shape);
}

void DrawCheckBox(QPainter& painter, const QRectF& square, bool isChecked) {
    Bevel(painter, square, kWhite, kSunken);
    if (isChecked)
        FillShape(painter, square,
                  QPolygonF({{.23, .38}, {.42, .56}, {.77, .22}, {.77, .44}, {.42, .78}, {.23, .6}}));
}

void DrawRadioButton(QPainter& painter, const QRectF& square, bool isChecked) {
    // Qt measures arcs in sixteenths of a degree, counterclockwise from three o'clock. The half
    // from 45 to 225 degrees is therefore the upper left one.
    constexpr int kDegree = 16;
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::white);
    painter.drawEllipse(Inset(square, 1));
    const auto arc = [&](qreal inset, int start, QColor color) {
        painter.setPen(QPen(color, 1));
        painter.drawArc(Inset(square, inset), start * kDegree, 180 * kDegree);
    };
    arc(0.5, 45, kMid);
    arc(1.5, 45, kDark);
    arc(0.5, 225, kLight);
    arc(1.5, 225, kWhite);
    if (!isChecked) return;
    // A square of 13 gives a radius of 2.5, a dot 5 wide.
    const qreal radius = (square.width() + 2) / 6;
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::black);
    painter.drawEllipse(square.center(), radius, radius);
}

void DrawField(QPainter& painter, const QRectF& rect, const PrintedControl& control) {
    const bool isButton = control.kind == Kind::Button;
    Bevel(painter, rect, isButton ? kButtonFace : kWhite, isButton ? kRaised : kSunken);
    // Leaves the bevel and as much again for padding, 4 on each side.
    QRectF textArea = Inset(rect, 2 * kBevelWidth);
    if (control.kind == Kind::ComboBox) {
        QRectF button = Inset(rect, kBevelWidth);
        // Makes the button as wide as it is high. For a box of 80 by 30 it is 26 high and spans x
        // from 52 to 78, and the text ends at 52.
        button.setLeft(button.right() - button.height());
        Bevel(painter, button, kButtonFace, kRaised);
        FillShape(painter, button, QPolygonF({{.3, .4}, {.7, .4}, {.5, .62}}));
        textArea.setRight(button.left());
    }
    int flags = Qt::AlignTop;
    if (control.kind == Kind::Memo) {
        flags |= Qt::TextWordWrap;
    } else if (control.kind != Kind::ListBox) {
        flags = Qt::TextSingleLine | (isButton ? Qt::AlignCenter : Qt::AlignVCenter);
        // Gives the vertical padding back, because drawText clips to this area and a low control
        // would lose parts of its letters.
        textArea.adjust(0, -kBevelWidth, 0, kBevelWidth);
    }
    // A size in points would grow with the printer's resolution, on top of the scaling.
    QFont font = control.font;
    // Qt rejects a pixel size of zero or less.
    font.setPixelSize(std::max(1, QFontInfo(control.font).pixelSize()));
    painter.setFont(font);
    painter.setPen(Qt::black);
    painter.drawText(textArea, flags, control.text);
}

}

void WavyLine(QPainter& painter, int x1, int x2, int y, const QColor& color) {
    constexpr int kHeights[] = {-1, 0, 1, 0};
    QPolygon line;
    // The height depends on x itself, not on the distance from x1, so neighbouring pieces of line
    // join without a break. From x = 8 to 12 around y = 20, the points lie at 19, 20, 21, 20, 19.
    for (int x = x1; x <= x2; ++x) line << QPoint(x, y + kHeights[x & 3]);
    painter.save();
    painter.setPen(color);
    painter.drawPolyline(line);
    painter.restore();
}

void DrawPrintedControl(QPainter& painter, const QRectF& target, const PrintedControl& control) {
    // Also keeps the division below from meeting a width of zero.
    if (control.size.isEmpty() || target.width() <= 0) return;
    // The width alone sets the scale, so proportions are kept and the target's height has no
    // effect.
    const qreal scale = target.width() / control.size.width();
    painter.save();
    painter.translate(target.topLeft());
    painter.scale(scale, scale);
    const qreal side = std::min(control.size.width(), control.size.height());
    // The square sits at the left edge, centred vertically. A control of 13 by 20 gets a square of
    // 13 that starts at y = 3.5.
    const QRectF square(0, (control.size.height() - side) / 2, side, side);
    if (control.kind == Kind::CheckBox)
        DrawCheckBox(painter, square, control.isChecked);
    else if (control.kind == Kind::RadioButton)
        DrawRadioButton(painter, square, control.isChecked);
    else
        DrawField(painter, QRectF({}, control.size), control);
    painter.restore();
}

}
