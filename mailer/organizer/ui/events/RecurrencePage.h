#pragma once

#include <QWidget>

#include "organizer/ui/OrganizerContext.h"
#include "ui/pages/SettingsPage.h"

namespace mailer::organizer {

// The page "Recurrence" of the event editor. `page` belongs to the widget that it is added to.
class RecurrencePage {
public:
    explicit RecurrencePage(const OrganizerContext& context);

    void Load(const TTimeTemplate& event);
    void Store(TTimeTemplate& event) const;
    // Moves the monthly and the yearly day along with the start, unless the user has chosen another day.
    void FollowStart(EventTime before, EventTime start);
    TimeUnit GetFrequency() const;
    // True if the chosen recurrence leaves the days to the time frame.
    bool UsesTimeFrame() const;

    SettingsPage& page;

private:
    bool IsChecked(const char* button) const;
    void Update();
};

}
