#pragma once

#include <optional>
#include <string>
#include <vector>

#include "organizer/ui/OrganizerContext.h"
#include "organizer/ui/events/ListPanel.h"

namespace mailer::organizer {

// The page "Categories" of the event editor. Changes to the categories themselves are stored at once.
class CategoryPanel final : public ListPanel {
public:
    explicit CategoryPanel(OrganizerContext& context);

    void Load(const TTimeTemplate& event);
    // Handles that name no category are kept.
    void Store(TTimeTemplate& event) const;

private:
    void Fill(const std::vector<std::string>& checkedHandles);
    std::vector<std::string> CheckedHandles() const;
    std::optional<TEventCategory> Current() const;
    void Edit(TEventCategory category);
    void Delete();

    OrganizerContext& context_;
    EventWatcher watcher_;
};

}
