#pragma once

#include <QTabWidget>
#include <optional>

#include "organizer/ui/OrganizerContext.h"
#include "ui/pages/SettingsPage.h"

namespace mailer::organizer {

// Edits the time frame of an event: the times, hours, days, weeks and months in which it occurs.
class TTimeFramer final : public QTabWidget {
public:
    explicit TTimeFramer(const OrganizerContext& context);

    // The page "Time" is for events that repeat by days or longer; the others get "Hours" instead.
    void ShowTimePage(bool shown);
    void LoadFromEvent(const TTimeTemplate& event);
    void StoreToEvent(TTimeTemplate& event) const;
    // Changes the time at which the event occurs on each day, if that is `before`.
    void FollowStart(EventTime before, EventTime start);

private:
    void Update();

    const WeekSettings week_;
    SettingsPage *time_, *hours_, *days_;
    std::vector<SettingsPage*> pages_;
    std::optional<std::int32_t> savedWeekDays_; // the user's own, while the list shows the working days
};

}
