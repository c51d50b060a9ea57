#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <QMouseEvent>
#include <QScrollBar>

#include "html/layout/DocumentText.h"
#include "html/layout/HitTest.h"
#include "html/layout/WordSplitter.h"
#include "html/view/CssViewer.h"
#include "html/view/FormControls.h"
#include "html/view/FormInput.h"
#include "html/view/QtValues.h"
#include "ui/base/Lng.h"

// The mouse, the keyboard and the links of TCssViewer.
namespace mailer::html {
namespace {

constexpr int kDragDistance = 3;
constexpr int kAutoScrollMilliseconds = 50;
constexpr int kHoverRepeatMilliseconds = 10'000;
constexpr int kFocusMargin = 10;
constexpr int kMaxLinkTextLength = 2'000;

Qt::CursorShape ShapeOf(Cursor cursor) {
    switch (cursor) {
        case Cursor::Crosshair:
            return Qt::CrossCursor;
        case Cursor::Pointer:
        case Cursor::MailTo:
            return Qt::PointingHandCursor;
        case Cursor::Move:
            return Qt::SizeAllCursor;
        case Cursor::EResize:
        case Cursor::WResize:
            return Qt::SizeHorCursor;
        case Cursor::NResize:
        case Cursor::SResize:
            return Qt::SizeVerCursor;
        case Cursor::NeResize:
        case Cursor::SwResize:
            return Qt::SizeBDiagCursor;
        case Cursor::NwResize:
        case Cursor::SeResize:
            return Qt::SizeFDiagCursor;
        case Cursor::Text:
            return Qt::IBeamCursor;
        case Cursor::Wait:
            return Qt::WaitCursor;
        case Cursor::Help:
            return Qt::WhatsThisCursor;
        default:
            return Qt::ArrowCursor;
    }
}

HotSpot MakeHotSpot(const FormatDocument& document, const LinkTarget& target) {
    const TextRange shown = target.range.Intersect({0, target.range.start + kMaxLinkTextLength});
    return {.href = std::string(target.href),
            .text = GetRangeText(document, shown),
            .title = std::string(target.title)};
}

// Returns how far to scroll for a pointer outside the range from 0 to `size`.
int AutoScrollStep(int position, int size) {
    const int distance = position < 0 ? position : std::max(0, position - size);
    return 2 * qRound(std::copysign(std::sqrt(std::abs(distance)), distance));
}

}

// Links

std::optional<HotSpot> TCssViewer::HotSpotAt(QPoint point) const {
    const Hit hit = HitTest(Document(), ToDocument(point));
    const std::optional<LinkTarget> target = LinkAt(Document(), hit, ToDocument(point));
    if (!target) return std::nullopt;
    HotSpot hotSpot = MakeHotSpot(Document(), *target);
    hotSpot.isImage = hit.item->kind == FormatKind::Image;
    hotSpot.bounds = ToViewport(hit.bounds);
    return hotSpot;
}

std::string TCssViewer::GetSelectionLink() const {
    return focusedStop_ && focusedStop_->link >= 0 ? std::string(Document().links[focusedStop_->link].href)
                                                   : "";
}

void TCssViewer::Hover(std::optional<QPoint> point) {
    const Hit hit = point ? HitTest(Document(), ToDocument(*point)) : Hit{};
    const std::optional<HotSpot> hotSpot = point ? HotSpotAt(*point) : std::nullopt;
    Cursor cursor = hit.item ? hit.item->TextStyle().cursor : Cursor::Default;
    if (cursor == Cursor::Text && (noSelect_ || hit.item->kind != FormatKind::Text)) cursor = Cursor::Default;
    if (hotSpot || (hit.item && hit.item->control >= 0)) cursor = Cursor::Pointer;
    viewport()->setCursor(ShapeOf(cursor));

    decltype(hovered_) covered;
    if (hotSpot) covered = {hit.item->range.start, hotSpot->href};
    if (covered == hovered_ && (!covered || sinceHover_.elapsed() <= kHoverRepeatMilliseconds)) return;
    hovered_ = std::move(covered);
    sinceHover_.start();
    if (const auto handler = onHotSpotCovered) handler(hotSpot.value_or(HotSpot{}));
}

void TCssViewer::ClickAt(QPoint point) {
    const Hit hit = HitTest(Document(), ToDocument(point));
    if (hit.item && hit.item->kind == FormatKind::Image && hit.item->control >= 0)
        return PressControl(hit.item->control);
    if (auto hotSpot = HotSpotAt(point)) return Activate(std::move(*hotSpot));
    if (const auto handler = onEmptyClick) handler(Qt::LeftButton);
}

void TCssViewer::Activate(HotSpot hotSpot) {
    if (hotSpot.href.starts_with('#') && ScrollToAnchor(hotSpot.href))
        hotSpot.kind = HotSpot::Kind::LocalAnchor;
    if (const auto handler = onHotSpotClick) handler(hotSpot);
}

void TCssViewer::PressControl(int id) {
    const std::shared_ptr<TFormatInput> field = Controls().Fields()[id];
    field->Press();
}

// Fields with a TABINDEX come first; everything else is in document order.
std::vector<TCssViewer::TabStop> TCssViewer::TabStops() const {
    std::vector<TabStop> stops;
    const auto& links = Document().links;
    for (int link = 0; link < std::ssize(links); ++link) {
        if (!links[link].range.IsEmpty()) stops.push_back({links[link].range, link});
    }
    const auto& fields = Controls().Fields();
    for (const TFormatInline* item : Document().controls) {
        const TFormatInput& field = *fields[item->control];
        const bool isLaterRadio = field.TypeName() == "FormatRadioLine" && !field.isSubmittable;
        if (!isLaterRadio && (!field.widget || field.widget->isEnabled()))
            stops.push_back({item->range, -1, item->control});
    }
    std::ranges::stable_sort(stops, {}, [&](const TabStop& stop) {
        const int tabIndex = stop.control < 0 ? 0 : fields[stop.control]->tabIndex;
        return std::pair(tabIndex > 0 ? tabIndex : INT_MAX, stop.range.start);
    });
    return stops;
}

bool TCssViewer::FocusHotSpot(bool forward) {
    const std::vector<TabStop> stops = TabStops();
    // A click may have moved the focus to a field, also to one that is no tab stop.
    std::optional<TabStop> current = focusedStop_;
    const auto& fields = Controls().Fields();
    for (const TFormatInline* item : Document().controls) {
        const TFormatInput& field = *fields[item->control];
        if (!field.widget || !field.widget->isAncestorOf(window()->focusWidget())) continue;
        const auto own = std::ranges::find_if(stops.rbegin(), stops.rend(), [&](const TabStop& stop) {
            return stop.control >= 0 && stop.control <= item->control &&
                   fields[stop.control]->name == field.name;
        });
        if (own != stops.rend()) current = *own;
    }
    const auto at = std::ranges::find_if(stops, [&](const TabStop& stop) {
        return current && stop.link == current->link && stop.control == current->control;
    });
    const auto index =
        at == stops.end() ? (forward ? 0 : std::ssize(stops) - 1) : at - stops.begin() + (forward ? 1 : -1);
    const bool exists = index >= 0 && index < std::ssize(stops);
    SetFocusedStop(exists ? std::optional(stops[index]) : std::nullopt);
    return exists;
}

void TCssViewer::SetFocusedStop(std::optional<TabStop> stop) {
    focusedStop_ = stop;
    LayoutChanged();
    viewport()->update();
    if (!stop) return;
    if (!focusFrame_.empty()) ScrollIntoView(focusFrame_.front(), kFocusMargin);
    QWidget* widget = stop->control >= 0 ? Controls().Fields()[stop->control]->widget.data() : nullptr;
    SetSelection(stop->range.start, stop->range.start);
    (widget ? widget : this)->setFocus(Qt::OtherFocusReason);
}

bool TCssViewer::focusNextPrevChild(bool next) {
    if (FocusHotSpot(next)) return true;
    setFocus(Qt::OtherFocusReason);
    return TDtdScreen::focusNextPrevChild(next);
}

void TCssViewer::focusInEvent(QFocusEvent* event) {
    TDtdScreen::focusInEvent(event);
    viewport()->update();
    // A field that was highlighted while the view was hidden still has its claim to the focus.
    const bool isRequested =
        event->reason() == Qt::OtherFocusReason || event->reason() == Qt::ActiveWindowFocusReason;
    if (isRequested && focusedStop_ && focusedStop_->control >= 0) SetFocusedStop(focusedStop_);
}

void TCssViewer::focusOutEvent(QFocusEvent* event) {
    TDtdScreen::focusOutEvent(event);
    viewport()->update();
}

// Mouse

TextRange TCssViewer::UnitAt(QPoint point) const {
    const int position = PointToCharPos(point);
    if (unit_ == SelectionUnit::Character) return {position, position};
    const TFormatLine* line = LineNear(Document(), ToDocument(point));
    if (!line) return {};
    if (unit_ == SelectionUnit::Line) return line->range;
    // The nearest caret position may be after the character under the pointer.
    const bool isAfter = position > line->range.start && (position >= LineEndPosition(Document(), *line) ||
                                                          CharPosToRect(position).x() > point.x());
    return WordBounds(Document(), position - isAfter);
}

void TCssViewer::StartSelecting(QPoint point, SelectionUnit unit, bool extends) {
    SetFocusedStop(std::nullopt);
    pressPoint_ = point;
    isClick_ = unit == SelectionUnit::Character && !extends;
    unit_ = unit;
    if (!extends) anchor_ = UnitAt(point);
    ExtendSelection(point);
}

void TCssViewer::ExtendSelection(QPoint point) {
    const TextRange unit = UnitAt(point);
    const TextRange range{std::min(anchor_.start, unit.start), std::max(anchor_.end, unit.end)};
    Select(range, unit.start < anchor_.start ? range.start : range.end);
}

void TCssViewer::AutoScroll() {
    const QSize size = viewport()->size();
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() +
                                    AutoScrollStep(dragPoint_.x(), size.width()));
    verticalScrollBar()->setValue(verticalScrollBar()->value() +
                                  AutoScrollStep(dragPoint_.y(), size.height()));
    ExtendSelection(
        {std::clamp(dragPoint_.x(), 0, size.width()), std::clamp(dragPoint_.y(), 0, size.height())});
}

void TCssViewer::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return TDtdScreen::mousePressEvent(event);
    const bool isThirdClick =
        sinceDoubleClick_.isValid() && sinceDoubleClick_.elapsed() <= QApplication::doubleClickInterval() &&
        (event->pos() - dragPoint_).manhattanLength() <= QApplication::startDragDistance();
    sinceDoubleClick_.invalidate();
    StartSelecting(event->pos(), isThirdClick ? SelectionUnit::Line : SelectionUnit::Character,
                   event->modifiers() & Qt::ShiftModifier);
}

void TCssViewer::mouseDoubleClickEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return TDtdScreen::mouseDoubleClickEvent(event);
    dragPoint_ = event->pos();
    sinceDoubleClick_.start();
    StartSelecting(event->pos(), SelectionUnit::Word, event->modifiers() & Qt::ShiftModifier);
}

void TCssViewer::mouseMoveEvent(QMouseEvent* event) {
    if (!pressPoint_ || !(event->buttons() & Qt::LeftButton)) {
        autoScrollTimer_.stop();
        return Hover(event->pos());
    }
    const QPoint moved = event->pos() - *pressPoint_;
    if (isClick_ && std::abs(moved.x()) < kDragDistance && std::abs(moved.y()) < kDragDistance) return;
    isClick_ = false;
    dragPoint_ = event->pos();
    if (viewport()->rect().contains(dragPoint_)) {
        autoScrollTimer_.stop();
        ExtendSelection(dragPoint_);
    } else if (!autoScrollTimer_.isActive()) {
        autoScrollTimer_.start(kAutoScrollMilliseconds);
        AutoScroll();
    }
}

void TCssViewer::mouseReleaseEvent(QMouseEvent* event) {
    if (const auto handler = onEmptyClick; handler && event->button() == Qt::RightButton)
        return handler(Qt::RightButton);
    if (event->button() != Qt::LeftButton || !pressPoint_) return TDtdScreen::mouseReleaseEvent(event);
    autoScrollTimer_.stop();
    const QPoint point = *std::exchange(pressPoint_, std::nullopt);
    if (isClick_) return ClickAt(point);
    if (QClipboard* clipboard = QApplication::clipboard();
        clipboard->supportsSelection() && !selection_.IsEmpty()) {
        clipboard->setText(ToQString(ReplaceAll(GetSelText(), "\r\n", "\n")), QClipboard::Selection);
    }
}

void TCssViewer::contextMenuEvent(QContextMenuEvent* event) {
    if (!hasCopyShortcut_ || selection_.IsEmpty()) return event->ignore();
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(Lng(NamedText::M_Copy), this, &TCssViewer::CopyToClipboard);
    menu->popup(event->globalPos());
}

bool TCssViewer::viewportEvent(QEvent* event) {
    if (event->type() == QEvent::Leave) Hover(std::nullopt);
    return TDtdScreen::viewportEvent(event);
}

// Keyboard

void TCssViewer::keyPressEvent(QKeyEvent* event) {
    const int key = event->key();
    const Qt::KeyboardModifiers modifiers = event->modifiers() & ~Qt::KeypadModifier;
    const bool copies =
        event->matches(QKeySequence::Copy) || (key == Qt::Key_Insert && modifiers == Qt::ShiftModifier);
    if (hasCopyShortcut_ && copies) return CopyToClipboard();
    if (key == Qt::Key_Escape && !modifiers && !found_.empty()) return ClearFound();
    if ((key == Qt::Key_K || key == Qt::Key_M) && modifiers == Qt::ControlModifier)
        return ZoomStep(key == Qt::Key_K);

    // Keys that a field does not use arrive here too. Enter presses the form's button. Without one it does
    // nothing, so that the window's default button does not send an unfinished form. The other keys only
    // scroll.
    const bool isOwnKey = !viewport()->isAncestorOf(QApplication::focusWidget());
    const bool isEnter = (key == Qt::Key_Return || key == Qt::Key_Enter) && !modifiers;
    if (isEnter && !isOwnKey) return Controls().PressEnter(*QApplication::focusWidget());
    if (key == Qt::Key_Space && !modifiers && focusedStop_ && focusedStop_->link < 0 && isOwnKey)
        return PressControl(focusedStop_->control);
    if (isEnter && focusedStop_ && isOwnKey) {
        if (focusedStop_->link < 0) return PressControl(focusedStop_->control);
        const Link& link = Document().links[focusedStop_->link];
        return Activate(MakeHotSpot(Document(), {link.href, link.title, link.range}));
    }
    // Without a caret the keys scroll, but with Shift they still select from the last clicked place.
    const bool selects = HasCaret() || (!noSelect_ && modifiers & Qt::ShiftModifier);
    const bool navigates =
        !(modifiers & Qt::AltModifier) && (selects && isOwnKey ? MoveCaret(*event) : ScrollByKey(key));
    event->setAccepted(navigates);
}

bool TCssViewer::ScrollByKey(int key) {
    struct Row {
        Qt::Key key;
        QAbstractSlider::SliderAction action;
    };
    constexpr Row kKeys[] = {
        {Qt::Key_Up, QAbstractSlider::SliderSingleStepSub},
        {Qt::Key_Down, QAbstractSlider::SliderSingleStepAdd},
        {Qt::Key_Left, QAbstractSlider::SliderSingleStepSub},
        {Qt::Key_Right, QAbstractSlider::SliderSingleStepAdd},
        {Qt::Key_PageUp, QAbstractSlider::SliderPageStepSub},
        {Qt::Key_PageDown, QAbstractSlider::SliderPageStepAdd},
        {Qt::Key_Home, QAbstractSlider::SliderToMinimum},
        {Qt::Key_End, QAbstractSlider::SliderToMaximum},
    };
    const auto row = std::ranges::find(kKeys, key, &Row::key);
    if (row == std::end(kKeys)) return false;
    (key == Qt::Key_Left || key == Qt::Key_Right ? horizontalScrollBar() : verticalScrollBar())
        ->triggerAction(row->action);
    return true;
}

bool TCssViewer::MoveCaret(const QKeyEvent& event) {
    const FormatDocument& document = Document();
    const int lineIndex = LineIndexOf(document, caret_);
    if (lineIndex < 0) return ScrollByKey(event.key());
    const TFormatLine& line = *document.lines[lineIndex];
    const Rect place = CaretRect(document, caret_);
    const int column = caretColumn_.value_or(place.x);
    const int last = LineEndPosition(document, *document.lines.back());
    const bool isControl = event.modifiers() & Qt::ControlModifier;
    const int key = event.key();

    int target = caret_;
    switch (key) {
        case Qt::Key_Left:
            target = isControl ? PreviousWordStart(document, caret_)
                               : PreviousCharacterBoundary(document.text, caret_);
            break;
        case Qt::Key_Right:
            target =
                isControl ? NextWordStart(document, caret_) : NextCharacterBoundary(document.text, caret_);
            break;
        case Qt::Key_Home:
        case Qt::Key_End:
            if (isControl) ScrollByKey(key);
            if (key == Qt::Key_Home) target = isControl ? 0 : line.range.start;
            if (key == Qt::Key_End) target = isControl ? last : LineEndPosition(document, line);
            break;
        case Qt::Key_Up:
        case Qt::Key_Down: {
            const TFormatLine* next = AdjacentLine(document, line, column, key == Qt::Key_Down);
            if (!next) return ScrollByKey(key);
            target = PositionInLine(document, *next, column);
            break;
        }
        case Qt::Key_PageUp:
        case Qt::Key_PageDown: {
            // The caret keeps its place in the window, also if the user has scrolled it out of view.
            const Rect before = VisibleRect();
            ScrollByKey(key);
            const int y =
                VisibleRect().y + std::clamp(place.y + place.height / 2 - before.y, 0, before.height);
            target = PositionInLine(document, *LineNear(document, {column, y}), column);
            if (VisibleRect().y == before.y)
                target = key == Qt::Key_PageUp ? 0 : document.lines.back()->range.start;
            break;
        }
        default:
            return false;
    }

    target = std::min(target, last);
    const bool isPage = key == Qt::Key_PageUp || key == Qt::Key_PageDown;
    if (!isPage) ScrollIntoView(CaretRect(document, target), 0);
    const int anchor = caret_ == selection_.start ? selection_.end : selection_.start;
    SetFocusedStop(std::nullopt);
    SetSelection(event.modifiers() & Qt::ShiftModifier ? anchor : target, target);
    if (isPage || key == Qt::Key_Up || key == Qt::Key_Down) caretColumn_ = column;
    return true;
}

}
