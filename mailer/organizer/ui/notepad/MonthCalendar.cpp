#include "organizer/ui/notepad/MonthCalendar.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QLocale>
#include <algorithm>

#include "organizer/ui/Controls.h"
#include "organizer/ui/notepad/CalendarAccessible.h"

namespace mailer::organizer {

using namespace std::chrono;
using namespace visual;

namespace {

// A day's tag is 1 + its month's index * kCells + its cell's index. The arrows have negative tags.
constexpr int kColumns = 7, kCells = 42, kMargin = 4;
constexpr int kRows = 2 + kCells / kColumns; // with the title and the week days
constexpr TVisualObj::Tag kBack = -1, kForward = -2;

year_month MonthOf(EventDay day) { return year_month_day(day).year() / year_month_day(day).month(); }

}

TDimCalenar::TDimCalenar(EventDay today)
    : today_(today), shown_(today), start_(today), end_(today), firstMonth_(MonthOf(today)) {
    setFocusPolicy(Qt::StrongFocus);
    InstallCalendarAccessibility();
}

QSize TDimCalenar::CellSize() const {
    return {fontMetrics().horizontalAdvance("99") * 2 + 2, fontMetrics().height() + 6};
}

QSize TDimCalenar::MonthSize() const {
    return {CellSize().width() * kColumns + 2 * kMargin, CellSize().height() * kRows + 2 * kMargin};
}

void TDimCalenar::LayOutObjects() {
    Root().Clear();
    months_.clear();
    const QSize month = MonthSize();
    const int columns = std::max(1, width() / month.width()), rows = std::max(1, height() / month.height());
    const QPoint origin(std::max(0, width() - columns * month.width()) / 2 + kMargin,
                        std::max(0, height() - rows * month.height()) / 2 + kMargin);
    for (int i = 0; i < columns * rows; ++i)
        AddMonth(origin + QPoint(i % columns * month.width(), i / columns * month.height()));
    AddArrow(-1, origin);
    AddArrow(1, origin + QPoint(columns * month.width() - 2 * kMargin - CellSize().width(), 0));
    todayFrame_ = &Root().Add<TVisBorderBox>(0, 5);
    todayFrame_->SetStyle({SideColours::All(palette().color(QPalette::Link))});
    firstMonth_ = MonthOf(shown_) - months((columns * rows - 1) / 2);
    Fill();
}

void TDimCalenar::AddMonth(QPoint origin) {
    const QSize cell = CellSize();
    const auto addText = [&](TVisualObj::Tag tag, int column, int row, int span) {
        auto& text = Root().Add<TVisText>(tag);
        text.SetBounds({origin + QPoint(column * cell.width(), row * cell.height()),
                        QSize(span * cell.width(), cell.height())});
        text.SetAlignment(Qt::AlignCenter);
        return &text;
    };
    TMonthVisObjs month{addText(0, 0, 0, kColumns), {}};
    QFont bold = font(), small = font();
    bold.setBold(true);
    if (small.pointSizeF() > 2) small.setPointSizeF(small.pointSizeF() - 1);
    month.title->SetFont(bold);
    for (int column = 0; column < kColumns; ++column) {
        TVisText* name = addText(0, column, 1, 1);
        name->SetText(locale().dayName(column + 1, QLocale::ShortFormat));
        name->SetFont(small);
    }
    auto& line = Root().Add<TVisBoxColor>(0, 3);
    line.SetBounds({origin + QPoint(0, 2 * cell.height() - 1), QSize(kColumns * cell.width(), 1)});
    line.SetColour(palette().color(QPalette::Mid));
    for (int i = 0; i < kCells; ++i)
        month.days.push_back(
            addText(1 + int(months_.size()) * kCells + i, i % kColumns, 2 + i / kColumns, 1));
    months_.push_back(std::move(month));
}

void TDimCalenar::AddArrow(int direction, QPoint position) {
    auto& arrow = Root().Add<TVisClickObj>(direction < 0 ? kBack : kForward);
    arrow.SetBounds({position, CellSize()});
    const QPointF centre = QRectF({}, CellSize()).center();
    const qreal size = CellSize().height() / 5.0, tip = direction * size * 0.6;
    arrow.SetShape(
        QPolygonF({centre + QPointF(tip, 0), centre + QPointF(-tip, -size), centre + QPointF(-tip, size)}));
}

// A month that begins on a Monday starts in its second row.
EventDay TDimCalenar::GridStart(std::size_t month) const {
    const EventDay lastBefore = EventDay((firstMonth_ + months(month)) / 1) - days(1);
    return lastBefore - days(DayOfWeek(lastBefore) - 1);
}

QRect TDimCalenar::CellOf(EventDay day) const {
    const auto month = std::size_t((MonthOf(day) - firstMonth_).count());
    return month < months_.size()
               ? months_[month].days[std::size_t((day - GridStart(month)).count())]->Bounds()
               : QRect();
}

void TDimCalenar::Fill() {
    const DayRange selected = GetSelection();
    for (std::size_t index = 0; index < months_.size(); ++index) {
        const year_month month = firstMonth_ + months(index);
        months_[index].title->SetText(locale().standaloneMonthName(int(unsigned(month.month()))) + " " +
                                      QString::number(int(month.year())));
        EventDay day = GridStart(index);
        for (TVisText* cell : months_[index].days) {
            cell->SetText(QString::number(unsigned(year_month_day(day).day())));
            if (MonthOf(day) != month)
                cell->SetColours(palette().color(QPalette::Disabled, QPalette::Text));
            else if (selected.first <= day && day <= selected.last)
                cell->SetColours(palette().color(QPalette::HighlightedText),
                                 palette().color(QPalette::Highlight));
            else
                cell->SetColours(palette().color(day == today_ ? QPalette::Link : QPalette::Text),
                                 day == hovered_ ? palette().color(QPalette::Midlight) : QColor());
            day += days(1);
        }
    }
    if (todayFrame_) todayFrame_->SetBounds(CellOf(today_));
}

DayRange TDimCalenar::ShownDays() const {
    const auto count = static_cast<int>(std::max<std::size_t>(months_.size(), 1));
    return {EventDay(firstMonth_ / 1), EventDay((firstMonth_ + months(count)) / 1) - days(1)};
}

DayRange TDimCalenar::GetSelection() const { return {std::min(start_, end_), std::max(start_, end_)}; }

void TDimCalenar::SetSelection(DayRange range) {
    start_ = range.first;
    end_ = range.last;
    ShowDate(range.first);
}

void TDimCalenar::SetToday(EventDay today) {
    today_ = today;
    Fill();
}

void TDimCalenar::ShowDate(EventDay day) {
    shown_ = day;
    firstMonth_ = std::clamp(firstMonth_, MonthOf(day) - months(std::max<std::size_t>(months_.size(), 1) - 1),
                             MonthOf(day));
    Fill();
}

void TDimCalenar::Select(EventDay start, EventDay end) {
    const bool isChanged = start != start_ || end != end_;
    start_ = start;
    end_ = end;
    Fill();
    if (isChanged && onClick) onClick();
}

void TDimCalenar::DoObjectMouse(TVisualObj& object, QPoint, MouseKind kind) {
    const TVisualObj::Tag tag = object.GetTag();
    hovered_.reset();
    if (tag < 0 && kind == MouseKind::Click) firstMonth_ += months(tag == kBack ? -1 : 1);
    if (tag <= 0) return Fill();

    const EventDay day = GridStart(std::size_t((tag - 1) / kCells)) + days((tag - 1) % kCells);
    hovered_ = day;
    if (kind == MouseKind::Down)
        Select(QGuiApplication::keyboardModifiers() & Qt::ShiftModifier ? start_ : day, day);
    else if (kind == MouseKind::Click)
        ShowDate(day);
    else
        Select(start_,
               kind == MouseKind::Move && QGuiApplication::mouseButtons() & Qt::LeftButton ? day : end_);
}

void TDimCalenar::leaveEvent(QEvent* event) {
    TVisualControl::leaveEvent(event);
    hovered_.reset();
    Fill();
}

void TDimCalenar::keyPressEvent(QKeyEvent* event) {
    const QDate date = ToQDate(end_);
    const std::pair<Qt::Key, QDate> moves[] = {
        {Qt::Key_Left, date.addDays(-1)},      {Qt::Key_Right, date.addDays(1)},
        {Qt::Key_Up, date.addDays(-kColumns)}, {Qt::Key_Down, date.addDays(kColumns)},
        {Qt::Key_PageUp, date.addMonths(-1)},  {Qt::Key_PageDown, date.addMonths(1)}};
    for (const auto& [key, target] : moves) {
        if (key != event->key()) continue;
        const EventDay day = ToEventDay(target);
        Select(event->modifiers() & Qt::ShiftModifier ? start_ : day, day);
        ShowDate(day);
        return ReportDayToAccessibility(*this);
    }
    TVisualControl::keyPressEvent(event);
}

}
