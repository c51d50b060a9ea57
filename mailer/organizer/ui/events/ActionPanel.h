#pragma once

#include <QString>
#include <utility>
#include <vector>

#include "organizer/ui/OrganizerContext.h"
#include "organizer/ui/events/ListPanel.h"

class QTreeWidgetItem;

namespace mailer::organizer {

// Returns the name of an action and its parameters, for a list.
std::pair<QString, QString> DescribeAction(const ActionClasses& classes, const StoredAction& stored);

// One of the two action lists of the event editor. Actions of unknown kinds are kept.
class ActionPanel final : public ListPanel {
public:
    ActionPanel(const OrganizerContext& context, ActionTime time);

    void SetActions(const std::vector<StoredAction>& actions);
    std::vector<StoredAction> GetActions() const;

private:
    void Show(QTreeWidgetItem& item, const StoredAction& action);
    void Add(ActionKind kind);
    void Edit();
    void Move(int step);
    void Copy();
    void Paste();

    const OrganizerContext& context_;
};

}
