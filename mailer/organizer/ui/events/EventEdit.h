#pragma once

#include "organizer/ui/OrganizerContext.h"
#include "organizer/ui/events/RecurrencePage.h"
#include "ui/dialogs/OkCancelDialog.h"

class QTabWidget;
class QTreeWidget;

namespace mailer::organizer {

class ActionPanel;
class CategoryPanel;
class LinkPanel;
class TTimeFramer;

// The dialog "Edit Event". It works on a copy, of which it changes only what its controls show. OK and Apply
// store that copy, unless it is a prototype (EventProperty::RelativeStart).
class TEventEdit final : public OkCancelDialog {
public:
    TEventEdit(OrganizerContext& context, TTimeTemplate event, QWidget* owner = nullptr);
    ~TEventEdit() override;

    TEventList::Id EventId() const { return event_.StorageId(); }
    TTimeTemplate BuildEvent() const;
    // Called before the program exits. Stores what the user has entered, or asks first if `mayAsk` is set.
    // Returns false if the editor must stay open.
    bool PrepareExit(bool mayAsk);

private:
    void BuildGeneralPage();
    void BuildAccessPage();
    void StoreAccess(TTimeTemplate& event) const;
    void EditNotification();
    void Update();
    bool Check();
    void FollowStored(TTimeTemplate& edited) const;
    Status Store(const TTimeTemplate& edited);
    bool Apply();

    OrganizerContext& context_;
    TTimeTemplate original_; // as it was when the editor last read or stored it
    TTimeTemplate event_;
    TTimeTemplate stored_; // what BuildEvent() returned when there was nothing to save
    QTabWidget* const book_;
    SettingsPage* const general_;
    RecurrencePage recurrence_;
    TTimeFramer* const frame_;
    ActionPanel *const startActions_, *const endActions_;
    LinkPanel *const documents_, *const persons_;
    CategoryPanel* const categories_;
    SettingsPage* access_ = nullptr; // null while all accounts are administrators
    std::vector<AccessEntry> users_; // one for each row of its list
    QWidget* advanced_ = nullptr;
    EventTime shownStart_;
    EventWatcher deletion_;
};

// Brings the event's editor to the front, or opens one. It deletes itself when it closes.
void OpenEventEditor(OrganizerContext& context, const TTimeTemplate& event);

// Returns an event that lasts an hour and has the default notification settings.
TTimeTemplate MakeNewEvent(TEventList& events, EventTime start);

}
