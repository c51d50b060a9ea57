#pragma once

#include <string>

class QWidget;

namespace mailer {
class TDataContainer;
class TMessageListTab;
}

namespace mailer::msglist {

// The dialogs that edit conditions, view modes and tabs for the message list. Their feature provides this in
// Services::interfaces; without it the list hides the commands that need them. Each returns true after OK.
class ListDialogs {
public:
    // "A message should be displayed only if..."
    virtual bool EditDisplayCondition(std::string& conditionText, QWidget* owner) = 0;
    // The mode has the properties of a TViewMode; see msglist/model/ViewModes.h. The caller stores it.
    virtual bool EditViewMode(TDataContainer& mode, QWidget* owner) = 0;
    // The caller stores the tab. ListTabs.h has the properties that only the list uses.
    virtual bool EditTab(TMessageListTab& tab, QWidget* owner) = 0;

protected:
    ~ListDialogs() = default;
};

}
