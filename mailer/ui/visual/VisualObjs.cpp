/*
 * Keeps, paints and hit-tests a tree of drawn objects. A box owns its children and places them
 * relative to its own top left corner, so painting translates the painter at each level and hit
 * testing subtracts the same offsets. Changes flow the other way: a setter calls Invalidate, which
 * finds the visible rectangle through the parents and asks the control to repaint it. An object
 * gets its parent, control and default style in Adopt, and needs them before its style is used.
 */
#include "ui/visual/VisualObjs.h"

#include <QPainter>
#include <algorithm>

#include "ui/visual/VisualControl.h"

namespace mailer::visual {
namespace {

void Fill(QPainter& painter, const QRect& rect, const QColor& colour) {
    if (colour.isValid() && !rect.isEmpty()) painter.fillRect(rect, colour);
}

void FillPolygon(QPainter& painter, const QPolygonF& polygon, const QColor& colour) {
    if (!colour.isValid()) return;
    painter.setPen(Qt::NoPen);
    painter.setBrush(colour);
    painter.drawPolygon(polygon);
}

// The outermost corner pixels are left out, and those inside them are half covered.
void PaintFrame(QPainter& painter, QSize size, const SideColours& colours) {
    // With a size of 10 by 6, right is 9 and bottom is 5. The top side covers x 1 to 8, the left
    // side y 1 to 4, and the soft pixels lie at x 1 and 8, y 1 and 4.
    const int right = size.width() - 1, bottom = size.height() - 1;
    Fill(painter, {1, 0, right - 1, 1}, colours.top);
    Fill(painter, {1, bottom, right - 1, 1}, colours.bottom);
    Fill(painter, {0, 1, 1, bottom - 1}, colours.left);
    Fill(painter, {right, 1, 1, bottom - 1}, colours.right);
    if (!colours.left.isValid()) return;
    QColor soft = colours.left;
    soft.setAlpha(soft.alpha() / 2);
    for (const int x : {1, right - 1})
        for (const int y : {1, bottom - 1}) painter.fillRect(x, y, 1, 1, soft);
}

}

TVisualObj::~TVisualObj() {
    // The control may still hold this object as hovered or pressed. An object that was never
    // adopted has no control.
    if (control_) control_->Forget(*this);
}

void TVisualObj::SetBounds(const QRect& bounds) {
    if (bounds == bounds_) return;
    // Both the old and the new rectangle need a repaint, or the object would leave its old image
    // behind.
    Invalidate();
    bounds_ = bounds;
    Invalidate();
}

QPoint TVisualObj::GetAbsolutePos() const {
    // The root counts as the origin. A child at (5, 6) in a box at (10, 20) of the root is at (15,
    // 26).
    return parent_ ? parent_->GetAbsolutePos() + bounds_.topLeft() : QPoint();
}

QRect TVisualObj::GetVisibleRect() const {
    if (bounds_.isEmpty()) return {};
    const QRect whole(GetAbsolutePos(), bounds_.size());
    // Each ancestor cuts the rectangle down to its own bounds, so hidden parts cause no repaint.
    // Border widths are not subtracted.
    return parent_ ? whole & parent_->GetVisibleRect() : whole;
}

void TVisualObj::Invalidate() const {
    if (control_) control_->update(GetVisibleRect());
}

TVisualObj& TVisualBox::Adopt(std::unique_ptr<TVisualObj> child) {
    TVisualObj& object = *children_.emplace_back(std::move(child));
    object.parent_ = this;
    object.control_ = GetControl();
    // Placed reads defaults from the control, so both pointers must be set by now. It cannot be
    // done in the constructor, where the control is not yet known.
    object.Placed();
    object.Invalidate();
    return object;
}

void TVisualBox::Placed() { style_ = AcquireStyle(GetControl()->DefaultBoxStyle()); }

void TVisualBox::Clear() {
    children_.clear();
    // Destroying a child does not repaint its area, so the box does it for them all.
    Invalidate();
}

void TVisualBox::SetStyle(const TBoxStyleInfo& style) {
    style_ = AcquireStyle(style);
    Invalidate();
}

TVisualObj& TVisualBox::ObjectAt(QPoint& point, bool taggedOnly) {
    TVisualObj* best = nullptr;
    for (const auto& child : children_) {
        // Untagged boxes stay in the search because tagged objects may lie inside them.
        if (taggedOnly && child->tag_ == 0 && !dynamic_cast<TVisualBox*>(child.get())) continue;
        // Starting from -1 leaves out negative layers, and the strict comparison keeps the first
        // child of a layer. There is no upper limit here, so an object above kTopLayer can be hit
        // although it is not painted.
        if (child->layer_ > (best ? best->layer_ : -1) && !child->bounds_.isEmpty() &&
            child->bounds_.contains(point))
            best = child.get();
    }
    if (!best) return *this;
    point -= best->bounds_.topLeft();
    auto* box = dynamic_cast<TVisualBox*>(best);
    // The search does not return to siblings: if nothing inside the winning box matches, the
    // result is that box, even an untagged one.
    return box ? box->ObjectAt(point, taggedOnly) : *best;
}

void TVisualBox::PaintBorder(QPainter& painter) const {
    const SideColours& colours = style_->borderColours;
    if (style_->borderKind == BorderKind::Lines)
        PaintFrame(painter, Bounds().size(), SideColours::All(colours.left));
    if (style_->borderKind != BorderKind::Bevel) return;

    const QMargins& widths = style_->borderWidths;
    // QRectF is used because its right and bottom are the true edges, while those of QRect lie one
    // pixel short. Neighbouring sides share the diagonal from outer to inner corner: in a 10 by 10
    // box with widths of 2, the top side runs (0, 0), (10, 0), (8, 2), (2, 2).
    const QRectF outer = OwnRect(), inner = outer - widths;
    const auto side = [&](int width, const QColor& colour, const QList<QPointF>& corners) {
        if (width > 0) FillPolygon(painter, corners, colour);
    };
    side(widths.top(), colours.top, {outer.topLeft(), outer.topRight(), inner.topRight(), inner.topLeft()});
    side(widths.left(), colours.left,
         {outer.topLeft(), inner.topLeft(), inner.bottomLeft(), outer.bottomLeft()});
    side(widths.bottom(), colours.bottom,
         {outer.bottomLeft(), inner.bottomLeft(), inner.bottomRight(), outer.bottomRight()});
    side(widths.right(), colours.right,
         {outer.bottomRight(), inner.bottomRight(), inner.topRight(), outer.topRight()});
}

void TVisualBox::Paint(QPainter& painter, const QRect& area) const {
    const QRect content = OwnRect() - style_->borderWidths;
    // Borders wider than the box give a negative size, which QRect's intersection would normalise
    // into a real area. The empty rectangle paints neither background nor children.
    const QRect inner = content.isEmpty() ? QRect() : content & area;
    Fill(painter, inner, style_->background);
    PaintBorder(painter);

    std::vector<const TVisualObj*> shown;
    for (const auto& child : children_)
        if (child->layer_ >= 0 && child->layer_ <= kTopLayer && !child->bounds_.isEmpty() &&
            child->bounds_.intersects(inner))
            shown.push_back(child.get());
    // The stable sort keeps the order of adding within a layer, so the child added last is drawn
    // on top.
    std::ranges::stable_sort(shown, {}, &TVisualObj::layer_);
    for (const TVisualObj* child : shown) {
        // The visible part moves into the child's coordinates: a 30 by 30 child at (20, 10) in a
        // 40 by 40 area gets (0, 0) with size 20 by 30.
        const QRect part = (child->bounds_ & inner).translated(-child->bounds_.topLeft());
        painter.save();
        painter.translate(child->bounds_.topLeft());
        // The clip is set after the translation because it is in the child's coordinates.
        // Intersecting keeps the child within the clips of its ancestors.
        painter.setClipRect(part, Qt::IntersectClip);
        child->Paint(painter, part);
        painter.restore();
    }
}

void TVisBoxColor::SetColour(const QColor& colour) {
    colour_ = colour;
    Invalidate();
}

void TVisBoxColor::Paint(QPainter& painter, const QRect& area) const { Fill(painter, area, colour_); }

void TVisBorderBox::Placed() { style_ = AcquireStyle(GetControl()->DefaultBorderStyle()); }

void TVisBorderBox::SetStyle(const TBorderStyleInfo& style) {
    style_ = AcquireStyle(style);
    Invalidate();
}

void TVisBorderBox::Paint(QPainter& painter, const QRect&) const {
    PaintFrame(painter, Bounds().size(), style_->colours);
}

void TVisClickObj::Placed() {
    const QPalette& palette = GetControl()->palette();
    const QColor accent = palette.color(QPalette::Active, QPalette::Highlight);
    // The colours are read only here, so after a palette change the object keeps the old ones
    // until it is created anew.
    colours_ = {.normal = palette.color(QPalette::Text), .hover = accent, .pressed = accent.darker()};
}

void TVisClickObj::SetShape(const QPolygonF& shape) {
    shape_ = shape;
    Invalidate();
}

void TVisClickObj::SetState(State state) {
    if (std::exchange(state_, state) != state) Invalidate();
}

void TVisClickObj::Paint(QPainter& painter, const QRect&) const {
    // The hint does not leak to other objects, since the parent box restores the painter after
    // each child.
    painter.setRenderHint(QPainter::Antialiasing);
    FillPolygon(painter, shape_,
                state_ == State::Hover     ? colours_.hover
                : state_ == State::Pressed ? colours_.pressed
                                           : colours_.normal);
}

}
