/*
 * Connects Qt's widget events to a tree of visual objects. Painting starts at the root, while
 * mouse events look up the object under the pointer or the pressed one, update its click state and
 * pass it to DoObjectMouse with a point in its own coordinates. Handlers may destroy objects, so
 * hover_ and pressed_ are cleared through Forget when their object dies.
 */
#include "ui/visual/VisualControl.h"

#include <QMouseEvent>
#include <QPainter>

namespace mailer::visual {
namespace {

// The limit is exclusive and applies to each axis: after a press at (10, 10), a release at (12, 8)
// is a click and one at (13, 10) is not.
constexpr int kClickDistance = 3;

void SetClickState(TVisualObj* object, TVisClickObj::State state) {
    if (auto* clickable = dynamic_cast<TVisClickObj*>(object)) clickable->SetState(state);
}

}

TVisualControl::TVisualControl(QWidget* parent) : QWidget(parent), root_(std::make_unique<TVisualBox>()) {
    // Placed asks the control for its default style, so control_ must be set before it.
    root_->control_ = this;
    root_->Placed();
    root_->SetSize(size());
    setMouseTracking(true);
    setFocusPolicy(Qt::StrongFocus);
}

// Members die in reverse order, so root_ goes first, while hover_ and pressed_ still exist for
// Forget to clear.
TVisualControl::~TVisualControl() = default;

TBoxStyleInfo TVisualControl::DefaultBoxStyle() const {
    return {.background = palette().color(QPalette::Base)};
}

TTextStyleInfo TVisualControl::DefaultTextStyle() const {
    return {.colour = palette().color(QPalette::Text), .font = font()};
}

TBorderStyleInfo TVisualControl::DefaultBorderStyle() const {
    return {SideColours::All(palette().color(QPalette::Active, QPalette::Highlight))};
}

void TVisualControl::Forget(const TVisualObj& object) {
    if (hover_ == &object) hover_ = nullptr;
    if (pressed_ == &object) pressed_ = nullptr;
}

void TVisualControl::SetHover(TVisualObj* object) {
    // Moves within one object end here, so a pressed object keeps its Pressed state.
    if (object == hover_) return;
    SetClickState(std::exchange(hover_, object), TVisClickObj::State::Normal);
    SetClickState(hover_, TVisClickObj::State::Hover);
}

void TVisualControl::paintEvent(QPaintEvent* event) {
    QPainter painter(this);
    painter.setClipRect(event->rect());
    root_->Paint(painter, event->rect());
}

void TVisualControl::resizeEvent(QResizeEvent*) {
    root_->SetSize(size());
    LayOutObjects();
}

void TVisualControl::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    const QEvent::Type type = event->type();
    // The root took its style in Placed, which does not run again when the palette changes.
    if (type == QEvent::PaletteChange) root_->SetStyle(DefaultBoxStyle());
    if (type == QEvent::PaletteChange || type == QEvent::FontChange || type == QEvent::LocaleChange)
        LayOutObjects();
}

void TVisualControl::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return QWidget::mousePressEvent(event);
    QPoint point = pressPoint_ = event->position().toPoint();
    // ObjectAt rewrites the point: a press at (45, 12) on an object at (40, 10) becomes (5, 2),
    // while pressPoint_ keeps widget coordinates.
    pressed_ = &root_->ObjectAt(point, true);
    SetClickState(pressed_, TVisClickObj::State::Pressed);
    DoObjectMouse(*pressed_, point, MouseKind::Down);
}

void TVisualControl::mouseMoveEvent(QMouseEvent* event) {
    QPoint point = event->position().toPoint();
    TVisualObj& object = root_->ObjectAt(point, true);
    SetHover(&object);
    DoObjectMouse(object, point, MouseKind::Move);
}

void TVisualControl::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return QWidget::mouseReleaseEvent(event);
    if (!pressed_) return;
    const QPoint point = event->position().toPoint(), moved = point - pressPoint_;
    // This is worked out before the Up handler runs, because the object may be gone afterwards. It
    // can lie outside the object.
    const QPoint inObject = point - pressed_->GetAbsolutePos();
    SetClickState(pressed_, TVisClickObj::State::Normal);
    DoObjectMouse(*pressed_, inObject, MouseKind::Up);
    // The handler may have destroyed the object.
    if (TVisualObj* clicked = std::exchange(pressed_, nullptr);
        clicked && std::abs(moved.x()) < kClickDistance && std::abs(moved.y()) < kClickDistance)
        DoObjectMouse(*clicked, inObject, MouseKind::Click);
}

void TVisualControl::leaveEvent(QEvent*) { SetHover(nullptr); }

}
