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
    // Notes whether the monthly and the yearly day are those of the start. Call this after each change of
    // anything but the start. A date that is being typed may pass a day that the user has chosen.
    void NoteStart(EventTime start);
    // Moves the days that were noted as those of the start.
    void FollowStart(EventTime start);
    TimeUnit GetFrequency() const;
    // True if the chosen recurrence leaves the days to the time frame.
    bool UsesTimeFrame() const;

    SettingsPage& page;

private:
    bool IsChecked(const char* button) const;
    void Update();

    bool monthlyFollows_ = false, yearlyFollows_ = false;
};

}
