/*
 * Puts toolbars into docks, lets the user drag them from one to another and reports where they end
 * up. A dock is one area of a QMainWindow: an edge of the window itself, or a strip placed inside
 * a pane. Add() only collects bars; Arrange() then sorts them, hands them to their hosts and
 * floats those that need it. From then on eventFilter() notices what the user does and restarts a
 * timer, whose Flush() measures the bars and passes changed placements to the callback. While
 * arranging_ is set, events of the bars are ignored, so the code's own changes are not taken for
 * the user's.
 */
#include "ui/controls/ToolBarDocks.h"

#include <QBoxLayout>
#include <QMainWindow>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QScreen>
#include <algorithm>
#include <map>
#include <set>

#include "core/Ascii.h"
#include "ui/base/Desktop.h"
#include "ui/dialogs/FormPlacement.h"

namespace mailer {
namespace {

constexpr int kRecordDelay = 400; // ms; a drag moves the bar many times
constexpr int kDropMargin = 16;   // A bar dropped this close to a dock goes into it.
constexpr char kStripName[] = "dockStrip";

constexpr std::pair<const char*, Qt::ToolBarArea> kEdges[] = {{"TopDock", Qt::TopToolBarArea},
                                                              {"LeftDock", Qt::LeftToolBarArea},
                                                              {"RightDock", Qt::RightToolBarArea},
                                                              {"BottomDock", Qt::BottomToolBarArea}};

bool IsVertical(Qt::ToolBarArea area) { return area == Qt::LeftToolBarArea || area == Qt::RightToolBarArea; }

// Qt lets the user drag toolbars only in a QMainWindow, so a dock inside a pane is one without contents.
QMainWindow* MakeStrip(QWidget& parent, Qt::ToolBarArea area) {
    auto* strip = new QMainWindow(&parent);
    // A QMainWindow is a window of its own by default, even with a parent; this embeds it in the
    // pane.
    strip->setWindowFlags(Qt::Widget);
    strip->setObjectName(kStripName);
    strip->setContextMenuPolicy(Qt::NoContextMenu);
    const QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    strip->setSizePolicy(IsVertical(area) ? policy.transposed() : policy);
    return strip;
}

QMainWindow* StripIn(QWidget& dock, Qt::ToolBarArea area) {
    if (auto* strip = dock.findChild<QMainWindow*>(kStripName, Qt::FindDirectChildrenOnly)) return strip;
    if (!dock.layout()) (new QVBoxLayout(&dock))->setContentsMargins({});
    QMainWindow* strip = MakeStrip(dock, area);
    if (auto* box = qobject_cast<QBoxLayout*>(dock.layout()))
        box->insertWidget(0, strip);
    else
        dock.layout()->addWidget(strip);
    return strip;
}

// Returns the line, in screen coordinates, along which a dock's bars start.
QRect DropZone(const QMainWindow& host, Qt::ToolBarArea area) {
    // With the window's top at 100 and its contents from 130, the top zone is 84 to 146. A strip
    // has no central widget, so all of it counts, and the margin makes even an empty one a target.
    QRect zone(host.mapToGlobal(QPoint()), host.size());
    if (const QWidget* centre = host.centralWidget()) {
        const QRect inner(centre->mapToGlobal(QPoint()), centre->size());
        if (area == Qt::TopToolBarArea) zone.setBottom(inner.top());
        if (area == Qt::BottomToolBarArea) zone.setTop(inner.bottom());
        if (area == Qt::LeftToolBarArea) zone.setRight(inner.left());
        if (area == Qt::RightToolBarArea) zone.setLeft(inner.right());
    }
    return zone.adjusted(-kDropMargin, -kDropMargin, kDropMargin, kDropMargin);
}

}

// Each name is searched for at any depth below the widget found before, which may itself bear the
// name. Null when the path is empty or a name is missing.
QWidget* FindControl(QWidget& window, const std::string& path) {
    QWidget* control = path.empty() ? nullptr : &window;
    for (const std::string_view name : Split(path, '.')) {
        const QString wanted = QString::fromUtf8(name.data(), std::ssize(name));
        control = control->objectName() == wanted ? control : control->findChild<QWidget*>(wanted);
        if (!control) break;
    }
    return control;
}

ToolBarDocks::ToolBarDocks(QWidget& window, Moved moved) : window_(window), moved_(std::move(moved)) {
    recordTimer_.setSingleShot(true);
    recordTimer_.setInterval(kRecordDelay);
    connect(&recordTimer_, &QTimer::timeout, this, &ToolBarDocks::Flush);
    window.installEventFilter(this);
    if (auto* main = qobject_cast<QMainWindow*>(&window))
        for (const auto& [name, area] : kEdges) docks_.push_back({name, main, area});
}

void ToolBarDocks::AddDock(const std::string& name) {
    // A name whose strip was destroyed can then be looked up again.
    std::erase_if(docks_, [](const Dock& dock) { return !dock.host; });
    QWidget* widget = FindDock(name) ? nullptr : FindControl(window_, name);
    if (!widget) return;
    const bool vertical = name.find("Left") != name.npos || name.find("Right") != name.npos;
    // Inside a strip only the direction matters, so a dock on the right uses the left area too.
    const Qt::ToolBarArea area = vertical ? Qt::LeftToolBarArea : Qt::TopToolBarArea;
    docks_.push_back({name, StripIn(*widget, area), area});
}

void ToolBarDocks::Add(QToolBar* bar, const TLayoutCollection::Entry& entry) {
    const BarPlacement placement = BarPlacement::Parse(entry.placement);
    AddDock(placement.dock);
    // The second copy is the placement last reported; starting equal, it keeps Flush() silent
    // until something changes.
    bars_.push_back({bar, entry, placement, placement});
}

ToolBarDocks::Bar* ToolBarDocks::FindBar(const QObject* widget) {
    if (!qobject_cast<const QToolBar*>(widget)) return nullptr; // also a bar that is being destroyed
    const auto found = std::ranges::find_if(bars_, [&](const Bar& bar) { return bar.widget == widget; });
    return found == bars_.end() ? nullptr : &*found;
}

const ToolBarDocks::Dock* ToolBarDocks::FindDock(const std::string& name) const {
    const auto found = std::ranges::find(docks_, name, &Dock::name);
    return found == docks_.end() || !found->host ? nullptr : &*found;
}

const ToolBarDocks::Dock* ToolBarDocks::DockOf(const QToolBar& bar) const {
    const auto found = std::ranges::find_if(docks_, [&](const Dock& dock) {
        return dock.host == bar.parentWidget() && dock.host->toolBarArea(&bar) == dock.area;
    });
    return found == docks_.end() ? nullptr : &*found;
}

// A floating bar needs a host too. A window without any dock gets one that is never shown.
const ToolBarDocks::Dock& ToolBarDocks::FallbackDock() {
    if (docks_.empty()) {
        // The empty name marks this dock: Put() allows docking nowhere in it, and Arrange() treats
        // its bars as floating.
        docks_.push_back({{}, MakeStrip(window_, Qt::TopToolBarArea), Qt::TopToolBarArea});
        docks_.back().host->hide();
    }
    return docks_.front();
}

void ToolBarDocks::Put(Bar& bar, const Dock& dock) {
    const bool isStrip = dock.host != &window_;
    bar.widget->setAllowedAreas(dock.name.empty() ? Qt::NoToolBarArea
                                : isStrip         ? dock.area
                                                  : Qt::AllToolBarAreas);
    bar.widget->setFloatable(WindowsMayChoosePlace()); // Elsewhere the user could never move it back.
    dock.host->setAnimated(false); // A bar cannot be moved to another host while it glides into place.
    dock.host->addToolBar(dock.area, bar.widget);
}

void ToolBarDocks::Float(Bar& bar) {
    QToolBar& widget = *bar.widget;
    // Changing the flags hides the bar; Arrange() shows it again through UpdateVisibility().
    widget.setWindowFlags(Qt::Tool | Qt::FramelessWindowHint);
    widget.setOrientation(Qt::Horizontal);
    widget.adjustSize();
    if (!PlaceFormOnScreen(widget, QRect(bar.placement.left, bar.placement.top, 0, 0)))
        widget.move(window_.screen()->availableGeometry().topLeft() + QPoint(100, 100));
}

void ToolBarDocks::Arrange() {
    const QScopedValueRollback guard(arranging_, true);
    std::ranges::stable_sort(
        bars_, {}, [](const Bar& bar) { return std::pair(bar.placement.row, bar.placement.position); });
    std::map<std::string, int> lastRows;
    for (Bar& bar : bars_) {
        const Dock* dock = FindDock(bar.placement.dock);
        bool floats = bar.placement.floating || !dock || dock->name.empty();
        // Where windows may not choose their place, a floating bar goes into its dock or the first
        // one. isDockedForNow makes Flush() keep the floating placement for later.
        if (floats && !WindowsMayChoosePlace() && !docks_.empty() && docks_.front().host) {
            if (!dock) dock = &docks_.front();
            bar.isDockedForNow = true;
            floats = false;
        }
        if (!floats) {
            // A dock's first bar stores its own row and so gets no break. Rows 0, 0 and 2 give one
            // break, before the third bar: a gap in the numbers leaves no empty row.
            const auto [last, isFirst] = lastRows.try_emplace(dock->name, bar.placement.row);
            if (std::exchange(last->second, bar.placement.row) != bar.placement.row)
                dock->host->addToolBarBreak(dock->area);
        }
        if (!dock) { // This is not the user's doing, so it is not reported.
            dock = &FallbackDock();
            bar.placement.dock = dock->name;
            bar.placement.floating = true;
            bar.reported = bar.placement;
        }
        // The host must have the bar before it floats, because it stays the parent and later tells
        // the dock.
        Put(bar, *dock);
        if (floats) Float(bar);
        bar.widget->installEventFilter(this);
        UpdateVisibility(bar);
    }
}

void ToolBarDocks::Clear() {
    // Emptying bars_ first means that events sent during the removal find no bar.
    for (const Bar& bar : std::exchange(bars_, {})) {
        if (!bar.widget) continue;
        bar.widget->removeEventFilter(this);
        if (auto* host = qobject_cast<QMainWindow*>(bar.widget->parentWidget())) {
            // The break is found through the bar after it, so it has to go while the bar is still
            // in the layout.
            host->removeToolBarBreak(bar.widget);
            host->removeToolBar(bar.widget);
        }
    }
    recordTimer_.stop();
}

void ToolBarDocks::SetEmpty(const QToolBar* widget, bool isEmpty) {
    Bar* bar = FindBar(widget);
    if (!bar) return;
    if (bar->widget->isFloating()) bar->widget->adjustSize(); // Its items may have changed.
    if (std::exchange(bar->isEmpty, isEmpty) != isEmpty) UpdateVisibility(*bar);
}

// A floating bar is shown only after its window. Otherwise the window manager would stack it below the
// window, and Qt would create the window before its frame is known, which shifts it at every start.
void ToolBarDocks::UpdateVisibility(Bar& bar) {
    if (!bar.widget) return;
    // Without the guard, hiding a bar that is merely empty would be stored as hidden by the user.
    const QScopedValueRollback guard(arranging_, true);
    if (window_.isVisible()) bar.wasClosed = false;
    bar.widget->setVisible(!bar.placement.hidden && !bar.isEmpty &&
                           (!bar.widget->isFloating() || window_.isVisible()));
}

void ToolBarDocks::OnWindowEvent(QEvent::Type type) {
    const auto update = [this] {
        for (Bar& bar : bars_) UpdateVisibility(bar);
    };
    // Measure() skips invisible bars, so a pending change is recorded while they are still shown.
    if (type == QEvent::Close && recordTimer_.isActive()) Flush();
    if (type == QEvent::Hide) update();
    // The event comes before the window is on screen, so the bars wait for the next turn of the
    // event loop.
    if (type == QEvent::Show) QTimer::singleShot(0, this, update);
}

bool ToolBarDocks::eventFilter(QObject* watched, QEvent* event) {
    const QEvent::Type type = event->type();
    if (watched == &window_) {
        OnWindowEvent(type);
        return false;
    }
    Bar* bar = arranging_ ? nullptr : FindBar(watched);
    if (!bar) return false;
    if (type == QEvent::Close) {
        // The end of the session closes all windows, but a floating bar must be back at the next start.
        bar->wasClosed = true;
    } else if (type == QEvent::ShowToParent || type == QEvent::HideToParent) {
        // These events come when the bar itself is shown or hidden, not when its window is. A hide
        // that follows a close does not count as the user's choice.
        if (type == QEvent::ShowToParent) bar->wasClosed = false;
        bar->placement.hidden = type == QEvent::HideToParent && !bar->wasClosed;
        recordTimer_.start();
    } else if (type == QEvent::Move && bar->widget->isVisible()) {
        recordTimer_.start();
    } else if (type == QEvent::MouseMove && bar->widget->parentWidget() == &window_) {
        // Holding Shift keeps the bar away from the window's top edge; the next move without Shift
        // allows it again.
        const bool isHeldOff = static_cast<QMouseEvent*>(event)->modifiers() & Qt::ShiftModifier;
        Qt::ToolBarAreas areas = Qt::AllToolBarAreas;
        bar->widget->setAllowedAreas(areas.setFlag(Qt::TopToolBarArea, !isHeldOff));
    } else if (type == QEvent::MouseButtonRelease && bar->widget->isFloating()) {
        DropOnOtherDock(*bar->widget, *static_cast<QMouseEvent*>(event));
    }
    return false;
}

// Qt docks a bar only in the QMainWindow that it came from, but does so from quite a distance. A pane's dock
// under the mouse therefore wins over an edge of the window that is merely near.
void ToolBarDocks::DropOnOtherDock(QToolBar& widget, const QMouseEvent& release) {
    const QPoint globalPoint = release.globalPosition().toPoint();
    const bool isHeldOff = release.modifiers() & Qt::ShiftModifier;
    const auto* from = qobject_cast<QMainWindow*>(widget.parentWidget());
    // The search runs backwards, so pane docks, added after the edges, are tried first. The bar's
    // own host is left to Qt.
    const auto target = std::find_if(docks_.rbegin(), docks_.rend(), [&](const Dock& dock) {
        const bool isTop = dock.host == &window_ && dock.area == Qt::TopToolBarArea;
        return dock.host && dock.host != from && dock.host->isVisible() && !(isTop && isHeldOff) &&
               DropZone(*dock.host, dock.area).contains(globalPoint);
    });
    if (!from || target == docks_.rend()) return;
    const QWidget* centre = from->centralWidget();
    const bool isOverPanes = centre && centre->rect().contains(centre->mapFromGlobal(globalPoint));
    // Qt ends its drag first.
    QTimer::singleShot(0, this, [this, dropped = QPointer(&widget), dock = *target, isOverPanes] {
        // Bar and dock may be gone by now, hence the QPointer and the copy of the dock. If Qt has
        // docked the bar meanwhile, it is moved on only when the mouse was over the contents.
        if (dropped && dock.host && (isOverPanes || dropped->isFloating())) MoveToDock(*dropped, dock);
    });
}

void ToolBarDocks::MoveToDock(QToolBar& widget, const Dock& dock) {
    Bar* bar = FindBar(&widget);
    auto* from = qobject_cast<QMainWindow*>(widget.parentWidget());
    if (!bar || !from) return;
    const QScopedValueRollback guard(arranging_, true);
    from->removeToolBar(&widget);
    // This clears the flags of a floating window and leaves the bar hidden until
    // UpdateVisibility().
    widget.setParent(dock.host, Qt::Widget);
    Put(*bar, dock);
    UpdateVisibility(*bar);
    // The guard suppressed the events that would have started this.
    recordTimer_.start();
}

// Rows and positions are counted instead of measured in pixels, so that they hold at any scale.
void ToolBarDocks::Measure(Bar& bar) const {
    const QToolBar& widget = *bar.widget;
    const Dock* dock = DockOf(widget);
    // A hidden bar keeps its last placement, so it comes back where it was.
    if (!widget.isVisible() || !dock) return;
    BarPlacement& place = bar.placement;
    place.dock = dock->name;
    place.floating = widget.isFloating();
    if (place.floating) {
        place.left = widget.x();
        place.top = widget.y();
        return;
    }
    // Rows count from the window's edge, and positions in reading direction.
    const auto rowAndPosition = [dock](const QWidget& of) {
        const int x = of.isRightToLeft() ? -of.geometry().right() : of.x();
        const bool fromFarEdge = dock->area == Qt::BottomToolBarArea || dock->area == Qt::RightToolBarArea;
        // Negating turns the far side into the start: in a bottom dock, bars at y 630 and 600
        // become -630 and -600, so the lower one is in row 0.
        const int sign = fromFarEdge ? -1 : 1;
        return IsVertical(dock->area) ? std::pair(sign * x, of.y()) : std::pair(sign * of.y(), x);
    };
    const auto own = rowAndPosition(widget);
    // A set counts a row once however many bars it holds: other bars at 0, 0 and 30 put one at 60
    // in row 2.
    std::set<int> earlierRows;
    place.position = 0;
    for (const Bar& other : bars_) {
        if (!other.widget || !other.widget->isVisible() || other.widget->isFloating() ||
            DockOf(*other.widget) != dock)
            continue;
        const auto theirs = rowAndPosition(*other.widget);
        if (theirs.first < own.first) earlierRows.insert(theirs.first);
        if (theirs.first == own.first && theirs.second < own.second) ++place.position;
    }
    place.row = static_cast<int>(earlierRows.size());
}

void ToolBarDocks::Flush() {
    recordTimer_.stop();
    for (Bar& bar : bars_) {
        if (!bar.widget) continue;
        // Moved bars may still have old geometry until the layout runs, and Measure() reads it.
        if (QLayout* layout = bar.widget->parentWidget()->layout()) layout->activate();
        Measure(bar);
        BarPlacement place = bar.placement;
        // The bar's dock is only a stopgap, so its floating placement is kept and just its
        // visibility is updated.
        if (bar.isDockedForNow) {
            place = bar.reported;
            place.hidden = bar.placement.hidden;
        }
        // The new placement is stored as it is compared, so each change is reported once.
        if (std::exchange(bar.reported, place) == place) continue;
        bar.entry.placement = place.ToText();
        moved_(bar.entry);
    }
}

}
