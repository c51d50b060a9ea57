#pragma once

#include <memory>
#include <optional>
#include <string>

class QWidget;

namespace mailer {
class PreferenceSection;
struct Services;
}

// The modal dialogs of the address history. They close with OK only after the change is on disk.
namespace mailer::addrbook {

class TMailHistory;

// Removes an address or all that match a pattern, and can add the pattern to the do-not-track list.
void RemoveFromHistory(QWidget* owner, TMailHistory& history, const std::string& address);

// Returns the address list that the user wants to add.
std::optional<std::string> AskForHistoryAddresses(Services& services, QWidget* owner);

void EditDoNotTrackList(QWidget* owner, TMailHistory& history);

// Returns the page "Address History" of the preferences.
std::unique_ptr<PreferenceSection> MakeHistoryPage(Services& services, TMailHistory& history);

}
