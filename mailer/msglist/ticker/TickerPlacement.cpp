#include "msglist/ticker/TickerPlacement.h"

#include <QApplication>
#include <QMainWindow>
#include <QMenuBar>
#include <QMouseEvent>
#include <QScreen>
#include <QWidget>
#include <QWindow>
#include <algorithm>

#include "msglist/ticker/TickerFilter.h"
#include "store/config/Settings.h"
#include "ui/base/Desktop.h"

namespace mailer::msglist {
namespace {

constexpr int kGapMargin = 6; // beside a control
constexpr int kEdgeWidth = 10, kDragDistanceSquared = 16;
// "Normal Width" is stored as a percentage of the screen's width, up to this one.
constexpr int kMaxNormalPercent = 50;

// Whether the widget is a button, a field or a bar, of which the ticker could hide the greater part.
bool IsControl(const QWidget& widget) {
    for (const char* kind : {"QAbstractButton", "QComboBox", "QLineEdit", "QTabBar", "QStatusBar"})
        if (widget.inherits(kind)) return true;
    const QVariant isReadOnly = widget.property("readOnly");
    return isReadOnly.isValid() && !isReadOnly.toBool();
}

}

TickerPlacement::TickerPlacement(QWidget& window, Settings& settings, QWidget& mainWindow)
    : window_(window), settings_(settings), mainWindow_(mainWindow) {
    window.setMouseTracking(true);
    window.installEventFilter(this);
    layoutTimer_.setSingleShot(true);
    layoutTimer_.callOnTimeout(this, &TickerPlacement::AvoidControls);
    connect(qApp, &QGuiApplication::focusWindowChanged, this, &TickerPlacement::MakeWay);
    // The desktop's panel may appear later than the program.
    const auto watch = [this](const QScreen* primary) {
        if (primary)
            connect(primary, &QScreen::availableGeometryChanged, &layoutTimer_, qOverload<>(&QTimer::start),
                    Qt::UniqueConnection);
        layoutTimer_.start();
    };
    connect(qApp, &QGuiApplication::primaryScreenChanged, this, watch);
    watch(QGuiApplication::primaryScreen());
}

void TickerPlacement::SetPreview(bool on) {
    isPreview_ = on;
    AvoidControls();
    hasAppeared_ |= on;
    MakeWay(QGuiApplication::focusWindow());
}

// The ticker must not cover the buttons of the program's own dialogs and editors.
void TickerPlacement::MakeWay(const QWindow* active) {
    QWindow* own = window_.windowHandle();
    if (!own || (active && active->type() == Qt::Popup)) return;
    const bool isInWay = active && active != own && active != mainWindow_.windowHandle() &&
                         (!isPreview_ || own->frameGeometry().intersects(active->frameGeometry()));
    // Even a window that does not stay on top appears above the others.
    const bool coversIt = std::exchange(hasAppeared_, false) && isInWay;
    if (!(settings_.Get<"Ticker/TickerOptions">() & TickerOption::OnTop)) {
        if (coversIt) own->lower();
        isLowered_ |= coversIt;
        const bool returns = active == mainWindow_.windowHandle() && std::exchange(isLowered_, false);
        if (returns || (isPreview_ && !isInWay)) own->raise();
        return;
    }
    if (own->flags().testFlag(Qt::WindowStaysOnTopHint) != isInWay && !coversIt) return;
    own->setFlag(Qt::WindowStaysOnTopHint, !isInWay);
    if (!isInWay) return;
    // IceWM leaves the window on top until it has been told to put it at the bottom.
    for (const bool isAtBottom : {true, false}) own->setFlag(Qt::WindowStaysOnBottomHint, isAtBottom);
    own->lower();
}

void TickerPlacement::SetBoxSize(QSize box) {
    const int bottom = window_.screen()->availableGeometry().bottom();
    const bool isAtBottom = isPlaced_ && window_.geometry().bottom() == bottom;
    window_.setMinimumWidth(box.width() / 2);
    window_.setFixedHeight(box.height());
    if (!std::exchange(isPlaced_, true)) Restore(box);
    // A taller window must not leave the screen.
    const int lowest = window_.screen()->geometry().bottom() + 1 - box.height();
    if (window_.y() > lowest) window_.move(window_.x(), lowest);
    if (!isAtBottom) return;
    window_.move(window_.x(), bottom + 1 - box.height());
    if (!isOnFirstPlace_) Store();
}

void TickerPlacement::Restore(QSize box) {
    const QRect area = QGuiApplication::primaryScreen()->availableGeometry();
    const int storedWidth = settings_.Get<"Ticker/Width">();
    const int left = settings_.Get<"Ticker/Left">(), top = settings_.Get<"Ticker/Top">();
    const QSize size(
        storedWidth > 0 ? std::min(storedWidth, window_.screen()->virtualSize().width()) : box.width(),
        box.height());
    const bool isSet = left != setting_tables::kUnset && top != setting_tables::kUnset;
    if (isSet && QGuiApplication::screenAt(QRect({left, top}, size).center())) {
        const QRect desk = window_.screen()->virtualGeometry(); // It may have been larger.
        const int right = desk.right() + 1 - size.width();
        window_.setGeometry({{std::clamp(left, desk.left(), std::max(desk.left(), right)), top}, size});
        if (settings_.Get<"Ticker/Zoomed">())
            normalWidth_ =
                std::max(size.width() * settings_.Get<"Ticker/Normal Width">() / 100, box.width() / 2);
    } else {
        firstWidth_ = std::min(size.width(), area.width() / 2);
        // In the corner it hides no button of a dialog.
        window_.setGeometry(area.right() + 1 - firstWidth_, area.bottom() + 1 - box.height(), firstWidth_,
                            box.height());
        isOnFirstPlace_ = true;
        qApp->installEventFilter(this);
    }
}

// If the main window covers the corner, the toolbars are the place where nothing is read. Without space
// there, such as with a large font, the main window leaves a strip below its status bar to the ticker.
void TickerPlacement::AvoidControls() {
    if (!isOnFirstPlace_ || !window_.isVisible()) return;
    QRect place(0, 0, firstWidth_, window_.height());
    place.moveBottomRight(QGuiApplication::primaryScreen()->availableGeometry().bottomRight());
    // Under the preferences, the main window is not in use, but they may cover its toolbars.
    if (isPreview_ || !mainWindow_.isVisible() || mainWindow_.isMinimized() ||
        !place.intersects(mainWindow_.frameGeometry())) {
        mainWindow_.setContentsMargins({});
        return window_.setGeometry(place);
    }

    std::vector<QRect> controls;
    for (const QWidget* widget : mainWindow_.findChildren<QWidget*>()) {
        if (!widget->isVisible() || widget->window() != &mainWindow_) continue;
        const QPoint corner = widget->mapToGlobal(QPoint());
        if (IsControl(*widget)) controls.push_back({corner, widget->size()});
        if (const auto* menu = qobject_cast<const QMenuBar*>(widget))
            for (QAction* entry : menu->actions())
                controls.push_back(menu->actionGeometry(entry).translated(corner));
    }
    if (const QRect gap = FindGapInToolBars(controls); gap.width() >= window_.minimumWidth()) {
        place.setWidth(std::min(place.width(), gap.width()));
        place.moveBottomRight(gap.bottomRight());
        mainWindow_.setContentsMargins({});
        return window_.setGeometry(place);
    }
    mainWindow_.setContentsMargins(0, 0, 0, place.height());
    place.moveBottomRight(mainWindow_.geometry().bottomRight());
    window_.setGeometry(place);
}

// Returns the widest part without controls directly above the panes, as high as the ticker.
QRect TickerPlacement::FindGapInToolBars(std::vector<QRect> controls) const {
    const auto* main = qobject_cast<const QMainWindow*>(&mainWindow_);
    if (!main || !main->centralWidget()) return {};
    const QPoint panes = main->centralWidget()->mapToGlobal(QPoint());
    const QRect bars(main->x(), panes.y() - window_.height(), main->width(), window_.height());
    if (bars.top() < main->mapToGlobal(QPoint()).y()) return {};
    const QRect row = bars & main->screen()->availableGeometry();
    std::erase_if(controls, [&](const QRect& control) { return !control.intersects(row); });
    controls.push_back({row.right() + 1, row.top(), 1, 1});
    std::ranges::sort(controls, {}, &QRect::left);
    QRect widest;
    for (int from = row.left(); const QRect& control : controls) {
        const QRect gap(from, row.top(), control.left() - from, row.height());
        if (gap.width() > widest.width()) widest = gap;
        from = std::max(from, control.right() + 1);
    }
    return widest.adjusted(kGapMargin, 0, -kGapMargin, 0);
}

void TickerPlacement::Store() {
    settings_.Set<"Ticker/Width">(window_.width());
    settings_.Set<"Ticker/Left">(window_.x());
    settings_.Set<"Ticker/Top">(window_.y());
    settings_.Set<"Ticker/Zoomed">(normalWidth_ > 0);
    if (normalWidth_ > 0)
        settings_.Set<"Ticker/Normal Width">(
            std::min(normalWidth_ * 100 / window_.width(), kMaxNormalPercent));
}

Qt::Edges TickerPlacement::EdgeAt(int x) const {
    return x < kEdgeWidth ? Qt::LeftEdge : x >= window_.width() - kEdgeWidth ? Qt::RightEdge : Qt::Edges();
}

bool TickerPlacement::eventFilter(QObject* watched, QEvent* event) {
    const QEvent::Type type = event->type();
    if (isOnFirstPlace_ && watched != &window_ && watched->isWidgetType() &&
        (type == QEvent::Show || type == QEvent::Hide || type == QEvent::Move || type == QEvent::Resize) &&
        static_cast<QWidget*>(watched)->window() == &mainWindow_)
        layoutTimer_.start(0);
    if (watched != &window_) return false;
    if (type == QEvent::Show) {
        layoutTimer_.start(0);
        KeepOutOfTaskBar(window_);
        // Until the event has returned, the window cannot be lowered.
        QTimer::singleShot(0, this, [this] {
            hasAppeared_ = true;
            MakeWay(QGuiApplication::focusWindow());
        });
    }
    if (type == QEvent::Hide && isOnFirstPlace_) mainWindow_.setContentsMargins({});
    if (type != QEvent::MouseButtonPress && type != QEvent::MouseMove && type != QEvent::MouseButtonRelease)
        return false;
    const auto& mouse = static_cast<const QMouseEvent&>(*event);
    const Qt::Edges edge = EdgeAt(mouse.position().toPoint().x());
    if (type == QEvent::MouseButtonPress) {
        isPressed_ = mouse.button() == Qt::LeftButton;
        hasMoved_ = false;
        edge_ = edge;
        pressPoint_ = mouse.globalPosition().toPoint();
        pressPlace_ = window_.geometry();
    } else if (type == QEvent::MouseButtonRelease) {
        if (std::exchange(isPressed_, false) && hasMoved_) Drop();
    } else if (isPressed_) {
        Drag(mouse.globalPosition().toPoint());
    } else {
        window_.setCursor(edge ? Qt::SizeHorCursor : Qt::PointingHandCursor);
    }
    return false;
}

void TickerPlacement::Drag(QPoint pointer) {
    const QPoint moved = pointer - pressPoint_;
    if (!hasMoved_ && QPoint::dotProduct(moved, moved) <= kDragDistanceSquared) return;
    hasMoved_ = true;
    QRect place = pressPlace_;
    if (edge_ == Qt::LeftEdge) {
        place.setLeft(std::min(place.left() + moved.x(), place.right() + 1 - window_.minimumWidth()));
    } else if (edge_ == Qt::RightEdge) {
        place.setWidth(std::max(place.width() + moved.x(), window_.minimumWidth()));
    } else if (normalWidth_ > 0) {
        place.setWidth(normalWidth_);
        place.moveCenter(pointer);
        pressPlace_ = place;
        pressPoint_ = pointer;
    } else {
        place.translate(moved);
    }
    normalWidth_ = 0;
    if (std::exchange(isOnFirstPlace_, false)) {
        qApp->removeEventFilter(this);
        mainWindow_.setContentsMargins({});
    }
    window_.setGeometry(place);
}

void TickerPlacement::Drop() {
    const QRect area = window_.screen()->availableGeometry(), place = window_.geometry();
    const bool isAtTop = place.top() <= area.top();
    if (!edge_ && settings_.Get<"Ticker/TickerOptions">() & TickerOption::AutoZoom &&
        (isAtTop || place.bottom() >= area.bottom())) {
        normalWidth_ = place.width();
        window_.setGeometry(area.left(), isAtTop ? area.top() : area.bottom() + 1 - place.height(),
                            area.width(), place.height());
    }
    Store();
}

}
