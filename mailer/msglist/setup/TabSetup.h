#pragma once

#include <vector>

class QWidget;

namespace mailer {
struct Services;
class TMessageListTab;
}

namespace mailer::msglist {

// Runs the dialog "Setup Message List Tab" and returns true after OK. The caller stores the tab. A new name
// must differ from the names of `others`.
bool EditMessageListTab(Services& services, QWidget* owner, TMessageListTab& tab,
                        const std::vector<TMessageListTab*>& others);

}
