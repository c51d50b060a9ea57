#pragma once

#include <functional>
#include <vector>

#include "organizer/TaskLists.h"
#include "ui/visual/VisText.h"
#include "ui/visual/VisualControl.h"

namespace mailer::organizer {

// Shows as many months as fit, and lets the user select a day or a range of days. Weeks begin on Monday.
class TDimCalenar final : public visual::TVisualControl {
public:
    explicit TDimCalenar(EventDay today);

    // Returns the selected days, the earlier one first.
    DayRange GetSelection() const;
    // Selects without calling `onClick`, and scrolls to the first day.
    void SetSelection(DayRange range);
    void SetToday(EventDay today);
    // Scrolls as little as is needed to show the day.
    void ShowDate(EventDay day);
    // Returns the day that the keys start from.
    EventDay CurrentDay() const { return end_; }
    // Returns the first and the last day of the shown months.
    DayRange ShownDays() const;
    // Returns the cell of a day in its own month; empty if that is not shown.
    QRect CellOf(EventDay day) const;

    // The user has changed the selection.
    std::function<void()> onClick;

    QSize sizeHint() const override { return MonthSize(); }

protected:
    void LayOutObjects() override;
    void DoObjectMouse(visual::TVisualObj& object, QPoint point, MouseKind kind) override;
    void keyPressEvent(QKeyEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    struct TMonthVisObjs {
        visual::TVisText* title;
        std::vector<visual::TVisText*> days;
    };

    QSize CellSize() const;
    QSize MonthSize() const;
    void AddMonth(QPoint origin);
    void AddArrow(int direction, QPoint position);
    EventDay GridStart(std::size_t month) const;
    void Fill();
    void Select(EventDay start, EventDay end);

    EventDay today_, shown_, start_, end_;
    std::optional<EventDay> hovered_;
    std::chrono::year_month firstMonth_;
    std::vector<TMonthVisObjs> months_;
    visual::TVisBorderBox* todayFrame_ = nullptr;
};

}
