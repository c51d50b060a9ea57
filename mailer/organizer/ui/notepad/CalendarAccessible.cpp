#include "organizer/ui/notepad/CalendarAccessible.h"

#include <QAccessibleWidget>
#include <QLocale>
#include <map>

#include "organizer/ui/Controls.h"
#include "organizer/ui/notepad/MonthCalendar.h"
#include "ui/base/PartAccessible.h"

namespace mailer::organizer {
namespace {

class CalendarAccessible;

class DayAccessible final : public PartAccessible {
public:
    DayAccessible(CalendarAccessible& calendar, EventDay day) : calendar_(calendar), day_(day) {}

    bool isValid() const override;
    QAccessibleInterface* parent() const override;
    QString text(QAccessible::Text kind) const override;
    QRect rect() const override;
    QAccessible::Role role() const override { return QAccessible::ListItem; }
    QAccessible::State state() const override;

    EventDay Day() const { return day_; }

private:
    CalendarAccessible& calendar_;
    const EventDay day_;
};

// The children are the days of the shown months.
class CalendarAccessible final : public QAccessibleWidget {
public:
    explicit CalendarAccessible(TDimCalenar& calendar) : QAccessibleWidget(&calendar, QAccessible::List) {}
    ~CalendarAccessible() override {
        for (const auto& [day, id] : days_) QAccessible::deleteAccessibleInterface(id);
    }

    TDimCalenar& Calendar() const { return static_cast<TDimCalenar&>(*widget()); }
    int IndexOf(EventDay day) const {
        const DayRange shown = Calendar().ShownDays();
        return day < shown.first || day > shown.last ? -1 : static_cast<int>((day - shown.first).count());
    }

    int childCount() const override { return IndexOf(Calendar().ShownDays().last) + 1; }
    QAccessibleInterface* child(int index) const override {
        if (index < 0 || index >= childCount()) return nullptr;
        const EventDay day = Calendar().ShownDays().first + std::chrono::days(index);
        const auto [known, isNew] = days_.try_emplace(day);
        if (isNew)
            known->second = QAccessible::registerAccessibleInterface(
                new DayAccessible(const_cast<CalendarAccessible&>(*this), day));
        return QAccessible::accessibleInterface(known->second);
    }
    int indexOfChild(const QAccessibleInterface* child) const override {
        const auto* day = dynamic_cast<const DayAccessible*>(child);
        return day ? IndexOf(day->Day()) : -1;
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        for (int index = 0; index < childCount(); ++index)
            if (child(index)->rect().contains(x, y)) return child(index);
        return nullptr;
    }
    QAccessibleInterface* focusChild() const override {
        return Calendar().hasFocus() ? child(IndexOf(Calendar().CurrentDay())) : nullptr;
    }

private:
    mutable std::map<EventDay, QAccessible::Id> days_; // those that have been asked for
};

bool DayAccessible::isValid() const { return calendar_.isValid() && calendar_.IndexOf(day_) >= 0; }

QAccessibleInterface* DayAccessible::parent() const { return &calendar_; }

QString DayAccessible::text(QAccessible::Text kind) const {
    return kind == QAccessible::Name && isValid() ? calendar_.Calendar().locale().toString(ToQDate(day_))
                                                  : QString();
}

QRect DayAccessible::rect() const {
    if (!isValid()) return {};
    const QRect cell = calendar_.Calendar().CellOf(day_);
    return {calendar_.Calendar().mapToGlobal(cell.topLeft()), cell.size()};
}

QAccessible::State DayAccessible::state() const {
    QAccessible::State state;
    state.invalid = !isValid();
    if (state.invalid) return state;
    const TDimCalenar& calendar = calendar_.Calendar();
    const DayRange selected = calendar.GetSelection();
    state.focusable = state.selectable = true;
    state.selected = selected.first <= day_ && day_ <= selected.last;
    state.focused = calendar.hasFocus() && day_ == calendar.CurrentDay();
    return state;
}

QAccessibleInterface* MakeAccessible(const QString&, QObject* object) {
    // The browser's items are no widgets and have no type information, without which dynamic_cast crashes.
    auto* calendar = dynamic_cast<TDimCalenar*>(qobject_cast<QWidget*>(object));
    return calendar ? new CalendarAccessible(*calendar) : nullptr;
}

}

void InstallCalendarAccessibility() { QAccessible::installFactory(MakeAccessible); }

void ReportDayToAccessibility(TDimCalenar& calendar) {
    if (!QAccessible::isActive() || !calendar.hasFocus()) return;
    const auto* accessible =
        dynamic_cast<CalendarAccessible*>(QAccessible::queryAccessibleInterface(&calendar));
    const int index = accessible ? accessible->IndexOf(calendar.CurrentDay()) : -1;
    if (index < 0) return;
    QAccessibleEvent event(&calendar, QAccessible::Focus);
    event.setChild(index);
    QAccessible::updateAccessibility(&event);
}

}
