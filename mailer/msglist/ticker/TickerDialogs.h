#pragma once

#include <functional>
#include <memory>

namespace mailer {
class PreferenceSection;
struct Services;
}

// The dialogs that choose the ticker's messages. They store their result at once.
namespace mailer::msglist {

void ChooseTickerFolders(Services& services, QWidget* owner);
void EditTickerAgeLimits(Services& services, QWidget* owner);

// Returns the buttons of the preferences that open them. `preview` is called with true when the user applies
// the page's settings, and with false when the preferences are closed.
std::unique_ptr<PreferenceSection> MakeTickerSection(Services& services, std::function<void(bool)> preview);

}
